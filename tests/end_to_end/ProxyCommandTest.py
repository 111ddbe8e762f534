"""The SSH client connects through a local command."""

import os
import pwd
import subprocess
import tempfile

import keyassist
import sshd
import tervox
from tervox import run

LOG_IN = "--accepthostkeys --noprompt --pw secret -s"


def is_sleeping():
    return "sleep 1234" in run(r"cat /proc/[0-9]*/cmdline 2>/dev/null | tr '\0' ' '")


class ProxyCommandTest(keyassist.SshdTest):
    def setUp(self):
        super().setUp()
        os.environ["HOME"] = pwd.getpwnam("root").pw_dir  # this test's own, for the login shell

    def command(self, *arguments):
        program = f"{tervox.BUILD}/tests/end_to_end/keyassist_through_command"
        return [program, *super().command(*arguments)[1:]]

    def test_logs_in_with_a_program_that_only_the_profile_knows(self):
        run("""cd; mkdir 'my bin'; ln -s $(which nc) "my bin/it's nc"
                echo 'echo /welcome; sleep 1000 2>&- & PATH="$HOME/my bin:$PATH"' > .profile""")
        self.logs_in(self.start(kind=sshd.Sshd), LOG_IN, "Accepted .* for " + self.user.name,
                     PROXY_COMMAND="\"it's nc\" %h %p")

    def test_the_program_word_is_no_shell_command(self):
        trace = f"{tervox.FOLDER}/ran"
        self.fails(22, LOG_IN, f"Failed to start command $(>{trace})", PROXY_COMMAND=f"$(>{trace})")
        self.assertFalse(os.path.exists(trace))

    def script(self, text):
        with tempfile.NamedTemporaryFile("w", dir=tervox.FOLDER, delete=False) as file:
            file.write(text)
        return f"sh {file.name} %h"

    def test_a_command_that_fails_leaves_a_clear_error_and_no_process(self):
        hangs = "127.0.0.1' does not end, and is stopped: "
        for command, error in [
                ("nothing %h", "command nothing (nothing 127.0.0.1): No such file or directory"),
                ("nc %x", "'nc %x' is blank, or has an unexpected character after %."),
                (self.script("exit 3"), "127.0.0.1' ended with exit status 3: "),
                (self.script("kill -9 $$"), "127.0.0.1' was ended by signal 9: "),
                (self.script("exec sleep 1234 >&-"), hangs + "Connection closed"),
                (self.script("while echo noise >&2; do :; done"),
                 hangs + "The server has not answered")]:
            with self.subTest(error):
                self.fails(22, LOG_IN, error, PROXY_COMMAND=command)
                self.assertFalse(is_sleeping())

    def test_the_command_ends_with_a_client_that_is_killed(self):
        with subprocess.Popen(self.command(22, LOG_IN),
                              env=os.environ | {"PROXY_COMMAND": "sleep 1234"}) as client:
            tervox.wait_for(is_sleeping, "the command")
            client.kill()
        tervox.wait_for(lambda: not is_sleeping(), "the command's end")


if __name__ == "__main__":
    tervox.main()
