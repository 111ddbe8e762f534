"""What the tests of keyassist share: the program with databases of its own, and servers that do
whatever a test wants."""

import os
import re
import socket
import subprocess
import tempfile
import threading

import tervox
from tervox import run

COMMON_DATABASE = "/usr/local/etc/known_hosts"
AGENT = f"{tervox.FOLDER}/agent"


def serve(test, talk):
    """Starts a server that calls `talk` with each connection, and returns its port."""
    listener = socket.create_server(("127.0.0.1", 0))
    # Only the thread in accept() may close the listener: after a signal, the kernel restarts
    # accept() with the same descriptor number, which might then be the next test's listener.
    test.addCleanup(listener.shutdown, socket.SHUT_RDWR)

    def accept():
        try:
            connection = listener.accept()[0]
        except OSError:
            return listener.close()
        with connection:
            threading.Thread(target=accept, daemon=True).start()
            try:
                talk(connection)
            except (OSError, EOFError):
                pass

    threading.Thread(target=accept, daemon=True).start()
    return listener.getsockname()[1]


class KeyassistTest(tervox.DaemonTest):
    def setUp(self):
        self.home = home = tempfile.mkdtemp(dir=tervox.FOLDER)
        run(rf"sed -i '/^root:/s#[^:]*\(:[^:]*\)$#{home}\1#' /etc/passwd; rm -rf {COMMON_DATABASE}")
        self.database = f"{home}/.tervox/known_hosts"
        self.user = tervox.Account()

    def command(self, port, options, host="127.0.0.1"):
        return [tervox.program("keyassist"), "-p", str(port), "-l", self.user.name,
                *options.split(), host]

    def keyassist(self, port, options, status=0, answers="", host="127.0.0.1", **environment):
        """Runs keyassist without a terminal, and returns all that it writes."""
        result = subprocess.run(self.command(port, options, host), input=answers, text=True,
                                stdout=subprocess.PIPE, stderr=subprocess.STDOUT, timeout=60,
                                env=os.environ | environment, start_new_session=True)
        self.assertEqual(result.returncode, status, result.stdout)
        return result.stdout

    def start_agent(self):
        """Starts an SSH agent, and returns the command that adds keys to it."""
        agent = subprocess.Popen(["ssh-agent", "-D", "-a", AGENT], stdout=subprocess.PIPE)
        self.addCleanup(agent.wait)
        self.addCleanup(agent.terminate)
        agent.stdout.readline()
        return f"SSH_AUTH_SOCK={AGENT} ssh-add -q"

    def fails(self, port, options, message, **arguments):
        output = self.keyassist(port, options, status=255, **arguments)
        self.assertIn(message, output)
        return output


class SshdTest(KeyassistTest):
    """Debian's sshd has no public-key subsystem: keyassist fails to open it after the log-in."""

    def logs_in(self, server, options, logged, **arguments):
        seen = len(server.log())
        output = self.fails(server.port, options, "Unable to open the subsystem", **arguments)
        tervox.wait_for(lambda: re.search(logged, server.log()[seen:]), logged)
        return output
