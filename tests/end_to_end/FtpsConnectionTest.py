"""tervox-ftpsd's connections: TLS on both channels, where data connections go, and their ends."""

import contextlib
import ftplib
import itertools
import os
import re
import signal
import socket
import ssl
import threading

import certificates
import ftps
import tervox
from tervox import FOLDER, run, wait_for

VERSIONS = {"1.2": ssl.TLSVersion.TLSv1_2, "1.3": ssl.TLSVersion.TLSv1_3}


def private_kib(pid):
    """0 once the process has ended."""
    with contextlib.suppress(OSError, TypeError), open(f"/proc/{pid}/status") as file:
        return int(re.search(r"RssAnon:\s+(\d+)", file.read())[1])
    return 0


class FtpsConnectionTest(ftps.FtpsTest):
    def test_every_way_to_connect(self):
        source, back = f"{FOLDER}/source", f"{FOLDER}/back"
        run(f"head -c 700000 /dev/urandom >{source}")
        for host, kinds in (("127.0.0.1", ("extended", "plain")), ("::1", ("extended",))):
            self.serve(host=host)
            for implicit, version, kind in itertools.product((False, True), VERSIONS, kinds):
                with self.subTest(host=host, implicit=implicit, version=version, kind=kind):
                    passive = [f"--tlsv{version}", "--tls-max", version,
                               "--epsv" if kind == "extended" else "--disable-epsv"]
                    self.curl("file", "-T", source, *passive, implicit=implicit)
                    self.curl("file", "-o", back, *passive, implicit=implicit)
                    run(f"cmp {source} {back} && rm {back} {self.user.home}/file")
                    # Debian 12's curl can't protect an active connection, with any server, and
                    # its lftp announces ::1 as "::".
                    if host == "::1":
                        client = self.log_in(version=VERSIONS[version])
                        client.set_pasv(False)
                        client.put("STOR active", b"data")
                        self.assertEqual(client.get("RETR active"), b"data")
                        continue
                    self.lftp(f"""set ssl:priority NORMAL:-VERS-ALL:+VERS-TLS{version}
                                  set ftp:passive-mode no; set ftp:auto-passive-mode no
                                  set ftp:prefer-epsv {kind == "extended"}
                                  put {source} -o file; get file -o {back}""", implicit)
                    run(f"cmp {source} {back} && rm {back} {self.user.home}/file")
        self.check_replies(self.log_in(), ("PASV", "525 PASV request failed.  Control"),
                           ("PORT 127,0,0,1,4,1", "525"), ("EPSV 1", "500 Control and data"),
                           ("EPRT |1|127.0.0.1|1025|", "500 Control and data"))

    def test_data_resumes_the_session(self):
        self.serve()
        for version in VERSIONS.values():
            client = self.log_in(version=version)
            for _ in range(2):
                with client.transfercmd("NLST") as data:
                    self.assertTrue(data.session_reused, version)
                    while data.recv(1000):
                        pass
                client.voidresp()
        # curl uses each ticket once: only the control connection may need the certificate.
        self.curl("", "-T", "/etc/{passwd,group,profile}", "--tlsv1.3", "-v", "--stderr", f"{FOLDER}/trace")
        self.assertEqual(run(f"grep -c 'handshake, Certificate' {FOLDER}/trace"), "1\n")

    def test_offered_versions_and_ciphers(self):
        self.serve()
        for target in (f"--starttls-ftp 127.0.0.1:{self.daemon.port}",
                       f"127.0.0.1:{self.daemon.implicit_port}"):
            scan = run(f"sslscan --no-colour --no-heartbleed --no-groups --no-fallback "
                       f"--no-renegotiation --no-compression --timeout=30 {target}")
            self.assertEqual(re.findall(r"(?m)^(\S+) +enabled", scan), ["TLSv1.2", "TLSv1.3"])
            ciphers = re.findall(r"(?m)^(?:Preferred|Accepted) +\S+ +\d+ bits +(\S+)", scan)
            self.assertTrue(ciphers)
            self.assertNotRegex(" ".join(ciphers), "DES|RC2|RC4|IDEA|NULL|EXP|ADH|AECDH")

    def test_required_encryption(self):
        self.serve(level=2)
        self.write("file", b"secret")
        self.check_replies(self.connect(tls=False), ("USER ann", "522"), ("PASS word", "522"),
                           ("PBSZ 0", "503"), ("AUTH XYZ", "504 Unrecognized security mechanism: X"),
                           ("QUIT", "221"))
        client = self.log_in()
        self.check_replies(client, ("CCC", "534"), ("AUTH TLS", "534"))
        client.prot_c()
        with socket.create_connection(client.makepasv(), 60) as data:
            self.assertEqual(data.recv(100), b"")
        self.check_replies(client, ("RETR file", "522 Data connection requires encryption"),
                           ("PORT 127,0,0,1,4,1", "200"), ("RETR file", "522"))

        self.serve(level=1)
        self.check_replies(self.connect(tls=False), ("USER ann", "522"))
        client = self.log_in()
        client.prot_c()
        self.assertEqual(client.get("RETR file"), b"secret")

    def test_old_clients_protect_data_without_asking(self):
        self.serve()
        self.write("file", b"secret")
        for greeting, port in ("AUTH SSL", self.daemon.port), (None, self.daemon.implicit_port):
            with self.subTest(greeting):
                client = self.connect(tls=False)
                client.sock = socket.create_connection(("127.0.0.1", port), 60)
                client.file = client.sock.makefile("r")
                if greeting:
                    client.getresp()
                    self.check_replies(client, (greeting, "234"))
                client.sock = client.protect(client.sock)
                client.file = client.sock.makefile("r")
                if not greeting:
                    client.getresp()
                client.login(self.user.name, self.user.password, secure=False)
                client._prot_p = True
                self.assertEqual(client.get("RETR file"), b"secret")

    def test_commands_sent_along_with_auth_are_dropped(self):
        self.serve()
        client = self.connect(tls=False)
        self.check_replies(client, (f"AUTH TLS\r\nUSER {self.user.name}", "234"))
        client.sock = client.context.wrap_socket(client.sock, server_hostname="localhost")
        client.file = client.sock.makefile("r")
        self.check_replies(client, (f"PASS {self.user.password}", "530 Please send USER"))

    def test_clients_hear_why_tls_fails(self):
        self.serve()
        old = ftps.authority().context(ssl.TLSVersion.TLSv1_2)
        old.set_ciphers("aNULL:@SECLEVEL=0")

        def fail(connection):
            with self.assertRaisesRegex(ssl.SSLError, "ALERT_HANDSHAKE_FAILURE"):
                old.wrap_socket(connection, server_hostname="localhost", suppress_ragged_eofs=False)

        client = self.connect(tls=False)
        self.check_replies(client, ("AUTH TLS", "234"))
        fail(client.sock)
        client = self.log_in()
        with socket.create_connection(client.makepasv(), 60) as data:
            self.check_replies(client, ("NLST", "150"))
            fail(data)
        self.assertEqual(client.getmultiline()[:1], "5")

        # A client that speaks no TLS gets a reply in place of an alert.
        client = self.connect(tls=False)
        self.check_replies(client, ("AUTH TLS", "234"))
        client.sock.sendall(b"no handshake\r\n")
        with client.sock.makefile("rb") as rest:
            self.assertTrue(rest.read().endswith(b"421 SSL negotiation failed.\r\n"))
        self.daemon.wait_for_log("SSL negotiation on the control .*wrong version number")

    def test_browsers_are_refused(self):
        """An attacker in the network may redirect a browser's connection to an upload of the
        attacker's, and read there what the browser has sent."""
        self.serve()
        client = self.log_in()
        for name in "http/1.1", "h2":
            context = ssl.create_default_context()
            context.check_hostname, context.verify_mode = False, ssl.CERT_NONE
            context.set_alpn_protocols(["ftp", name])
            with ftplib.FTP.ntransfercmd(client, "STOR file")[0] as data:
                self.assertRaises(ssl.SSLError, context.wrap_socket, data)
            self.assertRaises(ftplib.Error, client.voidresp)

    def test_clearing_the_control_connection(self):
        self.serve(level=1)
        self.write("file", b"data")
        for version in VERSIONS.values():
            client = self.log_in(version=version)
            for _ in range(2):
                client.ccc()
                self.check_replies(client, ("NOOP", "200"), ("CCC", "533"))
                self.assertEqual(client.get("RETR file"), b"data")
                client.sock = socket.socket(fileno=client.sock.detach())
                client.sock.settimeout(60)
                client.file = client.sock.makefile("r")
                client.auth()
                self.check_replies(client, ("NOOP", "530"))
                client.login(self.user.name, self.user.password)
                client.prot_p()
        if run("curl -V").startswith("curl 7."):
            for mode in ("active", "passive"):
                self.assertEqual(self.curl("file", "--ftp-ssl-ccc", "--ftp-ssl-ccc-mode", mode),
                                 b"data")
        else:
            print("Left out, as curl can't go on after CCC since version 8: its CCC")
        for _ in range(5):
            self.lftp("set ftp:ssl-use-ccc yes; cat file")

    def test_reload_takes_a_new_certificate(self):
        self.serve()
        contents = os.urandom(1 << 20) * 30
        self.write("file", contents)
        old = self.log_in()
        with old.transfercmd("RETR file") as data, data.makefile("rb") as stream:
            start = stream.read(1000)
            self.daemon.certificate = ftps.authority().server("new", certificates.ELLIPTIC).p12
            self.daemon.reload("")
            self.assertIn("new", str(self.log_in().sock.getpeercert()["subject"]))
            self.assertTrue(start + stream.read() == contents)
        old.voidresp()
        self.assertIn(b"file", old.get("NLST"))

        self.daemon.certificate = ftps.server_certificate().pem
        self.daemon.reload("")
        self.daemon.wait_for_log("will be ignored due to failure to load certificate")
        self.assertIn("new", str(self.log_in().sock.getpeercert()["subject"]))

        self.daemon.reload("FTPSExplicitListenAddressesV2 {}\nFTPSImplicitListenAddressesV2 {}")
        self.log_in()

    def test_passive_ports(self):
        first = 20000 + os.urandom(1)[0] * 4  # below those that the system hands out
        self.serve(f"""FTPSEnablePassivePortRange yes
                       FTPSPassivePortRangeMinimum {first}
                       FTPSPassivePortRangeMaximum {first + 2}
                       FTPSUseAlternatePASVAddress yes
                       FTPSAlternatePASVAddress 192.0.2.9""")
        client = self.log_in()
        with socket.create_server(("127.0.0.1", first + 1)):
            self.assertEqual([client.makepasv()[1] - first for _ in range(3)], [0, 2, 0])
            self.assertTrue(client.get("LIST -a"))
            self.check_replies(client, ("PASV", "227 Entering Passive Mode (192,0,2,9,"),
                               ("EPSV 3", "522"), ("EPSV all", "200"), ("PASV", "500"))
            with socket.create_server(("127.0.0.1", first)), \
                    socket.create_server(("127.0.0.1", first + 2)):
                self.check_replies(client, ("EPSV", "425"), ("LIST", "425"))
        self.daemon.wait_for_log(f"specified range: {first} - {first + 2}")

    def test_data_goes_to_the_client_alone(self):
        self.serve(level=0)
        client = self.log_in(tls=False)
        self.check_replies(client, ("PORT 127,0,0,2,4,1", "520"), ("EPRT |1|127.0.0.2|1025|", "520"),
                           ("PORT 127,0,0,1,0,25", "501"), ("LIST", "425"))
        address = client.makepasv()
        self.check_replies(client, ("LIST", "150"))
        with socket.create_connection(address, 60, ("127.0.0.2", 0)) as stranger:
            self.assertEqual(stranger.recv(100), b"")
            self.assertRegex(client.getline(), "425 .* does not match")
        with socket.socket() as deaf:
            deaf.bind(("127.0.0.1", 0))
            self.check_replies(client, ("LIST", "425 Failed to open"),
                               (f"EPRT |1|127.0.0.1|{deaf.getsockname()[1]}|", "200"),
                               ("LIST", "150"))
            self.assertEqual(client.getline(), "425 Failed to establish data connection.")

    def test_floods_leave_memory_flat_and_end(self):
        # The sanitizer's quarantine would count as growth.
        self.serve("FTPSIdleTimeout 3", level=0, sanitizer="quarantine_size_mb=0")

        def flood(client, text):
            with contextlib.suppress(OSError):
                while True:
                    client.sock.sendall(text * 10000)

        def is_over():
            self.assertLess(private_kib(session) - before, 4000)
            return not self.daemon.sessions()

        for text, transfer in ((b"no end ", ""), (b"HELP\r\n", ""), (b"HELP\r\n", "STOR file"),
                               (b"x" * 30_000 + b"\r\n", "STOR file")):
            client = self.log_in(tls=False)
            data = transfer and client.transfercmd(transfer)
            (session,) = self.daemon.sessions()
            before = private_kib(session)
            threading.Thread(target=flood, args=(client, text), daemon=True).start()
            wait_for(is_over, "the end of the session", seconds=120)
        self.assertEqual(self.daemon.log().count("idle time exceeded"), 4)

    def test_data_connection_that_never_comes(self):
        self.serve("FTPSIdleTimeout 3")
        client = self.log_in()
        self.check_replies(client, ("EPSV", "229"), ("LIST", "150"))
        self.assertEqual([client.getline()[:3], client.getline()[:3]], ["426", "421"])
        self.assertTrue(client.is_closed())

    def test_refused_and_terminated_sessions(self):
        self.serve("MaximumTotalConnections 1\nSendDisconnectErrorsToClient yes\n" +
                   self.note_triggers("Logout", variables="$User"))
        client = self.log_in()
        (session,) = self.daemon.sessions()
        self.assertRaisesRegex(Exception, "421 Service not available", self.connect)
        os.kill(session, signal.SIGTERM)
        self.assertRegex(client.getline(), "421 Service not available")
        self.assertEqual(self.notes(), [f"Logout {self.user.name}"])


if __name__ == "__main__":
    tervox.main()
