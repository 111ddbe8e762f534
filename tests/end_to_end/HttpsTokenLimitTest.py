"""Browsers that never log out lock nobody out."""

import https
import tervox
from https import BROWSER, PLAIN_COOKIE, Client

TOKEN_LIMIT = 5000


class HttpsTokenLimitTest(https.HttpsTest):
    def test_the_log_in_that_is_idle_longest_gives_way(self):
        user = tervox.Account()
        tervox.run(f"usermod -p $(openssl passwd -1 {user.password}) {user.name}")  # a quick hash
        daemon = self.start("HTTPSIdleTimeout 0\nLogTopicDebug no")

        def ask(headers):
            with Client(daemon, BROWSER | headers, tls=False) as client:
                return client.request("HEAD", "/etc/passwd")

        def log_in(times=1):
            """On one connection. No request brings the cookie of an earlier log-in."""
            with Client(daemon, BROWSER, tls=False) as client:
                for _ in range(times):
                    answer = client.post("login", username=user.name, password=user.password)
                    self.assertEqual(answer.status, 200)
            return {"Cookie": f"{PLAIN_COOKIE}={answer.cookies[PLAIN_COOKIE]}"}

        first = log_in()
        recent = log_in(times=TOKEN_LIMIT)
        self.assertEqual([ask(cookie).status for cookie in (log_in(), recent, first)],
                         [200, 200, 401])
        self.assertEqual(daemon.log().count("00001: Session for"), 1)


if __name__ == "__main__":
    tervox.main()
