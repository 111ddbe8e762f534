"""tervox-ftpsd beside Debian's vsftpd.

    FtpsBench.py BUILD_FOLDER [quick] [ftps-large ftps-small]

Both servers have the same certificate, cipher, key exchange and rules for PAM, require TLS for
commands and data, and log each transfer.
"""

import contextlib
import os
import shutil
import tempfile

import harness

import ftps
import tervox
from harness import HERE, make_file, measure_copy, timed
from tervox import FOLDER, run


class Vsftpd(harness.Peer):
    def __init__(self):
        program = f"{tervox.borrowed('vsftpd')}/usr/sbin/vsftpd"
        port = harness.free_port()
        certificate = ftps.server_certificate()
        folder = tempfile.mkdtemp(dir=FOLDER)
        os.mkdir(f"{folder}/empty")
        with open(f"{folder}/config", "w") as file:
            file.write("\n".join(f"""
                listen=YES listen_address=127.0.0.1 listen_port={port} background=NO
                isolate=NO isolate_network=NO
                anonymous_enable=NO local_enable=YES write_enable=YES local_umask=022
                pam_service_name=tervox-ftpsd session_support=YES secure_chroot_dir={folder}/empty
                xferlog_enable=YES vsftpd_log_file={folder}/log
                ssl_enable=YES ssl_ciphers=HIGH require_ssl_reuse=NO
                rsa_cert_file={certificate.pem} rsa_private_key_file={certificate.key}
                """.split()) + "\n")
        # The shell inherits the orphans: vsftpd crashes when a child that it doesn't know ends.
        shell = ["sh", "-c", 'trap \'kill $!\' TERM; "$@" & wait', "sh"]
        super().__init__("vsftpd", [*shell, program, file.name], port)


class Bench(harness.Comparison):
    peer = Vsftpd

    def __init__(self, quick):
        self.user = tervox.Account()
        super().__init__(quick, ftps.Ftpsd("LogTopicDebug no"), self.peer())
        # Debian 12's curl sleeps for a second when the reply to EPSV is there before it looks. So
        # no server may take the processor from it by waking up.
        for server in self.servers:
            for pid in harness.processes(server.pid):
                with contextlib.suppress(ProcessLookupError):
                    os.sched_setscheduler(int(pid), os.SCHED_BATCH, os.sched_param(0))

    def curl(self, server, path, *options):
        # vsftpd takes no curve but P-256. Ours takes the client's first, which the system's OpenSSL
        # configuration chooses, and P-384 costs more than all the rest of a small transfer.
        return timed(["curl", "-sS", "--fail-early", "--ssl-reqd", "--cacert", ftps.authority().pem,
                      "--tls13-ciphers", "TLS_AES_256_GCM_SHA384", "--curves", "P-256",
                      "-u", f"{self.user.name}:{self.user.password}", *options,
                      f"ftp://127.0.0.1:{server.port}/{path}"])

    def large(self):
        mib = 64 if self.quick else 1024
        here, there = f"{HERE}/large", f"{self.user.home}/large"
        make_file(there, mib, self.user.name)
        self.compare_transfer(f"FTPS, {mib} MiB down", lambda server: measure_copy(
            there, here, lambda: self.curl(server, "large", "-o", here)), mib)
        os.rename(there, here)
        self.compare_transfer(f"FTPS, {mib} MiB up", lambda server: measure_copy(
            here, there, lambda: self.curl(server, "large", "-T", here)), mib)
        os.remove(here)

    def small(self):
        count = 100 if self.quick else 1000
        names = f"[1-{count}]"
        source, here, there = f"{HERE}/source", f"{HERE}/small", f"{self.user.home}/small"
        os.mkdir(source)
        for i in range(1, count + 1):
            with open(f"{source}/{i}", "wb") as file:
                file.write(os.urandom(4096))

        def copy(server, target, *arguments):
            shutil.rmtree(target, ignore_errors=True)
            run(f"install -d -o {self.user.name} {target}")
            seconds = self.curl(server, *arguments)
            run(f"diff -r {source} {target}")
            return seconds

        self.compare(f"FTPS, {count} files of 4 KiB up",
                     lambda server: copy(server, there, "small/", "-T", f"{source}/{names}"),
                     "files/s", count)
        # Without SIZE, whose reply curl overlooks for 200 ms while vsftpd puts off the handshake.
        self.compare(f"FTPS, {count} files of 4 KiB down",
                     lambda server: copy(server, here, f"small/{names}", "-o", f"{here}/#1",
                                         "--ignore-content-length"),
                     "files/s", count)


if __name__ == "__main__":
    harness.main(Bench, {"ftps-large": Bench.large, "ftps-small": Bench.small})
