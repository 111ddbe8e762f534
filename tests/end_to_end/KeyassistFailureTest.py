"""keyassist at a terminal, with wrong arguments, and with servers that aren't the suite's."""

import contextlib
import fcntl
import os
import pty
import select
import signal
import struct
import subprocess
import termios

import paramiko

import keyassist
import sshd
import tervox
from keyassist import serve

LOG_IN = "--accepthostkeys --pw secret"
HOST_KEY = paramiko.ECDSAKey.generate()
KEY = (HOST_KEY.get_name(), HOST_KEY.asbytes())


def record(*fields):
    body = tervox.LogIn.pack(0, *fields).asbytes()[1:]
    return struct.pack(">I", len(body)) + body


def status(code, text=""):
    return record("status", code, text, "en")


class ScriptedServer(paramiko.ServerInterface):
    """Has the standard subsystem only. It answers each request with the next of its replies, and
    closes the channel when they are used up."""

    def __init__(self, *replies):
        self.replies, self.requests = replies, []

    def check_auth_password(self, *_):
        return paramiko.AUTH_SUCCESSFUL

    def check_channel_request(self, *_):
        return paramiko.OPEN_SUCCEEDED

    def check_channel_subsystem_request(self, _, name):
        return name == "publickey"

    def __call__(self, connection):
        transport = paramiko.Transport(connection)
        transport.add_server_key(HOST_KEY)
        transport.start_server(server=self)
        if not (channel := transport.accept(60)):
            return
        stream = channel.makefile("rb")
        for reply in self.replies:
            length = stream.read(4)
            self.requests.append(length + stream.read(int.from_bytes(length, "big")))
            reply(channel) if callable(reply) else channel.sendall(reply)
        channel.close()
        transport.join(60)


class ScriptedLogIn:
    """Answers each request to log in with the next of its messages, and notes the passwords."""

    def __init__(self, *messages):
        self.messages, self.passwords = iter(messages), []
        self._handler_table = {  # what paramiko looks up
            tervox.SERVICE_REQUEST: lambda *_: self.send(tervox.SERVICE_ACCEPT, "ssh-userauth"),
            tervox.REQUEST: lambda *passed: self.answer(passed[-1])}

    def abort(self):
        pass

    def is_authenticated(self):
        return False

    def send(self, *message):
        self.transport._send_message(tervox.LogIn.pack(*message))

    def answer(self, request):
        if [request.get_text() for _ in range(3)][-1] == "password":
            self.passwords.append([request.get_text() for _ in range(1 + request.get_boolean())])
        self.send(*next(self.messages))

    def __call__(self, connection):
        self.transport = paramiko.Transport(connection)
        self.transport.add_server_key(HOST_KEY)
        self.transport.auth_handler = self
        self.transport.start_server(server=paramiko.ServerInterface())
        self.transport.join(60)


class FailureTest(keyassist.KeyassistTest):
    def test_arguments(self):
        for options, message in (
                ("--nonsense", "Usage: keyassist"), ("-P 65536", "65536 is not a valid TCP"),
                ("-c rot13", "Invalid cipher"), ("-m x", "Invalid MAC"), ("-KEX x", "Invalid kex"),
                ("-z -1", "not a valid compression"), ("--auth password,x", "method name: x\n"),
                ("--hostkeyalgorithm x", "Invalid host key"), ("-i /etc/passwd", "too open"),
                ("--http-proxy localhost:", "has not been configured"),
                ("", "to '127.0.0.1' failed: Connection refused")):
            with self.subTest(options):
                self.fails(sshd.free_port(), options, message)
        self.fails(22, "", "-a requires additional parameters", host="-a")
        self.fails(22, "", "-l ann localhost", host="ann@localhost")
        self.assertRegex(tervox.run(f"{tervox.program('keyassist')} -HELP 2>&1"),
                         r"keyassist version \d.* \(build \d+\)")

    def test_servers_that_speak_no_ssh(self):
        def says(data):
            return lambda connection: (connection.sendall(data), connection.makefile("rb").read())

        for talk, message in (
                (says(b""), "The server has not answered for 20 seconds"),
                (lambda connection: connection.recv(100), "Connection closed"),
                (says(b"220 \x1b[2JFTP\r\n" * 2000), "Identifier string was not received"),
                (says(b"SSH-1.5-old\r\n"), "Protocol version mismatch"),
                (says(b"SSH-2.0-x\r\n" + b"\xff" * 100), "Invalid packet header")):
            with self.subTest(message):
                self.assertNotIn("\x1b", self.fails(serve(self, talk), "", message))

    def test_subsystems_that_fail(self):
        version = record("version", 2)
        for replies, message in (
                ([record("version", 0)], "verson 0 is invalid"),
                ([record("\x1b[2J")], "is not recognized"),
                ([status(3)], "does not support the requested feature"),
                ([version, b""], "Connection closed"),
                ([version, lambda channel: channel.transport.close()], "Connection closed"),
                ([version, record("status", 0)], "invalid structure"),
                ([version, record("publickey", KEY[0], b"cut", 0)], "invalid structure"),
                ([version, status(77, "odd\x1b[2J")], "odd [2J"),
                ([lambda channel: channel.send_stderr(b" no\x1b\r\nway")], "\nno way\n")):
            with self.subTest(message):
                output = self.fails(serve(self, ScriptedServer(*replies)), f"{LOG_IN} -s", message)
                self.assertNotIn("\x1b", output)

    def test_a_new_host_key_in_the_middle_of_a_connection(self):
        def change_key(channel):
            channel.transport.add_server_key(paramiko.ECDSAKey.generate())
            with contextlib.suppress(paramiko.SSHException):
                channel.transport.renegotiate_keys()

        server = ScriptedServer(record("version", 2), change_key)
        self.assertNotIn("closed cleanly", self.fails(serve(self, server), LOG_IN, "host key"))

    def test_change_of_password(self):
        refused, expired = (tervox.FAILURE, "password", False), (60, "Expired\x1b[2J\n", "")
        accepted, logged_in = (tervox.SUCCESS,), "Unable to open channel"
        for options, messages, answers, passwords, shown in (
                ("", [expired, expired, accepted], "a  a b c b b  a d d",
                 [["a"], ["a", "b"], ["a", "d"]],
                 f"Expired \\[2J.*didn't match.*not acceptable.*{logged_in}"),
                ("--force-password-change --pw unused", [refused], "a b b", [["a", "b"]],
                 "the old\npassword was incorrect.*Unable to authenticate"),
                ("--pw a", [expired], "a b", [["a"]], "Confirm.*canceled"),
                ("--pw a --noprompt", [expired], "a b b", [["a"]], "Expired.*prompt was needed")):
            with self.subTest(options):
                server = ScriptedLogIn(refused, *messages)
                output = self.keyassist(serve(self, server), f"--accepthostkeys {options}", 255,
                                        "\n".join(answers.split()))
                self.assertRegex(output, f"(?s){shown}")
                self.assertEqual(server.passwords, passwords)

    def test_version_1_with_a_key_of_an_unknown_kind(self):
        unknown = record("publickey", "", "ssh-future", b"")
        server = ScriptedServer(
            record("version", 1), unknown + status(0), status(0),
            unknown + record("publickey", '"a\x1b[2J\n\tb"', *KEY) + status(0))
        with open(f"{tervox.FOLDER}/key.pub", "w") as file:
            file.write(f"{KEY[0]} {HOST_KEY.get_base64()} mine\n")
        output = self.keyassist(serve(self, server), f"{LOG_IN} -a {file.name} -s")
        self.assertEqual(server.requests, [record("version", 2), record("list"),
                                           record("add", "mine", *KEY), record("list")])
        self.assertIn("The key type 'ssh-future' is not supported", output)
        self.assertIn("Comment:     a [2J  b\n", output)


class TerminalTest(keyassist.KeyassistTest):
    def run_until_prompt(self, options=""):
        """Runs keyassist with a terminal, but with its standard input elsewhere."""
        self.master, self.slave = pty.openpty()
        self.shown = b""
        port = serve(self, ScriptedServer(record("version", 2), status(0)))
        process = subprocess.Popen(
            self.command(port, f"--accepthostkeys {options}"), stdin=subprocess.DEVNULL,
            stdout=self.slave, stderr=self.slave, start_new_session=True,
            preexec_fn=lambda: fcntl.ioctl(1, termios.TIOCSCTTY, 0))
        tervox.wait_for(lambda: b"'s password: " in self.read(), "the prompt")
        self.assertFalse(self.echoes())
        return process

    def read(self):
        while select.select([self.master], [], [], 0)[0]:
            self.shown += os.read(self.master, 4096)
        return self.shown

    def echoes(self):
        return bool(termios.tcgetattr(self.slave)[3] & termios.ECHO)

    def test_secrets_are_not_shown(self):
        process = self.run_until_prompt("--passphrase hunter2")
        self.assertNotIn("hunter2", tervox.run(f"cat /proc/{process.pid}/cmdline"))
        os.write(self.master, b"swordfish\n")
        self.assertEqual(process.wait(60), 0)
        self.assertNotIn(b"swordfish", self.read())
        self.assertTrue(self.echoes())

    def test_echo_is_off_again_after_a_stop(self):
        process = self.run_until_prompt()
        process.send_signal(signal.SIGSTOP)
        os.waitpid(process.pid, os.WUNTRACED)
        tervox.run("stty echo", stdin=self.slave)  # as the shell does
        process.send_signal(signal.SIGCONT)
        tervox.wait_for(lambda: not self.echoes(), "the end of the echo")
        os.write(self.master, b"swordfish\n")
        self.assertEqual(process.wait(60), 0)

    def test_an_interrupt_leaves_echo_on(self):
        for name, interrupt in (("Ctrl-C", lambda _: os.write(self.master, b"\3")),
                                ("SIGTERM", lambda process: process.send_signal(signal.SIGTERM))):
            with self.subTest(name):
                process = self.run_until_prompt()
                interrupt(process)
                self.assertEqual(process.wait(60), 255)
                self.assertTrue(self.echoes())


if __name__ == "__main__":
    tervox.main()
