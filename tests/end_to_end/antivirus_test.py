"""Mail on its way through a virus scanner, from SMTP to the mailbox."""
import email.message
import imaplib
import pathlib
import smtplib
import sys
import unittest

import mail_server

sys.path.append(str(pathlib.Path(__file__).parents[1] / "message"))
from odd_messages import ODD

ACTIONS = {"strip all infected parts": 201}


def settings():
    scanner = {
        "enabled": True, "name": "Script", "application": "/bin/sh", "arguments": 'scanner.sh "%s"', "returnvalue": "1",
        "actions": {"-": {"type": ACTIONS["strip all infected parts"], "bool": True}},
    }
    return {"antivirusfiltering": {"enabled": True, "antivirusscanners": {"-": scanner}}}


class Antivirus(unittest.TestCase):
    def setUp(self):
        self.server = mail_server.MailServer(settings=settings())
        self.set_scanner("grep -q BAD $1 && exit 1; exit 0")
        self.enterContext(self.server)

    def set_scanner(self, commands):
        (self.server.folder / "scanner.sh").write_text(commands)

    def send(self):
        mail = email.message.EmailMessage()
        mail["From"] = mail["To"] = "ann@example.org"
        mail["Subject"] = "Two files"
        mail.set_content("See below.\n")
        mail.add_attachment(b"BAD", "application", "octet-stream", filename="bad.exe")
        mail.add_attachment(b"good", "application", "octet-stream", filename="good.exe")
        with smtplib.SMTP("127.0.0.1", self.server.ports["smtp"]) as client:
            client.send_message(mail)

    def received(self):
        with imaplib.IMAP4("127.0.0.1", self.server.ports["imap4"]) as client:
            client.login("ann@example.org", "secret")

            def find():
                if client.select("Inbox", readonly=True)[1] == [b"0"]:
                    return []
                kind, data = client.fetch("1:*", "(BODY.PEEK[])")
                return [item[1] for item in data if isinstance(item, tuple)]

            return [email.message_from_bytes(mail) for mail in mail_server.wait_until(find, "delivery")]

    def assert_stripped(self):
        (mail,) = self.received()
        names = [part.get_filename() or "" for part in mail.walk() if part.get_content_type() != "multipart/mixed"]
        self.assertIn("good.exe", names)
        self.assertNotIn("bad.exe", names)
        self.assertIn("bad.exe", mail.as_string())  # in the notice
        self.assertEqual(list((self.server.folder / "scan").iterdir()), [])

    def test_an_infected_part_never_arrives(self):
        self.send()
        self.assert_stripped()

    def test_mail_under_a_scan_outlives_a_stop(self):
        self.set_scanner("echo > started; sleep 1000")
        self.send()
        mail_server.wait_until((self.server.folder / "started").exists, "scan")
        self.assertEqual(self.server.stop(), 0)
        self.set_scanner("grep -q BAD $1 && exit 1; exit 0")
        self.server.start()
        self.assert_stripped()

    def test_a_virus_in_an_odd_message_reaches_the_scanner(self):
        """Decoded, or in the whole message, which scanners take apart themselves."""
        self.set_scanner('case "$1" in *.mailscan) exit 1;; esac; grep -q "is a virus" "$1" && exit 1; exit 0')
        with smtplib.SMTP("127.0.0.1", self.server.ports["smtp"]) as client:
            for content in ODD.values():
                client.sendmail("ann@example.org", "ann@example.org", content)

        def judged():
            log = self.server.log("antivirusfiltering")
            return log.count("Virus Found, Performing Actions") + log.count("No Virus Found") >= len(ODD) and log

        self.assertNotIn("No Virus Found", mail_server.wait_until(judged, "scan"))


if __name__ == "__main__":
    mail_server.run_tests()
