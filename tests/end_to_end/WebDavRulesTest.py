"""Rights, limits, records and triggers hold over HTTPS, and no failed transfer counts as done."""

import http.client
import os
import re
import signal
import socket
import time

import https
import tervox
import webdav
from tervox import FOLDER, run, wait_for

ABNORMAL = str(0xE13C008A - 2**32)


class RulesTest(webdav.WebDavTest):
    def serve_with_triggers(self, options=""):
        self.notes = f"{FOLDER}/{self.id()}"
        run(f"""printf '#!/bin/sh\\necho "$*" >> {self.notes}\\n' > {self.notes}.sh
            chmod 755 {self.notes}.sh; install -m 666 /dev/null {self.notes}""")
        events = ("Upload", "UploadFailed", "Download", "DownloadFailed", "FileRename", "FileDelete",
                  "FolderCreate", "FolderDelete")
        self.serve("".join(f"{event}Command {self.notes}.sh {event} $Filename $ErrorCode\n"
                           for event in events)
                   + f"RestrictSFTPToHome yes\nFireFileTriggersOnError no\n{options}")

    def assert_triggers(self, *expected):
        """All that have run, once the sessions have ended."""
        self.client.close()
        wait_for(lambda: not self.daemon.sessions(), "the end of the sessions")
        self.assertCountEqual(run(f"cat {self.notes}").splitlines(), expected)

    def failing(self, call, how, name):
        """Makes a system call of the session fail when it is for that file in the user's home."""
        self.expect(200, "HEAD", "/")
        [session] = self.daemon.sessions()
        return tervox.failing(session, call, how, f"{self.home}/{name}")

    def test_records_and_triggers(self):
        self.serve_with_triggers()
        self.expect(201, "MKCOL", "/d/")
        self.expect(201, "PUT", "/d/a", b"12345")
        self.expect(201, "MOVE", "/d/a", Destination="/d/b")
        self.expect(200, "GET", "/d/b")
        self.expect(404, "GET", "/d/a")
        self.expect(409, "PUT", "/d", b"x")
        # None of these is a download.
        self.expect(200, "HEAD", "/d/b")
        self.expect(207, "PROPFIND", "/d/b")
        self.expect(416, "GET", "/d/b", Range="bytes=9-")
        self.expect(204, "DELETE", "/d")
        self.assert_triggers("FolderCreate d 0", "Upload a 0", "FileRename b 0", "Download b 0",
                             "DownloadFailed a 2", "UploadFailed d 21", "FileDelete b 0",
                             "FolderDelete d 0")
        self.assertEqual(re.findall(f"{self.user.name} ((?:has acc|created|renamed|deleted).*)",
                                    self.daemon.log()),
                         [f"created directory '{self.home}/d'",
                          f"has accessed '{self.home}/d/a': 5 bytes uploaded",
                          f"renamed '{self.home}/d/a' --> '{self.home}/d/b'",
                          f"has accessed '{self.home}/d/b': 5 bytes downloaded",
                          f"deleted directory '{self.home}/d'"])

    def test_transfers_that_are_cut_off(self):
        self.serve_with_triggers()
        chunked = {"Transfer-Encoding": "chunked"}
        self.shell("echo an older version > counted")
        for name, framing, body in [("counted", {"Content-Length": 6}, b"12345"),
                                    ("chunked", chunked, b"5\r\n12345\r\n"),
                                    ("trailer", chunked, b"5\r\n12345\r\n0\r\n")]:
            with self.connect_user() as client:
                client.send(client.format("PUT", f"/{name}", None, framing) + body)
                if name != "counted":
                    wait_for(lambda: os.path.exists(f"{self.home}/{name}") and
                             self.read(name) == b"12345", "a part")
                if name == "chunked":  # by another program
                    self.shell("echo stored meanwhile > chunked")
            self.daemon.wait_for_log(f"/{name}': 5 bytes uploaded")
        self.assertFalse(os.path.exists(f"{self.home}/trailer"))

        self.shell("truncate -s 1G left shrinks")
        with self.connect_user() as client:
            client.send(client.format("GET", "/left"))
            client.stream.readline()
        self.client.send(self.client.format("GET", "/shrinks"))
        self.client.stream.peek()
        self.shell("truncate -s 0 shrinks")
        self.assertRaises(http.client.IncompleteRead, self.client.receive)
        self.assertEqual(self.read("counted"), b"an older version\n")
        self.assertEqual(self.read("chunked"), b"stored meanwhile\n")
        self.assert_triggers(f"DownloadFailed left {ABNORMAL}", f"DownloadFailed shrinks {ABNORMAL}",
                             *(f"UploadFailed {name} {ABNORMAL}"
                               for name in ("counted", "chunked", "trailer")))

    def test_client_that_has_given_up_makes_no_file(self):
        """It may have sent the file again, and another program may have taken it away."""
        self.serve()
        others = set(self.daemon.sessions())
        with self.connect_user() as client:
            (session,) = set(self.daemon.sessions()) - others
            os.kill(session, signal.SIGSTOP)
            client.send(client.format("PUT", "/order", None, {"Content-Length": 9}) + b"part")
        os.kill(session, signal.SIGCONT)
        wait_for(lambda: session not in self.daemon.sessions(), "the end of the session")
        self.assertFalse(os.path.exists(f"{self.home}/order"))

        # More than the socket's buffers take, so the server hasn't seen the end behind it yet.
        self.serve("""AutoCreateUserVirtualRootPath yes\nEnableUmaskDiscovery yes
            SFTPVirtualDirectories { Alias "own" { Directory "$HOME/$USER" AllowUsers{*} } }""")
        self.client.close()
        self.shell("echo 'touch ~/asked; sleep 4' > .profile")
        with self.connect_user() as client:
            client.send(client.format("PUT", "/own/order", None, {"Content-Length": 10**7})
                        + bytes(10**6))
            client.socket.shutdown(socket.SHUT_WR)
            wait_for(lambda: os.path.exists(f"{self.home}/asked"), "the login shell")
            wait_for(lambda: not self.daemon.sessions(), "the end of the session")
        self.assertEqual(os.listdir(f"{self.home}/{self.user.name}"), [])

    def test_the_rest_of_a_file_does_not_replace_it(self):
        """lftp sends only the rest, without being asked, after its connection has broken."""
        self.serve()
        self.shell("printf 1234 > f")
        for field in "Range", "Content-Range":
            with self.connect_user() as client:
                self.assertEqual(client.request("PUT", "/f", b"56", {field: "bytes=4-5/6"}).status, 400)
        self.assertEqual(self.read("f"), b"1234")

    def begin_upload(self, path, **headers):
        """Sends half of an upload. Returns its client, which then stays silent."""
        client = self.connect_user()
        client.send(client.format("PUT", path, None, {"Content-Length": 400_000} | headers)
                    + b"a" * 200_000)
        wait_for(lambda: os.path.exists(self.home + path) and len(self.read(path[1:])) == 200_000,
                 "the first half")
        return client

    def test_broken_upload_of_a_new_file_deletes_only_its_own_part(self):
        self.serve()
        self.begin_upload("/a", **{"If-None-Match": "*"}).close()
        wait_for(lambda: not os.path.exists(f"{self.home}/a"), "the end of the part")
        early = self.begin_upload("/b", **{"If-None-Match": "*"})
        self.shell("echo theirs > c; mv c b")
        early.close()
        self.daemon.wait_for_log("/b': 200000 bytes uploaded")
        self.assertEqual(self.read("b"), b"theirs\n")

    def test_full_disk(self):
        self.serve_with_triggers()
        run(f"mkdir {self.home}/small; mount -t tmpfs -o size=1M none {self.home}/small")
        smuggled = self.client.format("MKCOL", "/smuggled")
        self.expect(507, "PUT", "/small/a", smuggled * (3_000_000 // len(smuggled)))
        self.assertEqual(self.shell("ls small"), "")
        self.shell("head -c 600K /dev/urandom > small/a")
        self.expect(507, "COPY", "/small/a", Destination="/small/b")
        self.assertEqual(self.shell("ls small"), "a\n")
        self.shell("mkdir tree; truncate -s 3M tree/file; rm small/a")
        self.expect(507, "COPY", "/tree", Destination="/small/tree")
        self.assertEqual(self.shell("ls small/tree"), "")
        self.shell("head -c 3M /dev/urandom > large; echo old > small/old")
        self.expect(507, "COPY", "/large", Destination="/small/old")
        self.assertEqual(self.read("small/old"), b"old\n")
        self.assert_triggers("UploadFailed a 28", "FolderCreate tree 0")

    def test_close_that_fails(self):
        self.serve_with_triggers()
        self.shell("echo text > a")
        with self.failing("close", "error=EDQUOT", "b"):
            self.expect(507, "PUT", "/b", b"text")
        with self.failing("close", "error=EDQUOT", "c"):
            self.expect(507, "COPY", "/a", Destination="/c")
        self.assert_triggers("UploadFailed b 122")

    def test_listing_that_breaks_off(self):
        self.serve()
        self.shell("mkdir -p a/b; touch a/b/c")
        for method in ("PROPFIND", "COPY"):
            with self.failing("getdents64", "error=EIO:when=2", "a/b"):
                self.expect(500, method, "/a", Destination="/copy")
        # Here the answer has already begun.
        self.shell("mkdir many; cd many; touch $(seq 5000)")
        for method, path, batch in ("GET", "a/b", 2), ("PROPFIND", "many", 4):
            with self.failing("getdents64", f"error=EIO:when={batch}", path):
                self.assertRaises(http.client.IncompleteRead, self.client.request, method, "/" + path)
            self.client.close()
            wait_for(lambda: not self.daemon.sessions(), "the end of the session")
            self.client = self.connect_user()

    def test_walks_through_trees_end_with_the_session(self):
        self.serve()
        self.shell("mkdir -p a/b/c; touch a/b/f a/b/g")
        with self.failing("openat2", "error=EINTR:delay_enter=2000000:when=1", "a/b"):
            self.client.send(self.client.format("DELETE", "/a/b"))
            self.daemon.wait_for_log("DELETE /a/b")
            os.kill(self.daemon.sessions()[-1], signal.SIGTERM)
            self.daemon.wait_for_log("due to '/a/b' failing: Operation canceled")
        self.assertCountEqual(os.listdir(f"{self.home}/a/b"), "cfg")

    def test_copy_that_breaks_off_replaces_nothing(self):
        self.serve()
        self.shell("mkdir a b; touch a/new a/closed; chmod 0 a/closed; echo old > b/f")
        self.expect(403, "COPY", "/a/", Destination="/b/")
        with self.failing("openat2", "error=EINTR:delay_enter=2000000:when=1", "a"):
            self.client.send(self.client.format("COPY", "/a/", None, {"Destination": "/b/"}))
            wait_for(lambda: self.daemon.log().count("COPY /a/") == 2, "the beginning")
            os.kill(self.daemon.sessions()[-1], signal.SIGTERM)
            self.daemon.wait_for_log("to '/b': Operation canceled")
        self.assertEqual(self.shell("ls -A . b; cat b/f"), ".:\na\nb\n\nb:\nf\nold\n")

    def test_moves_to_another_disk(self):
        """Nothing happens, and the answer says what to do."""
        self.serve()
        run(f"""cd {self.home}; mkdir disk; mount -t tmpfs -o size=1M none disk
            chown {self.user.name} disk""")
        self.shell("mkdir -p tree disk/tree; echo new | tee f > tree/f; echo old | tee disk/f > disk/tree/f")
        for name in "f", "tree/":
            self.assertIn(b"another disk", self.expect(502, "MOVE", f"/{name}",
                                                       Destination=f"/disk/{name}").body)
        self.assertEqual(self.shell("cat f tree/f disk/f disk/tree/f").split(),
                         ["new", "new", "old", "old"])

    def test_a_folder_that_comes_meanwhile_is_not_replaced(self):
        self.serve("RestrictSFTPToHome yes\n")
        for path in "/mine", "/his", "/hers", "/target":
            self.expect(201, "MKCOL", path)
            self.expect(201, "PUT", f"{path}/work", b"x" * 100)
        self.expect(204, "DELETE", "/target")
        [session] = self.daemon.sessions()
        with tervox.failing(session, "rename,renameat,renameat2", "delay_enter=500000", "target"):
            self.client.send(self.client.format("MOVE", "/mine", None, {"Destination": "/target"}))
            time.sleep(0.2)
            os.rename(f"{self.home}/his", f"{self.home}/target")
            self.assertEqual(self.client.receive().status, 409)
        self.expect(201, "MKCOL", "/empty")
        with self.failing("read", "delay_enter=500000", "mine/work"):
            self.client.send(self.client.format("COPY", "/mine", None, {"Destination": "/empty"}))
            time.sleep(0.2)
            os.rename(f"{self.home}/hers", f"{self.home}/empty")
            self.assertEqual(self.client.receive().status, 409)
        self.expect(200, "GET", "/target/work")
        self.expect(200, "GET", "/empty/work")
        self.shell("mkdir void; ln -s void link")
        self.expect(204, "MOVE", "/mine", Destination="/link")
        self.expect(200, "GET", "/link/work")

    def test_a_folder_on_an_overlay_is_replaced(self):
        """On an overlay, files and folders have different device numbers."""
        self.serve()
        run(f"""cd {self.home}; mkdir low top disk; mount -t tmpfs none top
            mkdir -p top/upper top/work; chown {self.user.name} top/upper
            mount -t overlay -o lowerdir=low,upperdir=top/upper,workdir=top/work none disk""")
        self.shell("mkdir -p new disk/old/sub; echo old > disk/old/sub/f; echo new > new/f")
        self.expect(204, "COPY", "/new/", Destination="/disk/old/")
        self.assertEqual(self.shell("cd disk/old; find -type f; cat f"), "./f\nnew\n")

    def test_destination_that_appears_after_the_check(self):
        self.serve()
        self.shell("echo new > a; echo old > b")
        for method in ("COPY", "MOVE"):
            with self.failing("openat2", "error=ENOENT:when=1", "b"):
                self.expect(412, method, "/a", Destination="/b", Overwrite="F")
        with self.failing("openat2", "error=ENOENT:when=1", "b"):
            self.assertEqual(self.client.post("rename", path="/a", new_name="b").status, 403)
        self.assertEqual(self.shell("cat a b"), "new\nold\n")

    def test_names_in_the_encoding_of_the_users_locale(self):
        tervox.install_latin_locale()
        self.serve()
        self.shell("echo lang latin > .tervoxrc")
        self.expect(201, "MKCOL", "/%C3%A4")
        self.expect(201, "PUT", "/%C3%A4/a", b"text")
        self.expect(201, "COPY", "/%C3%A4/a", Destination="/%C3%A4/%C3%B6")
        self.assertEqual(self.client.post("rename", path="/ä/a", new_name="ü").status, 200)
        form = ('--x\r\nContent-Disposition: form-data; name="targetdirectory"\r\n\r\n/ä\r\n--x\r\n'
                'Content-Disposition: form-data; name="upload"; filename="ß"\r\n\r\n1\r\n--x--')
        self.expect(200, "POST", "/", form.encode(), Content_Type="multipart/form-data; boundary=x")
        self.assertCountEqual(os.listdir(self.home.encode() + b"/\xe4"), [b"\xf6", b"\xfc", b"\xdf"])

        self.assertCountEqual(self.find("/%C3%A4"),
                              ["/%C3%A4/" + name for name in ("", "%C3%B6", "%C3%BC", "%C3%9F")])
        self.assertIn('"/ä/ö">ö<', self.expect(200, "GET", "/%C3%A4").body.decode())
        # Another process takes over the log-in, and with it the user's locale.
        with self.connect(self.daemon, https.BROWSER) as first:
            token = first.post("login", username=self.user.name, password=self.user.password)
        self.client = self.connect(self.daemon, https.BROWSER | {
            "Cookie": f"{https.COOKIE}={token.cookies[https.COOKIE]}"})
        self.assertEqual(self.expect(200, "GET", "/%C3%A4/%C3%B6").headers["Content-Disposition"],
                         "attachment; filename*=UTF-8''%C3%B6")

    def test_rights_of_roots(self):
        run("""mkdir -m 777 read write drain read/d write/d drain/d; echo text > read/f; chmod 666 read/f
            ln -s ../read write/in; ln -s /etc write/out; install -m 600 /dev/null write/private""",
            cwd=FOLDER)
        self.serve(f"""SFTPVirtualDirectories {{
            Alias "write" {{ Directory "{FOLDER}/write" AllowUsers{{*}} }}
            Alias "drain" {{ Directory "{FOLDER}/drain"
              AllowUsers{{*:perm={{read,list,deletefile,deletedir}}}} }}
            Alias "read" {{ Directory "{FOLDER}/read" AllowUsers{{*:perm={{read,list}}}} }} }}
            FileExtensionsDenied {{ exe }}
            InvalidFilepathCharacters {{ 0x23 }}""")
        self.assertEqual(self.find("/"), ["/", "/write/", "/drain/", "/read/"])
        self.expect(201, "COPY", "/read/f", Destination="/write/f")
        self.expect(207, "PROPFIND", "/write/private")  # as clients do after each upload
        before = run("ls -lR read write drain", cwd=FOLDER)
        for method, path, destination in [
                ("PUT", "/read/new", None), ("PUT", "/read/f", None), ("PUT", "/write/in/f", None),
                ("DELETE", "/read/f", None), ("DELETE", "/read/d", None), ("MKCOL", "/read/e", None),
                ("MOVE", "/read/f", "/write/g"), ("COPY", "/write/f", "/read/f"),
                ("COPY", "/write/d", "/read/d"), ("GET", "/write/private", None),
                ("COPY", "/write/d", "/drain/d"), ("MOVE", "/write/d", "/drain/d"),
                ("DELETE", "//write", None), ("DELETE", "/write/x/..", None),
                ("MOVE", "/write/", "/x"), ("COPY", "/read/d", "/write/."), ("COPY", "/read/d", "/"),
                ("PUT", "/write/a.exe", None), ("PUT", "/write/a%23", None),
                ("MKCOL", "/write/a%23", None), ("MOVE", "/write/f", "/write/f.exe"),
                ("COPY", "/write/f", "/write/f.exe"), ("MKCOL", "/new", None),
                ("GET", "/.config/index.html", None), ("PUT", "/.config/index.html", None)]:
            self.expect(403, method, path, Destination=destination)
        for path in ("/write/out/passwd", "/write/../../etc/passwd", "/write/%2E%2E/etc/passwd",
                     "/write/..%5C..%5Cetc%5Cpasswd"):
            self.expect(404, "GET", path)
        self.expect(409, "PUT", "/", b"x")
        self.assertEqual(run("ls -lR read write drain", cwd=FOLDER), before)

        for path, methods in [
                ("*", "GET HEAD PUT POST DELETE PROPFIND PROPPATCH MKCOL COPY MOVE"),
                ("/write/f", "GET HEAD PUT POST DELETE PROPFIND PROPPATCH COPY MOVE"),
                ("/write/new", "PUT POST MKCOL"), ("/write", "GET HEAD POST PROPFIND PROPPATCH COPY"),
                ("/read/d", "GET HEAD POST PROPFIND PROPPATCH COPY"), ("/read/new", "POST")]:
            self.assertEqual(self.expect(200, "OPTIONS", path).headers["Allow"].split(", "),
                             ["OPTIONS", *methods.split()], path)

    def test_copy_that_lacks_a_right_keeps_the_old_tree(self):
        rights = ["read", "write", "deletefile", "deletedir", "create", "list"]
        roots = {"all": rights} | {f"no-{one}": set(rights) - {one} for one in rights}
        for name in roots:
            run(f"umask 0; mkdir -p {name}/d; echo {name} > {name}/d/f", cwd=FOLDER)
        self.serve("SFTPVirtualDirectories {" + "".join(
            f'Alias "{name}" {{ Directory "{FOLDER}/{name}" '
            f'AllowUsers{{*:perm={{{",".join(given)}}}}} }}\n'
            for name, given in roots.items()) + "}")
        cases = [("no-read", "all")] + [("all", f"no-{one}") for one in rights[1:]]
        for source, target in cases:
            self.expect(403, "COPY", f"/{source}/d/", Destination=f"/{target}/d/")
            self.assertEqual(run(f"cat {FOLDER}/{target}/d/f"), f"{target}\n")
        self.expect(204, "COPY", "/all/d/", Destination="/no-read/d/")
        self.expect(403, "COPY", "/no-list/d", Destination="/all/new")
        self.assertNotIn("COPY", self.expect(200, "OPTIONS", "/no-list/d").headers["Allow"])

    def test_umask_of_a_copy(self):
        """Nothing else has asked the login shell for it in this session."""
        self.serve("RestrictSFTPToHome yes\nEnableUmaskDiscovery yes")
        self.shell("echo umask 027 > .profile; mkdir a; touch a/f; chmod 755 a a/f")
        self.expect(201, "COPY", "/a", Destination="/b")
        self.assertEqual(self.shell("stat -c %a b b/f"), "750\n755\n")

    def test_bandwidth_limit(self):
        self.serve("RestrictSFTPToHome yes\nBandwidthLimit 200")
        data = os.urandom(900_000)
        for status, method, body in [(201, "PUT", data), (200, "GET", None)]:
            start = time.monotonic()
            answer = self.expect(status, method, "/a", body)
            self.assertGreater(time.monotonic() - start, 2)
        self.assertTrue(answer.body == data)


if __name__ == "__main__":
    tervox.main()
