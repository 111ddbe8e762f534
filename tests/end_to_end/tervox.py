"""What the tests of this folder share: the daemon, accounts, and clients.

Each test is a program: `/usr/bin/python3 LoginTest.py BUILD_FOLDER [LoginTest.test_…]`. It runs as
root in a system of its own, with copies of /etc and of all that it writes. This system begins
without the machine's users, names and rules for log-ins, has only the loopback interface, where all
ports are free, and leaves nothing behind, not even when it is killed.
"""

import contextlib
import faulthandler
import fcntl
import glob
import logging
import os
import queue
import re
import signal
import socket
import subprocess
import sys
import tempfile
import time
import unittest

import paramiko

SOURCES = os.path.dirname(os.path.dirname(os.path.dirname(os.path.abspath(__file__))))
FOLDER = "/var/tmp"
logging.getLogger("paramiko").setLevel(logging.CRITICAL)

SERVICE_REQUEST, SERVICE_ACCEPT = 5, 6
REQUEST, FAILURE, SUCCESS, BANNER = 50, 51, 52, 53
INFO_REQUEST, INFO_RESPONSE = 60, 61


def run(command, **options):
    """Runs a shell command, which must succeed, and returns its output."""
    return subprocess.run(command, shell=True, check=True, text=True, stdout=subprocess.PIPE,
                          **options).stdout


def enter_own_system():
    """Begins the program again in a system of its own. Takes the build folder off its arguments."""
    if "TERVOX_OWN_SYSTEM" not in os.environ:
        own = ["unshare", "--mount", "--net", "--pid", "--fork", "--kill-child", "--mount-proc"]
        if subprocess.run([*own, "true"]).returncode != 0:
            sys.exit("This test can't run: it needs root, and in a container CAP_SYS_ADMIN.")
        os.execvpe(own[0], [*own, sys.executable, "-B", *sys.argv], {
            "TERVOX_OWN_SYSTEM": "1", "HOME": "/root", "LANG": "C.UTF-8",
            "PATH": "/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin"})
    os.umask(0o022)
    run(f"mount -t tmpfs -o mode=755 none {FOLDER}")
    # Other tests may be adding accounts to the real /etc: useradd takes the same lock.
    with open("/etc/.pwd.lock", "a") as lock:
        fcntl.lockf(lock, fcntl.LOCK_EX)
        run(f"rsync -a --exclude=/pam.d/tvx* /etc/ {FOLDER}/etc/")
    run(f"""set -e
        ip link set lo up
        mount --bind {FOLDER}/etc /etc
        mount -t tmpfs -o mode=755 none /run
        mount -t tmpfs -o mode=755 none /usr/local/etc
        mount -t tmpfs -o mode=755 none /var/log
        cd /etc
        find -depth -name '*tervox*' -exec rm -r {{}} +
        rm -f nologin localtime environment default/locale default/useradd shadow* gshadow*
        cp /usr/share/base-passwd/passwd.master passwd
        cp /usr/share/base-passwd/group.master group
        printf '%s\\n' 'passwd: files' 'group: files' 'hosts: files' >nsswitch.conf
        echo 127.0.0.1 localhost $(uname -n) >hosts
        # An account made here must not get a number that owns files on the machine.
        printf '%s\\n' 'UID_MIN 40000' 'GID_MIN 40000' 'USERGROUPS_ENAB yes' \
          'ENCRYPT_METHOD YESCRYPT' >login.defs
        shadowconfig on >/dev/null
        for type in auth account password session; do
          echo $type required pam_unix.so nullok nodelay >pam.d/common-$type
        done
        cp pam.d/common-session pam.d/common-session-noninteractive
        for file in {SOURCES}/packaging/*.pam; do cp $file pam.d/$(basename $file .pam); done
        # Without syslog, errors would go to the console.
        [ ! -e /dev/console ] || mount --bind /dev/null /dev/console""")
    global BUILD
    BUILD = os.path.abspath(sys.argv.pop(1))


def main():
    enter_own_system()
    # A test that hangs says where, before CTest ends it.
    faulthandler.register(signal.SIGALRM)
    signal.alarm(570)
    result = unittest.main(verbosity=0, warnings="ignore", exit=False).result
    for test, reason in result.skipped:
        print(f"{test.id()} can't run: {reason}")
    sys.exit(not result.wasSuccessful() or bool(result.skipped))


def program(name):
    """The path of one of the suite's programs."""
    return f"{BUILD}/bin/{name}"


def borrowed(package):
    """The folder with the files of a Debian package that `./dev` has unpacked, not installed."""
    folder = f"{SOURCES}/build/peers/{package}"
    assert os.path.isdir(folder), f"{package} is missing: ./dev test or ./dev bench unpacks it"
    return folder


def wait_for(condition, what, seconds=20):
    """Waits until the condition returns something true, and returns that."""
    end = time.monotonic() + seconds
    while not (answer := condition()):
        if time.monotonic() > end:
            raise AssertionError(f"{what} didn't happen")
        time.sleep(0.01)
    return answer


def memory_holds(pid, text):
    """Whether the process's heap has the text, in use or freed."""
    with open(f"/proc/{pid}/maps") as maps, open(f"/proc/{pid}/mem", "rb", 0) as memory:
        for fields in map(str.split, maps):
            start, end = (int(address, 16) for address in fields[0].split("-"))
            # Larger mappings are the sanitizers' own.
            if fields[1] == "rw-p" and fields[5:] in ([], ["[heap]"]) and end - start < 64 << 20:
                with contextlib.suppress(OSError):
                    if text in os.pread(memory.fileno(), end - start, start):
                        return True
    return False


def processor_time(pid):
    """The seconds of processor time that the process has used."""
    with open(f"/proc/{pid}/stat") as file:
        return sum(map(int, file.read().split()[13:15])) / os.sysconf("SC_CLK_TCK")


def openssh_has(algorithm):
    """Whether it has this kind of key. Newer versions have dropped some: a test leaves out what
    needs them, and this says so."""
    has = algorithm in run("ssh -Q key").split()
    if not has:
        print(f"Left out, as OpenSSH doesn't have it: {algorithm}")
    return has


def make_key(kind="ed25519", path=None):
    path = path or tempfile.mktemp(dir=FOLDER)
    run(f"ssh-keygen -q -N '' -t {kind} -f {path}")
    return path


@contextlib.contextmanager
def failing(pid, call, how, path):
    """Makes a process's system call for that path fail or wait, as `how` says. One must come."""
    with subprocess.Popen(["strace", "-p", str(pid), "-P", path, f"--trace={call}",
                           f"--inject={call}:{how}"], stderr=subprocess.PIPE, text=True) as tracer:
        assert "attached" in tracer.stderr.readline()
        try:
            yield
        finally:
            tracer.terminate()
        assert re.search("INJECTED|DELAYED", tracer.stderr.read())
    # strace drops a signal that it holds when it ends, such as that of a trigger's end.
    with contextlib.suppress(ProcessLookupError):
        os.kill(pid, signal.SIGCHLD)


def install_latin_locale():
    """The locale "latin", whose encoding is ISO 8859-1."""
    run(f"""set -e
        cp -a /usr/lib/locale {FOLDER}/locales
        localedef -i de_DE -f ISO-8859-1 {FOLDER}/locales/latin
        mount --bind {FOLDER}/locales /usr/lib/locale""")


class Account:
    """A new Unix account with a home."""

    count = 0

    def __init__(self, password="secret", options=""):
        Account.count += 1
        self.name = f"tvx{Account.count}"
        self.password = password
        self.home = f"{FOLDER}/home-{self.name}"
        run(f"useradd -m -d {self.home} -s /bin/sh {options} {self.name}")
        run("chpasswd", input=f"{self.name}:{password}")
        self.key_folder = f"{self.home}/.tervox/publickey"

    def add_key(self, text, name="key.pub"):
        """Puts the text into a file in the user's folder of public keys."""
        run(f"install -d -o {self.name} -m 700 {self.home}/.tervox {self.key_folder}")
        with open(f"{self.key_folder}/{name}", "w") as file:
            file.write(text)
        run(f"chown {self.name} {file.name}")


class Daemon:
    """tervoxd on a free port of 127.0.0.1, configured for tests and with `options`. The classes of
    the other daemons replace `name`, `prepare`, `own_options` and `find_ports`."""

    name = "tervoxd"
    sanitizer_options = ""

    def __init__(self, options=""):
        self.folder = tempfile.mkdtemp(dir=FOLDER)
        os.chmod(self.folder, 0o755)
        self.config = f"{self.folder}/config"
        self.prepare()
        self.configure(options)
        self.launch()
        self.find_ports()
        self.pid = wait_for(self.read_pid, "the pid file")

    def prepare(self):
        make_key(path=f"{self.folder}/hostkey")

    def own_options(self):
        return f"""
            ListenAddresses {{ 127.0.0.1 }}
            Port 0
            PidFilename {self.folder}/pid
            HostKeyFilenames {{ {self.folder}/hostkey }}"""

    def find_ports(self):
        self.port = int(self.wait_for_log(r"is listening on port (\d+)")[1])

    def launch(self):
        environment = os.environ | {
            "ASAN_OPTIONS": f"log_path={self.folder}/sanitizer:{self.sanitizer_options}"}
        subprocess.run([program(self.name), "-f", self.config], env=environment, check=True)

    def configure(self, options):
        with open(self.config, "w") as file:
            file.write(f"""
                {self.own_options()}
                LogFolder {self.folder}/log
                UseW3CLogging no
                LogTopicDebug yes
                LogTopicDebugLevel 0
                EnableUmaskDiscovery no
                {options}
                """)

    def reload(self, options):
        """Reloads the configuration, and returns what the daemon logs meanwhile."""
        self.configure(options)
        seen = len(self.log())
        os.kill(self.pid, signal.SIGHUP)
        # The last message of each reload.
        wait_for(lambda: "Deny users file is not enabled" in self.log()[seen:], "the reload")
        return self.log()[seen:]

    def read_pid(self):
        with contextlib.suppress(OSError, ValueError), open(f"{self.folder}/pid") as file:
            return int(file.read())

    def log(self):
        text = ""
        for path in sorted(filter(os.path.isfile, glob.glob(f"{self.folder}/log/*"))):
            with open(path, errors="replace") as file:
                text += file.read()
        return text

    def wait_for_log(self, pattern):
        return wait_for(lambda: re.search(pattern, self.log()), f"«{pattern}» in the log")

    def sessions(self):
        """The processes of connections."""
        with open(f"/proc/{self.pid}/task/{self.pid}/children") as file:
            return [int(pid) for pid in file.read().split()]

    def stop(self):
        """Ends the daemon once all sessions have ended, and makes sure that none has crashed."""
        wait_for(lambda: not self.sessions(), "the end of all sessions")
        os.kill(self.pid, signal.SIGTERM)
        status = os.waitpid(self.pid, 0)[1]
        failed = [match[0] for match in re.finditer(r"Child (\d+) died with status code (?!0+\b).*",
                                                    self.log())]
        reports = run(f"cat {self.folder}/sanitizer* 2>/dev/null || true")
        assert status == 0 and not failed and not reports, f"{status} {failed}\n{reports}"


class DaemonTest(unittest.TestCase):
    """If a test fails, it shows what its daemons have logged."""

    def run(self, result=None):
        self.daemons = []
        failures = len(result.errors + result.failures)
        super().run(result)
        if len(result.errors + result.failures) > failures:
            for daemon in self.daemons:
                print(f"---- {self.id()}\n{daemon.log()}")

    def start(self, options="", kind=Daemon):
        daemon = kind(options)
        self.daemons.append(daemon)
        self.addCleanup(daemon.stop)
        return daemon

    def log_in(self, options="", account="", key_options=""):
        """Starts a daemon for a new user with a key. `self.ssh` is the command to log in."""
        self.user = Account(options=account)
        key = make_key()
        self.user.add_key(key_options + run(f"cat {key}.pub"), "authorized_keys")
        self.daemon = self.start(options)
        self.ssh = ["ssh", "-F", "/dev/null", "-q", "-o", "GSSAPIAuthentication=no",
                    "-o", "StrictHostKeyChecking=no", "-o", "UserKnownHostsFile=/dev/null",
                    "-i", key, "-l", self.user.name, "-p", str(self.daemon.port)]


def ssh(daemon, user, *options, answers=(), command="true"):
    """The output of OpenSSH's client. `answers` are pairs: a part of a question, and its answer."""
    with tempfile.NamedTemporaryFile("w", dir=FOLDER, delete=False) as askpass:
        cases = "".join(f"*'{question}'*) echo '{answer}';;\n" for question, answer in answers)
        askpass.write(f"#!/bin/sh\ncase \"$1\" in\n{cases}*) exit 1;;\nesac\n")
    os.chmod(askpass.name, 0o755)
    client = subprocess.run(
        ["ssh", "-F", "/dev/null", "-v", "-o", "GSSAPIAuthentication=no",
         "-o", "StrictHostKeyChecking=no", "-o", "UserKnownHostsFile=/dev/null",
         "-o", "IdentityFile=/nonexistent", "-o", "IdentitiesOnly=yes",
         "-o", "NumberOfPasswordPrompts=1", *options,
         "-p", str(daemon.port), f"{user}@127.0.0.1", command],
        env=os.environ | {"SSH_ASKPASS": askpass.name, "SSH_ASKPASS_REQUIRE": "force"},
        text=True, capture_output=True, timeout=60)
    return client.stdout + client.stderr


def log_in(daemon, user, *options, **arguments):
    """The method that let the user in, the last one of several, or None."""
    output = ssh(daemon, user, *options, **arguments)
    match = re.search(r'Authenticated to 127.0.0.1 .* using "(.*)"', output)
    return match and match[1]


@contextlib.contextmanager
def connect(daemon, source="127.0.0.1"):
    """Connects with paramiko, and yields a LogIn."""
    connection = socket.create_connection(("127.0.0.1", daemon.port), 20, (source, 0))
    connection.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
    client = paramiko.Transport(connection)
    client.banner_timeout = 60
    try:
        client.start_client(timeout=60)
        yield LogIn(client)
    finally:
        client.close()


class LogIn:
    """A log-in, message by message: paramiko's own asks for the service again with each method, and
    sends only what makes sense."""

    def __init__(self, client):
        self.client = client
        self.replies = queue.Queue()
        numbers = (SERVICE_ACCEPT, FAILURE, SUCCESS, BANNER, INFO_REQUEST)
        # What paramiko looks up. Older versions pass the handler before the message.
        self._handler_table = {
            number: lambda *passed, number=number: self.replies.put((number, passed[-1]))
            for number in numbers
        }
        client.auth_handler = self
        self.send(SERVICE_REQUEST, "ssh-userauth")
        self.receive()

    def abort(self):
        """paramiko calls this when the connection is gone."""
        self.replies.put((None, None))

    def is_authenticated(self):
        return False

    @staticmethod
    def pack(number, *fields):
        message = paramiko.Message()
        message.add_byte(bytes([number]))
        for field in fields:
            add = {bool: message.add_boolean, int: message.add_int}.get(type(field),
                                                                        message.add_string)
            add(field)
        return message

    def send(self, number, *fields):
        self.client._send_message(self.pack(number, *fields))

    def receive(self):
        """A message's number, which is None at the end, and its contents."""
        return self.replies.get(timeout=60)

    def request(self, user, method, *fields):
        self.send(REQUEST, user, "ssh-connection", method, *fields)

    def get_answer(self):
        """«success», «failure: » or «partial: » with the methods that are left, or «closed»."""
        number, message = self.receive()
        while number == BANNER:
            self.banner = message.get_text()
            number, message = self.receive()
        if number != FAILURE:
            return {SUCCESS: "success", None: "closed"}[number]
        methods = message.get_text()
        return ("partial: " if message.get_boolean() else "failure: ") + methods

    def try_password(self, user, password):
        self.request(user, "password", False, password)
        return self.get_answer()

    def try_key(self, user, path):
        """With an Ed25519 key."""
        key = paramiko.Ed25519Key.from_private_key_file(path)
        fields = (user, "ssh-connection", "publickey", True, key.get_name(), key.asbytes())
        signed = paramiko.Message()
        signed.add_string(self.client.session_id)
        signed.add_bytes(self.pack(REQUEST, *fields).asbytes())
        self.send(REQUEST, *fields, key.sign_ssh_data(signed.asbytes()).asbytes())
        return self.get_answer()
