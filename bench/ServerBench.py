"""tervoxd beside Debian's OpenSSH server: the same clients, on the same machine, in turns.

    ServerBench.py BUILD_FOLDER [quick] [large small line login idle many scp forward]

Each row is the ratio of the two medians, above 1 where tervoxd is the faster or smaller one, with
the medians themselves. `quick` moves little and measures once. The other words choose rows.

Files are in memory. Both servers have an Ed25519 host key, the same key exchange and the same rules
for PAM, and neither asks the user's shell for his umask.
"""

import collections
import contextlib
import fcntl
import filecmp
import os
import re
import shutil
import socket
import statistics
import subprocess
import sys
import tempfile
import threading
import time

sys.path.insert(0, f"{os.path.dirname(os.path.abspath(__file__))}/../tests/end_to_end")
import tervox  # noqa: E402
from tervox import FOLDER, run, wait_for  # noqa: E402

HERE = f"{FOLDER}/here"
CIPHERS = {
    "aes256-gcm": ("-c", "aes256-gcm@openssh.com"),
    "chacha20-poly1305": ("-c", "chacha20-poly1305@openssh.com"),
    "aes256-ctr umac-128": ("-c", "aes256-ctr", "-o", "MACs=umac-128-etm@openssh.com"),
}
GCM = CIPHERS["aes256-gcm"]


class Tervoxd(tervox.Daemon):
    def __init__(self):
        super().__init__("LogTopicDebug no")


class OpenSSH:
    def __init__(self):
        with socket.create_server(("127.0.0.1", 0)) as free:
            self.port = free.getsockname()[1]
        shutil.copy("/etc/pam.d/tervoxd", "/etc/pam.d/sshd")
        os.mkdir("/run/sshd")
        folder = tempfile.mkdtemp(dir=FOLDER)
        tervox.make_key(path=f"{folder}/hostkey")
        with open(f"{folder}/config", "w") as file:
            file.write(f"""
                ListenAddress 127.0.0.1
                Port {self.port}
                PidFile none
                HostKey {folder}/hostkey
                UsePAM yes
                MaxStartups 1000
                Subsystem sftp /usr/lib/openssh/sftp-server
                """)
        self.process = subprocess.Popen(["/usr/sbin/sshd", "-D", "-f", file.name])
        self.pid = self.process.pid
        wait_for(self.is_listening, "sshd's start")

    def is_listening(self):
        with socket.socket() as client:
            return client.connect_ex(("127.0.0.1", self.port)) == 0

    def stop(self):
        self.process.terminate()
        self.process.wait()


def prepare_system():
    """Gives it a syslog that is read, and a /run of its own, for records of log-ins."""
    run("""set -e
        mount -t tmpfs none /run
        mkdir -m 755 /run/dev
        mount -t tmpfs -o mode=755 none /run/dev
        cp -a /dev/null /dev/zero /dev/full /dev/random /dev/urandom /dev/tty /run/dev
        mount --move /run/dev /dev""")
    syslog = socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM)
    syslog.bind("/dev/log")
    os.chmod("/dev/log", 0o666)

    def read():
        while syslog.recv(8192):
            pass

    threading.Thread(target=read, daemon=True).start()


class Relay:
    """Passes connections on to a port, and all that they carry later."""

    def __init__(self, port, delay):
        self.target = port
        self.delay = delay
        self.listener = socket.create_server(("127.0.0.1", 0))
        self.port = self.listener.getsockname()[1]
        self.start(self.accept)

    @staticmethod
    def start(function, *arguments):
        threading.Thread(target=function, args=arguments, daemon=True).start()

    def accept(self):
        while True:
            client = self.listener.accept()[0]
            server = socket.create_connection(("127.0.0.1", self.target))
            for source, target in ((client, server), (server, client)):
                target.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
                line = collections.deque()
                arrived = threading.Semaphore(0)
                self.start(self.read, source, line, arrived)
                self.start(self.write, target, line, arrived)

    def read(self, source, line, arrived):
        data = True
        while data:
            try:
                data = source.recv(1 << 20)
            except OSError:
                data = b""
            line.append((time.monotonic() + self.delay, data))
            arrived.release()

    @staticmethod
    def write(target, line, arrived):
        with contextlib.suppress(OSError):
            while arrived.acquire():
                due, data = line.popleft()
                time.sleep(max(0, due - time.monotonic()))
                if not data:
                    return target.shutdown(socket.SHUT_WR)
                target.sendall(data)


class Bench:
    def __init__(self, quick):
        self.quick = quick
        self.rounds = 1 if quick else 3
        self.user = tervox.Account()
        self.key = tervox.make_key()
        self.user.add_key(run(f"cat {self.key}.pub"), "authorized_keys")
        run(f"""install -d -o {self.user.name} -m 700 {self.user.home}/.ssh
            cp -p {self.user.key_folder}/authorized_keys {self.user.home}/.ssh""")
        self.servers = (Tervoxd(), OpenSSH())
        os.mkdir(HERE)
        print(f"{'':34}  ratio    tervoxd    OpenSSH", flush=True)

    def stop(self):
        for server in self.servers:
            server.stop()

    # ---- Clients. ----

    def options(self, port):
        return ["-F", "/dev/null", "-q", "-o", "GSSAPIAuthentication=no",
                "-o", "StrictHostKeyChecking=no", "-o", "UserKnownHostsFile=/dev/null",
                "-o", "IdentitiesOnly=yes", "-i", self.key, "-o", f"User={self.user.name}",
                "-o", f"Port={port}", "-o", "KexAlgorithms=curve25519-sha256"]

    def sftp(self, port, commands, *options):
        """Seconds that the commands take, with the log-in."""
        start = time.monotonic()
        subprocess.run(["sftp", *self.options(port), *options, "-b", "-", "127.0.0.1"],
                       input=commands, text=True, check=True, stdout=subprocess.DEVNULL)
        return time.monotonic() - start

    # ---- Rows. ----

    def compare(self, name, measure, unit, amount=None):
        """`measure` tells seconds, in which `amount` is done, or else what there is less of."""
        results = {server: [] for server in self.servers}
        for i in range(self.rounds):
            for server in self.servers[::-1 if i % 2 else 1]:  # neither always has the first turn
                results[server].append(measure(server))
        medians = [statistics.median(result) for result in results.values()]
        ratio = medians[1] / medians[0]
        if amount:
            medians = [amount / median for median in medians]
        print(f"{name:34} {ratio:6.2f} {medians[0]:10.1f} {medians[1]:10.1f} {unit}", flush=True)

    def make_file(self, path, mib):
        run(f"head -c {mib}M /dev/urandom > {path} && chown {self.user.name} {path}")

    def measure_copy(self, source, target, copy):
        """Seconds that it takes, once it's sure that nothing has changed on the way."""
        seconds = copy()
        assert filecmp.cmp(source, target, shallow=False)
        os.remove(target)
        return seconds

    def large_files(self):
        mib = 64 if self.quick else 1024
        there, here = f"{self.user.home}/there", f"{HERE}/here"
        self.make_file(there, mib)
        for name, cipher in CIPHERS.items():
            self.compare(f"sftp get {name}", lambda server: self.measure_copy(
                there, here, lambda: self.sftp(server.port, f"get {there} {here}", *cipher)),
                "MiB/s", mib)
            shutil.copy(there, here)
            self.compare(f"sftp put {name}", lambda server: self.measure_copy(
                here, f"{there}-new",
                lambda: self.sftp(server.port, f"put {here} {there}-new", *cipher)), "MiB/s", mib)
        os.remove(there)
        os.remove(here)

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

    def long_line(self):
        mib = 16 if self.quick else 256
        source, target = f"{HERE}/long", f"{self.user.home}/long"
        self.make_file(source, mib)
        relays = {server: Relay(server.port, 0.05) for server in self.servers}
        # The client's own limit of 64 requests would be all that is measured.
        self.compare("sftp put, round trip of 100 ms", lambda server: self.measure_copy(
            source, target, lambda: self.sftp(relays[server].port, f"put {source} {target}", *GCM,
                                              "-R", "1024")), "MiB/s", mib)
        os.remove(source)

    def log_ins(self):
        count = 64 if self.quick else 480

        def measure(server):
            start = time.monotonic()
            subprocess.run(["xargs", "-P", "16", "-I{}", "ssh", *self.options(server.port),
                            "127.0.0.1", "true"], input="-\n" * count, text=True, check=True)
            return time.monotonic() - start

        self.compare("log-ins, 16 at a time", measure, "/s", count)

    @staticmethod
    def processes(pid):
        """It, and all that come from it."""
        yield pid
        with open(f"/proc/{pid}/task/{pid}/children") as file:
            for child in file.read().split():
                yield from Bench.processes(child)

    def private_memory(self, server):
        """KiB that no program's file backs. What several processes share counts once."""
        kib = 0
        for pid in self.processes(server.pid):
            with open(f"/proc/{pid}/smaps_rollup") as file:
                kib += int(re.search(r"Pss_Anon: +(\d+)", file.read())[1])
        return kib

    def idle_session(self):
        def measure(server):
            before = self.private_memory(server)
            control = f"{HERE}/control"
            ssh = ["ssh", *self.options(server.port), "-S", control]
            # Goes to the background when it's logged in.
            subprocess.run([*ssh, "-M", "-N", "-f", "127.0.0.1"], check=True)
            time.sleep(1)
            kib = self.private_memory(server) - before
            subprocess.run([*ssh, "-O", "exit", "127.0.0.1"], check=True, stderr=subprocess.DEVNULL)
            wait_for(lambda: len(list(self.processes(server.pid))) == 1, "the session's end")
            return kib

        self.compare("private memory of an idle session", measure, "KiB")

    def many_sessions(self):
        """All are open before the first one moves its file, there and back."""
        count = 20 if self.quick else 500
        source, folder = f"{self.user.home}/many", f"{HERE}/many"
        self.make_file(source, 1)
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
        print(f"{'  of them lost':34} {'':6} {lost[self.servers[0]]:10} {lost[self.servers[1]]:10}")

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
            start = time.monotonic()
            subprocess.run(["scp", "-O", *self.options(server.port), *GCM, *arguments], check=True)
            return time.monotonic() - start

        self.make_file(there, mib)
        self.compare("scp -O, down", lambda server: self.measure_copy(
            there, here, lambda: measure(server, [f"127.0.0.1:{there}", here])), "MiB/s", mib)
        shutil.copy(there, here)
        self.compare("scp -O, up", lambda server: self.measure_copy(
            here, f"{there}-new", lambda: measure(server, [here, f"127.0.0.1:{there}-new"])),
            "MiB/s", mib)

    def forwarding(self):
        mib = 64 if self.quick else 1024
        block = bytes(1 << 20)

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
                    while data := client.recv(1 << 20):
                        received += len(data)
                seconds = time.monotonic() - start
                assert received == mib << 20
            subprocess.run([*ssh, "-O", "exit", "127.0.0.1"], check=True, stderr=subprocess.DEVNULL)
            os.remove(path)
            return seconds

        self.compare("ssh -L", measure, "MiB/s", mib)


ROWS = {
    "large": Bench.large_files,
    "small": Bench.small_files,
    "line": Bench.long_line,
    "login": Bench.log_ins,
    "idle": Bench.idle_session,
    "many": Bench.many_sessions,
    "scp": Bench.scp,
    "forward": Bench.forwarding,
}


def main():
    tervox.enter_own_system()
    prepare_system()
    wanted = sys.argv[1:]
    quick = "quick" in wanted
    bench = Bench(quick)
    try:
        for name, measure in ROWS.items():
            if name in wanted or not set(wanted) - {"quick"}:
                measure(bench)
    finally:
        bench.stop()


if __name__ == "__main__":
    main()
