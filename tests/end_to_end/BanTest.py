"""Hosts from which log-ins fail too often are banned, and only they."""

import socket

import ftps
import https
import tervox
from tervox import Account, run, wait_for

OPTIONS = "DenyHostAfterFailure yes\nDenyHostAfterFailureCount 3\nMaximumAuthenticationRetries 20\n"


class BanTest(ftps.FtpsTest):
    def is_served(self, daemon, source):
        with socket.create_connection(("127.0.0.1", daemon.port), 20, (source, 0)) as connection:
            return connection.recv(1) != b""

    def check(self, daemon):
        user = Account()
        with tervox.connect(daemon, "127.0.0.3") as client:
            answers = [client.try_password(user.name, word)[:7]
                       for word in ("wrong", "wrong", user.password)]
            self.assertEqual(answers, ["failure", "failure", "success"])
        with tervox.connect(daemon, "127.0.0.3") as client:  # the log-in has reset the count
            self.assertIn("failure", client.try_password(user.name, "wrong"))
        with tervox.connect(daemon, "127.0.0.2") as client:
            answers = [client.try_password("nobody-of-this-name", "wrong")[:7] for _ in range(3)]
            self.assertEqual(answers, ["failure", "failure", "closed"])
        self.assertFalse(self.is_served(daemon, "127.0.0.2"))
        self.assertTrue(self.is_served(daemon, "127.0.0.3"))
        self.assertTrue(self.is_served(daemon, "127.0.0.1"))

    def test_temporary_bans(self):
        daemon = self.start(options := OPTIONS + "DenyHostsTemporarily yes")
        self.check(daemon)
        daemon.reload("")  # lifts the bans
        self.assertTrue(self.is_served(daemon, "127.0.0.2"))
        daemon.reload(options)
        self.assertTrue(self.is_served(daemon, "127.0.0.2"))

    def test_unusable_user_database_bans_nobody(self):
        """For example, one that was restored from a backup with the wrong mode."""
        path = f"{tervox.FOLDER}/banned-users"
        account = Account()
        daemon = self.start(OPTIONS + f"""DenyHostsTemporarily yes
            EnableUserDatabase yes
            UserDatabaseFile {path}
            UserDatabaseLocalUserName {account.name}""")
        run(f"{tervox.program('userloom')} --config {daemon.config} add -u inside -p word")
        for mode, answer in ("644", "failure"), ("600", "success"):
            run(f"chmod {mode} {path}")
            for _ in range(4):
                with tervox.connect(daemon, "127.0.0.2") as client:
                    self.assertIn(answer, client.try_password("inside", "word"))

    def start_all(self, options):
        """For each daemon, a function that connects from an address, and one that tells whether the
        daemon accepts a password on that connection."""

        def answer_prompt(client, word):
            client.request(self.user.name, "keyboard-interactive", "", "")
            replies = [(1, word), (0,)]  # to the prompt, and to a message without one
            while (number := client.receive()[0]) == tervox.INFO_REQUEST:
                client.send(tervox.INFO_RESPONSE, *replies.pop(0))
            return number == tervox.SUCCESS

        self.serve(options)
        yield (lambda source: self.connect(source=source),
               lambda client, word: client.try_password(self.user.name, word).startswith("230"))
        web = self.start(options, https.Daemon)
        yield (lambda source: https.Client(web, source=source),
               lambda client, word: client.request(
                   "GET", "/", headers=https.basic(self.user, word)).status == 200)
        options += "\nAuthenticationsAllowed { password, keyboard-interactive }"
        for guess in (lambda client, word: client.try_password(self.user.name, word) == "success",
                      answer_prompt):
            sshd = self.start(options)
            yield lambda source: self.enterContext(tervox.connect(sshd, source)), guess

    def test_ban_holds_on_connections_from_before(self):
        """Otherwise a client could open many connections first, and guess once on each."""
        for connect, guess in self.start_all(OPTIONS + "DenyHostsTemporarily yes"):
            clients = [connect("127.0.0.2") for _ in range(3)]
            # Resets the count of failures.
            self.assertTrue(guess(connect("127.0.0.2"), self.user.password))
            for client in (clients[0], clients[0], clients[1]):
                self.assertFalse(guess(client, "wrong"))
            self.assertFalse(guess(clients[2], self.user.password))

    def test_right_passwords_ban_nobody_while_the_server_refuses_them(self):
        rootless = Account()
        self.serve(OPTIONS + f"""DenyHostsTemporarily yes
            SFTPVirtualDirectories {{
              Alias "all" {{ Directory "/" AllowUsers{{*}} DenyUsers{{{rootless.name}}} }} }}""")

        def check(user, word, answer):
            client = self.connect(source="127.0.0.2")
            self.assertEqual(client.try_password(user.name, word), answer)

        check(self.user, "wrong", "530 Login failed.")
        for _ in range(4):
            check(rootless, rootless.password,
                  "530 Login failed: Failed to setup virtual file system.")
        run("touch /run/nologin")
        for _ in range(4):
            check(self.user, self.user.password, "530 Login failed: Login access disabled")
        run("rm /run/nologin")
        check(self.user, self.user.password, "230 Login successful.")

    def test_mistakes_in_the_rules_of_pam_ban_nobody(self):
        files = "/etc/pam.d/tervoxd /etc/pam.d/tervox-ftpsd /etc/pam.d/tervox-httpsd"
        no_session, no_start = "session required pam_limts.so", "@include common-missing"
        no_account = "account required pam_tme.so"
        self.addCleanup(run, f"sed -i '/limts/d; /missing/d; /tme/d' {files}")
        for connect, guess in self.start_all(OPTIONS + "DenyHostsTemporarily yes"):
            def try_with(mistake, *words):
                run(f"sed -i '$a {mistake}' {files}")
                for word in words:
                    self.assertFalse(guess(connect("127.0.0.2"), word))
                run(f"sed -i '$d' {files}")

            right = self.user.password
            try_with(no_session, "wrong", *[right] * 4, "wrong")
            try_with(no_start, *[right] * 4)
            try_with(no_account, *[right] * 4)
            self.assertTrue(guess(connect("127.0.0.2"), right))
            client = connect("127.0.0.2")
            try_with(no_session, *["wrong"] * 3)
            self.assertFalse(guess(client, right))

    def test_expired_passwords_are_no_wrong_ones(self):
        """A user who is asked for a new password has already given the old one."""
        user = Account()
        run(f"chage -d 0 {user.name}")
        daemon = self.start(OPTIONS + "AuthenticationsAllowed { keyboard-interactive, password }")
        for answers in (1, 2, 9) * 2:
            with tervox.connect(daemon, "127.0.0.2") as client:
                client.request(user.name, "keyboard-interactive", "", "")
                number, message = client.receive()
                while number == tervox.INFO_REQUEST:
                    for _ in ("name", "instruction", "language"):
                        message.get_text()
                    questions = message.get_int()
                    answers -= questions
                    if answers < 0:
                        break
                    client.send(tervox.INFO_RESPONSE, questions, *[user.password] * questions)
                    number, message = client.receive()
                self.assertEqual(number, tervox.INFO_REQUEST if answers < 0 else tervox.FAILURE)
        for _ in range(4):  # the banner tells the reason
            with tervox.connect(daemon, "127.0.0.2") as client:
                self.assertIn("failure", client.try_password(user.name, user.password))
                self.assertIn("required to change your password", client.banner)
        daemon.wait_for_log("due to account restrictions: Authentication token is no longer valid")
        wait_for(lambda: not daemon.sessions(), "the end of all sessions")
        self.assertTrue(self.is_served(daemon, "127.0.0.2"))

    def test_keys_of_expired_accounts_are_no_guesses(self):
        user, key = Account(), tervox.make_key()
        user.add_key(run(f"cat {key}.pub"), "authorized_keys")
        run(f"chage -E 1 {user.name}")
        daemon = self.start(OPTIONS + "DenyHostsTemporarily yes")
        for _ in range(4):
            said = run(f"! ssh -F /dev/null -b 127.0.0.2 -i {key} -o BatchMode=yes -p {daemon.port} "
                       "-o StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null "
                       f"{user.name}@127.0.0.1 true 2>&1")
            self.assertIn("account has expired", said)
        wait_for(lambda: not daemon.sessions(), "the end of all sessions")
        self.assertTrue(self.is_served(daemon, "127.0.0.2"))

    def test_bans_in_a_file(self):
        path = f"{tervox.FOLDER}/denied"
        self.check(self.start(OPTIONS + f"DenyHostsFile {path}"))
        self.assertIn("127.0.0.2", run(f"cat {path}"))
        # The ban holds for the next daemon too.
        self.assertFalse(self.is_served(self.start(OPTIONS + f"DenyHostsFile {path}"), "127.0.0.2"))

    def test_bans_without_a_writable_file(self):
        self.check(self.start(OPTIONS + "DenyHostsFile /missing/denied"))


if __name__ == "__main__":
    tervox.main()
