"""Several clients write and read one file, over any protocol."""

import contextlib
import ftplib
import os
import struct
import subprocess

import paramiko

import ftps
import https
import tervox
import webdav
from tervox import run, wait_for

HALF = 200_000
WHOLE = b"later" * 60_000
NEW = {"If-None-Match": "*"}
ACCESS_LIST = "system.posix_acl_access"


class Upload:
    """Its first half is sent. finish() sends the rest, and returns whether it has succeeded."""

    def __init__(self, test, name, user=None):
        self.user, self.name = user or test.user, name
        self.begin(test)


class Sftp(Upload):
    def begin(self, test):
        self.file = self.open(test.connect_ssh(self.user).open_sftp_client(), self.name)
        self.file.write(b"a" * HALF)

    @staticmethod
    def open(client, name):
        return client.open(name, "w")

    def finish(self):
        try:
            self.file.write(b"a" * HALF)
            # paramiko's close() hides what the server answers.
            self.file.sftp._request(paramiko.sftp.CMD_CLOSE, self.file.handle)
        except OSError:
            return False
        return True


class ScpBySftp(Sftp):
    """Like scp without -O, which doesn't truncate the old file."""

    @staticmethod
    def open(client, name):
        flags = paramiko.sftp.SFTP_FLAG_WRITE | paramiko.sftp.SFTP_FLAG_CREATE
        _, answer = client._request(paramiko.sftp.CMD_OPEN, name, flags,
                                    paramiko.SFTPAttributes())
        return paramiko.SFTPFile(client, answer.get_binary(), "w")


class Scp(Upload):
    def begin(self, test):
        self.channel = test.connect_ssh(self.user).open_session()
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
        headers = {"Content-Length": 2 * HALF} | self.headers
        self.client.send(self.client.format("PUT", self.name, None, headers) + b"a" * HALF)

    def finish(self):
        self.client.send(b"a" * HALF)
        return self.client.receive().status in (201, 204)


class PutNew(Put):
    headers = NEW


class UploadsTest(ftps.FtpsTest):
    def setUp(self):
        self.user = tervox.Account()
        self.home = self.user.home
        self.key = tervox.make_key()
        self.user.add_key(run(f"cat {self.key}.pub"), "authorized_keys")
        options = "RestrictSFTPToHome yes\n"
        self.ssh_daemon = self.start(options)
        self.ftp_daemon = self.start(options, ftps.Ftpsd)
        self.https_daemon = self.start(options + webdav.WRITING, https.Daemon)

    def connect_ssh(self, user):
        transport = paramiko.Transport(("127.0.0.1", self.ssh_daemon.port))
        self.addCleanup(transport.close)
        transport.connect(username=user.name, password=user.password)
        return transport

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
        """Uploads the content with an everyday client."""
        local = self.enterContext(open(f"{tervox.FOLDER}/{self.id()}", "wb+"))
        local.write(content)
        local.flush()
        if kind is ScpBySftp:
            return run(f"""scp -q -F /dev/null -o StrictHostKeyChecking=no \
                -o UserKnownHostsFile=/dev/null -i {self.key} -P {self.ssh_daemon.port} \
                {local.name} {self.user.name}@127.0.0.1:{name}""")
        user = f"{self.user.name}:{self.user.password}"
        url = {Sftp: f"sftp://127.0.0.1:{self.ssh_daemon.port}",
               Scp: f"scp://127.0.0.1:{self.ssh_daemon.port}",
               Ftps: self.ftp_daemon.url(implicit=False),
               Put: self.https_daemon.url}[kind]
        run(f"curl -sSfk --ssl-reqd -m 60 -u {user} -T {local.name} {url}{name}")

    def open_ftps(self):
        self.daemon = self.ftp_daemon
        return self.log_in()

    def save(self, name, content=b"old", mode=644):
        with open(self.home + name, "wb") as file:
            file.write(content)
        run(f"chown {self.user.name} {self.home}{name}; chmod {mode} {self.home}{name}")

    def test_two_uploads_never_mix(self):
        kinds = Sftp, ScpBySftp, Scp, Ftps, Put
        for earlier in (*kinds, PutNew):
            for later in kinds:
                with self.subTest(earlier=earlier.__name__, later=later.__name__):
                    name = f"/{earlier.__name__}-{later.__name__}"
                    if earlier is ScpBySftp:
                        self.save(name)
                    upload = self.begin(earlier, name)
                    self.put_whole(later, name)
                    self.assertTrue(self.read(name) == WHOLE)
                    self.assertTrue(upload.finish())
                    self.assertTrue(self.read(name) == WHOLE)
                    self.assertEqual(self.open_https().request("DELETE", name).status, 204)

    def test_upload_that_breaks_off(self):
        for kind in Sftp, Ftps:  # can be resumed
            upload = self.begin(kind, "/part")
            (upload.file.sftp.sock if kind is Sftp else upload.client).close()
            if kind is Ftps:
                upload.data.close()
            self.assertEqual(len(self.read("/part")), HALF)
        self.open_ftps().put("APPE /part", b"b")
        self.assertEqual(len(self.read("/part")), HALF + 1)

        self.save("/old")
        client = self.open_https()
        client.send(client.format("PUT", "/old", None, {"Content-Length": HALF}) + b"a")
        self.begin(PutNew, "/new").client.close()
        client.close()
        wait_for(lambda: not self.https_daemon.sessions(), "the end of the uploads")
        self.assertEqual(self.read("/old"), b"old")
        self.assertFalse(os.path.exists(self.home + "/new"))

    def test_failure_keeps_the_old_file_on_a_disk_from_windows(self):
        disk = f"{self.home}/disk"
        run(f"mkdir {disk}; truncate -s 5M image; mkntfs -FQq image; "
            f"lowntfs-3g -o allow_other image {disk}", cwd=tervox.FOLDER, stderr=subprocess.DEVNULL)
        self.addCleanup(run, f"umount {disk}")
        self.save("/disk/file")
        self.save("/large", bytes(6 << 20))
        client = self.open_https()
        self.assertEqual(client.request("COPY", "/large", None,
                                        {"Destination": "/disk/file"}).status, 507)
        client.send(client.format("PUT", "/disk/file", None, {"Content-Length": HALF}) + b"a")
        client.close()
        wait_for(lambda: not self.https_daemon.sessions(), "the end of the upload")
        self.assertEqual((os.listdir(disk), self.read("/disk/file")), (["file"], b"old"))
        self.put_whole(Put, "/disk/file")
        self.assertEqual(os.listdir(disk), ["file"])
        self.assertTrue(self.read("/disk/file") == WHOLE)

    def test_failure_that_the_disk_reports_only_at_closing(self):
        """As file servers do when they are full. This one is an sshfs mount of 4 MB."""
        store, disk = f"{self.home}/store", f"{self.home}/disk"
        run(f"""set -e
            mkdir {store} {disk}
            mount -t tmpfs -o size=4M,uid={self.user.name} none {store}
            sshfs -o ssh_command='ssh -F /dev/null -o StrictHostKeyChecking=no' -o allow_other \
              -o UserKnownHostsFile=/dev/null -o IdentityFile={self.key} -p {self.ssh_daemon.port} \
              {self.user.name}@127.0.0.1:/store {disk}""")
        self.addCleanup(run, f"umount {disk} {store}")
        self.save("/store/file", b"o" * 600_000)
        self.save("/large", bytes(3_600_000))  # so little too large that only closing fails
        client = self.open_https()
        for request in (("PUT", "/disk/file", self.read("/large")),
                        ("PUT", "/disk/new", self.read("/large")),
                        ("COPY", "/large", None, {"Destination": "/disk/file"})):
            self.assertEqual(client.request(*request).status, 500)
            self.assertTrue(self.read("/store/file") == b"o" * 600_000)
            wait_for(lambda: os.listdir(store) == ["file"], "the end of the new file")
        self.put_whole(Put, "/disk/file")
        self.assertTrue(self.read("/store/file") == WHOLE)

    def test_upload_that_has_fallen_silent(self):
        """Its connection may be dead, and its client may have connected again."""
        uploads = self.begin(PutNew, "/new"), self.begin(Sftp, "/file")
        client = self.open_https()
        self.assertEqual(client.request("PUT", "/new", WHOLE, NEW).status, 412)
        for path in "/new", "/file":
            refusal = client.request("GET", path)
            self.assertEqual((refusal.status, refusal.headers["Retry-After"]), (503, "10"))
            self.assertIn(b"is being uploaded", refusal.body)
            self.assertRaisesRegex(ftplib.error_temp, "450", self.open_ftps().get, f"RETR {path}")
            self.assertIn(path.encode(), client.request("PROPFIND", "/").body)
        wait_for(lambda: client.request("GET", "/file").status == 200, "the end of the wait", 30)
        self.assertEqual(len(self.open_ftps().get("RETR /file")), HALF)
        self.assertIn(client.request("PUT", "/new", WHOLE, NEW).status, (201, 204))
        again = self.connect_ssh(self.user).open_sftp_client().open("/file", "w")
        again.write(b"again")
        self.assertEqual(self.read("/file"), b"again")
        self.assertTrue(all(upload.finish() for upload in uploads))
        self.assertEqual(self.read("/file"), b"again")
        self.assertTrue(self.read("/new") == WHOLE)

    def test_upload_during_a_download(self):
        size = 24 << 20
        for kind in Sftp, ScpBySftp, Scp, Ftps, Put:
            with self.subTest(kind.__name__):
                self.save("/file", b"o" * size)
                web, ftp = self.open_https(), self.open_ftps()
                web.send(web.format("GET", "/file"))
                with ftp.transfercmd("RETR /file") as data:
                    self.assertTrue(web.stream.peek(1) and data.recv(1))
                    self.put_whole(kind, "/file")
                    self.assertTrue(self.read("/file") == WHOLE)
                    self.assertTrue(web.receive().body == b"o" * size)
                    rest = b"".join(iter(lambda: data.recv(1 << 20), b""))
                    self.assertTrue(rest == b"o" * (size - 1))
                self.assertEqual(ftp.voidresp()[:3], "226")

    def test_new_file_is_what_the_old_one_was(self):
        other = tervox.Account()
        self.save("/real", mode=4664)
        run(f"""cd {self.home}; chgrp {other.name} real; ln -s real link
            chmod 777 .""")
        # rw for the owner, the group and the mask, r for all others and for the user "daemon"
        rules = (1, 6, -1), (2, 4, 1), (4, 6, -1), (16, 6, -1), (32, 4, -1)
        access = struct.pack("<I", 2) + b"".join(struct.pack("<HHi", *rule) for rule in rules)
        os.setxattr(self.home + "/real", ACCESS_LIST, access)
        before = os.stat(self.home + "/real")
        run(f"usermod -d {self.home} {other.name}")
        self.assertEqual(self.open_https(other).request("PUT", "/link", b"new").status, 204)
        after = os.stat(self.home + "/real")
        self.assertEqual(self.read("/real"), b"new")
        self.assertNotEqual(after.st_ino, before.st_ino)
        self.assertEqual((after.st_uid, after.st_gid, oct(after.st_mode)),
                         (before.st_uid, before.st_gid, oct(before.st_mode & ~0o4000)))
        self.assertEqual(os.getxattr(self.home + "/real", ACCESS_LIST), access)
        self.assertTrue(os.path.islink(self.home + "/link"))

    def test_file_that_the_user_may_not_replace(self):
        other = tervox.Account()
        run(f"usermod -d {self.home} {other.name}; chmod 755 {self.home}")
        self.save("/file", mode=666)
        inode = os.stat(self.home + "/file").st_ino
        put = lambda: self.open_https(other).request("PUT", "/file", WHOLE).status
        upload = self.begin(Sftp, "/file")
        self.assertEqual(put(), 423)
        self.assertRaises(OSError, Sftp, self, "/file", other)
        self.assertRaisesRegex(ftplib.error_temp, "450", Ftps, self, "/file", other)
        file = ScpBySftp.open(self.connect_ssh(other).open_sftp_client(), "/file")
        for offset in 0, 1:  # scp sends several writes before it reads the first answer
            file.seek(offset)
            self.assertRaises(OSError, file.write, b"b")
        self.assertRaises(OSError, file.truncate, 1)
        self.assertTrue(upload.finish())
        self.assertTrue(self.read("/file") == b"a" * 2 * HALF)
        self.assertEqual(put(), 204)
        self.assertTrue(self.read("/file") == WHOLE)
        self.assertEqual(os.stat(self.home + "/file").st_ino, inode)
        run(f"chmod 644 {self.home}/file; chmod 777 {self.home}")
        self.assertEqual(put(), 403)

    def test_folder_is_renamed_during_an_upload(self):
        run(f"install -d -o {self.user.name} {self.home}/folder")
        self.save("/folder/file")
        client = self.open_https()
        client.send(client.format("PUT", "/folder/file", None, {
            "Content-Length": 3, "Expect": "100-continue"}))
        while client.stream.readline().strip():
            pass
        os.rename(f"{self.home}/folder", f"{self.home}/renamed")
        client.send(b"new")
        self.assertEqual(client.receive().status, 204)
        self.assertEqual(self.read("/renamed/file"), b"new")

    def test_triggers_of_a_file_that_has_lost_its_name(self):
        """They don't fire: the script would work on the file that has the name now."""
        notes, script = f"{tervox.FOLDER}/notes", f"{tervox.FOLDER}/script"
        run(f"""touch {notes}; printf '#!/bin/sh\nwc -c "$1" >>{notes}\n' >{script}
            chmod 755 {script}""")
        for daemon in self.ssh_daemon, self.ftp_daemon, self.https_daemon:
            daemon.reload(f"RestrictSFTPToHome yes\n{webdav.WRITING}\nUploadCommand {script} $P")
        for kind in Sftp, Scp, Ftps, Put:
            upload = self.begin(kind, f"/{kind.__name__}")
            self.put_whole(Sftp, f"/{kind.__name__}")
            self.assertTrue(upload.finish())
        self.put_whole(Sftp, "/last")
        wait_for(lambda: "/last" in run(f"cat {notes}"), "the scripts")
        self.assertEqual(sorted(line.split()[0] for line in run(f"cat {notes}").splitlines()),
                         [str(len(WHOLE))] * 5)


if __name__ == "__main__":
    tervox.main()
