"""What the WebDAV tests share: a user whose files the daemon serves."""

import os
import xml.etree.ElementTree as xml

import https
from tervox import Account, run

WRITING = "HTTPSEnablePUT yes\nHTTPSEnableDELETE yes\n"


class WebDavTest(https.HttpsTest):
    def serve(self, options="RestrictSFTPToHome yes", kind=https.Daemon):
        """Starts a daemon, and connects as a new user with an empty home."""
        self.user = Account()
        self.home = self.user.home
        run(f"rm -rf {self.home}/.??*")
        self.daemon = self.start(WRITING + options, kind)
        self.client = self.connect_user()

    def connect_user(self):
        return self.connect(self.daemon, https.basic(self.user))

    def shell(self, script):
        """Runs the script as the user, in the user's home."""
        return run(f"runuser -u {self.user.name} -- sh -e", input=script, cwd=self.home,
                   errors="surrogateescape")

    def read(self, name):
        with open(os.path.join(self.home, name), "rb") as file:
            return file.read()

    def expect(self, status, method, path, body=None, **headers):
        """A "_" in the name of a header stands for "-"."""
        fields = {name.replace("_", "-"): value for name, value in headers.items()}
        response = self.client.request(method, path, body, fields)
        self.assertEqual(response.status, status, f"{method} {path} {fields} {response.body[:300]}")
        return response

    def find(self, path, depth="1"):
        """The addresses that PROPFIND lists."""
        answer = xml.fromstring(self.expect(207, "PROPFIND", path, Depth=depth).body)
        return [href.text for href in answer.iter("{DAV:}href")]

    def curl(self, *arguments, **options):
        result = self.daemon.curl("--fail", "-u", f"{self.user.name}:{self.user.password}",
                                  *arguments, **options)
        self.assertEqual(result.returncode, 0, result.stderr)
        return result.stdout
