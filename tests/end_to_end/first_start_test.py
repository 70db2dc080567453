"""A new server works as it tells on its first start."""
import concurrent.futures
import contextlib
import imaplib
import ipaddress
import pathlib
import re
import select
import smtplib
import socket
import ssl
import subprocess
import sys
import tempfile
import textwrap
import unittest

from mail_server import LIMIT, MailServer, run_tests, wait_until
from first_start import dns_records, mail_host, memory_of, scans_at_once
from web_mail import Browser
from memory import compilers_at_once

FIRST_START = pathlib.Path(__file__).resolve().parents[2] / "scripts/first_start.py"
DOCS = FIRST_START.parents[1] / "docs"


class NewServer(MailServer):
    SERVICES = *MailServer.SERVICES, "webmail", "remoteadmin"


class FirstStart(unittest.TestCase):
    def setUp(self):
        self.server = server = NewServer(configure=False)
        self.addCleanup(server.__exit__)
        pages = server.folder / "webmail/default"  # as an installation has it
        pages.mkdir(parents=True)
        (pages / "index.html").write_text("The pages")
        first_start = [sys.executable, FIRST_START, server.folder]
        told = subprocess.run(first_start, check=True, capture_output=True, text=True).stdout
        written = {file: file.read_bytes() for file in server.config.rglob("*.ini")}
        self.assertEqual(subprocess.run(first_start, check=True, capture_output=True).stdout, b"")
        self.assertEqual(written, {file: file.read_bytes() for file in server.config.rglob("*.ini")})

        # Its own ports may be in use where tests run.
        usual_ports = {"2525": "smtp", "2110": "pop3", "2143": "imap4", "8000": "webmail", "9000": "remoteadmin"}
        for usual, free in usual_ports.items():
            port = str(server.ports[free])
            told = re.sub(rf"\b{usual}\b", port, told)
            settings = server.config / f"{free}.ini"
            settings.write_text(re.sub(rf"\b{usual}\b", port, settings.read_text()))
        self.told, self.written = told, b"".join(written.values()).decode()
        server.start()

    def test_it_can_have_another_domain(self):
        with tempfile.TemporaryDirectory() as folder:
            first_start = [sys.executable, FIRST_START, folder]
            for none in "no/domain", "a" * 64 + ".example":
                self.assertEqual(subprocess.run([*first_start, f"--domain={none}"], capture_output=True).returncode, 2)
            told = subprocess.run([*first_start, "--domain=Company.example"], check=True, capture_output=True, text=True).stdout
            written = b"".join(file.read_bytes() for file in pathlib.Path(folder).rglob("*.ini"))
        self.assertIn("user@company.example", told)
        self.assertNotIn("example.org", told + written.decode())

    def test_one_that_broke_off_begins_anew(self):
        with tempfile.TemporaryDirectory() as folder:
            first_start = [sys.executable, FIRST_START, folder]
            in_the_way = pathlib.Path(folder, "config/accounts")
            in_the_way.parent.mkdir()
            in_the_way.touch()
            self.assertEqual(subprocess.run(first_start, capture_output=True).returncode, 1)
            in_the_way.unlink()
            self.assertIn(b"Password", subprocess.run(first_start, check=True, capture_output=True).stdout)

    def test_a_server_for_everybody_tells_the_records_of_its_domain(self):
        with tempfile.TemporaryDirectory() as folder:
            first_start = [sys.executable, FIRST_START, folder, "--standard-ports", "--domain=company.example"]
            told = subprocess.run(first_start, check=True, capture_output=True, text=True).stdout
            general = pathlib.Path(folder, "config/mailserver.ini").read_text()
        host = re.search(r"\n    company\.example\. +IN +MX +10 (\S+\.company\.example)\.\n", told)[1]
        self.assertIn(f"primarydomain={host}\n", general)
        for machine, host in ("vm7.provider.example", "mail.example.org"), ("MX1.example.org", "mx1.example.org"):
            self.assertEqual(mail_host("example.org", machine), host)
        addresses = [ipaddress.ip_address(text) for text in ("192.0.2.10", "2001:db8::10")]
        guide = re.search(r"(?: {4}\S+ +IN .*\n)+", (DOCS / "going-live.md").read_text())[0]
        self.assertIn(guide, dns_records("example.org", "mail.example.org", addresses))

    def test_it_scans_and_builds_as_much_at_once_as_fits_into_memory(self):
        for machine, groups, limit, size, scans, compilers in (
            (8_100_000, "0::/user.slice/shell", "memory.max", "max", 7, 6),
            (8_100_000, "0::/", "memory.max", "3221225472", 2, 2),
            (8_100_000, "0::/pod/box", "pod/memory.max", "3221225472", 2, 2),
            (8_100_000, "4:memory:/docker/5f\n0::/", "memory/memory.limit_in_bytes", "3221225472", 2, 2),
            (8_100_000, "4:memory:/docker/5f\n0::/", "memory/memory.limit_in_bytes", "9223372036854771712", 7, 6),
            (24_000_000, "0::/", "memory.max", "max", 22, 8),
            (500_000, "0::/", "memory.max", "max", 1, 1),
        ):
            with self.subTest(groups=groups, limit=limit, size=size), tempfile.TemporaryDirectory() as folder:
                files = {"proc/meminfo": f"MemTotal:  {machine} kB\nMemFree: 1 kB\nMemAvailable: {machine - 400_000} kB\n",
                         "proc/self/cgroup": groups + "\n", f"sys/fs/cgroup/{limit}": size + "\n"}
                for name, text in files.items():
                    file = pathlib.Path(folder, name)
                    file.parent.mkdir(parents=True, exist_ok=True)
                    file.write_text(text)
                self.assertEqual(scans_at_once(memory_of(pathlib.Path(folder))), scans)
                self.assertEqual(compilers_at_once(pathlib.Path(folder), cores=8), compilers)

    def test_first_mail_goes_as_printed(self):
        told = self.told
        send, read = textwrap.dedent(told[told.index("    printf"):told.index("This is shown")]).split("\ncurl")
        subprocess.run(["bash", "-c", send], check=True, capture_output=True, timeout=LIMIT)

        def arrived():
            return subprocess.run(["bash", "-c", "curl" + read], capture_output=True, text=True, timeout=LIMIT).stdout

        self.assertIn("It works.", wait_until(arrived, "the first mail"))

    def test_the_first_address_is_webmail(self):
        address = re.search(r"\w+://\S+", self.told)[0]
        self.assertEqual(subprocess.run(["curl", "-sS", address], capture_output=True, timeout=LIMIT).stdout, b"The pages")

    def test_the_administrator_gets_in_as_printed(self):
        address, = re.findall(r"Remote Admin is at (\S+)", self.told)
        password, = re.findall(r"with the password (\w+)", self.told)
        login = ["curl", "-sS", f"{address}api/login", "-d", f"username=admin&password={password}"]
        self.assertIn(b'"id"', subprocess.run(login, check=True, capture_output=True, timeout=LIMIT).stdout)

    def test_whoever_signs_up_writes_in_webmail_under_his_own_name(self):
        server = self.server
        server.stop()
        lines = re.search(r"## Visitors who sign up\n.*?```ini\n(.*?)```", (DOCS / "users.md").read_text(), re.DOTALL)[1]
        with (server.config / "webmail.ini").open("a") as settings:  # but nobody here can read a picture
            settings.write(lines + "useantibotgraphiconsignup=0\n")
        server.start()
        form = {"username": "pupil", "domain": "example.org", "password": "mine", "confirmPassword": "mine",
                "passwordResetQuestion": "Pet?", "passwordResetAnswer": "Rex", "firstName": "The", "surname": "Headmaster"}
        self.assertIsNone(Browser(server).error("register", **form))
        self.assertIsNone(Browser(server).error("register", **form | {"username": "spammer"}))
        with smtplib.SMTP("127.0.0.1", server.ports["smtp"], timeout=LIMIT) as smtp:
            smtp.ehlo()
            with self.assertRaises(smtplib.SMTPAuthenticationError):
                smtp.login("pupil@example.org", "mine")
        pupil = Browser(server, Browser(server).post("login", username="pupil@example.org", password="mine")["id"])
        self.assertEqual(pupil.get("folder", folder="Inbox")["maxAccountSizeKB"], 100 * 1024)
        answers = [pupil.error("composesend", **{"from": "user@example.org", "to": "user@example.org", "subject": "Mine"}) for _ in range(51)]
        self.assertEqual(answers, [None] * 50 + ["errorSendFailed"])
        wait_until(lambda: server.subjects("user")["Mine"] == 50, "the pupil's mail")
        texts = [file.read_text() for file in (server.config / "accounts/example.org/user/Inbox").glob("*_*_*.txt")]
        self.assertTrue(all("From: <pupil@example.org>" in text for text in texts))
        spammer = Browser(server, Browser(server).post("login", username="spammer@example.org", password="mine")["id"])
        mails = [{"to": ";".join(f"{n}@example.net" for n in range(count))} for count in (201, 200, 1)]
        self.assertEqual([spammer.error("composesend", **mail) for mail in mails], ["errorSendFailed", None, "errorSendFailed"])
        pupil.post("accountoptions", useRedirection="true", redirectTo="user@example.org")
        self.assertFalse(pupil.get("accountoptions")["useRedirection"], "strangers write under any name")

    def test_it_is_guarded(self):
        ports = self.server.ports
        password, admin_password = re.findall(r"[Pp]assword +(\w{16})", self.told)
        self.assertNotIn(password, self.written)
        self.assertNotIn(admin_password, self.written)

        trusting = ssl.create_default_context(cafile=self.server.config / "certs/server.crt")
        with smtplib.SMTP("127.0.0.1", ports["smtp"], timeout=LIMIT) as stranger:
            stranger.starttls(context=trusting)
            stranger.sendmail("x@example.net", "postmaster@example.org", "Subject: Abuse\r\n\r\nText\r\n")
        wait_until(lambda: self.server.subjects("user")["Abuse"], "the mail for the postmaster")

        with contextlib.ExitStack() as held:
            def connect():
                client = held.enter_context(socket.create_connection(("127.0.0.1", ports["pop3"]), LIMIT, ("127.0.0.2", 0)))
                self.assertEqual(client.recv(1000)[:3], b"+OK")
                return client

            strangers = [connect() for _ in range(60)]

            def find_refused():  # once they could have logged in, the next one ends what is too much
                connect()
                return select.select(strangers, [], [], 1)[0]
            self.assertIn(b"-ERR Connection closing", wait_until(find_refused, "the limit")[0].recv(1000))

        def is_let_in(guess):
            with contextlib.suppress(imaplib.IMAP4.error, OSError), imaplib.IMAP4("127.0.0.1", ports["imap4"]) as client:
                client.starttls(trusting)
                return client.login("user@example.org", guess)

        self.assertTrue(is_let_in(password))
        with concurrent.futures.ThreadPoolExecutor(6) as guesser:
            self.assertFalse(any(list(guesser.map(is_let_in, "abcdef"))))
        self.assertFalse(is_let_in(password))


if __name__ == "__main__":
    run_tests()
