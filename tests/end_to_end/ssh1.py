"""A small server of SSH protocol 1.5, and the suite's client for it."""

import collections
import concurrent.futures
import contextlib
import functools
import hashlib
import os
import socket
import struct
import subprocess
import tempfile
import unittest
import zlib

from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes

import tervox

DISCONNECT, PUBLIC_KEY, SESSION_KEY, USER = 1, 2, 3, 4
AUTH_RSA, RSA_CHALLENGE, RSA_RESPONSE, AUTH_PASSWORD = 6, 7, 8, 9
EXEC_SHELL, EXEC_COMMAND, SUCCESS, FAILURE = 12, 13, 14, 15
STDIN, STDOUT, STDERR, EOF, EXIT_STATUS = 16, 17, 18, 19, 20
OPEN_CONFIRMATION, OPEN_FAILURE, DATA, CLOSE, CLOSE_CONFIRMATION = 21, 22, 23, 24, 25
X11_OPEN, PORT_OPEN, AGENT_OPEN, IGNORE, EXIT_CONFIRMATION, DEBUG = 27, 29, 31, 32, 33, 36
COMPRESSION, MAX_PACKET_SIZE, AUTH_TIS, TIS_CHALLENGE, TIS_RESPONSE = 37, 38, 39, 40, 41
AUTH_GSSAPI = 88
CIPHERS = {"none": 0, "des-cbc": 2, "3des-cbc": 3, "arcfour": 5, "blowfish-cbc": 6}
PASSWORD = b"open sesame"

Key = collections.namedtuple("Key", "n e d")


@functools.cache
def make_key(bits, name=""):
    """Made of primes, as newer libraries refuse to make the short keys that SSH-1 has."""
    while True:
        p, q = (int(tervox.run(f"openssl prime -generate -bits {bits // 2}")) for _ in range(2))
        with contextlib.suppress(ValueError):  # if 65537 divides p - 1 or q - 1
            return Key(p * q, 65537, pow(65537, -1, (p - 1) * (q - 1)))


def to_bytes(number):
    return number.to_bytes((number.bit_length() + 7) // 8, "big")


def uint(number):
    return struct.pack(">I", number)


def string(data):
    return uint(len(data)) + data


def integer(number):
    return struct.pack(">H", number.bit_length()) + to_bytes(number)


def public(key):
    return uint(key.n.bit_length()) + integer(key.e) + integer(key.n)


def crc(data):
    return zlib.crc32(data, 0xFFFFFFFF) ^ 0xFFFFFFFF


def decrypt(key, number):
    """The data of a PKCS #1 block."""
    block = to_bytes(pow(number, key.d, key.n))
    assert block[0] == 2 and len(block) == len(to_bytes(key.n)) - 1
    return block[block.index(0) + 1:]


class Message:
    def __init__(self, payload):
        self.number, self.rest = payload[0], payload[1:]

    def take(self, size):
        assert size <= len(self.rest)
        taken, self.rest = self.rest[:size], self.rest[size:]
        return taken

    def uint(self):
        return int.from_bytes(self.take(4), "big")

    def string(self):
        return self.take(self.uint())

    def integer(self):
        return int.from_bytes(self.take((int.from_bytes(self.take(2), "big") + 7) // 8), "big")


def make_cipher(name, key, sending):
    """The function that enciphers what the server sends, or deciphers what it receives."""
    def cbc(algorithm, encrypting):
        cipher = Cipher(algorithm, modes.CBC(bytes(8)))
        return (cipher.encryptor() if encrypting else cipher.decryptor()).update

    def swap(data):
        count = len(data) // 4
        return struct.pack(f"<{count}I", *struct.unpack(f">{count}I", data))

    if name == "arcfour":
        return Cipher(algorithms.ARC4(key[:16] if sending else key[16:]), None).encryptor().update
    steps = []
    if name == "blowfish-cbc":
        steps = [swap, cbc(algorithms.Blowfish(key), sending), swap]
    elif name != "none":
        steps = [cbc(algorithms.TripleDES(key[8 * i:8 * i + 8]), sending == (i != 1))
                 for i in range(3 if name == "3des-cbc" else 1)][::1 if sending else -1]
    return lambda data: functools.reduce(lambda done, step: step(done), steps, data)


class Server:
    """One connection. A test calls the steps that it wants. `seen` has the numbers of the client's
    messages except IGNORE."""

    def __init__(self, connection):
        self.socket = connection
        self.input = connection.makefile("rb")
        self.encrypt = self.decrypt = bytes
        self.deflater = self.inflater = None
        self.seen = []

    def frame(self, payload):
        body = os.urandom(8 - (len(payload) + 4) % 8) + payload
        return uint(len(payload) + 4) + self.encrypt(body + uint(crc(body)))

    def send(self, number, *fields):
        payload = bytes([number]) + b"".join(fields)
        if self.deflater:
            payload = self.deflater.compress(payload) + self.deflater.flush(zlib.Z_SYNC_FLUSH)
        self.socket.sendall(self.frame(payload))

    def receive(self, *expected):
        head = self.input.read(4)
        if not head:
            raise EOFError
        length = int.from_bytes(head, "big")
        body = self.decrypt(self.input.read(length + 8 - length % 8))
        assert body[-4:] == uint(crc(body[:-4])), "the CRC is wrong"
        payload = body[-length:-4]
        message = Message(self.inflater.decompress(payload) if self.inflater else payload)
        if message.number == IGNORE:
            self.ignored = message.string()
            return self.receive(*expected)
        self.seen.append(message.number)
        if message.number == DISCONNECT:
            raise EOFError
        assert not expected or message.number in expected, f"message {message.number}"
        return message

    def greet(self, line=b"Welcome\r\nSSH-1.5-Test_2.7\r\n"):
        self.socket.sendall(line)
        self.identification = self.input.readline()

    def send_keys(self, ciphers=CIPHERS, server=None, host=None):
        self.keys = host or make_key(1024), server or make_key(768)
        self.cookie = os.urandom(8)
        moduli = b"".join(to_bytes(key.n) for key in self.keys)
        self.session_id = hashlib.md5(moduli + self.cookie).digest()
        self.send(PUBLIC_KEY, self.cookie, public(self.keys[1]), public(self.keys[0]), uint(0),
                  uint(sum(1 << {**CIPHERS, "idea-cfb": 1}[name] for name in ciphers)),
                  uint(1 << 2 | 1 << 3 | 1 << 5))

    def exchange_keys(self, **keys):
        self.greet()
        self.send_keys(**keys)
        message = self.receive(SESSION_KEY)
        self.cipher = {number: name for name, number in CIPHERS.items()}[message.take(1)[0]]
        assert message.take(8) == self.cookie
        inner, outer = sorted(self.keys)
        key = decrypt(inner, int.from_bytes(decrypt(outer, message.integer()), "big"))
        key = key.rjust(32, b"\0")  # Debian's ssh1 takes it for a number, and drops leading zeros
        key = bytes(a ^ b for a, b in zip(key, self.session_id + bytes(16), strict=True))
        self.encrypt = make_cipher(self.cipher, key, sending=True)
        self.decrypt = make_cipher(self.cipher, key, sending=False)
        self.send(SUCCESS)

    def check_password(self, message):
        self.password = message.string()
        return self.password.split(b"\0")[0] == PASSWORD

    def check_rsa(self, message):
        modulus = message.integer()
        if modulus not in self.authorized:
            return False
        secret = os.urandom(32)
        block = b"\2" + b"\xFF" * (len(to_bytes(modulus)) - 35) + b"\0" + secret
        self.send(RSA_CHALLENGE, integer(pow(int.from_bytes(block, "big"), 65537, modulus)))
        return self.receive(RSA_RESPONSE).rest == hashlib.md5(secret + self.session_id).digest()

    def check_tis(self, _):
        self.send(TIS_CHALLENGE, string(b"Code\x1B[2J for 4711: "))
        return self.receive(TIS_RESPONSE).string().split(b"\0")[0] == PASSWORD

    def log_in(self, authorized=(), has_ticket=False, **keys):
        self.exchange_keys(**keys)
        self.authorized = authorized
        assert self.receive(USER).string() == b"alice"
        checks = {AUTH_PASSWORD: self.check_password, AUTH_RSA: self.check_rsa,
                  AUTH_TIS: self.check_tis, AUTH_GSSAPI: lambda _: has_ticket}
        while True:
            self.send(FAILURE)
            message = self.receive(*checks)
            if checks[message.number](message):
                self.method = message.number
                return self.send(SUCCESS)

    def prepare(self, compresses=True):
        """Answers the requests that prepare a session, and returns the first message after them."""
        while (message := self.receive()).number in (MAX_PACKET_SIZE, COMPRESSION):
            is_granted = compresses or message.number == MAX_PACKET_SIZE
            self.send(SUCCESS if is_granted else FAILURE)
            if is_granted and message.number == COMPRESSION:
                self.deflater, self.inflater = zlib.compressobj(), zlib.decompressobj()
        return message

    def echo(self, **preparation):
        """A session that repeats its input."""
        assert self.prepare(**preparation).number in (EXEC_SHELL, EXEC_COMMAND)
        while (message := self.receive(STDIN, EOF)).number == STDIN:
            self.send(STDOUT, string(message.string()))
        self.exit()

    def exit(self):
        self.send(STDERR, string(b"goodbye"))
        self.send(EXIT_STATUS, uint(7))
        while self.receive(EOF, EXIT_CONFIRMATION).number == EOF:
            pass

    def serve(self, **log_in):
        self.log_in(**log_in)
        self.echo()


class Ssh1Test(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        # Debian's ssh1 takes DES and Blowfish from OpenSSL, which no longer loads them by itself.
        with open(f"{tervox.FOLDER}/openssl.cnf", "w") as file:
            file.write("openssl_conf=init\n[init]\nproviders=all\n[all]\ndefault=on\nlegacy=too\n"
                       "[on]\nactivate=1\n[too]\nactivate=1\n")
        cls.legacy = {"OPENSSL_CONF": file.name}

    def setUp(self):
        self.folder = tempfile.mkdtemp(dir=tervox.FOLDER)
        self.listener, self.port = self.listen()
        self.threads = concurrent.futures.ThreadPoolExecutor()

    def listen(self):
        listener = socket.create_server(("127.0.0.1", 0))
        listener.settimeout(30)
        self.addCleanup(listener.close)
        return listener, listener.getsockname()[1]

    def talk(self, script, command, status, answers="", **environment):
        """Runs a client against `script`, a function of a Server, which is left in self.server.
        Returns all that the client writes."""
        def serve():
            with self.listener.accept()[0] as connection:
                connection.settimeout(30)
                connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
                self.server = Server(connection)
                with self.server.input, contextlib.suppress(EOFError, ConnectionError):
                    # The client may be gone before the script ends. What it sent still counts.
                    with contextlib.suppress(ConnectionError):
                        script(self.server)
                    while True:
                        self.server.receive()

        served = self.threads.submit(serve)
        result = subprocess.run(command, input=answers, text=True, stdout=subprocess.PIPE,
                                stderr=subprocess.STDOUT, timeout=60, start_new_session=True,
                                env=os.environ | environment)
        self.assertIsNone(served.exception(), result.stdout)
        self.assertEqual(result.returncode, status, result.stdout)
        return result.stdout

    def client(self, script, *options, task="session", methods="password", compressions="none",
               data=b"hello", status=0, trusts=True, **arguments):
        with open(f"{self.folder}/in", "wb") as file:
            file.write(data)
        command = [f"{tervox.BUILD}/tests/keyassist/ssh1/ssh1_client", str(task), methods,
                   compressions, self.folder, "-p", str(self.port), "-l", "alice",
                   *["--accepthostkeys"] * trusts, *options, "127.0.0.1"]
        arguments.setdefault("answers", PASSWORD.decode() + "\n")
        return self.talk(script, command, status, **arguments)

    def session(self, script, *options, data=b"hello", **arguments):
        """The data comes back, and the session ends in good order."""
        output = self.client(script, *options, data=data, **arguments)
        with open(f"{self.folder}/out", "rb") as file:
            self.assertTrue(file.read() == data, output)
        self.assertRegex(output, r"(?s)stderr: goodbye\n.*exit-status 7\n")
        self.assertEqual(self.server.seen[-1], EXIT_CONFIRMATION)
        return output

    def fails(self, script, message, *options, **arguments):
        output = self.client(script, *options, status=255, **arguments)
        self.assertIn(message, output)
        return output

    def make_identity(self, passphrase=""):
        """A key file of SSH-1, and its modulus."""
        path = tempfile.mktemp(dir=self.folder)
        tervox.run(f"ssh-keygen1 -q -t rsa1 -b 1024 -N '{passphrase}' -f {path}",
                   env=os.environ | self.legacy)
        with open(path + ".pub") as file:
            return path, int(file.read().split()[2])
