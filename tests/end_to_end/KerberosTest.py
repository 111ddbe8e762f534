"""Single sign-on with a real KDC: OpenSSH's client and keyassist, against tervoxd and sshd."""

import contextlib
import glob
import os
import queue
import re
import shutil
import signal
import socket
import subprocess
import tempfile
import threading
import unittest.mock

import gssapi
import paramiko

import kerberos
import keyassist
import sshd
import tervox
from kerberos import HOST, REALM, KeyExchange
from tervox import FAILURE, FOLDER, REQUEST, SERVICE_ACCEPT, SERVICE_REQUEST, LogIn, run

RESPONSE, TOKEN, EXCHANGE_COMPLETE, ERROR_TOKEN, MIC = 60, 61, 63, 65, 66
KERBEROS = bytes.fromhex("06092a864886f712010202")
SPNEGO = bytes.fromhex("06062b0601050502")
GROUPS = ("gss-group16-sha512-", "gss-group14-sha256-", "gss-group14-sha1-")
KEX = [group + "toWM5Slw5Ew8Mqkay+al2g==" for group in GROUPS]
GSSAPI_KEX = f"KeyExchangeMethods {','.join(KEX)}"
DELEGATE, MUTUAL, THIRD_TOKEN = 1, 2, 0x1000  # flags of a context; the last is "DCE style"
ALL_METHODS = "AuthenticationsAllowed { password, gssapi-with-mic, gssapi }"
REFUSED = "failure: publickey,password,gssapi-with-mic"


def setUpModule():
    global realm
    kerberos.use_own_tmp()
    realm = kerberos.Realm()
    unittest.addModuleCleanup(realm.stop)
    shutil.copy(kerberos.borrowed_program("klist"), f"{FOLDER}/klist")


class KeylessDaemon(tervox.Daemon):
    def prepare(self):
        pass

    def own_options(self):
        return super().own_options() + "\nAutoGenerateHostKey no"


class KerberosTest(keyassist.SshdTest):
    """`self.user` has a ticket."""

    def setUp(self):
        super().setUp()
        realm.sign_on(self.user.name)
        run("rm -f /tmp/krb5cc_*")

    def caches(self):
        return set(glob.glob("/tmp/krb5cc_*"))

    def wait_for_end(self, daemon):
        tervox.wait_for(lambda: not daemon.sessions(), "the end of the session")

    def ssh_command(self, daemon, options, user=None):
        return ["ssh", "-F", "/dev/null", "-v", "-o", "BatchMode=yes",
                "-o", "GSSAPIAuthentication=yes", "-o", "StrictHostKeyChecking=no",
                "-o", "UserKnownHostsFile=/dev/null", "-o", "PubkeyAuthentication=no",
                *options.split(), "-p", str(daemon.port), f"{(user or self.user).name}@{HOST}"]

    def ssh(self, daemon, options="", command="true", user=None, **arguments):
        """The method that let the user in, or None, and all that the client wrote."""
        client = subprocess.run([*self.ssh_command(daemon, options, user), command], text=True,
                                capture_output=True, timeout=60, **arguments)
        method = re.search(r'Authenticated to .* using "(.*)"', client.stderr)
        self.assertEqual(client.returncode == 0, bool(method), client.stderr)
        return method and method[1], client.stdout + client.stderr


class OpenSSHClientTest(KerberosTest):
    def assert_ticket_lasts_for_the_session(self, daemon, options, method):
        used, output = self.ssh(daemon, f"-K {options}",
                                f"{FOLDER}/klist && stat -c '%U %a' ${{KRB5CCNAME#FILE:}}")
        self.assertEqual(used, method, output)
        self.assertRegex(output, r"Ticket cache: FILE:/tmp/krb5cc_\d+_\w{6}\n")
        self.assertIn(f"krbtgt/{REALM}@{REALM}", output)
        self.assertIn(f"\n{self.user.name} 600\n", output)
        self.wait_for_end(daemon)
        self.assertEqual(self.caches(), set())
        return output

    def test_with_mic(self):
        environment = f"{FOLDER}/environment"
        daemon = self.start(f"LoginCommand cp /proc/self/environ {environment}")
        self.assert_ticket_lasts_for_the_session(daemon, "", "gssapi-with-mic")
        # The LoginCommand runs as root, and has the daemon's own cache.
        self.assertNotIn("/tmp/krb5cc_", run(f"grep -az ^KRB5CCNAME {environment}"))
        self.assertIn(f"principal {self.user.name}@{REALM} as user {self.user.name}", daemon.log())

        method, _ = self.ssh(daemon, "", 'test -z "$KRB5CCNAME"')  # nothing is delegated
        self.assertEqual(method, "gssapi-with-mic")
        daemon.wait_for_log("Copying forwarded credentials .* failed")
        self.assertEqual(self.caches(), set())

        os.chmod("/tmp", 0o755)  # a ticket that can't be stored keeps no user out
        self.addCleanup(os.chmod, "/tmp", 0o1777)
        self.assertEqual(self.ssh(daemon, "-K", 'test -z "$KRB5CCNAME"')[0], "gssapi-with-mic")
        daemon.wait_for_log("No credentials cached: Permission denied")

    def test_key_exchange_without_a_host_key(self):
        daemon = self.start(GSSAPI_KEX, KeylessDaemon)
        for group, name in zip(GROUPS, KEX):
            with self.subTest(group):
                output = self.assert_ticket_lasts_for_the_session(
                    daemon, f"-o GSSAPIKeyExchange=yes -o GSSAPIKexAlgorithms={group}",
                    "gssapi-keyex")
                self.assertIn(f"kex: algorithm: {name}", output)
                self.assertIn("kex: host key algorithm: null", output)

        _, output = self.ssh(daemon, "-o GSSAPIKeyExchange=yes -o RekeyLimit=100K", "wc -c",
                             input="x" * 300000)
        self.assertTrue(output.startswith("300000\n"), output)
        self.assertGreater(output.count("SSH2_MSG_NEWKEYS received"), 1)

    def test_a_principal_is_no_other_user(self):
        other = tervox.Account()
        daemon = self.start(f"{GSSAPI_KEX},curve25519-sha256\nDenyHostAfterFailure yes\n"
                            "DenyHostAfterFailureCount 1\nDenyHostsTemporarily yes")
        ways = {"gssapi-with-mic": "-K", "gssapi-keyex": "-K -o GSSAPIKeyExchange=yes"}
        for options in ways.values():
            self.assertIsNone(self.ssh(daemon, options, user=other)[0])
        self.assertIn(f"{self.user.name}@{REALM} is not authorized to log in as user {other.name}",
                      daemon.log())
        self.assertEqual(self.caches(), set())

        with open(f"{other.home}/.k5login", "w") as file:  # unless that user says so
            file.write(f"{self.user.name}@{REALM}\n")
        for method, options in ways.items():
            self.assertEqual(self.ssh(daemon, options, user=other)[0], method)

        realm.sign_on(f"{self.user.name}/admin")
        self.assertIsNone(self.ssh(daemon)[0])

    def test_an_account_is_not_the_internal_user_of_its_name(self):
        daemon = self.start(f"""EnableUserDatabase yes
                                UserDatabaseFile {FOLDER}/users
                                UserDatabaseLocalUserName {tervox.Account().name}""")
        run(f"{tervox.program('userloom')} --config {daemon.config} add -u {self.user.name} -p x")
        self.assertIsNone(self.ssh(daemon)[0])
        daemon.wait_for_log("is not authorized to log in")

    def test_a_ticket_does_not_open_an_expired_account(self):
        daemon = self.start()
        run(f"usermod -e 1970-01-02 {self.user.name}")
        self.assertIsNone(self.ssh(daemon, "-K")[0])
        daemon.wait_for_log("Authorized kerberos principal")
        self.wait_for_end(daemon)
        self.assertEqual(self.caches(), set())

    @contextlib.contextmanager
    def session(self, daemon):
        """Runs a session, and yields the path of its ticket cache."""
        with subprocess.Popen([*self.ssh_command(daemon, "-K"), "echo ${KRB5CCNAME#FILE:}; cat"],
                              text=True, stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                              stderr=subprocess.DEVNULL) as client:
            cache = client.stdout.readline().strip()
            self.assertEqual(self.caches(), {cache})
            yield cache

    def test_sigterm_destroys_the_ticket(self):
        daemon = self.start()
        with self.session(daemon):
            os.kill(daemon.sessions()[0], signal.SIGTERM)
            self.wait_for_end(daemon)
            self.assertEqual(self.caches(), set())

    def test_a_link_in_place_of_the_cache_wipes_no_file_of_root(self):
        daemon = self.start()
        victim = f"{daemon.folder}/victim"
        run(f"echo precious > {victim}")
        with self.session(daemon) as cache:
            # Root's own link, which is followed even with fs.protected_symlinks.
            run(f"ln -sf {victim} {cache}")
        daemon.wait_for_log("Destroying the kerberos credentials cache failed")
        self.assertEqual(run(f"cat {victim}"), "precious\n")

    def test_missing_libraries(self):
        other_library = glob.glob("/usr/lib/*/libz.so.1")[0]
        for name, content, logged, offered in (
                ("libgssapi_krb5.so.2", "/dev/null", "Could not load libgssapi.so;", False),
                ("libgssapi.so", other_library, "symbol from library 'libgssapi.so'", False),
                ("libkrb5.so", other_library, "Kerberos authentication will not be", True)):
            with self.subTest(name):
                folder = tempfile.mkdtemp(dir=FOLDER)
                run(f"cp {content} {folder}/{name}")
                with unittest.mock.patch.dict(os.environ, LD_LIBRARY_PATH=folder):
                    daemon = self.start()
                daemon.wait_for_log(logged)
                method, output = self.ssh(daemon)
                self.assertIsNone(method)
                self.assertEqual("publickey,password,gssapi-with-mic" in output, offered)
                options = "--accepthostkeys --pw secret --auth gssapi,password -s"
                self.keyassist(daemon.port, options, host=HOST, LD_LIBRARY_PATH=folder)


class HostileClientTest(KerberosTest):
    @contextlib.contextmanager
    def connect(self, daemon):
        with tervox.connect(daemon) as self.login:
            for number in (TOKEN, ERROR_TOKEN):
                self.login._handler_table[number] = (
                    lambda *passed, number=number: self.login.replies.put((number, passed[-1])))
            yield self.login

    def offer(self, *mechanisms, method="gssapi-with-mic"):
        """The mechanism that the server chooses."""
        self.login.request(self.user.name, method, len(mechanisms), *mechanisms)
        number, message = self.login.receive()
        self.assertEqual(number, RESPONSE)
        return message.get_binary()

    def exchange_tokens(self, method="gssapi-with-mic"):
        self.offer(KERBEROS, method=method)
        context = kerberos.client_context(MUTUAL | DELEGATE)
        self.login.send(TOKEN, context.step())
        context.step(self.login.receive()[1].get_binary())
        return context

    def send_mic(self, context, session_id):
        request = LogIn.pack(REQUEST, self.user.name, "ssh-connection", "gssapi-with-mic")
        signed = paramiko.Message().add_string(session_id).asbytes() + request.asbytes()
        self.login.send(MIC, context.get_signature(signed))

    def test_the_list_of_mechanisms(self):
        daemon = self.start()
        with self.connect(daemon) as login:
            self.assertEqual(self.offer(b"", b"\6", b"\6\x7f", SPNEGO, KERBEROS), KERBEROS)
            self.assertEqual(self.offer(KERBEROS[2:]), KERBEROS[2:])
            login.request(self.user.name, "gssapi-with-mic", 0xFFFFFFFF, b"\6")
            self.assertEqual(login.get_answer(), REFUSED)
        self.assertIn("supports 1.3.6.1.5.5.2, but", daemon.log())

    def test_only_the_mic_of_this_session_completes_a_log_in(self):
        daemon = self.start("MaximumAuthenticationRetries 0")
        with self.connect(daemon) as login:
            for name, attempt in {
                    "another session's": lambda: self.send_mic(self.exchange_tokens(), b"x" * 32),
                    "none": lambda: (self.exchange_tokens(), login.send(EXCHANGE_COMPLETE)),
                    "before the tokens": lambda: (self.offer(KERBEROS), login.send(MIC, "mic")),
                    "an empty token": lambda: (self.offer(KERBEROS), login.send(TOKEN, "")),
                    "without a key exchange":
                        lambda: login.request(self.user.name, "gssapi-keyex", "mic")}.items():
                attempt()
                self.assertEqual(login.get_answer(), REFUSED, name)
            self.send_mic(self.exchange_tokens(), login.client.session_id)
            self.assertEqual(login.get_answer(), "success")

    def test_the_deprecated_method_needs_no_mic_but_a_context(self):
        with self.connect(self.start(f"{ALL_METHODS}\nEnableDeprecatedGssapi yes")) as login:
            self.offer(KERBEROS, method="gssapi")
            login.send(EXCHANGE_COMPLETE)
            self.assertRegex(login.get_answer(), "^failure")
            self.exchange_tokens("gssapi")
            login.send(EXCHANGE_COMPLETE)
            self.assertEqual(login.get_answer(), "success")

    def test_the_ticket_is_destroyed_when_the_client_goes_on_as_another_user(self):
        other = tervox.Account()
        daemon = self.start("AuthenticationsRequired { password, gssapi-with-mic }")
        with self.connect(daemon) as login:
            self.send_mic(self.exchange_tokens(), login.client.session_id)
            self.assertRegex(login.get_answer(), "^partial")
            self.assertEqual(len(self.caches()), 1)
            self.assertRegex(login.try_password(other.name, other.password), "^partial")
        self.wait_for_end(daemon)
        self.assertEqual(self.caches(), set())


class HostileKeyExchangeTest(KerberosTest):
    def test_a_client_with_a_further_token(self):
        daemon = self.start(GSSAPI_KEX, KeylessDaemon)
        with KeyExchange.connect(daemon.port) as peer:
            context = kerberos.client_context(MUTUAL | THIRD_TOKEN)
            peer.send(peer.INIT, context.step(), peer.own_value)
            peer.send(peer.CONTINUE, context.step(peer.expect(peer.CONTINUE).get_binary()))
            complete = peer.expect(peer.COMPLETE)
            context.verify_signature(peer.hash(complete.get_binary()), complete.get_binary())
            self.assertFalse(complete.get_boolean())
            peer.expect(peer.NEWKEYS)

    def test_clients_that_are_refused(self):
        daemon = self.start(GSSAPI_KEX, KeylessDaemon)
        token = lambda flags=MUTUAL: kerberos.client_context(flags).step()
        for name, fields in {"no mutual authentication": (token(0), b"\5"),
                             "a value of one": (token(), b"\1"),
                             "no value": (token(),),
                             "half a token": (token()[:100], b"\5"),
                             "an empty token": (b"", b"\5")}.items():
            with self.subTest(name), KeyExchange.connect(daemon.port) as peer:
                peer.send(peer.INIT, *fields)
                peer.expect(peer.DISCONNECT)

    def test_servers(self):
        def host_key_and_token_apart(peer, context, token, value):
            peer.send(peer.HOSTKEY, "key")
            peer.send(peer.CONTINUE, context.step(token))
            peer.send(peer.COMPLETE, peer.own_value,
                      context.get_signature(peer.hash(value, "key")), False)

        def no_proof(peer, context, token, value):
            context.step(token)
            peer.send(peer.COMPLETE, peer.own_value, context.get_signature(peer.hash(value)), False)

        def error(peer, *_):
            peer.send(peer.ERROR, 0xD0000, 0, "no\x1b keytab", "en")

        for script, answer, message in ((host_key_and_token_apart, KeyExchange.NEWKEYS, "closed"),
                                        (no_proof, KeyExchange.DISCONNECT, "key exchange error"),
                                        (error, KeyExchange.DISCONNECT, "keytab")):
            answers = queue.Queue()

            def talk(connection):
                peer = KeyExchange(connection, is_server=True)
                init = peer.expect(peer.INIT)
                script(peer, gssapi.SecurityContext(usage="accept"), init.get_binary(),
                       init.get_binary())
                answers.put(peer.receive()[0])

            with self.subTest(script.__name__):
                output = self.fails(keyassist.serve(self, talk), "--noprompt -s", message,
                                    host=HOST)
                self.assertNotIn("\x1b", output)
                self.assertEqual(answers.get(timeout=60), answer)


class KeyassistTest(KerberosTest):
    WITH_MIC = "--noprompt --accepthostkeys --auth gssapi"
    BY_KEX = "--noprompt --auth gssapi --kex"  # would fail if it had to ask about a host key

    def test_tervoxd(self):
        daemon = self.start()
        self.keyassist(daemon.port, f"{self.WITH_MIC} -s", host=HOST)
        daemon.wait_for_log(f"gssapi-with-mic for user {self.user.name} accepted")
        self.keyassist(daemon.port, f"{self.WITH_MIC} --spn host@$(FQDN) -s")

        daemon = self.start(GSSAPI_KEX, KeylessDaemon)
        self.keyassist(daemon.port, "--noprompt -s", host=HOST)
        daemon.wait_for_log(f"gssapi-keyex for user {self.user.name} accepted")
        self.keyassist(daemon.port, "--noprompt --spn host@$(FQDN) -s")
        self.assertIn("Delegation is enabled", daemon.log())

    def test_sshd(self):
        server = self.start("GSSAPIAuthentication yes\nGSSAPIKeyExchange yes\n"
                            "GSSAPIStrictAcceptorCheck no", sshd.Sshd)
        for name in KEX:
            self.logs_in(server, f"{self.BY_KEX} {name}",
                         f"Accepted gssapi-keyex for {self.user.name}", host=HOST)
        self.logs_in(server, self.WITH_MIC, f"Accepted gssapi-with-mic for {self.user.name}",
                     host=HOST)

    def test_the_servers_principal_name(self):
        daemon = self.start(f"{GSSAPI_KEX}\nServerPrincipleName files$(PORT)@$(HOST)")
        options = "--noprompt --spn files$(PORT)@$(HOST) -s"
        self.fails(daemon.port, options, "key exchange", host=HOST)  # it has no key for that yet
        realm.add_service(f"files{daemon.port}/{HOST}")
        self.keyassist(daemon.port, options, host=HOST)
        self.fails(daemon.port, "--noprompt -s", "Key exchange failed", host=HOST)

    def test_the_next_method_follows_one_that_fails(self):
        daemon = self.start()
        realm.administer(f"addprinc -randkey other/{HOST}")
        options = "--noprompt --accepthostkeys --pw secret --auth gssapi,password -s"
        self.keyassist(daemon.port, options, host=HOST, KRB5CCNAME="FILE:/nonexistent")
        self.assertNotIn("gssapi-with-mic for user", daemon.log())
        self.keyassist(daemon.port, f"{options} --spn other@$(HOST)", host=HOST)
        self.assertIn(f"gssapi-with-mic for user {self.user.name} rejected", daemon.log())

    def test_a_kdc_that_fails_is_asked_once(self):
        questions = []
        port = keyassist.serve(self, lambda connection: questions.append(connection.recv(1)))
        config = f"{FOLDER}/krb5.conf"
        run(f"sed 's/kdc = .*/kdc = 127.0.0.1:{port}/' /etc/krb5.conf >{config}")
        self.keyassist(self.start().port, "--noprompt --accepthostkeys --pw secret "
                       "--auth gssapi,password -s", host=HOST, KRB5_CONFIG=config)
        self.assertEqual(len(questions), 1)

    def test_the_deprecated_method_only_on_request(self):
        daemon = self.start("AuthenticationsAllowed { gssapi }\nEnableDeprecatedGssapi yes")
        self.fails(daemon.port, f"{self.WITH_MIC} -s", "man-in-the-middle", host=HOST)
        self.keyassist(daemon.port, f"{self.WITH_MIC}-deprecated -s", host=HOST)

    def test_a_key_exchange_that_is_tampered_with(self):
        daemon = self.start(GSSAPI_KEX, KeylessDaemon)

        def copy(source, target):
            with contextlib.suppress(OSError):
                while data := source.recv(65536):
                    target.sendall(data.replace(b"SSH-2.0-keyassist", b"SSH-2.0-KEYASSIST"))
                target.shutdown(socket.SHUT_WR)

        def relay(client):
            with socket.create_connection(("127.0.0.1", daemon.port)) as server:
                threading.Thread(target=copy, args=(client, server), daemon=True).start()
                copy(server, client)

        self.fails(keyassist.serve(self, relay), "--noprompt -s", "invalid Message Integrity Check",
                   host=HOST)

    def test_hostile_servers(self):
        for answer, message in (((TOKEN, "token"), "invalid structure"),
                                ((ERROR_TOKEN, "token"), "invalid structure"),
                                ((RESPONSE, SPNEGO), "wasn't on our list")):
            with self.subTest(answer):
                self.fails(keyassist.serve(self, ServerThatAnswers(answer)), self.WITH_MIC, message,
                           host=HOST)


class ServerThatAnswers:
    """Offers gssapi-with-mic, and has one answer to a request for it."""

    def __init__(self, answer):
        self.answer = answer
        self._handler_table = {  # what paramiko looks up
            SERVICE_REQUEST: lambda *_: self.send(SERVICE_ACCEPT, "ssh-userauth"),
            REQUEST: lambda *passed: self.on_request(passed[-1])}

    def __call__(self, connection):
        self.transport = paramiko.Transport(connection)
        self.transport.add_server_key(paramiko.ECDSAKey.generate())
        self.transport.auth_handler = self
        self.transport.start_server(threading.Event())
        self.transport.join()

    def send(self, *fields):
        self.transport._send_message(LogIn.pack(*fields))

    def on_request(self, message):
        is_probe = message.asbytes().endswith(b"none")
        self.send(*((FAILURE, "gssapi-with-mic", False) if is_probe else self.answer))

    def abort(self):
        pass

    def is_authenticated(self):
        return False


if __name__ == "__main__":
    tervox.main()
