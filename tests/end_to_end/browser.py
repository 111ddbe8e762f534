"""Headless Chromium with the browser client, and a relay to the server that stalls and breaks."""

import contextlib
import math
import os
import socket
import tempfile
import threading
import time

from selenium import webdriver
from selenium.webdriver.chrome.service import Service
from selenium.webdriver.common.by import By
from selenium.webdriver.common.keys import Keys

import tervox

SWITCHES = """headless disable-gpu disable-quic no-first-run disable-background-networking
    disable-component-update disable-sync no-proxy-server ignore-certificate-errors lang=en-US
    window-size=1200,900""".split()


def wait_for(condition, what, seconds=60):
    """With pauses: a hundred questions a second would slow the browser down."""
    return tervox.wait_for(lambda: condition() or time.sleep(0.1), what, seconds)


class Relay:
    """Forwards connections to the server, and waits after `allowance` more bytes to it."""

    def __init__(self, daemon):
        self.daemon = daemon
        self.allowance = math.inf
        self.is_broken = False
        self.change = threading.Condition()
        self.sockets = []
        self.listener = socket.create_server(("127.0.0.1", 0))
        # With a larger buffer, the kernel would take a whole upload while the relay waits.
        self.listener.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 1 << 17)
        self.url = f"https://127.0.0.1:{self.listener.getsockname()[1]}"
        threading.Thread(target=self.accept, daemon=True).start()

    def accept(self):
        while True:
            near = self.listener.accept()[0]
            if self.is_broken:
                near.close()
                continue
            far = socket.create_connection(("127.0.0.1", self.daemon.port))
            for each in near, far:
                each.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
            self.sockets += near, far
            threading.Thread(target=self.connect, args=(near, far), daemon=True).start()

    def connect(self, near, far):
        threading.Thread(target=self.carry, args=(far, near, False), daemon=True).start()
        self.carry(near, far, True)
        near.close()

    def carry(self, source, target, is_counted):
        with contextlib.suppress(OSError):
            while data := source.recv(1 << 20):
                if is_counted:
                    with self.change:
                        self.change.wait_for(lambda: self.allowance > 0)
                        self.allowance -= len(data)
                target.sendall(data)
        with contextlib.suppress(OSError):
            target.shutdown(socket.SHUT_RDWR)

    def allow(self, count=math.inf):
        with self.change:
            self.allowance = count
            self.change.notify_all()

    def cut(self):
        """Breaks all connections, and refuses new ones until `is_broken` is reset."""
        self.is_broken = True
        for each in self.sockets:
            with contextlib.suppress(OSError):
                each.shutdown(socket.SHUT_RDWR)
        self.allow()


class Browser(webdriver.Chrome):
    """Finds things by what they are called, as a screen reader does."""

    def __init__(self):
        folder = tempfile.mkdtemp(dir=tervox.FOLDER)
        self.downloads = f"{folder}/downloads"
        options = webdriver.ChromeOptions()
        for switch in SWITCHES + [f"user-data-dir={folder}"] + ["no-sandbox"] * (os.geteuid() == 0):
            options.add_argument("--" + switch)
        options.set_capability("goog:loggingPrefs", {"browser": "SEVERE"})
        own = {"HOME": folder, "TMPDIR": folder}
        super().__init__(options=options,
                         service=Service("/usr/bin/chromedriver", env=os.environ | own))
        self.execute_cdp_cmd("Browser.setDownloadBehavior",
                             {"behavior": "allow", "downloadPath": self.downloads})

    def complaints(self):
        """Errors of scripts and of the content security policy, but no failed requests."""
        return [line["message"] for line in self.get_log("browser") if line["source"] != "network"]

    def find(self, selector):
        return self.find_element(By.CSS_SELECTOR, selector)

    def texts(self, selector):
        return self.execute_script(
            "return [...document.querySelectorAll(arguments[0])].map((e) => e.textContent)", selector)

    def names(self):
        return self.texts("tbody a")

    def see(self, text, selector="body", seconds=60):
        try:
            wait_for(lambda: text in self.execute_script(
                "const e = document.querySelector(arguments[0]);"
                "return e?.checkVisibility() ? e.innerText : ''", selector), text, seconds)
        except AssertionError:
            raise AssertionError(f"No «{text}» in:\n{self.find('body').text[:2000]}") from None

    def click(self, label):
        wait_for(lambda: self.execute_script("""
            const within = document.querySelector("dialog[open]") ?? document;
            return [...within.querySelectorAll("a, button")].find((e) =>
                (e.ariaLabel ?? e.textContent) === arguments[0] && e.checkVisibility())""", label),
                 f"«{label}»").click()

    def type(self, *keys):
        self.switch_to.active_element.send_keys(*keys)

    def focused(self):
        return self.switch_to.active_element.accessible_name

    def wait_for_focus(self, label):
        """Asks for the element and its label at once, as the list may be redrawn in between."""
        wait_for(lambda: label == self.execute_script(
            "const e = document.activeElement; return e.ariaLabel ?? e.textContent"),
                 f"the focus on «{label}»")

    def log_in(self, user, password=None):
        self.see("User name")
        name = self.find("[name=username]")
        name.clear()
        name.send_keys(user.name, Keys.TAB)
        self.type(password or user.password, Keys.ENTER)

    def choose(self, *paths, kind="files"):
        """Chooses files as in the dialog that an upload button opens."""
        found = self.execute_cdp_cmd("Runtime.evaluate",
                                     {"expression": f"document.getElementById('choose-{kind}')"})
        self.execute_cdp_cmd("DOM.setFileInputFiles",
                             {"files": paths, "objectId": found["result"]["objectId"]})

    def drag(self, *paths, steps=("dragEnter", "dragOver", "drop")):
        for step in steps:
            self.execute_cdp_cmd("Input.dispatchDragEvent", {
                "type": step, "x": 200, "y": 200,
                "data": {"items": [], "files": paths, "dragOperationsMask": 1}})

    def asks_before_leaving(self):
        """Only sends the event: the driver would answer the browser's question by itself."""
        return self.execute_script(
            "return !dispatchEvent(new Event('beforeunload', {cancelable: true}))")
