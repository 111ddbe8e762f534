"""Web log-ins hold across the daemon's processes, and end in all of them at once."""

import os
import re
import signal
import socket
import time

import https
import tervox
from https import BROWSER, COOKIE, PLAIN_COOKIE, Client, basic
from tervox import Account, memory_holds, run, wait_for

HOME_ONLY = "RestrictSFTPToHome yes\nHTTPSEnablePUT yes\n"


def write(name, text, mode=0o644):
    path = f"{tervox.FOLDER}/{name}"
    with open(path, "w") as file:
        file.write(text)
    os.chmod(path, mode)
    return path


def configure_user(user, options):
    """The daemon's option that gives these options to the user alone."""
    path = write("settings", options + "\n")
    return f'SubconfigurationUserMap {{ {{ users{{{user.name}}} path"{path}" }} }}'


class HttpsLoginTest(https.HttpsTest):
    def setUp(self):
        self.user = Account()
        run(f"echo {self.user.name} > {self.user.home}/name")
        self.notes = write("notes", "")
        self.note = write("note", f'#!/bin/sh\necho "$*" >> {self.notes}\n', 0o755)

    def start(self, options=""):
        self.daemon = super().start(HOME_ONLY + options)

    def read_notes(self):
        """What the triggers have written, once the sessions that run them have ended."""
        wait_for(lambda: not self.daemon.sessions(), "the end of all sessions")
        return run(f"cat {self.notes}").splitlines()

    def get_cookies(self, client, user=None):
        """Logs in, and returns the cookies that the client gets."""
        user = user or self.user
        answer = client.post("login", username=user.name, password=user.password)
        self.assertEqual(answer.status, 200)
        return answer.cookies

    def log_in(self, user=None):
        """The headers of a browser that has logged in on a connection of its own."""
        with Client(self.daemon, BROWSER) as client:
            return BROWSER | {"Cookie": f"{COOKIE}={self.get_cookies(client, user)[COOKIE]}"}

    def use(self, headers, **options):
        """A connection on which the headers have been accepted."""
        client = self.connect(self.daemon, headers, **options)
        self.assertEqual(client.request("GET", "/name").body, f"{self.user.name}\n".encode())
        return client

    def check_refused(self, client, status, text):
        # Browsers get the log-in page in place of the reason.
        answer = client.request("GET", "/name", headers={"User-Agent": None})
        cookie = client.headers["Cookie"].split("=")[0]
        self.assertEqual((answer.status, answer.cookies), (status, {cookie: ""}))
        self.assertIn(text.encode(), answer.body)
        self.assertTrue(client.is_closed())
        client.close()

    def test_cookie_serves_every_connection_until_the_log_out(self):
        run(f"echo 'umask 027' > {self.user.home}/.tervoxrc")
        logout = f'LogoutCommand {self.note} out $SessionID "$User" $SourceIP $Protocol'
        self.start(f"LoginCommand {self.note} in $SessionID\nLogoutCommand {self.note} not his\n" +
                   configure_user(self.user, logout))
        cookie, later = self.log_in(), self.log_in()
        kept = self.use(cookie)
        os.remove(f"{self.user.home}/.tervoxrc")
        with self.use(cookie) as client:
            self.assertEqual(client.request("PUT", "/new", b"x").status, 201)
        status = os.stat(f"{self.user.home}/new")
        self.assertEqual((status.st_mode & 0o777, status.st_uid),
                         (0o640, os.stat(self.user.home).st_uid))
        self.daemon.wait_for_log(r"00001: .*/new")

        token = cookie["Cookie"].split("=")[1]
        self.use({"Authorization": f"Marvoss-Software-Tervox token={token}"}).close()

        with Client(self.daemon, cookie) as client:
            answer = client.post("logout")
            self.assertEqual((answer.status, answer.cookies), (200, {COOKIE: ""}))
            self.assertTrue(client.is_closed())
        self.check_refused(kept, 401, "logged out")
        self.check_refused(Client(self.daemon, cookie), 401, "logged out")
        self.use(later).close()
        self.assertCountEqual(self.read_notes(),
                              ["in 00001", "in 00002", f"out 00001 {self.user.name} 127.0.0.1 https"])
        self.assertEqual(re.findall(r"\d+: Session for .*", self.daemon.log()),
                         [f"00001: Session for {self.user.name} ended, explicit logout"])

    def test_maintenance_keeps_out_only_new_log_ins(self):
        self.start()
        cookie = self.log_in()
        run("touch /run/nologin")
        self.addCleanup(run, "rm /run/nologin")
        for word, status, text in ((self.user.password, 503, b"Login access disabled"),
                                   ("wrong", 401, b"password is incorrect")):
            with Client(self.daemon, BROWSER) as client:
                answer = client.post("login", username=self.user.name, password=word)
                self.assertEqual(answer.status, status)
                self.assertIn(text, answer.body)
        self.use(cookie)

    def test_restart_ends_log_ins_once(self):
        self.start()
        cookie = self.log_in()
        idle, busy, unused = self.use(cookie), self.use(cookie), self.connect(self.daemon)
        upload = busy.format("PUT", "/new", b"ab")
        busy.send(upload[:-1])
        wait_for(lambda: os.path.exists(f"{self.user.home}/new"), "the upload")
        self.daemon.restart()
        self.check_refused(Client(self.daemon, cookie), 401, "logged out")
        # Otherwise a browser or a proxy would send the cookie of the next log-in on these.
        for client in idle, unused:
            self.assertTrue(client.is_closed())
        busy.send(upload[-1:])
        self.assertEqual(busy.receive().status, 201)
        self.assertTrue(busy.is_closed())

    def test_proxy_shares_a_connection_among_users(self):
        other = Account()
        run(f"echo {other.name} > {other.home}/name")
        self.start()
        client = self.connect(self.daemon)
        cookies = {user.name: self.log_in(user) for user in (self.user, other)}
        for name, cookie in [*cookies.items()] * 2:
            client.headers = cookie
            self.assertEqual(client.request("GET", "/").cookies, {})
            for _ in range(2):
                self.assertEqual(client.request("GET", "/name").body, f"{name}\n".encode())
        # After each change of users, the first GET /name is logged before the log-in.
        self.assertEqual(re.findall(r"(\d+): GET /name", self.daemon.log()),
                         ["00000", "00001", "00000", "00002"] * 2)
        client.headers = basic(self.user, "wrong")
        self.assertEqual(client.request("GET", "/name").status, 401)
        self.assertIn("00000: password for user", self.daemon.log())
        client.headers = cookie
        client.post("logout")
        self.use(cookies[self.user.name])

    def test_proxy_brings_two_passwords_in_turn(self):
        other = Account()
        run(f"echo {other.name} > {other.home}/name")
        self.start(f"LoginCommand {self.note} in\nLogoutCommand {self.note} out")
        for _ in range(2):
            with Client(self.daemon, tls=False) as client:
                for user in (self.user, other) * 3:
                    answer = client.request("GET", "/name", headers=basic(user))
                    self.assertEqual(answer.body, f"{user.name}\n".encode())
            wait_for(lambda: not self.daemon.sessions(), "the end of the connection")
        self.assertEqual(self.daemon.log().count("password for user"), 2)
        with Client(self.daemon, tls=False) as client:
            run(f"echo {self.user.name}:new | chpasswd")
            for password, status in ("secret", 401), ("new", 200), ("secret", 401):
                answer = client.request("GET", "/name", headers=basic(self.user, password))
                self.assertEqual(answer.status, status)
        self.assertEqual(self.read_notes().count("in"), 3)

    def test_trigger_ends_during_the_next_log_in(self):
        """PAM's modules switch SIGCHLD off while they run a program, here to copy 300 MB."""
        other, skeleton, rules = Account(), f"{tervox.FOLDER}/skeleton", "/etc/pam.d/tervoxd"
        run(f"""rm -r {other.home}; mkdir {skeleton}; truncate -s 300M {skeleton}/file
                cp {rules} {rules}.before
                echo session optional pam_mkhomedir.so skel={skeleton} >> {rules}""")
        self.addCleanup(run, f"mv {rules}.before {rules}; rm {other.home}/file")
        script = write("script", f"#!/bin/sh\nuntil [ -e {other.home} ]; do sleep 0.01; done\n",
                       0o755)
        self.start(configure_user(self.user, f"LoginCommand {script}"))
        with Client(self.daemon, tls=False) as client:
            for user in self.user, other:
                self.assertEqual(client.request("GET", "/", headers=basic(user)).status, 200)
        wait_for(lambda: not self.daemon.sessions(), "the end of the connection")

    def test_reload_checks_passwords_again(self):
        """A directory may have changed them unseen."""
        refused = write("refused", "")
        rules = "/etc/pam.d/tervox-httpsd"
        rule = f"auth required pam_listfile.so item=user sense=deny file={refused}"
        run(f"cp {rules} {rules}.before; sed -i '1i {rule}' {rules}")
        self.addCleanup(run, f"mv {rules}.before {rules}")
        self.start()
        with Client(self.daemon, tls=False) as client:
            for user in self.user, Account():
                client.request("GET", "/name", headers=basic(user))
        write("refused", self.user.name)
        for status in 200, 401:
            with Client(self.daemon, tls=False) as client:
                answer = client.request("GET", "/name", headers=basic(self.user))
                self.assertEqual(answer.status, status)
            self.daemon.reload(HOME_ONLY)

    def test_kept_connections_use_the_current_user_database(self):
        """A proxy keeps its connections, and sends the requests of all users on them."""
        greg, eve = Account(), Account()
        denied = write("denied", "", 0o600)
        self.start(f"""EnableDenyUsers yes
            DenyUsersFile {denied}
            EnableUserDatabase yes
            UserDatabaseFile {tervox.FOLDER}/users
            UserDatabaseLocalUserName {self.user.name}
            UserDatabaseHomeDirectory {self.user.home}""")
        userloom = f"{tervox.program('userloom')} --config {self.daemon.config}"
        run(f"{userloom} add -u {greg.name} -p old")
        steps = ((f"{userloom} password -u {greg.name} -p new", greg, "old", 401),
                 ("true", greg, "new", 200),
                 (f"{userloom} add -u {eve.name} -p hers", eve, "hers", 200),
                 (f"echo {eve.name} >{denied}", eve, "hers", 401),
                 (f"{userloom} rm -u {greg.name}", greg, "new", 401))
        kept = [self.use(basic(greg, "old"), tls=False) for _ in steps]
        for client, (change, user, password, status) in zip(kept, steps):
            run(change)
            time.sleep(1)  # a connection looks at its user's account once a second
            with self.subTest(change):
                answer = client.request("GET", "/name", headers=basic(user, password))
                self.assertEqual(answer.status, status)

    def test_kept_connections_use_the_current_unix_accounts(self):
        """By password and by cookie."""
        self.start()
        name = self.user.name
        steps = ((f"usermod -c Ann {name}", 200),
                 (f"chage -E 1 {name}", 401),
                 (f"chage -E -1 {name}; echo {name}:new | chpasswd", 401))
        kept = [[self.use(headers) for headers in (basic(self.user), self.log_in())]
                for _ in steps]
        for clients, (change, status) in zip(kept, steps):
            run(change)
            time.sleep(1)
            for client in clients:
                with self.subTest(change, headers=client.headers):
                    self.assertEqual(client.request("GET", "/name").status, status)

    def test_reload_reaches_kept_connections(self):
        self.start()
        run(f"truncate -s 32M {self.user.home}/large")
        secure, idle, busy = (self.use(basic(self.user), tls=tls) for tls in (True, False, False))
        busy.send(busy.format("GET", "/large"))
        busy.stream.peek(1)
        self.daemon.reload(f"""{HOME_ONLY}
            AccessControl {{ Login {{ AllowUsers{{*}} }} Https {{ DenyUsers{{{self.user.name}}} }} }}""")
        self.assertEqual(len(busy.receive().body), 32 << 20)
        for client in secure, idle, busy:
            self.assertTrue(client.is_closed())

    def test_reload_warns_of_addresses_that_it_leaves(self):
        self.start()
        warning = "'Tervox HTTPS' listens with other addresses or certificates"
        self.assertNotIn(warning, self.daemon.reload(""))
        self.daemon.certificate = self.daemon.authority.server("new")
        self.assertIn(warning, self.daemon.reload(""))

    def test_reload_cuts_off_no_new_connection(self):
        self.start()
        plain, secure = (self.connect(self.daemon, tls=tls) for tls in (False, True))
        with socket.create_connection(("127.0.0.1", self.daemon.port), 60) as connection:
            wait_for(lambda: len(self.daemon.sessions()) == 3, "the sessions")
            self.daemon.reload(HOME_ONLY)
            with self.daemon.context.wrap_socket(connection, server_hostname="127.0.0.1") as late:
                late.sendall(plain.format("GET", "/name", headers=basic(self.user)))
                self.assertEqual(https.read_response(late.makefile("rb")).status, 200)
        for client in plain, secure:
            self.assertEqual(client.request("GET", "/name", headers=basic(self.user)).status, 200)
            self.assertTrue(client.is_closed())

    def test_form_that_is_held_back_until_after_the_log_out(self):
        self.start()
        cookie = self.log_in()
        thief, form = self.use(cookie), b"request=delete&path=/name"
        thief.send(thief.format("POST", "/", None, https.FORM | {
            "Content-Length": len(form), "Expect": "100-continue"}))
        self.assertIn(b" 100 ", thief.stream.peek())
        self.use(cookie).post("logout")
        thief.send(form)
        self.assertEqual(thief.receive().status, 401)
        self.assertTrue(os.path.exists(f"{self.user.home}/name"))

    def test_password_decides_beside_any_cookie(self):
        other = Account()
        run(f"echo {other.name} > {other.home}/name")
        self.start()
        cookie = self.log_in()
        for user, password, status in ((self.user, "secret", 200), (other, "secret", 200),
                                       (self.user, "wrong", 401), (other, "secret", 200)):
            with Client(self.daemon, cookie | basic(user, password)) as client:
                answer = client.request("GET", "/name")
                # With a cookie, KDE's client would send no password next, and warn if the server
                # doesn't ask for one.
                self.assertEqual((answer.status, answer.cookies), (status, {}))
                self.assertEqual(answer.body == f"{user.name}\n".encode(), status == 200)
        # A log-in without a cookie ends with its connection, as no client can return to it.
        wait_for(lambda: self.daemon.log().count("ended, explicit logout") == 3, "the log-outs")
        self.use(cookie)

    def test_request_without_the_cookie_ends_no_log_in(self):
        """A browser leaves it out when it follows a link on another site, and uses any connection
        that it has."""
        self.start()
        cookie = self.log_in()
        client = self.use(cookie)
        for method, path, status in (("GET", "/name", 401), ("GET", "/.config/", 401),
                                     ("GET", "/", 200)):
            answer = client.request(method, path, headers={"Cookie": None})
            self.assertEqual((answer.status, answer.cookies), (status, {}))
            self.assertIn(b"<html", answer.body)
            self.assertEqual(client.request("GET", "/name").status, 200)
        self.assertIn(b">0<", client.post("auth-info", {"Cookie": None}).body)

        # The browser client then offers a log-in, although the connection has one.
        answer = client.post("login", {"Cookie": None}, username=self.user.name, password="secret")
        self.assertEqual(answer.status, 200)
        self.connect(self.daemon, BROWSER | {"Cookie": f"{COOKIE}={answer.cookies[COOKIE]}"}).post(
            "logout", {"Cookie": None})
        self.use(BROWSER | {"Cookie": f"{COOKIE}={answer.cookies[COOKIE]}"})
        self.use(cookie)

    def test_all_clients_but_browsers_are_asked_for_basic_credentials(self):
        """Browsers would put a dialog of their own before the page. Some file managers pretend to
        be browsers, and so does Thunderbird when it looks for a calendar or fetches one."""
        self.start()
        program = {"Sec-Fetch-Dest": "empty", "Sec-Fetch-Mode": "no-cors"}
        search = program | {"Sec-Fetch-Site": "same-origin"}
        picture = {"Sec-Fetch-Mode": "no-cors", "Sec-Fetch-Dest": "image"}
        for method, path, headers, scheme in (
                ("GET", "/name", {}, "Basic"),
                ("PROPFIND", "/name", {}, "Basic"),
                ("GET", "/name", program | {"Sec-Fetch-Site": "none"}, "Basic"),
                ("HEAD", "/name", search, "Basic"),
                ("PROPFIND", "/name", search | {"Origin": "https://localhost"}, "Basic"),
                ("GET", "/name?data", search, "Marvoss-Software-Tervox"),  # the page's downloads
                ("GET", "/name", {"Sec-Fetch-Mode": "navigate"}, "Marvoss-Software-Tervox"),
                ("GET", "/name", {"Sec-Fetch-Mode": "cors", "Sec-Fetch-Site": "same-origin"},
                 "Marvoss-Software-Tervox"),
                ("GET", "/name", picture | {"Sec-Fetch-Site": "cross-site"},
                 "Marvoss-Software-Tervox"),
                # Without TLS, browsers don't send the Sec-Fetch headers.
                ("GET", "/name", {"Upgrade-Insecure-Requests": "1"}, "Marvoss-Software-Tervox"),
                ("GET", "/name?data", {}, "Marvoss-Software-Tervox"),
                ("PROPFIND", "/name", {"Origin": "http://localhost"}, "Marvoss-Software-Tervox")):
            with self.subTest(method=method, path=path, headers=headers), \
                    Client(self.daemon, BROWSER | headers) as client:
                answer = client.request(method, path)
                self.assertEqual((answer.status, answer.headers["WWW-Authenticate"]),
                                 (401, f'{scheme} realm="Tervox"'))

        # KDE's client sends the password only when it is asked, for each request anew.
        with Client(self.daemon, BROWSER) as client:
            for headers, status in (({}, 401), (basic(self.user), 207)) * 2:
                self.assertEqual(client.request("PROPFIND", "/name", headers=headers).status, status)
        self.assertEqual(self.daemon.log().count("password for user"), 1)

    def test_password_is_wiped_while_the_connection_stays(self):
        self.user = Account(password=os.urandom(16).hex())
        run(f"echo {self.user.name} > {self.user.home}/name")
        self.start()
        credentials = basic(self.user)
        for request in (lambda client: client.post("login", username=self.user.name,
                                                   password=self.user.password),
                        lambda client: client.request("GET", "/name", headers=credentials)):
            with Client(self.daemon, BROWSER) as client:
                self.assertEqual(request(client).status, 200)
                session, = self.daemon.sessions()
                for secret in self.user.password, credentials["Authorization"].split()[1][-24:]:
                    wait_for(lambda: not memory_holds(session, secret.encode()),
                             "the end of the password")
            wait_for(lambda: not self.daemon.sessions(), "the end of the session")

    def test_cookie_of_a_removed_account_ends_although_its_number_is_reused(self):
        self.start()
        cookie = self.log_in()
        uid = os.stat(self.user.home).st_uid
        run(f"""userdel {self.user.name}; useradd -u {uid} -d {self.user.home} {self.user.name}
            echo {self.user.name}:secret | chpasswd""")
        self.check_refused(Client(self.daemon, cookie), 401, "logged out")
        self.use(self.log_in())

    def test_cookie_of_a_removed_internal_user_serves_no_namesake(self):
        namesake = Account()
        self.start(f"""EnableUserDatabase yes
            UserDatabaseFile {tervox.FOLDER}/users
            UserDatabaseLocalUserName {self.user.name}
            UserDatabaseHomeDirectory {self.user.home}""")
        userloom = f"{tervox.program('userloom')} --config {self.daemon.config}"
        run(f"{userloom} add -u {namesake.name} -p {namesake.password}")
        cookie = self.log_in(namesake)
        self.use(cookie)
        run(f"{userloom} rm -u {namesake.name}")
        self.check_refused(Client(self.daemon, cookie), 401, "logged out")

        run(f"{userloom} add -u {namesake.name} -p {namesake.password}")
        cookie = self.log_in(namesake)
        self.use(cookie)
        run(f"{userloom} rm -u {namesake.name}")
        run(f"{userloom} add -u {namesake.name} -p {namesake.password}")
        self.check_refused(Client(self.daemon, cookie), 401, "logged out")

        # A new password ends log-ins with a stolen password or cookie.
        cookie = self.log_in(namesake)
        run(f"{userloom} password -u {namesake.name} -p New-Pa55word")
        self.check_refused(Client(self.daemon, cookie), 401, "logged out")

    def test_another_address_ends_the_token(self):
        self.start()
        cookie = self.log_in()
        kept = self.use(cookie)
        self.check_refused(Client(self.daemon, cookie, source="127.0.0.2"), 452, "New IP address")
        self.check_refused(kept, 452, "New IP address")

    def test_hard_expiry(self):
        self.start("HTTPSHardExpireTimeout 0")
        cookie = self.log_in()
        self.check_refused(Client(self.daemon, cookie), 440, "has expired")
        with Client(self.daemon, cookie) as client:
            self.assertIn(b"<html", client.request("GET", "/name").body)

    def test_token_is_idle_only_while_no_request_runs(self):
        gate = f"{tervox.FOLDER}/gate"
        slow = write("slow", f'#!/bin/sh\n{self.note} "$@"\n'
                     f'until [ -e {gate} ]; do sleep 0.05; done\n', 0o755)
        self.start(f"HTTPSIdleTimeout 7\nLogoutCommand {slow} $SessionID")
        busy = self.log_in()
        wait_for(lambda: not self.daemon.sessions(), "the end of the log-in's process")
        upload = self.use(busy)
        (uploader,) = self.daemon.sessions()
        upload.send(upload.format("PUT", "/new", b"ab")[:-1])
        wait_for(lambda: os.path.exists(f"{self.user.home}/new"), "the upload")

        unused = self.log_in()
        stranger = self.use(unused)
        stranger.send(stranger.format("POST", "/", b"ab", https.FORM | {"Cookie": None})[:-1])
        self.daemon.wait_for_log("00002: Session for .* ended, idle time exceeded")
        stranger.close()
        self.assertNotIn("00001: Session for", self.daemon.log())
        # A session that begins while the master runs a trigger doesn't wait for it.
        self.check_refused(Client(self.daemon, unused), 401, "timed out")
        wait_for(lambda: len(self.daemon.sessions()) == 2, "the end of the refused session")
        open(gate, "w").close()

        os.kill(uploader, signal.SIGKILL)
        self.daemon.wait_for_log("00001: Session for .* ended, idle time exceeded")
        self.check_refused(Client(self.daemon, busy), 401, "timed out")
        self.assertEqual(self.read_notes(), ["00002", "00001"])
        run(f"sed -i '/died with status code 00009/d' {self.daemon.folder}/log/*")

    def test_other_clients_stay_logged_in_until_their_last_connection_ends(self):
        self.start(f"LogoutCommand {self.note} $NumFilesUploaded")
        with Client(self.daemon) as first:
            cookies = self.get_cookies(first)
            cookie = {"Cookie": f"{PLAIN_COOKIE}={cookies.pop(PLAIN_COOKIE)}"}
            self.assertEqual(cookies, {"home-directory": "/", "idle-timeout": "600"})
            second = self.use(cookie)
        wait_for(lambda: len(self.daemon.sessions()) == 1, "the end of the first connection")
        self.assertEqual(second.request("PUT", "/new", b"x").status, 201)
        second.close()
        self.assertEqual(self.read_notes(), ["1"])
        self.check_refused(Client(self.daemon, cookie), 401, "logged out")

    def test_wrong_passwords_ban_the_host_and_missing_ones_do_not(self):
        self.start(f"""DenyHostAfterFailure yes
            DenyHostAfterFailureCount 3
            DenyHostsTemporarily yes
            MaximumAuthenticationRetries 2
            FailedAuthCommand {self.note} "$User" """)
        with Client(self.daemon, source="127.0.0.2") as client:
            for _ in range(5):
                answer = client.request("PROPFIND", "/")
                self.assertEqual((answer.status, answer.headers["WWW-Authenticate"]),
                                 (401, 'Basic realm="Tervox"'))
            self.assertNotIn("rejected", self.daemon.log())
            client.headers = basic(self.user, "wrong")
            self.assertIn(b"password is incorrect", client.request("GET", "/name").body)
            self.assertIn(b"Maximum authentication retries", client.request("GET", "/name").body)
            self.assertTrue(client.is_closed())
        with Client(self.daemon, BROWSER, source="127.0.0.2") as client:
            answer = client.post("login", username=self.user.name, password="x")
            self.assertEqual(answer.status, 401)
        self.assertEqual(self.read_notes(), [self.user.name] * 2)
        self.assertRaises(OSError, Client, self.daemon, source="127.0.0.2")
        self.use(basic(self.user))

    def test_second_user_gets_nothing_of_the_first(self):
        other = Account()
        run(f"echo {other.name} > {other.home}/name; touch {self.user.home}/secret")
        self.start(configure_user(self.user, "HTTPSIdleTimeout 77"))
        client = self.connect(self.daemon)
        cookies = self.get_cookies(client)
        cookie = {"Cookie": f"{PLAIN_COOKIE}={cookies[PLAIN_COOKIE]}"}
        self.assertEqual(cookies["idle-timeout"], "77")
        self.assertEqual(client.request("GET", "/secret", headers=cookie).status, 200)

        client.headers = basic(other)
        self.assertEqual(client.request("PUT", "/new", b"x").status, 201)
        self.assertIn(b"<idle-timeout>600<", client.post("auth-info").body)
        self.assertEqual(os.stat(f"{other.home}/new").st_uid, os.stat(other.home).st_uid)
        self.assertEqual(client.request("GET", "/secret").status, 404)
        self.check_refused(Client(self.daemon, cookie), 401, "logged out")

        for headers in basic(other, "wrong"), basic(other, "wrong"), {"Authorization": None}:
            self.assertEqual(client.request("GET", "/name", headers=headers).status, 401)
        with self.use(self.log_in()) as client:
            nobody = {"Cookie": None, "Authorization": "Basic Og=="}
            self.assertEqual(client.request("GET", "/name", headers=nobody).status, 401)

    def test_bandwidth_limit_comes_and_goes_with_its_user(self):
        other = Account()
        run(f"truncate -s 320K {self.user.home}/file; truncate -s 32M {other.home}/file")
        self.start(configure_user(self.user, "BandwidthLimit 64"))
        client = self.connect(self.daemon)
        # At that rate, the other user's file takes more than 500 seconds.
        start = time.monotonic()
        client.send(b"".join(client.format("GET", "/file", headers=basic(user))
                             for user in (other, self.user, other)))
        self.assertEqual([client.receive().status for _ in range(3)], [200] * 3)
        self.assertTrue(2 < time.monotonic() - start < 200)

    def test_rules_about_users_hold_for_passwords_and_for_cookies(self):
        name = self.user.name
        denied = write("denied", name + "\n", 0o600)
        filters = "ConnectionFilterTableV2 { { netmask 127.0.0.1/32, access deny } }"
        self.start()
        for options, status, logged in (
                (f"EnableDenyUsers yes\nDenyUsersFile {denied}", 401, "Login access denied"),
                (f"AccessControl {{ Login {{ AllowUsers{{*}} }} Https {{ DenyUsers{{{name}}} }} }}",
                 401, "HTTPS access denied"),
                ('SFTPVirtualDirectories {\nAlias "a" { Directory "/tmp" AllowUsers{bin:home} }\n}',
                 550, "https,.*virtual roots"),
                # As if the password were wrong. A request with the cookie gets no answer.
                (configure_user(self.user, filters), (None, 401), "filtered by subconfiguration")):
            with self.subTest(options):
                self.daemon.reload(HOME_ONLY)
                cookie = self.log_in()
                self.daemon.configure(options)
                changes = self.daemon.log().count("has been changed")
                os.kill(self.daemon.pid, signal.SIGHUP)
                wait_for(lambda: self.daemon.log().count("has been changed") > changes,
                         "the reload")
                both = status if isinstance(status, tuple) else (status, status)
                for path, headers, status in zip(("/name", "/"), (cookie, basic(self.user)), both):
                    seen = len(self.daemon.log())
                    with Client(self.daemon, headers) as client:
                        client.send(client.format("GET", path))
                        self.assertEqual(client.receive().status if client.stream.peek(1) else None,
                                         status)
                    self.assertRegex(self.daemon.log()[seen:], logged)

    def test_malformed_headers_are_refused_and_no_secret_is_logged(self):
        self.user = Account(password="Pa55:word")
        run(f"echo {self.user.name} > {self.user.home}/name")
        self.start("LogTopicDebugLevel 16")
        good = basic(self.user)["Authorization"].split()[1]
        for value, logged in (("", "Unable to retrieve the method"),
                              ("Basics s3cret", "mechanism 'Basics'"),
                              ("s3cret", "mechanism 'XXXXXXXX'"),
                              ("Basic", "Unable to get the encoded string"),
                              ("Basic czNjcmV0", "does not contain a password: Basic XXXXXXXX"),
                              ("Marvoss-Software-Tervox s3cret", "Tervox XXXXXXXX"),
                              ("Negotiate czNjcmV0", "Negotiate is not supported")):
            with self.subTest(value), Client(self.daemon, {"Authorization": value}) as client:
                self.assertEqual(client.request("GET", "/name").status, 401)
                self.assertIn(logged, self.daemon.log())
        self.use({"Authorization": "basic " + good})
        cookie = self.log_in()
        self.use(cookie)
        log = self.daemon.log()
        self.assertRegex(log, r"\[RECV\] :\s+\d+ bytes")
        for secret in "s3cret", "czNjcmV0", "Pa55", good, cookie["Cookie"][-20:]:
            self.assertNotIn(secret, log)


if __name__ == "__main__":
    tervox.main()
