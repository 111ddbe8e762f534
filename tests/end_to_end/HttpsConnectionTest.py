"""Whatever a client sends or fails to read, it gets the right status, and is cut off in time."""

import contextlib
import os
import re
import select
import signal
import socket
import ssl
import subprocess
import threading
import time

import https
import tervox
from https import BROWSER, MEGABYTE, Client, MeasuredDaemon, basic, get_peak_memory
from tervox import Account, run, wait_for

OPTIONS = "RestrictSFTPToHome yes\nHTTPSEnablePUT yes\nHTTPSEnableDELETE yes\n"


class MisconfiguredDaemon(https.Daemon):
    """Of its addresses only those on 127.0.0.1 are in order."""

    def own_options(self):
        self.taken = socket.create_server(("127.0.0.4", self.port))
        good = f"certificatepath {self.certificate.p12}"
        plain = "".join(f"{{address 127.0.0.{host}:{self.plain_port}}} " for host in (1, 2, 4, 5))
        return super().own_options() + f"""
            HTTPSListenAddresses {{
              {{address 127.0.0.2:{self.port}, certificatepath {self.certificate.key}}}
              {{address 127.0.0.3:{self.port}}}
              {{address 127.0.0.4:{self.port}, {good}}}
              {{address 127.0.0.1:{self.port}, {good}}} }}
            HTTPListenAddresses {{ {plain} }}
            RedirectHTTPListenAddressesToHTTPS yes"""


class HttpsConnectionTest(https.HttpsTest):
    def setUp(self):
        self.user = Account()
        run(f"echo text > {self.user.home}/a; truncate -s 1G {self.user.home}/large")

    def wait_for_end(self, daemon, seconds=20):
        wait_for(lambda: not daemon.sessions(), "the end of the session", seconds)

    def test_malformed_requests(self):
        daemon = self.start(OPTIONS)
        head = "Host: h\r\nAuthorization: %s\r\n" % basic(self.user)["Authorization"]
        nested = "<a>" * 300000
        for line, rest, status, closes in (
                ("GET  /a\tHTTP/1.2", "\r\n", 200, False),
                ("GET /a HTTP/1.1", "Connection: TE, Close\r\n\r\n", 200, True),
                ("GET HTTPS://elsewhere:1/a HTTP/1.1", "\r\n", 200, False),
                ("\r\nGET /a HTTP/1.1", "\r\n", 200, False),
                ("GET /a HTTP/1.0", "\r\n", 400, True),
                ("GET /a http/1.1", "\r\n", 400, True),
                ("GET /a HTTP/1.y", "\r\n", 400, True),
                ("GET /a HTTP/2.0", "\r\n", 505, True),
                ("GET /a b HTTP/1.1", "\r\n", 400, True),
                ("GET /a\nb HTTP/1.1", "\r\n", 400, True),
                ("", "\r\n", 400, True),
                ("get /a HTTP/1.1", "\r\n", 501, True),
                ("DELETE /a%00b HTTP/1.1", "\r\n", 400, False),
                ("GET /a#b HTTP/1.1", "\r\n", 200, False),
                ("DELETE /a#b HTTP/1.1", "\r\n", 400, True),
                ("PUT /10%-b HTTP/1.1", "Content-Length: 1\r\n\r\nx", 400, True),
                ("GET /.config/..%5C..%5Cpasswd HTTP/1.1", "User-Agent: Mozilla/5\r\n\r\n",
                 404, False),
                ("GET /..%5C..%5C..%5C..%5Cetc%5Cpasswd HTTP/1.1", "\r\n", 404, False),
                ("PUT /b HTTP/1.1", "Content-Length: 1\r\nContent-Length: 2\r\n\r\nxy", 400, True),
                ("PUT /b HTTP/1.1",
                 "Content-Length: 5\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", 400, True),
                ("PUT /no/b HTTP/1.1", "Content-Length: 19\r\n\r\nDELETE /a HTTP/1.1\n",
                 409, False),
                ("PUT /no/b HTTP/1.1", "Content-Length: 9\r\nExpect: 100-continue\r\n\r\n",
                 409, True),
                ("PROPFIND / HTTP/1.1", f"Content-Length: {len(nested)}\r\n\r\n{nested}",
                 400, False),
                ("PROPFIND / HTTP/1.1", "Content-Length: 3000000\r\n\r\n" + "<a>" * 1000000, 413,
                 True)):
            with self.subTest(line + rest[:60]), Client(daemon, basic(self.user)) as client:
                client.send(f"{line}\r\n{head}{rest}".encode())
                self.assertEqual(client.receive().status, status)
                if closes:
                    self.assertTrue(client.is_closed())
                elif closes is not None:
                    self.assertEqual(client.request("GET", "/a").body, b"text\n")
        # A body that breaks off after the answer must not hide a request.
        client = self.connect(daemon, basic(self.user))
        client.send(client.format("GET", "/a", headers={"Transfer-Encoding": "chunked"}))
        self.assertEqual(client.receive().status, 200)
        client.send(b"2\r\nab" + client.format("DELETE", "/a"))
        self.assertTrue(client.is_closed())
        self.assertTrue(os.path.exists(f"{self.user.home}/a"))
        # Without "Refused", the text could look like another record, such as that of a download.
        self.assertIn("00000: Refused: GET /a b HTTP/1.1", daemon.log())

    def test_requests_may_be_cut_anywhere(self):
        daemon = self.start(OPTIONS)
        client = self.connect(daemon, basic(self.user))
        chunks = b"2;x\r\nab\r\n1\r\nc\r\n0\r\nTrailer: 1\r\n\r\n"
        requests = (client.format("PUT", "/b", b"xyz") +
                    client.format("PUT", "/c", headers={"Transfer-Encoding": "chunked"}) + chunks +
                    client.format("GET", "/b") + client.format("GET", "/c"))
        for cut in range(1, len(requests)):
            # Each piece is a TLS record of its own, and goes through a read of its own unless the
            # server is behind; the first round sends single bytes.
            pieces = ([requests[:cut], requests[cut:]] if cut > 1 else
                      [bytes([byte]) for byte in requests])
            for piece in pieces:
                client.send(piece)
                time.sleep(0.002)
            answers = [client.receive() for _ in range(4)]
            self.assertEqual([(answer.status // 100, answer.body) for answer in answers],
                             [(2, b""), (2, b""), (2, b"xyz"), (2, b"abc")], cut)

        for cut in range(1, len(chunks), 3):
            with Client(daemon, basic(self.user)) as leaving:
                leaving.send(leaving.format("PUT", "/d", headers={"Transfer-Encoding": "chunked"}) +
                             chunks[:cut])
                socket.socket.shutdown(leaving.socket, socket.SHUT_WR)
                with contextlib.suppress(OSError):
                    self.assertTrue(leaving.is_closed(), cut)

    def test_endless_heads_are_refused(self):
        daemon = self.start(kind=MeasuredDaemon)
        line = b"X: " + b"x" * 1019 + b"\r\n"
        for start, more in ((b"GET /", b"x" * MEGABYTE), (b"GET / HTTP/1.1\r\n", line * 1024),
                            (b"GET / HTTP/1.1\r\nX: ", b"x" * MEGABYTE)):
            with self.subTest(start), Client(daemon) as client:
                client.request("GET", "/")
                (process,) = daemon.sessions()
                before = get_peak_memory(process)
                client.send(start + more)
                self.assertEqual(client.receive().status, 400)
                growth = 0
                with contextlib.suppress(OSError, TypeError, subprocess.CalledProcessError):
                    for _ in range(100):
                        client.send(more)
                        growth = get_peak_memory(process) - before
                self.assertLess(growth, 16 * MEGABYTE)
            self.wait_for_end(daemon)

    def test_slow_clients_are_timed_out(self):
        daemon = self.start("HTTPSIdleTimeout 5")
        browser, stranger = (self.connect(daemon, BROWSER) for _ in range(2))
        browser.post("login", username=self.user.name, password=self.user.password)
        stranger.request("GET", "/")
        form = "Content-Type: application/x-www-form-urlencoded; charset=UTF-8"
        slow = [self.connect(daemon, tls=False) for _ in range(3)]
        slow[0].send(b"GET /")
        slow[1].send(b"GET / HTTP/1.1\r\nHost: ")
        slow[2].send(f"POST / HTTP/1.1\r\nHost: h\r\n{form}\r\n"
                     "Content-Length: 999\r\n\r\n".encode())
        silent = self.connect(daemon)
        no_handshake = socket.create_connection(("127.0.0.1", daemon.port), 60)
        self.addCleanup(no_handshake.close)
        for _ in range(60):
            waiting = [client for client in slow
                       if not select.select([client.socket], [], [], 0)[0]]
            if not waiting:
                break
            for client in waiting:
                client.send(b"x")
            time.sleep(0.5)
        self.assertFalse(waiting)
        self.assertEqual([client.receive().status for client in slow], [408] * 3)
        self.assertTrue(silent.is_closed())
        self.assertTrue(stranger.is_closed())
        self.assertEqual(no_handshake.recv(1), b"")
        self.assertEqual(browser.request("GET", "/").status, 200)  # it has two minutes
        for client in browser, stranger, silent, *slow:
            client.close()
        self.wait_for_end(daemon)

    def test_half_closed_client_gets_its_answers(self):
        run(f"mkdir -p d/e; touch d/f; chown -R {self.user.name} d", cwd=self.user.home)
        daemon = self.start(OPTIONS + "BandwidthLimit 500")
        body = bytes(2_500_000)  # which is read for five seconds
        for method, path, status, text in (
                ("GET", "/d/", 200, b"f"), ("PROPFIND", "/d/", 207, b"/d/f"),
                ("COPY", "/d", 201, b""), ("DELETE", "/d", 204, b""), ("PUT", "/put", 201, b"")):
            with self.subTest(method), Client(daemon, basic(self.user), tls=False) as client:
                client.send(client.format(method, path, body if method == "PUT" else None,
                                          {"Destination": "/copy"}))
                client.socket.shutdown(socket.SHUT_WR)
                answer = client.receive()
                self.assertEqual(answer.status, status)
                self.assertIn(text, answer.body)
        self.assertCountEqual(os.listdir(f"{self.user.home}/copy"), ["e", "f"])
        self.assertFalse(os.path.exists(f"{self.user.home}/d"))

    def test_clients_that_never_read_are_cut_off(self):
        impatient = self.start(OPTIONS + "HTTPSIdleTimeout 5")
        deaf = self.connect(impatient, basic(self.user))
        deaf.send(deaf.format("GET", "/large"))

        daemon = self.start(OPTIONS + "LogTopicDebug no\nLogTopicHTTPS no", MeasuredDaemon)
        clients = [self.connect(daemon, basic(self.user)) for _ in range(2)]
        for client in clients:
            client.request("GET", "/a")
        before = {process: get_peak_memory(process) for process in daemon.sessions()}
        clients[0].send(clients[0].format("GET", "/large"))
        clients[1].socket.settimeout(1)
        with self.assertRaises(TimeoutError):
            for _ in range(10000):
                clients[1].send(clients[1].format("OPTIONS", "*") * 1000)
        for process, memory in before.items():
            self.assertLess(get_peak_memory(process) - memory, 16 * MEGABYTE)
        self.wait_for_end(impatient, 120)
        self.assertRegex(impatient.log(), r"(?s)idle time exceeded.*/large': \d+ bytes downloaded")

    def test_sigterm_ends_a_session_as_a_time_out_does(self):
        daemon = self.start(OPTIONS)
        client = self.connect(daemon, basic(self.user))
        client.send(client.format("PUT", "/b", b"xy")[:-1])
        wait_for(lambda: os.path.exists(f"{self.user.home}/b"), "the upload")
        os.kill(daemon.sessions()[0], signal.SIGTERM)
        self.assertEqual(client.receive().status, 408)
        self.assertTrue(client.is_closed())
        daemon.wait_for_log("Session for .* ended")

    def test_plain_address_redirects(self):
        daemon = self.start("RedirectHTTPListenAddressesToHTTPS yes\nHTTPSRedirectHostname ::1")
        for method, path, location, status in (
                ("GET", "/a%20b/%0D%0Ac?query", "/a%20b/%0D%0Ac", 302),
                ("HEAD", "0.example", "/", 302), ("PROPFIND", "/a", "/a", 307)):
            with Client(daemon, tls=False) as client:
                answer = client.request(method, path)
                self.assertEqual((answer.status, answer.headers["Location"]),
                                 (status, f"https://[::1]:{daemon.port}{location}"))
                self.assertTrue(client.is_closed())
        with Client(daemon, tls=False) as client:
            self.assertEqual(client.request("PUT", "/a", b"").status, 403)

    def test_addresses_that_fail_leave_the_others_working(self):
        daemon = self.start(kind=MisconfiguredDaemon)
        secure, plain = daemon.port, daemon.plain_port
        for line in (f"127.0.0.2:{secure} will be ignored due to failure to load certificate",
                     f"127.0.0.2:{plain}: Corresponding HTTPS listening address could not start",
                     f"Failed to start listening on address 127.0.0.4:{secure}",
                     f"127.0.0.4:{plain}: Corresponding HTTPS listening address could not start",
                     f"127.0.0.5:{plain} will be ignored because there is no corresponding"):
            self.assertIn(line, daemon.log())
        for address in ("127.0.0.2", secure), ("127.0.0.2", plain), ("127.0.0.4", plain):
            self.assertRaises(ConnectionRefusedError, socket.create_connection, address)
        with socket.create_connection(("127.0.0.3", secure), 60) as without_certificate:
            self.assertEqual(without_certificate.recv(1), b"")
        self.assertEqual(self.connect(daemon, tls=False).request("GET", "/").status, 302)

        # -t fails if some addresses can't be served, and if none can.
        with open(f"{daemon.folder}/lost", "w") as file:
            file.write("""
                HTTPSListenAddresses { {address 127.0.0.2:443, certificatepath /misspelt} }
                HTTPListenAddresses { {address 127.0.0.2:80} }""")
        for path in daemon.config, file.name:
            test = subprocess.run([tervox.program("tervox-httpsd"), "-t", "-f", path],
                                  capture_output=True, text=True)
            self.assertNotEqual(test.returncode, 0, test.stderr)
        # One that only has no address to redirect to is left out, such as the default [::]:80 here.
        with open(f"{daemon.folder}/good", "w") as file:
            file.write(f"""HTTPSListenAddresses {{
                {{address 0.0.0.0:443, certificatepath {daemon.certificate.p12}}} }}""")
        run(f"{tervox.program('tervox-httpsd')} -t -f {file.name} 2>&1")
        self.assertEqual(self.connect(daemon).request("GET", "/").status, 401)

    def test_failed_look_up_of_a_name_that_filters_need_gives_503(self):
        run("echo nameserver 127.0.0.1 >/etc/resolv.conf")  # where no name server answers
        run("sed -i 's/^hosts:.*/hosts: files dns/' /etc/nsswitch.conf")
        self.addCleanup(run, "sed -i 's/^hosts:.*/hosts: files/' /etc/nsswitch.conf")
        daemon = self.start("ConnectionFilterTableV2 { {host pc.example.test, access allow} }")

        def check(tls):
            with Client(daemon, basic(self.user), source="127.0.0.9", tls=tls) as client:
                answer = client.request("GET", "/a")
                self.assertEqual(answer.status, 503)
                self.assertIn(b"Service not available, closing connection.", answer.body)
                self.assertTrue(client.is_closed())

        check(tls=True)
        check(tls=False)

        def answer_not_authoritative(server):
            with contextlib.suppress(OSError):
                while True:
                    question, client = server.recvfrom(1000)
                    server.sendto(question[:2] + b"\x81\x89" + question[4:], client)

        with socket.socket(type=socket.SOCK_DGRAM) as server:
            server.bind(("127.0.0.1", 53))
            threading.Thread(target=answer_not_authoritative, args=(server,), daemon=True).start()
            check(tls=True)

    def test_only_current_tls_versions_are_offered(self):
        for options, versions in ("", ["1.2", "1.3"]), ("EnabledTLSVersions 1.2=0", ["1.3"]):
            daemon = self.start(options)
            scan = run("sslscan --no-colour --no-ciphersuites --no-groups --no-heartbleed "
                       f"--no-check-certificate --no-fallback --no-renegotiation --no-compression "
                       f"127.0.0.1:{daemon.port}")
            self.assertEqual(re.findall(r"(?:SSL|TLS)v(\S+) +enabled", scan), versions, scan)
            daemon.wait_for_log("Session disconnected .*unsupported protocol")
        daemon.context = daemon.authority.context(ssl.TLSVersion.TLSv1_2)
        with self.assertRaisesRegex(ssl.SSLError, "ALERT_PROTOCOL_VERSION"):
            daemon.open_socket()


if __name__ == "__main__":
    tervox.main()
