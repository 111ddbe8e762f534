"""keyassist logs in to Debian's sshd with keys on SoftHSM's tokens."""

import os

import keyassist
import sshd
import tervox
from tervox import FOLDER, make_key, run

TOKENS = f"{FOLDER}/tokens"
STORE = "pkcs11key::prov=/usr/lib/softhsm/libsofthsm2.so"
LOG_IN = "--accepthostkeys --auth publickey -s -i"


class TokenTest(keyassist.SshdTest):
    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        run(f"mkdir {TOKENS}; {tervox.SOURCES}/tests/support/make_tokens.sh {TOKENS} 2>&1")
        os.environ["SOFTHSM2_CONF"] = f"{TOKENS}/softhsm2.conf"

    def server_for(self, key):
        server = self.start(kind=sshd.Sshd)
        server.authorize(run(f"cat {TOKENS}/{key}.pub"))
        return server

    def test_rsa_with_the_pin_asked_for(self):
        output = self.logs_in(self.server_for("rsa"), f"{LOG_IN} {STORE}",
                              "Accepted publickey .* RSA ", answers="1234\n")
        self.assertEqual(output.count("Passphrase: "), 1)

    def test_p256_on_a_later_token(self):
        self.logs_in(self.server_for("p256"), f"--passphrase 1234 {LOG_IN} {STORE}",
                     "Accepted publickey .* ECDSA ")

    def test_with_an_openssh_certificate_and_without_when_it_is_refused(self):
        authority = make_key()
        run(f"ssh-keygen -q -s {authority} -I card -n {self.user.name} {TOKENS}/rsa.pub")
        options = f"--passphrase 1234 {LOG_IN} {STORE}::OpenSSHCert={TOKENS}/rsa-cert.pub"
        self.logs_in(self.start(f"TrustedUserCAKeys {authority}.pub", kind=sshd.Sshd), options,
                     "Accepted publickey .* RSA-CERT .* ID card")
        self.logs_in(self.server_for("rsa"), options, "Accepted publickey .* RSA ")

    def test_failures_are_named(self):
        server = self.server_for("rsa")
        for name, message in [(STORE, "CKR_PIN_INCORRECT"),
                              (STORE + "::SN=99", "The specified certificate was not found."),
                              (STORE + ".none", "Could not load library")]:
            with self.subTest(message):
                self.fails(server.port, f"--passphrase 4321 {LOG_IN} {name}", message)
        self.assertNotIn("Accepted publickey", server.log())


if __name__ == "__main__":
    tervox.main()
