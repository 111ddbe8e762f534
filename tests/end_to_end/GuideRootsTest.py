"""The recipes of docs/administration.md that give users virtual roots, taken from there."""

import os

import guide
import tervox
from guide import HOST, Client, ann, bob, read, write
from tervox import run


class GuideRootsTest(guide.RecipesTest):
    def assert_only_transfers(self, client):
        for user, is_allowed in ((client, False), (bob, True)):
            self.assertEqual(user.ssh() is not None, is_allowed, user.errors)
            self.assertEqual(user.ssh(command="") is not None, is_allowed, user.errors)  # a shell
            self.assertEqual(user.ssh("-W 127.0.0.1:22") is not None, is_allowed, user.errors)
        self.assertIsNone(client.ssh("-N -o ExitOnForwardFailure=yes -R 4000:127.0.0.1:22"))
        self.assertIn("forwarding failed", client.errors)
        for path in ("/etc/passwd", "/../etc/passwd"):
            self.assert_gets(client, path, None)
        self.assert_gets(bob, "/etc/passwd", read("/etc/passwd"))

    def test_one_folder(self):
        self.serve("WebDAV that can write", "Shells for administrators only",
                   "One folder and nothing else", typed="parcel\nparcel\n")
        courier = Client("courier", "parcel")
        self.assert_puts(courier, "/inbox/file", "/srv/inbox/file")
        self.assert_gets(courier, "/inbox/file", "https")
        self.assertIsNotNone(courier.openssh("scp", "-O", "/etc/group", f"{HOST}:"), courier.errors)
        self.assertEqual(read("/srv/inbox/group"), read("/etc/group"))
        self.assert_gets(courier, "/inbox/../../etc/passwd", None)
        self.assert_only_transfers(courier)
        self.assert_gets(ann, "/etc/passwd", None)

    def test_internal_users(self):
        self.serve("WebDAV that can write", "Shells for administrators only",
                   "Internal users who are kept apart")
        carol, dave = Client("carol", "Carols-password"), Client("dave", "Daves-password")
        self.assert_puts(carol, "/home/file", "/srv/customers/carol/file")
        self.assert_puts(dave, "/home/own", "/srv/customers/dave/own")
        dave.sftp("symlink /srv/customers/carol /home/link")
        for folder in ("/home", "/home/../carol", "/home/link", "/srv/customers/carol"):
            self.assert_gets(dave, f"{folder}/file", None)
        self.assert_only_transfers(dave)

    def test_read_only_root(self):
        self.serve("WebDAV that can write", "A read-only root for a group")
        write("/srv/docs/file", "hello")
        run("chmod -R a+rwX /srv/docs")
        self.assert_gets(ann, "/docs/file", "hello")
        self.assert_gets(bob, "/docs/file", None)
        self.assert_puts(ann, "/home/new", "/home/ann/new")
        self.assert_puts(ann, "/docs/file", "/srv/docs/file", is_allowed=False)
        for command in ("rm /docs/file", "rename /docs/file /home/taken", "mkdir /docs/new"):
            self.assertIsNone(ann.sftp(command), command)
        self.assertEqual(os.listdir("/srv/docs"), ["file"])

    def test_remote_root(self):
        run("""set -e
            useradd -m keeper && echo keeper:Keepers-password | chpasswd
            install -d -o keeper /srv/archive""")
        self.serve("WebDAV that can write", "A root on another server", typed="y\n")
        self.assert_puts(ann, "/archive/file", "/srv/archive/file")
        self.assert_gets(ann, "/archive/file", "https")
        self.assert_gets(bob, "/archive/file", None)
        run("rm /usr/local/etc/known_hosts/*")
        self.assert_gets(ann, "/archive/file", None)


if __name__ == "__main__":
    tervox.main()
