"""What the browser client asks for with POST."""

import os
import re
import time

import https
import tervox
from https import BROWSER, COOKIE, PLAIN_COOKIE, Client, basic
from tervox import Account, run, wait_for

MULTIPART = {"Content-Type": 'multipart/form-data; boundary="edge"'}


def part(name, content, filename=None):
    named = "" if filename is None else f'; filename="{filename}"'
    return (f'--edge\r\nContent-Disposition: form-data; name="{name}"{named}\r\n\r\n'.encode() +
            content + b"\r\n")


def form(*parts, end=b"--edge--\r\n"):
    return b"".join(parts) + end


def read_values(answer):
    return re.findall(r"<([\w-]+)(?:>([^<]*)</\1>|\s*/>)", answer.body.decode())


class HttpsFormsTest(https.HttpsTest):
    def setUp(self):
        self.user = Account(password="a+b &ü")
        self.files = f"{self.user.home}/files"
        self.notes = f"{self.user.home}/notes"
        run(f"""install -d -o {self.user.name} {self.files}; cd {self.user.home}
            printf '#!/bin/sh\\necho "$*" >> {self.notes}\\n' > note; chmod +x note""")
        self.daemon = self.start(f"""
            SFTPVirtualDirectories {{
              Alias "docs" {{ Directory "{self.files}" AllowUsers{{*:home}} }}
              Alias "fixed" {{ Directory "{self.user.home}" AllowUsers{{*:perm={{read,list}}}} }}
            }}
            EnableUmaskDiscovery yes
            FireFileTriggersOnError no
            UploadCommand {self.user.home}/note done $Filename
            UploadFailedCommand {self.user.home}/note failed $Filename""")
        self.client = self.connect(self.daemon, basic(self.user))

    def list_files(self):
        return run(f"cd {self.files}; find . -mindepth 1 -printf '%P\\n' | sort").split("\n")[:-1]

    def read(self, name):
        with open(f"{self.files}/{name}", "rb") as file:
            return file.read()

    def upload(self, content, filename="a", directory=b"/docs", headers={}):
        body = form(part("request", b"UPLOAD"), part("targetdirectory", directory),
                    part("upload", content, filename))
        return self.client.request("POST", "/", body, MULTIPART | headers)

    def test_log_in_and_auth_info(self):
        client = self.connect(self.daemon, BROWSER)
        unknown = [("authenticated", "0"), ("Authentication", "Marvoss")]
        self.assertEqual(read_values(client.post("auth-info")), unknown)
        self.assertEqual(client.post("login", username=self.user.name).status, 400)
        self.assertEqual(client.post("login", username=self.user.name, password="").status, 401)

        answer = client.post("LOGIN", Username=self.user.name, password=self.user.password)
        known = [("user-name", self.user.name), ("home-directory", "/docs"),
                 ("root-directory", "/")]
        self.assertEqual(read_values(answer), [*known, ("idle-timeout", "600")])
        self.assertRegex("\n".join(answer.headers.get_all("Set-Cookie")),
                         f"^{COOKIE}=[0-9a-f:]{{95}}; Path=/; SameSite=strict; HttpOnly; Secure$")
        client.headers = BROWSER | {"Cookie": f"{COOKIE}={answer.cookies[COOKIE]}"}
        self.assertEqual(client.post("login", username="root", password="x").status, 400)

        other = self.connect(self.daemon, client.headers)
        self.assertEqual(read_values(other.post("auth-info")), [
            ("authenticated", "1"), ("Authentication", "Marvoss"), ("idle-timeout", "600"),
            *known])
        self.assertEqual(read_values(other.post("auth-info", {"Cookie": COOKIE + "=x"})), unknown)
        # Another host of the domain can plant a cookie of this name.
        planted = {"Cookie": f"{PLAIN_COOKIE}={answer.cookies[COOKIE]}"}
        self.assertEqual(read_values(other.post("auth-info", planted)), unknown)
        client.post("logout")
        self.assertEqual(read_values(other.post("auth-info")), unknown)

    def test_chrooted_user_may_go_to_all_roots(self):
        daemon = self.start(f"""
            ChrootUsers {{ {self.user.name} }}
            SFTPVirtualDirectories {{
              Alias "home" {{ Directory "$HOME" AllowUsers{{*:home}} }}
              Alias "docs" {{ Directory "{self.files}" AllowUsers{{*}} }}
            }}""")
        answer = self.connect(daemon, BROWSER).post("login", username=self.user.name,
                                                    password=self.user.password)
        self.assertIn(("root-directory", "/"), read_values(answer))

    def test_file_actions(self):
        self.assertEqual(self.client.post("create_dir", path="/docs/a b+c").status, 201)
        self.upload(b"1", "x", b"/docs/a b+c")
        self.upload(b"2", "y")
        before = ["a b+c", "a b+c/x", "y"]
        for action, fields, status in (
                ("create_dir", {"path": "/docs/no/new"}, 409),
                ("create_dir", {"path": "/fixed/new"}, 403),
                ("create_dir", {"path": "/docs/new\0x"}, 400),
                ("create_dir", {}, 400),
                ("delete", {"path": ""}, 400),
                ("delete", {"path": "y"}, 400),
                ("delete", {"path": "/docs/y\0z"}, 400),
                ("delete", {"path": "//docs/y/.."}, 403),
                ("delete", {"path": "/.config/index.html"}, 403),
                ("rename", {"path": "/docs/y"}, 400),
                ("rename", {"path": "/docs/y", "new_name": "z\0"}, 400),
                ("rename", {"path": "/docs/y", "new_name": "a b+c/x"}, 403),
                ("rename", {"path": "/docs/y", "new_name": "y"}, 200),
                ("upload", {}, 400)):
            with self.subTest(action=action, fields=fields):
                self.assertEqual(self.client.post(action, **fields).status, status)
                self.assertEqual(self.list_files(), before)
        self.assertEqual(self.client.post("rename", path="/docs/a b+c/", new_name="/d").status, 200)
        self.assertEqual(self.client.post("delete", PATH="/docs/y").status, 204)
        self.assertEqual(self.list_files(), ["d", "d/x"])
        self.assertEqual(self.client.post("delete", path="/docs/d").status, 204)
        self.assertEqual(self.list_files(), [])

    def test_strangers_change_nothing_and_fill_no_memory(self):
        kind = "application/x-www-form-urlencoded"
        for body, headers, known, unknown in (
                (b"request=create_dir&path=/docs/a", kind + "; charset=UTF-8", None, 401),
                (form(part("targetdirectory", b"/docs"), part("upload", b"x", "a")),
                 MULTIPART["Content-Type"], None, 401),
                (b"request=logout", kind, 400, 401),
                (b"request%3Dlogout", kind + "; charset=UTF-8", 400, 401),
                (b"", kind + "; charset=UTF-8", 400, 401),
                (b"x", "multipart/form-data; x=y", 400, 401),
                (b"x" * (1 << 21), kind + "; charset=UTF-8", 413, 413)):
            for credentials, status in (BROWSER, unknown), (basic(self.user), known):
                if status is None:
                    continue
                with self.subTest(body[:40]), Client(self.daemon, credentials) as client:
                    answer = client.request("POST", "/", body, {"Content-Type": headers})
                    self.assertEqual(answer.status, status)
        self.assertEqual(self.list_files(), [])

    def test_page_of_another_site_cannot_use_the_log_in(self):
        fields = {"username": self.user.name, "password": self.user.password, "path": "/docs/new"}
        for site, status in ("same-site", 403), ("cross-site", 403), ("same-origin", 201):
            page = {"Sec-Fetch-Site": site}
            with self.subTest(site):
                self.assertEqual(self.client.post("create_dir", page, **fields).status, status)
                self.assertEqual(self.upload(b"x", site, headers=page).status == 200,
                                 status != 403)
                with Client(self.daemon, BROWSER | page) as client:
                    self.assertEqual(COOKIE in client.post("login", **fields).cookies,
                                     status != 403)
        self.assertEqual(self.list_files(), ["new", "same-origin"])

    def test_uploads(self):
        content = os.urandom(3 << 20) + b"\r\n--edg\r\n-"
        self.assertEqual(self.upload(content, "/home/ann/a.bin", b"/docs/new/sub/").status, 200)
        self.assertEqual(self.read("new/sub/a.bin"), content)
        self.assertEqual(self.upload(b"", "b/c").status, 200)
        self.assertEqual(self.read("b_c"), b"")

        for content, piece, status in ((b"long old text", "bytes */*", 200),
                                       (b"abc", "bytes 0-2/6", 200), (b"def", "bytes 3-5/6", 200),
                                       (b"x", "bytes 5-4/6", 400)):
            self.assertEqual(self.upload(content, headers={"Content-Range": piece}).status, status)
        self.assertEqual(self.read("a"), b"abcdef")

        source = f"{self.user.home}/source"
        run(f"head -c 5M /dev/urandom > {source}")
        result = self.daemon.curl("-vfu", f"{self.user.name}:{self.user.password}",
                                  "-F", "targetdirectory=/docs", "-F", f"upload=@{source}",
                                  self.daemon.url)
        self.assertIn(b"100 Continue", result.stderr)
        run(f"cmp {source} {self.files}/source")

    def test_upload_may_be_cut_anywhere(self):
        content = b"\r\n--edg\r\r\n-"
        body = form(b"preamble\r\n", part("targetdirectory", b"/docs"),
                    part("upload", content, "a"), end=b"--edge-- ")
        head = self.client.format("POST", "/", body, MULTIPART)[:-len(body)]
        for cut in range(1, len(body)):
            self.client.send(head + body[:cut])
            time.sleep(0.002)
            self.client.send(body[cut:])
            self.assertEqual((self.client.receive().status, self.read("a")), (200, content), cut)
            os.remove(f"{self.files}/a")

    def test_upload_that_was_cut_does_not_replace_a_newer_one(self):
        """The first upload waits for the user's log-in shell. Its connection breaks meanwhile."""
        self.upload(b"other", "b")
        run(f"""printf 'while test ! -e ~/go; do sleep .02; done' >{self.user.home}/.profile""")
        body = form(part("targetdirectory", b"/docs"), part("upload", bytes(400_000), "a"))
        with Client(self.daemon, basic(self.user)) as early:
            early.request("HEAD", "/")
            early.send(early.format("POST", "/", body, MULTIPART)[:-50_000])
            time.sleep(0.01)
        self.upload(b"newer")
        run(f"touch {self.user.home}/go")
        wait_for(lambda: len(self.daemon.sessions()) == 1, "the end of the first session")
        self.assertEqual(self.read("a"), b"newer")

    def test_failed_uploads_are_not_taken_for_complete(self):
        run(f"cd {self.files}; mkdir small; mount -t tmpfs -o size=64k,mode=777 none small")
        docs = part("targetdirectory", b"/docs")
        for body, headers, status in (
                (form(docs, part("upload", b"x", "unclosed"), end=b""), {}, 400),
                (form(docs, part("upload", b"x", "tail"), end=b"--edge-x\r\n"), {}, 400),
                (form(docs, part("upload", b"x", "first"), part("upload", b"y", "second")),
                 {}, 400),
                (form(docs, part("upload", b"x", "short")), {"Content-Range": "bytes 0-1/2"}, 400),
                (form(part("targetdirectory", b"/docs/small"),
                      part("upload", bytes(1 << 20), "full")), {}, 507),
                (form(part("targetdirectory", b"/fixed"), part("upload", b"x", "denied")), {}, 403),
                (form(part("targetdirectory", b"/no/root"), part("upload", b"x", "lost")), {}, 403),
                (form(part("targetdirectory", b"/docs/fixed/../../fixed/new"),
                      part("upload", b"x", "around")), {}, 403),
                (form(docs, part("upload", b"x", "nul\0")), {}, 400),
                (form(part("targetdirectory", b"/docs\0x"), part("upload", b"x", "nul")), {}, 400),
                (form(docs, part("upload", b"x", "//")), {}, 400),
                (form(docs, part("upload", b"x")), {}, 400),
                (form(docs, part("file", b"x", "a")), {}, 400),
                (form(part("request", b"delete")), {}, 400),
                (form(part("targetdirectory", b"x" * (1 << 21))), {}, 413)):
            with self.subTest(body[:200]):
                answer = self.client.request("POST", "/", body, MULTIPART | headers)
                self.assertEqual(answer.status, status, answer.body)
        self.client.close()
        with Client(self.daemon, basic(self.user)) as client:
            body = form(docs, part("upload", bytes(1000), "cut"))
            client.send(client.format("POST", "/", body, MULTIPART)[:-500])
            wait_for(lambda: "cut" in self.list_files(), "the upload")
        wait_for(lambda: not self.daemon.sessions(), "the end of the sessions")
        self.assertNotIn("first", self.list_files())
        self.assertCountEqual(run(f"cat {self.notes}").splitlines(), [
            "failed " + name
            for name in "unclosed tail first short full denied lost around cut".split()])


if __name__ == "__main__":
    tervox.main()
