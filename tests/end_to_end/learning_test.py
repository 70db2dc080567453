"""The Bayesian filter learns from where users keep their mail, and the score of the next mail follows."""
import imaplib
import os
import re
import signal
import smtplib
import unittest

from mail_server import LIMIT, run_tests, wait_until
from remote_admin_test import Administrator, Server

SPAM, GOOD = "cheap watches casino lottery winner", "meeting agenda for the garden project"
EACH = 400


class Learning(unittest.TestCase):
    def setUp(self):
        self.server = self.enterContext(Server({"ann": "secret", "bob": "secret"}))
        self.admin = Administrator(self.server)
        self.admin.post("spam", useSpam="true", useBayes="true", useBayesLearnByUsers="true",
                        bayesLearnFromUsers="ann@example.org", bayesLearnByMailsOnlyOfAgeDays=0)
        self.admin.post("reinitialise")
        for folder, text in ("Junk E-mail", SPAM), ("INBOX", GOOD):
            with self.log_in() as client:
                for number in range(EACH):
                    client.append(f'"{folder}"', None, None, f"Subject: {text}\r\n\r\n{text} w{number}\r\n".encode())

    def log_in(self):
        client = imaplib.IMAP4("127.0.0.1", self.server.ports["imap4"], timeout=LIMIT)
        client.login("ann@example.org", "secret")
        return client

    def learn(self):
        self.admin.post("bayesautolearn/start")
        self.assertNotIn("failures", self.admin.finished("bayes"))
        return self.learned()

    def learned(self):
        return tuple(map(int, re.search(r"(\d+) SPAM and (\d+) non-SPAM", self.admin.get("bayesstatus")["status"]).groups()))

    def score(self, text):
        """Of the next mail that says this."""
        before = self.server.log("smtp").count("Bayesian Scoring")
        with smtplib.SMTP("127.0.0.1", self.server.ports["smtp"], timeout=LIMIT) as client:
            client.sendmail("x@example.net", "bob@example.org", f"Subject: {text}\r\n\r\n{text}\r\n")
        scores = wait_until(lambda: re.findall(r"Bayesian Scoring.*Score=([\d.]+)", self.server.log("smtp"))[before:], "a score")
        return float(scores[0])

    def reset(self):
        self.admin.post("bayesreset")
        wait_until(lambda: self.admin.get("bayesstatus")["status"].startswith("0 SPAM and 0 non-SPAM"), "the reset")

    def kill(self):
        before = self.server.log("server").count("Action=[Init]")
        os.kill(self.server.main_pid(), signal.SIGKILL)
        wait_until(lambda: self.server.log("server").count("Action=[Init]") > before, "the new start")
        self.admin = Administrator(self.server)

    def move(self, old, new):
        with self.log_in() as client:
            client.create(f'"{new}"')
            client.select(f'"{old}"')
            client.copy("1:*", f'"{new}"')
            client.store("1:*", "+FLAGS", "\\Deleted")
            client.expunge()

    def test_a_corpus_is_learned_anew_after_a_reset_and_a_kill_and_the_other_way(self):
        self.assertEqual(self.learn(), (EACH, EACH))
        self.assertGreater(self.score(SPAM), 60)
        self.assertLess(self.score(GOOD), 40)

        self.reset()
        self.admin.post("bayesautolearn/start")
        wait_until(lambda: " of " in self.admin.get("bayesstatus")["status"], "the middle of learning")
        self.kill()
        self.assertEqual(self.learn(), (EACH, EACH))
        self.assertGreater(self.score(SPAM), 60)

        self.move("Junk E-mail", "Other")
        self.move("INBOX", "Junk E-mail")
        self.move("Other", "INBOX")
        self.kill()
        self.assertEqual(self.learn(), (EACH, EACH))
        self.assertLess(self.score(SPAM), 40)
        self.assertGreater(self.score(GOOD), 60)


if __name__ == "__main__":
    run_tests()
