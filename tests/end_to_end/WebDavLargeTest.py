"""Large files go up and down with curl, one of them beyond 4 GiB."""

import os

import tervox
import webdav
from tervox import FOLDER, run

SIZE = 2**32 + 100_000


class LargeTest(webdav.WebDavTest):
    def test_up_and_down(self):
        self.serve()
        source, url = f"{FOLDER}/source", f"{self.daemon.url}/large"
        with open(source, "wb") as file:
            for place in (0, 2**31 - 5, 2**32 - 5, SIZE - 10):
                os.pwrite(file.fileno(), b"%010d" % place, place)

        self.curl("-T", source, url)
        self.daemon.wait_for_log(f"{SIZE} bytes uploaded")
        self.assertEqual(self.curl("-r", f"{2**32 - 5}-{2**32 + 4}", url), b"%010d" % (2**32 - 5))
        self.assertIn(b">%d<" % SIZE, self.expect(207, "PROPFIND", "/large").body)
        run(f"curl -sS --noproxy '*' --cacert '{self.daemon.authority.pem}' "
            f"-u {self.user.name}:{self.user.password} {url} | cmp - {source}")

        data = os.urandom(5_000_000)
        self.curl("-T", "-", url, input=data)  # in chunks
        self.assertTrue(self.read("large") == data)
        self.curl("-m", "60", "-T", f"{self.home}/large", url)  # onto itself
        self.assertTrue(self.read("large") == data)


if __name__ == "__main__":
    tervox.main()
