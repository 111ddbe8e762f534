"""One account never becomes another, whatever a client sends and when."""

import os
import time
from concurrent.futures import ThreadPoolExecutor

import paramiko

import tervox
from tervox import Account, run


class IdentityTest(tervox.DaemonTest):
    def start(self, options):
        """Whoever gets in is noted."""
        self.notes = f"{tervox.FOLDER}/{self.id()}"
        with open(f"{self.notes}.sh", "w") as file:
            file.write(f"#!/bin/sh\nprintf '%s\\n' \"$1\" >> {self.notes}\n")
        os.chmod(file.name, 0o755)
        return super().start(f'LoginCommand {file.name} "$User"\n{options}')

    def users(self, daemon):
        """Who got in, once all sessions have ended."""
        tervox.wait_for(lambda: not daemon.sessions(), "the end of all sessions")
        if not os.path.exists(self.notes):
            return []
        with open(self.notes) as file:
            return file.read().splitlines()

    def test_common_folder_of_internal_users(self):
        """All in it belongs to their one account. Nobody reads there what another sends, nor leads it
        elsewhere."""
        account, staff = Account(), Account("word")
        daemon = self.start(f"""
            EnableUserDatabase yes
            UserDatabaseFile {tervox.FOLDER}/users
            UserDatabaseLocalUserName {account.name}
            SFTPVirtualDirectories {{
              Alias "all" {{ Directory "{account.home}" AllowUsers{{{staff.name}}} }}
              Alias "drop" {{ Directory "{account.home}/drop" AllowUsers{{*:perm={{write,create}}}} }}
              Alias "own" {{ Directory "{account.home}/$USER" AllowUsers{{*:home}} }}
            }}""")
        run(f"install -d -o {account.name} {account.home}/drop {account.home}/bad {account.home}/ann")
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
        run(f"mv {account.home}/bad/folder/link {account.home}/drop/")  # it may be there already
        ann.open("plan", "w").close()
        self.assertRaises(OSError, ann.open, "/drop/link", "w")
        ann.open("/drop/order", "w").close()

        # Nor does anybody's link lead the staff into their own folders.
        run(f"""cd {account.home}; install -d -o {staff.name} {staff.name}; chmod 755 . drop
            ln -s ../{staff.name}/book drop/trap; ln -s ../{staff.name}/book drop/way
            ln -s ../ann bad/photos; ln -s . bad/current; chmod 777 ann bad
            chown -h {account.name} drop/trap bad/*; install -o {staff.name} /dev/null {staff.name}/book""")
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
        client.open("/drop/way", "w").close()  # the administrator's

    def test_verdicts_count_for_whom_they_were_asked(self):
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

    def test_successes_count_for_one_name(self):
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

    def test_internal_users_are_not_those_of_the_system(self):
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
