"""Debian's WebDAV clients, and its test suite for servers."""

import os
import re
import subprocess
import tempfile

import tervox
import webdav
from tervox import FOLDER, run, wait_for

MAKE_TREE = """mkdir tree; cd tree; head -c 3000000 /dev/urandom > 'a b&é%#?'
    for n in 0 3 50 120; do mkdir $n; for i in $(seq $n); do echo $i > $n/$i; done; done"""


class ClientsTest(webdav.WebDavTest):
    def setUp(self):
        self.serve()
        self.here = tempfile.mkdtemp(dir=FOLDER)
        run(f"cp '{self.daemon.authority.pem}' /etc/ssl/certs/ca-certificates.crt")

    def litmus(self, suites, url):
        """Runs litmus, and returns the names and reasons of the tests that have failed."""
        output = subprocess.run(
            ["litmus", "-k", url, self.user.name, self.user.password], cwd=self.here,
            env=os.environ | {"TESTS": suites}, capture_output=True, timeout=200,
            errors="replace").stdout
        self.assertEqual(output.count("summary for"), len(suites.split()), output)
        return re.findall(r"(\w+)\.* (?:FAIL|FATAL) \((.*?)\n?\)$", output, re.M)

    def test_litmus(self):
        failed = self.litmus("basic copymove props", self.daemon.url)
        self.assertEqual([(name, re.search(r"403|No value|$", why)[0]) for name, why in failed], [
            # A file never replaces a directory, nor a directory a file.
            ("copy_overwrite", "403"), ("move", "403"), ("move_coll", "403"),
            # No property is stored.
            ("propset", "403"), ("propmanyns", "403"), ("propget", "No value")])
        # With TLS it would skip the test of "100 Continue".
        self.assertEqual(self.litmus("http", f"http://127.0.0.1:{self.daemon.plain_port}/"), [])

    def test_mirrors(self):
        """They get all files of the user, and a second run deletes none of them."""
        self.shell(MAKE_TREE + r"""
            cd ..; echo plan > "Ann's plan.txt"; mkdir -p .config/app; echo 1 > .config/app/file
            ln -s tree/3 folder; ln -s tree/3/1 file; ln -s nowhere dead; mkfifo tree/pipe""")
        name, password = self.user.name, self.user.password
        remote = (f"--config /dev/null --retries 1 --webdav-url {self.daemon.url} "
                  f"--webdav-user {name} --webdav-pass $(rclone obscure {password})")
        for command in (
                f"rclone sync {remote} --create-empty-src-dirs :webdav:/ .",
                f"lftp -c 'open -u {name},{password} {self.daemon.url}; mirror -e . .'",
                f"wget -q -m -nH --restrict-file-names=nocontrol --user {name} --password {password} "
                f"{self.daemon.url} || [ $? = 8 ]"):  # there is no robots.txt
            copy = tempfile.mkdtemp(dir=self.here)
            for _ in range(2):
                run(command, cwd=copy, timeout=200, env=os.environ | {"LC_ALL": "C.UTF-8"})
                run(f"diff -r -x dead -x pipe -x index.html {self.home} .", cwd=copy)
        run(f"wget2 -q -r -np -nH --user {name} --password {password} {self.daemon.url}/tree/3/ &&"
            f"diff -r -x index.html {self.home}/tree/3 tree/3", cwd=tempfile.mkdtemp(dir=self.here))

        run("echo new > new; rm -r tree/50 folder", cwd=copy)
        for _ in range(2):
            run(f"rclone sync {remote} -L --exclude index.html . :webdav:/", cwd=copy, timeout=200)
        self.shell("rm dead tree/pipe")
        run(f"diff -r -x index.html {self.home} .", cwd=copy)

    def test_lftp_writes_into_the_folder_that_it_has_entered(self):
        self.shell("mkdir 'a b'; echo old > file")
        run("echo new > file", cwd=self.here)
        told = run(f"lftp -c 'open -u {self.user.name},{self.user.password} {self.daemon.url}; "
                   "cd /a\\ b; put file' 2>&1", cwd=self.here, timeout=60)
        self.assertNotIn(self.user.password, told)
        self.assertEqual([self.read("file"), self.read("a b/file")], [b"old\n", b"new\n"])

    def test_cadaver(self):
        run(MAKE_TREE, cwd=self.here)
        self.shell(MAKE_TREE)
        with open(f"{self.here}/.netrc", "w") as file:
            file.write(f"machine 127.0.0.1 login {self.user.name} password {self.user.password}\n")
        output = run(f"cadaver {self.daemon.url}/", cwd=self.here, timeout=120,
                     env=os.environ | {"HOME": self.here, "LC_ALL": "C.UTF-8"}, input="""
            mkcol new
            put tree/120/7 "new/é x"
            copy tree new
            mkcol moved
            move new moved
            ls moved/new/tree/120
            get "moved/new/é x" back
            rmcol moved/new/tree/50
            delete moved/new/tree/3/1
            """)
        self.assertEqual(output.count("succeeded"), 9, output)
        self.assertEqual(len(re.findall(r"^\s+\d+\s+\d+\s+\w{3} ", output, re.M)), 120, output)
        self.assertEqual(run("cat back", cwd=self.here), "7\n")
        self.shell("rm -r tree/50 tree/3/1; diff -r tree moved/new/tree")

    def test_davfs2(self):
        os.chmod(self.here, 0o755)
        run(f"""set -e
            useradd --system davfs2
            mount -t tmpfs -o mode=755 none /var/cache
            mkdir there
            # With its usual buffer it can list no directory on newer kernels.
            printf '%s\\n' 'buf_size 64' 'use_locks 0' 'delay_upload 0' 'use_proxy 0' \
                > /etc/davfs2/davfs2.conf
            mount.davfs {self.daemon.url}/ {self.here}/there >/dev/null""",
            cwd=self.here, input=f"{self.user.name}\n{self.user.password}\n", timeout=60)
        self.addCleanup(run, f"umount -i {self.here}/there")
        # davfs2 takes a file for new if it has appeared since davfs2 read the folder.
        run("ls there", cwd=self.here)
        self.shell("echo another\\'s > report")
        run("echo mine > there/report || true", cwd=self.here)
        self.daemon.wait_for_log("Failed to open for put '/report'")
        self.assertEqual(self.shell("cat report; rm report"), "another's\n")
        run(MAKE_TREE, cwd=self.here)
        run("cp -r tree there/tree && mv there/tree there/moved", cwd=self.here)
        wait_for(lambda: subprocess.run(["diff", "-r", f"{self.here}/tree", f"{self.home}/moved"],
                                        capture_output=True).returncode == 0, "the uploads", 120)

        # What davfs2 has never seen can't come from its cache.
        self.shell("mkdir moved/0/new; cp -r moved/120 moved/a* moved/0/new")
        wait_for(lambda: os.path.exists(f"{self.here}/there/moved/0/new"), "a new listing", 120)
        run(f"diff -r there/moved {self.home}/moved && rm -r there/moved", cwd=self.here)
        self.assertEqual(self.shell("ls"), "")


if __name__ == "__main__":
    tervox.main()
