"""keyassist manages a user's keys on tervoxd, directly and through proxies."""

import os
import re
import subprocess

import keyassist
import sshd
import tervox
from tervox import FOLDER, make_key, run

LOG_IN = "--accepthostkeys --noprompt --pw secret"


def fingerprint(key):
    return run(f"ssh-keygen -l -E md5 -f {key}.pub").split()[1].removeprefix("MD5:")


class KeysTest(keyassist.KeyassistTest):
    def setUp(self):
        super().setUp()
        self.daemon = self.start()

    def lets_in(self, key):
        return tervox.log_in(self.daemon, self.user.name, "-i", key) == "publickey"

    def listed(self, options, **arguments):
        output = self.keyassist(self.daemon.port, f"{options} -s", **arguments)
        return sorted(re.findall(r"Fingerprint: (.*)\nAlgorithm: +(.*)\nComment: +(.*)", output))

    def manage_keys(self, options, **arguments):
        options = f"{LOG_IN} {options}"
        one, two = make_key(), make_key("ecdsa")
        run(f"""ssh-keygen -q -c -C 'first one' -f {one}
            ssh-keygen -q -c -C 'zwölf, "home"' -f {two}""")
        self.assertEqual(self.listed(f"{options} -a {one}.pub -a {two}.pub", **arguments),
                         sorted([(fingerprint(one), "ssh-ed25519", "first one"),
                                 (fingerprint(two), "ecdsa-sha2-nistp256", 'zwölf, "home"')]))
        self.assertTrue(self.lets_in(one) and self.lets_in(two))
        self.assertEqual(self.listed(f"{options} -d {one}.pub -f {fingerprint(two)}", **arguments),
                         [])
        self.assertFalse(self.lets_in(one) or self.lets_in(two))

    def start_proxy(self, command, port):
        proxy = subprocess.Popen(command, stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
        self.addCleanup(proxy.wait)
        self.addCleanup(proxy.kill)  # ssh misses a SIGTERM that comes just before it waits
        tervox.wait_for(lambda: sshd.is_listening(port), "the start of the proxy")

    def start_socks_proxy(self):
        jump, key, port = self.start(kind=sshd.Sshd), make_key(), sshd.free_port()
        jump.authorize(run(f"cat {key}.pub"))
        self.start_proxy(["ssh", "-F", "/dev/null", "-N", "-o", "StrictHostKeyChecking=no",
                          "-o", "UserKnownHostsFile=/dev/null", "-i", key, "-D", str(port),
                          "-p", str(jump.port), f"{self.user.name}@127.0.0.1"], port)
        return port

    def start_http_proxy(self):
        port = sshd.free_port()
        with open(f"{FOLDER}/tinyproxy.conf", "w") as file:
            file.write(f"Listen 127.0.0.1\nPort {port}\nConnectPort {self.daemon.port}\n"
                       "Timeout 60\n")
        self.start_proxy(["tinyproxy", "-d", "-c", file.name], port)
        return port

    def test_directly(self):
        self.manage_keys("-z 6")

    def test_options_behind_the_host_count_too(self):
        key = make_key()
        run(" ".join(self.command(self.daemon.port, LOG_IN)) + f" -a {key}.pub")
        self.assertTrue(self.lets_in(key))
        self.fails(self.daemon.port, f"{LOG_IN} {self.user.name}", "Usage: keyassist")

    def test_through_socks(self):
        port = self.start_socks_proxy()
        for option, host in [("--socks4", "localhost"), ("--socks5", "localhost"),
                             ("--socks5", "127.0.0.1")]:
            with self.subTest(option=option, host=host):
                self.manage_keys(f"{option} 127.0.0.1:{port}", host=host)
        self.fails(sshd.free_port(), f"--socks5 127.0.0.1:{port}", "Firewall failed to connect")

    def test_through_http(self):
        port = self.start_http_proxy()
        self.manage_keys(f"--http-proxy somebody@localhost:{port}")
        self.fails(22, f"--http-proxy 127.0.0.1:{port}", "Unexpected firewall result")

    def test_a_key_of_the_suite_is_an_identity(self):
        key = f"{FOLDER}/own"
        run(f"{tervox.program('keyloom')} -t rsa -b 2048 -N sésame -f {key}")
        self.assertIn("BEGIN MARVOSS SSH2 PRIVATE KEY", run(f"cat {key}"))
        self.keyassist(self.daemon.port, f"{LOG_IN} -a {key}.pub")
        options = f"--auth publickey -i {key}"
        self.assertEqual(len(self.listed(f"{options} --passphrase sésame --noprompt",
                                         LC_ALL="C")), 1)
        self.assertEqual(len(self.listed(f"{options}.pub", answers="a\nb\nsésame\n")), 1)
        self.fails(self.daemon.port, options, "Unable to authenticate",
                   answers="a\nb\nc\nsésame\n")
        self.fails(self.daemon.port, f"{options} --passphrase wrong", "passphrase is incorrect")
        self.fails(self.daemon.port, f"{options} --noprompt", "a prompt was needed")

    def test_an_agent_with_keys_of_a_kind_that_the_server_refuses(self):
        server, key = self.start("PublicKeyAlgorithms ssh-ed25519"), make_key()
        add = self.start_agent()
        self.user.add_key(run(f"cat {key}.pub"))
        run(f"{add} {make_key('ecdsa')} {make_key('ecdsa')}; {add} {key}")
        self.assertNotIn("error", self.keyassist(
            server.port, "--accepthostkeys --auth publickey -s", SSH_AUTH_SOCK=keyassist.AGENT))

    def test_a_list_in_a_file_holds_nothing_else(self):
        service = "/etc/pam.d/tervoxd"
        self.addCleanup(run, f"cat > {service}", input=run(f"cat {service}"))
        run(f"sed -i '1i auth optional pam_echo.so Welcome' {service}")
        server = self.start("AuthenticationsAllowed {keyboard-interactive}")
        with open(f"{FOLDER}/list", "w") as file:
            subprocess.run(self.command(server.port, f"{LOG_IN} -s"), stdout=file,
                           stderr=subprocess.DEVNULL, start_new_session=True, timeout=60,
                           check=True)
        self.assertEqual(run(f"cat {file.name}"), "There are no keys of yours on the server.\n")

    def test_a_failed_operation_leaves_the_others_and_sets_the_status(self):
        stranger, limited = make_key(), f"{FOLDER}/limited"
        run(f"echo 'command=\"date\" '$(cat {make_key()}.pub) > {limited}")
        for count, (options, message) in enumerate([
                (f"-a {limited}", "may not be used for everything"),
                ("-a /nonexistent", "The public key '/nonexistent' could not be loaded"),
                (f"-d {stranger}.pub", "was not found on the server"),
                (f"-f {fingerprint(stranger)}", "was not found on the server")], 1):
            with self.subTest(options):
                output = self.fails(self.daemon.port, f"{LOG_IN} {options} -a {make_key()}.pub -s",
                                    message)
                self.assertEqual(output.count("Fingerprint:"), count)

    def test_files_of_several_keys_and_copies_of_a_key(self):
        folder, both = self.user.key_folder, f"{FOLDER}/both"
        keys = make_key(), make_key("ecdsa")
        run(f"cat {keys[0]}.pub {keys[1]}.pub > {both}")
        for _ in "once", "again":
            self.assertEqual(len(self.listed(f"{LOG_IN} -a {both}")), 2)
        self.assertTrue(all(map(self.lets_in, keys)))
        run(f"cd {folder}; for key in *; do cp -p $key copy-$key; done")
        self.assertIn("There are no keys of yours on the server.\n",
                      self.keyassist(self.daemon.port, f"{LOG_IN} -d {both} -s"))
        self.assertEqual(os.listdir(folder), [])

        # The server removes no key from authorized_keys, which users edit themselves.
        self.keyassist(self.daemon.port, f"{LOG_IN} -a {both}")
        run(f"cat {keys[0]}.pub > {folder}/authorized_keys")
        output = self.fails(self.daemon.port, f"{LOG_IN} -d {both} -s", "Cannot delete public-keys")
        self.assertEqual(output.count("Fingerprint:"), 1)

    def test_a_weak_key_is_asked_about(self):
        key = f"{FOLDER}/weak"
        run(f"openssl genrsa -3 -traditional -out {key} 2048 && ssh-keygen -y -f {key} > {key}.pub")
        options = f"--accepthostkeys --pw secret -a {key}.pub"
        self.assertNotIn("Fingerprint:", self.fails(self.daemon.port, f"{options} -s",
                                                    "exponent of three", answers="n\n"))
        self.assertEqual(len(self.listed(options, answers="y\n")), 1)
        for answer in "n", "y":
            self.assertNotIn("key supplied", self.daemon.log())
            self.fails(self.daemon.port, f"--auth publickey -i {key}", "exponent of three",
                       answers=answer)
        self.daemon.wait_for_log("key supplied .* exponent of three")

    def test_the_commands_of_the_manual(self):
        with open(f"{tervox.SOURCES}/docs/keys.md") as file:
            script = "".join(re.findall(r"(?s)```sh\n(.*?)```", file.read()))
        for example, real in {
                "keyassist": f"keyassist -p {self.daemon.port}", "-l ann": f"-l {self.user.name}",
                ":1080": f":{self.start_socks_proxy()}", ":3128": f":{self.start_http_proxy()}",
                r"(\w\w:){15}\w\w": "$(keyloom -l -f for-openssh | awk '/MD5/ {print $3}')",
        }.items():
            script = re.sub(rf"{example}(?= )", real, script)
        run("echo 127.0.0.1 files.example.com gate.example.com >> /etc/hosts")
        path = f"{tervox.program('')}:{os.environ['PATH']}"
        shell = subprocess.Popen(["sh", "-exc", script], cwd=self.home, start_new_session=True,
                                 env=os.environ | {"HOME": self.home, "PATH": path}, bufsize=0,
                                 stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                                 stderr=subprocess.STDOUT)
        output = ""
        while more := shell.stdout.read(4096):
            output += more.decode()
            for prompt, answer in {r"(?i)passphrase( \(.*\))?: ": b"sesame\n",
                                   "(?i)password: ": b"secret\n", r"\(y/n\)": b"y\n"}.items():
                if re.search(prompt + r"\Z", output):
                    shell.stdin.write(answer)
        self.assertEqual(shell.wait(), 0, output)
        self.assertEqual(output.count("Fingerprint:"), 2, output)  # and none at the end
        self.assertIn("Comment:     ann at work", output)


if __name__ == "__main__":
    tervox.main()
