"""Transfers through a remote root of tervoxd, beside the same ones straight to its server.

    RemoteBench.py BUILD_FOLDER [quick] [loopback line]

In the rows of "line" there are 20 ms between tervoxd and the server, and for the direct transfer
between the client and the server.
"""

import collections
import os
import subprocess

import harness
import remote
import sshd
import tervox
from harness import HERE, Relay, make_file, measure_copy, timed
from tervox import FOLDER, run

Route = collections.namedtuple("Route", "name")
Address = collections.namedtuple("Address", "folder port")


class Bench(harness.Comparison):
    def __init__(self, quick):
        self.user = tervox.Account()
        self.key = tervox.make_key()
        self.user.add_key(run(f"cat {self.key}.pub"), "authorized_keys")
        os.mkdir("/run/sshd")
        self.far = {"sshd": sshd.Sshd(), "tervoxd": remote.Tervoxd("LogTopicDebug no")}
        self.far["sshd"].authorize(run(f"cat {self.key}.pub"))

        database = f"{FOLDER}/known_hosts"
        os.mkdir(database)
        self.ports, roots = {}, ""
        for name, server in self.far.items():
            for root, port in (name, server.port), (f"{name}-line", Relay(server.port, 0.01).port):
                self.ports[root] = port
                remote.trust(database, Address(server.folder, port))
                roots += remote.alias(root, port, self.user, self.user.home)
        self.front = tervox.Daemon(f"""LogTopicDebug no
            HostKeyDatabaseLocation {database}
            SFTPVirtualDirectories {{ {roots} }}""")
        super().__init__(quick, Route("remote root"), Route("direct"))

    def stop(self):
        for server in self.front, *self.far.values():
            server.stop()

    def sftp(self, route, root, command):
        is_direct = route.name == "direct"
        port = self.ports[root] if is_direct else self.front.port
        folder = self.user.home if is_direct else f"/{root}"
        return timed(["sftp", "-F", "/dev/null", "-q", "-o", "GSSAPIAuthentication=no",
                      "-o", "StrictHostKeyChecking=no", "-o", "UserKnownHostsFile=/dev/null",
                      "-o", "KexAlgorithms=curve25519-sha256", "-c", "aes256-gcm@openssh.com",
                      "-i", self.key, "-P", str(port), "-b", "-", f"{self.user.name}@127.0.0.1"],
                     input=f"cd {folder}\n{command}", text=True, stdout=subprocess.DEVNULL)

    def transfer(self, suffix, label, mib):
        there, here = f"{self.user.home}/there", f"{HERE}/here"
        for command, source, target in ("get", there, here), ("put", here, there):
            make_file(source, mib, self.user.name)
            line = f"get there {here}" if command == "get" else f"put {here} there"
            for name in self.far:
                self.compare(f"sftp {command}, {name}{label}", lambda route: measure_copy(
                    source, target, lambda: self.sftp(route, name + suffix, line)), "MiB/s", mib)
            os.remove(source)

    def loopback(self):
        self.transfer("", "", 64 if self.quick else 1024)

    def long_line(self):
        self.transfer("-line", " 20 ms away", 32 if self.quick else 256)


if __name__ == "__main__":
    harness.main(Bench, {"loopback": Bench.loopback, "line": Bench.long_line})
