"""Rules about some of a mail's recipients, on the running server."""
import smtplib
import unittest

import mail_server

RECIPIENT = 3  # a type of condition
DELETE, EDIT_HEADER = 0, 10  # of actions
USERS = "ann", "bob", "tim"


def rule(name, condition, *actions):
    return {"enabled": True, "name": name, "conditions": {"-": condition}, "actions": {"-": list(actions)}}


def recipient_is(name, **more):
    return {"conditiontype": RECIPIENT, "stringtype": 2, "stringstring": name} | more


class Rules(unittest.TestCase):
    def start(self, *rules):
        server = mail_server.MailServer(dict.fromkeys(USERS, "secret"), {
            "contentfiltering": {"enabled": True, "rules": {"-": list(rules)}},
            "mailserver": {"usebindips": True, "bindips": "127.0.0.1", "usemailloopprotection": False}})
        return self.enterContext(server)

    @staticmethod
    def send(server, subject, *users):
        with smtplib.SMTP("127.0.0.1", server.ports["smtp"]) as client:
            client.sendmail("ann@example.org", [f"{user}@example.org" for user in users],
                            f"From: ann@example.org\r\nSubject: {subject}\r\n\r\nHello.\r\n")

    def test_who_else_is_on_the_envelope_changes_nothing(self):
        server = self.start(rule("Gone", recipient_is("tim"), {"type": DELETE}),
                            rule("Marked", recipient_is("bob", **{"not": True}), {"type": EDIT_HEADER, "text1": "Subject", "text2": "marked ####SUBJECT####"}))
        self.send(server, "together", *USERS)
        for user in USERS:
            self.send(server, "alone", user)
        def all_are_there():
            return all(server.subjects(user).total() == 2 for user in ("ann", "bob"))
        mail_server.wait_until(all_are_there, "delivery")
        self.assertEqual(server.subjects("ann"), {"marked together": 1, "marked alone": 1})
        self.assertEqual(server.subjects("bob"), {"together": 1, "alone": 1})
        self.assertEqual(server.subjects("tim"), {})
        self.assertEqual(server.stop(), 0)


if __name__ == "__main__":
    mail_server.run_tests()
