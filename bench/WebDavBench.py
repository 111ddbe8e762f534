"""tervox-httpsd beside Apache's DAV module.

    WebDavBench.py BUILD_FOLDER [quick] [webdav-tree]
"""

import tempfile

import harness
import HttpsBench
import tervox
from tervox import FOLDER, run


class Apache(harness.Peer):
    def __init__(self, user, certificate):
        files = f"{tervox.borrowed('apache2-bin')}/usr"
        port = harness.free_port()
        folder = tempfile.mkdtemp(dir=FOLDER)
        run(f"chown {user.name} {folder}")  # for the locks
        modules = "".join(f"LoadModule {name}_module {files}/lib/apache2/modules/mod_{name}.so\n"
                          for name in ("mpm_event", "authz_core", "ssl", "dav", "dav_fs"))
        with open(f"{folder}/config", "w") as file:
            file.write(f"""
                {modules}
                ServerName localhost
                Listen 127.0.0.1:{port}
                User {user.name}
                PidFile {folder}/pid
                ErrorLog {folder}/errors
                CustomLog {folder}/log "%h %u %t \\"%r\\" %>s %b"
                SSLEngine on
                SSLProtocol TLSv1.3
                SSLCertificateFile {certificate.pem}
                SSLCertificateKeyFile {certificate.key}
                DavLockDB {folder}/locks
                DocumentRoot {user.home}
                <Directory {user.home}>
                    Dav On
                    Require all granted
                </Directory>
                """)
        super().__init__("apache2", [f"{files}/sbin/apache2", "-D", "FOREGROUND", "-f", file.name],
                         port)


class Bench(HttpsBench.Bench):
    peer = Apache


ROWS = {"webdav-tree": Bench.trees}


if __name__ == "__main__":
    harness.main(Bench, ROWS)
