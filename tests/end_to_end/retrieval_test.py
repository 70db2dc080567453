"""The server collects mail from a mailbox on another one."""
import imaplib
import os
import poplib
import random
import signal
import smtplib
import time
import unittest
from unittest import mock

from mail_server import LIMIT, MailServer, OtherServer, free_ports, run_tests, settings_files, wait_until

DONE = "Retrieval complete"


def files_of(server, user, folder="Inbox"):
    return sorted((server.config / "accounts" / server.DOMAIN / user / folder).glob("*_*_*.txt"))


class Retrieval(unittest.TestCase):
    def setUp(self):
        self.tls_port = free_ports(1)[0]
        tls = {"usesslexplicit": True, "usesslimplicit": True, "sslports": self.tls_port, "sslcertificate": "own"}
        general = {"usemailloopprotection": False}
        self.there = OtherServer({"bob": "secret"}, {"pop3": tls, "mailserver": general})
        self.here = MailServer({"ann": "secret"}, {"pop3retr": {"enabled": True}, "mailserver": general})
        for server in self.there, self.here:
            self.addCleanup(server.__exit__)
        self.certificate = self.there.make_certificate()
        self.there.start()

    def offer(self, texts):
        """Answers them as the other server keeps them."""
        expected = len(files_of(self.there, "bob")) + len(texts)
        with smtplib.SMTP("127.0.0.1", self.there.ports["smtp"], timeout=LIMIT) as client:
            for text in texts:
                client.sendmail("eve@far.example", ["bob@example.net"], text)
        wait_until(lambda: len(files_of(self.there, "bob")) == expected, "the delivery there")
        return [file.read_bytes() for file in files_of(self.there, "bob")]

    def name_mailbox(self, **more):
        mailbox = {"host": "localhost", "port": self.there.ports["pop3"], "user": "bob", "password": "secret"}
        settings_files.write(self.here.config / "accounts/example.org/ann/pop3retr.ini", {"-": mailbox | more})

    def log_in_by_pop3(self):
        client = poplib.POP3("127.0.0.1", self.here.ports["pop3"], timeout=LIMIT)
        client.user("ann")
        client.pass_("secret")
        client.quit()

    def log_in_by_imap4(self, new_folder=None):
        with imaplib.IMAP4("127.0.0.1", self.here.ports["imap4"], timeout=LIMIT) as client:
            client.login("ann", "secret")
            if new_folder:
                client.create(new_folder)

    def fetch(self, log_in):
        """Answers what the session has logged."""
        before = len(self.here.log("pop3retr"))
        log_in()
        wait_until(lambda: DONE in self.here.log("pop3retr")[before:], "the end of the retrieval")
        return self.here.log("pop3retr")[before:]

    def test_a_login_brings_the_mail_into_the_chosen_folder(self):
        self.here.start()
        self.log_in_by_imap4(new_folder="Far")
        self.name_mailbox(destinationfolder="Far")
        large = b"Subject: large\r\n\r\n" + (b"." + b"x" * 997 + b"\r\n") * 52000
        (text,) = self.offer([large])
        self.assertIn("downloaded 1 emails", self.fetch(self.log_in_by_pop3))
        (file,) = wait_until(lambda: files_of(self.here, "ann", "Far"), "the delivery here")
        arrived = file.read_bytes()
        self.assertTrue(arrived.endswith(text))
        self.assertRegex(arrived[:-len(text)], rb"\AReceived: from localhost .*(\r\n\t.*)*\r\n\Z")
        self.assertEqual(files_of(self.there, "bob"), [])

    def test_required_tls_works_with_a_trusted_certificate_alone(self):
        ways = {"TLS": self.there.ports["pop3"], "SSL": self.tls_port}
        for is_trusted in False, True:
            for way, port in ways.items():
                self.name_mailbox(port=port, usessl=True, requiressl=True)
                with mock.patch.dict(os.environ, {"SSL_CERT_FILE": str(self.certificate)} if is_trusted else {}):
                    self.here.start()
                self.offer([f"Subject: {way} {is_trusted}\r\n\r\nHello\r\n"])
                log = self.fetch(self.log_in_by_imap4)
                self.assertIn(f"{way} started." if is_trusted else f"failed to start {way}.", log)
                self.assertEqual("Login details" in log, is_trusted)
                if is_trusted and way == "SSL":
                    wait_until(lambda: len(files_of(self.here, "ann")) == 4, "the delivery here")
                self.here.stop()

    def test_kills_lose_and_double_nothing(self):
        count, kills = 1000, 6
        self.offer([f"Subject: {number}\r\n\r\nHello\r\n" for number in range(count)])
        self.name_mailbox()
        self.here.start()
        for _ in range(kills):
            starts = self.here.log("server").count("Action=[Init]")
            goal = min(len(files_of(self.here, "ann")) + random.randrange(1, 100), count)
            self.log_in_by_pop3()
            wait_until(lambda: len(files_of(self.here, "ann")) >= goal, "some mail")
            time.sleep(random.random() / 100)  # anywhere within a message
            os.kill(self.here.main_pid(), signal.SIGKILL)
            wait_until(lambda: self.here.log("server").count("Action=[Init]") > starts, "the new start")
        self.fetch(self.log_in_by_pop3)
        wait_until(lambda: len(self.here.subjects("ann")) == count, "all mail")
        wait_until(lambda: not any(file.read_bytes()[:1] != b"-" for file in self.here.config.glob("accepted/*.mail")),
                   "the end of all deliveries")
        self.assertEqual(self.here.subjects("ann").total(), count)
        self.assertEqual(files_of(self.there, "bob"), [])


if __name__ == "__main__":
    run_tests()
