"""What the tests of tervox-httpsd share: the daemon, and a client that keeps its connection."""

import base64
import functools
import http.client
import os
import re
import signal
import socket
import subprocess
import urllib.parse

import certificates
import tervox

MEGABYTE = 1 << 20
PAGES = "/usr/local/etc/HttpsFiles"
PLAIN_COOKIE = "marvoss-auth-token"
COOKIE = "__Host-" + PLAIN_COOKIE  # what browsers get over TLS
BROWSER = {"User-Agent": "Mozilla/5.0"}
FORM = {"Content-Type": "application/x-www-form-urlencoded; charset=UTF-8"}


@functools.cache
def prepare_system():
    """Puts the pages where the daemon looks for them. Returns a CA and the server's certificate."""
    tervox.run(f"cp -r --no-preserve=mode {tervox.SOURCES}/httpsd/web {PAGES}")
    authority = certificates.Authority(f"{tervox.FOLDER}/certificates")
    return authority, authority.server(kind=certificates.ELLIPTIC)


class Daemon(tervox.Daemon):
    """Serves HTTPS at `port` and `url`, and HTTP at `plain_port`. The redirect to HTTPS, PUT and
    DELETE are off unless `options` turn them on."""

    name = "tervox-httpsd"

    def prepare(self):
        self.authority, self.certificate = prepare_system()
        self.context = self.authority.context()
        # These sockets reserve the ports for the daemon: they are bound, but don't listen.
        self.reserved = socket.socket(), socket.socket()
        for holder in self.reserved:
            holder.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
            holder.bind(("127.0.0.1", 0))
        self.port, self.plain_port = (holder.getsockname()[1] for holder in self.reserved)
        self.url = f"https://127.0.0.1:{self.port}"

    def own_options(self):
        return f"""
            HTTPSListenAddresses {{
              {{address 127.0.0.1:{self.port}, certificatepath {self.certificate.p12}}} }}
            HTTPListenAddresses {{ {{address 127.0.0.1:{self.plain_port}}} }}
            RedirectHTTPListenAddressesToHTTPS no
            HTTPSPidFilename {self.folder}/pid"""

    def find_ports(self):
        self.wait_for_log("has started")
        for holder in self.reserved:
            holder.close()

    def restart(self):
        """At the same ports. Sessions go on."""
        os.kill(self.pid, signal.SIGTERM)
        os.waitpid(self.pid, 0)
        started = self.log().count("has started")
        self.launch()
        tervox.wait_for(lambda: self.log().count("has started") > started, "the restart")
        self.pid = self.read_pid()

    def open_socket(self, source="127.0.0.1", tls=True):
        port = self.port if tls else self.plain_port
        plain = socket.create_connection(("127.0.0.1", port), 60, (source, 0))
        plain.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        if not tls:
            return plain
        # The end of a connection without the TLS alert is an error.
        return self.context.wrap_socket(plain, server_hostname="127.0.0.1",
                                        suppress_ragged_eofs=False)

    def curl(self, *arguments, **options):
        """curl's result, with its output as bytes. `options` are those of subprocess.run."""
        return subprocess.run(["curl", "-sS", "--noproxy", "*", "--cacert", self.authority.pem,
                               *arguments], capture_output=True, **{"timeout": 240} | options)


class MeasuredDaemon(Daemon):
    sanitizer_options = "quarantine_size_mb=1"  # freed memory would count as growth


def get_peak_memory(process):
    return int(re.search(r"VmHWM:\s*(\d+)", tervox.run(f"cat /proc/{process}/status"))[1]) * 1024


def basic(user, password=None):
    text = f"{user.name}:{user.password if password is None else password}"
    return {"Authorization": "Basic " + base64.b64encode(text.encode()).decode()}


def read_response(stream, method="GET"):
    """The next answer from a socket's makefile("rb"), with its `body` and its `cookies`."""
    response = http.client.HTTPResponse(_Borrowed(stream), method=method)
    response.begin()
    response.body = response.read()
    response.cookies = dict(value.split(";")[0].split("=", 1)
                            for value in response.headers.get_all("Set-Cookie", []))
    return response


class _Borrowed:
    """A stream that a response reads from, and leaves open for the next one."""

    def __init__(self, stream):
        self.read, self.readline, self.readinto = stream.read, stream.readline, stream.readinto

    def makefile(self, *_):
        return self

    def close(self):
        pass

    flush = close


class Client:
    """One connection, and the next one when an answer has ended it. `headers` go with each request,
    beside Host and Content-Length; nothing is encoded or retried."""

    def __init__(self, daemon, headers=None, **options):
        self.headers = headers or {}
        self.open = lambda: daemon.open_socket(**options)
        self.connect()

    def connect(self):
        self.socket = self.open()
        self.stream = self.socket.makefile("rb")
        self.is_over = False

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.close()

    def close(self):
        self.stream.close()
        self.socket.close()

    def format(self, method, path, body=None, headers=None):
        """A header whose value is None is left out."""
        length = {} if body is None else {"Content-Length": len(body)}
        fields = {"Host": "localhost"} | length | self.headers | (headers or {})
        lines = "".join(f"{name}: {value}\r\n" for name, value in fields.items()
                        if value is not None)
        return f"{method} {path} HTTP/1.1\r\n{lines}\r\n".encode() + (body or b"")

    def send(self, data):
        self.socket.sendall(data)

    def receive(self, method="GET"):
        answer = read_response(self.stream, method)
        self.is_over = answer.headers["Connection"] == "close"
        return answer

    def request(self, method, path, body=None, headers=None):
        if self.is_over:
            self.close()
            self.connect()
        self.send(self.format(method, path, body, headers))
        return self.receive(method)

    def post(self, action, headers=None, **fields):
        """A form of the browser client."""
        body = urllib.parse.urlencode({"request": action} | fields).encode()
        return self.request("POST", "/", body, FORM | (headers or {}))

    def is_closed(self):
        """Waits for the server to close the connection. False when more bytes come first."""
        return self.stream.read(1) == b""


class HttpsTest(tervox.DaemonTest):
    def start(self, options="", kind=Daemon):
        return super().start(options, kind)

    def connect(self, daemon, headers=None, **options):
        """A client that is closed before the daemon stops."""
        client = Client(daemon, headers, **options)
        self.addCleanup(client.close)
        return client
