"""What a client learns by guessing names and passwords, with Debian's own rules of PAM."""

import contextlib
import time
from concurrent.futures import ThreadPoolExecutor

import paramiko

import ftps
import https
import tervox
from tervox import FOLDER, Account, log_in, run, wait_for


def setUpModule():
    run("sed -i 's/ nodelay//' /etc/pam.d/common-auth")


class GuessTest(ftps.FtpsTest):
    def start_all(self, options=""):
        """For each daemon, a function that tries a password and returns what the client is told."""
        sshd, httpsd = self.start(options), self.start(options, https.Daemon)
        self.serve(options)

        def try_ssh(name, password):
            with tervox.connect(sshd) as client:
                return client.try_password(name, password)

        def try_ftps(name, password):
            return self.connect().try_password(name, password)

        def try_https(name, password):
            user = Named(name, password)
            with https.Client(httpsd, https.basic(user)) as client:
                answer = client.request("GET", "/")
                return answer.status, answer.body if answer.status == 401 else b""

        return {sshd: try_ssh, self.daemon: try_ftps, httpsd: try_https}

    def test_refusals_differ_neither_in_time_nor_in_words(self):
        self.user, barred = Account(), Account()
        run("chpasswd", input="root:secret")
        daemons = self.start_all(f"""
            DenyRoot yes
            EnableUserDatabase yes
            UserDatabaseFile {FOLDER}/users
            UserDatabaseLocalUserName {self.user.name}
            AccessControl {{ Login {{ AllowUsers{{*}} DenyUsers{{{barred.name}}} }}
                             Ftps {{ AllowUsers{{*}} }} Https {{ AllowUsers{{*}} }} }}""")
        run(f"{tervox.program('userloom')} --config {self.daemon.config} add -u inside -p secret")
        guesses = [("nobody-of-this-name", "secret"), (self.user.name, "wrong"), ("inside", "wrong"),
                   (barred.name, barred.password), ("root", "secret")]

        def guess(attempt):
            start = time.monotonic()
            return attempt[0](*attempt[1]), time.monotonic() - start

        for daemon, attempt in daemons.items():
            accepted = {attempt(name, "secret") for name in (self.user.name, "inside")}
            self.assertEqual(len(accepted), 1, accepted)
            # tervoxd refuses root at once, and says so.
            tried = guesses[:-1] if daemon.name == "tervoxd" else guesses
            with ThreadPoolExecutor(len(tried)) as pool:
                answers = list(pool.map(guess, [(attempt, names) for names in tried]))
            self.assertEqual(len({words for words, _ in answers} - accepted), 1, answers)
            # PAM waits for two seconds, give or take half of that.
            self.assertGreater(min(seconds for _, seconds in answers), 0.9, (daemon.name, answers))

    def test_offered_keys_are_refused_as_late_for_unknown_users(self):
        user = Account()
        key = paramiko.Ed25519Key.from_private_key_file(tervox.make_key()).asbytes()
        with tervox.connect(self.start()) as client:
            client.request(user.name, "none")
            client.get_answer()
            for name in ("nobody-of-this-name", user.name):
                start = time.monotonic()
                client.request(name, "publickey", False, "ssh-ed25519", key)
                client.get_answer()
                self.assertGreater(time.monotonic() - start, 0.005, name)

    def test_accounts_without_a_password(self):
        user = Account()
        run(f"passwd -d {user.name}")
        daemon = self.start("AuthenticationsAllowed { password, keyboard-interactive }")
        answers = [("assword", "")]
        self.assertIsNone(log_in(daemon, user.name, answers=answers))
        daemon.reload("AuthenticationsAllowed { keyboard-interactive }\nDisallowBlankPasswords no")
        self.assertEqual(log_in(daemon, user.name, answers=answers), "keyboard-interactive")

    def test_names_fill_no_log(self):
        name = "x" * 2000
        options = "UseW3CLogging yes\nMaximumAuthenticationRetries 1"
        for daemon, attempt in self.start_all(options).items():
            attempt(name, "wrong")
            if daemon.name == "tervoxd":
                for request in ((name,), ("publickey", False, name, "")):
                    with tervox.connect(daemon) as client:
                        client.request("ann", *request)
                        client.get_answer()
            daemon.wait_for_log("x{64}")
            self.assertNotRegex(daemon.log(), "x{65}")

    def test_requests_fill_no_log(self):
        """Each connection ends before it has caused many records."""
        sshd = self.start()
        self.serve()
        text = "x" * 30_000
        key = paramiko.Ed25519Key.from_private_key_file(tervox.make_key()).asbytes()
        with tervox.connect(sshd) as client:
            for _ in range(50):
                client.send(4, True, text, "")  # SSH_MSG_DEBUG, always to be displayed
            client.try_password("ann", "wrong")
            self.assertNotRegex(sshd.log(), "x{65}|,conn,.*xxx")
            answer = None
            with contextlib.suppress(EOFError):
                while answer != "closed":
                    client.request("ann", "publickey", False, "ssh-ed25519", key)
                    answer = client.get_answer()
        self.assertLess(len(sshd.log()), 100_000)
        with self.assertRaises((EOFError, OSError)):
            client = self.connect()
            while True:
                client.ask(f"AUTH {text[:5000]}")
        self.assertNotRegex(self.daemon.log(), "x{65}")
        self.assertLess(len(self.daemon.log()), 500_000)

    def test_sessions_end_although_pam_does_not_answer(self):
        before = run("cat /etc/pam.d/common-auth")
        run("sed -i '1i auth optional pam_exec.so /bin/sleep 1000' /etc/pam.d/common-auth")
        self.addCleanup(run, "cat > /etc/pam.d/common-auth", input=before)
        daemons = self.start_all("AuthenticationTimeout 30\n"
                                 "AuthenticationsAllowed { password, keyboard-interactive }")

        def log_in_by_questions():
            with tervox.connect(next(iter(daemons))) as client:
                client.request(self.user.name, "keyboard-interactive", "", "")
                client.get_answer()

        def is_stuck(process):
            return run(f"cat /proc/{process}/task/*/children || true") != ""

        with ThreadPoolExecutor(len(daemons) + 1) as pool:
            pool.submit(log_in_by_questions)
            for attempt in daemons.values():
                pool.submit(attempt, self.user.name, self.user.password)
            for daemon in daemons:
                sessions = wait_for(lambda: len(daemon.sessions()) >= 1 + (daemon.name == "tervoxd")
                                    and daemon.sessions(), "the log-ins")
                for session in sessions:
                    wait_for(lambda: is_stuck(session), "the module's program")
            for daemon in daemons:
                wait_for(lambda: not daemon.sessions(), "the end of the sessions", 60)
                daemon.wait_for_log("session is given up: PAM")


class Named:
    def __init__(self, name, password):
        self.name, self.password = name, password


if __name__ == "__main__":
    tervox.main()
