"""A Kerberos realm with MIT's KDC on 127.0.0.1. For tests in a system of their own."""

import glob
import os
import socket
import subprocess
import tempfile

import sshd
import tervox
from tervox import run

REALM = "TERVOX.TEST"
HOST = "server.tervox.test"  # the canonical name of this machine


class Realm:
    """Becomes the system's realm, with the key of host/HOST in the system's keytab."""

    def __init__(self):
        self.folder = tempfile.mkdtemp(dir=tervox.FOLDER)
        kdc = tervox.borrowed("krb5-kdc")
        port = sshd.free_port()
        with open("/etc/hosts", "w") as file:
            file.write(f"127.0.0.1 {HOST} {socket.gethostname()} localhost\n")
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
            sed -i 's/^hosts:.*/hosts: files/' /etc/nsswitch.conf
            rm -f /etc/krb5.keytab
            {kdc}/usr/sbin/kdb5_util create -s -P master""")
        self.add_service(f"host/{HOST}")
        self.process = subprocess.Popen([f"{kdc}/usr/sbin/krb5kdc", "-n"],
                                        stderr=subprocess.DEVNULL)
        tervox.wait_for(lambda: sshd.is_listening(port), "the start of the KDC")

    def administer(self, command):
        run(f"{tervox.borrowed('krb5-admin-server')}/usr/sbin/kadmin.local {command}")

    def add_service(self, principal):
        self.administer(f"addprinc -randkey {principal}")
        self.administer(f"ktadd -k /etc/krb5.keytab {principal}")

    def sign_on(self, name):
        """Makes a principal, whose ticket the clients that are started from now on have."""
        self.administer(f"addprinc -pw secret {name}")
        os.environ["KRB5CCNAME"] = f"FILE:{self.folder}/ticket-{name}"
        run(f"{tervox.borrowed('krb5-user')}/usr/bin/kinit {name}", input="secret\n")

    def stop(self):
        self.process.terminate()
        self.process.wait()
