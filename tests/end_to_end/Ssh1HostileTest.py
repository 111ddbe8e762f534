"""The SSH-1 client and servers that break the protocol."""

import os
import zlib

import ssh1
import tervox
from ssh1 import string, uint

INVALID = "A received packet had an invalid structure"
DAMAGED = "CRC did not verify"
ATTACK = "crc32 compensation attack"


def log_in_and(action):
    def script(server):
        server.log_in()
        server.prepare()
        action(server)
    return script


class HostileTest(ssh1.Ssh1Test):
    def test_early_success_gets_no_password(self):
        def before_the_keys(server):
            server.greet()
            server.send(ssh1.SUCCESS)
            server.send(ssh1.FAILURE)

        def without_the_session_key(server):
            server.greet()
            server.send_keys()
            server.send(ssh1.SUCCESS)
            server.send(ssh1.FAILURE)
            server.receive(ssh1.SESSION_KEY)
            self.assertNotIn(b"secret", server.input.read())

        def keys_again(server):
            server.exchange_keys()
            server.send_keys()
            server.send(ssh1.FAILURE)

        self.fails(before_the_keys, INVALID, "--pw", "secret")
        self.assertEqual(self.server.seen, [ssh1.DISCONNECT])
        self.fails(without_the_session_key, DAMAGED, "--pw", "secret")
        self.fails(keys_again, INVALID, "--pw", "secret")
        self.assertEqual(self.server.seen, [ssh1.SESSION_KEY, ssh1.USER, ssh1.DISCONNECT])

    def test_identifications(self):
        invalid = "Identifier string was not received"
        for line, message in (("2.0-x", "Received version was 2.0"), ("1.2-x", "1.3 - 1.99"),
                              ("1-x", invalid), ("1.x-x", invalid), ("1.5", invalid),
                              ("1.5-" + "x" * 248, invalid)):
            with self.subTest(line):
                self.fails(lambda server: server.greet(f"SSH-{line}\n".encode()), message)
                self.assertEqual(self.server.identification, b"")

    def test_unusable_keys(self):
        def odd(size):
            return ssh1.Key(256 ** size - 1, 65537, None)

        unusable = "Hostkey algorithm or bit size is not supported"
        for keys, message in (({"server": odd(63)}, "Server key was too small"),
                              ({"host": odd(63)}, "Host key was too small"),
                              ({"server": odd(128)}, unusable), ({"server": odd(126)}, unusable),
                              ({"server": odd(130)}, unusable),
                              ({"ciphers": ["none"]}, "The ciphers configured for this session")):
            with self.subTest(message):
                self.fails(lambda server: server.exchange_keys(**keys), message)
                self.assertEqual(self.server.seen, [ssh1.DISCONNECT])

    def test_lengths(self):
        for length in 0, 4, 262144, 0xFFFFFFF8, 0xFFFFFFFF:
            with self.subTest(length):
                self.fails(lambda server: (server.greet(), server.socket.sendall(uint(length))),
                           "Invalid packet header")

    def test_the_largest_packets(self):
        def ignored(size):
            return log_in_and(lambda server: (server.send(ssh1.IGNORE, bytes(size)),
                                              server.send(ssh1.DISCONNECT, string(b"survived"))))

        self.fails(ignored(262144 - 6), "closed: survived", "-c", "arcfour")
        self.fails(ignored(262144 - 1), "closed: survived", compressions="zlib")
        self.fails(ignored(262144), "Compression error detected", compressions="zlib")

    def test_compensation_attack(self):
        def send(places):
            """Sends 40 encrypted blocks, of which those at `places` are the same."""
            same = os.urandom(8)
            body = b"".join(same if place in places else os.urandom(8) for place in range(40))
            return log_in_and(lambda server: server.socket.sendall(uint(len(body) - 1) + body))

        # The 64th power of the CRC's polynomial has the same terms, spread out to whole blocks, and
        # is divisible by it. So equal blocks at these places cancel.
        cancelling = {32 - power for power in range(33) if 0x104C11DB7 >> power & 1}
        for compression in "none", "zlib":
            self.assertIn(ATTACK, self.fails(send(cancelling), DAMAGED, "-v",
                                             compressions=compression))
        self.assertNotIn(ATTACK, self.fails(send(cancelling - {0}), DAMAGED, "-v"))

    def test_texts_reach_the_terminal_without_escapes(self):
        def script(server):
            server.greet(b"\x1B[2J\nSSH-1.5-\x1B[2J\n")
            server.send(ssh1.DEBUG, string(b"de\x1B\x1F\t\x9Bbug"))
            server.send(ssh1.DISCONNECT, string(b"go\x1B[2Jaway"))

        output = self.fails(script, "closed: go [2Jaway", "-v")
        self.assertIn("\ndebug\n", output)
        self.assertNotIn("\x1B", output)

    def test_messages_out_of_place(self):
        def during_log_in(*message):
            def script(server):
                server.exchange_keys()
                server.receive(ssh1.USER)
                server.send(ssh1.FAILURE)
                server.receive()
                server.send(*message)
            return script

        identity, _ = self.make_identity()
        for method, *message in (("publickey", ssh1.RSA_CHALLENGE, ssh1.integer(1 << 1024)),
                                 ("publickey", ssh1.TIS_CHALLENGE, string(b"")),
                                 ("tis-firewall", ssh1.TIS_CHALLENGE, uint(9))):
            with self.subTest(method):
                self.fails(during_log_in(*message), INVALID, "-i", identity,
                           methods=f"{method},password")
                self.assertNotIn(ssh1.AUTH_PASSWORD, self.server.seen)
        self.fails(lambda server: (server.greet(), server.send(ssh1.FAILURE)), "general failure")
        self.fails(log_in_and(lambda server: server.send(ssh1.STDOUT, uint(9))), INVALID)
        empty = log_in_and(lambda server: server.socket.sendall(
            server.frame(server.deflater.flush(zlib.Z_SYNC_FLUSH))))
        self.fails(empty, INVALID, compressions="zlib")
        self.fails(log_in_and(lambda server: server.send(ssh1.CLOSE, uint(0))), "invalid channel 0")


if __name__ == "__main__":
    tervox.main()
