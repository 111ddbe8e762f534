"""Hosts from which log-ins fail too often are banned, and only they."""

import socket

import tervox
from tervox import Account, run

OPTIONS = "DenyHostAfterFailure yes\nDenyHostAfterFailureCount 3\nMaximumAuthenticationRetries 20\n"


class BanTest(tervox.DaemonTest):
    def is_served(self, daemon, source):
        with socket.create_connection(("127.0.0.1", daemon.port), 20, (source, 0)) as connection:
            return connection.recv(1) != b""

    def check(self, daemon):
        user = Account()
        with tervox.connect(daemon, "127.0.0.3") as client:
            answers = [client.try_password(user.name, word)[:7]
                       for word in ("wrong", "wrong", user.password)]
            self.assertEqual(answers, ["failure", "failure", "success"])
        with tervox.connect(daemon, "127.0.0.3") as client:  # the success has wiped the slate clean
            self.assertIn("failure", client.try_password(user.name, "wrong"))
        with tervox.connect(daemon, "127.0.0.2") as client:
            answers = [client.try_password("nobody-of-this-name", "wrong")[:7] for _ in range(3)]
            self.assertEqual(answers, ["failure", "failure", "closed"])
        self.assertFalse(self.is_served(daemon, "127.0.0.2"))
        self.assertTrue(self.is_served(daemon, "127.0.0.3"))
        self.assertTrue(self.is_served(daemon, "127.0.0.1"))

    def test_for_a_time(self):
        self.check(self.start(OPTIONS + "DenyHostsTemporarily yes"))

    def test_by_the_file(self):
        path = f"{tervox.FOLDER}/denied"
        self.check(self.start(OPTIONS + f"DenyHostsFile {path}"))
        self.assertIn("127.0.0.2", run(f"cat {path}"))
        # It holds for the next daemon too.
        self.assertFalse(self.is_served(self.start(OPTIONS + f"DenyHostsFile {path}"), "127.0.0.2"))

    def test_by_a_file_that_cannot_be_written(self):
        self.check(self.start(OPTIONS + "DenyHostsFile /missing/denied"))


if __name__ == "__main__":
    tervox.main()
