"""Whatever ends the server, no mail is lost that it took."""
import os
import random
import signal
import smtplib
import threading
import time
import unittest

from mail_server import LIMIT, MailServer, OtherServer, run_tests, wait_until

ANN, BOB = "ann@example.org", "bob@example.net"
SENDERS, MAILS, KILLS = 8, 1000, 4
MOST_UNDER_WAY = SENDERS + 100 + 20  # at one moment: handed in, sorted, sent


class EndUnderLoad(unittest.TestCase):
    def setUp(self):
        self.there = self.enterContext(OtherServer({"bob": "secret"}))
        settings = {"outmail": {"route": self.there.route(), "maxqueuesize": 10 * MAILS}}
        self.here = self.enterContext(MailServer({"ann": "secret"}, settings))
        self.accepted = []
        self.is_over = False
        self.addCleanup(setattr, self, "is_over", True)
        self.senders = [threading.Thread(target=self.send, args=(n,)) for n in range(SENDERS)]
        for sender in self.senders:
            sender.start()

    def send(self, sender):
        """Comes back whenever the line breaks, with what was not accepted."""
        left = list(range(sender, MAILS, SENDERS))
        while left and not self.is_over:
            try:
                with smtplib.SMTP("127.0.0.1", self.here.ports["smtp"], timeout=LIMIT) as client:
                    client.login(ANN, "secret")
                    while left:
                        client.sendmail(ANN, [ANN, BOB], f"Subject: {left[-1]}\r\n\r\nHello\r\n")
                        self.accepted.append(str(left.pop()))
            except (OSError, smtplib.SMTPException):
                time.sleep(0.01)

    def repeats(self):
        """How many copies too many there are, once every accepted mail has reached both."""
        for server, user in (self.here, "ann"), (self.there, "bob"):
            wait_until(lambda: server.subjects(user).keys() >= set(self.accepted), f"all mails for {user}", 2 * LIMIT)
        return [sum(server.subjects(user).values()) - len(server.subjects(user))
                for server, user in ((self.here, "ann"), (self.there, "bob"))]

    def test_asked_to_stop_it_ends_soon_and_brings_the_rest_later(self):
        wait_until(lambda: len(self.accepted) > 100, "a hundred mails")
        self.is_over = True
        begin = time.monotonic()
        self.assertEqual(self.here.stop(), 0)
        self.assertLess(time.monotonic() - begin, 30)
        for sender in self.senders:
            sender.join()
        self.assertIn("Success: Action=[De-initialised]", self.here.log("server"))
        self.here.start()
        self.assertEqual(self.repeats(), [0, 0])

    def test_killed_at_any_moment_it_comes_again_and_has_lost_nothing(self):
        for moment in sorted(random.sample(range(MAILS), KILLS)):
            wait_until(lambda: len(self.accepted) >= moment and self.here.main_pid(), f"mail {moment}")
            os.kill(self.here.main_pid(), signal.SIGKILL)
        for sender in self.senders:
            sender.join()
        self.assertEqual(len(self.accepted), MAILS)
        for repeats in self.repeats():
            self.assertLessEqual(repeats, KILLS * MOST_UNDER_WAY)


if __name__ == "__main__":
    run_tests()
