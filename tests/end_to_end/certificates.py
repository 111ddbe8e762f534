"""Certificates for the tests of the TLS daemons."""

import collections
import itertools
import os
import ssl
import subprocess

# Paths. The daemons read `p12`, which has no password; clients read the other two.
Certificate = collections.namedtuple("Certificate", "p12 pem key")

ELLIPTIC = "ec -pkeyopt ec_paramgen_curve:P-256"
RSA = "rsa:2048"
_numbers = itertools.count(1)


def _make(folder, name, kind, options):
    base = os.path.join(folder, f"{name}-{next(_numbers)}")
    made = Certificate(base + ".p12", base + ".pem", base + ".key")
    subprocess.run(
        f"openssl req -x509 -config /dev/null -newkey {kind} -nodes -days 2 -subj '/CN={name}' "
        f"-keyout '{made.key}' -out '{made.pem}' {options} && "
        f"openssl pkcs12 -export -passout pass: -inkey '{made.key}' -in '{made.pem}' "
        f"-out '{made.p12}'", shell=True, check=True, capture_output=True)
    return made


class Authority:
    """A CA of its own, with its files and those that it issues in `folder`.

    A daemon trusts it for client certificates with SSL_CERT_FILE=`pem` in its environment.
    """

    def __init__(self, folder, name="Test CA"):
        os.makedirs(folder, exist_ok=True)
        self.folder = folder
        _, self.pem, self.key = _make(folder, name, ELLIPTIC,
                                      "-addext basicConstraints=critical,CA:TRUE "
                                      "-addext keyUsage=keyCertSign")

    def _issue(self, name, kind, extensions):
        return _make(self.folder, name, kind, f"-CA '{self.pem}' -CAkey '{self.key}' " +
                     " ".join("-addext " + extension for extension in extensions))

    def server(self, name="localhost", kind=RSA):
        """Valid for `name` and for both loopback addresses."""
        return self._issue(name, kind, [f"subjectAltName=DNS:{name},IP:127.0.0.1,IP:::1",
                                        "extendedKeyUsage=serverAuth"])

    def client(self, name, kind=RSA):
        return self._issue(name, kind, ["extendedKeyUsage=clientAuth"])

    def context(self, version=None, client=None):
        """For a Python client that trusts this CA, speaks only that ssl.TLSVersion, and shows the
        certificate `client`."""
        context = ssl.create_default_context(cafile=self.pem)
        if version:
            context.minimum_version = context.maximum_version = version
        if client:
            context.load_cert_chain(client.pem, client.key)
        return context


def thumbprint(certificate):
    """SHA-1 as logs show it: lowercase, with colons."""
    line = subprocess.check_output(
        ["openssl", "x509", "-noout", "-fingerprint", "-sha1", "-in", certificate.pem], text=True)
    return line.split("=")[1].strip().lower()


def ssh_public_key(certificate):
    """The certificate's key as the text of a .pub file. In a user's key folder, it lets the user
    log in with the certificate."""
    return subprocess.check_output(["ssh-keygen", "-y", "-f", certificate.key], text=True)
