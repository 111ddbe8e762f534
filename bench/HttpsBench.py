"""tervox-httpsd beside Debian's nginx.

    HttpsBench.py BUILD_FOLDER [quick] [https-large https-small https-tree]

Both servers have the same certificate, speak TLS 1.3 with the same cipher and log each request.
nginx asks for no password, so ours gets the cookie of an earlier log-in. Ours also logs to syslog,
and takes on the user's identity for each request; nginx has it all the time.
"""

import os
import shutil
import tempfile

import harness
import https
import tervox
from harness import HERE, make_file, measure_copy, timed
from tervox import FOLDER, run


class Httpsd(https.Daemon):
    def __init__(self):
        # The log is the one that it writes by default.
        super().__init__("LogTopicDebug no\nUseW3CLogging yes\nRestrictSFTPToHome yes\n"
                         "HTTPSEnablePUT yes\nHTTPSEnableDELETE yes")


class Nginx(harness.Peer):
    def __init__(self, user, certificate):
        program = f"{tervox.borrowed('nginx')}/usr/sbin/nginx"
        port = harness.free_port()
        folder = tempfile.mkdtemp(dir=FOLDER)
        os.chmod(folder, 0o755)
        temporary = "".join(f"{kind}_temp_path {folder}/{kind};\n"
                            for kind in ("client_body", "proxy", "fastcgi", "uwsgi", "scgi"))
        with open(f"{folder}/config", "w") as file:
            file.write(f"""
                daemon off;
                user {user.name};
                pid {folder}/pid;
                events {{}}
                http {{
                    {temporary}
                    access_log {folder}/log;
                    sendfile on;
                    keepalive_requests 1000000;
                    client_max_body_size 0;
                    server {{
                        listen 127.0.0.1:{port} ssl;
                        ssl_protocols TLSv1.3;
                        ssl_certificate {certificate.pem};
                        ssl_certificate_key {certificate.key};
                        root {user.home};
                        dav_methods PUT DELETE COPY;
                    }}
                }}
                """)
        super().__init__("nginx", [program, "-e", f"{folder}/errors", "-c", file.name], port)


class Bench(harness.Comparison):
    peer = Nginx

    def __init__(self, quick):
        self.user = tervox.Account()
        ours = Httpsd()
        self.authority = ours.authority
        super().__init__(quick, ours, self.peer(self.user, ours.certificate))
        with https.Client(ours, https.BROWSER) as client:  # only a browser's log-in lasts
            answer = client.post("login", username=self.user.name, password=self.user.password)
        self.token = answer.cookies[https.COOKIE]

    def curl(self, server, path, *arguments, **options):
        """Seconds that it takes, with the handshake."""
        return timed(["curl", "-sSf", "--noproxy", "*", "--cacert", self.authority.pem,
                      "--tls13-ciphers", "TLS_AES_256_GCM_SHA384",
                      "-b", f"{https.COOKIE}={self.token}", *arguments,
                      f"https://127.0.0.1:{server.port}{path}"], **options)

    def large_files(self):
        mib = 64 if self.quick else 1024
        there, here = f"{self.user.home}/there", f"{HERE}/here"
        make_file(there, mib, self.user.name)
        self.compare_transfer("https GET", lambda server: measure_copy(
            there, here, lambda: self.curl(server, "/there", "-o", here)), mib)
        shutil.move(there, here)
        self.compare_transfer("https PUT", lambda server: measure_copy(
            here, there, lambda: self.curl(server, "/there", "-T", here)), mib)
        os.remove(here)

    def small_files(self):
        count = 500 if self.quick else 10000
        data = os.urandom(4096)
        with open(f"{self.user.home}/small", "wb") as file:
            file.write(data)

        def measure(server):
            with tempfile.TemporaryFile(dir=HERE) as output:
                seconds = self.curl(server, f"/small?[1-{count}]", stdout=output)
                output.seek(0)
                assert output.read() == data * count
            return seconds

        self.compare("https GETs of 4 KiB, one connection", measure, "/s", count)

    def trees(self):
        """COPY and DELETE of a folder."""
        self.tree("files", 10 if self.quick else 200, 100)
        self.tree("small folders", 250 if self.quick else 5000, 1)

    def tree(self, what, folders, files):
        count = folders * files
        tree, copy = f"{self.user.home}/tree", f"{self.user.home}/copy"
        for i in range(folders):
            os.makedirs(f"{tree}/{i}")
            for j in range(files):
                open(f"{tree}/{i}/{j}", "w").close()
        run(f"chown -R {self.user.name} {tree}")

        def measure(server):
            # Other servers know a folder by its last slash. nginx also wants it in Destination.
            copying = self.curl(server, "/tree/", "-X", "COPY", "-o", "/dev/null", "-H",
                                f"Destination: https://127.0.0.1:{server.port}/copy/")
            run(f"diff -r {tree} {copy}")
            deletion = self.curl(server, "/copy/", "-X", "DELETE")
            assert not os.path.exists(copy)
            return copying, deletion

        results = self.measure_in_turns(measure)
        for i, name in enumerate(("COPY", "DELETE")):
            seconds = [[pair[i] for pair in runs] for runs in results]
            self.print_row(f"https {name} of {count} {what}", seconds, "/s", count)
        shutil.rmtree(tree)


ROWS = {"https-large": Bench.large_files, "https-small": Bench.small_files,
        "https-tree": Bench.trees}


if __name__ == "__main__":
    harness.main(Bench, ROWS)
