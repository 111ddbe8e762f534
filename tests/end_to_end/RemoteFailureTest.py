"""Remote roots whose server isn't trusted, is full or dies."""

import ftplib
import os
import signal
import socket
import subprocess

import paramiko
from paramiko.sftp import CMD_CLOSE, CMD_FSETSTAT, CMD_WRITE
try:
    from paramiko.sftp import int64
except ImportError:  # paramiko 2
    from paramiko.sftp_client import long as int64

import ftps
import https
import remote
import tervox
from tervox import run, wait_for


class FailingSshdTest(remote.RemoteTest):
    def test_full(self):
        run(f"mount -t tmpfs -o size=64k,mode=777 none {self.far}")
        triggers = self.note_triggers("Upload", "UploadFailed")
        # So little that the client has usually sent all of it before the server refuses a write.
        contents = os.urandom(100_000)
        with open(f"{self.here}/file", "wb") as file:
            file.write(contents)
        self.front(options=triggers)
        for option, name in ("-O", "scp"), ("-s", "sftp"):
            self.assertRaises(subprocess.CalledProcessError, self.ssh_client, "scp", option, "file",
                              f"127.0.0.1:/far/{name}", stderr=subprocess.DEVNULL)
        client = self.open_sftp()
        handle = self.open_handle(client, "/far/room", remote.CREATE)
        write = lambda: client._request(CMD_WRITE, handle, int64(0), b"data")
        self.assertRaises(OSError, write)
        run("rm scp sftp", cwd=self.far)
        write()
        client._request(CMD_CLOSE, handle)
        self.assertEqual(self.get_far("room"), b"data")
        client.sock.get_transport().close()
        self.notes()
        self.front(ftps.Ftpsd, triggers)
        with self.log_in() as client:
            self.assertRaises(ftplib.Error, client.put, "STOR /far/ftps", contents)
        self.notes()
        self.front(https.Daemon, triggers)
        with self.open_https() as client:
            self.assertGreaterEqual(client.request("PUT", "/far/https", contents).status, 400)
        self.assertEqual(self.notes(),
                         [f"UploadFailed {name}"
                          for name in ("ftps", "https", "room", "scp", "sftp")])

    def test_length_of_an_upload_that_breaks_off(self):
        """lftp sets it after the data, and takes a file of that length for complete."""
        contents = os.urandom(4_000_000)
        length = paramiko.SFTPAttributes()
        length.st_size, length._flags = len(contents), length.FLAG_SIZE
        self.front()
        for path in "/far/file", "/near/file":
            client = self.open_sftp()
            handle = self.open_handle(client, path, remote.CREATE)
            for at in range(0, len(contents), 32768):
                client._async_request(type(None), CMD_WRITE, handle, int64(at),
                                      contents[at:at + 32768])
            client._async_request(type(None), CMD_FSETSTAT, handle, length)
            client.sock.get_transport().sock.shutdown(socket.SHUT_WR)
            wait_for(lambda: not self.daemon.sessions(), "the end of the session")
            client = self.open_sftp()
            with self.subTest(path), client.open(path) as file:
                self.assertTrue(contents.startswith(file.read()))
            client.sock.get_transport().close()

    def test_disk_that_is_full_for_a_moment(self):
        """sftp looks only at the answers to its last write and to the close."""
        self.front()
        resuming = remote.CREATE | paramiko.sftp.SFTP_FLAG_APPEND
        for path, folder, flags in (("/far", self.far, remote.CREATE),
                                    ("/near", self.user.home, remote.CREATE),
                                    ("/near", self.user.home, resuming)):
            run(f"""mkdir -p {folder}/small
                mount -t tmpfs -o size=64k,mode=777 none {folder}/small""")
            self.addCleanup(run, f"umount {folder}/small")
            client = self.open_sftp()
            handle = self.open_handle(client, f"{path}/small/file", flags)
            write = lambda at: client._request(CMD_WRITE, handle, int64(at), bytes(32768))
            with self.subTest(path, flags=flags):
                with self.assertRaises(OSError):
                    for at in range(0, 1 << 20, 32768):
                        write(at)
                run(f"mount -o remount,size=9m {folder}/small")
                write(1 << 20)
                self.assertRaises(OSError, client._request, CMD_CLOSE, handle)
            client.sock.get_transport().close()

    def test_killed_and_back(self):
        self.front(options=self.note_triggers("Upload", "UploadFailed"))
        client = self.open_sftp()
        for name, is_idle in ("writing", False), ("written", True):
            handle = self.open_handle(client, f"/far/{name}", remote.CREATE)
            write = lambda: client._request(CMD_WRITE, handle, int64(0), b"data")
            write()
            wait_for(lambda: self.get_far(name), "the write")
            seen = self.daemon.log().count("SSH2 transport closed")
            if not is_idle:
                remote.signal_sessions(self.server, signal.SIGSTOP)
                client._async_request(type(None), CMD_WRITE, handle, int64(0), b"lost")
            remote.signal_sessions(self.server, signal.SIGKILL)
            wait_for(lambda: self.daemon.log().count("SSH2 transport closed") > seen, "the loss")
            if not is_idle:
                self.assertRaises(OSError, write)
            self.assertRaises(OSError, client._request, CMD_CLOSE, handle)
            self.assertIn(name, client.listdir("/far"))

        client.sock.get_transport().close()
        self.assertEqual(self.notes(), ["UploadFailed writing", "UploadFailed written"])
        self.server.stop()
        client = self.open_sftp()
        self.assertRaises(OSError, client.listdir, "/far")
        self.assertEqual(client.listdir("/"), ["near", "far"])
        self.server.start_anew()
        self.assertEqual(len(client.listdir("/far")), 2)

    def test_ftps_clients_may_try_again(self):
        self.front(ftps.Ftpsd)
        client = self.log_in()
        with client.transfercmd("STOR /far/file") as data:
            data.sendall(b"half")
            wait_for(lambda: self.get_far("file"), "the write")
            remote.signal_sessions(self.server, signal.SIGKILL)
            self.server.stop()
        self.assertRaisesRegex(ftplib.error_temp, "^451", client.voidresp)
        self.assertRaisesRegex(ftplib.error_temp, "^450", client.transfercmd, "STOR /far/file")
        for command in "CWD /far/folder", "RNFR /far/file", "MKD /far/new", "DELE /far/file":
            self.assertRegex(client.ask(command), "^450")
        self.server.start_anew()
        client.put("STOR /far/file", b"all of it")
        self.assertEqual(self.get_far("file"), b"all of it")


class FailingTervoxdTest(FailingSshdTest):
    kind = remote.Tervoxd


class LogTest(remote.RemoteTest):
    def test_requests_that_succeed_are_not_in_it(self):
        self.front()
        client = self.open_sftp()
        self.put_far("file", b"")
        client.stat("/far/file")
        log = lambda: run(f"cat {self.daemon.folder}/log/far/*")
        before = log()
        client.stat("/far/file")
        self.assertEqual(log(), before)


class TrustTest(remote.RemoteTest):
    def test_host_keys_and_the_password(self):
        run(rf"""rm {self.database}/*
            sed -i '/^root:/s#[^:]*\(:[^:]*\)$#{self.here}\1#' /etc/passwd""")
        self.front(options="LogTopicDebugLevel 9",
                   roots=remote.alias("named", self.server.port, self.owner, ".", host="localhost"))
        client = self.open_sftp()
        self.assertRaises(OSError, client.listdir, "/far")
        self.daemon.wait_for_log(f"not in '{self.database}'.*keyassist -p {self.server.port} 127")
        remote.trust(self.database, self.server, tervox.make_key())
        self.assertRaises(OSError, client.listdir, "/far")
        self.daemon.wait_for_log("host key differs .* remove the old entry")
        self.assertNotIn(self.owner.name, self.server.log())

        for host in "127.0.0.1", "localhost":  # as the log says
            subprocess.run([tervox.program("keyassist"), "-p", str(self.server.port), host],
                           input=b"y\n", capture_output=True, start_new_session=True, timeout=60)
        run(f"cp {self.here}/.tervox/known_hosts/* {self.database}")
        self.assertEqual(client.listdir("/far"), [])
        self.assertEqual(client.normalize("/named/pub/."), "/named/pub")
        self.assertIn("pub", client.listdir("/named"))
        self.assertIn("SEND : OpenDir pub", run(f"cat {self.daemon.folder}/log/far/*"))
        self.assertEqual(run(f"grep -rl {remote.PASSWORD} {self.daemon.folder}/log || true"), "")

    def test_refused_log_ins(self):
        """Further log-ins, over any protocol or root, could lock the account on the server."""
        run("chpasswd", input=f"{self.owner.name}:changed")
        twin = remote.alias("twin", self.server.port, self.owner, ".")
        sshd = self.front(roots=twin)
        failures = lambda: self.server.log().count(f"Failed password for {self.owner.name}")
        for client in self.open_sftp(), self.open_sftp():
            self.assertIn("far", client.listdir("/"))
            self.assertRaisesRegex(OSError, "can't be used", client.listdir, "/far")
        self.front(ftps.Ftpsd, roots=twin)
        self.assertIn(b"far", self.log_in().get("LIST /"))
        self.assertEqual(failures(), 2)  # one of each daemon
        self.daemon = sshd
        self.daemon.wait_for_log("refused the log-in .* reload")
        os.kill(self.daemon.pid, signal.SIGHUP)
        self.daemon.wait_for_log("configuration has been changed")
        self.assertRaises(OSError, self.open_sftp().listdir, "/far")
        self.assertEqual(failures(), 3)


if __name__ == "__main__":
    tervox.main()
