"""The SSH client connects through a local command."""

import os
import pwd

import keyassist
import sshd
import tervox
from tervox import run

LOG_IN = "--accepthostkeys --noprompt --pw secret -s"


class ProxyCommandTest(keyassist.SshdTest):
    def command(self, *arguments):
        program = f"{tervox.BUILD}/tests/end_to_end/keyassist_through_command"
        return [program, *super().command(*arguments)[1:]]

    def test_logs_in_with_a_program_that_only_the_profile_knows(self):
        home = pwd.getpwnam("root").pw_dir
        run(f"""cd {home}; mkdir 'my bin'; ln -s $(which nc) "my bin/it's nc"
                echo 'echo /welcome; PATH="$HOME/my bin:$PATH"' > .profile""")
        self.logs_in(self.start(kind=sshd.Sshd), LOG_IN, "Accepted .* for " + self.user.name,
                     PROXY_COMMAND="\"it's nc\" %h %p", HOME=home)

    def test_the_program_word_is_no_shell_command(self):
        trace = f"{tervox.FOLDER}/ran"
        self.fails(22, LOG_IN, "No such file or directory", PROXY_COMMAND=f"$(>{trace})")
        self.assertFalse(os.path.exists(trace))

    def test_a_command_that_gives_up_leaves_an_error_and_no_process(self):
        with open(f"{tervox.FOLDER}/deaf", "w") as script:
            script.write("exec sleep 1234 >&-")
        # Of a command that exits at once, either the read or the write learns first.
        for command, error in [("false", "closed|Broken pipe"), (f"sh {script.name}", "closed")]:
            with self.subTest(command):
                self.assertRegex(self.keyassist(22, LOG_IN, 255, PROXY_COMMAND=command), error)
                self.assertNotIn("sleep", run("cat /proc/[0-9]*/comm"))


if __name__ == "__main__":
    tervox.main()
