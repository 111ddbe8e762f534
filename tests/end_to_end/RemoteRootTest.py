"""All three daemons serve a folder of Debian's sshd, and one of tervoxd, as if it were local."""

import asyncio
import errno
import os
import subprocess
import tempfile
import threading
import urllib.parse
import warnings

import paramiko

with warnings.catch_warnings(action="ignore"):  # about old ciphers that it imports
    import asyncssh

import ftps
import https
import remote
import tervox
from HttpsFormsTest import MULTIPART, form, part
from tervox import run, wait_for


class BehindSshdTest(remote.RemoteTest):
    def make_tree(self):
        """The large file is longer than what may be in flight."""
        run("""set -e; mkdir -p tree/a/b tree/empty
            head -c 5000123 /dev/urandom > tree/large; : > tree/a/nothing
            echo text > 'tree/a/b/grüße und mehr'; chmod 640 tree/large
            find tree -exec touch -d '2011-03-04 05:06:07' {} +
            printf one > one; printf onetwo > onetwo""", cwd=self.here)

    def assert_same_trees(self, *copies, details="%T@ %m"):
        describe = f"find . -type f -printf '%P {details}\\n' | sort"
        for copy in copies:
            run(f"diff -r tree {copy}", cwd=self.here)
            self.assertEqual(run(f"cd {copy}; {describe}", cwd=self.here),
                             run(describe, cwd=f"{self.here}/tree"))

    def test_sftp_and_scp(self):
        self.front()
        self.make_tree()
        with open(f"{self.here}/listing", "w+") as listing:
            self.ssh_client("sftp", "-b", "-", "127.0.0.1", stdout=listing, input="""
                cd /far
                put -rp tree
                get -rp tree back
                put -f one grown
                put -a onetwo grown
                put one old
                rename grown old
                ln old second
                rm second
                df
                ln -s tree/large tree/../link
                get link linked
                put one gone
                rm gone
                mkdir folder
                rmdir folder
                ls -l /far /""")
            listing.seek(0)
            shown = listing.read()
        self.assertRegex(shown, r"(?m)^-rw.* 6 .*old$")
        self.assertRegex(shown, r"(?m)^drwx.*tree")
        self.assertEqual(sorted(os.listdir(self.far)), ["link", "old", "tree"])
        self.assertEqual(self.get_far("old"), b"onetwo")
        run("cmp linked tree/large", cwd=self.here)

        self.ssh_client("scp", "-Orp", "tree", "127.0.0.1:/far/tree/empty")
        self.ssh_client("scp", "-Orp", "127.0.0.1:/far/tree/empty/t*", "copied")
        run(f"mv {self.far}/tree/empty/tree {self.far}/second")
        self.assert_same_trees(f"{self.far}/tree", "back", f"{self.far}/second", "copied")
        self.assertIn(f"'127.0.0.1:{self.server.port}:pub/tree/large': 5000123 bytes uploaded",
                      self.daemon.log())

    def test_ftps(self):
        self.front(ftps.Ftpsd)
        self.make_tree()
        self.lftp(f"""lcd {self.here}; cd /far; mirror -R tree tree; mirror tree back
            put one -o grown; put -c onetwo -o grown; mv grown moved; put one -o gone; rm gone""")
        self.assert_same_trees(f"{self.far}/tree", "back", details="%T@")
        client = self.log_in()
        late = self.log_in()
        with late.transfercmd("APPE /far/moved") as data:
            client.put("APPE /far/moved", b"three")
            data.sendall(b"four")
        late.voidresp()
        self.assertEqual(client.get("RETR /far/moved", rest=3), b"twothreefour")
        self.assertRegex(client.get("LIST /far").decode(), r"(?m)^drwx.* tree/?\r$")
        self.assertEqual(sorted(os.listdir(self.far)), ["moved", "tree"])
        self.check_replies(client, ("CWD /far/none", "550"), ("CWD /far/moved", "550"))

    def test_https(self):
        daemon = self.front(https.Daemon, roots=remote.alias(
            "kept", self.server.port, self.owner, self.far, "*:perm={read,list,deletefile}"))
        self.make_tree()
        for arguments in (("-T", "tree/large"), ("-o", "back")):
            daemon.curl("-f", "-u", f"{self.user.name}:{self.user.password}", *arguments,
                        f"{daemon.url}/far/large", cwd=self.here, check=True)
        run(f"cmp tree/large back && cmp tree/large {self.far}/large", cwd=self.here)

        client = self.open_https()
        upload = form(part("request", b"UPLOAD"), part("targetdirectory", b"/far/new"),
                      part("upload", b"onetwo", "file"))
        self.assertEqual(client.post("create_dir", path="/far/new").status, 201)
        self.assertEqual(client.request("MKCOL", "/far/new").status, 405)
        self.assertLess(client.request("POST", "/", upload, MULTIPART).status, 300)
        self.assertEqual(client.post("rename", path="/far/new/file", new_name="b").status, 200)
        self.assertEqual(client.request("GET", "/far/new/b", None, {"Range": "bytes=3-"}).body,
                         b"two")
        self.assertIn(b"/far/new/b<",
                      client.request("PROPFIND", "/far/new", None, {"Depth": 1}).body)
        for method, source, target, overwrite, status in (
                ("COPY", "/near/", "/far/new/", "T", 501),
                ("MOVE", "/far/new/b", "/far/large", "F", 412),
                ("MOVE", "/far/new/b", "/far/large", "T", 204)):
            headers = {"Destination": target, "Overwrite": overwrite}
            self.assertEqual(client.request(method, source, None, headers).status, status, headers)
        os.symlink("large", f"{self.far}/link")
        os.symlink("missing", f"{self.far}/dead")
        listing = client.request("PROPFIND", "/far", None, {"Depth": 1}).body
        self.assertEqual(listing.count(b"<D:getcontentlength>6<"), 2)  # of the file and the link
        self.assertNotIn(b"dead", listing)
        os.remove(f"{self.far}/dead")
        self.assertEqual(client.request("MOVE", "/far/link", None,
                                        {"Destination": "/far/large"}).status, 403)
        self.assertEqual(client.post("delete", path="/far/link").status, 204)
        self.assertEqual(self.get_far("large"), b"onetwo")
        for name in "é", "\udce9":
            address = "/far/new/" + urllib.parse.quote(os.fsencode(name))
            self.assertEqual(client.request("PUT", address, os.fsencode(name)).status, 201)
            self.assertEqual(self.get_far(f"new/{name}"), client.request("GET", address).body)
        self.put_far("new/c", b"")
        # Without the right to delete the folder it isn't emptied either.
        self.assertEqual(client.request("DELETE", "/kept/new").status, 403)
        self.assertIn("c", os.listdir(f"{self.far}/new"))
        self.assertEqual(client.post("delete", path="/far/new").status, 204)
        self.assertEqual(client.request("GET", "/far/new").status, 404)
        self.assertEqual(os.listdir(self.far), ["large"])

    def test_commands_get_the_server_with_the_path(self):
        """Root's scripts would take the path alone for that of a local file."""
        events = "Upload", "UploadFailed", "FileRename", "FolderCreate"
        self.front(options=self.note_triggers(*events, variables="$Filepath"))
        client = self.open_sftp()
        client.open("/far/a", "w").close()
        client.rename("/far/a", "/far/b")
        client.mkdir("/far/c")
        self.assertRaises(OSError, client.open, "/far/c", "w")
        client.get_channel().get_transport().close()
        place = f"127.0.0.1:{self.server.port}:pub"
        self.assertEqual(self.notes(), [f"FileRename {place}/b", f"FolderCreate {place}/c",
                                        f"Upload {place}/a", f"UploadFailed {place}/c"])

    def test_listing_longer_than_what_is_read_ahead(self):
        run("seq 2500 | xargs touch", cwd=self.far)
        self.front()
        self.assertEqual(sorted(self.open_sftp().listdir("/far")), sorted(os.listdir(self.far)))

    def test_idle_session_wakes_for_the_next_probe_alone(self):
        self.front()
        client = self.open_sftp()
        client.stat("/far")
        session, = self.daemon.sessions()
        wait_for(lambda: "it_interval: (30, 0)" in run(f"cat /proc/{session}/fdinfo/* || true"),
                 "the longer pause")

    def test_one_handle_reads_what_it_wrote(self):
        contents = bytearray(os.urandom(3_000_000))
        self.put_far("file", contents)
        self.front()
        with self.open_sftp().open("/far/file", "r+", bufsize=0) as file:
            self.assertEqual(file.read(500_000), contents[:500_000])
            for offset in 600_000, 2_999_999, 10:
                contents[offset:offset + 3] = b"new"
                file.seek(offset)
                file.write(b"new")
            file.seek(500_000)
            self.assertTrue(file.read() == contents[500_000:])
            file.seek(0)
            self.assertEqual(file.read(300_000), contents[:300_000])
            file.truncate(300_001)
            self.assertEqual(len(file.read()), 1)
            with open(f"{self.far}/file", "ab") as behind_its_back:
                behind_its_back.write(b"more")
            self.assertEqual(file.read(), b"more")

    def test_open_files_show_what_changes(self):
        self.put_far("log", bytes(200_000))
        self.front()
        client = self.open_sftp()
        reader, writer = (client.open("/far/log", mode, bufsize=0) for mode in ("r", "r+"))
        with reader, writer, open(f"{self.far}/log", "r+b", 0) as behind_its_back:
            for file, line in (writer, b"one\n"), (behind_its_back, b"two\n"):
                reader.seek(0)
                reader.read(100_000)
                for offset in 0, 100_000:
                    file.seek(offset)
                    file.write(line)
                if file is writer:
                    self.assertEqual(reader.read(4), line)
                reader.seek(0)
                self.assertEqual(reader.read(4), line)
            reader.seek(199_990)
            self.assertEqual(reader.read(100), bytes(10))
            for number in range(20):
                behind_its_back.seek(0, os.SEEK_END)
                behind_its_back.write(b"%d\n" % number)
                self.assertEqual(reader.read(100), b"%d\n" % number)

    def test_server_times(self):
        self.front(options="UseServerTimestampforSFTPUploads yes")
        run("mkdir folder; touch -d 2001-02-03 folder/file folder", cwd=self.here)
        self.ssh_client("sftp", "-b", "-", "127.0.0.1", stdout=subprocess.DEVNULL,
                        input="put -rp folder /far/sftp\nmkdir /far/scp")
        self.ssh_client("scp", "-Orp", "folder", "127.0.0.1:/far/scp")
        self.open_sftp().utime("/far/scp/folder/file", (1, 1))
        self.assertEqual(run("find . -type f | wc -l; find . ! -newermt 2002-01-01", cwd=self.far),
                         "2\n")

    def test_rights_names_and_paths(self):
        self.put_far("file", b"kept")
        self.put_far("../secret", b"secret")
        self.put_far("b.exe", b"")
        os.symlink("b.exe", f"{self.far}/harmless")
        os.symlink(".", f"{self.far}/up")
        self.front(options="FileExtensionsDenied { exe }", roots="".join(
            remote.alias(name, self.server.port, self.owner, self.far, f"*:perm={{{rights}}}")
            for name, rights in (("fixed", "read,list"), ("blind", "list"))))
        client = self.open_sftp()
        client.listdir("/near")
        self.assertNotIn("Starting SSH2 transport", self.daemon.log())

        def open_for_nothing(path):
            return paramiko.SFTPFile(client, self.open_handle(client, path, 0), "r").read()

        for operation, *arguments in (
                (client.open, "/fixed/file", "a"), (client.remove, "/fixed/file"),
                (client.mkdir, "/fixed/new"), (client.open, "/blind/file"),
                (client.open, "/far/a.exe", "w"),
                (client.rename, "/far/file", "/far/a.exe"), (client.symlink, "a.exe", "/far/a"),
                (client.open, "/far/..\\secret"), (client.listdir, "/far/a\\..\\.."),
                (client.rename, "/far/file", "/far/..\\out"),
                (client.open, "/far/harmless", "r+"), (client.truncate, "/far/harmless", 0),
                (client.chmod, "/far", 0o700), (client.chmod, "/far/up", 0o700),
                (lambda path: client.open(path).chmod(0o400), "/far/up")):
            with self.subTest(arguments), self.assertRaises(OSError) as refusal:
                operation(*arguments)
            self.assertEqual(refusal.exception.errno, errno.EACCES, arguments)
        for operation, *arguments in (
                (open_for_nothing, "/blind/file"), (client.open, "/far/../secret"),
                (client.symlink, "../secret", "/far/a"), (client.symlink, "/near", "/far/a"),
                (client.rename, "/far/file", "/near/file")):
            with self.subTest(arguments), self.assertRaises(OSError):
                operation(*arguments)
        self.assertCountEqual(os.listdir(self.far), ["file", "b.exe", "harmless", "up"])
        self.assertEqual(client.open("/fixed/file").read(), b"kept")
        client.chmod("/far/file", 0o6755)
        self.assertEqual(os.stat(f"{self.far}/file").st_mode, 0o100755)

    def test_no_user_closes_the_folders_of_others(self):
        """On the server, all users work under one account."""
        run(f"su {self.owner.name} -c 'mkdir theirs; ln -s theirs link'", cwd=self.far)
        self.front(roots=remote.alias("drop", self.server.port, self.owner, self.far,
                                      "*:perm={write,list}"))
        client = self.open_sftp()
        for path in ("/drop/theirs", "/far/theirs", "/far/link"):
            client.chmod(path, 0)
        with self.assertRaises(OSError):
            client.open("/far/theirs").chmod(0)
        self.put_far("file", b"")
        client.open("/far/file").chmod(0o604)
        self.assertEqual(os.stat(f"{self.far}/file").st_mode & 0o777, 0o604)
        self.assertEqual(os.stat(f"{self.far}/theirs").st_mode & 0o700, 0o700)

    def test_names_with_a_backslash_behind_two_servers(self):
        run(f"su {self.owner.name} -c 'mkdir docs'", cwd=self.far)
        self.put_far("docs/plan.txt", b"good")
        self.put_far("docs\\plan.txt", b"odd")
        middle = self.front(options="IdentProduct Middle")
        remote.trust(self.database, middle)
        self.server, self.owner = middle, self.user
        self.front(directory="/far")
        client = self.open_sftp()
        client.remove("/far/docs\\plan.txt")
        self.assertEqual(self.get_far("docs/plan.txt"), b"good")

    def test_names_with_a_backslash(self):
        """As an archive from Windows leaves them."""
        run(f"""su {self.owner.name} -c 'mkdir docs "odd\\dir"'""", cwd=self.far)
        self.put_far("docs/plan.txt", b"good")
        self.put_far("docs\\plan.txt", b"odd")
        self.front()
        client = self.open_sftp()

        def read(path):
            with client.open(path) as file:
                return file.read()

        self.assertEqual(read("/far/docs\\plan.txt"), b"odd")
        for name in "docs\\plan.txt", "docs\\new.txt", "odd\\dir/a\\b", "odd\\dir/c":
            with client.open(f"/far/{name}", "w") as file:
                file.write(name)
            self.assertEqual(self.get_far(name), name.encode())
        client.rename("/far/docs\\plan.txt", "/far/docs\\old.txt")
        self.assertCountEqual(client.listdir("/far"),
                              ["docs", "docs\\new.txt", "docs\\old.txt", "odd\\dir"])
        client.remove("/far/docs\\old.txt")
        for name in "docs\\old.txt", "docs\\plan.txt":
            self.assertRaises(OSError, client.remove, f"/far/{name}")
        self.assertEqual(os.listdir(f"{self.far}/docs"), ["plan.txt"])

    def test_a_root_within_another(self):
        """No other folder can take the place of the inner root, and so come under its rights."""
        run(f"""su {self.owner.name} -c 'set -e; mkdir -p a/inner inner other/inner secret
            echo secret | tee other/inner/file > secret/file'""", cwd=self.far)
        self.front(users="*:perm={read,write,alldir}", roots="".join(
            remote.alias(name, self.server.port, self.owner, directory)
            for name, directory in (("inner", "pub/inner/"), ("deep", "./pub/a/inner"),
                                    ("whole", "."))))
        client = self.open_sftp()
        client.open("/inner/part", "w").close()
        client.rename("/inner/part", "/inner/file")
        client.mkdir("/whole/a")
        client.rename("/whole/a", "/whole/b")
        self.assertEqual(client.listdir("/inner"), ["file"])
        os.symlink("inner", f"{self.far}/door")
        self.assertRaises(OSError, client.rename, "/far/secret", "/far/door/secret")
        os.remove(f"{self.far}/door")
        client.rename("/far/inner", "/far/mine")
        client.rename("/far/a", "/far/b")
        for operation, *arguments in (
                (client.rename, "/far/secret", "/far/inner"),
                (client.rename, "/far/other", "/far/a"),
                (client.symlink, "secret", "/far/inner"), (client.symlink, "/far/b", "/far/a")):
            with self.subTest(arguments), self.assertRaises(OSError) as refusal:
                operation(*arguments)
            self.assertEqual(refusal.exception.errno, errno.EACCES, arguments)
        client.rename("/far/secret", "/far/free")
        client.chmod("/far/free", 0o2775)
        self.assertEqual(sorted(os.listdir(self.far)), ["b", "free", "mine", "other"])
        os.symlink("free", f"{self.far}/inner")  # as a user can who has only the outer root
        self.assertRaises(OSError, client.listdir, "/inner")
        self.assertRaises(OSError, client.stat, "/inner/file")

    def test_root_behind_a_link(self):
        self.put_far("file", b"text")
        os.symlink(self.far, f"{self.owner.home}/link")
        self.front(directory="link")
        self.assertEqual(self.open_sftp().open("/far/file").read(), b"text")

    def test_links_hold_what_was_written(self):
        run(f"""su {self.owner.name} -c 'mkdir a; ln -s /etc/passwd out'""", cwd=self.far)
        self.put_far("file", b"text")
        self.front()
        client = self.open_sftp()
        for link, target in ("/far/a/relative", "../file"), ("/far/absolute", "/far/file"):
            client.symlink(target, link)
            self.assertEqual(client.readlink(link), target)
            self.assertEqual(client.open(link).read(), b"text")
        self.assertEqual(os.readlink(f"{self.far}/a/relative"), "../file")
        self.assertEqual(os.readlink(f"{self.far}/absolute"), f"{self.far}/file")
        self.assertRaises(OSError, client.readlink, "/far/out")

    def test_no_link_leads_out(self):
        run(f"""su {self.owner.name} -c 'set -e; mkdir ../out a a/b; echo secret > ../out/file
            echo text > file; echo old > old.exe; ln -s old.exe old
            ln -s ../out folder; ln -s ../out/file secret; ln -s ../out/new dangling
            ln -s ../.. a/b/up; ln -s .. a/up'""", cwd=self.far)
        self.front(options="FileExtensionsDenied { exe }")
        client = self.open_sftp()
        self.assertEqual(client.open("/far/a/b/up/a/up/file").read(), b"text\n")
        self.assertIn("file", client.listdir("/far/a/up/"))
        client.rename("/far/a/up", "/far/up")
        client.rename("/far/a/b", "/far/b")
        client.symlink("secret", "/far/own")
        for operation, *arguments in (
                (client.open, "/far/up/out/file"), (client.open, "/far/b/up/out/file"),
                (client.open, "/far/own"), (client.open, "/far/dangling", "w"),
                (client.open, "/far/folder\\file"), (client.open, "/far/old", "w"),
                (client.listdir, "/far/folder"), (client.lstat, "/far/folder/"),
                (client.stat, "/far/secret"), (client.truncate, "/far/secret", 0),
                (client.remove, "/far/folder/file"), (client.mkdir, "/far/folder/new"),
                (client.rename, "/far/folder/file", "/far/new"),
                (client.rename, "/far/file", "/far/folder/new"),
                (client.symlink, "/far/file", "/far/folder/new")):
            with self.subTest(arguments), self.assertRaises(OSError):
                operation(*arguments)
        self.assertEqual(client.readlink("/far/secret"), "../out/file")
        client.remove("/far/secret")
        self.assertEqual(run("ls ../out; cat ../out/file old.exe", cwd=self.far),
                         "file\nsecret\nold\n")


class BehindTervoxdTest(BehindSshdTest):
    kind = remote.Tervoxd


class LibraryServer:
    """AsyncSSH's server, for which tervoxd has no special rule. It serves the whole file system."""

    Files, version = asyncssh.SFTPServer, 6

    def __init__(self, _):
        self.folder = tempfile.mkdtemp(dir=tervox.FOLDER)
        key = tervox.make_key(path=f"{self.folder}/hostkey")
        self.loop = asyncio.new_event_loop()
        listener = self.loop.run_until_complete(asyncssh.listen(
            "127.0.0.1", 0, server_factory=self.make_login, server_host_keys=[key],
            sftp_factory=self.Files, sftp_version=self.version))
        self.port = listener.sockets[0].getsockname()[1]
        self.thread = threading.Thread(target=self.loop.run_forever)
        self.thread.start()

    @staticmethod
    def make_login():
        login = asyncssh.SSHServer()
        login.begin_auth = lambda _: False
        return login

    def log(self):
        return ""

    def stop(self):
        self.loop.call_soon_threadsafe(self.loop.stop)
        self.thread.join()


class DataOnlyServer(LibraryServer):
    """Like ProFTPD, refuses to open a file for more than its data."""

    class Files(asyncssh.SFTPServer):
        def open56(self, path, desired_access, flags, attrs):
            if desired_access & ~(asyncssh.ACE4_READ_DATA | asyncssh.ACE4_WRITE_DATA):
                raise asyncssh.SFTPOpUnsupported("more than data")
            return super().open56(path, desired_access, flags, attrs)


class BehindDataOnlyServerTest(remote.RemoteTest):
    kind = DataOnlyServer

    def test_up_and_down(self):
        with open(f"{self.here}/file", "w") as file:
            file.write("text")
        self.front(directory=self.far)
        self.ssh_client("scp", "-O", "file", "127.0.0.1:/far/scp")
        self.ssh_client("scp", "-O", "127.0.0.1:/far/scp", "scp")
        self.front(ftps.Ftpsd, directory=self.far)
        self.lftp(f"lcd {self.here}; cd /far; put file -o ftps; get ftps")
        self.assertEqual(run(f"cat scp ftps {self.far}/*", cwd=self.here), "text" * 4)


class FollowingServer(LibraryServer):
    """Like ProFTPD, follows links in every request."""

    class Files(asyncssh.SFTPServer):
        def lstat(self, path):
            return os.stat(path) if os.path.exists(path) else os.lstat(path)

        def remove(self, path):
            os.remove(path if os.path.isdir(path) else os.path.realpath(path))

        def rename(self, oldpath, newpath):
            os.rename(os.path.realpath(oldpath), newpath)

        posix_rename = rename


class BehindFollowingServerTest(remote.RemoteTest):
    kind = FollowingServer

    def test_no_link_leads_out(self):
        run("""mkdir ../out folder; echo secret > ../out/file; echo text > folder/file
            ln -s ../out/file out; ln -s ../out outside; ln -s folder/file inner""", cwd=self.far)
        self.front(directory=self.far)
        client = self.open_sftp()
        self.assertEqual(client.open("/far/inner").read(), b"text\n")
        for operation, *arguments in (
                (client.open, "/far/out"), (client.open, "/far/out", "w"),
                (client.stat, "/far/out"), (client.lstat, "/far/out"),
                (client.listdir, "/far/outside"), (client.rename, "/far/out", "/far/mine"),
                (client.remove, "/far/out")):
            with self.subTest(arguments), self.assertRaises(OSError):
                operation(*arguments)
        self.assertEqual(run("cat ../out/file", cwd=self.far), "secret\n")

    def test_deleting_a_link_spares_its_target(self):
        run("mkdir folder; echo text > folder/file; ln -s folder link", cwd=self.far)
        self.front(https.Daemon, directory=self.far)
        client = self.open_https()
        client.request("DELETE", "/far/link")
        run("mkdir old; ln -s ../folder old/link", cwd=self.far)
        client.request("DELETE", "/far/old")
        self.assertEqual(run("cat folder/file; ls", cwd=self.far), "text\nfolder\n")


class BehindLibraryServerTest(remote.RemoteTest):
    kind = LibraryServer

    def test_links(self):
        """Servers disagree about the order of SYMLINK's two names, and this one doesn't tell."""
        self.front(directory=self.far)
        self.assertRaises(OSError, self.open_sftp().symlink, "elsewhere", "/far/link")
        self.assertEqual(run("ls", cwd=self.far), "")

    def test_appending(self):
        self.put_far("log", b"one")
        self.front(ftps.Ftpsd, directory=self.far)
        self.log_in().put("APPE /far/log", b"two")
        self.assertEqual(self.get_far("log"), b"onetwo")


if __name__ == "__main__":
    tervox.main()
