"""tervox-ftpsd's replies, and the rules of the server that hold for its commands."""

import ftplib
import os
import re
import unittest.mock

import ftps
import tervox
from tervox import FOLDER, run


class FtpsCommandTest(ftps.FtpsTest):
    def test_parameters_and_information(self):
        self.serve('FTPSIdentVersion Hello there')
        client = self.connect()
        self.assertEqual(client.welcome, "220 Hello there.")
        self.check_replies(
            client, ("SYST", "530 Please login"), ("WHAT", "530"), ("PASS x", "530 Please send USER"),
            ("LANG fr", "504 Language not available.  Use EN."), ("LANG -US", "501"),
            ("LANG en-US", "200 Current language is EN."), ("PROT P", "200"), ("PBSZ -0", "504"),
            ("PBSZ 0x", "504"), ("PBSZ +00", "200"), ("PROT S", "536"), ("PROT C", "200"),
            ("PROT P", "200"))
        client.login(self.user.name, self.user.password)
        self.check_replies(
            client, ("syst", "215 UNIX Type: L8"), ("SYST x", "501"), ("NOOPX", "500"),
            (" NOOP", "500"), ("x" * 40_000, "500 Invalid command.  Command exceeded"),
            ("TYPE a n", "200 Type set to 'A N'"), ("TYPE L 8", "200 Type set to 'I'"),
            ("TYPE A T", "501 Invalid format"), ("STRU f", "200 STRU F"), ("MODE z", "504 MODE"),
            ("REST -1", "501"), ("REST 18446744073709551616", "501"), ("ABOR", "226"),
            ("OPTS", "501"), ("OPTS UTF8 maybe", "501"), ("OPTS utf-8 nlst", "200"),
            ("OPTS mlst size;odd;TYPE;", "200 mlst OPTS size;type;"), ("OPTS MLST size", "501"))
        self.assertEqual(client.ask("FEAT").split("\n"), [
            "211-Extensions supported:", " AUTH TLS", " AUTH SSL", " PBSZ", " PROT", " SIZE",
            " REST STREAM", " LANG EN", " MLST type;size;modify;UNIX.mode;",
            " MFF modify;UNIX.mode;", " MFMT", " MDTM", " UTF8", "211 End"])
        self.assertEqual(client.ask("HELP").split("\n")[5:], [
            "   FEAT    OPTS    LANG    MLST    MLSD    LIST    NLST    RETR    ",
            "   STOR    APPE    MFF     MFMT    MDTM    ABOR", "214 End"])
        self.check_replies(client, ("HELP allo", "502"), ("HELP stor", "214"))

        client.sock.sendall(b"TYPE I\r\nMODE S\r\n" * 300)
        self.assertEqual([client.getline()[4:8] for _ in range(600)], ["Type", "MODE"] * 300)

    def test_files_and_directories(self):
        self.serve()
        home, path = self.user.home, self.write("file", b"a\nb\n")
        self.check_replies(
            self.log_in(),
            ('MKD say "hi"', f'257 "{home}/say ""hi""" created.'), ('XMKD say "hi"', "550 Requested file action failed: File ex"),
            ('CWD say "hi"', f'250 CWD successful. "{home}/say ""hi""" is'),
            ("PWD", f'257 "{home}/say ""hi""" is'), ("XCUP", f'250 XCUP successful. "{home}" is'),
            ("CWD", "501 CWD failed."), ("CWD file", '550 CWD failed. "file" directory not found.'),
            ("CWD a\n230 b", '550 CWD failed. "a 230 b"'), ('RMD say "hi"', "250"), ("RMD no", "550"),
            ("SIZE file", "213 4"), ("SIZE .", "550 SIZE failed: No such file"), ("MDTM .", "550"),
            ("MFMT 20240201030405 file", f"213 modify=20240201030405; {path}"),
            ("MDTM file", "213 20240201030405"), ("MFMT 20230229000000 file", "501"),
            ("MFF modify=20240229120000.5;UNIX.mode=640; file",
             "213 modify=20240229120000.000;UNIX.mode=0640;"), ("MFF Size=1; file", "501"),
            ("MLST file", "250-Listing\n type=file;size=4;modify=20240229120000;UNIX.mode=0640; "
                          "file\n250 End"),
            ("OPTS MLST type;", "200"), ("MLST", f"250-Listing\n type=dir; {home}\n"),
            ("MLSD file", "501"), ("RNFR no", "550"), ("RNTO new", "503"),
            ("RNFR file", "350"), ("SYST", "215"), ("RNTO new", "503"),
            ("RNFR file", "350"), ("NOOP", "200"), ("RNTO new name", "250"), ("DELE file", "550"),
            ("DELE new name\0.old", "550"), ("DELE /etc/passwd", "550"))
        status = os.stat(f"{home}/new name")
        self.assertEqual((status.st_mtime, status.st_mode & 0o777), (1709208000, 0o640))

    def test_client_stays_in_its_folder_when_the_link_to_it_changes(self):
        self.serve()
        home = self.user.home
        client = self.log_in()
        self.check_replies(client, ("MKD old", "257"), ("MKD new", "257"))
        for folder in "old", "new":
            client.put(f"STOR {folder}/plan", b"")
        os.symlink("old", f"{home}/current")
        self.check_replies(client, ("CWD current", f'250 CWD successful. "{home}/old" is'))
        os.remove(f"{home}/current")
        os.symlink("new", f"{home}/current")
        self.check_replies(client, ("DELE plan", "250"))
        self.assertEqual((os.listdir(f"{home}/old"), os.listdir(f"{home}/new")), ([], ["plan"]))

    def test_names_keep_their_bytes(self):
        self.serve()
        self.write(os.fsdecode(b"caf\xe9"), b"data")
        client = self.log_in()
        self.assertEqual(client.get("NLST caf*"), b"caf\xe9\r\n")
        self.check_replies(client, ("SIZE caf\udce9", "213 4"), ("OPTS UTF8 ON", "200"),
                           ("SIZE caf\udce9", "213 4"), ("SIZE café", "550"))
        self.assertEqual(client.get("NLST caf*"), b"caf\xe9\r\n")

    def test_folder_that_another_connection_makes(self):
        self.serve()
        early, late = self.log_in(), self.log_in()
        early.sock.sendall(b"MKD late/new\r\nCWD late/new\r\n")
        self.check_replies(late, ("NOOP", "200"), ("MKD late", "257"))
        self.assertEqual([early.getmultiline()[:3] for _ in range(2)], ["257", "250"])

    def test_locale_of_the_user_changes_only_names(self):
        tervox.install_latin_locale()
        with unittest.mock.patch.dict(os.environ, LC_ALL="", LC_TIME="latin"):
            self.serve("FTPSSYSTResponse Grüße")
        self.write(".tervoxrc", b"lang latin\n")
        os.utime(self.write(os.fsdecode(b"\xf6")), (0, 1003000000))
        client = self.log_in()
        self.assertRegex(client.get("LIST ?"), b" Oct 1.  2001 \xf6\r\n")
        self.check_replies(client, ("OPTS UTF8 ON", "200"), ("SYST", "215 Grüße"), ("SIZE ö", "213"))
        self.assertRegex(client.get("LIST ?").decode(), " Oct 1.  2001 ö\r\n")
        self.check_replies(client, ("MKD ä", "257"), ("CWD ä/", "250"),
                           ("PWD", f'257 "{self.user.home}/ä"'))
        self.assertIn(b"\xe4", os.listdir(self.user.home.encode()))

    def test_rules_records_and_triggers(self):
        roots = f"{FOLDER}/roots"
        run(f"install -d -m 777 {roots}/open {roots}/fixed && echo text >{roots}/fixed/file && "
            f"chmod 666 {roots}/fixed/file && ln -s /etc {roots}/open/out")
        events = ("Upload", "UploadFailed", "Download", "FileRename", "FileDelete", "FolderDelete")
        self.serve(f"""
            SFTPVirtualDirectories {{
              Alias "open" {{ Directory "{roots}/open" AllowUsers{{*}} }}
              Alias "fixed" {{ Directory "{roots}/fixed" AllowUsers{{*:perm={{read,list}}}} }}
            }}
            FileExtensionsDenied {{ exe }}
            UseW3CLogging yes
            """ + self.note_triggers(*events, variables="$Protocol $Filename"))
        client = self.log_in()
        self.assertEqual(sorted(client.get("NLST /").split()), [b"/fixed", b"/open"])
        self.assertTrue(client.get("LIST /open").endswith(b" out\r\n"))  # without the link's target
        self.assertEqual(client.get("RETR /fixed/file"), b"text\n")
        client.put("STOR /open/a", b"12345")
        for command in ("STOR /fixed/file", "APPE /fixed/file", "STOR /open/a.exe", "RETR /",
                        "RETR /open", "RETR /open/out/passwd", "RETR /open/../../etc/passwd"):
            self.assertRaisesRegex(ftplib.error_perm, "550", client.get, command)
        self.check_replies(
            client, ("DELE /fixed/file", "550"), ("MKD /fixed/sub", "550"),
            ("MFMT 20240201030405 /fixed/file", "550"), ("MFF unix.mode=777; /fixed/file", "550"),
            ("RNFR /fixed/file", "350"), ("RNTO /open/taken", "553"),
            ("RNFR /open/a", "350"), ("RNTO /fixed/a", "553"), ("RNFR /open/a", "350"),
            ("RNTO /open/a.exe", "553"), ("RNFR /open/a", "350"), ("RNTO /open/b", "250"),
            ("DELE /open/b", "250"), ("MKD /open/sub", "257"), ("RMD /open/sub", "250"),
            (" PASS mistyped", "500"),
            ("QUIT", "221"))
        self.assertEqual(run(f"cat {roots}/fixed/file"), "text\n")
        self.assertEqual([note.replace(" ftps ", " ") for note in self.notes()], [
            "Download file", "FileDelete b", "FileRename b", "FolderDelete sub", "Upload a",
            "UploadFailed a.exe", "UploadFailed file", "UploadFailed file"])
        log = self.daemon.log()
        self.assertRegex(log, rf"{self.user.name} .*STOR /open/a .*226 ")
        fields = re.search("^#Fields: (.*)", log, re.M)[1].split()
        transfers = [line.split() for line in log.splitlines() if "/open/a " in line]
        self.assertEqual(sum(int(each[fields.index("bytes")]) for each in transfers), 5)
        self.assertRegex(log, rf"accessed .*{roots}/open/a.*5 bytes uploaded")
        self.assertNotRegex(log, f"{self.user.password}|mistyped")


if __name__ == "__main__":
    tervox.main()
