"""The browser client, in Chromium."""

import glob
import os
import pathlib
import shutil

from selenium.webdriver.common.keys import Keys

import https
import tervox
import webdav
from browser import Browser, Relay, wait_for
from tervox import Account, run

HOSTILE = "<img src=x onerror=console.error(1)>"
LARGE = 40 << 20  # more than the buffers on the way hold


def write(folder, files):
    """Returns the files' paths."""
    for name, content in files.items():
        (folder / name).parent.mkdir(parents=True, exist_ok=True)
        (folder / name).write_bytes(content)
    return [str(folder / name) for name in files]


def read(folder):
    return {str(path.relative_to(folder)): path.read_bytes()
            for path in folder.rglob("*") if path.is_file()}


class PagesTest(https.HttpsTest):
    def setUp(self):
        self.user = Account(password="a+b &ü%41")
        home = pathlib.Path(self.user.home)
        self.files, self.local, self.notes = home / "files", home / "local", home / "notes"
        run(f"""cd {home}; install -d -o {self.user.name} files fixed box; mkdir local
            printf '#!/bin/sh\\necho "$*" >> {self.notes}\\n' > note; chmod +x note""")
        self.daemon = self.start(f"""
            SFTPVirtualDirectories {{
              Alias "docs" {{ Directory "{self.files}" AllowUsers{{*:home}} }}
              Alias "fixed" {{ Directory "{home}/fixed" AllowUsers{{*:perm={{read,list}}}} }}
              Alias "box" {{ Directory "{home}/box" AllowUsers{{*:perm={{write}}}} }}
            }}
            FireFileTriggersOnError no
            UploadCommand {home}/note up $Filename
            DownloadCommand {home}/note down $Filename""")
        self.page = Browser()
        self.addCleanup(self.page.quit)

    def tearDown(self):
        self.assertEqual(self.page.complaints(), [])

    def use_daemon(self, options):
        self.daemon = self.start(options)
        self.addCleanup(self.page.quit)  # before this daemon waits for the end of its sessions

    def provide(self, files):
        write(self.files, files)
        run(f"chown -R {self.user.name} {self.files}")

    def enter(self, path="/", server=None, text="This folder is empty"):
        self.page.get((server or self.daemon).url + path)
        self.page.log_in(self.user)
        self.page.see(text)

    def expect_names(self, names):
        wait_for(lambda: self.page.names() == names, f"the list {names}")

    def download(self, label):
        """Returns the path of the file that arrives."""
        shutil.rmtree(self.page.downloads, ignore_errors=True)
        self.page.click(label)
        return self.wait_for_download()

    def wait_for_download(self):
        found = wait_for(lambda: [path for path in glob.glob(f"{self.page.downloads}/*")
                                  if not path.endswith(".crdownload")], "the download", 240)
        return pathlib.Path(found[0])

    def stall(self, relay, begin):
        """Begins an upload of LARGE bytes, and stalls it on its way."""
        relay.allow(1 << 20)
        begin()
        wait_for(lambda: relay.allowance <= 0, "the beginning of the upload")
        self.page.see("MB of 41.9 MB")

    def end_login(self):
        cookie = f"{https.COOKIE}={self.page.get_cookie(https.COOKIE)['value']}"
        self.connect(self.daemon, https.BROWSER | {"Cookie": cookie}).post("logout")


class BrowserTest(PagesTest):
    def test_walking(self):
        page = self.page
        self.provide({"a #?%41/deep/x": b"x", "b10": bytes(1500), "b9": bytes(2_500_000)})
        run(f"cd {self.files}; touch -d '2020-02-03 12:00' b10; ln -s a* link; mkdir -m 700 shut")
        page.get(self.daemon.url)
        page.log_in(self.user, "wrong")
        page.see("password is incorrect")
        page.find("[name=username]").send_keys(" ", Keys.TAB)  # a phone's keyboard adds the blank
        page.type(self.user.password, Keys.ENTER)
        self.expect_names(["a #?%41", "shut", "b9", "b10", "link"])
        page.see("2.5 MB")
        page.see("Feb 3, 2020")
        page.click("Size")
        self.assertEqual(page.names()[-2:], ["b10", "b9"])
        page.click("Size")
        self.assertEqual(page.names()[2:4], ["b9", "b10"])

        page.click("a #?%41, folder")
        page.click("deep, folder")
        self.expect_names(["x"])
        page.refresh()
        self.expect_names(["x"])
        page.back()
        self.expect_names(["deep"])
        page.click("docs")
        page.click("link, link")
        self.expect_names(["deep"])
        page.click("Files")
        self.expect_names(["box", "docs", "fixed"])
        self.assertFalse([each for each in page.find_elements("css selector", "#folder button")
                          if each.is_displayed() and not each.get_dom_attribute("data-sort")])
        for path, text in (("/docs/shut/", "You may not look"), ("/docs/no", "There is nothing"),
                           ("/fixed", "This folder is empty")):
            page.get(self.daemon.url + path)
            page.see(text)

        page.click("Log out")
        page.see("You have logged out")
        self.enter("/docs/b10", text="b9")  # the address of a file, before the log-in
        self.assertEqual(self.wait_for_download().read_bytes(), bytes(1500))
        self.assertEqual(wait_for(lambda: self.notes.exists() and self.notes.read_text(), "a note"),
                         "down b10\n")

    def test_ways_back_into_a_long_folder(self):
        page = self.page
        run(f"cd {self.files}; mkdir $(seq 300)")
        self.enter(text="300 items")
        page.click("250, folder")
        page.see("This folder is empty")

        def go_up():
            page.forward()
            page.click("docs")

        for go_back in page.back, go_up, page.refresh:
            go_back()
            page.wait_for_focus("250, folder")
            self.assertTrue(page.execute_script("""
                const {top, bottom} = document.activeElement.getBoundingClientRect();
                return top > 0 && bottom < innerHeight"""))

    def test_changes_by_keyboard(self):
        page = self.page
        self.provide({"a.txt": b"a", "b.txt": b"b"})
        self.enter(text="2 items")
        page.type(Keys.TAB * 3)
        self.assertEqual(page.focused(), "New folder")
        page.type(Keys.ENTER)
        page.type("new +& ", Keys.ENTER)
        page.wait_for_focus("new +&, folder")

        page.type(Keys.DOWN, Keys.TAB)
        self.assertEqual(page.focused(), "Rename a.txt")
        page.type(Keys.ENTER)
        for name, words in ("b.txt", "The name is taken."), ("../c", "can’t contain a slash"):
            page.type(Keys.CONTROL, "a")
            page.type(name, Keys.ENTER)
            page.see(words, "dialog")
        page.type(Keys.CONTROL, "a")
        page.type(HOSTILE, Keys.ENTER)
        page.wait_for_focus(HOSTILE)

        page.type(Keys.END, Keys.TAB * 2, Keys.ENTER)
        page.see("Delete “b.txt”?")
        page.type(Keys.ENTER)  # which is "Cancel"
        page.click("Delete new +&")
        page.see("Delete “new +&”?", "dialog")
        page.type(Keys.TAB, Keys.ENTER)
        self.expect_names([HOSTILE, "b.txt"])
        self.assertEqual(page.focused(), HOSTILE)
        self.assertEqual(read(self.files), {HOSTILE: b"a", "b.txt": b"b"})

    def test_odd_names_go_up_and_come_down(self):
        names = [HOSTILE, 'q"uo\'te;%22', "a+b &amp; #?", "back\\slash\\", " ü 日本語 🙂 ", "a b"]
        files = {name: os.urandom(70_000) for name in names} | {"empty": b""}
        self.enter()
        self.page.choose(*write(self.local, files))
        self.page.see("7 items")
        self.assertEqual(read(self.files), files)
        self.page.click("Dismiss all uploads")
        for name, content in files.items():
            self.assertEqual(self.download(name).read_bytes(), content, name)

        # Names that a listing can't spell must not be taken for those of other files.
        for name, shown in ("a\nb", "a\nb"), ("c\udcff\x01", "c\ufffd\x01"):
            self.provide({name: b"odd"})
            self.page.refresh()
            self.assertEqual(self.download(shown).read_bytes(), b"odd")
            self.page.click(f"Delete {shown}")
            self.page.click("Delete")
            self.page.see("7 items")
            self.assertEqual(read(self.files), files)

    def test_folders_and_replacing(self):
        page = self.page
        files = {f"tree/sub/{number}": b"old" for number in range(105)} | {"tree/a": b"old"}
        write(self.local, files)
        (self.local / "tree/hollow/within").mkdir(parents=True)
        self.enter()
        page.drag(str(self.local / "tree"))
        page.see("107 done", seconds=240)
        page.see("and 7 more")
        page.execute_cdp_cmd("Emulation.setEmulatedMedia", {"media": "print"})
        self.assertFalse(page.find("#uploads").is_displayed())  # it would cover the list on paper
        page.execute_cdp_cmd("Emulation.setEmulatedMedia", {"media": ""})
        self.assertEqual(read(self.files), files)
        self.assertTrue((self.files / "tree/hollow/within").is_dir())

        shutil.rmtree(self.local / "tree")
        write(self.local, {"tree/sub/7": b"new", "tree/b": b"new"})
        for answer, question, changes in (("Skip", "1 file?", {"tree/b": b"new"}),
                                          ("Replace", "2 files?", {"tree/sub/7": b"new"})):
            page.click("Dismiss all uploads")
            page.choose(str(self.local / "tree"), kind="folder")
            page.see(question)
            page.click(answer)
            page.see(question[0] + " done")
            files |= changes
            self.assertEqual(read(self.files), files)

        # Macs send an umlaut as two characters.
        write(self.local, {"u\u0308/u\u0308": b"new"})
        page.click("Dismiss all uploads")
        page.drag(str(self.local / "u\u0308"))
        page.see("1 done")
        files |= {"ü/ü": b"new"}
        self.assertEqual(read(self.files), files)

        # Folders where the server has files, and a file where it has a folder.
        shutil.rmtree(self.local / "tree")
        write(self.local, {"tree/a/x": b"x", "tree/sub": b"x"})
        (self.local / "tree/b").mkdir()
        page.drag(str(self.local / "tree"))
        page.see("2 uploads failed")
        self.assertEqual(read(self.files), files | {"tree/sub (2)": b"x"})
        self.assertNotIn("down", self.notes.read_text())

    def test_files_of_one_name(self):
        """Phones call each photo "image.jpg"."""
        page, box = self.page, self.files.parent / "box"
        photos = [path for number in range(3)
                  for path in write(self.local / str(number), {"image.jpg": b"%d" % number})]
        self.enter()
        page.choose(*photos[:2])
        self.expect_names(["image (2).jpg", "image.jpg"])
        page.choose(photos[2])
        page.see("Already on the server:")
        self.assertEqual(page.focused(), "Cancel")
        self.provide({"image (3).jpg": b"another's"})
        page.click("Keep both")
        page.see("image (4).jpg", "#uploads")
        page.see("3 done")
        self.assertEqual(read(self.files), {"image.jpg": b"0", "image (2).jpg": b"1",
                                            "image (3).jpg": b"another's", "image (4).jpg": b"2"})

        page.click("Files")
        page.click("box, folder")
        page.see("You may not look")
        page.choose(*photos)
        page.see("6 done")
        self.assertEqual(read(box), {"image.jpg": b"0", "image (2).jpg": b"1",
                                     "image (3).jpg": b"2"})

    def test_a_gigabyte(self):
        source = self.local / "large"
        run(f"truncate -s 1G {source}; echo first 1<> {source}; echo last >> {source}")
        self.enter()
        self.page.choose(str(source))
        self.page.see("1 done", seconds=400)
        self.assertEqual(wait_for(lambda: self.notes.exists() and self.notes.read_text(), "a note"),
                         "up large\n")
        run(f"cmp {source} {self.download('large')}")
        run(f"rm -r {self.files}/large {self.page.downloads}")

    def test_refusals(self):
        page = self.page
        source, = write(self.local, {"a": b"a"})
        run(f"install -m 600 /dev/null {self.user.home}/fixed/secret")
        self.enter("/fixed/", text="1 item")
        page.click("secret")
        page.see("Permission denied", "#problem")
        page.click("Delete secret")
        page.click("Delete")
        page.see("denied", "dialog")
        page.click("Cancel")
        page.choose(source)
        page.see("denied", "#uploads")

        page.click("Files")
        page.click("box, folder")
        page.see("You may not look")
        page.choose(source)
        page.see("1 done")
        page.see("1 upload failed")
        page.click("Dismiss upload of a")
        self.assertFalse(page.asks_before_leaving())
        self.assertEqual(read(self.files.parent / "box"), {"a": b"a"})
        # The file that is there may be another user's.
        page.choose(*write(self.local, {"a": b"other"}))
        page.see("2 done")
        self.assertEqual(read(self.files.parent / "box"), {"a": b"a", "a (2)": b"other"})

        run(f"mount -t tmpfs -o size=1m none {self.files.parent}/box")
        page.choose(*write(self.local, {"b": bytes(LARGE)}))
        page.see("The server has no space left for your files.", "#uploads")

    def test_reload_while_the_server_is_unreachable(self):
        self.provide({"plan": b""})
        self.enter(text="plan")
        self.page.execute_cdp_cmd("Page.addScriptToEvaluateOnNewDocument", {"source": """
            const real = fetch;
            let lost = 2;
            window.fetch = (...request) =>
              lost-- > 0 ? Promise.reject(new Error()) : real(...request);
        """})
        self.page.refresh()
        self.page.see("can’t be reached")
        self.page.see("plan")

    def test_lost_connection_and_cancelling(self):
        page, relay = self.page, Relay(self.daemon)
        files = {"first": os.urandom(LARGE), "second": b"2", "third": b"3"}
        self.enter(server=relay)
        self.stall(relay, lambda: page.choose(*write(self.local, files)))
        self.assertTrue(page.asks_before_leaving())
        page.click("Cancel upload of third")
        relay.cut()
        page.see("1 upload failed")
        page.see("connection to the server was lost", "#uploads")
        page.execute_script("dispatchEvent(new PopStateEvent('popstate'))")  # as by "Back"
        page.see("This folder could not be read")
        self.assertTrue(page.asks_before_leaving())

        relay.is_broken = False
        page.see("1 done")  # "second" has waited for the server
        self.provide({"first": b"another's"})
        page.click("Retry upload of first")
        page.see("Replace 1 file?")
        self.stall(relay, lambda: page.click("Replace"))
        page.click("Cancel upload of first")
        relay.allow()
        page.see("Cancelled")
        # What is still on its way would use up the allowance for the next try.
        wait_for(lambda: self.daemon.log().count("(incomplete)") == 2, "the end of the upload")
        self.stall(relay, lambda: (page.click("Retry upload of first"), page.click("Replace")))
        (self.files / "first").unlink()
        page.click("Cancel upload of first")
        relay.allow()
        self.expect_names(["second"])
        self.assertEqual(self.notes.read_text(), "up second\n")

        self.provide({"first": b"not its beginning"})
        page.click("Retry upload of first")
        page.click("Replace")
        page.see("2 done")
        self.expect_names(["first", "second"])
        del files["third"]
        self.assertEqual(read(self.files), files)

    def test_what_changes_while_files_wait(self):
        page, relay = self.page, Relay(self.daemon)
        self.provide({"gone": b"old"})
        self.enter(server=relay, text="1 item")
        page.choose(*write(self.local, {"large": bytes(LARGE), "gone": b"my", "late": b"my"}))
        page.see("Replace 1 file?")
        self.stall(relay, lambda: page.click("Replace"))
        self.provide({"late": b"another's"})
        (self.local / "gone").unlink()
        relay.allow()
        page.see("can’t be read", "#uploads")
        page.see("2 done")
        self.assertEqual(read(self.files), {"large": bytes(LARGE), "gone": b"old",
                                            "late": b"another's", "late (2)": b"my"})

    def test_file_that_another_client_is_uploading(self):
        self.use_daemon(webdav.WRITING + "RestrictSFTPToHome yes")
        with https.Client(self.daemon, https.basic(self.user)) as sender:
            sender.send(sender.format("PUT", "/files/a", headers={"Content-Length": 2}) + b"1")
            wait_for((self.files / "a").exists, "the beginning")
            self.enter("/files/", text="1 item")
            self.page.click("a")
            self.page.see("is being uploaded")
            sender.send(b"2")
            self.assertEqual(sender.receive().status, 201)
            self.assertEqual(self.download("a").read_bytes(), b"12")

    def test_second_tab(self):
        page, other = self.page, Account()
        self.use_daemon("RestrictSFTPToHome yes")
        self.provide({"a": b"old"})
        run(f"cd {other.home}; mkdir files; touch files/a files/his; chown -R {other.name} files")
        self.enter("/files/", text="1 item")
        page.execute_cdp_cmd("Network.enable", {})
        limit_uploads = lambda rate: page.execute_cdp_cmd("Network.emulateNetworkConditions", {
            "offline": False, "latency": 0, "downloadThroughput": -1, "uploadThroughput": rate})
        limit_uploads(1 << 19)
        page.choose(*write(self.local, {"large": bytes(LARGE), "late": b""}))
        page.see("MB of 41.9 MB")
        page.choose(*write(self.local, {"a": b"new", "b": b"new"}))
        page.see("Replace 1 file?")
        first = page.current_window_handle
        page.switch_to.new_window("tab")
        page.get(self.daemon.url)
        page.click("Log out")
        page.log_in(other)
        page.see("Log out")
        page.switch_to.window(first)
        self.expect_names(["a", "his"])
        # The first user's waiting uploads would land in the second user's folder.
        self.assertEqual(page.texts("dialog[open], #upload-list .upload-name"), [])
        limit_uploads(-1)
        page.choose(*write(self.local, {"own": b""}))
        self.expect_names(["a", "his", "own"])

    def test_links_from_elsewhere(self):
        page = self.page
        self.provide({"sub/a": b"a"})
        page.get(self.daemon.url.replace("//", "//guest:password@") + "/docs/")  # as in a mail
        page.log_in(self.user)
        page.see("1 item")
        page.get(f"data:text/html,<a href='{self.daemon.url}/docs/sub/'>there</a>")
        page.click("there")
        self.expect_names(["a"])
        page.back()
        page.back()
        self.expect_names(["sub"])

    def test_ended_login_leads_back_to_the_same_folder(self):
        page = self.page
        self.provide({"sub/a": b"old"})
        self.enter("/docs/sub/", text="1 item")
        self.end_login()
        page.choose(*write(self.local, {"a": b"new"}))
        page.see("Log in again")
        page.see("1 upload failed")
        self.assertEqual(page.names(), [])
        page.log_in(self.user)
        self.expect_names(["a"])
        page.click("Retry upload of a")
        page.click("Replace")
        page.see("1 done")
        self.assertEqual(read(self.files), {"sub/a": b"new"})

        self.end_login()
        page.execute_script("dispatchEvent(new PageTransitionEvent('pageshow', {persisted: true}))")
        page.see("User name")
        self.assertEqual(page.names(), [])

    def test_browser_without_what_the_scripts_need(self):
        self.page.execute_cdp_cmd("Network.enable", {})
        self.page.execute_cdp_cmd("Network.setBlockedURLs", {"urls": ["*main.js*"]})
        self.page.get(self.daemon.url)
        self.page.see("recent browser")

    def test_expired_login(self):
        self.use_daemon("HTTPSHardExpireTimeout 0")
        self.enter(text="Your log-in has expired")

    def test_user_restricted_to_home(self):
        self.use_daemon("RestrictSFTPToHome yes\nHTTPSEnableHEAD no")
        self.provide({"a": b"a", "empty": b""})
        write(self.files.parent, {"robots.txt": b"his own"})
        self.enter(text="items")
        self.assertEqual(self.download("robots.txt").read_bytes(), b"his own")
        self.page.click("files, folder")
        self.assertEqual(self.download("a").read_bytes(), b"a")
        self.assertEqual(self.download("empty").read_bytes(), b"")
        self.assertEqual(self.page.texts("#path a"), ["Files"])

        self.page.click("Delete a")
        self.page.see("Delete “a”?")
        self.page.back()
        wait_for(lambda: not self.page.texts("dialog[open]"), "the end of the question")

    def test_ten_thousand_entries(self):
        run(f"cd {self.files}; seq 10000 | xargs touch")
        self.enter(text="10,000 items")
        self.page.click("Name")
        self.assertEqual(self.page.names(), [str(number) for number in range(10000, 0, -1)])
        self.page.type(Keys.TAB * 3, Keys.END)
        self.assertEqual(self.page.focused(), "1")
        laid_out = self.page.execute_script("""return [...document.querySelectorAll("tr")].filter(
            (row) => row.checkVisibility({contentVisibilityAuto: true})).length""")
        self.assertLess(laid_out, 1000)

    def test_speed_test(self):
        page = self.page
        page.get(self.daemon.url + "/speed-test")
        page.click("Start")
        page.click("Log in")
        page.log_in(self.user)
        page.click("Speed test")
        page.click("Start")
        page.see("Finished at")
        page.see("100 MB of 100 MB")
        self.assertRegex(page.find("#rate").text, r"^[1-9][\d.]* [kMG]bit/s$")


if __name__ == "__main__":
    tervox.main()
