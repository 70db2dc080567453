"""Whatever ends the server, no mail is lost that it took."""
import collections
import os
import re
import signal
import smtplib
import threading
import time
import unittest

from mail_server import MailServer, run_tests, wait_until

SENDERS = 8


class StopUnderLoad(unittest.TestCase):
    def setUp(self):
        self.server = MailServer()
        self.addCleanup(self.server.__exit__)
        self.server.start()
        self.accepted = []

    def send_until_refused(self, sender):
        try:
            with smtplib.SMTP("127.0.0.1", self.server.ports["smtp"], timeout=60) as client:
                for number in range(10000):
                    subject = f"{sender}-{number}"
                    client.sendmail("bob@example.com", ["ann@example.org"], f"Subject: {subject}\r\n\r\nHello\r\n")
                    self.accepted.append(subject)
        except (OSError, smtplib.SMTPException):
            pass  # the end has come

    def end_under_load(self, end):
        senders = [threading.Thread(target=self.send_until_refused, args=(n,)) for n in range(SENDERS)]
        for sender in senders:
            sender.start()
        wait_until(lambda: len(self.accepted) > 100, "a hundred mails")
        end()
        for sender in senders:
            sender.join()

    def mails(self):
        """How often each subject is in the mailbox."""
        inbox = self.server.config / "accounts/example.org/ann/Inbox"
        texts = (file.read_text() for file in inbox.glob("*_*_*.txt"))
        return collections.Counter(re.search(r"^Subject: (.*)$", text, re.MULTILINE)[1] for text in texts)

    def wait_for_accepted_mails(self):
        wait_until(lambda: self.mails().keys() >= set(self.accepted), "the arrival of all accepted mails")

    def test_asked_to_stop_it_ends_soon_and_brings_the_rest_later(self):
        def stop():
            begin = time.monotonic()
            self.assertEqual(self.server.stop(), 0)
            self.assertLess(time.monotonic() - begin, 30)

        self.end_under_load(stop)
        self.assertIn("Success: Action=[De-initialised]", self.server.log("server"))
        self.server.start()
        self.wait_for_accepted_mails()
        self.assertEqual([subject for subject, count in self.mails().items() if count != 1], [])

    def test_killed_it_comes_again_and_brings_the_rest(self):
        self.end_under_load(lambda: os.kill(self.server.main_pid(), signal.SIGKILL))
        self.wait_for_accepted_mails()  # one that was on its way may come twice


if __name__ == "__main__":
    run_tests()
