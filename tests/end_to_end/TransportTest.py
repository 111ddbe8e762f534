"""The SSH transport of tervoxd, as clients other than OpenSSH's use it."""

import ctypes
import os
import socket

import paramiko
import tervox
from tervox import memory_holds, run


class TransportTest(tervox.DaemonTest):
    def test_libssh_logs_in_with_an_rsa_key(self):
        """It signs with SHA-2 only if EXT_INFO came along with the server's NEWKEYS."""
        daemon = self.start()
        user = tervox.Account()
        key = tervox.make_key("rsa")
        user.add_key(run(f"cat {key}.pub"))

        libssh = ctypes.CDLL("libssh.so.4")
        libssh.ssh_new.restype = ctypes.c_void_p
        session = ctypes.c_void_p(libssh.ssh_new())
        self.addCleanup(libssh.ssh_free, session)
        host, port_text, name, identity = 0, 2, 4, 6  # of enum ssh_options_e
        for option, value in ((host, "127.0.0.1"), (port_text, str(daemon.port)),
                              (name, user.name), (identity, key)):
            self.assertEqual(libssh.ssh_options_set(session, option, value.encode()), 0)
        self.assertEqual(libssh.ssh_connect(session), 0)
        self.assertEqual(libssh.ssh_userauth_publickey_auto(session, None, None), 0)

    def test_every_client_gets_the_identification(self):
        """Health checks that half-close at once take a silent server for a dead one."""
        daemon = self.start()
        for said in (b"", b"GET / HTTP/1.1\r\n" + b"Header: x\r\n" * 10_000, b"SSH-1.5-old\r\n"):
            for ends in (True, False):
                if not said and not ends:
                    continue
                with self.subTest(said[:20], ends=ends), \
                        socket.create_connection(("127.0.0.1", daemon.port), 20) as client:
                    client.sendall(said)
                    if ends:
                        client.shutdown(socket.SHUT_WR)
                    heard = b"".join(iter(lambda: client.recv(1 << 16), b""))
                    self.assertRegex(heard, rb"^SSH-2\.0-[^\r\n]+\r\n$")

    def test_packets_of_clients_that_compress(self):
        """JSch's buffer has no room for long packets that don't shrink."""
        daemon = self.start()
        user = tervox.Account()
        for compresses in False, True:
            with paramiko.Transport(("127.0.0.1", daemon.port)) as client:
                client.use_compression(compresses)
                client.connect(username=user.name, password=user.password)
                longest = client.open_session().out_max_packet_size
                self.assertEqual(longest <= 35000, compresses)

    def test_compression_leaves_no_password_in_freed_memory(self):
        daemon = self.start("Compressions { zlib }")
        password = os.urandom(16).hex()
        user = tervox.Account(password)
        with paramiko.Transport(("127.0.0.1", daemon.port)) as client:
            client.get_security_options().compression = ["zlib"]
            client.start_client(timeout=60)
            # zlib's next stream overwrites the beginning of its window, so the password lies behind.
            client.send_ignore(20_000)
            client.auth_password(user.name, password)
            session, = daemon.sessions()
            self.assertTrue(memory_holds(session, password.encode()))  # in zlib's window
            client.renegotiate_keys()
            client.global_request("are-the-keys-in-force")
            self.assertFalse(memory_holds(session, password.encode()))


if __name__ == "__main__":
    tervox.main()
