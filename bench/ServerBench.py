"""tervoxd beside Debian's OpenSSH server.

    ServerBench.py BUILD_FOLDER [quick] [large null small list line login idle many scp
                                       forward]

Both servers have an Ed25519 host key, the same key exchange and the same rules for PAM, and neither
asks the user's shell for the umask.
"""

import collections
import contextlib
import fcntl
import filecmp
import os
import shutil
import socket
import subprocess
import tempfile
import threading
import time

import harness
import sshd
import tervox
from harness import HERE, Relay, make_file, measure_copy, private_memory, processes, timed
from tervox import FOLDER, run, wait_for

CIPHERS = {
    "aes256-gcm": ("-c", "aes256-gcm@openssh.com"),
    "chacha20-poly1305": ("-c", "chacha20-poly1305@openssh.com"),
    "aes256-ctr umac-128": ("-c", "aes256-ctr", "-o", "MACs=umac-128-etm@openssh.com"),
}
GCM = CIPHERS["aes256-gcm"]


class Tervoxd(tervox.Daemon):
    def __init__(self):
        super().__init__("LogTopicDebug no")


class OpenSSH(harness.Peer):
    def __init__(self):
        port = harness.free_port()
        shutil.copy("/etc/pam.d/tervoxd", "/etc/pam.d/sshd")
        os.mkdir("/run/sshd")
        folder = tempfile.mkdtemp(dir=FOLDER)
        tervox.make_key(path=f"{folder}/hostkey")
        # sftp-server runs as the user, who may have no access to the checkout.
        os.chmod(folder, 0o755)
        shutil.copy(f"{tervox.borrowed('openssh-sftp-server')}/usr/lib/openssh/sftp-server", folder)
        with open(f"{folder}/config", "w") as file:
            file.write(f"""
                ListenAddress 127.0.0.1
                Port {port}
                PidFile none
                HostKey {folder}/hostkey
                UsePAM yes
                MaxStartups 1000
                Subsystem sftp {folder}/sftp-server
                """)
        super().__init__("OpenSSH", [sshd.install(), "-D", "-f", file.name], port)


class Bench(harness.Comparison):
    peer = OpenSSH

    def __init__(self, quick):
        self.user = tervox.Account()
        self.key = tervox.make_key()
        self.user.add_key(run(f"cat {self.key}.pub"), "authorized_keys")
        run(f"""install -d -o {self.user.name} -m 700 {self.user.home}/.ssh
            cp -p {self.user.key_folder}/authorized_keys {self.user.home}/.ssh""")
        super().__init__(quick, Tervoxd(), self.peer())

    # ---- Clients. ----

    def options(self, port):
        return ["-F", "/dev/null", "-q", "-o", "GSSAPIAuthentication=no",
                "-o", "StrictHostKeyChecking=no", "-o", "UserKnownHostsFile=/dev/null",
                "-o", "IdentitiesOnly=yes", "-i", self.key, "-o", f"User={self.user.name}",
                "-o", f"Port={port}", "-o", "KexAlgorithms=curve25519-sha256"]

    def sftp(self, port, commands, *options):
        """Seconds that the commands take, with the log-in."""
        return timed(["sftp", *self.options(port), *options, "-b", "-", "127.0.0.1"],
                     input=commands, text=True, stdout=subprocess.DEVNULL)

    # ---- Rows. ----

    def large_files(self):
        mib = 64 if self.quick else 1024
        there, here = f"{self.user.home}/there", f"{HERE}/here"
        make_file(there, mib, self.user.name)
        for name, cipher in CIPHERS.items():
            self.compare_transfer(f"sftp get {name}", lambda server: measure_copy(
                there, here, lambda: self.sftp(server.port, f"get {there} {here}", *cipher)), mib)
            shutil.copy(there, here)
            self.compare_transfer(f"sftp put {name}", lambda server: measure_copy(
                here, f"{there}-new",
                lambda: self.sftp(server.port, f"put {here} {there}-new", *cipher)), mib)
        os.remove(there)
        os.remove(here)

    def downloads_to_nowhere(self):
        """The client writes nothing to a disk."""
        mib = 64 if self.quick else 1024
        there = f"{self.user.home}/there"
        make_file(there, mib, self.user.name)
        self.compare_transfer("sftp get to /dev/null", lambda server: self.sftp(
            server.port, f"get {there} /dev/null", *GCM), mib)
        os.remove(there)

    def small_files(self):
        count = 500 if self.quick else 10000
        source = f"{HERE}/small"
        os.mkdir(source)
        for i in range(count):
            with open(f"{source}/{i}", "wb") as file:
                file.write(os.urandom(4096))

        def measure(server, command, source, target):
            seconds = self.sftp(server.port, f"{command} -r {source} {target}", *GCM)
            run(f"diff -r {source} {target} && rm -r {target}")
            return seconds

        for command, target in (("put", f"{self.user.home}/small"), ("get", f"{HERE}/back")):
            self.compare(f"sftp {command} of 4 KiB files",
                         lambda server: measure(server, command, source, target), "files/s", count)
        shutil.rmtree(source)

    def listing(self):
        count = 1000 if self.quick else 10000
        folder = f"{self.user.home}/list"
        os.mkdir(folder)
        for i in range(count):
            open(f"{folder}/{i}", "w").close()
        for command in ("ls -l", "ls -1"):  # the long one also asks for the owners' names
            self.compare(f"sftp {command} of {count} files", lambda server: self.sftp(
                server.port, f"{command} {folder}\n" * 10, *GCM), "files/s", count * 10)
        shutil.rmtree(folder)

    def long_line(self):
        mib = 16 if self.quick else 256
        source, target = f"{HERE}/long", f"{self.user.home}/long"
        make_file(source, mib, self.user.name)
        relays = {server: Relay(server.port, 0.05) for server in self.servers}
        # By default the client has at most 64 requests in flight, and only that would be measured.
        self.compare("sftp put, round trip of 100 ms", lambda server: measure_copy(
            source, target, lambda: self.sftp(relays[server].port, f"put {source} {target}", *GCM,
                                              "-R", "1024")), "MiB/s", mib)
        os.remove(source)

    def log_ins(self):
        count = 64 if self.quick else 480

        def measure(server):
            return timed(["xargs", "-P", "16", "-I{}", "ssh", *self.options(server.port),
                          "127.0.0.1", "true"], input="-\n" * count, text=True)

        self.compare("log-ins, 16 at a time", measure, "/s", count)

    @contextlib.contextmanager
    def idle_session(self, server):
        control = f"{HERE}/control"
        ssh = ["ssh", *self.options(server.port), "-S", control]
        # Goes to the background when it's logged in.
        subprocess.run([*ssh, "-M", "-N", "-f", "127.0.0.1"], check=True)
        time.sleep(1)
        yield
        subprocess.run([*ssh, "-O", "exit", "127.0.0.1"], check=True, stderr=subprocess.DEVNULL)
        wait_for(lambda: len(list(processes(server.pid))) == 1, "the session's end")

    def idle_memory(self):
        def measure(server):
            before = private_memory(server)
            with self.idle_session(server):
                return private_memory(server) - before

        self.compare("private memory of an idle session", measure, "KiB")

    def many_sessions(self):
        """All are open before the first one moves its file, there and back."""
        count = 20 if self.quick else 500
        source, folder = f"{self.user.home}/many", f"{HERE}/many"
        make_file(source, 1, self.user.name)
        lost = collections.Counter()

        def measure(server):
            os.mkdir(folder)
            run(f"install -d -o {self.user.name} {source}-back")
            with open(f"{HERE}/gate", "w") as gate:
                fcntl.flock(gate, fcntl.LOCK_EX)
                clients = [self.begin_transfer(server, gate.name, source, f"{folder}/{i}",
                                               f"{source}-back/{i}") for i in range(count)]
                wait_for(lambda: len(os.listdir(folder)) + sum(
                    client.poll() is not None for client in clients) >= count, "log-ins", 120)
                start = time.monotonic()
            for client in clients:
                client.wait()
            seconds = time.monotonic() - start
            for i in range(count):
                back = f"{source}-back/{i}"
                lost[server] += not (os.path.exists(back) and filecmp.cmp(source, back, False))
            run(f"rm -r {folder} {source}-back")
            return seconds

        self.compare(f"{count} sessions at once", measure, "files/s", count * 2)
        print(f"{'  of them lost':40} {'':6} {lost[self.servers[0]]:13} {lost[self.servers[1]]:13}")

    def begin_transfer(self, server, gate, source, here, back):
        client = subprocess.Popen(["sftp", *self.options(server.port), *GCM, "-b", "-",
                                   "127.0.0.1"], stdin=subprocess.PIPE, stdout=subprocess.DEVNULL)
        client.stdin.write(f"!touch {here}; flock -s {gate} true\n"
                           f"get {source} {here}\nput {here} {back}\n".encode())
        client.stdin.close()
        return client

    def scp(self):
        mib = 64 if self.quick else 1024
        there, here = f"{self.user.home}/there", f"{HERE}/here"

        def measure(server, arguments):
            return timed(["scp", "-O", *self.options(server.port), *GCM, *arguments])

        make_file(there, mib, self.user.name)
        self.compare_transfer("scp -O, down", lambda server: measure_copy(
            there, here, lambda: measure(server, [f"127.0.0.1:{there}", here])), mib)
        shutil.copy(there, here)
        self.compare_transfer("scp -O, up", lambda server: measure_copy(
            here, f"{there}-new", lambda: measure(server, [here, f"127.0.0.1:{there}-new"])), mib)

    def forwarding(self):
        mib = 64 if self.quick else 1024
        block, room = bytes(1 << 20), bytearray(1 << 20)

        def send(listener):
            with listener.accept()[0] as connection:
                for _ in range(mib):
                    connection.sendall(block)

        def measure(server):
            control = f"{HERE}/control"
            ssh = ["ssh", *self.options(server.port), *GCM, "-S", control]
            with socket.create_server(("127.0.0.1", 0)) as listener:
                path = f"{HERE}/forward"
                subprocess.run([*ssh, "-M", "-N", "-f", "-L",
                                f"{path}:127.0.0.1:{listener.getsockname()[1]}", "127.0.0.1"],
                               check=True)
                threading.Thread(target=send, args=(listener,), daemon=True).start()
                start = time.monotonic()
                with socket.socket(socket.AF_UNIX) as client:
                    client.connect(path)
                    received = 0
                    while count := client.recv_into(room):
                        received += count
                seconds = time.monotonic() - start
                assert received == mib << 20
            subprocess.run([*ssh, "-O", "exit", "127.0.0.1"], check=True, stderr=subprocess.DEVNULL)
            os.remove(path)
            return seconds

        self.compare_transfer("ssh -L", measure, mib)


ROWS = {
    "large": Bench.large_files,
    "null": Bench.downloads_to_nowhere,
    "small": Bench.small_files,
    "list": Bench.listing,
    "line": Bench.long_line,
    "login": Bench.log_ins,
    "idle": Bench.idle_memory,
    "many": Bench.many_sessions,
    "scp": Bench.scp,
    "forward": Bench.forwarding,
}


if __name__ == "__main__":
    harness.main(Bench, ROWS)
