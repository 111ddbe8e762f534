"""keyassist logs in with keys on SoftHSM's tokens: to Debian's sshd, and under their X.509 names,
which sshd doesn't know, to AsyncSSH."""

import asyncio
import os
import warnings

with warnings.catch_warnings(action="ignore"):  # about old ciphers that it imports
    import asyncssh

import keyassist
import sshd
import tervox
from tervox import FOLDER, make_key, run

TOKENS = f"{FOLDER}/tokens"
STORE = "pkcs11key::prov=/usr/lib/softhsm/libsofthsm2.so"
LOG_IN = "--accepthostkeys --auth publickey -s -i"


class X509Server(asyncssh.SSHServer):
    """Takes one algorithm, trusts one key's certificate, and offers nothing after the log-in."""

    def __init__(self, algorithm, key):
        self.algorithm = algorithm
        certificate = asyncssh.read_certificate(f"{TOKENS}/{key}.pem").export_certificate()
        self.trusted = f'principals="*" {certificate.decode()}'
        self.is_logged_in = False

    def auth_completed(self):
        self.is_logged_in = True

    async def run_beside(self, client):
        """Serves until `client`, which is called with the port, returns."""
        async with asyncssh.listen(
                "127.0.0.1", 0, server_factory=lambda: self, gss_host=None,
                server_host_keys=[asyncssh.generate_private_key("ssh-ed25519")],
                signature_algs=[self.algorithm], x509_purposes="any",
                authorized_client_keys=asyncssh.import_authorized_keys(self.trusted)) as listener:
            await asyncio.to_thread(client, listener.sockets[0].getsockname()[1])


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
        self.assertEqual(output.count("Passphrase ("), 1)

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

    def test_x509_names(self):
        store = STORE.replace("pkcs11key", "pkcs11")
        for algorithm, key, serial in (("x509v3-rsa2048-sha256", "own", "06"),
                                       ("x509v3-ssh-rsa", "bare", "05"),
                                       ("x509v3-ssh-dss", "dsa", "04"),
                                       ("x509v3-ecdsa-sha2-nistp521", "p521", "03")):
            with self.subTest(algorithm):
                server = X509Server(algorithm, key)
                asyncio.run(server.run_beside(lambda port: self.fails(
                    port, f"--passphrase 1234 {LOG_IN} {store}::SN={serial}", "Session refused")))
                self.assertTrue(server.is_logged_in)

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
