"""What small requests and idle sessions cost the daemons, beside the figures to reach.

    CostBench.py BUILD_FOLDER [quick] [https-cost ftps-cost ssh-cost]

System calls are those of all the daemon's processes while a client makes 51 requests, less those
for a single request: so the log-in doesn't count.
"""

import re
import signal
import subprocess

import FtpsBench
import ftps
import harness
import HttpsBench
import ServerBench
from harness import HERE, make_file
from tervox import FOLDER, run, wait_for

FEW, MANY = 1, 51


class Goal:
    """Takes the place of a peer."""

    name = "to reach"
    pid = 0

    def __init__(self, *_):
        pass

    def stop(self):
        pass


def count_calls(daemon, work):
    """The daemon's system calls during `work()`, until the client's session has ended."""
    summary = f"{FOLDER}/calls"
    with subprocess.Popen(["strace", "-f", "-c", "-U", "calls,name", "-o", summary,
                           "-p", str(daemon.pid)], stderr=subprocess.PIPE, text=True) as tracer:
        try:
            assert "attached" in tracer.stderr.readline()
            work()
            wait_for(lambda: not daemon.sessions(), "the end of the session")
        finally:
            tracer.send_signal(signal.SIGINT)
    with open(summary) as file:
        return int(file.read().split()[-2])


class Cost:
    """Added to the bench of a daemon, which then runs without a peer."""

    peer = Goal

    def __init__(self, quick):
        super().__init__(quick)
        self.daemon = self.servers[0]
        self.home = self.user.home
        # As many files of 4 KiB as the folder's name says, for the client and for the user.
        run(f"""for folder in {HERE}/{FEW} {HERE}/{MANY} {self.home}/{FEW} {self.home}/{MANY}; do
                  mkdir -p $folder
                  for i in $(seq $(basename $folder)); do head -c 4K /dev/urandom >$folder/$i; done
                done
                chown -R {self.user.name} {self.home}""")

    def print_calls(self, name, goal, work, few=FEW, many=MANY):
        """`work(count)` makes `count` requests."""
        def measure():
            calls = [count_calls(self.daemon, lambda: work(count)) for count in (few, many)]
            return (calls[1] - calls[0]) / (many - few)

        costs = [measure() for _ in range(1 if self.quick else 3)]
        self.print_row(name, [costs, [goal]], "system calls")


class Https(Cost, HttpsBench.Bench):
    def measure(self):
        self.print_calls("https GET of 4 KiB", 16, lambda count: self.curl(
            self.daemon, f"/{count}/[1-{count}]", "-o", "/dev/null"))
        self.print_calls("https PUT of 4 KiB over a file", 52, lambda count: self.curl(
            self.daemon, f"/{count}/", "-T", f"{HERE}/{count}/[1-{count}]"))


class Ftps(Cost, FtpsBench.Bench):
    def measure(self):
        login = f"{self.user.name}:{self.user.password}@127.0.0.1:{self.daemon.port}"
        self.print_calls("FTPS get of 4 KiB", 80, lambda count: run(
            f"""lftp --norc -c "set ssl:ca-file {ftps.authority().pem}; set xfer:clobber yes
                                open ftp://{login}/{count}
                                get -O {HERE}/{count} $(seq -s ' ' {count})" """))


class Ssh(Cost, ServerBench.Bench):
    def measure(self):
        self.print_calls("sftp get of 4 KiB", 26, lambda count: self.sftp(
            self.daemon.port, f"get -r {self.home}/{count} {HERE}"))

        def put(count):
            run(f"rm -rf {self.home}/back")
            self.sftp(self.daemon.port, f"put -r {HERE}/{count} {self.home}/back")

        self.print_calls("sftp put of 4 KiB", 24, put)

        def put_large(mib):
            make_file(f"{HERE}/large", mib)
            self.sftp(self.daemon.port, f"put {HERE}/large {self.home}/large")

        self.print_calls("sftp put, for each MiB", 110, put_large, many=65)
        with self.idle_session(self.daemon):
            memory = run(f"cat /proc/{self.daemon.sessions()[0]}/smaps_rollup")
        self.print_row("private memory of an idle session",
                       [[int(re.search(r"Private_Dirty: +(\d+)", memory)[1])], [420]], "KiB")


class Bench:
    def __init__(self, quick):
        self.quick = quick
        print("Counted by strace -f -c, and as Private_Dirty in smaps_rollup:")

    def stop(self):
        pass


def alone(kind):
    def measure(bench):
        part = kind(bench.quick)
        try:
            part.measure()
        finally:
            part.stop()
    return measure


if __name__ == "__main__":
    harness.main(Bench, {"https-cost": alone(Https), "ftps-cost": alone(Ftps),
                         "ssh-cost": alone(Ssh)})
