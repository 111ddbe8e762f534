"""What the tests of remote roots share: servers to hold them, and daemons that serve them."""

import contextlib
import os
import re
import subprocess
import tempfile

import paramiko

import ftps
import https
import sshd
import tervox
from tervox import FOLDER, run, wait_for

PASSWORD = "far-Pa55word"
CREATE = paramiko.sftp.SFTP_FLAG_CREATE | paramiko.sftp.SFTP_FLAG_WRITE


def descendants(pid):
    with contextlib.suppress(OSError), open(f"/proc/{pid}/task/{pid}/children") as file:
        for child in file.read().split():
            yield int(child)
            yield from descendants(child)


def signal_sessions(server, number):
    """Sends the signal to all processes of the server except the one that listens."""
    for pid in list(descendants(server.pid)):
        with contextlib.suppress(ProcessLookupError):
            os.kill(pid, number)


def trust(database, server, key=None):
    """Enters the server's host key, or the given one, into a folder of known host keys."""
    run(f"""cp {key or server.folder + '/hostkey'}.pub {database}/{server.port}.pub
        echo 2,127.0.0.1,127.0.0.1:{server.port},{server.port}.pub >> {database}/HostKeyDB.txt""")


def alias(name, port, owner, directory, users="*", host="127.0.0.1"):
    return (f'Alias "{name}" {{ Protocol SFTP RemoteHost {host} RemotePort {port} '
            f'RemoteUsername {owner.name} RemotePassword {owner.password} '
            f'RemoteDirectory "{directory}" AllowUsers{{{users}}} }}\n')


class Tervoxd(tervox.Daemon):
    """A remote root's server, which keeps its port, and whose sessions may be killed."""

    def __init__(self, options=""):
        self.port = sshd.free_port()
        # It refuses clients on this machine that have its own identification: they may be itself.
        super().__init__(f"IdentProduct Far\n{options}")

    def own_options(self):
        return super().own_options().replace("Port 0", f"Port {self.port}")

    def start_anew(self):
        run(f"rm -f {self.folder}/pid {self.folder}/log/*")
        self.launch()
        self.find_ports()
        self.pid = wait_for(self.read_pid, "the pid file")

    def log(self):
        return re.sub(r"Child \d+ died with status code 00009", "", super().log())


class RemoteTest(ftps.FtpsTest):
    """`self.user` sees «/near», a local folder, and «/far», which is `self.far` as served by
    `self.server` to `self.owner`."""

    kind = sshd.Sshd

    @classmethod
    def setUpClass(cls):
        cls.user, cls.key = tervox.Account(), tervox.make_key()
        cls.user.add_key(run(f"cat {cls.key}.pub"), "authorized_keys")

    def setUp(self):
        self.owner = tervox.Account(PASSWORD)
        self.far = f"{self.owner.home}/pub"
        run(f"install -d -o {self.owner.name} {self.far}")
        self.here, self.database = tempfile.mkdtemp(dir=FOLDER), tempfile.mkdtemp(dir=FOLDER)
        self.server = self.start(kind=self.kind)
        trust(self.database, self.server)

    def front(self, kind=tervox.Daemon, options="", users="*", roots="", directory="pub"):
        self.daemon = self.start(f"""
            HostKeyDatabaseLocation {self.database}
            HTTPSEnablePUT yes
            HTTPSEnableDELETE yes
            SFTPVirtualDirectories {{
              Alias "near" {{ Directory "{self.user.home}" AllowUsers{{*:home}} }}
              {alias("far", self.server.port, self.owner, directory, users)} {roots} }}
            {options}""", kind)
        return self.daemon

    def ssh_client(self, program, *arguments, **options):
        subprocess.run([program, "-F", "/dev/null", "-q", "-o", "GSSAPIAuthentication=no",
                        "-o", "StrictHostKeyChecking=no", "-o", "UserKnownHostsFile=/dev/null",
                        "-o", f"User={self.user.name}", "-i", self.key,
                        "-c", "aes128-gcm@openssh.com",  # the quickest under the sanitizers
                        "-P", str(self.daemon.port), *arguments],
                       cwd=self.here, text=True, timeout=200, **{"check": True} | options)

    def open_sftp(self):
        """paramiko's client."""
        transport = paramiko.Transport(("127.0.0.1", self.daemon.port))
        self.addCleanup(transport.close)
        transport.connect(username=self.user.name, password=self.user.password)
        return transport.open_sftp_client()

    @staticmethod
    def open_handle(client, path, flags):
        """Paramiko's own files may close themselves, and hide the answer to CLOSE."""
        return client._request(paramiko.sftp.CMD_OPEN, path, flags, 0)[1].get_binary()

    def open_https(self):
        client = https.Client(self.daemon, https.basic(self.user))
        self.addCleanup(client.close)
        return client

    def put_far(self, name, contents):
        with open(f"{self.far}/{name}", "wb") as file:
            file.write(contents)
        run(f"chown {self.owner.name} '{file.name}'")

    def get_far(self, name):
        with open(f"{self.far}/{name}", "rb") as file:
            return file.read()
