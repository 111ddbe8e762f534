"""One file, and several who write it: by any protocol, each learns whether his upload is there."""

import contextlib
import ctypes
import ftplib
import mmap
import os
import select
import signal
import socket
import time
from concurrent.futures import ThreadPoolExecutor

import paramiko

import ftps
import https
import tervox
import webdav
from tervox import run, wait_for

HALF = 200_000
WHOLE = b"later" * 60_000
NEW = {"If-None-Match": "*"}


class Upload:
    """Half of it is sent. finish() sends the rest, and answers whether all was well."""

    def __init__(self, test, name, user=None):
        self.user, self.name = user or test.user, name
        self.begin(test)


class Sftp(Upload):
    source = "127.0.0.1"

    def begin(self, test):
        transport = paramiko.Transport(socket.create_connection(
            ("127.0.0.1", test.ssh_daemon.port), source_address=(self.source, 0)))
        test.addCleanup(transport.close)
        transport.connect(username=self.user.name, password=self.user.password)
        self.file = transport.open_sftp_client().open(self.name, "w")
        self.file.write(b"a" * HALF)

    def finish(self):
        try:
            self.file.write(b"a" * HALF)
            # Its own close() hides what the server answers.
            self.file.sftp._request(paramiko.sftp.CMD_CLOSE, self.file.handle)
        except OSError:
            return False
        return True


class SftpByOtherLine(Sftp):
    source = "127.0.0.9"


class Scp(Upload):
    def begin(self, test):
        transport = paramiko.Transport(("127.0.0.1", test.ssh_daemon.port))
        test.addCleanup(transport.close)
        transport.connect(username=self.user.name, password=self.user.password)
        self.channel = transport.open_session()
        self.channel.exec_command(f"scp -t {self.name}")
        self.channel.sendall(f"C0644 {2 * HALF} x\n".encode() + b"a" * HALF)

    def finish(self):
        self.channel.sendall(b"a" * HALF + b"\0")
        self.channel.shutdown_write()
        return self.channel.makefile().read() == b"\0\0\0"


class Ftps(Upload):
    def begin(self, test):
        test.daemon = test.ftp_daemon
        self.client = test.connect()
        self.client.login(self.user.name, self.user.password)
        self.client.prot_p()
        self.client.voidcmd("TYPE I")
        self.data = self.client.transfercmd(f"STOR {self.name}")
        self.data.sendall(b"a" * HALF)

    def finish(self):
        with contextlib.suppress(OSError):
            self.data.sendall(b"a" * HALF)
        self.data.close()
        try:
            return self.client.voidresp()[:3] == "226"
        except ftplib.Error:
            return False


class Put(Upload):
    headers = {}

    def begin(self, test):
        self.client = test.open_https(self.user)
        self.client.send(self.client.format("PUT", self.name, None,
                                            {"Content-Length": 2 * HALF} | self.headers) + b"a" * HALF)

    def finish(self):
        self.client.send(b"a" * HALF)
        return self.client.receive().status in (201, 204)


class PutNew(Put):
    headers = NEW


class UploadsTest(ftps.FtpsTest):
    def setUp(self):
        self.user = tervox.Account()
        self.home = self.user.home
        options = "RestrictSFTPToHome yes\n"
        self.ssh_daemon = self.start(options)
        self.ftp_daemon = self.start(options, ftps.Ftpsd)
        self.https_daemon = self.start(options + webdav.WRITING, https.Daemon)

    def open_https(self, user=None):
        client = https.Client(self.https_daemon, https.basic(user or self.user))
        self.addCleanup(client.close)
        return client

    def read(self, name):
        with open(self.home + name, "rb") as file:
            return file.read()

    def begin(self, kind, name, user=None):
        upload = kind(self, name, user)
        wait_for(lambda: os.path.exists(self.home + name) and len(self.read(name)) == HALF,
                 "the first half")
        return upload

    def put_whole(self, kind, name, content=WHOLE):
        """With a client of everyday use."""
        local = self.enterContext(open(f"{tervox.FOLDER}/{self.id()}", "wb+"))
        local.write(content)
        local.flush()
        user = f"{self.user.name}:{self.user.password}"
        url = {Sftp: f"sftp://127.0.0.1:{self.ssh_daemon.port}",
               Scp: f"scp://127.0.0.1:{self.ssh_daemon.port}",
               Ftps: self.ftp_daemon.url(implicit=False),
               Put: self.https_daemon.url}[kind]
        run(f"curl -sSfk --ssl-reqd -m 60 -u {user} -T {local.name} {url}{name}")

    def test_later_upload_has_the_file(self):
        kinds = Sftp, Scp, Ftps, Put
        for earlier in (*kinds, PutNew):
            for later in kinds:
                with self.subTest(earlier=earlier.__name__, later=later.__name__):
                    name = f"/{earlier.__name__}-{later.__name__}"
                    upload = self.begin(earlier, name)
                    self.put_whole(later, name)
                    self.assertFalse(upload.finish())
                    self.assertTrue(self.read(name) == WHOLE)
                    if earlier is Put:  # rclone deletes it then, and a user does so again
                        self.assertEqual([self.open_https().request("DELETE", name).status
                                          for _ in range(2)], [409, 204])

    def test_who_has_fetched_a_file_may_delete_it(self):
        """Though his log-in's earlier upload has failed: others send, and this one fetches."""
        for kind in Sftp, Put:
            with self.subTest(kind.__name__):
                upload = self.begin(Put, "/order")
                self.put_whole(Sftp, "/order")
                self.assertFalse(upload.finish())
                if kind is Put:
                    self.assertEqual(self.open_https().request("GET", "/order").body, WHOLE)
                else:
                    sftp = Sftp(self, "/other").file.sftp
                    with sftp.open("/order") as file:
                        self.assertEqual(file.read(), WHOLE)
                self.assertEqual(self.open_https().request("DELETE", "/order").status, 204)

    def test_device_whose_line_was_dead(self):
        """It deletes the old file each time, and then gives the new one its name."""
        other, dead = Sftp(self, "/other").file.sftp, self.begin(Sftp, "/new")
        for number in range(3):
            self.put_whole(Sftp, "/new", WHOLE)
            if number == 0:
                self.assertFalse(dead.finish())
            else:
                other.remove("/sales")
            other.rename("/new", "/sales")

    def test_file_that_was_written_before_the_later_one(self):
        """Some mounts write by several connections, and go on before a file is closed."""
        other = Sftp(self, "/other").file.sftp
        earlier = self.begin(Sftp, "/file").file
        self.put_whole(Sftp, "/file")
        other.remove("/file")
        earlier.sftp._request(paramiko.sftp.CMD_CLOSE, earlier.handle)
        self.put_whole(Sftp, "/file")
        other.remove("/file")

    def test_empty_file_over_an_empty_one(self):
        """Such files are signs for others, who go by their time."""
        for kind in Sftp, Scp, Ftps, Put:
            with self.subTest(kind=kind.__name__):
                run(f"install -o {self.user.name} /dev/null {self.home}/sign")
                os.utime(f"{self.home}/sign", (1, 1))
                self.put_whole(kind, "/sign", b"")
                self.assertGreater(os.stat(f"{self.home}/sign").st_mtime, 1)

    def test_client_that_edits_a_file(self):
        """He opens it to read and write, as mounts do, and shares it with others who do so."""
        def edit(name):
            transport = paramiko.Transport(("127.0.0.1", self.ssh_daemon.port))
            self.addCleanup(transport.close)
            transport.connect(username=self.user.name, password=self.user.password)
            return transport.open_sftp_client().open(name, "r+")

        upload = self.begin(PutNew, "/part")
        with edit("/part") as file, edit("/part") as other:
            upload.client.close()
            wait_for(lambda: not self.https_daemon.sessions(), "the end of the upload")
            file.write(b"bc")
            other.write(b"d")
            other.sftp.truncate("/part", HALF - 1)
            file.write(b"e")
        self.assertTrue(self.read("/part") == b"dce" + b"a" * (HALF - 4))

        upload = self.begin(Put, "/whole")
        with edit("/whole") as file:
            for offset in (HALF, 0):
                file.seek(offset)
                file.write(b"b")
        self.assertFalse(upload.finish())
        self.assertTrue(self.read("/whole") == b"b" + b"a" * (HALF - 1) + b"b")

    def test_file_that_is_emptied_meanwhile(self):
        upload, other = self.begin(Put, "/file"), Sftp(self, "/other")
        other.file.sftp.truncate("/file", 0)
        self.assertFalse(upload.finish())
        other.file.sftp.truncate("/other", HALF)  # by the client who uploads it
        self.assertTrue(other.finish())
        with other.file.sftp.open("/log", "a") as log:
            log.write(b"one")
            self.put_whole(Sftp, "/log")
            log.write(b"two")
        self.assertTrue(self.read("/log") == WHOLE + b"two")

    def test_file_that_is_gone_at_the_end(self):
        for kind in Scp, Ftps, Put, PutNew:
            for gone in os.unlink, lambda name: os.rename(self.home + "/other", name):
                with self.subTest(kind.__name__, gone=gone):
                    with open(self.home + "/other", "w"):
                        pass
                    upload = self.begin(kind, "/file")
                    gone(self.home + "/file")
                    self.assertFalse(upload.finish())
                    run(f"rm -f {self.home}/file")
        client = self.connect()
        client.login(self.user.name, self.user.password)
        client.prot_p()
        data = client.transfercmd("STOR /taken")  # by a job that waits for such a mark
        wait_for(lambda: os.path.exists(self.home + "/taken"), "the mark")
        os.unlink(self.home + "/taken")
        data.close()
        self.assertEqual(client.voidresp()[:3], "226")
        upload = self.begin(Sftp, "/temporary")
        os.unlink(self.home + "/temporary")
        self.assertTrue(upload.finish())
        # Lists over HTTPS don't show it, so some clients take its folder for an empty one.
        run(f"install -d -o {self.user.name} {self.home}/folder")
        upload, client = self.begin(Sftp, "/folder/new"), self.open_https()
        client.request("PROPFIND", "/folder")
        self.assertEqual(client.request("DELETE", "/folder").status, 409)
        self.assertTrue(upload.finish())
        self.assertEqual(client.request("DELETE", "/folder").status, 409)
        client.request("PROPFIND", "/folder")
        self.assertEqual(client.request("DELETE", "/folder").status, 204)

    def test_list_that_began_before_the_upload(self):
        run(f"install -d -o {self.user.name} {self.home}/folder")
        client = self.open_https()
        client.request("PROPFIND", "/folder")
        session = self.https_daemon.sessions()[-1]
        # The second time, the file is there, and deleted meanwhile.
        for call in ("getdents64", f"{self.home}/folder"), ("newfstatat", "new"):
            with self.subTest(call):
                with tervox.failing(session, call[0], "delay_enter=500000", call[1]):
                    client.send(client.format("PROPFIND", "/folder"))
                    time.sleep(0.2)
                    run(f"rm -f {self.home}/folder/new")
                    upload = self.begin(Sftp, "/folder/new")
                    self.assertNotIn(b"new", client.receive().body)
                self.assertTrue(upload.finish())

    def test_job_that_takes_files_away_fetches_what_is_being_replaced(self):
        """lftp fetches no file that is listed as empty, and deletes it all the same."""
        run(f"""cd {self.home}; install -d -o {self.user.name} out
            head -c 200000 /dev/zero >out/a; echo old >out/z; chown {self.user.name} out/*""")
        client = self.open_ftps()
        with client.transfercmd("STOR out/z") as data, ThreadPoolExecutor() as pool:
            job = pool.submit(run, f"""timeout 100 lftp --norc -c 'set ssl:verify-certificate no
                set ftp:ssl-force yes; set net:limit-rate 200000
                open -u {self.user.name},{self.user.password} {self.ftp_daemon.url(implicit=False)}
                mirror --Remove-source-files out {tervox.FOLDER}/in'""")
            wait_for(lambda: os.path.exists(f"{tervox.FOLDER}/in/a"), "the job")
            data.sendall(b"new")
            data.unwrap()
            data.close()
            client.voidresp()
            job.result()
        self.assertEqual(run(f"cat {tervox.FOLDER}/in/z"), "new")

    def test_script_finds_a_file_that_was_renamed_meanwhile(self):
        notes, script = f"{tervox.FOLDER}/notes", f"{tervox.FOLDER}/script"
        run(f"""touch {notes}; printf '#!/bin/sh\nwc -c "$1" >>{notes}\n' >{script}; chmod 755 {script}""")
        for daemon in self.ssh_daemon, self.ftp_daemon, self.https_daemon:
            daemon.reload(f"RestrictSFTPToHome yes\n{webdav.WRITING}\nUploadCommand {script} $P")
        for kind in Sftp, Scp, Ftps, Put:
            with self.subTest(kind.__name__):
                upload = self.begin(kind, "/first")
                os.rename(f"{self.home}/first", f"{self.home}/{kind.__name__}")
                self.assertTrue(upload.finish())
                wait_for(lambda: f"{2 * HALF} {self.home}/{kind.__name__}\n" in run(f"cat {notes}"),
                         "the script")

    def test_copy_is_an_upload_too(self):
        client = self.open_https()
        self.assertEqual(client.request("PUT", "/source", b"a" * 2 * HALF).status, 201)
        (session,) = self.https_daemon.sessions()
        run(f"install -o {self.user.name} /dev/null {self.home}/copy")
        pausing = "read", "error=EINTR:signal=SIGSTOP:when=2", f"{self.home}/source"
        with tervox.failing(session, *pausing):
            client.send(client.format("COPY", "/source", None, {"Destination": "/copy"}))
            wait_for(lambda: self.read("/copy"), "a part")
            self.put_whole(Sftp, "/copy")
            os.kill(session, signal.SIGCONT)
            self.assertEqual(client.receive().status, 409)
        self.assertTrue(self.read("/copy") == WHOLE)
        upload = self.begin(Ftps, "/copy2")
        self.assertEqual(client.request("COPY", "/source", None, {"Destination": "/copy2"}).status, 204)
        self.assertFalse(upload.finish())
        self.assertTrue(self.read("/copy2") == b"a" * 2 * HALF)

    def test_dead_line(self):
        """The client is gone, and the server doesn't know."""
        key = tervox.make_key()
        self.user.add_key(run(f"cat {key}.pub"), "authorized_keys")
        with open(f"{tervox.FOLDER}/whole", "wb") as local:
            local.write(b"a" * HALF + WHOLE)
        upload = self.begin(Sftp, "/file")
        run(f"sftp -qb - -F /dev/null -o GSSAPIAuthentication=no -o StrictHostKeyChecking=no "
            f"-o UserKnownHostsFile=/dev/null -i {key} -P {self.ssh_daemon.port} "
            f"{self.user.name}@127.0.0.1", input=f"reput {local.name} file\n", timeout=60)
        self.assertFalse(upload.finish())  # it was alive after all
        self.assertTrue(self.read("/file") == b"a" * HALF + WHOLE)

        # What is left of a new file goes with its upload, unless somebody else has written to it.
        stale = [self.begin(PutNew, name) for name in ("/part", "/sent", "/edited")]
        self.put_whole(Sftp, "/sent")
        with open(f"{self.home}/edited", "r+b") as file:
            file.write(b"b")
        for upload in stale:
            upload.client.close()
        wait_for(lambda: not self.https_daemon.sessions(), "the end of the uploads")
        self.assertFalse(os.path.exists(f"{self.home}/part"))
        self.assertTrue(self.read("/sent") == WHOLE)
        self.assertEqual(self.read("/edited"), b"b" + b"a" * (HALF - 1))

    def test_appending_after_a_break(self):
        """The disk is slow, and the server still has a part of what came before the break."""
        whole = 2_000_000

        def slow(daemon, name):
            (session,) = daemon.sessions()
            return tervox.failing(session, "pwrite64", "delay_enter=20000", self.home + name)

        def open_sftp():
            file = Sftp(self, "/other").file.sftp.open("/sftp", "a")
            file.set_pipelined(True)
            return file

        run(f"install -o {self.user.name} /dev/null {self.home}/sftp")
        file = open_sftp()
        with slow(self.ssh_daemon, "/sftp"):
            file.write(b"a" * whole)
            file.sftp.sock.get_transport().sock.close()
            with open_sftp() as file:
                file.write(b"a" * (whole - file.tell()))
        self.assertEqual(len(self.read("/sftp")), whole)

        self.daemon = self.ftp_daemon
        client = self.log_in()
        client.put("STOR /ftps", b"")
        with slow(self.ftp_daemon, "/ftps"):
            data = client.transfercmd("APPE /ftps")
            data.sendall(b"a" * whole)
            wait_for(lambda: self.read("/ftps"), "the first write")
            data.close()
            client.close()
            client = self.log_in()
            client.put("APPE /ftps", b"a" * (whole - client.size("/ftps")))
        self.assertEqual(len(self.read("/ftps")), whole)

        # The line was dead when he went on, and delivers the rest when he has done so again.
        early, client = self.log_in(), self.log_in()
        self.assertEqual(early.size("/ftps"), whole)
        data = early.transfercmd("APPE /ftps")
        time.sleep(2.1)
        self.assertEqual(client.size("/ftps"), whole)
        client.put("APPE /ftps", b"b" * 20)
        data.sendall(b"b" * 20)
        data.close()
        self.assertRaises(ftplib.Error, early.voidresp)
        self.assertEqual(len(self.read("/ftps")), whole + 20)

        # What somebody else has cut off since is missing in between.
        client = self.log_in()
        size = client.size("/ftps")
        os.truncate(f"{self.home}/ftps", size - 1)
        self.assertRaisesRegex(ftplib.error_temp, "450", client.put, "APPE /ftps", b"a")
        client.put("APPE /ftps", b"a" * (size - client.size("/ftps")))
        self.assertEqual(len(self.read("/ftps")), size)

    def open_ftps(self):
        self.daemon = self.ftp_daemon
        return self.log_in()

    def test_version_that_is_kept_under_another_name(self):
        """A PUT has found the file, but nothing of it has come yet."""
        self.put_whole(Sftp, "/plan", b"old")
        client = self.open_https()
        client.send(client.format("PUT", "/plan", None,
                                  {"Content-Length": 3, "Expect": "100-continue"}))
        self.assertIn(b"100", client.stream.readline())
        while client.stream.readline().strip():
            pass
        os.rename(f"{self.home}/plan", f"{self.home}/monday")
        self.put_whole(Sftp, "/plan", b"newer")
        client.send(b"new")
        self.assertEqual(client.receive().status, 409)
        self.assertEqual([self.read("/monday"), self.read("/plan")], [b"old", b"newer"])

    def test_appending_to_what_is_being_replaced(self):
        """The end of the older version is still there. Behind it, a line would be lost."""
        other = Sftp(self, "/other").file.sftp
        for kind in Put, Scp:
            with self.subTest(kind=kind.__name__):
                self.put_whole(Sftp, "/file", b"b" * 3 * HALF)
                log = other.open("/file", "a")
                upload = kind(self, "/file")
                wait_for(lambda: self.read("/file")[:HALF] == b"a" * HALF, "the first half")
                with self.assertRaisesRegex(ftplib.error_temp, "450"):
                    self.open_ftps().put("APPE /file", b"line")
                self.assertRaises(OSError, log.write, b"line")
                self.assertTrue(upload.finish())
                log.write(b"line")
                self.assertTrue(self.read("/file") == b"a" * 2 * HALF + b"line")

    def test_downloads_wait_for_uploads(self):
        browser = https.BROWSER | {"Sec-Fetch-Mode": "navigate", "Sec-Fetch-Dest": "document"}
        for kind in Sftp, Scp, Ftps, Put:
            with self.subTest(kind.__name__):
                name = f"/{kind.__name__}"
                run(f"install -o {self.user.name} /dev/null {self.home}{name}")
                os.utime(self.home + name, (1, 1))
                upload = self.begin(kind, name)
                web, ftp = self.open_https(), self.open_ftps()
                # By the size of a part, mirrors would take that for the whole.
                head = web.request("HEAD", name).headers
                self.assertEqual([head["Content-Length"], head["Last-Modified"]],
                                 [None, "Thu, 01 Jan 1970 00:00:01 GMT"])
                with ftp.protect(socket.create_connection(ftp.makepasv(), 60)) as data:
                    web.send(web.format("GET", name, headers={"Range": "bytes=1-"}))
                    ftp.sock.sendall(f"RETR {name}\r\n".encode())
                    self.assertEqual(select.select([web.socket, ftp.sock], [], [], 0.5)[0], [])
                    self.assertTrue(upload.finish())
                    self.assertEqual(len(web.receive().body), 2 * HALF - 1)
                    self.assertIn(ftp.getresp()[:3], ("125", "150"))
                    self.assertEqual(len(b"".join(iter(lambda: data.recv(1 << 20), b""))), 2 * HALF)
                self.assertEqual(ftp.voidresp()[:3], "226")

        slow = self.begin(Sftp, "/slow")
        clients = [(self.open_https(), headers, shown)
                   for headers, shown in (({}, "text/xml"), (browser, "text/html"))]
        for client, headers, _ in clients:
            client.send(client.format("GET", "/slow", headers=headers))
        for client, _, shown in clients:
            answer = client.receive()
            self.assertEqual((answer.status, answer.headers["Retry-After"]), (503, "10"))
            self.assertTrue(answer.headers["Content-Type"].startswith(shown))
            self.assertIn(b"is being uploaded", answer.body)
        self.assertEqual(self.open_https().request("COPY", "/slow", headers={
            "Destination": "/copied"}).status, 503)
        impatient = self.open_ftps()
        impatient.makepasv()
        self.assertEqual([impatient.ask(command)[:3] for command in ("RETR /slow\r\nABOR", "NOOP")],
                         ["450", "226"])
        for sent, reply in ((b"not TLS\r\n", "535"), (b"", "425")):
            broken = self.open_ftps()
            address = broken.makepasv()
            broken.sock.sendall(b"RETR /slow\r\n")
            self.assertEqual(select.select([broken.sock], [], [], 0.5)[0], [])
            with socket.create_connection(address) as data:
                data.sendall(sent)
            self.assertEqual(broken.getmultiline()[:3], reply)
        # It would take as much as it was told, for the whole.
        sized = self.open_ftps()
        sized.makepasv()
        self.assertEqual(sized.ask("SIZE /slow"), f"213 {HALF}")
        sized.sock.sendall(b"RETR /slow\r\n")
        select.select([sized.sock], [], [], 5)
        self.assertTrue(slow.finish())
        self.assertEqual(sized.getmultiline()[:3], "450")
        early = self.begin(Sftp, "/sized")
        for change in early.finish, lambda: self.put_whole(Sftp, "/sized", b"newer"):
            sized.ask("SIZE /sized")
            change()
            sized.makepasv()
            self.assertEqual(sized.ask("RETR /sized")[:3], "450")

        # Programs have these open for as long as they run.
        sftp = Sftp(self, "/other").file.sftp
        self.put_whole(Sftp, "/database")
        with sftp.open("/log", "a") as log, sftp.open("/database", "r+") as database:
            for file, name in (log, "/log"), (database, "/database"):
                file.write(b"later")
                self.assertEqual(self.open_https().request("GET", name).body, self.read(name))

    def test_upload_that_begins_during_a_download(self):
        size = 24 << 20
        for kind in Sftp, Scp, Ftps, Put:
            with self.subTest(kind.__name__):
                run(f"install -o {self.user.name} /dev/null {self.home}/file")
                os.truncate(f"{self.home}/file", size)
                web, ftp = self.open_https(), self.open_ftps()
                web.send(web.format("GET", "/file"))
                with ftp.transfercmd("RETR /file") as data:
                    self.assertTrue(web.stream.read(1000) and data.recv(1000))
                    self.put_whole(kind, "/file", b"n" * size)
                    missing = size - 1000
                    with contextlib.suppress(OSError):
                        while missing > 0 and (block := web.stream.read1(1 << 20)):
                            missing -= len(block)
                    self.assertGreater(missing, 0)
                    with contextlib.suppress(OSError):
                        while data.recv(1 << 20):
                            pass
                self.assertRaisesRegex(ftplib.error_temp, "451 .*being uploaded", ftp.voidresp)

        # What comes back to its own place is written behind what is read.
        content = os.urandom(16 << 20)
        self.put_whole(Put, "/file", content)
        url = f"-sSfk -m 60 -u {self.user.name}:{self.user.password} {self.https_daemon.url}/file"
        run(f"curl {url} | curl -T - {url}")
        self.assertTrue(self.read("/file") == content)

    def share(self, *names):
        """Another user who may write the files, and how he does."""
        other = tervox.Account()
        run(f"usermod -d {self.home} {other.name}; chmod 777 {self.home}")
        for name in names:
            run(f"install -m 666 /dev/null {self.home}{name}")
        return other, lambda name: self.open_https(other).request("PUT", name, WHOLE).status

    def test_two_users(self):
        other, put = self.share("/sftp", "/ftps", "/closed")
        upload = self.begin(Sftp, "/sftp")
        self.assertEqual(put("/sftp"), 423)
        self.assertRaises(OSError, Sftp, self, "/sftp", other)
        self.assertRaises(ftplib.error_temp, Ftps, self, "/sftp", other)
        # rclone deletes it then.
        self.assertEqual(self.open_https(other).request("DELETE", "/sftp").status, 409)
        self.assertTrue(upload.finish())

        upload = self.begin(Ftps, "/ftps")
        self.assertEqual(put("/ftps"), 204)
        self.assertFalse(upload.finish())
        self.assertTrue(self.read("/ftps") == WHOLE)

        # Nobody breaks off an upload to a file that he can't write or replace.
        upload = self.begin(Put, "/closed")
        run(f"chmod 644 {self.home}/closed; chmod 755 {self.home}")
        self.assertEqual(put("/closed"), 403)
        self.assertTrue(upload.finish())

    def test_a_file_is_replaced_while_its_owner_writes_it(self):
        """By somebody who can't write it."""
        _, put = self.share()
        for path in (f"/file{number}" for number in range(10)):
            run(f"install -o {self.user.name} -m 644 /dev/null {self.home}{path}")
            owner = self.open_https()
            owner.send(owner.format("PUT", path, None, {"Content-Length": 1 << 30}) + b"x")
            wait_for(lambda: self.read(path)[:1] == b"x", "the first byte")
            with ThreadPoolExecutor() as pool:
                pool.submit(lambda: [owner.send(b"x" * 1000) for _ in range(20_000)])
                self.assertEqual(put(path), 204)
            with contextlib.suppress(OSError):
                owner.send(b"more")
            self.assertEqual(owner.receive().status, 409)
            self.assertTrue(self.read(path) == WHOLE)

    def test_dead_lines_of_another_user(self):
        """On one of them an answer is under way. The system would repeat it after a minute."""
        _, put = self.share("/idle", "/answering")
        line = f"{SftpByOtherLine.source} dev lo table local"
        run(f"ip route add local {line} rto_min 60s")
        slow = self.begin(Put, "/slow")
        run(f"install -o {self.user.name} /dev/null {self.home}/long")
        os.truncate(f"{self.home}/long", 24 << 20)
        reader = self.open_https()
        reader.send(reader.format("GET", "/long"))
        reader.stream.peek(1)  # waits until it has begun
        log = self.open_ftps().transfercmd("APPE /long")
        log.sendall(b"a")
        idle = self.begin(SftpByOtherLine, "/idle"), self.ssh_daemon.sessions()
        upload = self.begin(SftpByOtherLine, "/answering")
        (session,) = set(self.ssh_daemon.sessions()) - set(idle[1])
        os.kill(session, signal.SIGSTOP)
        upload.file.set_pipelined(True)
        upload.file.write(b"a")
        run(f"ip route replace {line}")
        os.kill(session, signal.SIGCONT)
        self.assertEqual([put("/idle"), put("/answering")], [423, 423])
        wait_for(lambda: not self.ssh_daemon.sessions(), "the end of the sessions", 35)
        self.assertEqual([put("/idle"), put("/answering")], [204, 204])

        # Of one whose line may be dead, or who writes a log, others get what there is.
        def is_served():
            slow.client.send(b"a")
            return self.open_https().request("GET", "/slow").status == 200

        wait_for(is_served, "the download")
        # A mirror would delete what it has got, did it vanish from the list again.
        size = os.path.getsize(f"{self.home}/slow")
        slow.client.send(b"a" * 50_000)
        wait_for(lambda: os.path.getsize(f"{self.home}/slow") > size + 40_000, "the data")
        self.assertIn(b"/slow<", self.open_https().request("PROPFIND", "/").body)
        log.sendall(b"a")
        wait_for(lambda: os.path.getsize(f"{self.home}/long") == (24 << 20) + 2, "the line")
        self.assertEqual(len(reader.receive().body), 24 << 20)

    def test_session_that_is_stopped(self):
        """It may hold the lock of what all uploads share. The others go on."""
        with open("/run/tervox-uploads.11", "r+b") as file:
            lock = ctypes.c_char.from_buffer(mmap.mmap(file.fileno(), 0))
        self.assertEqual(ctypes.CDLL(None).pthread_mutex_lock(ctypes.byref(lock)), 0)
        for kind in (Sftp, Scp, Ftps, Put):
            with self.subTest(kind.__name__):
                self.put_whole(kind, "/file")
                self.assertTrue(self.read("/file") == WHOLE)
        ctypes.CDLL(None).pthread_mutex_unlock(ctypes.byref(lock))
        upload = self.begin(Ftps, "/later")
        self.put_whole(Sftp, "/later")
        self.assertFalse(upload.finish())


if __name__ == "__main__":
    tervox.main()
