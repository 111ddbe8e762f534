"""keyassist logs in to Debian's sshd."""

import tempfile

import keyassist
import tervox
from sshd import Sshd
from tervox import FOLDER, make_key, run


class MethodsTest(keyassist.SshdTest):
    def command(self, port, options, host="127.0.0.1"):
        return super().command(port, f"--accepthostkeys {options}", host)

    def authorized_key(self, server, kind="ed25519"):
        key = make_key(kind)
        server.authorize(run(f"cat {key}.pub"))
        return key

    def certified_key(self, server, kind):
        authority, key = make_key(), make_key(kind)
        server.authorize("cert-authority " + run(f"cat {authority}.pub"))
        run(f"ssh-keygen -q -s {authority} -I test -n {self.user.name} {key}.pub")
        return key

    def test_passwords(self):
        server = self.start("KbdInteractiveAuthentication yes", Sshd)
        for method in "password", "keyboard-interactive":
            accepted = f"Accepted {method}"
            with self.subTest(method):
                self.logs_in(server, f"--pw secret --auth {method} --noprompt", accepted)
                self.logs_in(server, f"--auth {method}", accepted, answers="x\nsecret\n")
                for options, message in (("--pw wrong", "Unable to authenticate"),
                                         ("--noprompt", "a prompt was needed"),
                                         ("", "The user canceled authentication")):
                    self.fails(server.port, f"{options} --auth {method}", message)
                # One for the typed password, and one for that of --pw.
                self.assertEqual(server.log().count(f"Failed {method}"), 2)

    def test_keys(self):
        has_dsa = tervox.openssh_has("ssh-dss")
        server = self.start("PubkeyAcceptedAlgorithms +ssh-dss" if has_dsa else "", Sshd)
        for kind, name in (("rsa -b 2048", "RSA"), ("ed25519", "ED25519"),
                           ("ecdsa -b 256", "ECDSA"), ("ecdsa -b 384", "ECDSA"),
                           ("ecdsa -b 521", "ECDSA"), *[("dsa", "DSA")] * has_dsa):
            with self.subTest(kind):
                self.logs_in(server, f"-i {self.authorized_key(server, kind)}",
                             f"Accepted publickey .*: {name} ")
        key = self.authorized_key(server, "ecdsa")
        run(f"puttygen {key} -o {key}-putty.ppk")
        run(f"ssh-keygen -q -p -m PEM -N sesame -f {key}; rm {key}.pub")
        self.logs_in(server, f"-i {key}-putty", "Accepted publickey")
        self.logs_in(server, f"-i {key}", "Accepted publickey", answers="wrong\nsesame\n")

        folder = tempfile.mkdtemp(dir=FOLDER)
        run(f"cp {make_key()} {make_key()} /etc/passwd {self.authorized_key(server)} {folder}")
        self.logs_in(server, f"-i {folder}", "Accepted publickey")
        self.fails(server.port, f"--auth publickey -i {make_key()}", "Please verify username and")
        self.fails(server.port, "--auth publickey -i /nonexistent", "could not be found")
        self.fails(server.port, "--auth publickey -i /etc/passwd", "Could not load the private key")

    def test_certificates(self):
        server = self.start(kind=Sshd)
        for kind in "rsa -b 2048", "ed25519", "ecdsa":
            key = self.certified_key(server, kind)
            for name in f"{key}::OpenSSHCert={key}-cert.pub", f"{key}-cert.pub":
                with self.subTest(kind=kind, name=name):
                    self.logs_in(server, f"-i {name}", r"Accepted publickey .*-CERT ")
        # If the server doesn't trust a certificate, it may still know the key.
        key = self.authorized_key(server)
        run(f"ssh-keygen -q -s {make_key()} -I test {key}.pub")
        self.logs_in(server, f"-i {key}-cert.pub", r"Accepted publickey .*: ED25519 ")

    def test_agent(self):
        server, path = self.start(kind=Sshd), keyassist.AGENT
        self.fails(server.port, "--auth publickey", "Unable to authenticate", SSH_AUTH_SOCK=path)
        add = self.start_agent()
        for key, name in ((self.authorized_key(server, "rsa -b 2048"), "RSA "),
                          (self.certified_key(server, "ed25519"), "ED25519-CERT ")):
            run(f"{add} -D; {add} {make_key()} {key}; rm {key}")
            self.logs_in(server, "--auth publickey", f"Accepted publickey .*: {name}",
                         SSH_AUTH_SOCK=path)

        # The agent's first key needs a confirmation, which never comes.
        key, other = self.authorized_key(server), self.authorized_key(server)
        run(f"{add} -D; {add} -c {other}; {add} {key}")
        self.logs_in(server, "--auth publickey", "Accepted publickey", SSH_AUTH_SOCK=path)

        # A key that has been unlocked once is kept by the agent.
        key = self.authorized_key(server)
        run(f"ssh-keygen -q -p -N sesame -f {key}")
        for options in "--passphrase sesame", "--noprompt":
            self.logs_in(server, f"-i {key} {options}", "Accepted publickey", SSH_AUTH_SOCK=path)

    def test_two_methods_after_a_banner(self):
        with open(f"{FOLDER}/banner", "wb") as file:
            file.write(b"caf\xe9 \x1b[2J\xc2\x9bopen\n")
        server = self.start(f"AuthenticationMethods publickey,password\nBanner {file.name}", Sshd)
        output = self.logs_in(server, f"--pw secret -i {self.authorized_key(server)}" + " -v" * 9,
                              r"(?s)Partial publickey.*Accepted password")
        self.assertIn("café  [2J open\n", output)
        self.assertIn("XXXX", output)
        self.assertNotIn("73 65 63", output)

    def test_algorithms(self):
        server = self.start(
            "Ciphers aes128-ctr\nKexAlgorithms +diffie-hellman-group-exchange-sha256", Sshd)
        self.assertIn("DH Prime is", self.logs_in(
            server, "-v --pw secret --kex diffie-hellman-group-exchange-sha256", "Accepted"))
        self.fails(server.port, "-c aes256-ctr", "no algorithm in common")


if __name__ == "__main__":
    tervox.main()
