"""The rules of the configuration and of PAM hold, whatever the user does."""

import contextlib
import glob
import os
import signal
import subprocess
import time
import types

import paramiko

import ftps
import tervox
from KeyManagementTest import KeyClient
from tervox import FOLDER, Account, run, wait_for

FILES_ALONE = "AccessControl { Login { AllowUsers{*} } Sftp { AllowUsers{*} } }"


def write(path, text, mode=0o644):
    with open(path, "w") as file:
        file.write(text)
    os.chmod(path, mode)
    return path


class UserRulesTest(tervox.DaemonTest):
    def add_pam_rule(self, rule):
        before = run("cat /etc/pam.d/tervoxd")
        write("/etc/pam.d/tervoxd", f"{rule}\n{before}")
        self.addCleanup(write, "/etc/pam.d/tervoxd", before)

    def with_subconfiguration(self, user, text):
        path = write(f"{FOLDER}/sub-{user.name}", text)
        return f'SubconfigurationUserMap {{ {{ users{{{user.name}}} path"{path}" }} }}\n'

    @contextlib.contextmanager
    def connect(self, daemon, user):
        with paramiko.Transport(("127.0.0.1", daemon.port)) as client:
            client.connect(username=user.name, password=user.password)
            yield client

    def execute(self, client, command, said=b""):
        channel = client.open_session()
        channel.exec_command(command)
        channel.sendall(said)
        channel.shutdown_write()
        return channel.makefile().read().decode()

    def test_pam_session_ends_although_a_command_runs(self):
        notes = f"{FOLDER}/pam-notes"
        script = write(f"{notes}.sh", f"#!/bin/sh\necho $PAM_TYPE $PAM_TTY >> {notes}\n", 0o755)
        self.add_pam_rule(f"session optional pam_exec.so {script}")
        daemon, user = self.start(), Account()
        for is_terminated in (False, True):
            write(notes, "")
            with self.connect(daemon, user) as client:
                channel = client.open_session()
                channel.exec_command("trap '' HUP TERM; echo $$; exec sleep 1000")
                command = int(channel.makefile().readline())
                if is_terminated:
                    os.kill(daemon.sessions()[0], signal.SIGTERM)
                    wait_for(lambda: not daemon.sessions(), "the end of the session")
            wait_for(lambda: not daemon.sessions(), "the end of the session")
            self.assertEqual(run(f"cat {notes}"), "open_session ssh\nclose_session ssh\n")
            os.kill(command, signal.SIGKILL)

    def test_no_rule_depends_on_the_users_locale(self):
        run("echo gäste:x:39999: >> /etc/group")  # newer versions of groupadd refuse the name
        user = Account(options="-G gäste")
        notes = f"{FOLDER}/uploads"
        script = write(f"{FOLDER}/prüfen", f'#!/bin/sh\ncat "$1" >> {notes}\n', 0o755)
        daemon = self.start(f'ChrootGroups {{ gäste }}\nUploadCommand {script} "$Filepath"')
        tervox.install_latin_locale()
        for lang, stored in (("C", "ä".encode()), ("latin", b"\xe4")):
            write(f"{user.home}/.tervoxrc", f"lang {lang}\n")
            write(notes, "")
            with self.connect(daemon, user) as client:
                sftp = client.open_sftp_client()
                self.assertRaises(OSError, sftp.stat, "/etc/passwd")
                with sftp.open("ä", "w") as file:
                    file.write(lang)
                self.assertIn(f" ä\n{lang}", self.execute(client, "scp -f [ä]", bytes(3)))
                self.execute(client, "scp -t .", "C0644 0 ö\n\0".encode())
                sftp.stat("ö")
                if lang == "latin":
                    self.assertEqual(sftp.normalize("ä"), "/ä")
                    for name in "日本", b"\xe4":  # would be listed under other names
                        self.assertRaises(OSError, sftp.open, name, "w")
            wait_for(lambda: run(f"cat {notes}") == lang, "the trigger")
            self.assertIn(stored, os.listdir(os.fsencode(user.home)))

    def test_subconfiguration_tightens_rights(self):
        user = Account()
        rights = "AccessControl {{ login{{AllowUsers{{*}}}}, {0}{{AllowUsers{{*}}}} }}\n".format
        no_commands = "SFTPCommandControl {}\n"
        for main, sub in (("", rights("sftp") + no_commands),
                          (rights("sftp") + no_commands, rights("remoteexecution"))):
            daemon = self.start(main + self.with_subconfiguration(user, sub))
            with self.connect(daemon, user) as client:
                if not main:
                    sftp = client.open_sftp_client()
                    self.assertRaises(PermissionError, sftp.remove, ".profile")
                    self.assertRaises(paramiko.ChannelException, client.open_channel,
                                      "direct-tcpip", ("127.0.0.1", daemon.port), ("127.0.0.1", 1))
                else:
                    self.assertRaises(paramiko.SSHException, client.open_sftp_client)
                self.assertRaises(paramiko.SSHException, self.execute, client, "true")

    def test_either_configuration_confines(self):
        user = Account()
        confined = f"ChrootUsers {{ {user.name} }}\n"
        for main, sub in (("", confined), (confined, "ChrootUsers {}")):
            daemon = self.start(main + self.with_subconfiguration(user, sub))
            with self.connect(daemon, user) as client:
                self.assertRaises(OSError, client.open_sftp_client().stat, "/etc/passwd")
                with contextlib.suppress(paramiko.SSHException):  # the home has no shell
                    self.assertNotIn("root:", self.execute(client, "cat /etc/passwd"))

    def test_new_keys_are_exchanged_by_the_lists_of_the_first(self):
        user = Account()
        daemon = self.start(self.with_subconfiguration(
            user, """Ciphers aes256-ctr
                MACs hmac-sha2-512
                KeyExchangeMethods diffie-hellman-group14-sha256
                HostKeyAlgorithms rsa-sha2-512"""))
        with paramiko.Transport(("127.0.0.1", daemon.port)) as client:
            offered = client.get_security_options()
            offered.ciphers, offered.digests = ["aes128-ctr"], ["hmac-sha2-256"]
            offered.kex = ["curve25519-sha256@libssh.org"]
            client.connect(username=user.name, password=user.password)
            client.renegotiate_keys()
            self.assertEqual(self.execute(client, "echo here"), "here\n")

    def test_login_shell_is_asked_for_the_umask_of_uploads(self):
        user = Account()
        write(f"{user.home}/.profile", "umask 057; setsid sleep 1000 & touch ran\n")
        filtered = "ConnectionFilterTableV2 { { ip 127.0.0.1, access deny } }"

        def upload(sftp):
            sftp.open("new", "w").close()
            self.assertEqual(sftp.stat("new").st_mode & 0o777, 0o620)
            sftp.remove("new")

        def has_run(work, sub=""):
            daemon = self.start("EnableUmaskDiscovery yes\n" +
                                self.with_subconfiguration(user, sub))
            with contextlib.suppress(paramiko.SSHException, EOFError, ConnectionError), \
                    self.connect(daemon, user) as client:
                work(client.open_sftp_client())
            wait_for(lambda: not daemon.sessions(), "the end of the session")
            return run(f"rm -fv {user.home}/ran") != ""

        self.assertTrue(has_run(upload))
        self.assertEqual(run(f"pgrep -u {user.name} || true"), "")
        self.assertFalse(has_run(lambda sftp: sftp.get(".profile", f"{FOLDER}/copy")))
        self.assertFalse(has_run(upload, filtered))
        self.assertFalse(has_run(upload, "ConnectionLimit 0"))

    def test_umask_of_programs_and_files(self):
        """Programs get the daemon's, or PAM's. So do files if the login shell is asked."""
        user = Account()

        def check(options, umask, mode):
            with self.connect(self.start(options), user) as client:
                self.assertEqual(self.execute(client, "umask"), f"{umask}\n")
                with client.open_sftp_client() as sftp:
                    sftp.open("new", "w").close()
                    self.assertEqual(sftp.stat("new").st_mode & 0o777, mode)
                    sftp.remove("new")

        before = os.umask(0o026)
        self.addCleanup(os.umask, before)
        check("", "0026", 0o600)
        check("DefaultUmask 077\nEnableUmaskDiscovery yes", "0026", 0o640)
        write(f"{user.home}/.profile", "exec sh\n")
        check("DefaultUmask 077\nEnableUmaskDiscovery yes", "0026", 0o640)
        self.add_pam_rule("session optional pam_umask.so umask=033 nousergroups")
        check("DefaultUmask 007", "0033", 0o660)
        check("DefaultUmask 007\nEnableUmaskDiscovery yes", "0033", 0o644)

    def test_pam_makes_homes_that_can_be_reached(self):
        """The folder above them, of the user's domain, is missing at the first log-in."""
        self.add_pam_rule("session optional pam_mkhomedir.so")
        for options in "", FILES_ALONE:
            user = Account()
            run(f"usermod -d {FOLDER}/office/{user.name} {user.name}")
            with self.connect(self.start(options), user) as client:
                client.open_sftp_client().open("new", "w").close()
        run(f"rm -r {FOLDER}/office")
        url = self.start(kind=ftps.Ftpsd).url(implicit=False)
        run(f"curl -sSk --ssl-reqd -u {user.name}:{user.password} -T /etc/hosts {url}/new")

    def test_groups_that_pam_adds(self):
        """They hold for files as for programs."""
        run("groupadd listeners")
        write("/etc/security/group.conf", "*;*;*;Al0000-2400;listeners\n")
        self.add_pam_rule("auth optional pam_group.so")
        path = write(f"{FOLDER}/for-listeners", "heard", 0o640)
        run(f"chgrp listeners {path}")
        with self.connect(self.start(), Account()) as client:
            self.assertEqual(self.execute(client, f"cat {path}"), "heard")
            self.assertEqual(client.open_sftp_client().open(path).read(), b"heard")

    def test_no_user_gets_in_without_a_session_of_pam(self):
        """Its modules may count log-ins, or mount the home."""
        user = Account()
        daemon = self.start()
        self.connect(daemon, user).__enter__().close()
        self.add_pam_rule("session required pam_deny.so")
        with self.assertRaises(paramiko.AuthenticationException):
            self.connect(daemon, user).__enter__()
        daemon.wait_for_log("'OpenSession or GetEnvironment'")

    def test_internal_users_start_no_units_of_their_account(self):
        """pam_systemd would start them. Only PAM's rules for SSH have it."""
        account, started, checked = Account(), f"{FOLDER}/started", f"{FOLDER}/checked"
        self.add_pam_rule(f"session required pam_exec.so /usr/bin/touch {started}")
        self.add_pam_rule(f"account required pam_exec.so /usr/bin/touch {checked}")
        options = f"""
            EnableUserDatabase yes
            UserDatabaseFile {FOLDER}/internal-users
            UserDatabaseLocalUserName {account.name}"""
        run(f"{tervox.program('userloom')} --config {self.start(options).config}"
            " add -u inside -p word")
        daemon = self.start(options)
        inside = types.SimpleNamespace(name="inside", password="word")
        for user, is_started in (inside, False), (account, True):
            with self.connect(daemon, user) as client:
                client.open_sftp_client().listdir("/")
            self.assertEqual(os.path.exists(started), is_started, user)
            os.remove(checked)
        wait_for(lambda: not daemon.sessions(), "the end of all sessions")
        os.remove(started)
        # Nor do chrooted users, whose units would run outside, or users who may run no programs.
        for options in f"ChrootUsers {{ {account.name} }}", FILES_ALONE:
            with self.connect(self.start(options), account) as client:
                client.open_sftp_client().listdir("/")
            self.assertFalse(os.path.exists(started), options)

    def test_no_user_is_confined_to_the_whole_machine(self):
        """An account for a chroot that sshd makes may have "/" as its home."""
        user = Account()
        run(f"usermod -d / {user.name}")
        for option in f"ChrootUsers {{ {user.name} }}", "RestrictSFTPToHome yes":
            with self.subTest(option), self.connect(self.start(option), user) as client:
                self.assertRaises(Exception, lambda: client.open_sftp_client().stat("/etc/passwd"))
                if "Chroot" in option:
                    self.assertEqual(self.execute(client, "cat /etc/hostname"), "")

    def test_file_size_limit_holds_for_the_user_and_not_for_the_log(self):
        user = Account()
        write(f"/etc/security/limits.d/{user.name}.conf", f"{user.name} hard fsize 8\n")
        daemon = self.start()
        with open(glob.glob(f"{daemon.folder}/log/*")[0], "a") as log:
            log.write("earlier lines\n" * 1000)
        with self.connect(daemon, user) as client:
            self.assertEqual(self.execute(client, "ulimit -Hf"), "16\n")  # in blocks of 512
            sftp = client.open_sftp_client()
            with self.assertRaises(OSError), sftp.open("large", "w", bufsize=0) as file:
                file.write(bytes(20000))
            self.assertRaises(OSError, sftp.truncate, "large", 20000)
            self.assertEqual(sftp.stat("large").st_size, 8192)
        daemon.wait_for_log(f"password for user {user.name} accepted \\(client 127.0.0.1\\)")
        daemon.wait_for_log("File too large")
        with KeyClient(daemon, user) as client:  # logs while it works as the user
            key = paramiko.Ed25519Key.from_private_key_file(tervox.make_key())
            client.ask("remove", key.get_name(), key.asbytes())
        daemon.wait_for_log("Could not open or create the public key folder|Public key not found")

    def test_commands_of_triggers_have_neither_limits_nor_shell_of_the_user(self):
        user, notes = Account(), f"{FOLDER}/command-notes"
        write(f"/etc/security/limits.d/{user.name}.conf", f"{user.name} hard nofile 77\n")
        daemon = self.start(
            f'LoginCommand /bin/sh -c "(ulimit -n; env) > {notes}; mv {notes} {notes}2"')
        self.connect(daemon, user).__enter__().close()
        wait_for(lambda: os.path.exists(notes + "2"), "the command")
        limit, *environment = run(f"cat {notes}2").splitlines()
        self.assertNotEqual(limit, "77")
        self.assertFalse([line for line in environment if line.startswith("SHELL=")])

    def test_bandwidth_limit(self):
        """This takes four seconds. If pauses lasted until the loop's tick, it would take twenty."""
        user = Account()
        daemon = self.start(self.with_subconfiguration(user, "BandwidthLimit 200"))
        with self.connect(daemon, user) as client:
            start = time.monotonic()
            self.assertEqual(len(self.execute(client, "head -c 800K /dev/zero")), 800 << 10)
            self.assertTrue(4 / 1.2 < (seconds := time.monotonic() - start) < 14, seconds)

    def test_abandoned_guesses_count(self):
        user = Account()
        daemon = self.start("""
            AuthenticationsAllowed { keyboard-interactive }
            MaximumAuthenticationRetries 3
            DenyHostAfterFailure yes""")

        def guess(client):
            client.request(user.name, "keyboard-interactive", "", "")
            number = client.receive()[0]
            if number == tervox.INFO_REQUEST:
                client.send(tervox.INFO_RESPONSE, 1, "wrong")
            return number

        # The refusal takes long enough for the next request to overtake it.
        self.add_pam_rule("auth optional pam_faildelay.so delay=1000000")
        with tervox.connect(daemon) as client:
            self.assertEqual([guess(client) for _ in range(4)], [tervox.INFO_REQUEST] * 3 + [None])
        with tervox.connect(daemon) as client:
            guess(client)
        daemon.wait_for_log("failures for 127.0.0.1 is now 4")
        line = f"keyboard-interactive for user {user.name} rejected (client 127.0.0.1)"
        self.assertEqual(daemon.log().count(line), 4)

    def test_user_names_forge_no_console_lines(self):
        daemon = self.start()
        debug = subprocess.Popen([tervox.program("tervoxd"), "-debug", "-f", daemon.config],
                                 stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True)
        listening = next(line for line in debug.stdout if "is listening on port" in line)
        daemon.port = int(listening.split("port ")[1].split()[0])
        with tervox.connect(daemon) as client:
            client.try_password("ann\nforged", "wrong")
        output = debug.stdout.read()
        debug.wait(20)
        self.assertIn("forged", output)
        self.assertNotIn("\nforged", output)


if __name__ == "__main__":
    tervox.main()
