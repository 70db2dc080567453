"""A start takes nothing away that worked, whatever somebody has left in the settings files."""
import contextlib
import imaplib
import poplib
import re
import smtplib
import unittest

from mail_server import LIMIT, run_tests, wait_until
from web_mail import WebMailServer

# What is spoilt in each file at one start: the key, the value, and what the log then says of it.
STARTS = [
    {"accounts/domains": ("domainadmins", ";", '"usedomainadmins" is off'),
     "accounts/users": ("enabled", "", 'counts as "1"'),
     "mailserver": ("maxaccountsizekb", "", 'counts as "204800"'),
     "smtp": ("maxconnections", "0", 'counts as "200"'),
     "pop3": ("idletimeout", "soon", 'counts as "300"'),
     "imap4": ("enabled", "", 'counts as "1"'),
     "webmail": ("maxsessions", "0", 'counts as "2000"'),
     "outmail": ("queuelifemins", "0", 'counts as "180"')},
    {"accounts/domains": ("catchalluser", "", '"usecatchcalluser" is off'),
     "accounts/users": ("dir", "", "Found at"),
     "mailserver": ("startupautoinit", "perhaps", 'counts as "1"'),
     "smtp": ("maxrcptpermail", "", 'counts as "128"'),
     "pop3": ("maxconnections", "-1", 'counts as "200"'),
     "imap4": ("idletimeout", "1", 'counts as "1800"'),
     "webmail": ("defaulttemplatedir", "nowhere", 'counts as "webmail')},
]
LOGS = {"accounts/domains": "accounts", "accounts/users": "accounts", "mailserver": "server"}


class Start(unittest.TestCase):
    def test_one_spoilt_value_in_each_file_stops_nothing(self):
        server = WebMailServer({"ann": "secret"})
        self.addCleanup(server.__exit__)
        domains = server.config / "accounts/domains.ini"
        domains.write_text(domains.read_text().replace(
            "}", " usedomainadmins=1\n domainadmins=ann\n usecatchcalluser=1\n catchalluser=ann\n}"))
        server.start()
        self.use(server, "first")  # it also makes her folder
        server.stop()
        whole = {file: file.read_text() for file in server.config.rglob("*.ini")}
        for number, spoilt in enumerate(STARTS):
            for file, text in whole.items():
                file.write_text(text)
            for name, (key, value, _) in spoilt.items():
                file = server.config / f"{name}.ini"
                text, count = re.subn(rf"(?m)^( *{key})=.*$", rf"\1={value}", file.read_text("utf-8-sig"))
                file.write_text(text if count else f"{text}{key}={value}\n")
            server.start()
            self.use(server, f"start {number}")
            for name, (key, _, told) in spoilt.items():
                log = server.log(LOGS.get(name, name))
                self.assertRegex(log, f'"{key}" cannot be used')
                self.assertIn(told, log)
            server.stop()

    def use(self, server, subject):
        with smtplib.SMTP("127.0.0.1", server.ports["smtp"], timeout=LIMIT, local_hostname="far.example") as client:
            client.sendmail("eve@far.example", ["ann@example.org"], f"Subject: {subject}\r\n\r\n")
        wait_until(lambda: server.subjects("ann")[subject], "the mail")
        with contextlib.closing(poplib.POP3("127.0.0.1", server.ports["pop3"], timeout=LIMIT)) as client:
            client.user("ann@example.org")
            client.pass_("secret")
        with imaplib.IMAP4("127.0.0.1", server.ports["imap4"], timeout=LIMIT) as client:
            client.login("ann@example.org", "secret")
        server.log_in("ann").emails()


if __name__ == "__main__":
    run_tests()
