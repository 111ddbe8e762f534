"""Shells and commands, with OpenSSH's client and with what runs over it."""

import concurrent.futures
import contextlib
import fcntl
import os
import pty
import re
import select
import struct
import subprocess
import termios
import time

import paramiko

import tervox
from tervox import FOLDER, Account, run, wait_for


def setUpModule():
    run("""mount -t tmpfs none /run && touch /run/utmp
        mount -t tmpfs none /var/log && touch /var/log/wtmp""")


class ShellTest(tervox.DaemonTest):
    def run_there(self, *command, **options):
        return subprocess.run([*self.ssh, *command], capture_output=True, timeout=120, **options)

    def check(self, *command, status=0, output=None, error=b"", **options):
        result = self.run_there(*command, **options)
        self.assertEqual((result.returncode, result.stderr), (status, error), command)
        if output is not None:
            self.assertEqual(result.stdout, output, command)

    def test_ends_of_commands(self):
        self.log_in()
        host = "127.0.0.1"
        self.check(host, "exit 3", status=3)
        self.check(host, "echo out; echo err >&2", output=b"out\n", error=b"err\n")
        self.check(host, "kill -9 $$", status=255)
        self.check(host, "head -c 5", stdin=open("/dev/zero"), output=bytes(5))
        self.check(host, "head -c 50000000 /dev/zero | tr '\\0' x; exit 4", status=4,
                   output=b"x" * 50_000_000)
        data = os.urandom(20_000_000)
        self.check(host, "cat", input=data, output=data)
        self.check(host, input=b"exit 5\n", status=5)

    def test_what_is_typed_and_printed_is_not_logged(self):
        self.log_in("LogTopicDebugLevel 99")
        for options in ([], ["-tt"]):
            self.run_there(*options, "127.0.0.1", "head -c 99 | tr a-z A-Z | tee /dev/stderr",
                           input=b"typed qzx secret\n" * 9)
        traces = self.daemon.log()
        self.assertIn("XXXXXX", traces)
        self.assertNotRegex(traces, "(?i)qzx|71 7a 78|51 5a 58")

    def test_programs_belong_to_the_user(self):
        self.log_in("EnvironmentVariableFilter { TVX_* }", "-G daemon")
        uid = run(f"id -u {self.user.name}").strip()
        run(f"echo 'umask 027' > {self.user.home}/.tervoxrc")
        self.check("-o", "SendEnv=TVX_*", "127.0.0.1", "id -u; id -Gn; umask; pwd; echo $TVX_A",
                   env=os.environ | {"TVX_A": "b"},
                   output=f"{uid}\n{self.user.name} daemon\n0027\n{self.user.home}\nb\n".encode())
        run(f"rm -r {self.user.home}")

    def test_signals_reach_only_what_the_user_could_end(self):
        self.log_in()
        run(f"install -m 4755 $(which setpriv) {FOLDER}/sudo")
        with paramiko.Transport(("127.0.0.1", self.daemon.port)) as client:
            client.connect(username=self.user.name, password=self.user.password)
            channel = client.open_session()
            channel.exec_command(f"{FOLDER}/sudo --reuid 0 sleep 4711 & sleep 4712")
            wait_for(lambda: run("pgrep -c 'sleep' || true") == "2\n", "both programs")
            signal = paramiko.Message()
            signal.add_byte(b"\x62")  # SSH_MSG_CHANNEL_REQUEST
            signal.add_int(channel.remote_chanid)
            signal.add_string("signal")
            signal.add_boolean(False)
            signal.add_string("KILL")
            client._send_user_message(signal)
            wait_for(lambda: "4712" not in run("ps ax"), "the end of the user's own")
            self.assertIn("sleep 4711", run("ps ax"))
            run("pkill sleep")

    def test_failures_of_programs_are_logged_with_the_connection(self):
        self.log_in()
        command = "exec 0<&-; until [ -e end ]; do sleep 0.1; done"
        client = subprocess.Popen([*self.ssh, "127.0.0.1", command], stdin=open("/dev/zero"))
        self.addCleanup(client.kill)
        self.daemon.wait_for_log(r",conn,.*: SessionChannelUnix::On\w+: Broken pipe")
        run(f"touch {self.user.home}/end")
        self.assertEqual(client.wait(60), 0)
        run(f"install -m 755 /dev/null {self.user.home}/shell")
        run(f"usermod -s {self.user.home}/shell {self.user.name}")
        self.assertIn(b"Exec format", self.run_there("127.0.0.1", "true").stderr)
        self.daemon.wait_for_log(r",conn,.*: Could not start program \(.*/shell\): Exec format")

    def test_home_that_is_no_folder(self):
        keys = f"PublicKeyFolder {FOLDER}/moved-home/.tervox/publickey\n"
        self.log_in(keys)
        run(f"mv {self.user.home} {FOLDER}/moved-home; touch {self.user.home}")
        result = self.run_there("127.0.0.1", "pwd")
        self.assertEqual(result.stdout, b"/\n")
        self.assertIn(b"failed: Not a directory", result.stderr)
        self.daemon.wait_for_log(r",conn,.*: chdir to '.*' failed: Not a directory")
        self.daemon.reload(keys + "ChrootUsers {*}")
        self.assertEqual(self.run_there("127.0.0.1", "pwd").stdout, b"")
        self.daemon.wait_for_log(r",conn,.*: chroot to '.*' failed: Not a directory")

    def test_login_shell_on_a_terminal(self):
        with open(f"{FOLDER}/motd", "w") as file:
            file.write("Hello\n")
        self.log_in(f"MOTDPath {file.name}\nResolveHostnamesForUtmp yes")
        master, slave = pty.openpty()
        set_size(slave, 40, 100)
        with subprocess.Popen([*self.ssh, "-tt", "127.0.0.1"], stdin=slave, stdout=slave,
                              stderr=slave, env=os.environ | {"TERM": "vt220"}) as client:
            os.close(slave)
            output = b""

            def see(pattern):
                nonlocal output

                def is_there():
                    nonlocal output
                    if select.select([master], [], [], 0.1)[0]:
                        with contextlib.suppress(OSError):
                            output += os.read(master, 65536)
                    return re.search(pattern, output)
                try:
                    wait_for(is_there, pattern)
                except AssertionError:
                    client.kill()
                    self.fail(f"{pattern} isn't in {output}")

            see(rb"Hello\r\n")
            os.write(master, b"until who /run/utmp | grep localhost; do :; done\n"
                             b"echo $0 $TERM $(stty size); tty\n")
            see(rb"%s +(pts/\d+) .*\(localhost\)\r\n(?s:.*)-sh vt220 40 100\r\n/dev/\1\r\n"
                % self.user.name.encode())
            set_size(master, 50, 132)
            client.send_signal(28)  # SIGWINCH
            os.write(master, b"until stty size | grep '50 132'; do :; done; echo re''sized\n")
            see(rb"resized\r\n")
            os.write(master, b"sh -c \"echo slee''ping; exec sleep 60\"\n")
            see(rb"sleeping\r\n")
            os.write(master, b"\x03")
            see(rb"\^C\s+\$ $")  # the shell drops what is typed before its prompt
            os.write(master, b"seq 20000; exit 7\n")
            see(rb"\r\n20000\r\n")
            self.assertEqual(client.wait(20), 7)
        os.close(master)
        self.assertEqual(run("who /run/utmp"), "")
        self.assertRegex(run("who /var/log/wtmp"), self.user.name)
        # If TERM was set but empty, systemctl would start a pager.
        job = subprocess.run(["env", "-u", "TERM", *self.ssh, "-tt", "127.0.0.1",
                              "echo ${TERM-no}"],
                             stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, timeout=20)
        self.assertEqual(job.stdout, b"no\r\n")

    @contextlib.contextmanager
    def shared_connection(self):
        """Options and host for clients that share one connection."""
        control = f"{FOLDER}/control"
        shared = ["-S", control, "127.0.0.1"]
        with subprocess.Popen([*self.ssh, "-M", "-N", *shared]) as master:
            try:
                wait_for(lambda: os.path.exists(control), "the connection")
                yield shared
            finally:
                master.kill()  # it misses a SIGTERM that comes just before it waits

    def test_ten_channels_at_once(self):
        self.log_in()
        data = [os.urandom(3_000_000) for _ in range(10)]
        with self.shared_connection() as shared, concurrent.futures.ThreadPoolExecutor(10) as pool:
            results = pool.map(lambda each: self.run_there(*shared, "cat", input=each), data)
            self.assertEqual([result.stdout for result in results], data)
        self.assertEqual(len(re.findall("Session channel open request", self.daemon.log())), 10)

    def test_programs_without_streams(self):
        """A client that shares its connection closes the channel when the streams have ended."""
        self.log_in()
        command = "exec >&- 2>&-; sleep 0.3; exit 3"
        with self.shared_connection() as shared:
            self.check(*shared, command, stdin=subprocess.DEVNULL, status=3)

    def test_rights_and_forced_commands(self):
        self.log_in("AccessControl { Login { AllowUsers{*} } }")
        self.check("127.0.0.1", "echo run", status=255, output=b"")
        self.daemon.wait_for_log("Remote execution access has been disabled")
        self.log_in(key_options='command="echo forced; exit 6" ')
        run(f"echo exec sh > {self.user.home}/.profile")  # as some users start zsh there
        for command in ([], ["echo mine"], ["-tt", "echo mine"]):
            result = self.run_there("127.0.0.1", *command, input=b"")
            self.assertEqual((result.stdout.strip(), result.returncode), (b"forced", 6))
        self.assertEqual(self.run_there("-s", "127.0.0.1", "sftp").returncode, 255)

    def test_subsystem_of_the_administrator(self):
        self.log_in("SubsystemList { upper=tr a-z A-Z }")
        self.check("-s", "127.0.0.1", "upper", input=b"hello", output=b"HELLO")

    def test_rsync_and_git(self):
        self.log_in()
        tree = f"{FOLDER}/tree"
        run(f"""mkdir {tree}; cd {tree}; seq 1000 | split -l 1; head -c 30000000 /dev/urandom > big
            git init -q; git add .; git -c user.name=x -c user.email=x commit -qm all""")
        there = f"127.0.0.1:{self.user.home}"
        environment = os.environ | {"GIT_SSH_COMMAND": " ".join(self.ssh)}
        run(f"""set -e
            rsync -a -e '{" ".join(self.ssh)}' {tree} {there}/
            diff -r {tree} {self.user.home}/tree
            git clone -q {there}/tree {FOLDER}/clone
            diff -r -x .git {tree} {FOLDER}/clone
            cd {FOLDER}/clone && git push -q origin HEAD:refs/heads/other""", env=environment)


def set_size(terminal, rows, columns):
    fcntl.ioctl(terminal, termios.TIOCSWINSZ, struct.pack("HHHH", rows, columns, 0, 0))


if __name__ == "__main__":
    tervox.main()
