"""What the benches of all daemons share. Each is a program:

    XxxBench.py BUILD_FOLDER [quick] [ROW ...]

It runs one of our daemons beside its peer from Debian: the same clients, on the same machine, in
turns, with files in memory. Each row is the ratio of the two medians, above 1 where ours is the
faster or smaller one, with the medians themselves. `quick` moves little and measures once.

A bench derives from `Comparison`, has a method for each row, and ends with `main(TheClass, ROWS)`.
A server is any object with `name`, `pid` and `stop()`, such as a `tervox.Daemon`.
"""

import collections
import contextlib
import ctypes
import filecmp
import math
import os
import re
import socket
import statistics
import subprocess
import sys
import threading
import time

sys.path.insert(0, f"{os.path.dirname(os.path.abspath(__file__))}/../tests/end_to_end")
import tervox  # noqa: E402
from tervox import FOLDER, run, wait_for  # noqa: E402

HERE = f"{FOLDER}/here"  # the clients' files


def free_port():
    with socket.create_server(("127.0.0.1", 0)) as free:
        return free.getsockname()[1]


class Peer:
    """Another project's daemon, which `command` keeps in the foreground, listening on `port`."""

    def __init__(self, name, command, port):
        self.name = name
        self.port = port
        # The daemon inherits its orphans, or their processor time would be counted nowhere.
        set_child_subreaper = 36
        prctl = ctypes.CDLL(None).prctl
        self.process = subprocess.Popen(command, preexec_fn=lambda: prctl(set_child_subreaper, 1))
        self.pid = self.process.pid
        wait_for(self.is_listening, f"the start of {name}")

    def is_listening(self):
        with socket.socket() as client:
            return client.connect_ex(("127.0.0.1", self.port)) == 0

    def stop(self):
        self.process.terminate()
        self.process.wait()


def processes(pid):
    """The process and all its descendants."""
    yield pid
    with contextlib.suppress(OSError), open(f"/proc/{pid}/task/{pid}/children") as file:
        for child in file.read().split():
            yield from processes(child)


def processor_seconds(server):
    """User and system time of all the server's processes so far, those that have ended included."""
    ticks = 0
    for pid in processes(server.pid):
        with contextlib.suppress(OSError), open(f"/proc/{pid}/stat") as file:
            ticks += sum(map(int, file.read().rpartition(")")[2].split()[11:15]))
    return ticks / os.sysconf("SC_CLK_TCK")


def private_memory(server):
    """KiB of anonymous memory. What several processes share counts once."""
    kib = 0
    for pid in processes(server.pid):
        with open(f"/proc/{pid}/smaps_rollup") as file:
            kib += int(re.search(r"Pss_Anon: +(\d+)", file.read())[1])
    return kib


def keep_apart():
    """Gives one half of the processors to the servers, the other to the clients that begin later.

    Otherwise the system often puts a client and its server on the same one, and rates vary by half.
    """
    processors = sorted(os.sched_getaffinity(0))
    half = len(processors) / 2
    for pid in filter(str.isdigit, os.listdir("/proc")):
        os.sched_setaffinity(int(pid), processors[:math.ceil(half)])
    os.sched_setaffinity(0, processors[math.floor(half):])


def timed(command, **options):
    """Seconds that a command takes, which must succeed."""
    start = time.monotonic()
    subprocess.run(command, check=True, **options)
    return time.monotonic() - start


def make_file(path, mib, owner="root"):
    run(f"head -c {mib}M /dev/urandom > {path} && chown {owner} {path}")


def measure_copy(source, target, copy):
    """The seconds that `copy` returns, once `target` is known to equal `source`. Removes it."""
    seconds = copy()
    assert filecmp.cmp(source, target, shallow=False)
    os.remove(target)
    return seconds


class Comparison:
    def __init__(self, quick, ours, peer):
        self.quick = quick
        self.rounds = 1 if quick else 7  # runs on a virtual machine differ
        self.servers = (ours, peer)
        print(f"{'':40}  ratio {ours.name:>13} {peer.name:>13}", flush=True)

    def stop(self):
        for server in self.servers:
            server.stop()

    def measure_in_turns(self, measure):
        """A list of the results of `measure(server)` for each server."""
        results = {server: [] for server in self.servers}
        for i in range(self.rounds):
            for server in self.servers[::-1 if i % 2 else 1]:  # neither always has the first turn
                results[server].append(measure(server))
        return list(results.values())

    @staticmethod
    def print_row(name, results, unit, amount=None):
        """`results` are seconds in which `amount` was done; without one, less is better."""
        ours, peer = map(statistics.median, results)
        ratio = peer / ours if ours else float("nan")
        if amount:
            ours, peer = amount / ours, amount / peer
        digits = 1 if min(ours, peer) >= 10 else 2
        print(f"{name:40} {ratio:6.2f} {ours:13.{digits}f} {peer:13.{digits}f} {unit}", flush=True)

    def compare(self, name, measure, unit, amount=None):
        self.print_row(name, self.measure_in_turns(measure), unit, amount)

    def compare_transfer(self, name, measure, mib):
        """A row of MiB/s and one of the servers' processor time."""
        def measure_both(server):
            before = processor_seconds(server)
            seconds = measure(server)
            return seconds, (processor_seconds(server) - before) * 1024 / mib

        results = self.measure_in_turns(measure_both)
        seconds, costs = ([[pair[i] for pair in runs] for runs in results] for i in (0, 1))
        self.print_row(name, seconds, "MiB/s", mib)
        self.print_row("  the server's processor time", costs, "s/GiB")


class Relay:
    """Forwards connections to a port, and delays their data by `delay` seconds each way."""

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


def prepare_system():
    """Gives the private system a syslog that is read, and its own /run for log-in records."""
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


def main(kind, rows):
    """Makes `kind(quick)` and runs those of `rows` (names and methods) that were asked for."""
    wanted = set(sys.argv[2:]) - {"quick"}
    chosen = [measure for name, measure in rows.items() if name in wanted or not wanted]
    if not chosen:
        return
    tervox.enter_own_system()
    prepare_system()
    os.mkdir(HERE)
    bench = kind("quick" in sys.argv)
    keep_apart()
    try:
        for measure in chosen:
            measure(bench)
    finally:
        bench.stop()
