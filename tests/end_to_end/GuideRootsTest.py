"""What docs/administration.md says of virtual roots, taken from there: who sees what."""

import os

import guide
import tervox
from guide import CONFIG, HOST, Client, ann, bob, follow, read, write
from tervox import run


class GuideRootsTest(guide.RecipesTest):
    """One server for all kinds of users."""

    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        follow("WebDAV that can write")
        follow("Shells for administrators only")
        follow("Who sees which folders", typed="parcel\nparcel\n")
        cls.basics = read(CONFIG)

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

    def test_courier(self):
        self.serve()
        courier = Client("courier", "parcel")
        self.assert_puts(courier, "/inbox/file", "/srv/inbox/file")
        self.assert_gets(courier, "/inbox/file", "https")
        self.assertIsNotNone(courier.openssh("scp", "-O", "/etc/group", f"{HOST}:"), courier.errors)
        self.assertEqual(read("/srv/inbox/group"), read("/etc/group"))
        self.assert_gets(courier, "/inbox/../../etc/passwd", None)
        self.assertEqual(courier.sftp("ls -1 /"), "sftp> ls -1 /\n/inbox\n")
        self.assert_only_transfers(courier)

    def test_customers(self):
        self.serve()
        carol, dave = Client("carol", "Carols-password"), Client("dave", "Daves-password")
        self.assert_puts(carol, "/files/file", "/srv/customers/carol/file")
        self.assert_puts(dave, "/files/own", "/srv/customers/dave/own")
        dave.sftp("symlink /srv/customers/carol /files/link")
        for folder in ("/files", "/files/../carol", "/files/link", "/srv/customers/carol"):
            self.assert_gets(dave, f"{folder}/file", None)
        self.assertEqual(dave.sftp("ls -1 /"), "sftp> ls -1 /\n/files\n")
        self.assert_only_transfers(dave)

    def test_staff(self):
        self.serve()
        run(f"useradd -m eve && echo eve:{guide.PASSWORD} | chpasswd")
        eve = Client("eve")
        write("/srv/docs/file", "hello")
        run("chmod -R a+rwX /srv/docs")
        self.assert_gets(ann, "/docs/file", "hello")
        self.assertEqual(eve.sftp("ls -1 /"), "sftp> ls -1 /\n/home\n")
        self.assert_gets(eve, "/docs/file", None)
        self.assert_puts(ann, "/home/new", "/home/ann/new")
        self.assert_puts(ann, "/docs/file", "/srv/docs/file", is_allowed=False)
        for command in ("rm /docs/file", "rename /docs/file /home/taken", "mkdir /docs/new"):
            self.assertIsNone(ann.sftp(command), command)
        self.assertEqual(os.listdir("/srv/docs"), ["file"])
        self.assert_only_transfers(ann)

    def test_remote_root(self):
        run("""set -e
            useradd -m keeper && echo keeper:Keepers-password | chpasswd
            install -d -o keeper /srv/archive""")
        self.serve("A root on another server", typed="y\n")
        self.assert_puts(ann, "/archive/file", "/srv/archive/file")
        self.assert_gets(ann, "/archive/file", "https")
        self.assert_gets(bob, "/archive/file", None)
        run("rm /usr/local/etc/known_hosts/*")
        self.assert_gets(ann, "/archive/file", None)


if __name__ == "__main__":
    tervox.main()
