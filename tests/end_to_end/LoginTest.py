"""How users log in, and when they may not."""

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

    def test_key_behind_a_link_through_a_folder_of_a_group(self):
        """It counts while the user is the group's only member. Accounts with this primary group are
        members too, although the group doesn't list them."""
        user, key = Account(), tervox.make_key()
        user.add_key("", "unused")
        run(f"""set -e
            install -d -o {user.name} -g {user.name} -m 775 {user.home}/.ssh
            install -o {user.name} -g {user.name} -m 664 {key}.pub {user.home}/.ssh/authorized_keys
            chgrp {user.name} {user.home}/.tervox {user.key_folder}
            chmod 775 {user.home}/.tervox {user.key_folder}
            ln -s ../../.ssh/authorized_keys {user.key_folder}""")
        daemon = self.start()
        self.assertEqual(log_in(daemon, user.name, "-i", key), "publickey")
        run(f"""chmod 775 {user.home}; mkdir {user.home}/a; mv .tervox a
            ln -s a/.tervox; chown -h {user.name} a .tervox""", cwd=user.home)
        run(f"ln -sfn {user.home}/.ssh/authorized_keys {user.key_folder}/authorized_keys")
        self.assertEqual(log_in(daemon, user.name, "-i", key), "publickey")
        Account(options=f"-g {user.name}")
        self.assertIsNone(log_in(daemon, user.name, "-i", key))

    def test_password_after_a_refused_key(self):
        """paramiko asks for the service again before it sends the password."""
        user = Account()
        daemon = self.start()
        client = paramiko.SSHClient()
        self.addCleanup(client.close)
        client.set_missing_host_key_policy(paramiko.AutoAddPolicy())
        client.connect("127.0.0.1", daemon.port, user.name, user.password,
                       key_filename=tervox.make_key(), allow_agent=False, look_for_keys=False)
        self.assertTrue(client.get_transport().is_authenticated())

    def test_expired_password_is_changed_by_keyboard_interactive(self):
        user, key = Account("old-Secret-1"), tervox.make_key()
        user.add_key(run(f"cat {key}.pub"))
        run(f"chage -d 0 {user.name}")
        daemon = self.start("AuthenticationsAllowed { publickey, keyboard-interactive }")
        answers = [("Current password", "old-Secret-1"), ("ew password", "new-Secret-2"),
                   ("Password", "old-Secret-1")]
        said = tervox.ssh(daemon, user.name, "-i", key, answers=answers)
        self.assertIn('using "keyboard-interactive"', said)
        # The server says so after the key and before the questions, but not after the change.
        self.assertEqual(said.count("required to change your password"), 2)
        self.assertIsNone(log_in(daemon, user.name, answers=[("Password", "old-Secret-1")]))
        self.assertEqual(log_in(daemon, user.name, answers=[("Password", "new-Secret-2")]),
                         "keyboard-interactive")
        # If the rules keep the user out, or the required key is missing, the password stays.
        run(f"chage -d 0 {user.name}")
        before = run(f"getent shadow {user.name}")
        answers = [("Current password", "new-Secret-2"), ("ew password", "Strangers-3"),
                   ("Password", "new-Secret-2")]
        for rule in (f"AccessControl {{ Login {{ AllowUsers{{*}} DenyUsers{{{user.name}}} }} }}",
                     "AuthenticationsRequired { publickey, keyboard-interactive }"):
            daemon.reload(f"AuthenticationsAllowed {{ publickey, keyboard-interactive }}\n{rule}")
            self.assertIsNone(log_in(daemon, user.name, answers=answers))
            self.assertEqual(run(f"getent shadow {user.name}"), before, rule)
        self.assertIsNotNone(log_in(daemon, user.name, "-i", key, answers=answers))
        # The expired password makes the server refuse the key, but the key still allows the change.
        run(f"chage -d 0 {user.name}")
        daemon.reload("AuthenticationsAllowed { publickey, keyboard-interactive }\n"
                      "AuthenticationsRequired { publickey }")
        answers = [("Current password", "Strangers-3"), ("ew password", "Another-Secret-4"),
                   ("Password", "Strangers-3")]
        tervox.ssh(daemon, user.name, "-i", key, answers=answers)
        self.assertIsNotNone(log_in(daemon, user.name, "-i", key))

    def test_required_methods_in_either_order(self):
        user = Account()
        key = tervox.make_key()
        user.add_key(run(f"cat {key}.pub"))
        daemon = self.start("AuthenticationsAllowed { password, publickey }\n"
                            "AuthenticationsRequired { password, publickey }")
        with tervox.connect(daemon) as client:
            self.assertEqual(client.try_password(user.name, user.password), "partial: publickey")
            self.assertEqual(client.try_key(user.name, key), "success")
        with tervox.connect(daemon) as client:
            self.assertEqual(client.try_key(user.name, key), "partial: password")
            self.assertEqual(client.try_password(user.name, "wrong"), "failure: password")
            self.assertEqual(client.try_password(user.name, user.password), "success")

    def test_retry_limit_and_banner(self):
        user = Account()
        with open(f"{tervox.FOLDER}/banner", "w") as file:
            file.write("Only for friends.\n")
        daemon = self.start(f"MaximumAuthenticationRetries 2\nAuthenticationBannerPath {file.name}")
        with tervox.connect(daemon) as client:
            self.assertEqual(client.try_password(user.name, "wrong"),
                             "failure: publickey,password,gssapi-with-mic")
            self.assertEqual(client.banner, "Only for friends.\n")
            self.assertEqual(client.try_password(user.name, "wrong"), "closed")
        with tervox.connect(daemon) as client:
            self.assertEqual(client.try_password(user.name, user.password), "success")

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

    def test_users_have_settings_of_their_own(self):
        for place in "ip 127.0.0.1", "host localhost":
            with self.subTest(place):
                self.check_own_settings(place)

    def check_own_settings(self, place):
        user, other = Account(), Account()
        with open(f"{tervox.FOLDER}/settings", "w") as file:
            file.write(f"""
                ConnectionFilterTableV2 {{ {{ {place}, access allow }} }}
                SSH2IdleTimeout 1""")
        daemon = self.start(
            f'SubconfigurationUserMap {{ {{ users{{{user.name}}} path"{file.name}" }} }}')
        with tervox.connect(daemon, "127.0.0.2") as client:
            self.assertEqual(client.try_password(other.name, other.password), "success")
        # From an address that the user's settings refuse, no client learns which password is right.
        with tervox.connect(daemon, "127.0.0.2") as client:
            answers = [client.try_password(user.name, word) for word in ("wrong", user.password)]
            self.assertIn("failure", answers[0])
            self.assertEqual(*answers)
        daemon.wait_for_log("Connection filtered by subconfiguration")
        with tervox.connect(daemon) as client:
            self.assertEqual(client.try_password(user.name, user.password), "success")
            self.assertIsNone(client.receive()[0])  # the client has been idle for too long

    def test_nologin_keeps_all_but_root_out(self):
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
