"""Hosts from which log-ins fail too often are banned, and only they."""

import socket

import paramiko

import tervox
from tervox import Account

OPTIONS = "DenyHostAfterFailure yes\nDenyHostAfterFailureCount 3\nMaximumAuthenticationRetries 20\n"


class BanTest(tervox.DaemonTest):
    def fail(self, daemon, source):
        """Fails three times."""
        with tervox.connect(daemon, source) as client:
            for _ in range(3):
                with self.assertRaises(paramiko.SSHException):
                    client.auth_password("nobody-of-this-name", "wrong")

    def is_served(self, daemon, source):
        with socket.create_connection(("127.0.0.1", daemon.port), 20, (source, 0)) as connection:
            return connection.recv(1) != b""

    def check(self, daemon):
        user = Account()
        with tervox.connect(daemon, "127.0.0.3") as client:  # a success wipes the slate clean
            for password in ("wrong", "wrong", user.password):
                try:
                    client.auth_password(user.name, password)
                except paramiko.AuthenticationException:
                    self.assertEqual(password, "wrong")
        self.fail(daemon, "127.0.0.2")
        self.assertFalse(self.is_served(daemon, "127.0.0.2"))
        self.assertTrue(self.is_served(daemon, "127.0.0.3"))
        self.assertTrue(self.is_served(daemon, "127.0.0.1"))

    def test_for_a_time(self):
        self.check(self.start(OPTIONS + "DenyHostsTemporarily yes"))

    def test_by_the_file(self):
        path = f"{tervox.FOLDER}/denied"
        self.check(self.start(OPTIONS + f"DenyHostsFile {path}"))
        self.assertIn("127.0.0.2", open(path).read())
        # It holds for the next daemon too.
        self.assertFalse(self.is_served(self.start(OPTIONS + f"DenyHostsFile {path}"), "127.0.0.2"))


if __name__ == "__main__":
    tervox.main()
