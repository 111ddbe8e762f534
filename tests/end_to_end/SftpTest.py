"""Files over SFTP, with the clients that people use."""

import asyncio
import os
import shutil
import subprocess
import unittest
import warnings

import paramiko

with warnings.catch_warnings(action="ignore"):  # about old ciphers that it imports
    import asyncssh

import tervox
from tervox import FOLDER, run, wait_for


class SftpTest(tervox.DaemonTest):
    def serve(self, options=""):
        self.log_in(options)
        self.home = self.user.home
        self.here = f"{FOLDER}/here-{self.user.name}"
        os.mkdir(self.here)
        self.key = self.ssh[self.ssh.index("-i") + 1]

    def sftp(self, commands, status=0):
        """Runs OpenSSH's client in the local folder, and returns its output."""
        options = self.ssh[1:self.ssh.index("-l")]
        client = subprocess.run(
            ["sftp", *options, "-P", str(self.daemon.port), "-b", "-",
             f"{self.user.name}@127.0.0.1"],
            input=os.fsencode(commands), cwd=self.here, capture_output=True, timeout=120)
        output = os.fsdecode(client.stdout + client.stderr)
        self.assertEqual(client.returncode, status, output)
        return output

    def list_tree(self, folder):
        return sorted(run(f"cd {folder} && find . -printf '%p %m %Ts\\n' && "
                          "find . -type f -exec md5sum {} +", errors="surrogateescape").split("\n"))

    def make_tree(self, count):
        run(f"""mkdir -p tree/empty tree/äöü; cd tree
            for i in $(seq {count}); do echo $i > $((i % 10))-$i; done
            head -c 5000000 /dev/urandom > big; : > nothing; chmod 600 big; chmod 751 äöü
            echo a > 'äöü/ 日本  "x"'; echo b > 'äöü/\\back'
            find . -exec touch -d '2001-02-03 04:05:06' {{}} +""", cwd=self.here)
        return self.list_tree(f"{self.here}/tree")

    def test_tree_comes_back_as_it_was(self):
        self.serve()
        tree = self.make_tree(1200)  # more files than a process may usually have open
        self.sftp("put -pR tree\nget -pR tree back\n")
        self.assertEqual(self.list_tree(f"{self.home}/tree"), tree)
        self.assertEqual(self.list_tree(f"{self.here}/back"), tree)

    def test_names_keep_their_bytes(self):
        """Even if they aren't UTF-8, two names never become one, and no name becomes another."""
        self.serve()
        names = ["café".encode(), b"caf\xe9", b"caf\xed\xb3\xa9", b"\xff"]
        os.mkdir(f"{self.here}/odd")
        for name in names:
            with open(os.fsencode(f"{self.here}/odd/") + name, "wb") as file:
                file.write(name)
        self.sftp("put -pR odd\nget -pR odd back\n")
        for copy in f"{self.home}/odd", f"{self.here}/back":
            run(f"diff -r odd {copy}", cwd=self.here, errors="surrogateescape")
        self.sftp("cd odd\nrm caf\udce9\nrename café caf\udce9\nrename caf\udce9 'caf\udce9 new'\n"
                  "ln -s caf\udce9 link\n")
        self.assertCountEqual(os.listdir(os.fsencode(f"{self.home}/odd")),
                              [*names[2:], b"caf\xe9 new", b"link"])
        self.assertEqual(os.readlink(f"{self.home}/odd/link"), "caf\udce9")

    def test_resumes_beyond_4_gib(self):
        self.serve()
        run(f"""truncate -s 5G file; echo end >> file
            truncate -s 5G {self.home}/file; chown {self.user.name} {self.home}/file""",
            cwd=self.here)
        self.sftp("reput file\n")
        self.assertEqual(run(f"tail -c 4 {self.home}/file; stat -c %s {self.home}/file"),
                         "end\n5368709124\n")
        run("truncate -s 5G file", cwd=self.here)
        self.sftp("reget file\n")
        self.assertEqual(run("tail -c 4 file; stat -c %s file", cwd=self.here),
                         "end\n5368709124\n")

    def test_lftp_and_curl(self):
        self.serve()
        self.make_tree(50)
        program = " ".join(self.ssh[:self.ssh.index("-l")])
        # As a job without a locale.
        run(f"""LC_ALL=C lftp -c 'set sftp:connect-program "{program}"; set net:max-retries 1
            open sftp://{self.user.name}:@127.0.0.1:{self.daemon.port}
            mirror -R --parallel=3 tree; mirror --parallel=3 tree back; rm -r tree/äöü'""",
            cwd=self.here, timeout=120)
        run("diff -r tree back", cwd=self.here)
        self.assertEqual(os.stat(f"{self.here}/back/big").st_mtime, 981_173_106)
        self.assertFalse(os.path.exists(f"{self.home}/tree/äöü"))

        curl = (f"curl -sSkf --key {self.key} --pubkey {self.key}.pub -u {self.user.name}: "
                f"sftp://127.0.0.1:{self.daemon.port}{self.home}/")
        run(f"{curl}new -T tree/big; {curl}new -o new", cwd=self.here)
        run("cmp tree/big new", cwd=self.here)

    @unittest.skipUnless(os.path.exists("/dev/fuse"), "FUSE is missing")
    def test_a_name_changes_its_case(self):
        """On a disk from Windows, where a file's short name counts as a hard link."""
        self.serve()
        disk, file = f"{self.home}/disk", f"{self.home}/disk/holiday photo"
        mount = f"lowntfs-3g -o ignore_case,allow_other {self.here}/image {disk}"
        run(f"truncate -s 5M image; mkntfs -FQq image; mkdir {disk}; {mount}; echo x > '{file}'",
            cwd=self.here, stderr=subprocess.DEVNULL)
        os.setxattr(file, "system.ntfs_dos_name", b"HOLIDA~1")
        run(f"umount {disk}; {mount}")
        self.addCleanup(run, f"umount {disk}")
        self.assertEqual(os.stat(file).st_nlink, 2)
        self.sftp('rename "disk/holiday photo" "disk/Holiday Photo"')
        self.assertEqual([name.lower() for name in os.listdir(disk)], ["holiday photo"])

    @unittest.skipUnless(os.path.exists("/dev/fuse") and shutil.which("sshfs"), "FUSE is missing")
    def test_mounted(self):
        self.serve()
        mount = f"{self.here}/mount"
        os.mkdir(mount)
        program = " ".join(self.ssh[:self.ssh.index("-l")])
        run(f"sshfs -o ssh_command='{program}' -p {self.daemon.port} "
            f"{self.user.name}@127.0.0.1: {mount}")
        try:
            run("""set -e
                mkdir -p a/b; echo one > a/file; echo two >> a/file; truncate -s 5 a/file
                cp a/file a/b/copy; mv a/b/copy a/b/moved; echo other > a/b/other
                mv a/b/other a/b/moved; ln -s a/b/moved link; chmod 640 a/b/moved
                touch -d '2001-02-03 04:05:06' a/b/moved; head -c 3000000 /dev/urandom > a/big
                cmp a/big a/big; df . > /dev/null; rm a/big; rmdir a/b 2> /dev/null && exit 1
                rm -r a/b/moved a/b""", cwd=mount)
            self.assertEqual(run(f"cd {self.home}; cat a/file; find -type l"),
                             "one\nt./link\n")
        finally:
            run(f"umount {mount}")

    def open_paramiko(self):
        client = paramiko.Transport(("127.0.0.1", self.daemon.port))
        self.addCleanup(client.close)
        client.connect(username=self.user.name,
                       pkey=paramiko.Ed25519Key.from_private_key_file(self.key))
        return paramiko.SFTPClient.from_transport(client)

    def test_paramiko(self):
        self.serve()
        files = self.open_paramiko()
        data = os.urandom(2_000_000)
        with files.open("file", "wb") as file:
            file.set_pipelined(True)
            file.write(data)
        with files.open("file", "r+b") as file:
            file.seek(1_000_000)
            file.write(b"here")
            file.truncate(1_500_000)
            file.chmod(0o640)
            self.assertEqual(file.stat().st_size, 1_500_000)
        with files.open("file", "ab") as file:
            file.write(b"end")
        with files.open("file") as file:
            file.prefetch()
            self.assertEqual(file.read(), data[:1_000_000] + b"here" + data[1_000_004:1_500_000]
                             + b"end")
            self.assertEqual(file.readv([(1_000_000, 4), (1_500_000, 3)]).__next__(), b"here")
        files.utime("file", (1, 981_173_106))
        self.assertEqual(files.stat("file").st_mtime, 981_173_106)
        self.assertRaises(FileNotFoundError, files.stat, "missing")
        self.daemon.wait_for_log(r"dbg ,\d+: Failed to stat file: 'missing'")
        files.mkdir("folder")
        # A client may ask for a folder before it asks for the one above.
        files._async_request(type(None), paramiko.sftp.CMD_MKDIR, "late/new", 0)
        files.mkdir("late")
        wait_for(lambda: os.path.isdir(f"{self.home}/late/new"), "the folder in the late one")
        self.assertRaises(PermissionError, files.remove, "/etc/passwd")
        self.assertEqual(sorted(set(files.listdir()) & {"file", "folder"}), ["file", "folder"])

    def test_links_by_clients_that_name_them_in_either_order(self):
        self.serve()
        self.sftp("ln -s target openssh\n")

        async def link():
            async with asyncssh.connect("127.0.0.1", self.daemon.port, username=self.user.name,
                                        client_keys=[self.key], known_hosts=None) as client:
                async with client.start_sftp_client() as files:
                    await files.symlink("target", "asyncssh")

        asyncio.run(link())
        self.assertEqual(run("readlink openssh asyncssh", cwd=self.home), "target\ntarget\n")

    def test_what_is_refused_stays_as_it_was(self):
        for name in ("read", "write"):
            os.mkdir(f"{FOLDER}/{name}", 0o777)
            os.chmod(f"{FOLDER}/{name}", 0o777)
        run("echo text > read/file; chmod 666 read/file; ln -s ../read write/out", cwd=FOLDER)
        self.serve(f"""SFTPVirtualDirectories {{
            Alias "write" {{ Directory "{FOLDER}/write" AllowUsers{{*}} }}
            Alias "read" {{ Directory "{FOLDER}/read" AllowUsers{{*:perm={{read,list}}}} }} }}
            """)
        run("echo new > new", cwd=self.here)
        for command in ("put new /read/new", "put new /read/file", "put new /write/out/file",
                        "rm /read/file", "rename /read/file /write/file", "mkdir /read/folder",
                        "chmod 600 /read/file", "ln /read/file /write/file", "get /etc/passwd",
                        "get /write/../../etc/passwd"):
            with self.subTest(command):
                self.sftp(f"{command}\n", status=1)
        self.assertEqual(run("cat read/file; ls read write", cwd=FOLDER),
                         "text\nread:\nfile\n\nwrite:\nout\n")
        self.sftp("get /read/file\nput new /write/new\n")

    def test_way_up_from_a_link(self):
        self.serve()
        run(f"""su {self.user.name} -c 'mkdir -p app releases/7; ln -s ../releases/7 app/current
            echo app > app/conf; echo release > releases/conf'""", cwd=self.home)
        self.sftp("""get app/current/../conf
            put conf app/current/../new
            cd app/current/..
            rm conf
            """)
        self.assertEqual(run(f"cat {self.here}/conf; ls app releases", cwd=self.home),
                         "release\napp:\nconf\ncurrent\n\nreleases:\n7\nnew\n")

    def test_absolute_links_of_chrooted_users(self):
        """They begin at the user's home, as for the user's programs, and with OpenSSH."""
        self.serve("ChrootUsers { * }")
        run(f"""su {self.user.name} -c 'mkdir -p data/7; echo deep > data/7/file
            ln -s /data/7 latest; ln -s {self.home}/data/7 real; ln -s /etc etc; ln -s / top
                ln -s ../../../data/7 data/above'
            ln -s {self.home} {FOLDER}/homes; usermod -d {FOLDER}/homes {self.user.name}
            ln -s {FOLDER}/homes/data/7 named""", cwd=self.home)
        self.sftp("""ln -s /data/7 made
            get latest/file
            get real/file
            get named/file
            get made/file
            get data/above/file
            get top/latest/../7/file
            put file latest/new
            """)
        self.assertEqual(run("ls data/7", cwd=self.home), "file\nnew\n")
        self.sftp("get etc/passwd\n", status=1)
        run("echo other > other", cwd=self.here)
        for path in "data/7/new/", "latest/new/", "data/7/new/../file":  # it is no folder
            self.sftp(f"put other {path}\n", status=1)
        self.assertEqual(run("cat data/7/file data/7/new", cwd=self.home), "deep\ndeep\n")

    def test_full_disk(self):
        with open(f"{FOLDER}/note", "w") as file:
            file.write(f"#!/bin/sh\necho $* > {FOLDER}/failed\n")
        os.chmod(file.name, 0o755)
        self.serve(f"UploadFailedCommand {file.name} $ErrorCode")
        run(f"""mkdir {self.home}/full; mount -t tmpfs -o size=1m none {self.home}/full
            chown {self.user.name} {self.home}/full; head -c 3000000 /dev/urandom > big""",
            cwd=self.here)
        self.sftp("put big full/big\n", status=1)
        self.daemon.wait_for_log(r"Failed to write \d+ bytes to '.*full/big': No space left")
        wait_for(lambda: "28\n" == run(f"cat {FOLDER}/failed 2>&1 || true"), "the command")
        self.sftp("rm full/big\nput big\n")

        # Later writes find room, but the upload has failed. lftp sets the file's length at the end,
        # and takes a file of that length for complete.
        with self.open_paramiko().open("full/part", "wb", 0) as file:
            self.assertRaises(OSError, file.write, b"a" * 3_000_000)
            run(f"mount -o remount,size=9m {self.home}/full")
            size = os.path.getsize(f"{self.home}/full/part")
            self.assertRaises(OSError, file.truncate, 3_000_000)
            file.seek(size)
            file.write(b"a" * 5)
        with open(f"{self.home}/full/part", "rb") as file:
            self.assertTrue(file.read() == b"a" * (size + 5))

    def test_user_without_the_right(self):
        self.serve("AccessControl { login{ AllowUsers{*} } shell{ AllowUsers{*} } }")
        self.sftp("ls\n", status=255)
        self.daemon.wait_for_log(f"SFTP access is denied for {self.user.name}")


if __name__ == "__main__":
    tervox.main()
