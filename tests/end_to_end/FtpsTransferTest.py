"""Transfers over tervox-ftpsd's data connections, with their replies and triggers."""

import concurrent.futures
import contextlib
import ftplib
import os
import re
import select
import signal
import socket
import ssl
import struct
import subprocess
import time

import ftps
import tervox
from tervox import FOLDER, run, wait_for


def reset(connection):
    connection.setsockopt(socket.SOL_SOCKET, socket.SO_LINGER, struct.pack("ii", 1, 0))
    connection.close()


class FtpsTransferTest(ftps.FtpsTest):
    def test_mirror_both_ways(self):
        self.serve()
        tree = f"{FOLDER}/tree"
        for count in (0, 3, 50, 120):
            os.makedirs(f"{tree}/of {count}")
            for i in range(count):
                with open(f"{tree}/of {count}/{i}", "wb") as file:
                    file.write(os.urandom(i * 300))
        for name in ("größe", "日本語", "two  blanks", "-l", 'quo"te', "a;b=c", "st*r?", "[x]", ".dot",
                     "back\\slash", "100%"):
            os.makedirs(f"{tree}/odd/{name}")
            with open(f"{tree}/odd/{name}/{name}", "w") as file:
                file.write(name)
        self.lftp(f"mirror -R -v --no-perms {tree} tree")
        run(f"diff -r {tree} {self.user.home}/tree")
        for mlsd in ("yes", "no"):
            self.lftp(f"set ftp:list-options -a; set ftp:use-mlsd {mlsd}; "
                      f"mirror tree {tree}-{mlsd}")
            run(f"diff -r {tree} {tree}-{mlsd}")

    def test_listings(self):
        self.serve()
        run(f"cd {self.user.home} && install -d -o {self.user.name} -- sub -old 'su?'")
        self.write("-old/x")
        self.write("su?/y")
        for name in ["a.txt", "two\r\nlines", *range(120), "z.txt"]:
            self.write(f"sub/{name}", b"abc")
        for target, link in (("a.txt", "link"), (".", "loop"), ("gone", "dangling")):
            os.symlink(target, f"{self.user.home}/sub/{link}")
        os.chmod(f"{self.user.home}/sub/a.txt", 0o4755)
        os.utime(f"{self.user.home}/sub/a.txt", (0, 981173106))
        client = self.log_in()

        # Clients put the names into their next commands.
        for path, names in (("sub/*.txt", ["sub/a.txt", "sub/z.txt"]), ("sub/two*", ["sub/two??lines"]),
                            ("/et?", ["/etc"]), ("sub/a.txt", ["sub/a.txt"]), ("su?", ["su?/y"]),
                            ("-la -1 su*", ["su?", "sub"]), ("-old", ["-old/x"]),
                            ("-a -old", ["-old/x"]), ("-- -old", ["-old/x"])):
            self.assertEqual(sorted(client.nlst(path)), names)
        self.assertNotIn("..", client.nlst("-a"))
        for shown, options in ((False, ("", "*", "-l")), (True, ("-a", "-lA", ".p*"))):
            for option in options:
                self.assertEqual(".profile" in client.nlst(option), shown, option)
        names = [name for name in os.listdir(f"{self.user.home}/sub") if "\n" not in name]
        for option, order in (("", sorted(names)), ("-r", sorted(names, reverse=True)),
                              ("-t", ["z.txt", "a.txt"]), ("-ltr", ["a.txt", "z.txt"])):
            listed = [name.removeprefix("sub/") for name in client.nlst(f"{option} sub".strip())]
            self.assertEqual([name for name in listed if name in order], order)
        self.assertRegex(client.get("LIST -la sub/a.txt"), rb"^-rwxr-xr-x .* 3 Feb 0.  2001 sub/a")
        for options, dots in (("", []), ("-l -a ", [b".", b".."])):
            listing = client.get(f"LIST {options}sub")
            self.assertEqual(sorted(re.findall(rb"(?m)^l.* (\S+ -> .*)\r", listing)),
                             [b"dangling -> gone", b"link -> a.txt", b"loop -> ."])
            self.assertEqual(sorted(re.findall(rb"(?m)^d.* (\.+)\r", listing)), dots)
        self.assertRaisesRegex(ftplib.error_perm, "550 File unavailable: No such", client.nlst, "no")
        facts = dict(client.mlsd("sub"))
        self.assertEqual(facts["a.txt"], {"type": "file", "size": "3", "modify": "20010203040506",
                                          "unix.mode": "4755"})
        self.assertEqual(facts["link"], facts["a.txt"])
        self.assertEqual({facts[name]["type"] for name in ("loop", "dangling")}, {"OS.unix=symlink"})
        # Under any other name, clients would take the folder for one of its subfolders.
        self.assertEqual(facts["."]["type"], "cdir")
        self.assertEqual(dict(client.mlsd(facts=["size", "type"]))["sub"], {"type": "dir"})

    def test_upload_that_breaks_before_its_data(self):
        """The old data must be gone: lftp would take it for a part of its own, and resume."""
        self.serve()
        self.write("file", b"old")
        client = self.log_in()
        self.check_replies(client, ("EPSV", "229"), ("STOR file", "150"))
        self.assertEqual(self.read("file"), b"")
        client.abort()

    def test_listing_that_is_cut_short(self):
        self.serve()
        client = self.log_in()
        with subprocess.Popen(["sleep", "600"], user=self.user.name) as process:
            address = client.makepasv()
            self.check_replies(client, (f"NLST /proc/{process.pid}/net", "150"))
            process.kill()  # the open folder can no longer be read
            os.waitid(os.P_PID, process.pid, os.WEXITED | os.WNOWAIT)
            with client.protect(socket.create_connection(address, 60)):
                self.assertRegex(client.getline(), "526 Transfer failed: .")

    def test_download_of_a_log_that_grows(self):
        """The client gets the bytes that the first reply has counted."""
        self.serve()
        path = self.write("log", b"old")
        client = self.log_in()
        address = client.makepasv()
        self.check_replies(client, ("RETR log", "150 Status okay; sending the file (3 bytes)"))
        with open(path, "ab") as file:
            file.write(b"new")
        with client.protect(socket.create_connection(address, 60)) as data:
            self.assertEqual(b"".join(iter(lambda: data.recv(100), b"")), b"old")
        client.voidresp()

    def test_newest_of_very_many_files(self):
        """Scripts fetch it, or delete the others."""
        self.serve()
        run(f"cd {self.user.home}; mkdir spool; cd spool; seq 20000 | xargs touch -d 2001-02-03")
        self.write("spool/newest", b"")
        client = self.log_in()
        self.assertTrue(client.get("NLST -t spool").startswith(b"spool/newest\r\n"))

    def test_restart_and_append(self):
        self.serve()
        client = self.log_in()
        client.put("APPE file", b"0123")
        client.put("APPE file", b"456")
        client.put("STOR file", b"ab", rest=2)
        self.assertEqual(self.read("file"), b"01ab456")
        self.assertEqual([client.get("RETR file", rest) for rest in (5, 7)], [b"56", b""])
        for command in ("RETR file", "STOR file", "STOR missing"):
            self.assertRaisesRegex(ftplib.error_perm, "550 .* REST", client.get, command, 8)

        # The offset holds until the next upload or download, whatever comes between.
        self.check_replies(client, ("RETR file", "425"), ("REST 3", "350"), ("REST x", "501"),
                           ("SIZE file", "213"), ("TYPE I", "200"))
        client.get("NLST")
        client.put("STOR file", b"new")
        self.assertEqual(self.read("file"), b"01anew6")
        client.put("APPE file", b"7", rest=2)  # always to the end
        self.assertEqual(self.read("file"), b"01anew67")
        for command, reply in (("STOR file", "425"), (f"USER {self.user.name}", "331")):
            self.check_replies(client, ("REST 3", "350"), (command, reply))
        client.login(self.user.name, self.user.password)
        client.put("STOR file", b"whole")
        self.assertEqual(self.read("file"), b"whole")

    def test_several_append_to_one_file(self):
        self.serve()
        clients = self.log_in(), self.log_in()
        connections = [client.transfercmd("APPE log") for client in clients]
        for client, data, line in zip(clients, connections, (b"one\n", b"two\n")):
            data.sendall(line)
            data.close()
            client.voidresp()
        self.assertEqual(self.read("log"), b"one\ntwo\n")

    def test_file_in_use(self):
        self.serve()
        run(f"install -o {self.user.name} -m 755 /bin/sleep {self.user.home}/program")
        client = self.log_in()
        client.makepasv()
        with subprocess.Popen([f"{self.user.home}/program", "600"]) as process:
            reply = client.ask("STOR program")
            process.kill()
        self.assertEqual(reply, "550 File unavailable: Text file busy")

    def test_beyond_4_gib(self):
        self.serve()
        offset = 5 << 30
        os.truncate(self.write("huge"), offset)
        client = self.log_in()
        client.put("STOR huge", b"far", rest=offset - 1)
        client.put("APPE huge", b"ther")
        self.assertEqual(os.path.getsize(f"{self.user.home}/huge"), offset + 6)
        self.assertEqual(client.size("huge"), offset + 6)
        self.assertEqual(dict(client.mlsd())["huge"]["size"], str(offset + 6))
        client.voidcmd("TYPE I")
        # Across the limit of 32 bits, in one transfer.
        os.truncate(f"{self.user.home}/huge", (4 << 30) - 500_000)
        self.assertEqual(client.size("huge"), (4 << 30) - 500_000)
        contents = os.urandom(1_000_000)
        client.put("APPE huge", contents)
        self.assertTrue(self.curl("huge", "-C", str((4 << 30) - 500_000)) == contents)

    def test_appending_ignores_the_size_that_the_client_was_told(self):
        self.serve()
        self.write("log", b"a\n" * 10)
        client = self.log_in()
        client.voidcmd("TYPE A")
        self.assertEqual(client.size("log"), 30)
        client.voidcmd("TYPE I")
        client.put("APPE log", b"b")
        self.assertEqual(client.size("log"), 21)
        client.rename("log", "old")
        client.put("APPE log", b"b")
        self.assertEqual(self.read("log"), b"b")

    def test_text(self):
        self.serve()
        client = self.log_in()
        client.voidcmd("TYPE A")
        local = b"a\nb\r\nc\r" * 50_000  # blocks end everywhere in it
        network = local.replace(b"\n", b"\r\n")
        client.put("STOR text", network)
        self.assertTrue(self.read("text") == local)
        self.assertTrue(client.get("RETR text") == network)
        # Sizes and offsets count the line ends of the network.
        self.assertEqual(client.size("text"), len(network))
        for offset in (1, 2, 3, 100_000, 100_001, 100_002, 100_003, len(network)):
            self.assertTrue(client.get("RETR text", offset) == network[offset:], offset)
        self.assertRaisesRegex(ftplib.error_perm, "REST", client.get, "RETR text", len(network) + 1)
        for command, uses_rest in ("STOR text", True), ("APPE text", False):
            os.truncate(f"{self.user.home}/text", 70_002)
            size = client.size("text")
            client.put(command, network[size:], size if uses_rest else None)
            self.assertTrue(self.read("text") == local, command)
        client.put("STOR text", network[2:], 2)  # between CR and LF
        self.assertTrue(self.read("text") == local)

    def test_listing_for_a_client_that_closes_its_control_connection(self):
        """The client closes it right after QUIT, and goes on reading the listing."""
        self.serve(level=0)
        for name in range(200):
            self.write(f"file{name}")
        client = self.log_in(tls=False)
        with socket.create_connection(client.makepasv(), 60) as data, data.makefile() as names:
            client.voidcmd("NOOP")
            (session,) = self.daemon.sessions()
            os.kill(session, signal.SIGSTOP)  # so that it is closed when the listing begins
            client.sock.sendall(b"NLST file*\r\nQUIT\r\n")
            client.close()
            os.kill(session, signal.SIGCONT)
            self.assertEqual(len(names.readlines()), 200)

    def test_small_uploads_lose_no_byte(self):
        self.serve("LogTopicDebug no")
        files = {str(i): os.urandom(i * 37) for i in range(1000)}

        def upload(names):
            client = self.log_in(version=ssl.TLSVersion.TLSv1_3)
            for name in names:
                client.put(f"STOR {name}", files[name])

        with concurrent.futures.ThreadPoolExecutor(20) as threads:
            list(threads.map(upload, [list(files)[i::20] for i in range(20)]))
        self.assertEqual([name for name in files if self.read(name) != files[name]], [])

    def test_uploads_that_fail(self):
        self.serve("FTPSIdleTimeout 5\n" + self.note_triggers("Upload", "UploadFailed"))
        run(f"cd {self.user.home} && mkdir small && mount -t tmpfs -o size=64k none small")
        client = self.log_in()

        def begin(name):
            data = self.enterContext(client.transfercmd(f"STOR {name}"))
            data.sendall(b"start")
            wait_for(lambda: self.read(name), "the first write")
            return data

        client.put("STOR whole", b"all")
        client.makepasv()
        client.putcmd("STOR whole")
        self.assertEqual([client.getline()[:3], client.ask("ABOR")[:3], client.getline()[:3]],
                         ["150", "426", "226"])
        reset(begin("reset"))
        self.assertEqual(client.getline()[:3], "426")
        data = begin("cut")
        os.write(data.fileno(), b"\x17\x03\x03\x01\x00half a record")
        data.close()
        self.assertEqual(client.getline()[:3], "426")
        # The server takes the rest of the data, so that the client gets to read the reply.
        self.assertRaisesRegex(ftplib.error_perm, "526 Transfer failed: No space left on device",
                               client.put, "STOR small/full", bytes(8 << 20))
        begin("aborted")
        self.assertEqual([client.ask("ABOR")[:3], client.getline()[:3]], ["426", "226"])
        begin("stalled")
        self.assertEqual([client.getline()[:3], client.getline()[:3]], ["426", "421"])
        client = self.log_in()
        data = begin("killed")
        wait_for(lambda: len(self.daemon.sessions()) == 1, "the end of the first session")
        (session,) = self.daemon.sessions()
        os.kill(session, signal.SIGSTOP)  # so that it finds both connections closed
        wait_for(lambda: ") T " in run(f"cat /proc/{session}/stat"), "the stop")
        data.close()
        client.close()
        os.kill(session, signal.SIGCONT)
        self.assertEqual(self.notes(), ["Upload whole"] + [
            f"UploadFailed {name}"
            for name in ("aborted", "cut", "full", "killed", "reset", "stalled", "whole")])

    def test_half_a_file_of_a_client_that_crashes(self):
        self.serve(self.note_triggers("Upload", "UploadFailed"))
        for _ in range(10):
            client = self.log_in()
            data = client.transfercmd("STOR file")
            sender = os.fork()
            if sender == 0:
                data.sendall(bytes(8 << 20))
                os._exit(0)  # the system closes both connections, one after the other
            data.close()
            client.close()
            os.waitpid(sender, 0)
        self.assertEqual(self.notes(), ["UploadFailed file"] * 10)

    def test_devices_that_close_both_connections(self):
        """Right after the data. Only TLS's close alert tells that the file is complete."""
        self.serve(self.note_triggers("Upload", "UploadFailed"))
        contents = os.urandom(300_000)
        for name in ("whole", "perhaps cut"):
            client = self.log_in()
            data = client.transfercmd(f"STOR {name}")
            data.sendall(contents)
            if name == "whole":
                data.setblocking(False)
                with contextlib.suppress(ssl.SSLWantReadError):
                    data.unwrap()
            data.close()
            client.close()
        self.assertEqual(self.notes(), ["Upload whole", "UploadFailed perhaps cut"])
        for name in ("whole", "perhaps cut"):
            self.assertTrue(self.read(name) == contents, name)

    def test_download_ends_after_the_client_has_closed_it(self):
        """Some clients miss the last reply when it comes together with the first."""
        self.serve(level=0)
        self.write("file", b"small")
        client = self.log_in(tls=False)

        def comes_late():
            with socket.create_connection(client.makepasv(), 60) as data:
                client.sock.sendall(b"RETR file\r\n")
                while data.recv(100):
                    pass
                reply = client.sock.recv(100)
                early, _, _ = select.select([client.sock], [], [], 0.02)
            if b"226" in reply:
                return False
            client.voidresp()
            return not early

        # The server doesn't wait for long, and a busy machine may let that time pass.
        self.assertTrue(any(comes_late() for _ in range(10)))

    def test_refusal_comes_before_the_end_of_the_data_connection(self):
        self.serve(level=0)
        client = self.log_in(tls=False)
        for _ in range(50):
            with socket.create_connection(client.makepasv(), 60) as data:
                client.putcmd("RETR missing")
                with contextlib.suppress(ConnectionResetError):
                    data.recv(1)
                self.assertTrue(select.select([client.sock], [], [], 0)[0])
                self.assertEqual(client.getmultiline()[:3], "550")

    def test_commands_wait_for_the_transfer(self):
        self.serve(self.note_triggers("Upload", "UploadFailed", "Download", "DownloadFailed"))
        contents = os.urandom(20_000_000)
        client = self.log_in()
        with client.transfercmd("STOR file") as data:
            client.sock.sendall(b"NOOP\r\nPWD\r\nWHAT\r\n")
            client.sock.sendall(b"EPSV\r\nNOOP\r\nQUIT\r\n")
            data.sendall(contents)
        self.assertEqual([client.getline()[:3] for _ in range(7)],
                         ["226", "200", "257", "500", "229", "200", "221"])
        self.assertTrue(self.read("file") == contents)
        client = self.log_in()
        with client.transfercmd("RETR file") as data:
            client.putcmd("QUIT")
            client.close()  # some don't wait for the replies
            self.assertTrue(b"".join(iter(lambda: data.recv(1 << 20), b"")) == contents)
        self.assertEqual(self.notes(), ["Download file", "Upload file"])

    def test_upload_whose_close_fails(self):
        self.serve(self.note_triggers("Upload", "UploadFailed"))
        client = self.log_in()
        (session,) = self.daemon.sessions()
        with tervox.failing(session, "close", "error=EDQUOT", self.write("file")):
            self.assertRaisesRegex(ftplib.error_perm, "526", client.put, "STOR file", b"data")
        client.quit()
        self.assertEqual(self.notes(), ["UploadFailed file"])

    def test_data_after_the_close_alert_is_ignored(self):
        self.serve()
        client = self.log_in()
        with client.transfercmd("STOR file") as data:
            data.sendall(b"real")
            data.setsockopt(socket.IPPROTO_TCP, socket.TCP_CORK, 1)  # one segment has both
            data.setblocking(False)
            with contextlib.suppress(ssl.SSLWantReadError):
                data.unwrap()
            os.write(data.fileno(), b"forged")
            data.setsockopt(socket.IPPROTO_TCP, socket.TCP_CORK, 0)
            client.voidresp()
        self.assertEqual(self.read("file"), b"real")

    def test_downloads_that_are_interrupted(self):
        self.serve(self.note_triggers("Download", "DownloadFailed"), level=0)
        size = 64 << 20  # more than the system's buffers hold
        for name in ("half-closed", "closed", "aborted"):
            os.truncate(self.write(name), size)
        client = self.log_in(tls=False)
        data, told_size = client.ntransfercmd("RETR half-closed")
        self.assertEqual(told_size, size)
        with data, data.makefile("rb") as stream:
            data.shutdown(socket.SHUT_WR)
            self.assertEqual(len(stream.read()), size)
        client.voidresp()
        client.transfercmd("RETR closed").close()
        self.assertEqual([client.abort()[:3], client.getline()[:3]], ["426", "226"])
        with client.transfercmd("RETR aborted"):
            client.putcmd("NOOP")
            self.assertEqual([client.abort()[:3], client.getline()[:3], client.getline()[:3]],
                             ["426", "200", "226"])
        self.check_replies(client, ("TYPE A", "200"), ("SIZE closed", "213"), ("RETR no", "425"),
                           ("EPSV", "229"), ("RETR missing", "550"), ("QUIT", "221"))
        self.assertEqual(self.notes(), ["Download half-closed"] + [
            f"DownloadFailed {name}" for name in ("aborted", "closed", "missing")])

    def test_client_that_resets_the_connection_once_it_has_all(self):
        self.serve(self.note_triggers("Download", "DownloadFailed"), level=0)
        self.write("file", bytes(100_000))
        client = self.log_in(tls=False)
        with client.transfercmd("RETR file") as data:
            while data.recv(10_000):
                pass
            reset(data)
        client.voidresp()
        client.quit()
        self.assertEqual(self.notes(), ["Download file"])

    def test_bandwidth_limit(self):
        self.serve("BandwidthLimit 100\nFTPSIdleTimeout 3")
        client = self.log_in()
        contents = os.urandom(450 * 1024)
        for move in (lambda: client.put("STOR file", contents),
                     lambda: self.assertTrue(client.get("RETR file") == contents)):
            start = time.monotonic()
            move()  # which outlasts the idle time-out
            self.assertGreater(time.monotonic() - start, 3)


if __name__ == "__main__":
    tervox.main()
