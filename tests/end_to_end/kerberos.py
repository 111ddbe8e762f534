"""A Kerberos realm with MIT's KDC on 127.0.0.1. For tests in a system of their own."""

import contextlib
import glob
import hashlib
import os
import socket
import struct
import subprocess
import tempfile

import gssapi
import paramiko

import sshd
import tervox
from tervox import FOLDER, LogIn, run

REALM = "TERVOX.TEST"
HOST = "server.tervox.test"  # the canonical name of this machine


def use_own_tmp():
    """Hides other programs' ticket caches in /tmp, but not the checkout, which may lie there."""
    run(f"mkdir -m 1777 {FOLDER}/tmp")
    for kept in (tervox.SOURCES, tervox.BUILD):
        if kept.startswith("/tmp/"):
            run(f"mkdir -p {FOLDER}{kept} && mount --rbind {kept} {FOLDER}{kept}")
    run(f"mount --rbind {FOLDER}/tmp /tmp")


def borrowed_program(name):
    """One of MIT's programs for users. Some versions add ".mit" to their names."""
    return glob.glob(f"{tervox.borrowed('krb5-user')}/usr/bin/{name}*")[0]


def client_context(flags):
    """With the ticket of the last `sign_on`."""
    return gssapi.SecurityContext(
        name=gssapi.Name(f"host@{HOST}", gssapi.NameType.hostbased_service),
        flags=flags | gssapi.RequirementFlag.integrity)


class Realm:
    """Becomes the system's realm, with the key of host/HOST in the system's keytab."""

    def __init__(self, host=HOST):
        self.folder = tempfile.mkdtemp(dir=FOLDER)
        kdc = tervox.borrowed("krb5-kdc")
        port = sshd.free_port()
        with open("/etc/hosts", "w") as file:
            file.write(f"127.0.0.1 {host} {socket.gethostname()} localhost\n")
        with open("/etc/krb5.conf", "w") as file:
            file.write(f"""[libdefaults]
                default_realm = {REALM}
                dns_lookup_kdc = false
                udp_preference_limit = 1
                rdns = false
                forwardable = true
            [realms]
                {REALM} = {{
                    kdc = 127.0.0.1:{port}
                    kdc_listen = 127.0.0.1:{port}
                    kdc_tcp_listen = 127.0.0.1:{port}
                    database_name = {self.folder}/database
                    key_stash_file = {self.folder}/stash
                }}
            [dbmodules]
                db_module_dir = {glob.glob(f"{kdc}/usr/lib/*/krb5/plugins/kdb")[0]}
            """.replace("\n            [", "\n["))
        os.environ["KRB5_KDC_PROFILE"] = "/dev/null"
        run(f"""set -e
            rm -f /etc/krb5.keytab
            {kdc}/usr/sbin/kdb5_util create -s -P master""")
        self.add_service(f"host/{host}")
        self.process = subprocess.Popen([f"{kdc}/usr/sbin/krb5kdc", "-n"],
                                        stderr=subprocess.DEVNULL)
        tervox.wait_for(lambda: sshd.is_listening(port), "the start of the KDC")

    def administer(self, command):
        run(f"{tervox.borrowed('krb5-admin-server')}/usr/sbin/kadmin.local {command}")

    def add_service(self, principal):
        self.administer(f"addprinc -randkey {principal}")
        self.administer(f"ktadd -k /etc/krb5.keytab {principal}")

    def sign_on(self, name):
        """Makes a principal, and gets its ticket for the clients that are started from now on."""
        self.administer(f"addprinc -pw secret {name}")
        os.environ["KRB5CCNAME"] = f"FILE:{self.folder}/ticket-{name.replace('/', '-')}"
        run(f"{borrowed_program('kinit')} {name}", input="secret\n")

    def stop(self):
        self.process.terminate()
        self.process.wait()


class KeyExchange:
    """One side of a connection's first key exchange, message by message after KEXINIT."""

    DISCONNECT, KEXINIT, NEWKEYS = 1, 20, 21
    INIT, CONTINUE, COMPLETE, HOSTKEY, ERROR = range(30, 35)
    METHOD = "gss-group14-sha256-toWM5Slw5Ew8Mqkay+al2g=="
    PRIME, SECRET = paramiko.kex_group14.KexGroup14.P, 3 ** 200
    own_value = paramiko.util.deflate_long(pow(2, SECRET, PRIME))

    def __init__(self, connection, is_server):
        self.connection, self.input = connection, connection.makefile("rb")
        self.order = -1 if is_server else 1  # the client's comes first in the hash
        connection.sendall(b"SSH-2.0-Test\r\n")
        lines = (b"SSH-2.0-Test", self.input.readline().rstrip())
        lists = (self.METHOD, "null,ssh-ed25519", *["aes128-ctr"] * 2, *["hmac-sha2-256"] * 2,
                 "none", "none", "", "")
        proposals = (self.send(self.KEXINIT, 1, 2, 3, 4, *lists, False, 0),
                     bytes([self.KEXINIT]) + self.expect(self.KEXINIT).asbytes())
        self.preamble = lines[::self.order] + proposals[::self.order]

    @classmethod
    @contextlib.contextmanager
    def connect(cls, port):
        with socket.create_connection(("127.0.0.1", port), 60) as connection:
            peer = cls(connection, is_server=False)
            with peer.input:
                yield peer

    def send(self, *fields):
        payload = LogIn.pack(*fields).asbytes()
        padding = 4 + (-len(payload) - 9) % 8
        self.connection.sendall(
            struct.pack(">IB", 1 + len(payload) + padding, padding) + payload + bytes(padding))
        return payload

    def receive(self):
        length, padding = struct.unpack(">IB", self.input.read(5))
        payload = self.input.read(length - 1)[:-padding]
        return payload[0], paramiko.Message(payload[1:])

    def expect(self, wanted):
        number, message = self.receive()
        assert number == wanted, f"message {number} in place of {wanted}"
        return message

    def hash(self, peer_value, host_key=""):
        secret = pow(int.from_bytes(peer_value, "big"), self.SECRET, self.PRIME)
        hashed = paramiko.Message()
        for field in (*self.preamble, host_key, *(self.own_value, peer_value)[::self.order]):
            hashed.add_string(field)
        return hashlib.sha256(hashed.add_mpint(secret).asbytes()).digest()
