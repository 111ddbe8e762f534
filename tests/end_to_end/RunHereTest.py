"""What a newcomer sees: the lines that `./dev run` prints log in."""

import os
import shlex
import signal
import socket
import subprocess
import time
import unittest

import tervox


class RunHereTest(unittest.TestCase):
    def test_printed_line_logs_in(self):
        self.enterContext(socket.create_server(("127.0.0.1", 2222)))
        ports = 2223, 2121, 8443
        caller = tervox.Account()
        folder = f"{caller.home}/with a blank"
        environment = os.environ | {"SUDO_USER": caller.name}
        server = subprocess.Popen(
            [f"{tervox.SOURCES}/scripts/run_here.sh", tervox.BUILD, folder],
            stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True,
            env=environment)
        output = ""

        def read_until(text):
            nonlocal output
            while text not in output:
                line = server.stdout.readline()
                self.assertTrue(line, output)
                output += line

        read_until("Ctrl-C ends")
        self.assertNotIn("exists already", output)
        password = output.split("the password ")[1].split(",")[0]
        (line,) = [line for line in output.splitlines() if line.startswith("  ssh ")]
        askpass = f"{tervox.FOLDER}/askpass"
        with open(askpass, "w") as file:
            file.write(f"#!/bin/sh\necho {password}\n")
        os.chmod(askpass, 0o755)
        client = subprocess.Popen(shlex.split(line), env=os.environ | {
            "SSH_ASKPASS": askpass, "SSH_ASKPASS_REQUIRE": "force"})
        read_until("demo accepted")

        (line,) = [line for line in output.splitlines() if line.startswith("  lftp ")]
        subprocess.run([*shlex.split(line.replace("demo@", f"demo:{password}@")), "-e",
                        "set net:max-retries 1; put /etc/passwd; exit"], check=True, timeout=60,
                       env=os.environ | {"HOME": tervox.FOLDER})
        self.assertTrue(tervox.run(f"find '{folder}/home' -name passwd"))

        (line,) = [line for line in output.splitlines() if line.startswith("  curl ")]
        curl = line.replace("curl", "curl -fsS --noproxy '*'")
        curl = curl.replace("-u demo", f"-u demo:{password}")
        self.assertIn("Hello", tervox.run(curl))
        curl = curl.removesuffix("hello.txt")
        tervox.run(f"{curl} -T /etc/group")
        tervox.run(f"cmp /etc/group '{folder}/home/demo/group'")
        tervox.run(f"{curl} -A Mozilla/5 | cmp - {tervox.SOURCES}/httpsd/web/index.html")

        again = subprocess.run(server.args, stdout=subprocess.PIPE, text=True, env=environment)
        self.assertEqual(again.stdout,
                         f"It runs already: process {server.pid}, without a terminal.\n")

        # Ctrl-C several times in a row leaves nothing behind.
        for _ in range(3):
            server.send_signal(signal.SIGINT)
            time.sleep(0.01)
        client.wait(20)
        server.communicate(timeout=20)
        for port in ports:
            self.assertRaises(OSError, socket.create_connection, ("127.0.0.1", port))
        tervox.run(f"rm -rf '{folder}'", user=caller.name, group=caller.name, extra_groups=[])


if __name__ == "__main__":
    tervox.main()
