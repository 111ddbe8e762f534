"""From `./dev install` to three daemons that serve, by the guide alone."""

import glob
import os
import shutil
import subprocess

import guide
import tervox
from guide import CONFIG, DAEMONS, HOST, UNITS, Client, ann, bob, follow, read, write
from tervox import run


class InstallTest(guide.FreshSystemTest):
    def test_install_serve_reload_and_install_again(self):
        self.assertEqual(self.install(), ["port 22 is taken by sshd. tervoxd wants it by default."])
        run("for program in userloom keyloom keyassist; do command -v $program || exit; done")
        for daemon in DAEMONS.split():
            self.assertIn("common-auth", read(f"/etc/pam.d/{daemon}"))
        self.check_units()

        follow("Install")
        follow("FTPS and HTTPS")
        write("/home/ann/file", "hello")
        self.assert_gets(ann, "/home/ann/file", "hello")
        self.assert_gets(Client("ann", "wrong"), "/home/ann/file", None)
        self.assertEqual(ann.call("curl", "-fsSL", "--cacert", "root.pem", "-A", "Mozilla/5", HOST),
                         read(f"{tervox.SOURCES}/httpsd/web/index.html"))
        self.assertIsNone(ann.call("curl", "-u", "ann:secret", ann.url("ftp", "/home/ann/file")))
        if shutil.which("lastlog"):
            self.assertNotIn("Never", run("lastlog -u ann"))
        else:
            print("Left out, as there is no lastlog: the time of the last log-in")
        write("/etc/ftpusers", "bob\n")
        self.assertEqual([bob.get(each, "/etc/passwd") is None for each in bob.PROTOCOLS],
                         [False, True, False])

        changed = read(CONFIG) + "RestrictSFTPToHome yes\n"
        write(CONFIG, changed + "Port none\n")
        for daemon in DAEMONS.split():
            self.assertNotEqual(subprocess.run(["systemctl", "reload", daemon],
                                               capture_output=True).returncode, 0)
        self.assert_gets(ann, "/home/ann/file", "hello")
        write(CONFIG, changed)
        follow("Change the configuration")
        self.assert_gets(ann, "/file", "hello")

        # The daemons run meanwhile. Their own ports cause no warning.
        write("/etc/pam.d/tervoxd", "# changed\n", "a")
        own = run(f"cat {CONFIG} /etc/pam.d/tervoxd")
        self.assertEqual(len(self.install()), 1)
        self.assertEqual(run(f"cat {CONFIG} /etc/pam.d/tervoxd"), own)
        self.assertEqual(os.stat(CONFIG).st_mode & 0o777, 0o600)
        run(f"systemctl restart {DAEMONS}")
        self.assert_gets(ann, "/file", "hello")

        follow("Remove Tervox")
        self.assertEqual(run("find /usr/local -xdev -type f; find /etc -name '*tervox*'"), "")

    @staticmethod
    def install():
        """Installs Tervox, and returns the warnings."""
        lines = guide.install().splitlines()
        return [line.removeprefix("Warning: ") for line in lines if line.startswith("Warning")]

    def check_units(self):
        systemd = tervox.borrowed("systemd")
        (libraries,) = glob.glob(f"{tervox.borrowed('libsystemd-shared')}/usr/lib/*/systemd")
        findings = run(f"{systemd}/usr/bin/systemd-analyze verify {UNITS}/* 2>&1", env={
            "LD_LIBRARY_PATH": libraries, "SYSTEMD_UNIT_PATH":
                f"{systemd}/lib/systemd/system:{systemd}/usr/lib/systemd/system"})
        self.assertEqual(findings, "")


if __name__ == "__main__":
    tervox.main()
