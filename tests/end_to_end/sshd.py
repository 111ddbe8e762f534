"""Debian's SSH server, as a peer of the suite's clients. For tests in a system of their own."""

import os
import socket
import subprocess
import tempfile

import tervox


_reservations = []


def free_port():
    """The port stays bound, so that the system gives it to no other socket. Connections to it are
    refused until a server takes it with SO_REUSEADDR."""
    _reservations.append(holder := socket.socket())
    holder.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
    holder.bind(("127.0.0.1", 0))
    return holder.getsockname()[1]


def is_listening(port):
    with open("/proc/net/tcp") as table:
        return f"0100007F:{port:04X} 00000000:0000 0A" in table.read()


def install():
    """Does what installing the package would do, and returns the path of sshd."""
    package = tervox.borrowed("openssh-server")
    tervox.run(f"""set -e
        id sshd >/dev/null 2>&1 || useradd --system -d /run/sshd -s /usr/sbin/nologin sshd
        cp -rn {package}/etc/pam.d {package}/etc/ssh /etc
        # Newer versions start programs of their own from there.
        mountpoint -q /usr/lib/openssh || {{
          cp -a /usr/lib/openssh {package}/usr/lib/openssh {tervox.FOLDER}
          mount --bind {tervox.FOLDER}/openssh /usr/lib/openssh
        }}""")
    return f"{package}/usr/sbin/sshd"


class Sshd:
    """sshd on a free port of 127.0.0.1. `options` overrule those for tests. It reads the keys of
    all users from `authorized_keys`. DaemonTest.start can start it."""

    def __init__(self, options=""):
        self.folder = tempfile.mkdtemp(dir=tervox.FOLDER)
        os.chmod(self.folder, 0o755)
        self.host_key = tervox.make_key(path=f"{self.folder}/hostkey")
        self.authorized_keys = f"{self.folder}/authorized_keys"
        self.port = free_port()
        with open(f"{self.folder}/config", "w") as file:
            file.write(f"""
                {options}
                ListenAddress 127.0.0.1:{self.port}
                HostKey {self.host_key}
                AuthorizedKeysFile {self.authorized_keys}
                PidFile none
                StrictModes no
                UsePAM yes
                LogLevel VERBOSE
                Subsystem sftp internal-sftp
                """)
        os.makedirs("/run/sshd", exist_ok=True)
        self.start_anew()

    def start_anew(self):
        open(f"{self.folder}/log", "w").close()
        self.process = subprocess.Popen(
            [install(), "-D", "-f", f"{self.folder}/config", "-E", f"{self.folder}/log"])
        self.pid = self.process.pid
        self.wait_for_log("Server listening")

    def authorize(self, line):
        with open(self.authorized_keys, "a") as file:
            file.write(line)

    def log(self):
        with open(f"{self.folder}/log", errors="replace") as file:
            return file.read()

    wait_for_log = tervox.Daemon.wait_for_log

    def stop(self):
        self.process.terminate()
        self.process.wait()
