"""An SFTP client that wants more than it may have, or wants to bring its session down."""

import os
import signal
import socket
import struct

import paramiko

import tervox
from tervox import run, wait_for

INIT, OPEN, READ, MKDIR, REALPATH, EXTENDED = 1, 3, 5, 14, 16, 200


def string(data):
    return struct.pack(">I", len(data)) + data


def request(kind, *fields):
    return string(struct.pack(">BI", kind, 3) + b"".join(fields))


class HostileSftpTest(tervox.DaemonTest):
    def serve(self, options=""):
        self.user = tervox.Account()
        self.home = self.user.home
        self.daemon = self.start(options)
        self.connect()

    def connect(self):
        self.client = paramiko.Transport(("127.0.0.1", self.daemon.port))
        self.addCleanup(self.client.close)
        self.client.connect(username=self.user.name, password=self.user.password)
        self.files = self.client.open_sftp_client()
        self.files.get_channel().settimeout(30)

    def open_channel(self, version=3, **options):
        """An SFTP channel without paramiko's client, after the exchange of versions."""
        channel = self.client.open_session(**options)
        channel.settimeout(30)
        channel.invoke_subsystem("sftp")
        self.ask(channel, string(struct.pack(">BI", INIT, version)))
        return channel

    def ask(self, channel, record):
        channel.sendall(record)
        stream = channel.makefile("rb", 0)
        return stream.read(struct.unpack(">I", stream.read(4))[0])

    def copy(self, source, target):
        # paramiko has no fields of one byte: 1 is "overwrite", and the zeros are no attributes.
        self.files._request(EXTENDED, "copy-file", source, target, 1 << 24, 0)

    def test_denied_names_behind_links(self):
        rules = "FileExtensionsDenied { exe }\nInvalidFilepathCharacters { 0x3a }\n"
        self.serve(rules)
        for options in ("", "RestrictSFTPToHome yes"):
            self.daemon.reload(rules + options)
            self.connect()
            run(f"""su {self.user.name} -c 'cd; rm -f *; echo old > old.exe; echo new > plain
                ln -s run.exe ok; ln -s ok chain; ln -s a:b odd; ln -s old.exe old
                ln -s plain fine'""")
            for name in ("ok", "chain", "odd", "old"):
                with self.subTest(options + name):
                    self.assertRaises(OSError, self.files.open, name, "w")
                    self.assertRaises(OSError, self.copy, "plain", name)
            self.copy("old.exe", "fine")
            self.assertEqual(run("cat old.exe plain; ls", cwd=self.home).split(),
                             "old old chain fine odd ok old old.exe plain".split())
            self.files.open("fine", "w").close()

    def test_proc_shows_only_what_the_user_may_see(self):
        self.serve()
        with self.files.open("/proc/1/stat") as file:
            own = run(f"su {self.user.name} -c 'cat /proc/1/stat'")
            addresses = slice(25, 28)
            self.assertEqual(file.read().decode().split()[addresses], own.split()[addresses])

        session = self.daemon.sessions()[0]
        self.files.symlink("/proc/self/maps", "maps")
        for path in ("/proc/self/maps", "/proc/thread-self/stat", f"/proc/{session}/maps", "maps",
                     "/proc/self/root/etc/passwd", "/dev/fd/0"):
            with self.subTest(path):
                self.assertRaises(OSError, self.files.open, path)
                self.assertRaises(OSError, self.copy, path, "copy")
        self.assertRaises(OSError, self.files.listdir, "/proc/self/map_files")
        for operation in (self.files.readlink, self.files.stat):
            self.assertRaises(OSError, operation, "/proc/self/fd/0")
        self.assertEqual(self.files.normalize("/proc/self/exe"), "/proc/self/exe")
        self.assertIn(b"Linux", self.files.open("/proc/version").read())

    def test_files_without_an_end(self):
        self.serve()
        run("mkfifo -m 666 fifo; echo text > plain", cwd=self.home)
        for name, refused in {
                "read": lambda: self.files.open("fifo"),
                "write": lambda: self.files.open("fifo", "w"),
                "copy from": lambda: self.copy("fifo", "copy"),
                "copy to": lambda: self.copy("plain", "fifo"),
                "copy zeros": lambda: self.copy("/dev/zero", "/dev/null"),
                "hash zeros": lambda: self.files._request(EXTENDED, "check-file-name", "/dev/zero",
                                                          "sha1", *[0] * 5)}.items():
            with self.subTest(name), self.assertRaisesRegex(OSError, "No such device|Invalid arg"):
                refused()
        self.assertEqual(self.files.open("/dev/zero").read(3), bytes(3))

    def test_client_that_asks_and_never_reads(self):
        self.serve()
        channel = self.open_channel(window_size=32768)
        self.assertLessEqual(channel.out_window_size, 16 << 20)
        handle = self.ask(channel, request(OPEN, string(b"/dev/zero"), struct.pack(">II", 1, 0)))[5:]
        channel.sendall(request(READ, handle, struct.pack(">QI", 0, 1 << 17)) * 500_000)
        self.files.stat(".")  # all of it has arrived
        self.client.close()
        wait_for(lambda: not self.daemon.sessions(), "the end of the session")
        # What it had asked for would be 65 GB.
        self.assertRegex(self.daemon.log(), r"/dev/zero': \d{7} bytes downloaded")

    def test_sigterm_during_slow_requests(self):
        self.serve()
        channel = self.open_channel()
        # Each of them waits for the missing folder, and holds up nothing else.
        channel.sendall(request(MKDIR, string(b"missing/new"), bytes(4)) * 100)
        self.assertIn(b"/home-", self.ask(channel, request(REALPATH, string(b"."))))
        os.kill(self.daemon.sessions()[0], signal.SIGTERM)
        wait_for(lambda: not self.daemon.sessions(), "the end of the session", 60)

    def test_requests_that_would_take_days(self):
        """They end with their client, and at SIGTERM."""
        self.serve()
        run("truncate -s 1P sparse", cwd=self.home)
        # Version 4 knows text files.
        open_text = request(OPEN, string(b"sparse"), struct.pack(">IIB", 0x41, 0, 1))
        for search in (lambda _: (string(b"check-file-name"), string(b"sparse"), string(b"sha1"),
                                  bytes(20)),
                       lambda handle: (string(b"text-seek"), handle, struct.pack(">Q", 1))):
            for is_terminated in (False, True):
                session, = self.daemon.sessions()
                channel = self.open_channel(version=4)
                handle = self.ask(channel, open_text)[5:]
                channel.sendall(request(EXTENDED, *search(handle)))
                wait_for(lambda: int(run(f"cat /proc/{session}/io").split()[1]) > 1 << 24, "reading")
                os.kill(session, signal.SIGTERM) if is_terminated else self.client.close()
                wait_for(lambda: not self.daemon.sessions(), "the end of the session")
                self.connect()

    def test_large_copy_for_a_client_that_has_left(self):
        self.serve()
        run("truncate -s 256M sparse", cwd=self.home)
        session, = self.daemon.sessions()
        channel = self.open_channel()
        os.kill(session, signal.SIGSTOP)  # so that it finds the request and the hang-up together
        channel.sendall(request(EXTENDED, *map(string, (b"copy-file", b"sparse", b"copy")), bytes(5)))
        self.client.sock.shutdown(socket.SHUT_WR)
        os.kill(session, signal.SIGCONT)
        wait_for(lambda: not self.daemon.sessions(), "the end of the session")
        self.assertFalse(os.path.exists(f"{self.home}/copy"))

    def test_root_that_is_replaced_by_a_link(self):
        self.serve()
        run(f"""su {self.user.name} -c 'cd; mkdir -p rw/inner ro; touch ro/file'
            ln -s ../ro rw/admins; mkdir {self.daemon.folder}/admins
            ln -s {self.home}/ro {self.daemon.folder}/admins/link""", cwd=self.home)
        self.daemon.reload(f"""SFTPVirtualDirectories {{
            Alias "rw" {{ Directory "$HOME/rw" AllowUsers{{*}} }}
            Alias "inner" {{ Directory "$HOME/rw/inner" AllowUsers{{*}} }}
            Alias "ro" {{ Directory "{self.daemon.folder}/admins/link"
                AllowUsers{{*:perm={{read,list}}}} }} }}""")

        def is_open(name):
            try:
                return self.files.listdir(f"/{name}") is not None
            except PermissionError:
                return False

        def get_roots():
            self.connect()
            return sorted(filter(is_open, self.files.listdir("/")))

        self.assertEqual(get_roots(), ["inner", "ro", "rw"])
        self.files.rmdir("/rw/inner")
        self.files.symlink("/ro", "/rw/inner")
        self.assertEqual(get_roots(), ["ro", "rw"])
        self.daemon.wait_for_log("may have placed the symbolic link '.*/rw/inner'")
        self.assertRaises(PermissionError, self.files.posix_rename, "/rw/admins", "/rw/inner")
        run("chown -h nobody admins/link", cwd=self.daemon.folder)
        self.assertEqual(get_roots(), ["rw"])

    def test_extended_data_closes_the_channel(self):
        self.serve()
        channel = self.open_channel()
        channel.send_stderr(b"x")
        self.assertEqual(channel.recv(1), b"")
        self.daemon.wait_for_log("packet with invalid structure")
        self.files.stat(".")


if __name__ == "__main__":
    tervox.main()
