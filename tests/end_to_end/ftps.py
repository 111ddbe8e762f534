"""What the tests of tervox-ftpsd share: the daemon and its clients."""

import contextlib
import ftplib
import functools
import os
import socket
import subprocess

import certificates
import tervox
from tervox import FOLDER, wait_for


@functools.cache
def authority():
    ca = certificates.Authority(f"{FOLDER}/certificates")
    os.environ["SSL_CERT_FILE"] = ca.pem  # the daemons trust it too
    return ca


@functools.cache
def server_certificate():
    return authority().server()


class Ftpsd(tervox.Daemon):
    """Explicit TLS on `port`, implicit TLS on `implicit_port`."""

    name = "tervox-ftpsd"

    def __init__(self, options="", host="127.0.0.1", level=2, client_certificates=0, sanitizer=""):
        self.sanitizer_options = sanitizer
        self.host = host
        self.bracketed = f"[{host}]" if ":" in host else host
        self.certificate = server_certificate().p12
        self.level = level
        self.client_certificates = client_certificates
        # These sockets reserve the ports for the daemon: they are bound, but don't listen.
        family = socket.AF_INET6 if ":" in host else socket.AF_INET
        with socket.socket(family) as explicit, socket.socket(family) as implicit:
            for holder in (explicit, implicit):
                holder.bind((host, 0))
                holder.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
            self.port, self.implicit_port = explicit.getsockname()[1], implicit.getsockname()[1]
            super().__init__(options)

    def prepare(self):
        pass

    def own_options(self):
        rest = (f"certificatepath {self.certificate}, requiredencryptionlevel {self.level}, "
                f"clientcertificateauthenticationmode {self.client_certificates}")
        return f"""
            FTPSExplicitListenAddressesV2 {{ {{ address {self.bracketed}:{self.port}, {rest} }} }}
            FTPSImplicitListenAddressesV2 {{
              {{ address {self.bracketed}:{self.implicit_port}, {rest} }} }}
            FTPSPidFilename {self.folder}/pid"""

    def find_ports(self):
        pass

    def url(self, implicit):
        return (f"ftps://{self.bracketed}:{self.implicit_port}" if implicit else
                f"ftp://{self.bracketed}:{self.port}")


class Client(ftplib.FTP_TLS):
    """ftplib's client, whose data connections resume the control connection's TLS session."""

    def ntransfercmd(self, command, rest=None):
        data, size = ftplib.FTP.ntransfercmd(self, command, rest)
        return self.protect(data) if self._prot_p else data, size

    def protect(self, connection, session=None):
        return self.context.wrap_socket(connection, server_hostname=self.host,
                                        session=session or getattr(self.sock, "session", None))

    def ask(self, command):
        """The reply, whatever it is."""
        self.sock.sendall(command.encode(self.encoding, "surrogateescape") + b"\r\n")
        return self.getmultiline()

    def try_password(self, name, password):
        self.ask(f"USER {name}")
        return self.ask(f"PASS {password}")

    def is_closed(self):
        """Waits for the server to close the connection. False if it sends anything more."""
        with contextlib.suppress(ConnectionError):
            return self.file.readline() == ""
        return True

    def get(self, command, rest=None):
        """The data, in whichever TYPE is set."""
        with self.transfercmd(command, rest) as data:
            contents = b"".join(iter(lambda: data.recv(1 << 20), b""))
        self.voidresp()
        return contents

    def put(self, command, contents, rest=None):
        """Closes the data connection without TLS's alert, as many clients do."""
        with self.transfercmd(command, rest) as data:
            data.sendall(contents)
        self.voidresp()


class FtpsTest(tervox.DaemonTest):
    def serve(self, options="", **settings):
        """Starts `self.daemon`, and makes `self.user` if the test has none."""
        if not hasattr(self, "user"):
            self.user = tervox.Account()
        self.daemon = self.start(options, functools.partial(Ftpsd, **settings))

    def connect(self, tls=True, source=None, **context):
        client = Client(context=authority().context(**context), timeout=60,
                        source_address=source and (source, 0))
        self.addCleanup(client.close)
        client.connect(self.daemon.host, self.daemon.port)
        client.sock.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        if tls:
            client.auth()
        return client

    def log_in(self, tls=True, **context):
        """A client in TYPE I, whose data is protected as its commands are."""
        client = self.connect(tls, **context)
        client.login(self.user.name, self.user.password, secure=False)
        if tls:
            client.prot_p()
        client.voidcmd("TYPE I")
        return client

    def check_replies(self, client, *cases):
        """Each case is a command and how its reply begins."""
        for command, expected in cases:
            self.assertEqual(client.ask(command)[:len(expected)], expected, command[:80])

    def curl(self, path, *options, implicit=False):
        url = self.daemon.url(implicit)
        return subprocess.run(
            ["curl", "-sS", "--ssl-reqd", "--cacert", authority().pem, "--max-time", "120",
             "-u", f"{self.user.name}:{self.user.password}", *options, f"{url}/{path}"],
            check=True, stdout=subprocess.PIPE).stdout

    def lftp(self, commands, implicit=False):
        subprocess.run(
            ["lftp", "--norc", "-c", f"""set ssl:ca-file {authority().pem}; set ftp:ssl-force yes
             set net:max-retries 1; set cmd:fail-exit yes
             open -u {self.user.name},{self.user.password} {self.daemon.url(implicit)}
             {commands}"""], check=True, timeout=300,
            env=os.environ | {"HOME": FOLDER, "LC_ALL": "C.UTF-8"})

    def write(self, name, contents=b""):
        """Creates a file of the user's, and returns its path."""
        path = os.path.join(self.user.home, name)
        with open(path, "wb") as file:
            file.write(contents)
        home = os.stat(self.user.home)
        os.chown(path, home.st_uid, home.st_gid)
        return path

    def read(self, name):
        with open(os.path.join(self.user.home, name), "rb") as file:
            return file.read()

    def note_triggers(self, *events, variables="$Filename"):
        """Options whose triggers write the events down, for `notes`."""
        self.notebook = f"{FOLDER}/notes-{self.id()}"
        with open(f"{self.notebook}.sh", "w") as file:
            file.write(f'#!/bin/sh\necho "$*" >> {self.notebook}\n')
        os.chmod(file.name, 0o755)
        return "FireFileTriggersOnError no\n" + "".join(
            f"{event}Command {file.name} {event} {variables}\n" for event in events)

    def notes(self):
        """Sorted, once all sessions have ended."""
        wait_for(lambda: not self.daemon.sessions(), "the end of all sessions")
        return sorted(tervox.run(f"touch {self.notebook}; cat {self.notebook}").splitlines())
