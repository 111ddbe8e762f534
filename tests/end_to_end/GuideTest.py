"""The recipes of the pages in docs/, taken from there: what each allows and what it forbids.
Those with virtual roots are in GuideRootsTest.py."""

import ftplib
import hashlib
import os
import re
import socket
import ssl

import browser
import guide
import https
import kerberos
import tervox
from guide import HOST, Client, ann, bob, follow, read, write
from tervox import run, wait_for


class GuideTest(guide.RecipesTest):
    def test_host_keys_of_sshd(self):
        run("ssh-keygen -A")
        self.serve("The host keys of sshd")
        keys = run(f"ssh-keyscan -p 2222 {HOST} 2>/dev/null | grep -v '^#' | cut -d ' ' -f 2-")
        self.assertCountEqual(keys.splitlines(), run(
            "cut -d ' ' -f 1,2 /etc/ssh/ssh_host_{ed25519,ecdsa,rsa}_key.pub",
            executable="/bin/bash").splitlines())

    def test_customers_in_chroots(self):
        run(f"""groupadd -f customers; useradd -m -G customers -s /usr/sbin/nologin cora
                echo cora:{guide.PASSWORD} | chpasswd; chown root ~cora
                install -d -o cora ~cora/files""")
        self.serve("Customers in chroots")
        cora = Client("cora")
        cora.put("sftp", "/files/sent", "by SFTP")
        self.assertEqual(cora.get("ftp", "/files/sent"), "by SFTP", cora.errors)
        self.assertEqual(cora.sftp("ls -1 /"), "sftp> ls -1 /\n/files\n")
        self.assertIsNone(cora.call("curl", "-fsS", "-u", f"cora:{cora.password}",
                                    cora.url("ftp", "/files/sent")))  # without TLS
        for options, command in ("", "echo in"), ("-W 127.0.0.1:22", ""):
            self.assertIsNone(cora.ssh(options, command))
            self.assertIsNotNone(bob.ssh(options, command), bob.errors)
        self.assertIsNone(ann.ssh())

    def test_renewal_by_a_new_intermediate(self):
        self.serve()
        guide.issue_certificate("second")
        run("mkdir incomplete && cp privkey.pem incomplete && ! tervox-certificate incomplete 2>&1")
        run("(ulimit -f 0 && ! tervox-certificate . 2>&1)", executable="/bin/bash")  # a full disk
        run(f"systemctl restart {guide.DAEMONS}")
        self.assert_gets(ann, "/etc/passwd", read("/etc/passwd"))
        run("tervox-certificate . 2>&1")
        self.assert_gets(ann, "/etc/passwd", read("/etc/passwd"))

    def test_backup(self):
        """Restored where Tervox has just been installed."""
        self.serve("Back up")
        fingerprints = "keyloom -l -f /usr/local/etc/tervoxd_hostkey"
        before = run(fingerprints)
        follow("Remove Tervox")
        guide.install()
        run(f"tar -xPf /root/tervox.tar && systemctl start {guide.DAEMONS}")
        self.assertEqual(run(fingerprints), before)
        self.assert_gets(ann, "/etc/passwd", read("/etc/passwd"))

    def test_colleagues(self):
        os.mkdir("/home/office")
        os.symlink("/home/office", "/srv/office")
        self.serve("Colleagues who share a folder")
        emma, frank = Client("emma", "Emmas-password"), Client("frank", "Franks-password")
        os.mkdir("plans")
        write("plans/first", "from emma")
        self.assertIsNotNone(emma.sftp("put -pr plans"), emma.errors)
        self.assertEqual(frank.get("sftp", "/files/plans/first"), "from emma", frank.errors)
        write("sent", "from frank")
        self.assertIsNotNone(frank.sftp("put -p sent plans/first\nput sent plans/second"),
                             frank.errors)
        self.assert_gets(emma, "/files/plans/first", "from frank")
        self.assertEqual(frank.errors.count("Permission denied"), 0)
        follow("A script on upload")
        page = read(f"{tervox.SOURCES}/docs/administration.md")
        folders = re.search("`(folders=.*)` behind", page)[1]
        run(f"""sed -i 's|folders=(".*|{folders}|' /usr/local/sbin/on-upload
                on-upload '<internal>\\emma' /home/office/plans/first && rm /var/log/uploads""")
        self.assertIsNotNone(frank.sftp("rename plans/first first\nrm plans/second\nrmdir plans"),
                             frank.errors)
        self.assertIsNotNone(emma.sftp("rm first"), emma.errors)

        self.assertEqual(emma.sftp("ls -1 /"), "sftp> ls -1 /\n/files\n")
        self.assertIsNone(emma.get("sftp", "/etc/passwd"))
        for options, command in ("", "echo in"), ("", ""), ("-W 127.0.0.1:22", ""):
            self.assertIsNone(emma.ssh(options, command), emma.errors)
        self.assertIsNone(ann.sftp("ls"))  # she has a Unix account

    def test_ftps_behind_a_firewall(self):
        self.serve("FTPS behind a firewall")
        context = ssl.create_default_context(cafile="root.pem")
        with ftplib.FTP_TLS(HOST, ann.name, ann.password, context=context, timeout=60) as client:
            address, port = ftplib.parse227(client.sendcmd("PASV"))
        self.assertEqual(address, "203.0.113.5")
        self.assertIn(port, range(50000, 50100))
        self.assertIsNotNone(ann.get("ftp", "/etc/passwd"))

    def test_webdav(self):
        path = "/home/ann/dav"
        for recipes in ([], ["WebDAV that can write"]):
            self.serve(*recipes)
            run(f"install -o ann /dev/null {path}")
            ann.put("https", path, "new")
            self.assertEqual(read(path), "new" if recipes else "")
            ann.curl(ann.url("https", path), "-X", "DELETE")
            self.assertEqual(os.path.exists(path), not recipes)

    def start_nginx(self):
        """Debian's package is only unpacked, so its configuration and its folders are missing."""
        temporary = "".join(f"{kind}_temp_path /run/nginx-{kind};"
                            for kind in ("client_body", "proxy", "fastcgi", "uwsgi", "scgi"))
        write("/etc/nginx/nginx.conf", f"""
            user www-data; pid /run/nginx.pid; events {{}}
            http {{ {temporary} access_log off; include /etc/nginx/conf.d/*.conf; }}""")
        run(f"{tervox.borrowed('nginx')}/usr/sbin/nginx -e /run/nginx.log -c /etc/nginx/nginx.conf")
        self.addCleanup(run, "kill $(cat /run/nginx.pid)")

    def test_behind_nginx(self):
        os.makedirs("/etc/nginx/conf.d", exist_ok=True)
        self.serve("WebDAV that can write", "Behind nginx")
        self.start_nginx()
        self.assert_gets(ann, "/etc/passwd", read("/etc/passwd"))

        run("mkdir tree; seq 500000 >tree/large; for i in $(seq 50); do echo $i >tree/$i; done")
        remote = (f"--config /dev/null --ca-cert root.pem --webdav-url https://{HOST}/home/ann "
                  f"--webdav-user ann --webdav-pass $(rclone obscure {ann.password}) :webdav:")
        run(f"rclone sync tree {remote}tree && rclone moveto {remote}tree {remote}moved && "
            f"rclone sync {remote}moved back && diff -r tree back && diff -r tree /home/ann/moved",
            timeout=120)

        page = browser.Browser()
        self.addCleanup(page.quit)
        page.get(f"https://{HOST}/home/ann/moved/")
        page.log_in(ann)
        page.see("large")
        write("upload", "from the page")
        page.choose(os.path.abspath("upload"))
        page.see("1 done")
        self.assertEqual(read("/home/ann/moved/upload"), "from the page")
        self.assertEqual([(cookie["name"], cookie["secure"]) for cookie in page.get_cookies()],
                         [(https.COOKIE, True)])
        self.assertEqual(page.complaints(), [])

    def test_script_on_upload(self):
        self.serve("WebDAV that can write", "A script on upload")
        self.assert_puts(ann, "/refused", "/refused", is_allowed=False)
        self.assert_puts(ann, "/home/ann/$(id)", "/home/ann/$(id)")
        ann.put("https", "/home/ann/a%0aforged", "")
        uploads = self.wait_for_uploads(4)
        self.assertCountEqual([line.rsplit(",", 1)[0] for line in uploads],
                              [r"ann sent /home/ann/\$\(id\)"] * 3 +
                              [r"ann sent $'/home/ann/a\nforged'"])

        ann.sftp("rename /home/ann/$(id) /home/ann/final")
        self.assertEqual(self.wait_for_uploads(5)[-1], "ann sent /home/ann/final, SHA-256 " +
                         hashlib.sha256(b"https").hexdigest())
        # All data has arrived, and the connection breaks before the end of the upload.
        run(f"""(printf whole; sleep 60) | curl -sS --cacert root.pem --ssl-reqd -T - \
                    -u {ann.name}:{ann.password} {ann.url("ftp", "/home/ann/cut")} &
                until [ -s /home/ann/cut ]; do sleep 0.1; done; kill $!""")
        self.assertEqual(self.wait_for_uploads(6)[-1], "ann failed to send /home/ann/cut, "
                         "SHA-256 " + hashlib.sha256(b"whole").hexdigest())
        # The user may replace the file by a link before the script opens it.
        os.symlink("/etc/shadow", "/home/ann/link")
        run("! on-upload ann /home/ann/link 2>&1")
        self.assertEqual(len(self.wait_for_uploads(6)), 6)

    @staticmethod
    def wait_for_uploads(count):
        """What the script has noted, a line for each."""
        run("touch /var/log/uploads")
        wait_for(lambda: read("/var/log/uploads").count("\n") >= count, "the script", 60)
        return read("/var/log/uploads").splitlines()

    def test_authorized_keys(self):
        listed, limited, beside = (tervox.make_key() for _ in range(3))
        run(f"""set -e
            mkdir /home/ann/.ssh && cd /home/ann/.ssh
            {{ sed 's/^/from="127.0.0.1" /' {limited}.pub; cat {listed}.pub; }} >authorized_keys
            cp {beside}.pub id_ed25519.pub""")
        self.serve("Keys from authorized_keys", "Keys only")
        for key, answer in ((listed, "in\n"), (limited, None), (beside, None)):
            self.assertEqual(ann.ssh(f"-o BatchMode=yes -i {key}"), answer, ann.errors)
        self.assertIsNone(ann.ssh())  # with her password

    def test_root_by_key_alone(self):
        key, root = tervox.make_key(), Client("root")
        run(f"install -D -m 600 -t /root/.tervox/publickey {key}.pub")
        run("chpasswd", input=f"root:{root.password}")
        self.serve("Shells and forwarding", "Customers with a folder of their own",
                   "root by key alone")
        self.assertEqual(root.ssh(f"-o BatchMode=yes -i {key}"), "in\n", root.errors)
        self.assertIsNotNone(root.openssh("scp", "-i", key, f"{HOST}:/etc/shadow", "received"))
        self.assertEqual([root.get(each, "/etc/shadow") for each in root.PROTOCOLS], [None] * 3)

    def test_bans(self):
        self.serve("Bans")
        run("ip address add 192.168.1.10/32 dev lo")
        for port in (2222, 21, 443) * 12:  # as a monitor does
            socket.create_connection((HOST, port)).close()
        self.assert_gets(ann, "/etc/passwd", read("/etc/passwd"))
        for source, is_banned in (("127.0.0.2", True), ("192.168.1.10", False)):
            for _ in range(10):
                Client("ann", "wrong").curl(ann.url("ftp", "/"), "--interface", source)
            answer = ann.curl(ann.url("ftp", "/etc/passwd"), "--interface", source)
            self.assertEqual(answer is None, is_banned, ann.errors)
        self.assertIsNotNone(ann.get("ftp", "/etc/passwd"))

    def test_kerberos(self):
        self.addCleanup(write, "/etc/hosts", read("/etc/hosts"))
        realm = kerberos.Realm(HOST)
        self.addCleanup(realm.stop)
        realm.sign_on("ann")
        self.addCleanup(os.environ.pop, "KRB5CCNAME")
        self.serve()
        self.assertEqual(ann.ssh("-K -o BatchMode=yes"), "in\n", ann.errors)
        self.serve("Kerberos")
        self.assertEqual(ann.ssh("-v -K -o GSSAPIKeyExchange=yes"), "in\n", ann.errors)
        self.assertIn("kex: algorithm: gss-group16-sha512-", ann.errors)
        self.assertIsNone(bob.ssh("-K"))  # neither with ann's ticket nor with bob's password

    def test_internet(self):
        self.serve("A server on the internet")
        self.assertIsNone(Client("root").ssh())
        self.assert_gets(Client("root"), "/etc/passwd", None)
        self.assertTrue(ann.ssh("-vv -o KexAlgorithms=diffie-hellman-group-exchange-sha256"))
        offer = re.search(r"peer server KEXINIT proposal(.*?)compression", ann.errors, re.S)[1]
        self.assertNotRegex(offer, r"cbc|sha1|md5|-64|-96|ssh-rsa|dss")
        self.assertNotRegex(ann.errors, r"server-sig-algs=.*ssh-(rsa|dss)")


if __name__ == "__main__":
    tervox.main()
