"""Browsers that never log out lock nobody out, least of all another user."""

import https
import tervox
from https import BROWSER, PLAIN_COOKIE, Client

TOKEN_LIMIT = 5000


class HttpsTokenLimitTest(https.HttpsTest):
    def test_the_log_in_that_is_idle_longest_gives_way_to_its_own_user(self):
        user, other = tervox.Account(), tervox.Account()
        tervox.run(f"usermod -p $(openssl passwd -1 {user.password}) {user.name}")  # a quick hash
        daemon = self.start("HTTPSIdleTimeout 0\nLogTopicDebug no")

        def ask(headers):
            with Client(daemon, BROWSER | headers, tls=False) as client:
                return client.request("HEAD", "/etc/passwd")

        def log_in(who=user, times=1):
            """One connection serves for all, as each forgets the cookie of the last."""
            with Client(daemon, BROWSER, tls=False) as client:
                for _ in range(times):
                    answer = client.post("login", username=who.name, password=who.password)
                    self.assertEqual(answer.status, 200)
            return {"Cookie": f"{PLAIN_COOKIE}={answer.cookies[PLAIN_COOKIE]}"}

        others = log_in(other)
        first = log_in()
        recent = log_in(times=TOKEN_LIMIT)
        self.assertEqual([ask(cookie).status for cookie in (log_in(), recent, others, first)],
                         [200, 200, 200, 401])
        self.assertEqual(daemon.log().count("00002: Session for"), 1)


if __name__ == "__main__":
    tervox.main()
