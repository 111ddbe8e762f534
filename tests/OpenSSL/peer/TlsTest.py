"""TLS sockets against Python's ssl and `openssl s_client`: TlsTest.py PATH_OF_TLS_PEER."""

import os
import queue
import socket
import ssl
import struct
import subprocess
import sys
import tempfile
import threading
import unittest

sys.path.insert(0, os.path.join(os.path.dirname(__file__), "../../end_to_end"))
import certificates

PEER = sys.argv.pop(1)
VERIFY_NONE, ASK_FOR_CERTIFICATE, REPORT_ONLY = 0x1, 0x2, 0x1000
TLS10, TLS12, TLS13 = 0x20, 0x80, 0x100
VERSIONS = (ssl.TLSVersion.TLSv1_2, ssl.TLSVersion.TLSv1_3)
LIMIT = 60


def setUpModule():
    global FOLDER, CA, SERVER
    folder = tempfile.TemporaryDirectory()
    unittest.addModuleCleanup(folder.cleanup)
    FOLDER = folder.name
    CA = certificates.Authority(FOLDER)
    SERVER = CA.server()
    os.environ["SSL_CERT_FILE"] = CA.pem


class Client:
    """TLS in memory over a socket, so that a test decides which bytes travel together."""

    def __init__(self, port, context, session=None):
        self.socket = socket.create_connection(("127.0.0.1", port), LIMIT)
        self.incoming, self.outgoing = ssl.MemoryBIO(), ssl.MemoryBIO()
        self.tls = context.wrap_bio(self.incoming, self.outgoing, server_hostname="localhost",
                                    session=session)
        self.run(self.tls.do_handshake)  # the last flight of TLS 1.3 waits for the first data

    def run(self, step, *arguments):
        while True:
            try:
                return step(*arguments)
            except ssl.SSLWantReadError:
                self.flush()
                received = self.socket.recv(1 << 18)
                if not received:
                    raise EOFError("no close alert") from None
                self.incoming.write(received)

    def flush(self, more=b""):
        if data := self.outgoing.read() + more:
            self.socket.sendall(data)

    def queue_alert(self):
        try:
            self.tls.unwrap()
        except ssl.SSLWantReadError:
            pass

    def ask(self, line):
        self.tls.write(line.encode() + b"\n")
        answer = b""
        while not answer.endswith(b"\n"):
            answer += self.run(self.tls.read, 1 << 14)
        return answer.decode()[:-1]

    def count_until_alert(self):
        count = 0
        try:
            while data := self.run(self.tls.read, 1 << 14):
                count += len(data)
        except ssl.SSLZeroReturnError:
            pass
        return count

    def reset(self):
        self.socket.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
        self.socket.close()


class ServerTest(unittest.TestCase):
    def start(self, flags=TLS12 | TLS13, p12=None, **environment):
        server = subprocess.Popen([PEER, "server", str(flags), p12 or SERVER.p12], text=True,
                                  stdout=subprocess.PIPE, env=os.environ | environment)
        self.addCleanup(server.kill)
        self.addCleanup(lambda: (server.terminate(), self.assertEqual(server.wait(LIMIT), 0)))
        self.port = int(server.stdout.readline())
        events = self.events = queue.Queue()
        threading.Thread(target=lambda: [events.put(line.strip()) for line in server.stdout],
                         daemon=True).start()

    def each_version(self):
        """For each version, a connection to a new server."""
        for version in VERSIONS:
            self.start()
            client = self.connect(CA.context(version))
            self.assertEqual(client.ask("hello"), "hello")
            self.expect("connect 0")
            yield client

    def connect(self, context, session=None):
        client = Client(self.port, context, session)
        self.addCleanup(client.socket.close)
        return client

    def expect(self, *events):
        for event in events:
            self.assertEqual(self.events.get(timeout=LIMIT), event)

    def s_client(self, options):
        """What it writes to standard error if it fails, else 0."""
        client = subprocess.run(f"openssl s_client -brief -connect 127.0.0.1:{self.port} {options}",
                                shell=True, stdin=subprocess.DEVNULL, capture_output=True,
                                timeout=LIMIT, text=True)
        return client.returncode and client.stderr

    def test_data_in_pieces_of_any_size(self):
        for client in self.each_version():
            text = os.urandom(1 << 20).hex()
            self.assertTrue(client.ask(text) == text)
            client.tls.write(b"bytewise\n")
            client.socket.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
            for byte in client.outgoing.read():
                client.socket.send(bytes([byte]))
            self.assertEqual(client.run(client.tls.read), b"bytewise\n")

    def test_description(self):
        self.start()
        context = CA.context(ssl.TLSVersion.TLSv1_2)
        context.set_ciphers("ECDHE-RSA-AES256-SHA")
        for context, description in [
                (context, "TLSv1.2 of TLSv1.2,TLSv1.3;AES(256) 256 SHA1 160 ECDH 2048;"),
                (CA.context(), "TLSv1.3 of TLSv1.2,TLSv1.3;AESGCM(256) 256 AEAD 0 any 2048;")]:
            self.assertIn(description, self.connect(context).ask("INFO"))

    def test_versions_and_ciphers(self):
        old = "-cipher ALL:@SECLEVEL=0"
        weak = "-tls1_2 -cipher DES:3DES:RC2:RC4:IDEA:aNULL:eNULL:@SECLEVEL=0"
        version, cipher = "alert protocol version", "alert handshake failure"
        for flags, options, alert in [
                (TLS12 | TLS13, f"-tls1 {old}", version), (TLS12 | TLS13, f"-tls1_1 {old}", version),
                (TLS10 | TLS12, f"-tls1 {old}", None), (TLS10 | TLS12, weak, cipher),
                (TLS12, "-tls1_2", None), (TLS12, "-tls1_3", version),
                (TLS13, "-tls1_2", version)]:
            with self.subTest(flags=flags, options=options):
                self.start(flags)
                if alert:
                    self.assertIn(alert, self.s_client(options))
                else:
                    self.assertEqual(self.s_client(options), 0)
                self.expect("connect e10c0017" if alert else "connect 0")
        self.start(0)
        self.assertTrue(self.s_client(""))
        self.expect("connect e1570012")

    def test_issuers_are_sent(self):
        """Clients know only the root."""
        folder = f"{FOLDER}/issuers"
        subprocess.run(f"""set -e; mkdir -p {folder}; cd {folder}
            make() {{
              openssl req -x509 -config /dev/null -newkey {certificates.ELLIPTIC} -nodes -days 2 \
                -subj "/CN=$1" -keyout "$1.key" -out "$1.pem" -addext $2 -CA "$3.pem" -CAkey "$3.key"
            }}
            ln -s "{CA.pem}" root.pem; ln -s "{CA.key}" root.key
            make upper basicConstraints=critical,CA:TRUE root
            make lower basicConstraints=critical,CA:TRUE upper
            make server subjectAltName=DNS:localhost lower
            pack() {{ openssl pkcs12 -export -passout pass: -inkey server.key -out "$1.p12"; }}
            cat server.pem root.pem {SERVER.pem} upper.pem lower.pem | pack all
            cat server.pem lower.pem | pack some
            cat server.pem | pack none
            cp none.p12 beside.p12; cat server.pem lower.pem upper.pem >beside.crt""", shell=True, check=True, capture_output=True)
        for name, is_trusted in ("all", True), ("some", False), ("beside", True):
            with self.subTest(name=name):
                self.start(p12=f"{folder}/{name}.p12")
                shown = subprocess.run(
                    f"openssl s_client -connect 127.0.0.1:{self.port} -showcerts -CAfile '{CA.pem}' "
                    "-no-CApath -verify_return_error", shell=True, stdin=subprocess.DEVNULL,
                    capture_output=True, text=True, timeout=LIMIT)
                self.assertEqual(shown.returncode == 0, is_trusted, shown.stderr)
                self.assertEqual(shown.stdout.count("BEGIN CERT"), 3 if is_trusted else 2)

    def test_handshake_that_never_completes(self):
        self.start()
        for sent, event in [(b"\x16\x03\x01", "connect e1570002"),
                            (b"GET / HTTP/1.1\r\n\r\n", "connect e10c0017")]:
            with socket.create_connection(("127.0.0.1", self.port)) as plain:
                plain.sendall(sent)
            self.expect(event)

    def test_only_data_connections_resume_and_they_get_no_tickets(self):
        for version in VERSIONS:
            self.start()
            context = CA.context(version)
            control = self.connect(context)
            control.ask("hello")
            self.assertIn("reused 0", self.connect(context, control.tls.session).ask("INFO"))
            control.ask("SHARE")
            for _ in range(2):
                data = self.connect(context, control.tls.session)
                self.assertIn("reused 1", data.ask("INFO"))
                data.reset()
        fresh = self.connect(context)
        fresh.ask("hello")
        self.assertFalse(fresh.tls.session.has_ticket)

    def test_client_certificates(self):
        self.start(TLS12 | TLS13 | ASK_FOR_CERTIFICATE)
        stranger = certificates.Authority(FOLDER, "Other CA").client("mallory")
        for certificate, verdict in [
                (CA.client("alice"), r"alice 1 ok \(0\)"),
                (stranger, r"mallory 0 unable to get local issuer certificate \(20\)"),
                (SERVER, r"localhost 0 \w+ certificate purpose \(26\)"),
                (None, " 0 No credentials are available in the security package")]:
            for version in VERSIONS:
                answer = self.connect(CA.context(version, certificate)).ask("INFO")
                self.assertRegex(answer, f";{verdict}$")

    def test_bytes_behind_the_close_alert_are_no_data(self):
        for client in self.each_version():
            client.tls.write(b"genuine")
            client.queue_alert()
            client.flush(b"forged")
            self.expect("alert", "end 0 after 'genuine'", "shutdown 0")
            self.assertEqual(client.count_until_alert(), 0)

    def test_ends_of_the_stream(self):
        def send(cut):
            def end(client):
                client.tls.write(b"lost")
                client.socket.sendall(cut(client.outgoing.read()))
                client.socket.shutdown(socket.SHUT_WR)
            return end

        for end, status in [(send(lambda record: b""), "0"),
                            (send(lambda record: record[:2]), "e10c0018"),
                            (send(lambda record: record[:5]), "e10c0018"),
                            (send(lambda record: record[:-1]), "e10c0018"),
                            (send(lambda record: record[:-4] + b"evil"), "e10c001f"),
                            (Client.reset, "68")]:
            for client in self.each_version():
                client.tls.write(b"kept")
                client.flush()
                end(client)
                self.expect(f"end {status} after 'kept'")

    def test_back_to_clear_text(self):
        for sends_alert in (True, False):
            for client in self.each_version():
                self.assertEqual(client.ask("CCC"), "clear")
                self.assertEqual(client.count_until_alert(), 0)
                client.tls.write(b"dropped\n")
                if sends_alert:
                    client.queue_alert()
                client.flush(b"INFO\n")
                self.assertEqual(client.socket.recv(100), b"none\n")
                self.expect("left 0", *["alert"] * sends_alert)

    def test_close_waits_for_data_and_alert(self):
        for client in self.each_version():
            client.tls.write(b"FLOOD\n")
            self.assertEqual(client.count_until_alert(), 32 << 20)
            self.assertEqual(client.incoming.read() + client.socket.recv(100), b"")
            self.expect("shutdown 0", "write e10c0004")

    def test_peer_that_does_not_read_is_given_up(self):
        for client in self.each_version():
            client.tls.write(b"STALL\n")
            client.flush()
            self.expect("write 6e", "shutdown 6e", "write e10c0004")

    def test_renegotiation(self):
        for client, begun in zip(self.each_version(), (1, 0)):
            before = client.tls.get_channel_binding()
            self.assertEqual(client.ask("RENEGOTIATE"), "soon")
            self.expect(f"renegotiate {begun}")
            client.socket.settimeout(0.05)
            while begun and (client.tls.get_channel_binding() == before):
                self.assertRaises(TimeoutError, client.run, client.tls.read)
            client.socket.settimeout(LIMIT)
            client.run(client.tls.do_handshake)
            self.assertEqual(client.ask("again"), "again")


class ClientTest(unittest.TestCase):
    def test_verification_of_the_server(self):
        stranger = certificates.Authority(FOLDER, "Other CA").server()
        for certificate, host, flags, accepted in [
                (SERVER, "localhost", 0, True), (SERVER, "127.0.0.1", 0, True),
                (SERVER, "elsewhere", 0, False), (stranger, "localhost", 0, False),
                (stranger, "elsewhere", VERIFY_NONE, True),
                (stranger, "elsewhere", REPORT_ONLY, True)]:
            with self.subTest(host=host, flags=flags), \
                    socket.create_server(("127.0.0.1", 0)) as listener:
                listener.settimeout(LIMIT)
                client = subprocess.Popen([PEER, "client", str(flags | TLS12 | TLS13),
                                           str(listener.getsockname()[1]), host],
                                          stdout=subprocess.PIPE, text=True)
                context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
                context.load_cert_chain(certificate.pem, certificate.key)
                try:
                    tls = context.wrap_socket(listener.accept()[0], server_side=True)
                    tls.sendall(tls.recv(100).upper())
                except OSError:
                    pass
                self.assertEqual(client.communicate(timeout=LIMIT)[0],
                                 "connect 0\nHELLO\nshutdown 0\n" if accepted else
                                 "connect e10c001c\n")
                self.assertEqual(client.returncode, 0)


if __name__ == "__main__":
    unittest.main(verbosity=0, warnings="ignore")
