"""Users' public keys, listed, added and removed with a client of the subsystem of RFC 4819."""

import os
import re
import stat
import types

import paramiko

import tervox
from tervox import Account, run

SUCCESS, ACCESS_DENIED, NOT_SUPPORTED, NOT_FOUND, TYPE_NOT_SUPPORTED, FAILURE = 0, 1, 3, 4, 5, 6


class KeyClient:
    def __init__(self, daemon, user, version=2):
        self.transport = paramiko.Transport(("127.0.0.1", daemon.port))
        self.transport.connect(username=user.name, password=user.password)
        self.channel = self.transport.open_session()
        self.channel.settimeout(20)
        self.channel.invoke_subsystem("publickey@marvoss.com")
        self.stream = self.channel.makefile("rb")
        self.version = version
        assert self.receive() == ("version", 2)
        if version:
            self.send("version", version)

    def __enter__(self):
        return self

    def __exit__(self, *_):
        self.transport.close()

    def send(self, *fields):
        record = tervox.LogIn.pack(0, *fields).asbytes()[1:]
        self.channel.sendall(len(record).to_bytes(4, "big") + record)

    def receive(self):
        """A reply's name and what it tells; None at the end."""
        length = self.stream.read(4)
        if not length:
            return None
        record = paramiko.Message(self.stream.read(int.from_bytes(length, "big")))
        name = record.get_text()
        if name in ("status", "version"):
            return name, record.get_int()
        if name == "attribute":
            return name, record.get_text(), record.get_boolean()
        if self.version == 1:
            comment, _, blob = record.get_text(), record.get_text(), record.get_binary()
            return name, blob, comment
        _, blob, count = record.get_text(), record.get_binary(), record.get_int()
        return name, blob, *(record.get_text() for _ in range(2 * count))

    def ask(self, *fields):
        """Sends a request. Returns the replies before the status, and the status code."""
        self.send(*fields)
        replies = [self.receive()]
        while replies[-1] and replies[-1][0] != "status":
            replies.append(self.receive())
        return [*replies[:-1], replies[-1] and replies[-1][1]]


class KeyManagementTest(tervox.DaemonTest):
    def setUp(self):
        self.daemon = self.start()
        self.user = Account()
        self.path = tervox.make_key()
        self.blob = paramiko.Ed25519Key.from_private_key_file(self.path).asbytes()
        self.key = ("ssh-ed25519", self.blob)

    def test_internal_users_change_only_a_folder_of_their_own(self):
        inside = types.SimpleNamespace(name="inside", password="internal")
        database = f"""
            EnableUserDatabase yes
            UserDatabaseFile {tervox.FOLDER}/users
            UserDatabaseLocalUserName {self.user.name}
            AllowAutomaticPublicKeySaving yes
            """
        run(f"{tervox.program('userloom')} --config {self.start(database).config}"
            " add -u inside -p internal")
        for options, is_private in (("", False),
                                    (f"UserDatabaseHomeDirectory {self.user.home}/all", False),
                                    (f"UserDatabaseHomeDirectory {self.user.home}/$USER", True),
                                    ("PublicKeyFolder $HOME/keys-$USER", True)):
            daemon = self.start(database + options)
            with tervox.connect(daemon) as client:  # "partial" if the key can be saved
                self.assertEqual("partial" in client.try_key("inside", self.path), is_private)
            with KeyClient(daemon, inside) as client:
                status = [SUCCESS if is_private else FAILURE]
                self.assertEqual(client.ask("add", *self.key, False, 0), status, options)
                self.assertEqual(client.ask("remove", *self.key), status, options)

        # A link to another user's folder, which belongs to the same account, is refused.
        daemon = self.start(f"{database} UserDatabaseHomeDirectory {self.user.home}/$USER")
        keys = f"{self.user.home}/inside/.tervox/publickey"
        run(f"rmdir {keys} && ln -s ../../other {keys}", user=self.user.name)
        with KeyClient(daemon, inside) as client:
            self.assertEqual(client.ask("list"), [FAILURE])
            # This fails if the daemon has made the folder.
            run(f"mkdir {self.user.home}/other", user=self.user.name)
            for request in (("list",), ("add", *self.key, False, 0), ("remove", *self.key)):
                self.assertEqual(client.ask(*request), [FAILURE], request)
        self.assertEqual(os.listdir(f"{self.user.home}/other"), [])

    def test_keys_come_and_go(self):
        folder = self.user.key_folder
        run(f"echo umask 002 > {self.user.home}/.tervoxrc")
        with KeyClient(self.daemon, self.user) as client:
            self.assertEqual(client.ask("list"), [SUCCESS])
            self.assertEqual(stat.S_IMODE(os.stat(folder).st_mode), 0o700)

            comment = "café\nX-Command: evil\n" + "x" * 2000
            self.assertEqual(client.ask("add", *self.key, False, 2, "comment", comment, True,
                                        "x11", "", False), [SUCCESS])
            [file] = os.listdir(folder)
            status = os.stat(f"{folder}/{file}")
            self.assertEqual(stat.S_IMODE(status.st_mode), 0o600)
            self.assertEqual(status.st_uid, os.stat(self.user.home).st_uid)
            self.assertEqual(tervox.log_in(self.daemon, self.user.name, "-i", self.path),
                             "publickey")

            shown = comment.replace("\n", " ")[:1024]
            self.assertEqual(client.ask("list"),
                             [("publickey", self.blob, "comment", shown), SUCCESS])
            self.assertEqual(client.ask("add", *self.key, False, 0), [FAILURE])
            self.assertEqual(client.ask("remove", *self.key), [SUCCESS])
            self.assertEqual(client.ask("remove", *self.key), [NOT_FOUND])
            self.assertEqual(os.listdir(folder), [])
        # The log tells of keys that an intruder may have added.
        changes = re.findall(r"(Added|Removed) public key (\S+)", self.daemon.log())
        self.assertEqual([(change, fingerprint.replace(":", "") + ".pub")
                          for change, fingerprint in changes],
                         [("Added", file), ("Removed", file)])

    def test_no_key_is_added_if_keys_cannot_log_in(self):
        daemon = self.start("AuthenticationsAllowed { password }")
        with KeyClient(daemon, self.user) as client:
            self.assertEqual(client.ask("add", *self.key, False, 0), [ACCESS_DENIED])
            self.assertEqual(client.ask("list"), [SUCCESS])

    def test_version_1(self):
        with KeyClient(self.daemon, self.user, version=1) as client:
            self.assertEqual(client.ask("add", "mine", *self.key), [SUCCESS])
            self.assertEqual(client.ask("list"), [("publickey", self.blob, "mine"), SUCCESS])

    def test_what_is_refused(self):
        with KeyClient(self.daemon, self.user) as client:
            self.assertEqual(client.ask("delete"), [NOT_SUPPORTED])
            self.assertEqual(client.ask("add", "ssh-new", self.blob, False, 0),
                             [TYPE_NOT_SUPPORTED])
            self.assertEqual(client.ask("add", "ssh-rsa", self.blob, False, 0), [FAILURE])
            self.assertEqual(client.ask("listattributes"),
                             [("attribute", "comment", False), SUCCESS])
            # The server must heed this attribute, and can't.
            self.assertEqual(client.ask("add", *self.key, False, 1, "from", "1.2.3.4", True),
                             [None])
        with KeyClient(self.daemon, self.user, version=0) as client:
            self.assertEqual(client.ask("list"), [FAILURE])
            self.assertIsNone(client.receive())
        self.assertFalse(os.path.exists(self.user.key_folder))


if __name__ == "__main__":
    tervox.main()
