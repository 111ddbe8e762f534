"""keyloom against ssh-keygen, puttygen and tervoxd, and on a terminal."""

import base64
import os
import pty
import resource
import select
import signal
import stat
import subprocess
import tempfile
import termios

import tervox
from tervox import run

KINDS = {"rsa -b 1536": "ssh-rsa", "dsa": "ssh-dss", "ecdsa": "ecdsa-sha2-nistp256",
         "ecdsa -b 384": "ecdsa-sha2-nistp384", "ecdsa -b 521": "ecdsa-sha2-nistp521",
         "ed25519": "ssh-ed25519"}


def keyloom(arguments, input="", **options):
    """Runs keyloom without a terminal."""
    return subprocess.run([tervox.program("keyloom"), *split(arguments)], input=input, text=True,
                          capture_output=True, start_new_session=True, timeout=120, **options)


def split(arguments):
    return ["" if word == "''" else word for word in arguments.split()]


def read(path):
    with open(path) as file:
        return file.read()


def binary(path):
    return base64.b64decode("".join(read(path).splitlines()[1:-1]))


def mode(path):
    return stat.S_IMODE(os.stat(path).st_mode)


def public_key(path):
    """Type and blob of a public key file of either format."""
    standard = read(path).startswith("---- BEGIN SSH2 PUBLIC KEY ----")
    return (run(f"ssh-keygen -i -f {path}") if standard else read(path)).split()[:2]


class Terminal:
    """keyloom with a terminal of its own, but with its standard input elsewhere."""

    def __init__(self, arguments):
        self.master, self.slave = pty.openpty()
        self.shown = ""
        self.answered = 0
        self.process = subprocess.Popen(
            [tervox.program("keyloom"), *split(arguments)], stdin=subprocess.DEVNULL,
            stdout=self.slave, stderr=self.slave, start_new_session=True,
            preexec_fn=lambda: os.close(os.open(os.ttyname(self.slave), os.O_RDWR)))

    def expect(self, text):
        def has_come():
            while select.select([self.master], [], [], 0)[0]:
                self.shown += os.read(self.master, 4096).decode()
            return text in self.shown[self.answered:]
        tervox.wait_for(has_come, f"«{text}»", 60)

    def answer(self, prompt, keys):
        self.expect(prompt)
        self.answered = len(self.shown)
        os.write(self.master, keys.encode())

    def echoes(self):
        return bool(termios.tcgetattr(self.slave)[3] & termios.ECHO)


class KeyloomTest(tervox.DaemonTest):
    def setUp(self):
        os.chdir(tempfile.mkdtemp(dir=tervox.FOLDER))

    def succeeds(self, arguments, **options):
        result = keyloom(arguments, **options)
        self.assertEqual(result.returncode, 0, f"{arguments}: {result.stderr}")
        return result.stdout

    def fails(self, arguments, text, status=255, **options):
        result = keyloom(arguments, **options)
        self.assertEqual(result.returncode, status, arguments)
        self.assertIn(text, result.stderr)

    def assert_fingerprints(self, output, key):
        """The output ends with the fingerprints that ssh-keygen shows for the key."""
        def theirs(digest):
            words = run(f"ssh-keygen -l -E {digest} -f -", input=" ".join(key)).split()
            return words[0], words[1].split(":", 1)[1]

        def in_hex(text):
            return base64.b64decode(text + "==").hex(":")

        (bits, md5), (_, sha1), (_, sha256) = map(theirs, ("md5", "sha1", "sha256"))
        self.assertEqual(output.splitlines()[-4:],
                         [f"{bits} MD5  {md5}", f"{bits} SHA1 {in_hex(sha1)}",
                          f"{bits} SHA2 (hex) {in_hex(sha256)}", f"{bits} SHA2 (base64) {sha256}"])

    def test_fingerprints_of_all_keys_of_a_file(self):
        run("for i in 1 2 3; do ssh-keygen -q -N '' -t ed25519 -f $i -C number$i; done")
        run("cat ?.pub > all")
        listed = self.succeeds("-l -f all").split("\n\n")
        self.assertEqual(len(listed), 3)
        for i, lines in enumerate(listed, 1):
            self.assert_fingerprints(lines, public_key(f"{i}.pub"))
        self.assertIn("number3", listed[2])

    def test_every_kind_in_every_format(self):
        formats = {"": "---- BEGIN MARVOSS SSH2 PRIVATE KEY", "-o": "-----BEGIN OPENSSH PRIVATE",
                   "-O": "Proc-Type: 4,ENCRYPTED"}
        for number, (kind, algorithm) in enumerate(KINDS.items()):
            if not tervox.openssh_has(algorithm):
                continue
            for option, mark in formats.items():
                with self.subTest(kind=kind, option=option):
                    path = f"key{number}{option}"
                    command = f"-t {kind} {option} -f {path} -N sésame -c mine"
                    if (kind, option) == ("ed25519", "-O"):
                        self.fails(command, "Could not save the private key file")
                        self.assertFalse(os.path.exists(path) or os.path.exists(path + ".pub"))
                        continue
                    output = self.succeeds(command)
                    key = public_key(path + ".pub")
                    self.assertEqual(key[0], algorithm)
                    self.assertIn(mark, read(path))
                    self.assertIn("mine", read(path + ".pub"))
                    self.assertEqual(mode(path), 0o600)
                    self.assert_fingerprints(output, key)
                    if not option:
                        self.succeeds(f"-f {path} -P sésame -x {path}-x")
                        path += "-x"
                        self.assertIn(b"aes256-ctr", binary(path))  # some programs can't read CBC
                        self.assertEqual(read(path + ".pub").split(), [*key, "mine"])
                    self.assertEqual(run(f"ssh-keygen -y -P sésame -f {path}").split()[:2], key)
                    self.fails(f"--test -f {path} -P wrong", "The passphrase is incorrect.")

    def test_files_of_other_tools(self):
        run("echo secret > phrase")
        makers = [f"ssh-keygen -q -N secret -a 2 -f key -t {kind}" for kind in
                  ("ed25519", "rsa -b 1024", "rsa -b 1024 -m PEM", "ecdsa -m PEM",
                   *["dsa -m PEM"] * tervox.openssh_has("ssh-dss"))]
        makers += [f"puttygen -q --new-passphrase phrase -o key -t {kind} && "
                   "puttygen key -L -o key.pub" for kind in
                   ("ed25519", "rsa -b 2048 --ppk-param version=2", "ecdsa")]
        for maker in makers:
            with self.subTest(maker):
                run(f"rm -f key key.pub; {maker}")
                key = public_key("key.pub")
                self.assertEqual(self.succeeds("--test -f key -P secret"), "OK.\n")
                self.assert_fingerprints(self.succeeds("-l -f key"), key)
                self.succeeds("-y exported -f key -c theirs")
                self.assertEqual(public_key("exported"), key)
                self.assertIn('Comment: "theirs"', read("exported"))
                if maker.startswith("puttygen"):
                    self.fails("-p -f key -P secret -N new", "on this key type is not supported")
                    self.succeeds("-x key -f key -P secret")
                self.succeeds("-p -f key -P secret -N new")
                self.assertEqual(run("ssh-keygen -y -P new -f key").split()[:2], key)

    def test_own_format_serves_as_host_key(self):
        self.succeeds("-t ecdsa -f hostkey -N ''")

        class WithOwnKey(tervox.Daemon):
            def prepare(self):
                run(f"cp -p hostkey {self.folder}")

        scanned = run(f"ssh-keyscan -t ecdsa -p {self.start(kind=WithOwnKey).port} 127.0.0.1 2>&1")
        self.assertIn(" ".join(public_key("hostkey.pub")), scanned)

    def test_default_files(self):
        home = os.getcwd()
        run(f"sed -i '/^root:/s#:/root:#:{home}:#' /etc/passwd")
        self.fails("-y key", f"There is no key '{home}/.tervox/publickey/id_rsa_3072'")
        self.succeeds("-N ''", umask=0)
        self.succeeds("-l -o -t ED25519 -N ''")
        folder = f"{home}/.tervox/publickey"
        self.assertEqual(sorted(os.listdir(folder)),
                         ["id_ed25519_256", "id_ed25519_256.pub", "id_rsa_3072", "id_rsa_3072.pub"])
        self.assertEqual([mode(folder), mode(f"{folder}/id_rsa_3072")], [0o700, 0o600])
        self.assertIn("3072 MD5", self.succeeds("-l"))

    def test_refusals(self):
        run("touch file")
        for arguments, text in [
                ("--help", "Quellcore version "), ("-l key", "named with -f"),
                ("-b 2100", "multiple of 256"), ("-t RSA -b 16640", "multiple of 256"),
                ("-b 2048x", "multiple of 256"), ("-t ecdsa -b 512", "256, 384, or 521"),
                ("-t ecdsa -b abc", "256, 384, or 521"), ("-t idea", "idea is not a supported"),
                ("-p -t rsa", "-t is not valid"), ("-y -P a -N b", "-P is not valid"),
                ("-f file/key", "Failed to create public key directory: file"),
                ("-l -f missing", "No such file"), ("--test -f file", "Could not load the public"),
                ("-t dsa -b 2048 -f new", "restricted to 1024 bits.\nThe operation was canceled")]:
            with self.subTest(arguments):
                self.fails(arguments, text)
        for arguments in "-b", "-f ''":
            self.fails(arguments, "Usage:", status=1)
        self.assertEqual(os.listdir(), ["file"])

    def test_undecodable_passphrase_still_protects(self):
        self.succeeds("-t ed25519 -f key -N \udcff")
        self.fails("--test -f key -P ''", "The passphrase is incorrect.")
        self.succeeds("--test -f key -P \udcff")

    def test_a_passphrase_is_the_same_in_the_locale_c(self):
        plain = os.environ | {"LC_ALL": "C"}
        self.succeeds("-t ed25519 -o -f key -N sésame -c zwölf", env=plain)
        self.assertIn("zwölf", run("ssh-keygen -y -P sésame -f key"))
        self.succeeds("--test -f key", input="sésame\n", env=plain)

    def test_export_and_conversion_ask_before_they_destroy_a_private_key(self):
        self.succeeds("-t ed25519 -f key -N ''")
        run("ssh-keygen -q -t ecdsa -m PEM -N secret -f other; rm other.pub")
        run("openssl genpkey -algorithm ed25519 -out unreadable")  # for keyloom
        before = read("key"), read("other"), read("unreadable")
        for options in "-y key", "-y other", "-x other", "-y unreadable", "-x unreadable":
            self.fails(f"-f key {options}", "canceled")
            self.succeeds(f"-f key {options}", input="n\n")
        self.assertEqual((read("key"), read("other"), read("unreadable")), before)
        self.succeeds("-f key -x other", input="y\n")
        self.succeeds("-f key -x other")  # the same key again
        self.succeeds("-f other -y")
        self.assertEqual(self.succeeds("-f key -y /dev/stdout"), read("other.pub"))

    def test_a_replaced_format_is_told(self):
        for options in "-y", "-p -P '' -N '' -c new":
            run("rm -f key key.pub; ssh-keygen -q -t ed25519 -N '' -f key")
            self.assertIn("'key.pub' had OpenSSH's format", keyloom(f"-f key {options}").stderr)
            self.assertEqual(keyloom(f"-f key {options}").stderr, "")

    def test_a_key_that_cannot_leave_its_token(self):
        folder = os.getcwd()
        run(f"{tervox.SOURCES}/tests/support/make_tokens.sh {folder} 2>&1")
        tokens = os.environ | {"SOFTHSM2_CONF": f"{folder}/softhsm2.conf"}
        store = "pkcs11key::prov=/usr/lib/softhsm/libsofthsm2.so"
        before = read("rsa.key"), read("rsa.pub"), sorted(os.listdir())
        for copy in "rsa.key", "new":
            self.fails(f"-f {store} -P 1234 -x {copy}", "cannot leave the device", input="y\n",
                       env=tokens)
        self.fails(f"-f {store} -P 9999 --test", "CKR_PIN_INCORRECT", env=tokens)
        self.assertEqual((read("rsa.key"), read("rsa.pub"), sorted(os.listdir())), before)
        self.succeeds(f"-f {store} -y exported", env=tokens)
        self.assertEqual(public_key("exported"), before[1].split()[:2])

    def test_full_disk(self):
        run("mkdir full; mount -t tmpfs -o size=4k none full")
        self.fails("-t ed25519 -f full/key -N ''", "No space left")  # for the public key
        self.fails("-p -f full/key -N new", "No space left")
        self.assertEqual(os.listdir("full"), ["key"])
        self.succeeds("--test -f full/key -P ''")
        self.fails("-l -f full/key", "No space left",
                   preexec_fn=lambda: os.dup2(os.open("/dev/full", os.O_WRONLY), 1))

    def test_existing_key_is_replaced_only_on_yes(self):
        command = "-t ed25519 -f key -N ''"
        self.succeeds(command)
        old = read("key")
        self.fails(command, "canceled")
        self.assertIn("Do you want to replace it?", self.succeeds(command, input="\n"))
        self.assertEqual(read("key"), old)
        self.succeeds(command, input="Yes\n")
        self.assertNotEqual(read("key"), old)

    def test_change_of_passphrase_is_all_or_nothing(self):
        self.succeeds("-t ed25519 -f key -N old -c mine")
        run("chown nobody key; ln -s key link")
        old = read("key")
        killed = keyloom("-p -f link -P old -N new", preexec_fn=lambda: resource.setrlimit(
            resource.RLIMIT_FSIZE, (100, 100)))
        self.assertEqual(killed.returncode, -signal.SIGXFSZ)  # in the middle of writing
        self.assertEqual(read("key"), old)
        self.succeeds("-p -f link -P old -N new")
        self.succeeds("--test -f key -P new")
        self.assertEqual(run("stat -c '%U %a %F' key; readlink link"),
                         "nobody 600 regular file\nkey\n")
        self.assertIn("mine", read("key"))

    def test_typed_passphrases_stay_hidden(self):
        self.succeeds("-t ed25519 -f key -N former")
        terminal = Terminal("-p -f key")
        for prompt, typed in [("Enter passphrase: ", "guess"), ("Enter passphrase: ", "former"),
                              ("Enter new passphrase: ", "latter"), ("Confirm new", "ladder"),
                              ("Enter new passphrase: ", "latter"), ("Confirm new", "latter")]:
            terminal.answer(prompt, typed + "\n")
        self.assertEqual(terminal.process.wait(60), 0)
        terminal.expect("\n")
        self.assertRegex(terminal.shown, "(?s)is incorrect.*don't match")
        self.assertNotRegex(terminal.shown, "guess|former|latter|ladder")
        self.assertTrue(terminal.echoes())
        self.succeeds("--test -f key -P latter")

    def test_interrupt_at_a_prompt(self):
        self.succeeds("-t ed25519 -f key -N former")
        for key in "\x03\x1c":
            terminal = Terminal("-p -f key -P former")
            terminal.expect("Enter new passphrase: ")
            self.assertFalse(terminal.echoes())
            self.assertNotIn("former", read(f"/proc/{terminal.process.pid}/cmdline"))
            terminal.answer("Enter new passphrase: ", key)
            self.assertEqual(terminal.process.wait(60), 255)
            self.assertTrue(terminal.echoes())


if __name__ == "__main__":
    tervox.main()
