"""The guide's recipes with virtual roots, taken from there: what each user sees and may do."""

import concurrent.futures
import os
import subprocess

import guide
import tervox
from guide import CONFIG, HOST, Client, ann, bob, follow, read, write
from tervox import run

carol, dave = Client("carol", "Carols-password"), Client("dave", "Daves-password")
auditor = Client("auditor", "Auditors-password")


class GuideRootsTest(guide.RecipesTest):
    """One server for all kinds of users."""

    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        follow("WebDAV that can write")
        follow("Shells and forwarding")
        follow("Customers with a folder of their own")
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

    def assert_changes_nothing(self, client, path):
        for command in (f"rm {path}", f"rename {path} {path}-2", f"mkdir {path}-2"):
            self.assertIsNone(client.sftp(command), command)

    def test_customers(self):
        self.serve()
        self.assert_puts(carol, "/files/file", "/srv/customers/carol/file")
        self.assert_gets(carol, "/files/file", "https")
        self.assertEqual(carol.sftp("ls -1 /"), "sftp> ls -1 /\n/files\n")
        dave.put("sftp", "/files/own", "text")
        carol.sftp("symlink /srv/customers/dave /files/link")
        for folder in ("/files", "/files/../dave", "/files/link", "/srv/customers/dave"):
            self.assert_gets(carol, f"{folder}/own", None)
        self.assert_only_transfers(carol)

    def test_many_users_at_once(self):
        self.serve("Users without an account")
        for name, password in ("grace", "Graces password"), ("henry", "Henrys-password"):
            self.assert_puts(Client(name, password), "/files/own", f"/srv/customers/{name}/own")

    def test_the_script_on_upload_reads_nothing_of_another_customer(self):
        self.serve("A script on upload")
        write("sent", "offer")
        self.assertIsNotNone(dave.sftp("put sent offer"), dave.errors)
        carol.put("sftp", "/srv/customers/dave/offer", "x")  # refused, and the script runs
        self.assertIsNotNone(carol.sftp("put sent own"), carol.errors)
        run("! on-upload '<internal>\\carol' /srv/customers/dave/offer 2>&1")
        tervox.wait_for(lambda: "carol/own" in run("cat /var/log/uploads || true"), "the script", 60)
        self.assertRegex(read("/var/log/uploads"), r"dave sent /srv/customers/dave/offer")
        self.assertNotRegex(read("/var/log/uploads"), r"carol sent \S*/dave/")

    def test_suppliers_only_upload(self):
        self.serve()
        self.assert_puts(dave, "/files/file", "/srv/customers/dave/file")
        self.assert_gets(dave, "/files/file", None)
        self.assertIsNotNone(dave.sftp("put sent part\nrename part whole"), dave.errors)
        self.assertIsNotNone(dave.openssh("scp", "-O", "/etc/group", f"{HOST}:"), dave.errors)
        self.assertEqual(read("/srv/customers/dave/group"), read("/etc/group"))
        self.assert_only_transfers(dave)

    def test_staff_and_auditor(self):
        self.serve()
        run(f"useradd -m eve && echo eve:{guide.PASSWORD} | chpasswd")
        self.assert_gets(Client("eve"), "/home/.profile", None)  # she is in no group
        self.assert_puts(ann, "/home/new", "/home/ann/new")
        self.assert_only_transfers(ann)

        # OpenSSH's client sends this mode along, which must not keep out ann and the auditor.
        write("sent", "from carol")
        os.chmod("sent", 0o600)
        self.assertIsNotNone(carol.sftp("mkdir folder\nput sent folder/file"), carol.errors)
        os.chmod("sent", 0o644)
        path = "/customers/carol/folder/file"
        for client in (ann, auditor):
            self.assert_gets(client, path, "from carol")
        self.assert_puts(auditor, path, f"/srv{path}", is_allowed=False)
        self.assert_changes_nothing(auditor, path)
        self.assertEqual(read(f"/srv{path}"), "from carol")
        self.assert_only_transfers(auditor)

        for name in ("folder/file", "folder/answer"):
            self.assert_puts(ann, f"/customers/carol/{name}", f"/srv/customers/carol/{name}")
            self.assert_gets(carol, f"/files/{name}", "https")
        self.assertIsNotNone(carol.sftp("rm folder/*\nrmdir folder"), carol.errors)
        self.assertEqual(bob.ssh(command="umask"), "0022\n")

    def test_keys_of_internal_users(self):
        key = tervox.make_key(path=f"{tervox.FOLDER}/dave")
        self.serve()
        follow("Keys of internal users", typed=f"y\n{dave.password}\n")
        self.assertIsNotNone(dave.openssh("sftp", "-i", key, "-b", "/dev/null", HOST), dave.errors)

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

    def test_when_somebody_leaves(self):
        self.serve()
        self.addCleanup(run, f"""set -e
            chage -E -1 ann
            userloom add -u carol -p {carol.password}
            userloom mod -a -g customers carol""")
        os.mkfifo("endless")
        titled = "pgrep -fc '^tervox.*: (ann|<internal>.carol)$' || true"
        with concurrent.futures.ThreadPoolExecutor() as pool, open("endless", "r+b", 0), \
                subprocess.Popen(["runuser", "-u", "ann", "--", "sleep", "1000"],
                                 stderr=subprocess.DEVNULL):
            for client, folder in (ann, "home"), (carol, "files"):
                pool.submit(client.openssh, "sftp", "-o", "BatchMode=no", "-b", "endless", HOST)
                for protocol in "ftp", "https":
                    pool.submit(client.curl, client.url(protocol, f"/{folder}/{protocol}"), "-T", "endless")
            tervox.wait_for(lambda: run(titled) == "6\n", "the log-ins", 60)
            follow("When somebody leaves")
            tervox.wait_for(lambda: run(titled) == "0\n", "the end of the sessions")
        for client in ann, carol:
            self.assert_gets(client, "/", None)


if __name__ == "__main__":
    tervox.main()
