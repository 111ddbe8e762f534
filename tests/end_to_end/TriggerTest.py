"""Triggers run their commands, and a session's process waits for them."""

import os
import shlex
import subprocess

import https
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

    def test_the_limit_holds_for_all_sessions_of_a_user(self):
        """What waits for its turn runs though the clients have left."""
        notes, gate = f"{tervox.FOLDER}/turns", f"{tervox.FOLDER}/turns-gate"
        hold = self.make_command(
            "hold", f'echo "$1" >> {notes}; while [ ! -e {gate} ]; do sleep 0.01; done')
        options = f"""
            UploadCommand {hold} "$Filepath"
            ConcurrentTriggerActionLimitEnabled yes
            ConcurrentTriggerActionLimit 2
            RestrictSFTPToHome yes
            HTTPSEnablePUT yes"""
        self.log_in(options + "\nMaximumTotalConnections 1")
        web = self.start(options, https.Daemon)
        other = Account()

        def upload(user, name):
            with https.Client(web, https.basic(user)) as client:
                self.assertIn(client.request("PUT", f"/{name}", b"").status, (201, 204))

        def started():
            return [os.path.basename(line) for line in run(f"cat {notes}").splitlines()]

        for number in range(4):
            upload(self.user, f"web{number}")
        run(shlex.join([*self.ssh, "127.0.0.1", "scp -t ."]), input="C0644 0 ssh\n\0")
        wait_for(lambda: "Queued Upload" in self.daemon.log(), "the queueing")
        wait_for(lambda: subprocess.call([*self.ssh, "127.0.0.1", "true"]) == 0,
                 "the place of a client who has left")
        upload(other, "other")
        wait_for(lambda: "other" in started(), "the other user's command")
        self.assertEqual(started(), ["web0", "web1", "other"])
        open(gate, "w").close()
        wait_for(lambda: len(started()) == 6, "the end of the queue", seconds=4)
        self.assertEqual(sorted(started()), ["other", "ssh", "web0", "web1", "web2", "web3"])


if __name__ == "__main__":
    tervox.main()
