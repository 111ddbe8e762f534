"""One account never becomes another, whatever a client sends and when."""

import os
import queue

import paramiko
from paramiko.common import (MSG_SERVICE_REQUEST, MSG_USERAUTH_FAILURE, MSG_USERAUTH_INFO_REQUEST,
                             MSG_USERAUTH_INFO_RESPONSE, MSG_USERAUTH_REQUEST, MSG_USERAUTH_SUCCESS)

import tervox
from tervox import Account, run

MSG_SERVICE_ACCEPT = 6


class RawLogIn:
    """Takes the place of paramiko's own log-in, which would send only what makes sense."""

    def __init__(self, client):
        self.client = client
        self.replies = queue.Queue()
        self._handler_table = {
            number: lambda _, message, number=number: self.replies.put(number)
            for number in (MSG_SERVICE_ACCEPT, 51, 52, 53, 60)
        }
        client.auth_handler = self
        self.send(MSG_SERVICE_REQUEST, "ssh-userauth")
        assert self.receive() == MSG_SERVICE_ACCEPT

    def send(self, number, *fields):
        message = paramiko.Message()
        message.add_byte(bytes([number]))
        for field in fields:
            (message.add_boolean if isinstance(field, bool) else
             message.add_int if isinstance(field, int) else message.add_string)(field)
        self.client._send_message(message)

    def request(self, user, method, *fields):
        self.send(MSG_USERAUTH_REQUEST, user, "ssh-connection", method, *fields)

    def receive(self):
        return self.replies.get(timeout=20)

    def abort(self):
        """Called when the connection is gone."""

    def is_authenticated(self):
        return False


class IdentityTest(tervox.DaemonTest):
    def start(self, options):
        """Whoever gets in is noted."""
        self.notes = f"{tervox.FOLDER}/{self.id()}"
        with open(f"{self.notes}.sh", "w") as file:
            file.write(f'#!/bin/sh\necho "$1" >> {self.notes}\n')
        os.chmod(file.name, 0o755)
        return super().start(f'LoginCommand {file.name} "$User"\n{options}')

    def users(self, daemon):
        """Who got in, once all sessions have ended."""
        tervox.wait_for(lambda: not daemon.sessions(), "the end of all sessions")
        return open(self.notes).read().split("\n")[:-1] if os.path.exists(self.notes) else []

    def test_verdicts_count_for_whom_they_were_asked(self):
        user = Account()
        daemon = self.start("AuthenticationsAllowed { password, keyboard-interactive }")
        followers = [("none",), ("keyboard-interactive", "", ""), ("password", False, "wrong")]
        for i in range(300):
            with tervox.connect(daemon) as client:
                log_in = RawLogIn(client)
                log_in.request(user.name, "keyboard-interactive", "", "")
                self.assertEqual(log_in.receive(), MSG_USERAUTH_INFO_REQUEST)
                log_in.send(MSG_USERAUTH_INFO_RESPONSE, 1, user.password)
                log_in.request("root", *followers[i % 3])
                log_in.receive()
        self.assertLessEqual(set(self.users(daemon)), {user.name})

    def test_successes_count_for_one_name(self):
        first, second = Account("first"), Account("second")
        key = tervox.make_key()
        second.add_key(run(f"cat {key}.pub"))
        private = paramiko.Ed25519Key.from_private_key_file(key)
        daemon = self.start("AuthenticationsRequired { password, publickey }")
        with tervox.connect(daemon) as client:
            self.assertEqual(client.auth_password(first.name, "first"), ["publickey"])
            self.assertEqual(client.auth_publickey(second.name, private), ["password"])
            self.assertFalse(client.is_authenticated())
            with self.assertRaises(paramiko.AuthenticationException):
                client.auth_password(second.name, "first")
        self.assertEqual(self.users(daemon), [])

    def test_internal_users_are_not_those_of_the_system(self):
        account, both = Account("account"), Account("of the system")
        folder = f"{tervox.FOLDER}/homes"
        daemon = self.start(f"""
            EnableUserDatabase yes
            UserDatabaseFile {tervox.FOLDER}/users
            UserDatabaseLocalUserName {account.name}
            UserDatabaseHomeDirectory {folder}/$USER
            MaximumAuthenticationRetries 20""")
        for name in (both.name, "inside"):
            run(f"{tervox.BUILD}/tools/userloom/userloom --config {daemon.config}"
                f" add -u {name} -p internal")

        refused = [("inside", "account"), (account.name, "internal"), ("root", "internal"),
                   (both.name, "of the system")]
        with tervox.connect(daemon) as client:
            for name, password in refused + [("inside", "wrong")] + refused:
                with self.subTest(name), self.assertRaises(paramiko.AuthenticationException):
                    client.auth_password(name, password)
            client.auth_password(both.name, "internal")
        with tervox.connect(daemon) as client:
            client.auth_password(account.name, "account")
        self.assertEqual(self.users(daemon), [f"<internal>\\{both.name}", account.name])


if __name__ == "__main__":
    tervox.main()
