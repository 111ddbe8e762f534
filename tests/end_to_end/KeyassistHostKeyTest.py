"""keyassist makes sure of a server's host key."""

import os

import keyassist
import tervox
from sshd import Sshd
from tervox import make_key, run


class HostKeyTest(keyassist.SshdTest):
    def entries(self):
        with open(f"{self.database}/HostKeyDB.txt", encoding="utf-8-sig") as file:
            return file.read().splitlines()

    def store(self, folder, line, key):
        os.makedirs(folder, exist_ok=True)
        run(f"cp {key}.pub {folder}/stored.pub; echo '{line},stored.pub' > {folder}/HostKeyDB.txt")

    def test_an_unknown_key_is_asked_about_and_kept(self):
        server = self.start(kind=Sshd)
        for options, answers in ("", "n\n"), ("", ""), ("--noprompt", "y\n"):
            self.fails(server.port, f"--pw secret {options}", "User rejected host key",
                       answers=answers)
        self.assertNotIn("password", server.log())
        output = self.logs_in(server, "--pw secret", "Accepted password", answers="\nYes\n")
        self.assertIn(run(f"ssh-keygen -l -f {server.host_key}").split()[1].removeprefix("SHA256:"),
                      output)
        self.assertEqual(os.stat(self.database).st_mode & 0o777, 0o700)
        # Made by root's keyassist, it would be closed to all other users.
        self.assertFalse(os.path.exists(keyassist.COMMON_DATABASE))
        self.logs_in(server, "--pw secret --noprompt", "Accepted password")
        self.assertEqual(len(self.entries()), 1)

    def test_a_changed_key_gets_no_password(self):
        server = self.start(kind=Sshd)
        line = f"2,127.0.0.1,127.0.0.1:{server.port}"
        self.store(self.database, line, make_key())
        for options in "--accepthostkeys --noprompt", "--accepthostkeys":
            self.fails(server.port, f"--pw secret {options}", "is different from the host key")
        self.assertNotIn("password", server.log())
        self.logs_in(server, "--pw secret", "Accepted password", answers="y\n")
        self.logs_in(server, "--pw secret --noprompt", "Accepted password")
        self.assertEqual(len(self.entries()), 1)

        # The common database overrules the user's own. The user can accept the key for
        # one connection only.
        self.store(keyassist.COMMON_DATABASE, line, make_key())
        self.logs_in(server, "--pw secret", "Accepted password", answers="y\n")
        self.fails(server.port, "--pw secret --accepthostkeys", "common host key database")

    def test_a_known_name_at_another_address(self):
        server, options = self.start(kind=Sshd), "--pw secret --accepthostkeys --noprompt"
        run("echo 127.0.0.1 moved >> /etc/hosts")
        line = f"2,moved,192.0.2.7:{server.port}"
        self.store(self.database, line, make_key())
        self.fails(server.port, options, "User rejected host key", host="moved")
        self.store(self.database, line, server.host_key)
        self.logs_in(server, options, "Accepted password", host="moved")

    def test_the_stored_kind_of_key_is_asked_for(self):
        key = make_key("rsa -b 2048")
        server = self.start(f"HostKey {key}\nHostKey {make_key('ecdsa')}", Sshd)
        self.store(self.database, "2,127.0.0.1,127.0.0.1:0", key)
        self.logs_in(server, "--pw secret --noprompt", "Accepted password")

    def test_a_host_certificate(self):
        authority, key = make_key(), make_key("ecdsa")
        run("echo 127.0.0.1 db.corp.test www.corp.test db.other.test >> /etc/hosts")
        run(f"ssh-keygen -q -s {authority} -h -I host -n db.corp.test,db.other.test {key}.pub")
        server = self.start(f"HostKey {key}\nHostCertificate {key}-cert.pub", Sshd)
        self.store(self.database, "C,*.corp.test,0.0.0.0:0", authority)
        options = ("--pw secret --noprompt "
                   "--hostkeyalgorithm ecdsa-sha2-nistp256-cert-v01@openssh.com")
        self.logs_in(server, options, "Accepted password", host="db.corp.test")
        self.fails(server.port, options, "issued for another host", host="www.corp.test")
        self.fails(server.port, options, "does not contain an entry", host="db.other.test")


if __name__ == "__main__":
    tervox.main()
