"""Browsers that never log out lock nobody out, least of all another user."""

import concurrent.futures
import os

import https
import tervox
from https import BROWSER, COOKIE, Client

TOKEN_LIMIT = 5000


class HttpsTokenLimitTest(https.HttpsTest):
    def test_the_log_in_that_is_idle_longest_gives_way_to_its_own_user(self):
        user, other = tervox.Account(), tervox.Account()
        user.password = other.password = ""
        # Each log-in is a process: without password hashes and name services it is a short one.
        tervox.run("""cd /etc; rm pam.d/*; printf 'passwd: files\\ngroup: files\\n' > nsswitch.conf
            printf '%s required pam_permit.so\\n' auth account session > pam.d/tervox-httpsd""")
        daemon = self.start("DisallowBlankPasswords no\nHTTPSIdleTimeout 0\nLogTopicDebug no")

        def ask(headers):
            with Client(daemon, BROWSER | headers, tls=False) as client:
                return client.request("HEAD", "/etc/passwd")

        def log_in(_=None, who=user):
            with Client(daemon, BROWSER, tls=False) as client:
                answer = client.post("login", username=who.name, password="")
            self.assertEqual(answer.status, 200)
            return {"Cookie": f"{COOKIE}={answer.cookies[COOKIE]}"}

        others = log_in(who=other)
        first = log_in()
        with concurrent.futures.ThreadPoolExecutor(os.cpu_count()) as pool:
            *_, recent = pool.map(log_in, range(TOKEN_LIMIT))
        self.assertEqual([ask(cookie).status for cookie in (log_in(), recent, others, first)],
                         [200, 200, 200, 401])
        self.assertEqual(daemon.log().count("00002: Session for"), 1)


if __name__ == "__main__":
    tervox.main()
