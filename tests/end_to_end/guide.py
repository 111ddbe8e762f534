"""A fresh system with Tervox installed, and an administrator who follows the pages in docs/."""

import glob
import os
import re
import subprocess
import unittest

import sshd
import tervox
from tervox import FOLDER, SOURCES, run

CONFIG = "/usr/local/etc/tervoxd_config"
UNITS = "/usr/local/lib/systemd/system"
DAEMONS = "tervoxd tervox-ftpsd tervox-httpsd"
HOST = "files.example.com"
PASSWORD = "secret"

# Does with a unit's own lines what systemd would.
SYSTEMCTL = rf"""#!/bin/bash -e
verb=$1 && shift
get() {{ sed -n "s/^$1=//p" {UNITS}/$unit.service; }}
await() {{ timeout 120 sh -c "until $1; do sleep 0.02; done"; }}
for unit in ${{@/--now}}; do
  [ -e {UNITS}/$unit.service ] || continue
  pid=$(get PIDFile)
  [ "$pid" ] || continue
  [[ $verb != try-* || -e $pid ]] || continue
  case $verb in
    *reload*) $(get ExecReload); continue;;
    is-active) [ -e $pid ] || exit 3;;
  esac
  case $verb in stop | disable | *restart)
    [ ! -e $pid ] || kill $(<$pid)
    await "[ ! -e $pid ]"
  esac
  case $verb in start | enable | *restart)
    [ -e $pid ] || $(get ExecStart)
    await "[ -s $pid ]"
  esac
done
"""

# Lays the certificate where the real one would, and runs the hooks in the same order.
CERTBOT = """#!/bin/bash -e
export RENEWED_LINEAGE=/etc/letsencrypt/live/$4 && shift 4
install -D -t $RENEWED_LINEAGE privkey.pem fullchain.pem
declare -A hooks
while [ "$1" ]; do hooks[$1]=$2 && shift 2; done
for hook in pre deploy post; do sh -c "${hooks[--$hook-hook]}"; done
"""


def issue_certificate(intermediate):
    """For HOST, with two intermediates of that name. Clients know only root.pem."""
    run(f"""set -e
        make() {{
          openssl req -x509 -config /dev/null -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes \
            -days 2 -subj "/CN=$1" -keyout "$1.key" -out "$1.pem" -addext $2 \
            ${{3:+-CA "$3.pem" -CAkey "$3.key"}}
        }} 2>/dev/null
        ca="basicConstraints=critical,CA:TRUE -addext keyUsage=keyCertSign"
        [ -e root.pem ] || make root "$ca"
        make {intermediate}-1 "$ca" root
        make {intermediate}-2 "$ca" {intermediate}-1
        make server subjectAltName=DNS:{HOST} {intermediate}-2
        mv server.key privkey.pem
        cat server.pem {intermediate}-2.pem {intermediate}-1.pem >fullchain.pem""")


def prepare_system():
    """Empties what the guide writes to, and adds two users and what a CA hands out."""
    # These two may lie in a folder that is emptied.
    kept = {f"{FOLDER}/sources": SOURCES, f"{FOLDER}/build": tervox.BUILD}
    for aside, path in kept.items():
        subprocess.run(["mount", "--mkdir", "--bind", path, aside], check=True)
    for folder in ("/usr/local", "/run", "/srv", "/home", "/root", "/var/log"):
        run(f"mount -t tmpfs -o mode=755 none {folder}")
    for aside, path in kept.items():
        subprocess.run(["mount", "--mkdir", "--bind", aside, path], check=True)

    os.chdir(FOLDER)
    os.environ.clear()
    os.environ.update(PATH=f"{FOLDER}:/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin",
                      HOME="/root", LC_ALL="C.UTF-8", ASAN_OPTIONS=f"log_path={FOLDER}/sanitizer",
                      SSH_ASKPASS=f"{FOLDER}/askpass", SSH_ASKPASS_REQUIRE="force")
    write("systemctl", SYSTEMCTL)
    write("certbot", CERTBOT)
    write("askpass", '#!/bin/sh\necho "$PASSWORD"\n')
    run(f"""set -e
        chmod +x systemctl certbot askpass
        rm -rf /etc/pam.d/tervox* /etc/letsencrypt
        mkdir -p /run/sshd
        rm -rf /etc/ssl/certs/*
        echo 127.0.0.1 {HOST} nas.example.com localhost $(uname -n) >/etc/hosts
        useradd -m -s /bin/sh ann
        useradd -m -s /bin/sh -G sudo bob
        for user in root ann bob; do echo $user:{PASSWORD}; done | chpasswd""")
    issue_certificate("first")


def install():
    """What `./dev install` prints once it has built."""
    return subprocess.check_output([f"{SOURCES}/scripts/install.sh", tervox.BUILD], text=True)


def read(path):
    with open(path, errors="replace") as file:
        return file.read()


def write(path, text, mode="w"):
    with open(path, mode) as file:
        file.write(text)


def add_configuration(text):
    """Adds a single virtual root to the others, and any other text at the end."""
    config, roots = read(CONFIG), "SFTPVirtualDirectories {\n"
    if text.startswith("  Alias"):
        first, last = config.rsplit(roots, 1)
        write(CONFIG, first + roots + text + last)
    else:
        write(CONFIG, config + text)


def follow(heading, typed=""):
    """Runs the commands of that section and adds its configuration, in their order. No two pages
    have a heading in common."""
    pages = "".join(map(read, glob.glob(f"{SOURCES}/docs/*.md")))
    sections = re.split(r"^##+ (.*)\n", pages, flags=re.M)
    blocks = re.findall(r"^```(\w+)\n(.*?)^```", sections[sections.index(heading) + 1], re.M | re.S)
    assert blocks, heading
    for kind, text in blocks:
        if kind == "conf":
            add_configuration(text)
            continue
        shell = subprocess.run(["bash", "-ec", text], input=typed, text=True, timeout=300,
                               stdout=subprocess.PIPE, stderr=subprocess.STDOUT,
                               start_new_session=True)
        assert shell.returncode == 0, text + shell.stdout


def log():
    return "".join(map(read, sorted(glob.glob("/var/log/tervox/*"))))


class Client:
    """A user with OpenSSH's clients and curl. Each request answers None when it fails."""

    PROTOCOLS = ("sftp", "ftp", "https")

    def __init__(self, name, password=PASSWORD):
        self.name, self.password = name, password

    def call(self, *command, **options):
        client = subprocess.run(command, capture_output=True, text=True, timeout=120,
                                env=os.environ | {"PASSWORD": self.password}, **options)
        self.errors = client.stderr
        return client.stdout if client.returncode == 0 else None

    def openssh(self, program, *arguments, **options):
        return self.call(program, "-F", "/dev/null", "-o", "Port=2222", "-o", f"User={self.name}",
                         "-o", "StrictHostKeyChecking=no", "-o", "UserKnownHostsFile=/dev/null",
                         "-o", "NumberOfPasswordPrompts=1", *arguments, **options)

    def ssh(self, options="", command="echo in"):
        return self.openssh("ssh", *options.split(), HOST, command, input="")

    def sftp(self, commands):
        return self.openssh("sftp", "-o", "BatchMode=no", "-b", "-", HOST, input=commands)

    def curl(self, url, *options):
        return self.call("curl", "-fsS", "--path-as-is", "--cacert", "root.pem", "--ssl-reqd",
                         "-u", f"{self.name}:{self.password}", *options, url)

    @staticmethod
    def url(protocol, path):
        return f"{protocol}://{HOST}{'/' if protocol == 'ftp' else ''}{path}"

    def get(self, protocol, path):
        if protocol != "sftp":
            return self.curl(self.url(protocol, path))
        return None if self.sftp(f"get {path} received") is None else read("received")

    def put(self, protocol, path, text):
        write("sent", text)
        if protocol != "sftp":
            return self.curl(self.url(protocol, path), "-T", "sent")
        return self.sftp(f"put sent {path}")


ann, bob = Client("ann"), Client("bob")  # bob is an administrator


class FreshSystemTest(unittest.TestCase):
    """With an sshd on port 22. A program has only one such class."""

    @classmethod
    def setUpClass(cls):
        prepare_system()
        cls.addClassCleanup(sshd.Sshd("ListenAddress 0.0.0.0:22").stop)

    def tearDown(self):
        run(f"systemctl stop {DAEMONS}")
        self.assertEqual(run("cat sanitizer* 2>/dev/null || true"), "")

    def run(self, result=None):
        failures = len(result.errors + result.failures)
        super().run(result)
        if len(result.errors + result.failures) > failures:
            print(f"---- {self.id()}\n{log()}")
        run("rm -rf /var/log/tervox")

    def assert_gets(self, client, path, expected):
        """By every protocol. None stands for a refusal."""
        for protocol in Client.PROTOCOLS:
            self.assertEqual(client.get(protocol, path), expected, f"{protocol} {client.errors}")

    def assert_puts(self, client, path, real_path, is_allowed=True):
        for protocol in Client.PROTOCOLS:
            answer = client.put(protocol, path, protocol)
            is_stored = os.path.exists(real_path) and read(real_path) == protocol
            self.assertEqual((answer is not None, is_stored), (is_allowed, is_allowed),
                             f"{protocol} {client.errors}")


class RecipesTest(FreshSystemTest):
    """The guide is followed until all three daemons serve."""

    @classmethod
    def setUpClass(cls):
        super().setUpClass()
        install()
        follow("Install")
        follow("FTPS and HTTPS")
        cls.basics = read(CONFIG)

    def serve(self, *headings, typed=""):
        write(CONFIG, self.basics)
        for heading in headings:
            follow(heading, typed)
        run(f"systemctl restart {DAEMONS}")
