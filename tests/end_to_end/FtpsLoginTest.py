"""Log-ins to tervox-ftpsd: which succeed, and that the next one inherits nothing."""

import socket

import certificates
import ftps
import tervox
from tervox import FOLDER, Account, run, wait_for


class FtpsLoginTest(ftps.FtpsTest):
    def subconfigure(self, user, options):
        """An entry of SubconfigurationUserMap that gives the user these options."""
        with open(f"{FOLDER}/for-{user.name}", "w") as file:
            file.write(options + "\n")
        return f'{{ users{{{user.name}}} path"{file.name}" }}'

    def test_unix_and_internal_users(self):
        self.user = Account("sécret and blanks")
        host = Account()
        self.serve(f"""EnableUserDatabase yes
                       UserDatabaseFile {FOLDER}/users
                       UserDatabaseLocalUserName {host.name}
                       UserDatabaseHomeDirectory {host.home}
                       MaximumAuthenticationRetries 3""")
        run(f"{tervox.program('userloom')} --config {self.daemon.config} add -u inner -p word")
        client = self.connect()
        for utf8 in ("OFF", "ON"):
            self.assertEqual(client.try_password("inner", "word"), "230 Login successful.")
            client.prot_p()
            client.put("STOR file", b"")
            self.assertEqual(run(f"find {host.home} -name file -printf %u"), host.name)
            client.voidcmd(f"OPTS UTF8 {utf8}")
            self.assertIn("230", client.try_password(self.user.name, self.user.password))
        run(f"{tervox.program('userloom')} --config {self.daemon.config} password -u inner -p new")
        self.assertIn("530", client.try_password("inner", "word"))
        self.assertIn("230", client.try_password("inner", "new"))
        self.assertIn("530", client.try_password("inner", "new\0more"))
        self.assertEqual([client.try_password("inner", "wrong") for _ in range(3)], [
            "530 Login failed.", "530 Login failed.",
            "530 Login failed: Maximum authentication retries for user inner exceeded."])
        self.assertTrue(client.is_closed())

    def test_wrong_passwords_ban_the_host(self):
        self.serve("DenyHostAfterFailure yes\nDenyHostAfterFailureCount 2\nDenyHostsTemporarily yes")
        for _ in range(2):
            client = self.connect(source="127.0.0.2")
            self.assertIn("530", client.try_password(self.user.name, "wrong"))
        self.assertTrue(client.is_closed())
        self.assertRaises((EOFError, ConnectionError), self.connect, source="127.0.0.2")
        self.log_in()

    def test_refused_users_can_do_nothing(self):
        barred, limited, rootless, filtered, denied = (Account() for _ in range(5))
        run(f"echo {denied.name} >{FOLDER}/denied && chmod 600 {FOLDER}/denied")
        limit = self.subconfigure(limited, "ConnectionLimit 0")
        filter = self.subconfigure(filtered, "ConnectionFilterTableV2 { { ip 127.0.0.1, access deny } }")
        self.serve(f"""
            AuthenticationTimeout 30
            AccessControl {{
              Login {{ AllowUsers{{*}} }} Ftps {{ AllowUsers{{*}} DenyUsers{{{barred.name}}} }} }}
            SFTPVirtualDirectories {{
              Alias "all" {{ Directory "/" AllowUsers{{*}} DenyUsers{{{rootless.name}}} }} }}
            SubconfigurationUserMap {{ {limit} {filter} }}
            EnableDenyUsers yes
            DenyUsersFile {FOLDER}/denied""")
        clients = []
        for user, reason in ((barred, "."),  # as if the password were wrong
                             (limited, ": Too many connections."),
                             (rootless, ": Failed to setup virtual file system.")):
            clients.append(client := self.log_in())
            self.assertEqual(client.try_password(user.name, user.password),
                             f"530 Login failed{reason}")
            self.check_replies(client, ("PWD", "530"), ("EPSV", "530"), ("MKD /all/tmp/x", "530"))

        client = self.connect()
        self.assertIn("access denied", client.try_password(denied.name, denied.password))
        self.assertTrue(client.is_closed())
        self.assertEqual(self.connect().try_password(filtered.name, filtered.password),
                         "530 Login failed.")
        self.daemon.wait_for_log("filtered by subconfiguration")
        self.daemon.wait_for_log(f"{denied.name} PASS .*: 530 ")

        # AuthenticationTimeout ends the connections of refused clients, and of a client that begins
        # no handshake. A data connection that never comes has a time-out of its own.
        waiting = self.log_in()
        self.check_replies(waiting, ("EPSV", "229"), ("LIST", "150"))
        with socket.create_connection(("127.0.0.1", self.daemon.implicit_port), 60) as silent:
            self.assertEqual(silent.recv(100), b"")
        for client in clients:
            self.assertEqual(client.getline(), "421 Timeout, closing control connection.")
        self.assertEqual(waiting.getline(), "425 Failed to establish data connection.")

    def test_second_user_has_nothing_of_the_first(self):
        self.user, second = Account(), Account()
        own = self.subconfigure(self.user, f"""
            FileExtensionsDenied {{ txt }}
            SFTPVirtualDirectories {{ Alias "own" {{ Directory "{self.user.home}" AllowUsers{{*}} }} }}""")
        self.serve(f"SubconfigurationUserMap {{ {own} }}\n" +
                   self.note_triggers("Login", "Logout", variables="$Protocol $User"))
        self.write("file")
        client = self.log_in()
        self.check_replies(client, ("CWD /own", "250"), ("EPSV", "229"), ("RNFR file", "350"))
        client.login(second.name, second.password)
        self.check_replies(client, ("RNTO taken", "503"), ("LIST", "425"), ("CWD /own", "550"),
                           ("PWD", f'257 "{second.home}"'))
        client.put("STOR new.txt", b"")
        self.assertEqual(run(f"stat -c %U {second.home}/new.txt").strip(), second.name)
        client.quit()
        self.assertEqual(self.notes(), sorted(f"{event} ftps {user.name}" for user in (self.user, second)
                                              for event in ("Login", "Logout")))

    def test_connections_per_user(self):
        self.serve("MaximumConnectionsPerUser 1\nMaximumAuthenticationRetries 1")
        other = Account()

        def is_let_in(client, user=self.user):
            return client.try_password(user.name, user.password).startswith("230")

        first, second, third = (self.connect() for _ in range(3))
        self.assertEqual([is_let_in(first), is_let_in(first), is_let_in(third)], [True, True, False])
        third.quit()  # it wasn't counted, so its end lets nobody in
        self.assertFalse(is_let_in(second))
        self.assertTrue(is_let_in(first, other) and is_let_in(second))
        first.close()
        second.close()
        wait_for(lambda: not self.daemon.sessions(), "the end of the sessions")
        self.assertTrue(is_let_in(self.connect()) and is_let_in(self.connect(), other))

    def test_client_certificates(self):
        self.user, keyless, other = Account(), Account(), Account()
        own = ftps.authority().client("owner")
        untrusted = certificates.Authority(f"{FOLDER}/stranger", "Stranger").client("owner")
        self.user.add_key(certificates.ssh_public_key(own))
        self.user.add_key(certificates.ssh_public_key(untrusted), "untrusted.pub")
        other.add_key(run(f"cat {tervox.make_key()}.pub"))
        strangers = [(own, keyless), (own, other), (untrusted, self.user)]

        def name_user(certificate, user):
            client = self.connect(client=certificate)
            return client, client.ask(f"USER {user.name}")[:3]

        self.serve("AllowAutomaticPublicKeySaving yes", client_certificates=1)
        self.assertEqual(name_user(own, self.user)[1], "232")
        for certificate, user in [*strangers, (None, self.user)]:
            client, reply = name_user(certificate, user)
            self.assertEqual(reply, "331")
            self.check_replies(client, ("PWD", "530"), (f"PASS {user.password}", "230"))
        self.daemon.wait_for_log(r"certificate is untrusted: unable to get local issuer .* \(20\)")

        run(f"echo {other.name} >{FOLDER}/denied && chmod 600 {FOLDER}/denied")
        other.add_key(certificates.ssh_public_key(own), "denied.pub")
        self.serve(f"""AllowAutomaticPublicKeySaving yes
                       EnableDenyUsers yes
                       DenyUsersFile {FOLDER}/denied""", client_certificates=2, level=0)
        client, reply = name_user(own, self.user)
        self.assertEqual(reply, "232")
        client.prot_p()
        client.put("STOR file", b"data")
        self.assertEqual(self.read("file"), b"data")

        session = client.sock.session
        client.voidcmd("CCC")
        client.sock = client.sock.unwrap()
        client.file = client.sock.makefile()
        client.voidcmd("AUTH TLS")
        client.sock = client.protect(client.sock, session)
        client.file = client.sock.makefile()
        self.assertTrue(client.sock.session_reused)
        self.check_replies(client, (f"USER {self.user.name}", "232"))

        for certificate, user in strangers:
            client, reply = name_user(certificate, user)
            self.assertEqual(reply, "530")
            self.assertTrue(client.is_closed())
        self.assertTrue(self.connect().is_closed())
        self.check_replies(self.connect(tls=False), (f"USER {self.user.name}", "530"),
                           (f"PASS {self.user.password}", "530"))
        self.assertEqual(run(f"find {keyless.home} -path '*.tervox*' -type f"), "")


if __name__ == "__main__":
    tervox.main()
