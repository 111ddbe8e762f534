"""Remote roots whose servers are slow or fall silent. All time-outs share one real minute."""

import concurrent.futures
import contextlib
import io
import os
import signal
import socket
import threading
import time

from paramiko.sftp import CMD_CLOSE

import ftps
import https
import remote
import tervox
from tervox import run, wait_for


class SlowRelay:
    """Relays one connection to the server, with at most 32 KiB a second in that direction."""

    def __init__(self, server):
        self.listener = socket.create_server(("127.0.0.1", 0))
        self.port, self.folder = self.listener.getsockname()[1], server.folder
        threading.Thread(target=self.connect, args=(server.port,), daemon=True).start()

    def connect(self, port):
        near, far = self.listener.accept()[0], socket.create_connection(("127.0.0.1", port))
        threading.Thread(target=self.carry, args=(far, near, 0), daemon=True).start()
        self.carry(near, far, 1 / (32 << 10))

    @staticmethod
    def carry(source, target, seconds_a_byte):
        with contextlib.suppress(OSError):
            while data := source.recv(1 << 15):
                time.sleep(len(data) * seconds_a_byte)
                target.sendall(data)
        with contextlib.suppress(OSError):
            target.shutdown(socket.SHUT_RDWR)


class Dam:
    """Relays one connection to the server. While the gate is closed, nearly all that tervoxd
    sends stays in tervoxd's own socket buffer."""

    def __init__(self, server):
        self.listener = socket.socket()
        self.listener.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 4096)
        self.listener.bind(("127.0.0.1", 0))
        self.listener.listen()
        self.port, self.folder = self.listener.getsockname()[1], server.folder
        self.gate = threading.Event()
        self.gate.set()
        threading.Thread(target=self.connect, args=(server.port,), daemon=True).start()

    def connect(self, port):
        near, far = self.listener.accept()[0], socket.create_connection(("127.0.0.1", port))
        threading.Thread(target=SlowRelay.carry, args=(far, near, 0), daemon=True).start()
        with contextlib.suppress(OSError):
            while data := near.recv(4096):
                self.gate.wait()
                far.sendall(data)
        far.close()


class SilenceTest(remote.RemoteTest):
    def test_silent_for_a_minute(self):
        # «far» is on sshd and «other» on tervoxd, which are stopped; «mute» never answers.
        other = self.start(kind=remote.Tervoxd)
        slow = SlowRelay(self.server)
        remote.trust(self.database, other)
        remote.trust(self.database, slow)
        mute = self.enterContext(socket.create_server(("127.0.0.1", 0)))
        mute.settimeout(60)
        roots = (remote.alias("other", other.port, self.owner, "pub") +
                 remote.alias("slow", slow.port, self.owner, ".") +
                 remote.alias("mute", mute.getsockname()[1], self.owner, "/"))
        ssh = self.front(options=self.note_triggers("Upload", "UploadFailed"), roots=roots)
        writers = {root: self.open_sftp() for root in ("far", "other")}
        handles = {writer: self.open_handle(writer, f"/{root}/{root}", remote.CREATE)
                   for root, writer in writers.items()}
        newcomer, leaving = self.open_sftp(), self.open_sftp().sock.get_transport()
        patient, contents = self.open_sftp(), os.urandom(62 << 15)
        self.front(https.Daemon, roots=remote.alias("other", other.port, self.owner, "pub"))
        web = self.open_https()
        web.socket.settimeout(200)
        self.assertEqual(web.request("MKCOL", "/other/folder").status, 201)
        self.assertEqual(web.request("GET", "/far/far").status, 200)
        self.front(ftps.Ftpsd, roots=roots)
        terminated = self.log_in()
        doomed, = self.daemon.sessions()
        ftp = self.log_in()
        ftp.sock.settimeout(200)
        ftp.cwd("/far")

        os.kill(other.pid, signal.SIGSTOP)  # so it takes no new connection, either
        self.addCleanup(os.kill, other.pid, signal.SIGCONT)
        for server in self.server, other:
            remote.signal_sessions(server, signal.SIGSTOP)
            self.addCleanup(remote.signal_sessions, server, signal.SIGKILL)
        pool = self.enterContext(concurrent.futures.ThreadPoolExecutor(6))
        uploading = pool.submit(patient.putfo, io.BytesIO(contents), "/slow/slow")
        failing = [pool.submit(writer._request, CMD_CLOSE, handle)
                   for writer, handle in handles.items()]
        deleting = pool.submit(ftp.ask, "RMD folder")
        asking = pool.submit(web.request, "PROPFIND", "/", None, {"Depth": 1})
        connecting = pool.submit(newcomer.listdir, "/mute")
        self.enterContext(mute.accept()[0])

        # Another channel of a session that is waiting is served.
        self.assertTrue(newcomer.sock.get_transport().open_sftp_client().listdir("/near"))
        # A session that ends waits neither for the time-out nor for each file in turn.
        scp = leaving.open_session()
        scp.exec_command("scp -f " + " ".join(f"/mute/{n}" for n in range(20)))
        scp.sendall(b"\0")
        self.enterContext(mute.accept()[0])
        leaving.close()
        terminated.putcmd("RMD /mute/folder")
        self.enterContext(mute.accept()[0])
        os.kill(doomed, signal.SIGTERM)
        wait_for(lambda: len(ssh.sessions()) == 4 and doomed not in self.daemon.sessions(),
                 "the end of both sessions", 50)
        self.assertFalse(connecting.done())

        for request in connecting, *failing:
            self.assertRaises(OSError, request.result, 200)
        self.assertRegex(deleting.result(200), "^[45]")
        self.assertIn(b"/other/<", asking.result(200).body)
        os.kill(other.pid, signal.SIGCONT)
        for root, writer in writers.items():
            self.assertEqual(sorted(writer.listdir(f"/{root}")), ["far", "folder", "other"])
        self.assertIn("/far/folder", ftp.ask("CWD folder"))
        uploading.result(200)
        self.assertTrue(self.get_far("../slow") == contents)
        notes = "Upload slow\nUploadFailed far\nUploadFailed other\n"
        wait_for(lambda: run(f"LC_ALL=C sort {self.notebook}") == notes, "the triggers")

    def test_nothing_of_a_failed_upload_comes_later(self):
        """Another client may have stored the file anew meanwhile."""
        dam = Dam(self.server)
        remote.trust(self.database, dam)
        ssh = self.front(roots=remote.alias("held", dam.port, self.owner, "."))
        client = self.open_sftp()
        file = client.open("/held/held", "w")
        file.write(b"a" * 1000)
        dam.gate.clear()
        file.set_pipelined(True)
        with contextlib.suppress(OSError):
            client.get_channel().settimeout(1)
            file.write(b"a" * 2_000_000)
        client.sock.get_transport().close()
        wait_for(lambda: not ssh.sessions(), "the end of the session", 60)
        far = remote.descendants(self.server.pid)
        dam.gate.set()
        wait_for(lambda: not set(far) & set(remote.descendants(self.server.pid)), "the far end", 60)
        self.assertLess(len(self.get_far("../held")), 30_000)

    def test_listing_of_the_roots(self):
        """It doesn't wait for a server that never answers: the user may want another root."""
        mute = self.enterContext(socket.create_server(("127.0.0.1", 0)))
        roots = remote.alias("mute", mute.getsockname()[1], self.owner, "/")
        self.front(roots=roots)
        client = self.open_sftp()
        client.get_channel().settimeout(20)
        self.assertEqual(client.listdir("/"), ["near", "far", "mute"])
        self.enterContext(mute.accept()[0])
        self.front(ftps.Ftpsd, roots=roots)
        ftp = self.log_in()
        ftp.sock.settimeout(20)
        self.assertIn(b"mute", ftp.get("LIST /"))
        self.front(https.Daemon, roots=roots)
        web = self.open_https()
        web.socket.settimeout(20)
        self.assertIn(b"/mute/<", web.request("PROPFIND", "/", None, {"Depth": 1}).body)
        # The other sessions of these daemons know that the server doesn't answer.
        for _ in "FTPS", "HTTPS":
            self.enterContext(mute.accept()[0])
        mute.settimeout(0)
        self.open_https().request("PROPFIND", "/", None, {"Depth": 1})
        self.assertRaises(BlockingIOError, mute.accept)


if __name__ == "__main__":
    tervox.main()
