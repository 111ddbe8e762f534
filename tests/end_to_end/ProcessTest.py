"""The daemon's processes serve on, whatever happens to them."""

import contextlib
import os
import signal
import socket
import subprocess

import paramiko

import ftps
import https
import tervox
from tervox import Account, run, wait_for


def greet(daemon, source="127.0.0.1"):
    """A connection that the daemon has said hello to."""
    connection = socket.create_connection(("127.0.0.1", daemon.port), 20, (source, 0))
    greeting = connection.recv(8)
    assert greeting == b"SSH-2.0-", greeting
    return connection


class ProcessTest(tervox.DaemonTest):
    def test_reload_takes_good_files_only(self):
        user = Account()
        daemon = self.start()
        self.assertIn("Unexpected end of file", daemon.reload("Ciphers { aes256-ctr \nNonsense"))
        greet(daemon).close()
        log = daemon.reload("Ciphers { aes256-ctr }")
        self.assertIn("configuration has been changed", log)
        self.assertNotIn("until it is restarted", log)
        with tervox.connect(daemon) as client:
            self.assertEqual(client.client.remote_cipher, "aes256-ctr")
            self.assertEqual(client.try_password(user.name, user.password), "success")
        tervox.ssh(daemon, user.name, "-c", "aes128-ctr")
        daemon.wait_for_log("Client supports cipher algorithms: aes128-ctr")

    def test_subconfigurations_hold_from_the_next_login_on(self):
        user = Account()
        path = f"{tervox.FOLDER}/sub"

        def save(alias):
            with open(path, "w") as file:
                file.write('SFTPVirtualDirectories { '
                           f'Alias "{alias}" {{ Directory "/" AllowUsers{{*}} }} }}')

        def list_top(daemon):
            with paramiko.Transport(("127.0.0.1", daemon.port)) as client:
                client.connect(username=user.name, password=user.password)
                return client.open_sftp_client().listdir("/")

        for options in (f'SubconfigurationUserMap {{ {{ users{{{user.name}}} path"{path}" }} }}',
                        f"SubconfigurationNetworkMap {{ {{ IP 127.0.0.1, {path} }} }}"):
            save("first")
            daemon = self.start(options)
            self.assertEqual(list_top(daemon), ["first"])
            for spoil in "echo Nonsense 1 >", "echo AccessControl { >", "rm":
                run(f"{spoil} {path}")
                self.assertRaises((paramiko.SSHException, EOFError), list_top, daemon)
            save("second")
            self.assertEqual(list_top(daemon), ["second"])

    def test_host_key_that_cannot_be_used_is_kept(self):
        daemon = tervox.Daemon()
        daemon.stop()
        with open(f"{daemon.folder}/hostkey", "w") as file:
            file.write("the only copy of something")

        def fail_to_start():
            start = subprocess.run([tervox.program("tervoxd"), "-f", daemon.config],
                                   stderr=subprocess.PIPE, text=True)
            self.assertEqual(start.returncode, 18)
            return start.stderr

        self.assertIn("is not a valid key", fail_to_start())
        self.assertEqual(run(f"cat {file.name}"), "the only copy of something")
        daemon.configure("HostKeyFilenames { /missing/key }")
        self.assertIn("No such file or directory", fail_to_start())

    def test_reload_changes_the_host_keys(self):
        user, daemon = Account(), self.start()
        tervox.make_key("ecdsa", f"{daemon.folder}/ecdsa")
        can_log_in = ("-o", "HostKeyAlgorithms=ssh-ed25519"), ("-o", "HostKeyAlgorithms=ecdsa-*")
        daemon.reload(f"HostKeyFilenames {{ {daemon.folder}/ecdsa }}")
        answers = [("assword", user.password)]
        self.assertEqual([tervox.log_in(daemon, user.name, *options, answers=answers)
                          for options in can_log_in], [None, "password"])

        # `-t` and `-reload` tell if no client could connect. Only a start makes a missing host key.
        for options, mode, status, text in (
                ("HostKeyFilenames { /misspelt }", "-reload", 111, "is not a valid key"),
                ("HostKeyFilenames { /misspelt }", "-t", 0, "makes it when it starts"),
                ("HostKeyFilenames { /none/key }", "-t", 18, "No such file or directory"),
                ("HostKeyFilenames { /misspelt }\nHostKeyAlgorithms ssh-ed25519", "-t", 130,
                 "no client could connect"),  # as the daemon would make an RSA key
                (f"HostKeyFilenames {{ /misspelt, {daemon.folder}/ecdsa }}", "-t", 0,
                 "'/misspelt' is not a valid key"),
                ("AutoGenerateHostKey no\nHostKeyFilenames { /x }", "-t", 111, "'/x' is not a"),
                ("HostKeyAlgorithms rsa-sha2-512", "-t", 130, "no client could connect"),
                (f"CommonPublicKeyFolder {user.home}", "-t", 0, f"'{user.name}' owns the common")):
            daemon.configure(options)
            test = subprocess.run([tervox.program("tervoxd"), mode, "-f", daemon.config],
                                  capture_output=True, text=True)
            self.assertEqual(test.returncode, status, test.stderr)
            self.assertIn(text, test.stderr)

    def test_messages_of_pam_name_the_sessions_process(self):
        run("""set -e
            mkdir /run/dev; mount -t tmpfs none /run/dev
            cp -a /dev/null /dev/urandom /run/dev; mount --move /run/dev /dev""")
        self.addCleanup(run, "umount --lazy /dev")
        user, daemon = Account(), self.start()
        with socket.socket(socket.AF_UNIX, socket.SOCK_DGRAM) as syslog:
            syslog.bind("/dev/log")
            syslog.settimeout(20)
            with tervox.connect(daemon) as client:
                self.assertEqual(client.try_password(user.name, user.password), "success")
                (session,) = daemon.sessions()
                while b"pam_unix(tervoxd:session)" not in (line := syslog.recv(4096)):
                    pass
        self.assertIn(b"tervoxd[%d]: " % session, line)

    def test_sessions_outlive_the_master(self):
        user = Account()
        daemon = tervox.Daemon()
        with tervox.connect(daemon) as client:
            self.assertEqual(client.try_password(user.name, user.password), "success")
            (session,) = daemon.sessions()
            os.kill(daemon.pid, signal.SIGTERM)
            self.assertEqual(os.waitpid(daemon.pid, 0)[1], 0)
            self.assertIsNone(daemon.read_pid())
            self.assertRaises(OSError, greet, daemon)
            with self.assertRaises(paramiko.SSHException):  # refused by the live session
                client.client.open_channel("unknown")
        self.assertEqual(os.waitpid(session, 0)[1], 0)

    def test_terminated_session_logs_its_user_out(self):
        note, notes = f"{tervox.FOLDER}/note", f"{tervox.FOLDER}/notes"
        with open(note, "w") as file:
            file.write(f"#!/bin/sh\necho $PAM_TYPE$1 >> {notes}\n")
        os.chmod(note, 0o755)
        run(f"echo 'session optional pam_exec.so {note}' >> /etc/pam.d/tervoxd")
        self.addCleanup(run, "sed -i '$d' /etc/pam.d/tervoxd")
        user = Account()
        daemon = self.start(f"LogoutCommand {note} logout")
        with tervox.connect(daemon) as client:
            self.assertEqual(client.try_password(user.name, user.password), "success")
            os.kill(daemon.sessions()[0], signal.SIGTERM)
            self.assertEqual(client.get_answer(), "closed")
        wait_for(lambda: not daemon.sessions(), "the end of the session")
        self.assertEqual(sorted(run(f"cat {notes}").split()),
                         ["close_session", "logout", "open_session"])

    def test_killed_session_gives_its_count_back(self):
        user = Account()
        daemon = tervox.Daemon("MaximumConnectionsPerUser 1\nMaximumTotalConnections 2")
        for _ in range(3):
            with tervox.connect(daemon) as first, tervox.connect(daemon) as second:
                self.assertEqual(first.try_password(user.name, user.password), "success")
                self.assertEqual(second.try_password(user.name, user.password), "closed")
                (session,) = wait_for(lambda: len(daemon.sessions()) == 1 and daemon.sessions(),
                                      "the end of the second")
                os.kill(session, signal.SIGKILL)
                wait_for(lambda: not daemon.sessions(), "the end of the first")
        os.kill(daemon.pid, signal.SIGTERM)
        self.assertEqual(os.waitpid(daemon.pid, 0)[1], 0)

    def test_five_hundred_connections_at_once(self):
        daemon = self.start()
        connections = [greet(daemon) for _ in range(500)]
        self.assertEqual(len(daemon.sessions()), 500)
        for connection in connections:
            connection.close()

    def test_refused_client_hears_the_reason(self):
        daemon = self.start("MaximumTotalConnections 1\nSendDisconnectErrorsToClient yes")
        with greet(daemon):
            for _ in range(20):  # whatever the client is just sending
                self.assertIn("Total connection limit exceeded", tervox.ssh(daemon, "root"))
            for _ in range(300):  # their processes end while the next clients connect
                greet(daemon).close()
        self.assertEqual(daemon.log().count("Connection accepted"), 1)

    def test_client_that_has_half_closed_is_answered(self):
        shell, web, files = (self.start(kind=kind)
                             for kind in (tervox.Daemon, https.Daemon, ftps.Ftpsd))
        for daemon, port, request, answer in (
                (shell, shell.port, b"SSH-2.0-health_check\r\n", b"SSH-2.0-"),
                (web, web.plain_port, b"OPTIONS * HTTP/1.0\r\n\r\n", b"HTTP/1.1 "),
                (files, files.port, b"QUIT\r\n", b"\r\n221 "),
                (files, files.port, b"", b"220 ")):
            os.kill(daemon.pid, signal.SIGSTOP)
            with socket.create_connection(("127.0.0.1", port), 20) as client:
                client.sendall(request)
                client.shutdown(socket.SHUT_WR)
                os.kill(daemon.pid, signal.SIGCONT)
                self.assertIn(answer, b"".join(iter(lambda: client.recv(4096), b"")))

    def test_refused_clients_hold_no_processes(self):
        daemon = self.start("MaximumTotalConnections 1\nSendDisconnectErrorsToClient yes",
                            kind=ftps.Ftpsd)

        def connect(port, source=""):
            return socket.create_connection(("127.0.0.1", port), 20, (source, 0))

        def is_served(source=""):
            with connect(daemon.port, source) as client:
                return client.recv(3) == b"220"

        with contextlib.ExitStack() as silent:
            served = connect(daemon.implicit_port)
            wait_for(daemon.sessions, "the first session")
            for _ in range(30):  # none starts TLS
                silent.enter_context(connect(daemon.implicit_port))
            wait_for(lambda: daemon.log().count("Total connection limit exceeded") >= 30,
                     "the refusal of all")
            self.assertLess(len(daemon.sessions()), 15)
            # Refused clients don't count: only the end of the first session makes room.
            self.assertFalse(is_served("127.0.0.2"))
            served.close()
            wait_for(is_served, "the next session")

    def test_access_lists_know_accounts_that_are_made_later(self):
        name = f"tvx{Account.count + 2}"
        daemon = self.start(f"AccessControl {{ Login {{ AllowUsers{{*}} DenyUsers{{{name}}} }} }}")
        for outcome in ("password", None):
            user = Account()
            self.assertEqual(tervox.log_in(daemon, user.name, answers=[("assword", "secret")]),
                             outcome)

    def test_rights_belong_to_names(self):
        """And not to the numbers that their accounts had when the configuration was read."""
        ann, bob, eve, guest, inmate = users = [Account() for _ in range(5)]
        run(f"groupadd guests; groupadd shut; gpasswd -a {guest.name} guests; "
            f"gpasswd -a {inmate.name} shut")
        daemon = self.start(f"""
            AccessControl {{
              Login {{ AllowUsers{{*}} DenyUsers{{{eve.name}}} DenyGroups{{guests}} }}
              RemoteExecution {{ AllowUsers{{{ann.name}, {inmate.name}}} }} }}
            ChrootGroups {{ shut }}""")

        def find_rights():
            """For each user, whether they can log in, and run a command. For chrooted users,
            commands fail, as their homes have no shell."""
            outputs = [tervox.ssh(daemon, user.name, answers=[("assword", "secret")],
                                  command="echo run$((6*7))") for user in users]
            return [["Authenticated to" in output, "run42" in output] for output in outputs]

        expected = [[True, True], [True, False], [False, False], [False, False], [True, False]]
        self.assertEqual(find_rights(), expected)
        run(f"""set -e
            number=$(id -u {ann.name})
            usermod -u 60001 {ann.name}; usermod -u $number {bob.name}; usermod -u 60002 {eve.name}
            groupmod -g 60003 guests; groupmod -g 60004 shut""")
        self.assertEqual(find_rights(), expected)


if __name__ == "__main__":
    tervox.main()
