"""The methods of tervox-httpsd, request by request."""

import os
import re
import time
import urllib.parse
import xml.etree.ElementTree as xml

import https
import tervox
import webdav
from tervox import FOLDER, run

ODD_NAMES = [b"a b&<c>'\".txt", b"100%41?#", "é日本".encode(), "é日本".encode()[1:], "é".encode(),
             b"\xe9", b"line\nend\x01", b"\xff\xfe", b"back\\slash", b"end "]
DATE = "Sun, 06 Nov 1994 08:49:37 GMT"


def update(properties):
    return f'<propertyupdate xmlns="DAV:"><set><prop>{properties}</prop></set></propertyupdate>'.encode()


def statuses(response):
    """The names of properties by their status."""
    return {group.find("{DAV:}status").text.split()[1]: [each.tag for each in group.find("{DAV:}prop")]
            for group in xml.fromstring(response.body).iter("{DAV:}propstat")}


class FilesTest(webdav.WebDavTest):
    def test_ranges(self):
        self.serve()
        self.expect(201, "PUT", "/a%20b.txt", b"0123456789")
        for ranges, status, expected in [
                ("0-", 206, "0123456789"), ("2-18446744073709551615", 206, "23456789"),
                ("-3", 206, "789"), ("-20", 206, "0123456789"), ("4-5, 0-3", 206, "012345"),
                ("0-8,1-2,30-", 206, "012345678"), ("-0", 416, None), ("10-", 416, None),
                # What can't be one range has no effect.
                *((other, 200, "0123456789") for other in ("0-3,5-6", "5-3", "1-2,x", "5", ""))]:
            response = self.expect(status, "GET", "/a%20b.txt", Range=f"bytes={ranges}")
            shown = f"{expected[0]}-{expected[-1]}" if expected else "*"
            self.assertEqual(response.headers["Content-Range"],
                             None if status == 200 else f"bytes {shown}/10")
            if expected:
                self.assertEqual(response.body.decode(), expected)
        self.expect(200, "GET", "/a%20b.txt", Range="lines=1-2")

        head = self.expect(200, "HEAD", "/a%20b.txt").headers
        self.assertEqual([head[name] for name in ("Content-Length", "Content-Type", "Cache-Control",
                                                  "Content-Disposition")],
                         ["10", "text/plain", "private, no-cache",
                          "attachment; filename*=UTF-8''a%20b.txt"])
        self.expect(204, "PUT", "/a%20b.txt")
        self.assertEqual(self.expect(200, "GET", "/a%20b.txt").body, b"")
        self.expect(201, "PUT", "/it's(1)")
        self.assertEqual(self.expect(200, "GET", "/it's(1)").headers["Content-Disposition"],
                         "attachment; filename*=UTF-8''it%27s%281%29")
        self.expect(200, "GET", "/a%20b.txt", Range="bytes=0-")

    def test_a_broken_download_is_resumed_only_from_the_same_file(self):
        self.serve()
        self.shell(f"echo old text > a; echo old text > b; touch -d '{DATE}' a")
        whole, rest = (200, b"old text\n"), (206, b"text\n")
        for path in ("/a", "/b"):
            head = self.expect(200, "HEAD", path).headers
            tag, date = head["ETag"], head["Last-Modified"]
            for condition, (status, text) in [
                    (tag, rest), (f"W/{tag}", whole), ('"tag"', whole),
                    # Within the same second, the file may change again and keep its date.
                    (date, rest if path == "/a" else whole), (date.replace("GMT", "UTC"), whole)]:
                answer = self.expect(status, "GET", path, Range="bytes=4-", If_Range=condition)
                self.assertEqual(answer.body, text)
        self.shell("echo new text > b; touch -d 2001-01-01 b")
        for condition in (tag, date):
            answer = self.expect(200, "GET", "/b", Range="bytes=99-", If_Range=condition)
            self.assertEqual(answer.body, b"new text\n")

    def test_file_that_the_client_has_is_not_sent_again(self):
        self.serve()
        self.shell(f"echo text > a; mkdir d; touch -d '{DATE}' a d")
        earlier, later = DATE.replace("37", "36"), DATE.replace("37", "38")
        tags = {"If_None_Match": '"x"'}
        # The later date is that of a version that an older file has replaced.
        for path, date, others, status in [("/a", DATE, {}, 304), ("/a", earlier, {}, 200),
                                           ("/a", later, {}, 200),
                                           ("/a", DATE, tags, 200), ("/d", DATE, {}, 200)]:
            answer = self.expect(status, "GET", path, If_Modified_Since=date, **others)
            self.assertEqual(answer.body == b"", status == 304)
        self.client.close()
        self.daemon.wait_for_log("Session for .* ended")
        self.assertEqual(self.daemon.log().count("/a': 5 bytes downloaded"), 3)

    def test_changes_within_one_second(self):
        self.serve()
        self.shell("echo old > a")
        old = self.expect(200, "GET", "/a").headers
        tag = self.expect(204, "PUT", "/a", b"new\n").headers["ETag"]
        for condition in ({"If_Modified_Since": old["Last-Modified"]}, {"If_None_Match": old["ETag"]}):
            self.assertEqual(self.expect(200, "GET", "/a", **condition).body, b"new\n")
        for tags in (tag, f'"x", W/{tag}'):
            self.assertEqual(self.expect(304, "GET", "/a", If_None_Match=tags).headers["ETag"], tag)
        self.assertIn(tag[1:-1], self.expect(207, "PROPFIND", "/a").body.decode())

        for method in ("PUT", "GET"):
            self.expect(412, method, "/a", If_Match=old["ETag"])
            self.expect(412, method, "/a", If_Match=f"W/{tag}")
        self.expect(412, "PUT", "/a", b"x", If_None_Match=tag)
        self.expect(204, "PUT", "/a", b"next", If_Match=f'"x", {tag}')
        self.assertEqual(self.read("a"), b"next")
        # As if written in this very second, on a file system that has whole seconds.
        self.shell("touch -d @$(($(date +%s) + 60)) a")
        self.assertNotIn("ETag", self.expect(200, "HEAD", "/a").headers)

    def test_conditions_of_changes(self):
        self.serve()
        self.shell(f"echo old > a; touch -d '{DATE}' a; mkdir d")
        before = self.shell("ls -lR")
        later, earlier = DATE.replace("1994", "1995"), DATE.replace("37", "36")
        time = update(f"<getlastmodified>{later}</getlastmodified>")
        changes = [("PUT", b"new"), ("DELETE", None), ("MKCOL", None), ("MOVE", None),
                   ("COPY", None), ("PROPPATCH", time)]
        for method, body in changes:
            for condition in ({"If_None_Match": "*"}, {"If_Match": '"x", W/"y"'},
                              {"If_Unmodified_Since": earlier}):
                self.expect(412, method, "/a", body, Destination="/b", **condition)
        self.expect(412, "PUT", "/new", b"x", If_Match="*")
        self.assertEqual(self.shell("ls -lR"), before)

        for status, path, condition in [
                (204, "/a", {"If_None_Match": '"x"'}), (204, "/a", {"If_Unmodified_Since": "x"}),
                (204, "/a", {"If_Match": " * ", "If_Unmodified_Since": earlier}),
                (201, "/b", {"If_None_Match": "*"}), (201, "/c", {"If_Unmodified_Since": earlier})]:
            self.expect(status, "PUT", path, path.encode(), **condition)
            self.assertEqual(self.read(path[1:]), path.encode())
        self.expect(204, "DELETE", "/a", If_Unmodified_Since=self.expect(200, "HEAD", "/a")
                    .headers["Last-Modified"])

    def test_requests_sent_ahead(self):
        self.serve()
        client, data = self.client, os.urandom(700_000)
        chunks = b"".join(b"%x\r\n%s\r\n" % (len(data[i:i + 9999]), data[i:i + 9999])
                          for i in range(0, len(data), 9999))
        client.send(client.format("PUT", "/a", None, {"Transfer-Encoding": "chunked"}) + chunks
                    + b"0\r\n\r\n" + client.format("PUT", "/missing/a", b"GET / HTTP/1.1\r\n\r\n")
                    + client.format("GET", "/a") * 2 + client.format("HEAD", "/b")
                    + client.format("DELETE", "/a", b"ignored") + client.format("GET", "/a"))
        answers = [client.receive(method) for method in ("PUT", "PUT", "GET", "GET", "HEAD", "", "")]
        self.assertEqual([answer.status for answer in answers], [201, 409, 200, 200, 404, 204, 404])
        self.assertTrue(answers[2].body == answers[3].body == data)

    def test_expectations(self):
        self.serve()
        waiting = {"Expect": "100-Continue", "Content-Length": 3}
        self.client.send(self.client.format("PUT", "/a", None, waiting))
        interim = b"".join(iter(self.client.stream.readline, b"\r\n"))
        self.assertTrue(interim.startswith(b"HTTP/1.1 100 Continue"))
        self.client.send(b"abc")
        self.assertEqual(self.client.receive().status, 201)

        self.expect(417, "PUT", "/a", b"x", Expect="more")
        self.expect(400, "PUT", "/a", b"x", Content_Range="bytes 0-0/3")
        self.assertEqual(self.read("a"), b"abc")
        # Whether a body follows the refusal, only the client knows.
        client = self.connect_user()
        self.assertEqual(client.request("PUT", "/missing/a", None, waiting).status, 409)
        self.assertTrue(client.is_closed())

    def test_long_body_that_is_refused(self):
        self.serve()
        size = 20 * https.MEGABYTE
        with self.connect_user() as browser:
            answer = browser.request("PUT", "/missing/a", None, https.BROWSER | {"Content-Length": size})
            self.assertEqual((answer.status, answer.headers["Connection"]), (409, "close"))
            self.assertTrue(browser.is_closed())
        # Other clients may read the answer only after they have sent everything.
        self.expect(409, "PUT", "/missing/a", bytes(size))
        self.expect(409, "PUT", "/missing/a", bytes(https.MEGABYTE), **https.BROWSER)
        self.expect(200, "HEAD", "/")

    def test_built_in_files(self):
        self.serve()
        self.shell("mkdir folder")
        page = run(f"cat {https.PAGES}/index.html").encode()
        stranger = self.connect(self.daemon, https.BROWSER)
        for path, status in [
                ("/", 200), ("/.CONFIG/index.html", 200), ("/.config/missing", 404),
                ("/.config/../../../../etc/passwd", 401), ("/.config/..%5C..%5Cx", 401),
                ("/.config//", 401), ("/folder", 401), ("/MarvossSpeedTest/1", 401)]:
            response = stranger.request("GET", path)
            self.assertEqual((response.status, response.body == page), (status, status != 404), path)
        # Browsers keep them, and ask each time whether there is a new version.
        answer = stranger.request("GET", "/.config/scripts/main.js")
        self.assertEqual(answer.headers["Cache-Control"], "private, no-cache")
        known = {"If-None-Match": answer.headers["ETag"]}
        self.expect(207, "PROPFIND", "/", Depth=0)
        for client in stranger, self.client:
            again = client.request("GET", "/.config/scripts/main.js", headers=https.BROWSER | known)
            self.assertEqual(again.status, 304)
        run(f"echo rules > {https.PAGES}/robots.txt")
        robot = self.connect(self.daemon)
        self.assertEqual(robot.request("GET", "/Robots.txt").body, b"rules\n")
        self.assertEqual(robot.request("GET", "/.config/index.html").status, 401)

        # A client with a password gets the user's own files of these names, not the server's.
        self.expect(404, "GET", "/robots.txt")
        self.shell("mkdir -p .config/app; echo mine | tee robots.txt favicon.ico > .config/app/file")
        self.assertIn("/.config/", self.find("/"))
        for path in ("/robots.txt", "/favicon.ico", "/.config/app/file"):
            self.assertEqual(self.expect(200, "GET", path).body, b"mine\n")

        for path, body in (("/folder", page), ("/.config/app/", page), ("/.config/app/file", b"mine\n")):
            self.assertEqual(self.expect(200, "GET", path, **https.BROWSER).body, body)
        self.assertEqual(self.expect(404, "GET", "/missing", **https.BROWSER).body, page)
        pattern = b"AaBbCcDdEeFfGgHhIiJjKkLlMmNnOoPpQqRrSsTtUuVvXxYyZz0123456789"
        self.assertTrue(self.expect(200, "GET", "/MarvossSpeedTest/300001").body == pattern * 5000 + b"A")
        self.expect(404, "GET", "/MarvossSpeedTest/-1")


class TreesTest(webdav.WebDavTest):
    def snapshot(self, folder):
        return self.shell(f"cd {folder}; find . -type f -printf '%p %m %Ts %s\\n' -o -type d -print"
                          " | LC_ALL=C sort")

    def test_trees(self):
        self.serve()
        self.shell("""mkdir kept tree; echo text > kept/file; cd tree
            for n in 0 3 50 120; do mkdir $n; for i in $(seq $n); do echo $i > $n/$i; done; done
            chmod 604 3/1; touch -d 2001-01-01 3/2; mkdir odd""")
        for name in ODD_NAMES:
            with open(f"{self.home}/tree/odd/".encode() + name, "wb") as file:
                file.write(name)
        self.shell("ln -s ../../kept tree/0/link; ln -s nowhere tree/0/dead; mkfifo tree/0/pipe")
        self.assertEqual(len(self.find("/tree", "infinity")), 6 + 1 + 173 + len(ODD_NAMES))
        self.assertEqual(self.find("/tree", "0"), ["/tree/"])
        self.expect(201, "COPY", "/tree/", Destination="HTTPS://elsewhere:1/new%20copy/?a#b")
        # A proxy may have ended TLS.
        self.expect(201, "MOVE", "/new%20copy", Destination="http://elsewhere/copy")
        self.assertEqual(self.snapshot("copy"), self.snapshot("tree"))
        self.assertEqual(self.daemon.log().count("was not copied"), 3)

        for count in (0, 3, 50, 120):
            names = {str(i + 1) for i in range(count)}
            self.assertEqual(set(self.find(f"/copy/{count}")[1:]),
                             {f"/copy/{count}/{name}" for name in names})
            listing = self.expect(200, "GET", f"/copy/{count}?data", **https.BROWSER).body
            self.assertEqual({entry.get("name") for entry in xml.fromstring(listing)} - {".."}, names)

        self.expect(201, "MKCOL", "/copy/put")
        for name in ODD_NAMES:
            self.expect(201, "PUT", "/copy/put/" + urllib.parse.quote(name), name)
        run("diff -r put odd", cwd=f"{self.home}/copy", errors="surrogateescape")

        # Both kinds of listing lead to each file.
        listing = self.expect(200, "GET", "/copy/odd/")
        self.assertIsNone(listing.headers["Last-Modified"])
        page = listing.body.decode()
        links = [urllib.parse.quote(xml.fromstring(link).get("href"), safe="/%")
                 for link in re.findall("<a .*?</a>", page, re.S) if ">..<" not in link]
        for addresses in (self.find("/copy/odd")[1:], links):
            self.assertCountEqual([self.expect(200, "GET", each).body for each in addresses], ODD_NAMES)

        self.shell("ln -s kept one; ln -s kept two; ln -s kept three")
        self.expect(204, "DELETE", "/one/")
        self.expect(204, "COPY", "/copy/3/", Destination="/two/")
        self.expect(204, "MOVE", "/copy/50/", Destination="/three/")
        # A user who types «mv 3 three» doesn't want to delete what «three» holds.
        for method, source, target in (("MOVE", "/copy/3", "/three"), ("MOVE", "/copy/3", "/three/"),
                                       ("COPY", "/copy/3/", "/three")):
            self.expect(403, method, source, Destination=target)
        self.expect(204, "COPY", "/copy/3/", Destination="/three/")
        self.assertEqual(self.shell("ls three"), "1\n2\n3\n")
        for path in ("/tree", "/copy/", "/two", "/three"):
            self.expect(204, "DELETE", path)
        self.assertEqual(self.shell("find; cat kept/file"), ".\n./kept\n./kept/file\ntext\n")

    def test_folder_without_a_parent(self):
        """Clients make the missing folders as soon as they get the answer."""
        self.serve()
        start = time.monotonic()
        self.expect(409, "MKCOL", "/a/b")
        self.assertLess(time.monotonic() - start, 6)

    def test_listings_show_what_can_be_fetched(self):
        self.serve("RestrictSFTPToHome yes\nHTTPChunkSizeThreshold 0")
        self.shell("""mkdir -p top/real; cd top; echo text > real/file; ln -s real folder; ln -s .. up
            ln -s real/file "Ann's plan"; ln -s nowhere dead; ln -s self self; ln -s /etc out
            mkfifo pipe""")
        for depth, below in ("1", []), ("infinity", ["/top/real/file"]):
            self.assertCountEqual(self.find("/top", depth), below + [
                "/top/", "/top/real/", "/top/folder/", "/top/up/", "/top/Ann's%20plan"])
        # A folder that can't be read must not look empty.
        self.shell("mkdir -m 0 top/closed")
        self.assertRegex(self.expect(207, "PROPFIND", "/top", Depth="infinity").body,
                         b"closed/</D:href><D:status>HTTP/1.1 403 Forbidden<")
        self.shell("rmdir top/closed")
        page = self.expect(200, "GET", "/top").body.decode()
        self.assertCountEqual(re.findall('(\\S+)  <a href="(.*?)">', page), [
            *(("&lt;DIR&gt;", f"/top/{name}/") for name in ("..", "real", "folder", "up")),
            ("5", "/top/Ann's plan")])

    def test_refusals_destroy_nothing(self):
        for options in ("RestrictSFTPToHome yes", ""):
            self.serve(options)
            top = "" if options else self.home
            self.shell("mkdir -p a/b closed fixed/d; echo 1 > a/b/f; echo 2 > g; chmod 0 closed\n"
                       "echo 3 > fixed/d/f; chmod 555 fixed; ln -s a link; ln -s g to-g")
            before = run("ls -lR", cwd=self.home)
            for status, method, source, destination, overwrite in [
                    (403, "COPY", "/a", "/a", "T"), (403, "COPY", "/a/b/", "/a/", "T"),
                    (403, "COPY", "/a", "/a/b", "T"), (403, "COPY", "/a", "/link/b", "T"),
                    (403, "COPY", "/link/b/", "/a/", "T"), (403, "COPY", "/g", "/g", "T"),
                    (403, "COPY", "/a/", "/fixed/d/", "T"), (403, "COPY", "/closed/", "/a/", "T"),
                    (403, "COPY", "/g", "/a", "T"),
                    (403, "MOVE", "/a", "/g", "T"), (403, "MOVE", "/a", "/a/b/c", "T"),
                    (403, "MOVE", "/a", "/link/c", "T"), (403, "MOVE", "/a/b/", "/a/", "T"),
                    (403, "MOVE", "/to-g", "/g", "T"), (403, "COPY", "/to-g", "/g", "T"),
                    (403, "COPY", "/g", "/to-g", "T"),
                    (412, "COPY", "/g", "/a/b/f", "F"), (404, "MOVE", "/missing", "/g", "F"),
                    (404, "MOVE", "/missing", "/g", "T"), (409, "COPY", "/g", "/missing/g", "T"),
                    (409, "MOVE", "/g", "/missing/g", "T"), (400, "COPY", "/g", "/h", "x"),
                    (400, "COPY", "/g", "/a/b/f%00x", "T"), (400, "COPY", "/g", "/a/b/f#2", "T"),
                    (400, "MOVE", "/g", "/100%", "T"), (404, "MOVE", "/g/", "/h", "T")]:
                self.expect(status, method, top + source, Destination=top + destination,
                            Overwrite=overwrite)
            for status, destination in [(403, "https://host"), (403, "http://host?/x"),
                                        (403, "/a/.."), (400, "x"), (400, "ftp://host/x")]:
                for method in ("COPY", "MOVE"):
                    self.expect(status, method, top + "/a", Destination=destination)
            for status, path in [(403, "/"), (403, "//"), (403, "/a/../.."), (400, "g"), (400, "*"),
                                 (400, top + "/g%00x"), (404, top + "/a/..%5Cg"), (404, top + "/g/")]:
                self.client = self.connect_user()
                self.expect(status, "DELETE", path)
            self.assertEqual(run("ls -lR", cwd=self.home), before)

    def test_mounts_that_show_one_folder_twice(self):
        """Making room for the copy must not destroy its source, by whatever name that is reached."""
        self.serve()
        self.shell("mkdir -p a/b/c same below 'ab ove/in'; echo 1 > a/b/c/f; echo 2 > a/b/g; mkdir far")
        for source, place in [("a", "same"), ("a/b", "below"), ("a/b", "'ab ove/in'")]:
            run(f"mount --bind {source} {place}", cwd=self.home)
            self.addCleanup(run, f"umount {self.home}/{place}")
        before = run("ls -lR a same below ab*", cwd=self.home)
        for source, destination in [
                ("/a", "/same"), ("/same/b", "/a"), ("/a/b", "/same"), ("/below", "/a"),
                ("/below/c", "/a"), ("/a/b", "/ab%20ove"), ("/a/b/c", "/ab%20ove"),
                ("/a/b/g", "/below/g")]:
            for method in ("COPY", "MOVE"):
                self.expect(403, method, source, Destination=destination)
            self.assertEqual(run("ls -lR a same below ab*", cwd=self.home), before)

        # Of two mounts, the one that holds the other may be the younger one.
        self.shell("mkdir old young view")
        run("""mount -t tmpfs none old; mkdir -p old/x/y; echo 3 > old/x/y/f
            mount -t tmpfs none young; mkdir young/old; mount --move old young/old
            mount --bind young/old/x/y view; chown -R --reference=. old young""", cwd=self.home)
        self.addCleanup(run, f"cd {self.home}; umount view young/old young")
        self.expect(403, "COPY", "/view", Destination="/young/old/x")
        self.assertEqual(self.read("view/f"), b"3\n")

        self.expect(204, "COPY", "/below", Destination="/far")
        self.expect(201, "COPY", "/a", Destination="/below/c/copy")
        self.assertEqual(self.shell("cd a/b/c/copy; find . | sort; cat /dev/null ../f"),
                         ".\n./b\n./b/c\n./b/c/f\n./b/g\n1\n")

    def test_partial_failures_are_failures(self):
        self.serve()
        self.shell("mkdir -p a/closed; for f in 1 2 3; do echo $f > a/$f; done; chmod 0 a/2 a/closed")
        self.expect(403, "COPY", "/a", Destination="/a/copy")
        self.assertEqual(self.shell("ls a/copy"), "1\n3\n")
        self.daemon.wait_for_log("Failed to copy file '/a/2' to '/a/copy/2': Permission denied")
        self.expect(403, "DELETE", "/a")
        self.daemon.wait_for_log("Failed to delete '/a' due to '/a/closed' failing: Permission")

        self.shell("mkdir -p " + "d/" * 300)
        for method in ("COPY", "PROPFIND"):
            self.expect(403, method, "/d", Destination="/e")


class PropertiesTest(webdav.WebDavTest):
    def test_find(self):
        self.serve()
        self.shell(f"echo text > a.txt; touch -d '{DATE}' a.txt")
        request = b"""<propfind xmlns="DAV:" xmlns:Z="urn:z"><prop>
            <getlastmodified/><Z:a/><getcontentlength/><resourcetype/></prop></propfind>"""
        self.assertEqual(self.expect(207, "PROPFIND", "/a.txt", request).body.decode(), (
            '<?xml version="1.0" encoding="utf-8"?><D:multistatus xmlns:D="DAV:">'
            '<D:response xmlns:Z="urn:z"><D:href>/a.txt</D:href><D:propstat><D:prop>'
            f"<D:getcontentlength>5</D:getcontentlength><D:getlastmodified>{DATE}</D:getlastmodified>"
            "<D:resourcetype/></D:prop><D:status>HTTP/1.1 200 OK</D:status></D:propstat>"
            "<D:propstat><D:prop><Z:a/></D:prop><D:status>HTTP/1.1 404 Not Found</D:status>"
            "<D:responsedescription>The property does not exist. </D:responsedescription>"
            "</D:propstat></D:response></D:multistatus>"))

        def ask(status, content):
            return self.expect(status, "PROPFIND", "/a.txt",
                               f'<x:propfind xmlns:x="DAV:">{content}</x:propfind>'.encode())

        self.assertEqual(len(statuses(ask(207, "<x:propname/>"))["200"]), 7)
        rivals = '<x:allprop/><x:prop><D:a xmlns:D="1"/><b xmlns="2"/><c/><d xmlns="3"/></x:prop>'
        self.assertEqual(statuses(ask(207, rivals))["404"], ["{1}a", "{2}b", "c", "{3}d"])
        # The file system doesn't tell when a file was created.
        self.assertEqual(len(statuses(ask(207, "<x:allprop/>"))["200"]), 6)
        for content, expected in [
                ("<x:creationdate/><x:displayname/><x:getetag/>",
                 {"200": ["{DAV:}displayname", "{DAV:}getetag"], "404": ["{DAV:}creationdate"]}),
                ("<x:quota-used-bytes/>", {"404": ["{DAV:}quota-used-bytes"]}), ("", {"200": []}),
                # davix asks so.
                ("<x:getetag><x:a/>1</x:getetag>", {"200": ["{DAV:}getetag"]})]:
            self.assertEqual(statuses(ask(207, f"<x:prop>{content}</x:prop>")), expected)
        # An unknown type isn't sent: file managers would use it instead of looking at the name.
        self.shell("touch a.pdf")
        self.assertNotIn(b"getcontenttype", self.expect(207, "PROPFIND", "/a.pdf").body)
        for content in ("", "<", "<x:prop><a/></x:prop><x:propname/>", "<x:allprop/><x:propname/>"):
            ask(400, content)

    def test_patch(self):
        self.serve()
        self.shell("echo text > a; mkdir folder")
        time = f"<getlastmodified>{DATE}</getlastmodified>"
        modified, name = ["{DAV:}getlastmodified"], ["{DAV:}displayname"]
        for properties, expected in [(time + "<displayname/>", {"403": name, "424": modified}),
                                     (time.replace("GMT", "UTC"), {"403": modified}),
                                     (time + time.replace("GMT", "UTC"), {"403": modified * 2}),
                                     (time, {"200": modified})]:
            for path in ("/a", "/folder"):
                answer = self.expect(207, "PROPPATCH", path, update(properties))
                self.assertEqual(statuses(answer), expected)
                self.assertEqual(os.stat(self.home + path).st_mtime == 784111777, "200" in expected)
        self.assertEqual(self.read("a"), b"text\n")
        self.expect(404, "PROPPATCH", "/missing", update(time))
        for body in (None, b"<a/>", update("")):
            self.expect(400, "PROPPATCH", "/a", body)

    def test_long_answers_are_made_as_they_are_read(self):
        self.serve(kind=https.MeasuredDaemon)
        self.shell("touch $(seq 400)")
        self.find("/")
        [session] = self.daemon.sessions()
        before = https.get_peak_memory(session)
        self.client.send(self.client.format("PROPFIND", "/", (
            f'<propfind xmlns="DAV:"><allprop/><prop><{"n" * 200_000}/></prop></propfind>').encode())
                         + self.client.format("MKCOL", "/next"))
        self.client.stream.peek()
        # The answer isn't written into a temporary file first.
        self.assertNotIn("(deleted)", run(f"ls -l /proc/{session}/fd || true"))
        self.assertEqual(self.connect_user().request("HEAD", "/next").status, 404)
        self.assertEqual(len(xml.fromstring(self.client.receive().body)), 401)
        self.assertEqual(self.client.receive().status, 201)
        self.assertLess(https.get_peak_memory(session) - before, 12 * https.MEGABYTE)

    def test_hostile_xml(self):
        self.serve()
        self.shell("touch $(seq 500)")
        self.expect(400, "PROPFIND", "/", b"<a>" * 300_000)
        # A small request for an answer of gigabytes.
        names = f'<x:prop xmlns:n="{"n" * 500_000}"><n:a/></x:prop>'
        self.expect(403, "PROPFIND", "/", f'<x:propfind xmlns:x="DAV:"><x:allprop/>{names}</x:propfind>'.encode())

        deep = b"<a>" * 1_000_000
        for method, body, framing in [
                ("PROPFIND", deep, {}), ("PROPPATCH", b"", {"Content-Length": 2**64 - 1}),
                ("PROPPATCH", b"1\r\nx\r\n" * (2**20 + 1),
                 {"Transfer-Encoding": "chunked", "Content-Length": None})]:
            client = self.connect_user()
            self.assertEqual(client.request(method, "/", body, framing).status, 413)
            self.assertTrue(client.is_closed())


if __name__ == "__main__":
    tervox.main()
