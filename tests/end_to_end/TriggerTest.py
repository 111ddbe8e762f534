"""Triggers run their commands, and a session's process waits for them."""

import os
import shlex
import subprocess

import tervox
from tervox import Account, run, wait_for


class TriggerTest(tervox.DaemonTest):
    def make_command(self, name, script):
        path = f"{tervox.FOLDER}/{name}"
        with open(path, "w") as file:
            file.write(f"#!/bin/sh\n{script}\n")
        os.chmod(path, 0o755)
        return path

    def test_session_triggers(self):
        notes, gate = f"{tervox.FOLDER}/notes", f"{tervox.FOLDER}/gate"
        note = self.make_command("note", f'echo "$*" >> {notes}')
        last = self.make_command("last", f'while [ ! -e {gate} ]; do sleep 0.01; done; {note} "$@"')
        user = Account()
        daemon = self.start(f"""
            LoginCommand {note} in "$User" $SourceIP $SourcePort
            LogoutCommand {last} out "$User" $Protocol $NumFilesUploaded
            FailedAuthCommand {note} failed "$User"
            MaximumAuthenticationRetries 1""")
        with tervox.connect(daemon) as client:
            self.assertEqual(client.try_password(user.name, user.password), "success")
            port = client.client.sock.getsockname()[1]
        wait_for(lambda: " out " in daemon.log(), "the logout")
        self.assertEqual(len(daemon.sessions()), 1)
        open(gate, "w").close()
        wait_for(lambda: not daemon.sessions(), "the end of the session")

        for name in user.name, "--file=/etc/shadow":
            with tervox.connect(daemon) as client:
                self.assertEqual(client.try_password(name, "wrong"), "closed")
            wait_for(lambda: not daemon.sessions(), "the end of the session")
        self.assertEqual(run(f"cat {notes}").splitlines(), [
            f"in {user.name} 127.0.0.1 {port}",
            f"out {user.name} ssh 0",
            f"failed {user.name}",
            "failed _-file=/etc/shadow",  # no option of the command
        ])

    def test_commands_beyond_the_limit_wait(self):
        """They still run after their client has left, which no longer counts as connected."""
        notes, gate = f"{tervox.FOLDER}/turns", f"{tervox.FOLDER}/turns-gate"
        hold = self.make_command(
            "hold", f'echo "$1" >> {notes}; while [ ! -e {gate} ]; do sleep 0.01; done')
        self.log_in(f"""
            UploadCommand {hold} "$Filename"
            ConcurrentTriggerActionLimitEnabled yes
            ConcurrentTriggerActionLimit 2
            MaximumTotalConnections 1""")

        def upload(names):
            files = "".join(f"C0644 0 {name}\n\0" for name in names)
            run(shlex.join([*self.ssh, "127.0.0.1", "scp -t ."]), input=files)

        def wait_for_commands(names):
            wait_for(lambda: sorted(run(f"cat {notes}").split()) == list(names), names)

        upload("abcd")
        wait_for_commands("ab")
        wait_for(lambda: subprocess.call([*self.ssh, "127.0.0.1", "true"]) == 0,
                 "the place of a client that has left")
        upload("e")
        wait_for_commands("abe")
        open(gate, "w").close()
        wait_for_commands("abcde")


if __name__ == "__main__":
    tervox.main()
