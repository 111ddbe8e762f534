"""Files over scp's own protocol, with OpenSSH's client and with one that breaks its rules."""

import os
import re
import subprocess

import paramiko

import tervox
from tervox import FOLDER, run


class ScpTest(tervox.DaemonTest):
    def setUp(self):
        self.log_in()
        self.home = self.user.home
        self.here = f"{FOLDER}/here-{self.user.name}"
        os.mkdir(self.here)
        with open(f"{self.here}-ssh", "w") as file:
            file.write(f"#!/bin/sh\nexec {' '.join(self.ssh)} \"$@\"\n")
        os.chmod(file.name, 0o755)

    def copy(self, *arguments, status=0):
        """Runs scp in the local folder, and returns its complaints."""
        client = subprocess.run(["scp", "-O", "-q", "-S", f"{self.here}-ssh", *arguments],
                                cwd=self.here, capture_output=True, text=True, timeout=60)
        self.assertEqual(client.returncode, status, client.stderr)
        return client.stderr

    def speak(self, command, said):
        """The exit status, and the answers to a client that sends everything at once."""
        client = subprocess.run([*self.ssh, "127.0.0.1", command], input=said,
                                capture_output=True, timeout=60)
        return client.returncode, client.stdout

    def run_as_user(self, commands):
        run(f"su {self.user.name} -c 'set -e; cd; {commands}'")

    def list_tree(self, folder):
        return sorted(run(f"cd {folder} && find . -printf '%p %m %Ts\\n' && "
                          "find . -type f -exec md5sum {} +", errors="surrogateescape").split("\n"))

    def test_curl(self):
        key = self.ssh[self.ssh.index("-i") + 1]
        curl = (f"curl -sSk -m 60 --key {key} --pubkey {key}.pub -u {self.user.name}: "
                f"scp://127.0.0.1:{self.daemon.port}{self.home}/what!")
        run(f"head -c 3000000 /dev/urandom > big; {curl} -T big && {curl} | cmp big", cwd=self.here)
        self.daemon.reload("AccessControl { login{ AllowUsers{*} } }")
        self.assertNotIn(subprocess.run(curl, shell=True, capture_output=True).returncode, (0, 28))

    def test_command_lines_and_ends_of_other_clients(self):
        self.run_as_user("echo a > a; truncate -s 5M big; echo 1 > data1")
        for command, said, status, heard in (
                ("scp -t  new ", b"C0644 1 x\nx\0", 0, b"\0\0\0"),
                ("scp -vt ''", b"C0644 1 x\nx\0", 0, b"\0\0\0"),
                ("scp -pf a", b"\0\0\0", 0, b"C0644 2 a\na\n\0"),
                ("scp -f big", b"\0\0", 0, bytes(5 << 20)),
                ("scp -t two\\ words", b"C0644 1 x\nx\0", 0, b"\0\0\0"),
                ("scp -t ~", b"C0644 1 in-home\nx\0", 0, b"\0\0\0"),
                ("scp -t '~'", b"C0644 1 x\nx\0", 0, b"\0\0\0"),
                ("scp -f ~/a ./~ two\\ words", bytes(7), 0, b"C0600 1 two words\nx\0"),
                # As for a shell, nothing in quotes or behind a backslash is a pattern.
                ("scp -t 'data[1]'", b"C0644 1 x\nx\0", 0, b"\0\0\0"),
                ("scp -t data\\[2\\]", b"C0644 1 x\ny\0", 0, b"\0\0\0"),
                ("scp -f \"data[1]\" 'data[2'*", bytes(7), 0,
                 b"C0600 1 data[1]\nx\0C0600 1 data[2]\ny\0"),
                ("scp -f 'data'?", bytes(3), 0, b"C0644 2 data1\n1\n\0"),
                ("scp -f 'data?'", bytes(3), 1, b"No such file or directory \n"),
                ("scp -f a", b"\0", 1, b"C0644 2 a\n"),
                ("scp -f a a", b"\0\0", 1, b"C0644 2 a\na\n\0"),
                ("scp -fx a", b"\0", 1, b"invalid \n")):
            with self.subTest(command):
                answer = self.speak(command, said)
                self.assertEqual((answer[0], answer[1].endswith(heard)), (status, True),
                                 answer[1][-99:])
        self.assertEqual(run("cat new x 'two words' in-home ./~ data*", cwd=self.home),
                         "xxxxx1\nxy")

    def test_trees_with_times(self):
        run(f"""mkdir -p tree/empty tree/locked; cd tree
            head -c 30000000 /dev/urandom > big; : > nothing; chmod 600 big
            echo a > 'with blanks'; echo b > locked/bäh; echo c > "$(printf 'latin-\\351')"
            for i in $(seq 100); do echo $i > many-$i; done
            find . -exec touch -d '2001-02-03 04:05:06' {{}} +; chmod 555 locked
            chmod 2775 empty""", cwd=self.here)
        tree = self.list_tree(f"{self.here}/tree")
        self.copy("-rp", "tree", "127.0.0.1:")
        self.assertEqual(self.list_tree(f"{self.home}/tree"), tree)
        self.copy("-rp", "127.0.0.1:tree", "back")
        self.assertEqual(self.list_tree(f"{self.here}/back"), tree)
        self.copy("-rp", "tree", "127.0.0.1:tree/new/")
        self.assertEqual(self.list_tree(f"{self.home}/tree/new"), tree)

        self.copy("tree/many-1", "127.0.0.1:new.txt")
        self.copy("127.0.0.1:tree/many-[23]", "127.0.0.1:new.*", ".")
        self.copy("-T", "127.0.0.1:'tree/with blanks'", ".")  # quotes confuse the client's checks
        self.assertEqual(run("cat 'with blanks' many-2 many-3 new.txt", cwd=self.here),
                         "a\n2\n3\n1\n")
        self.copy("-r", "127.0.0.1:~", ".")  # under its own name: clients refuse «.»
        self.assertEqual(run(f"cat {os.path.basename(self.home)}/new.txt", cwd=self.here), "1\n")

    def test_attributes_of_files(self):
        run("echo a > mine; cp mine others; chmod 644 *; touch -d 1969-07-20 *", cwd=self.here)
        self.run_as_user("umask 077; : > mine")
        run(f"install -m 666 /dev/null {self.home}/others")
        self.copy("mine", "others", "127.0.0.1:")
        self.assertEqual(run("stat -c '%a %s' mine others", cwd=self.home), "600 2\n666 2\n")
        self.daemon.reload("DefaultUmask 022")
        run("install -m 777 mine program; install -m 666 mine document", cwd=self.here)
        self.copy("program", "document", "127.0.0.1:")
        self.assertEqual(run("stat -c %a program document", cwd=self.home), "755\n644\n")
        self.assertIn("others': Operation not permitted",
                      self.copy("-p", "mine", "others", "127.0.0.1:", status=1))
        run(f"touch -d 1969-07-20 {self.home}/mine")
        self.copy("-p", "127.0.0.1:mine", "127.0.0.1:others", ".")
        self.assertEqual(run("stat -c '%a %Y' mine", cwd=self.here), "644 0\n")

    def test_the_rest_arrives(self):
        self.run_as_user("""mkdir -p there/sub there/closed; cd there
            for i in $(seq 20); do echo $i > $i; done; echo x > sub/x; mkfifo pipe
            chmod 000 7 closed; ln -s 1 link; ln -s sub linked; ln -s .. sub/round
            ln -s no dangling
            echo evil > "$(printf "a\\nC0644 5 injected")" """)
        complaints = self.copy("-r", "127.0.0.1:there", ".", status=1)
        self.assertEqual(run("ls there", cwd=self.here).split(),
                         sorted({*map(str, range(1, 21)), "sub", "link", "linked"} - {"7"}))
        self.assertEqual(run("cat there/link there/linked/x", cwd=self.here), "1\nx\n")
        for part in ("there/7': Permission denied", "there/closed': Permission denied",
                     "there/sub/round': Too many levels", "there/dangling': No such file",
                     "special file: 'there/pipe'", "Skipping 'there/a C0644 5 injected'"):
            self.assertIn(part, complaints)

        self.run_as_user("rm -f there/5; mkdir there/5; chmod 400 there/9")
        complaints = self.copy("-r", "there", "127.0.0.1:", status=1)
        self.assertIn("there/5': Is a directory", complaints)
        self.assertIn("there/9': Permission denied", complaints)
        self.assertEqual(run(f"cat {self.home}/there/20"), "20\n")

    def test_files_that_do_not_open_fire_their_triggers(self):
        self.daemon.reload(f"""UploadFailedCommand /bin/touch {self.here}/up-$Filename-$ErrorCode
            DownloadFailedCommand /bin/touch {self.here}/down-$Filename-$ErrorCode""")
        self.run_as_user("echo a > a; chmod 000 a")
        self.speak("scp -t a", b"C0644 1 a\n")
        self.speak("scp -f a", b"\0")
        tervox.wait_for(lambda: sorted(os.listdir(self.here)) == ["down-a-13", "up-a-13"],
                        "the run of both triggers")

    def test_client_that_refuses(self):
        self.run_as_user("""mkdir -p tree/b tree/c; echo a > tree/a; echo x > tree/b/x
            echo c > tree/c/c; echo d > tree/d""")
        run("mkdir -p tree/a; touch tree/b", cwd=self.here)
        self.copy("-r", "127.0.0.1:tree", ".", status=1)
        self.assertEqual(run("find tree | sort", cwd=self.here).split(),
                         ["tree", "tree/a", "tree/b", "tree/c", "tree/c/c", "tree/d"])

    def test_full_disk(self):
        run(f"mkdir {self.home}/small && mount -t tmpfs -o size=1m,mode=777 none {self.home}/small")
        run("truncate -s 3m a-big; echo fits > b", cwd=self.here)
        complaints = self.copy("a-big", "b", "127.0.0.1:small", status=1)
        self.assertIn("a-big': No space left on device", complaints)
        run(f": > {self.home}/small/a-big")
        self.copy("b", "127.0.0.1:small")
        self.assertEqual(run(f"cat {self.home}/small/b"), "fits\n")

    def test_patterns_are_expanded_one_after_the_other(self):
        """All their matches at once would take gigabytes."""
        self.run_as_user("seq -f %0200g 2000 | xargs touch")
        with paramiko.Transport(("127.0.0.1", self.daemon.port)) as client:
            client.connect(username=self.user.name, password=self.user.password)
            session, = self.daemon.sessions()
            scp = client.open_session(timeout=60)
            scp.settimeout(60)
            scp.exec_command("scp -f" + " *" * 10_000)
            scp.sendall(bytes(1))
            self.assertEqual(scp.recv(5), b"C0644")
            peak = re.search(r"VmHWM:\s*(\d+) kB", run(f"cat /proc/{session}/status"))[1]
            self.assertLess(int(peak), 200_000)
            scp = client.open_session(timeout=60)
            busy = tervox.processor_time(session) + 1
            scp.exec_command("scp -f" + " *x" * 10_000)  # nothing matches
            scp.sendall(bytes(1))
            tervox.wait_for(lambda: tervox.processor_time(session) > busy, "the search")
        tervox.wait_for(lambda: not self.daemon.sessions(), "the end of the session")

    def test_pattern_whose_listing_breaks_off(self):
        self.run_as_user("mkdir d; echo a > d/a")
        with paramiko.Transport(("127.0.0.1", self.daemon.port)) as client:
            client.connect(username=self.user.name, password=self.user.password)
            session, = self.daemon.sessions()
            with tervox.failing(session, "getdents64", "error=EIO:when=2+2", f"{self.home}/d"):
                scp = client.open_session(timeout=60)
                scp.exec_command("scp -f d/*")
                scp.sendall(bytes(3))
                self.assertNotEqual(scp.recv_exit_status(), 0)

    def test_bad_records(self):
        os.mkdir(f"{self.home}/in")
        run(f"chown {self.user.name} {self.home}/in")
        for record in (b"C0644 1 ../out", b"C0644 1 in/../../out", b"C0644 1 ..", b"D0755 0 ..",
                       b"D0755 0 ../out", b"C0644 1 ", b"C0644 1out", b"X0644 1 a", b"", b"T1 2 3",
                       b"C0644 18446744073709551616 a", b"C" + b"0" * 70000):
            with self.subTest(record[:40]):
                status, answers = self.speak("scp -r -t in", record + b"\nx\0")
                self.assertEqual(status, 1)
                self.assertRegex(answers, rb"^\0\x02scp: \d{5}: Malformed control string: .*\n$")
        self.assertEqual(os.listdir(f"{self.home}/in"), [])
        self.assertFalse(os.path.exists(f"{self.home}/out"))

    def test_unfinished_file(self):
        self.assertEqual(self.speak("scp -t a", b"C0644 5 a\nhello"), (0, b"\0\0\0"))
        self.assertEqual(self.speak("scp -t a", b"C0644 5 a\nhell"), (1, b"\0\0"))
        self.assertEqual(self.speak("scp -r -t .", b"D0755 0 b\n"), (1, b"\0\0"))

    def test_commands(self):
        run(f"mkdir {self.home}/a1 {self.home}/a2; touch {self.home}/file")
        for command, complaint in (
                ("scp -t a b", "arguments"), ("scp -t a ''", "arguments"),
                ("scp -x -t a", "arguments"), ("scp -f", "arguments"), ("scp -t a?", "arguments"),
                ("scp -d -t missing", "No such file"), ("scp -d -t file", "Not a directory")):
            with self.subTest(command):
                status, answers = self.speak(command, b"")
                self.assertEqual((status, answers[:6]), (1, b"\x02scp: "))
                self.assertIn(complaint, answers.decode())
        for target, reason in (("missing/new", b"No such file"), ("file", b"File exists")):
            status, answers = self.speak(f"scp -r -t {target}", b"D0755 0 a\n")
            self.assertEqual(status, 1)
            self.assertRegex(answers, b"^\0\x02scp: .*Failed to create directory .*" + reason)
        self.daemon.reload("AccessControl { Login { AllowUsers{*} } }")
        self.assertIn(b"SCP access is denied", self.speak("scp -t a1", b"")[1])


if __name__ == "__main__":
    tervox.main()
