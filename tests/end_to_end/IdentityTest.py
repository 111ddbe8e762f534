"""One account never becomes another, whatever a client sends and when."""

import os
import time
from concurrent.futures import ThreadPoolExecutor

import paramiko

import tervox
from tervox import Account, run


class IdentityTest(tervox.DaemonTest):
    def start(self, options):
        """The daemon's LoginCommand notes each user who logs in."""
        self.notes = f"{tervox.FOLDER}/{self.id()}"
        with open(f"{self.notes}.sh", "w") as file:
            file.write(f"#!/bin/sh\nprintf '%s\\n' \"$1\" >> {self.notes}\n")
        os.chmod(file.name, 0o755)
        return super().start(f'LoginCommand {file.name} "$User"\n{options}')

    def users(self, daemon):
        """The users who have logged in, once all sessions have ended."""
        tervox.wait_for(lambda: not daemon.sessions(), "the end of all sessions")
        if not os.path.exists(self.notes):
            return []
        with open(self.notes) as file:
            return file.read().splitlines()

    def test_common_folder_of_internal_users(self):
        """All files belong to their one account. Still no user can read another's uploads, or
        redirect them with a link."""
        account, staff = Account(), Account("word")
        daemon = self.start(f"""
            EnableUserDatabase yes
            UserDatabaseFile {tervox.FOLDER}/users
            UserDatabaseLocalUserName {account.name}
            SFTPVirtualDirectories {{
              Alias "all" {{ Directory "{account.home}" AllowUsers{{{staff.name}}} }}
              Alias "drop" {{ Directory "{account.home}/drop"
                AllowUsers{{*:perm={{write,create}}}} }}
              Alias "own" {{ Directory "{account.home}/$USER" AllowUsers{{*:home}} }}
            }}""")
        run(f"install -d -o {account.name} drop bad ann", cwd=account.home)
        files = {}
        for name in "bad", "ann":
            run(f"{tervox.program('userloom')} --config {daemon.config} add -u {name} -p word")
            client = paramiko.Transport(("127.0.0.1", daemon.port))
            self.addCleanup(client.close)
            client.connect(username=name, password="word")
            files[name] = client.open_sftp_client()
        bad, ann = files["bad"], files["ann"]

        bad.open("file", "w").close()
        bad.mkdir("folder")
        bad.symlink("../ann/plan", "folder/link")
        for path in "file", "folder", "folder/link":
            self.assertRaises(OSError, bad.rename, path, "/drop/link")
        run("mv bad/folder/link drop/", cwd=account.home)  # a link may be there already
        ann.open("plan", "w").close()
        self.assertRaises(OSError, ann.open, "/drop/link", "w")
        ann.open("/drop/order", "w").close()

        # Nor can an internal user's link lead the staff's uploads into the staff's own folder.
        run(f"""cd {account.home}; install -d -o {staff.name} {staff.name}; chmod 755 . drop
            ln -s ../{staff.name}/book drop/trap; ln -s ../{staff.name}/book drop/way
            ln -s ../ann bad/photos; ln -s . bad/current; chmod 777 ann bad
            chown -h {account.name} drop/trap bad/*
            install -o {staff.name} /dev/null {staff.name}/book""")
        client = paramiko.Transport(("127.0.0.1", daemon.port))
        self.addCleanup(client.close)
        client.connect(username=staff.name, password="word")
        client = client.open_sftp_client()
        self.assertRaises(OSError, client.open, "/drop/trap", "w")
        run(f"cd {account.home}; ln -s {account.home}/drop {staff.name}/short")
        self.assertRaises(OSError, client.open, "/own/short/trap", "w")
        self.assertRaises(OSError, client.open, "/all/bad/photos/plan", "w")
        client.open("/all/bad/current/plan", "w").close()
        client.stat("/all/bad/current/plan")
        client.open("/drop/way", "w").close()  # root's own link

    def test_a_checked_password_lets_in_only_its_own_user(self):
        user = Account()
        daemon = self.start("AuthenticationsAllowed { password, keyboard-interactive }")
        followers = [("none",), ("keyboard-interactive", "", ""), ("password", False, "wrong")]

        def try_to_become_root(i):
            with tervox.connect(daemon) as client:
                client.request(user.name, "keyboard-interactive", "", "")
                self.assertEqual(client.receive()[0], tervox.INFO_REQUEST)
                client.send(tervox.INFO_RESPONSE, 1, user.password)
                time.sleep(i % 100 / 1000)  # before, while and after the password is checked
                client.request("root", *followers[i % 3])
                client.receive()

        with ThreadPoolExecutor(8) as pool:
            list(pool.map(try_to_become_root, range(300)))
        self.assertLessEqual(set(self.users(daemon)), {user.name})

    def test_required_methods_must_succeed_for_the_same_user(self):
        first, second = Account("first"), Account("second")
        key = tervox.make_key()
        second.add_key(run(f"cat {key}.pub"))
        daemon = self.start("AuthenticationsAllowed { password, publickey }\n"
                            "AuthenticationsRequired { password, publickey }")
        with tervox.connect(daemon) as client:
            self.assertEqual(client.try_password(first.name, "first"), "partial: publickey")
            self.assertEqual(client.try_key(second.name, key), "partial: password")
            self.assertEqual(client.try_password(second.name, "first"), "failure: password")
            self.assertEqual(client.try_password(first.name, "first"), "partial: publickey")
        self.assertEqual(self.users(daemon), [])

    def test_internal_users_and_unix_accounts_are_kept_apart(self):
        account, both = Account("account"), Account("of the system")
        daemon = self.start(f"""
            EnableUserDatabase yes
            UserDatabaseFile {tervox.FOLDER}/users
            UserDatabaseLocalUserName {account.name}
            UserDatabaseHomeDirectory {account.home}/$USER
            MaximumAuthenticationRetries 20""")
        for name in (both.name, "inside"):
            run(f"{tervox.BUILD}/bin/userloom --config {daemon.config}"
                f" add -u {name} -p internal")

        refused = [("inside", "account"), (account.name, "internal"), ("root", "internal"),
                   (both.name, "of the system")]
        with tervox.connect(daemon) as client:
            for name, password in refused + [("inside", "wrong")] + refused:
                self.assertIn("failure", client.try_password(name, password), name)
            self.assertEqual(client.try_password(both.name, "internal"), "success")
        with tervox.connect(daemon) as client:
            self.assertEqual(client.try_password(account.name, "account"), "success")
        self.assertEqual(self.users(daemon), [f"<internal>\\{both.name}", account.name])


if __name__ == "__main__":
    tervox.main()
