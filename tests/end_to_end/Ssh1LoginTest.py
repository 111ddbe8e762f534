"""The SSH-1 client logs in, and carries sessions and forwarded connections."""

import hashlib
import itertools
import os
import socket

import ssh1
import tervox
from ssh1 import Server, make_key, string, uint

DATA = os.urandom(30000) + b"compressible " * 2500


class LoginTest(ssh1.Ssh1Test):
    def agreed(self):
        return self.server.method, self.server.cipher, bool(self.server.inflater)

    def test_each_method_cipher_and_compression(self):
        identity, modulus = self.make_identity()
        methods = {"password": ssh1.AUTH_PASSWORD, "publickey": ssh1.AUTH_RSA,
                   "tis-firewall": ssh1.AUTH_TIS}
        for case in itertools.product(methods, ssh1.CIPHERS, ("none", "zlib")):
            method, cipher, compression = case
            with self.subTest(case):
                output = self.session(lambda server: server.serve(authorized=[modulus]),
                                      "-c", cipher, "-i", identity, methods=method,
                                      compressions=compression, data=DATA)
                self.assertEqual(self.agreed(),
                                 (methods[method], cipher, compression == "zlib"))
                self.assertNotIn("\x1B", output)
                self.assertEqual(method == "tis-firewall", "Code [2J for 4711: " in output)

    def test_debians_client_agrees_with_the_server(self):
        identity, modulus = self.make_identity()
        with open(f"{self.folder}/askpass", "w") as file:
            file.write(f"#!/bin/sh\necho '{ssh1.PASSWORD.decode()}'\n")
        os.chmod(file.name, 0o700)
        methods = {"Password": ssh1.AUTH_PASSWORD, "RSA": ssh1.AUTH_RSA,
                   "ChallengeResponse": ssh1.AUTH_TIS}
        for case in itertools.product(methods, ("des", "3des"), ("no", "yes")):
            method, cipher, compression = case
            options = [f"-o{name}Authentication={'yes' if name == method else 'no'}"
                       for name in methods]
            command = ["ssh1", "-1", "-F/dev/null", "-oStrictHostKeyChecking=no",
                       f"-oUserKnownHostsFile={self.folder}/hosts", f"-oCompression={compression}",
                       *options, "-c", cipher, "-i", identity, "-p", str(self.port),
                       "alice@127.0.0.1", "cat"]
            with self.subTest(case):
                output = self.talk(lambda server: server.serve(authorized=[modulus]), command, 7,
                                   answers="there and back", SSH_ASKPASS=file.name, DISPLAY=":0",
                                   **self.legacy)
                self.assertIn("there and back", output)
                self.assertEqual(self.agreed(),
                                 (methods[method], cipher + "-cbc", compression == "yes"))

    def test_plink_agrees_about_blowfish(self):
        """With OpenSSL 3, Debian's ssh1 crashes when it sets that cipher up."""
        os.mkdir(f"{self.folder}/sessions")
        with open(f"{self.folder}/sessions/old", "w") as file:
            file.write("Cipher=blowfish,WARN\n")

        key = make_key(1024)
        digest = hashlib.md5(ssh1.to_bytes(key.n) + ssh1.to_bytes(key.e)).digest()
        command = ["plink", "-load", "old", "-1", "-batch", "-hostkey", digest.hex(":"),
                   "-pw", ssh1.PASSWORD.decode(), "-P", str(self.port), "alice@127.0.0.1", "cat"]
        self.assertIn("there and back", self.talk(Server.serve, command, 7, "there and back",
                                                  PUTTYDIR=self.folder))
        self.assertEqual(self.server.cipher, "blowfish-cbc")

    def test_choices_of_the_key_exchange(self):
        self.session(lambda server: server.serve(ciphers=["des-cbc", "arcfour"],
                                                 server=make_key(1280)),
                     "-c", "3des-cbc,arcfour,des-cbc")
        self.assertEqual(self.server.cipher, "arcfour")
        self.fails(lambda server: server.serve(ciphers=["idea-cfb"]),
                   "The cipher idea-cfb is unsupported", CIPHERS="idea,idea-cfb")
        for version, answer in (b"1.3", b"1.3"), (b"1.99", b"1.5"), (b"1.10", b"1.5"):
            self.client(lambda server: (server.greet(b"SSH-%s-x\n" % version),
                                        server.socket.shutdown(socket.SHUT_WR)))
            self.assertEqual(self.server.identification, b"SSH-%s-1.0\n" % answer)

    def test_methods_follow_each_other_and_traces_hide_the_password(self):
        unknown, _ = self.make_identity()
        output = self.session(Server.serve, "-i", unknown, MARVOSS_TRACE_LEVEL="9",
                              methods="keyboard-interactive,gssapi,publickey,tis-firewall,password",
                              answers=f"no\nwrong\n{ssh1.PASSWORD.decode()}\n")
        self.assertEqual(self.server.seen[2:8], [ssh1.AUTH_GSSAPI, ssh1.AUTH_RSA, ssh1.AUTH_TIS,
                                                 ssh1.TIS_RESPONSE, *[ssh1.AUTH_PASSWORD] * 2])
        self.assertIn("user alice failed", output)
        self.assertIn("Password authentication failed", output)
        self.assertIn("XXXXXXXX", output)
        self.assertNotIn("open", output)
        self.assertIn(len(self.server.password) - len(ssh1.PASSWORD), range(2, 33))
        self.fails(Server.serve, "Unable to authenticate using any", "--pw", "wrong")

    def test_gssapi_success_asks_for_nothing(self):
        self.session(lambda server: server.serve(has_ticket=True), methods="gssapi,password",
                     answers="")
        self.assertEqual(self.server.method, ssh1.AUTH_GSSAPI)

    def test_a_restart_reads_the_methods_again(self):
        def script(server):
            server.exchange_keys()
            server.receive(ssh1.USER)
            server.send(ssh1.FAILURE)
            server.receive(ssh1.AUTH_GSSAPI)
            server.receive(ssh1.AUTH_PASSWORD)
            server.send(ssh1.SUCCESS)
            server.echo()

        self.session(script, methods="gssapi,tis-firewall;password")

    def test_key_files(self):
        identity, modulus = self.make_identity("a passphrase")
        output = self.session(lambda server: server.serve(authorized=[modulus]), "-i", identity,
                              methods="publickey", answers="wrong\na passphrase\n",
                              SSH_AUTH_SOCK=f"{self.folder}/gone")
        self.assertIn("The passphrase is incorrect", output)
        self.fails(Server.serve, "SSH1 cannot use keys of type ssh-ed25519",
                   "-i", tervox.make_key(), methods="publickey")
        self.assertNotIn(ssh1.AUTH_RSA, self.server.seen)

    def test_agent(self):
        """Debian's agent no longer holds keys of SSH-1."""
        keys = [make_key(1024, "refused"), make_key(1024, "known")]
        listener = socket.create_server(f"{self.folder}/agent", family=socket.AF_UNIX)
        listener.settimeout(30)
        self.addCleanup(listener.close)

        def agent():
            with listener.accept()[0] as connection, connection.makefile("rb") as requests:
                assert requests.read(5) == string(b"\1")
                connection.sendall(string(b"\2" + uint(2) +
                                          b"".join(ssh1.public(key) + string(b"") for key in keys)))
                request = ssh1.Message(requests.read(int.from_bytes(requests.read(4), "big")))
                request.uint()
                assert (request.integer(), request.integer()) == (keys[1].e, keys[1].n)
                secret = ssh1.decrypt(keys[1], request.integer())
                connection.sendall(string(b"\4" + hashlib.md5(secret + request.take(16)).digest()))

        answered = self.threads.submit(agent)
        self.session(lambda server: server.serve(authorized=[keys[1].n]), methods="publickey",
                     SSH_AUTH_SOCK=f"{self.folder}/agent")
        answered.result()
        self.assertEqual(self.server.seen.count(ssh1.AUTH_RSA), 2)

        def hasty(server):
            """Sends SUCCESS before the response. The client must still add the key to the agent."""
            server.exchange_keys()
            server.receive(ssh1.USER)
            server.send(ssh1.FAILURE)
            server.receive(ssh1.AUTH_RSA)
            server.socket.sendall(server.frame(bytes([ssh1.RSA_CHALLENGE]) + ssh1.integer(2)) +
                                  server.frame(bytes([ssh1.SUCCESS])))
            server.receive(ssh1.RSA_RESPONSE)
            server.echo()

        identity, modulus = self.make_identity()
        self.session(hasty, "-i", identity, methods="publickey",
                     SSH_AUTH_SOCK=f"{self.folder}/agent")
        with listener.accept()[0] as connection, connection.makefile("rb") as requests:
            added = ssh1.Message(requests.read()[4:])
        added.uint()
        self.assertEqual((added.number, added.integer()), (7, modulus))

    def test_host_keys(self):
        rejected = "User rejected host key"
        self.fails(Server.serve, rejected, trusts=False, answers="n\n")
        self.assertEqual(self.server.seen, [ssh1.DISCONNECT])
        self.session(Server.serve)
        with open(f"{self.folder}/known/HostKeyDB.txt") as index:
            self.assertRegex(index.read(), r"^\W?1,127\.0\.0\.1")
        self.assertNotIn("database", self.session(Server.serve, trusts=False))
        output = self.fails(lambda server: server.serve(host=make_key(1280)), rejected,
                            answers="n\n")
        self.assertIn("is different from the host key stored", output)

    def test_refused_compression(self):
        def refuse(server):
            server.log_in()
            server.echo(compresses=False)

        self.session(refuse, compressions="none,zlib")
        self.assertIn(ssh1.COMPRESSION, self.server.seen)
        self.fails(refuse, "The server does not support compression", compressions="zlib,none")

    def test_records_in_the_one_session(self):
        output = self.session(Server.serve, task="records", data=DATA)
        self.assertIn("SSH1 Only supports one session channel", output)

    def test_keyassist_finds_no_subsystem(self):
        tervox.run(rf"sed -i '/^root:/s#[^:]*\(:[^:]*\)$#{self.folder}\1#' /etc/passwd")
        self.fails(lambda server: (server.log_in(), server.prepare()),
                   "Unable to open the subsystem", "--pw", ssh1.PASSWORD.decode(), "-s",
                   task="keyassist")


class ForwardingTest(ssh1.Ssh1Test):
    """The local end sends all its data, half-closes, and then gets the answer."""

    def local_end(self):
        listener, port = self.listen()

        def talk():
            with listener.accept()[0] as connection, connection.makefile("rb") as answer:
                connection.settimeout(30)
                connection.sendall(DATA)
                connection.shutdown(socket.SHUT_WR)
                return answer.read()

        return port, self.threads.submit(talk)

    @staticmethod
    def reverse(server, channel):
        received = b""
        while (message := server.receive(ssh1.DATA, ssh1.CLOSE)).number == ssh1.DATA:
            assert message.uint() == 99
            received += message.string()
        server.send(ssh1.CLOSE_CONFIRMATION, channel)
        server.send(ssh1.DATA, channel, string(received[::-1]))
        server.send(ssh1.CLOSE, channel)
        assert server.receive(ssh1.CLOSE_CONFIRMATION).uint() == 99

    def test_opened_by_the_client(self):
        def script(server):
            server.log_in()
            message = server.prepare()
            channel = message.take(4)
            self.assertEqual((message.number, message.rest),
                             (ssh1.PORT_OPEN, string(b"target") + uint(7)))
            server.send(ssh1.OPEN_CONFIRMATION, channel, uint(99))
            self.reverse(server, channel)
            self.assertTrue(answer.result() == DATA[::-1])
            server.send(ssh1.DATA, channel, string(b"too late"))

        port, answer = self.local_end()
        self.fails(script, "Received packet for invalid channel 1", task=port, compressions="zlib")

    def test_refused_by_the_server(self):
        def script(server):
            server.log_in()
            server.send(ssh1.OPEN_FAILURE, server.prepare().take(4))

        self.assertIn("No server detail available", self.client(script, task=self.listen()[1]))

    def test_a_stop_waits_for_the_channels(self):
        def script(server):
            server.log_in()
            self.assertEqual(server.prepare().string(), b"stopping")
            channel = server.receive(ssh1.PORT_OPEN).take(4)
            server.send(ssh1.OPEN_CONFIRMATION, channel, uint(99))
            self.reverse(server, channel)

        output = self.client(script, "-c", "des-cbc", task="stop")
        self.assertIn("<Test> <2.7> <des-cbc>", output)
        self.assertEqual(len(self.server.ignored), 5)
        self.assertEqual(self.server.seen[-2:], [ssh1.CLOSE, ssh1.CLOSE_CONFIRMATION])

    def test_opened_by_the_server(self):
        def script(server):
            server.log_in()
            server.prepare()
            server.receive(ssh1.EOF)
            for number, *fields in ([ssh1.X11_OPEN], [ssh1.AGENT_OPEN],
                                    [ssh1.PORT_OPEN, string(b"127.0.0.1"), uint(65536 + port)]):
                server.send(number, uint(5), *fields)
                self.assertEqual(server.receive(ssh1.OPEN_FAILURE).uint(), 5)
            server.send(ssh1.PORT_OPEN, uint(99), string(b"127.0.0.1"), uint(port))
            self.reverse(server, server.receive(ssh1.OPEN_CONFIRMATION).rest[4:])
            self.assertTrue(answer.result() == DATA[::-1])
            server.exit()

        port, answer = self.local_end()
        self.assertIn("the agent was asked for", self.session(script, data=b""))


if __name__ == "__main__":
    tervox.main()
