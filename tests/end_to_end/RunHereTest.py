"""What a newcomer sees: the line that `./dev run` prints logs in."""

import os
import shlex
import signal
import socket
import subprocess
import unittest

import tervox


class RunHereTest(unittest.TestCase):
    def test_printed_line_logs_in(self):
        with socket.create_server(("127.0.0.1", 0)) as free:
            port = free.getsockname()[1]
        folder = f"{tervox.FOLDER}/with a blank"
        server = subprocess.Popen(
            [f"{tervox.SOURCES}/scripts/run_here.sh", tervox.BUILD, folder, str(port)],
            stdout=subprocess.PIPE, text=True)
        output = ""

        def read_until(text):
            nonlocal output
            while text not in output:
                line = server.stdout.readline()
                self.assertTrue(line, output)
                output += line

        read_until("Ctrl-C")
        password = output.split("the password ")[1].split(",")[0]
        (line,) = [line for line in output.splitlines() if line.startswith("  ssh ")]
        askpass = f"{tervox.FOLDER}/askpass"
        with open(askpass, "w") as file:
            file.write(f"#!/bin/sh\necho {password}\n")
        os.chmod(askpass, 0o755)
        client = subprocess.Popen(shlex.split(line), env=os.environ | {
            "SSH_ASKPASS": askpass, "SSH_ASKPASS_REQUIRE": "force"})
        read_until("demo accepted")

        server.send_signal(signal.SIGINT)
        client.wait(20)
        server.communicate(timeout=20)
        self.assertRaises(OSError, socket.create_connection, ("127.0.0.1", port))


if __name__ == "__main__":
    tervox.main()
