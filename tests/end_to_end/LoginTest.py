"""How users log in, and who may not."""

import subprocess

import paramiko

import tervox
from tervox import Account, log_in, run

ALL_METHODS = "AuthenticationsAllowed { password, publickey, keyboard-interactive }\n"


class LoginTest(tervox.DaemonTest):
    def test_password(self):
        user = Account("right")
        daemon = self.start()
        self.assertEqual(log_in(daemon, user.name, answers=[("password", "right")]), "password")
        self.assertIsNone(log_in(daemon, user.name, answers=[("password", "wrong")]))
        self.assertIsNone(log_in(daemon, "nobody-of-this-name", answers=[("password", "right")]))

    def test_public_keys_in_all_forms(self):
        daemon = self.start()
        forms = {
            "key.pub": "cat {}.pub",
            "rfc4716.pub": "ssh-keygen -e -f {}.pub",
            "authorized_keys": "echo '# A comment' && cat {}.pub",
        }
        for kind in ("rsa", "ecdsa", "ed25519"):
            key = tervox.make_key(kind)
            for name, command in forms.items():
                with self.subTest(kind, form=name):
                    user = Account()
                    user.add_key(run(command.format(key)), name)
                    self.assertEqual(log_in(daemon, user.name, "-i", key), "publickey")
        self.assertIsNone(log_in(daemon, user.name, "-i", tervox.make_key()))

    def test_expired_password_is_changed_by_keyboard_interactive(self):
        user = Account("old-Secret-1")
        run(f"chage -d 0 {user.name}")
        daemon = self.start("AuthenticationsAllowed { keyboard-interactive }")
        answers = [("Current password", "old-Secret-1"), ("ew password", "new-Secret-2"),
                   ("Password", "old-Secret-1")]
        self.assertEqual(log_in(daemon, user.name, answers=answers), "keyboard-interactive")
        self.assertIsNone(log_in(daemon, user.name, answers=[("Password", "old-Secret-1")]))
        self.assertEqual(log_in(daemon, user.name, answers=[("Password", "new-Secret-2")]),
                         "keyboard-interactive")

    def test_required_methods_in_either_order(self):
        user = Account()
        key = tervox.make_key()
        user.add_key(run(f"cat {key}.pub"))
        private = paramiko.Ed25519Key.from_private_key_file(key)
        daemon = self.start("AuthenticationsRequired { password, publickey }")
        methods = {
            "password": lambda client: client.auth_password(user.name, user.password),
            "publickey": lambda client: client.auth_publickey(user.name, private),
        }
        for first, second in (methods, reversed(methods)):
            with self.subTest(first), tervox.connect(daemon) as client:
                self.assertEqual(methods[first](client), [second])
                self.assertFalse(client.is_authenticated())
                self.assertEqual(methods[second](client), [])
                self.assertTrue(client.is_authenticated())

    def test_retry_limit_and_banner(self):
        user = Account()
        daemon = self.start("MaximumAuthenticationRetries 2\nAuthenticationBannerPath /etc/banner")
        with open("/etc/banner", "w") as file:
            file.write("Only for friends.\n")
        with tervox.connect(daemon) as client:
            with self.assertRaises(paramiko.AuthenticationException):
                client.auth_password(user.name, "wrong")
            self.assertIn(b"Only for friends.", client.get_banner())
            self.assertTrue(client.is_active())
            with self.assertRaises(paramiko.SSHException):
                client.auth_password(user.name, "wrong")
            tervox.wait_for(lambda: not client.is_active(), "the disconnect")
        with tervox.connect(daemon) as client:
            client.auth_password(user.name, user.password)

    def test_root_may_be_denied(self):
        run("chpasswd", input="root:secret")
        daemon = self.start()
        answers = [("password", "secret")]
        self.assertEqual(log_in(daemon, "root", answers=answers), "password")
        daemon.reload("DenyRoot yes")
        self.assertIn("Root access denied", tervox.ssh(daemon, "root", answers=answers))

    def test_rules_for_accounts_count_by_address(self):
        user = Account()
        key = tervox.make_key()
        user.add_key(run(f"cat {key}.pub"))
        with open("/etc/security/access.conf", "w") as file:
            file.write(f"-:{user.name}:127.0.0.2\n")
        run("sed -i '1i account required pam_access.so' /etc/pam.d/tervoxd")
        self.addCleanup(run, "sed -i 1d /etc/pam.d/tervoxd")
        daemon = self.start(ALL_METHODS)
        for method in ("publickey", "password", "keyboard-interactive"):
            with self.subTest(method):
                options = ["-i", key, "-o", f"PreferredAuthentications={method}"]
                answers = [("assword", user.password)]
                self.assertEqual(log_in(daemon, user.name, *options, answers=answers), method)
                self.assertIsNone(
                    log_in(daemon, user.name, *options, "-b", "127.0.0.2", answers=answers))

    def test_nologin_keeps_everybody_but_root_out(self):
        run("chpasswd", input="root:secret")
        user = Account()
        daemon = self.start()
        run("touch /etc/nologin")
        self.addCleanup(run, "rm /etc/nologin")
        answers = [("password", "secret")]
        self.assertIn("Login access disabled", tervox.ssh(daemon, user.name, answers=answers))
        self.assertEqual(log_in(daemon, "root", answers=answers), "password")


if __name__ == "__main__":
    tervox.main()
