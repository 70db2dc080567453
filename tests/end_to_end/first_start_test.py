"""A new server works as it tells on its first start."""
import pathlib
import subprocess
import sys
import textwrap
import unittest

from mail_server import LIMIT, MailServer, run_tests, wait_until

FIRST_START = pathlib.Path(__file__).resolve().parents[2] / "scripts/first_start.py"


class FirstStart(unittest.TestCase):
    def test_first_mail_goes_as_printed(self):
        server = MailServer(configure=False)
        self.addCleanup(server.__exit__)
        first_start = [sys.executable, FIRST_START, server.folder]
        told = subprocess.run(first_start, check=True, capture_output=True, text=True).stdout
        written = {file: file.read_bytes() for file in server.config.rglob("*.ini")}
        self.assertEqual(subprocess.run(first_start, check=True, capture_output=True).stdout, b"")
        self.assertEqual(written, {file: file.read_bytes() for file in server.config.rglob("*.ini")})

        # Its own ports may be in use where tests run.
        for usual, free in {"2525": "smtp", "2110": "pop3", "2143": "imap4"}.items():
            port = str(server.ports[free])
            told = told.replace(usual, port)
            settings = server.config / f"{free}.ini"
            settings.write_text(settings.read_text().replace(usual, port))
        server.start()

        send, read = textwrap.dedent(told[told.index("    printf"):told.index("This is shown")]).split("\ncurl")
        subprocess.run(["bash", "-c", send], check=True, capture_output=True, timeout=LIMIT)

        def arrived():
            return subprocess.run(["bash", "-c", "curl" + read], capture_output=True, text=True, timeout=LIMIT).stdout

        self.assertIn("It works.", wait_until(arrived, "the first mail"))


if __name__ == "__main__":
    run_tests()
