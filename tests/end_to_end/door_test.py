"""Whatever keeps a mail from somebody: it ends in his mailbox, or with a sender who was told, at the door or by a notice.
What was collected elsewhere stays there."""
import contextlib
import datetime
import smtplib
import unittest

from mail_server import LIMIT, MailServer, OtherServer, run_tests, settings_files, wait_until

ARRIVED, AT_THE_DOOR, BY_NOTICE, STILL_THERE = "arrived", "told at the door", "told by a notice", "still there"
LARGE = "x" * 70 + "\r\n"

# Whom it is for, its size in lines, and what becomes of it from a stranger, from one who has logged in, and where the
# server collects it.
TABLE = {
    "all": (1, ARRIVED, ARRIVED, ARRIVED),  # a list that has another one as its member
    "enough": (1, AT_THE_DOOR, AT_THE_DOOR, STILL_THERE),  # a list that has had its mails of the day
    "full": (1, AT_THE_DOOR, AT_THE_DOOR, STILL_THERE),
    "small": (400, AT_THE_DOOR, AT_THE_DOOR, STILL_THERE),  # a mailbox that could never hold it
    "off": (1, AT_THE_DOOR, BY_NOTICE, STILL_THERE),
    "nobody": (1, AT_THE_DOOR, BY_NOTICE, STILL_THERE),
}


class Door(unittest.TestCase):
    def setUp(self):
        held = contextlib.ExitStack()
        self.addCleanup(held.close)
        loops = {"mailserver": {"usemailloopprotection": False}}
        self.there = OtherServer({"bob": "secret"}, loops)
        domains = {"-": [{"enabled": True, "domain": "example.net", "dir": "config\\accounts\\example.net\\"},
                         {"enabled": True, "domain": "example.org", "mode": 1, "useconvertdomain": False,
                          "convertaddress": "bob@example.net"}]}  # whose mail lies in one mailbox, to be collected
        settings_files.write(self.there.config / "accounts/domains.ini", domains)
        held.enter_context(self.there)
        self.here = MailServer({name: "secret" for name in ("ann", "eve", "full", "small", "off")}, loops | {"pop3retr": {
            "enabled": True, "pollfrequencymins": 1, "retrievals": {"-": {
                "retrieval": {"host": "127.0.0.1", "port": self.there.ports["pop3"], "user": "bob", "password": "secret"},
                "useheaderaddresses": True, "domains": {"-": {"domain": "example.org"}}}}}})
        self.accounts = self.here.config / "accounts"
        settings_files.write(self.accounts / "groups.ini", {"-": [
            {"group": "<Default>"}, {"group": "tiny", "usemaxaccountsizekb": True, "maxaccountsizekb": 20}]})
        users = (self.accounts / "users.ini").read_text(encoding="utf-8-sig").replace("\r\n", "\n").split("}\n")
        for i, user in enumerate(users):
            if "user=full" in user or "user=small" in user:
                users[i] = user.replace("<Default>", "tiny")
            if "user=off" in user:
                users[i] = user.replace("enabled=1", "enabled=0")
        (self.accounts / "users.ini").write_text("}\n".join(users))
        self.make_lists({"all": "sales@example.org", "sales": "ann@example.org", "enough": "ann@example.org"})
        held.enter_context(self.here)
        self.fill("full")
        with smtplib.SMTP("127.0.0.1", self.there.ports["smtp"], timeout=LIMIT) as client:
            for to, (lines, *_) in TABLE.items():
                client.sendmail("eve@far.example", ["bob@example.net"], self.text(to, lines, "retrieval"))
            client.sendmail("eve@far.example", ["ann@example.org", "eve@example.org"],
                            "X-Original-To: off@example.org\r\nTo: ann@example.org\r\nSubject: blind copy\r\n\r\n")
        wait_until(lambda: len(self.there.subjects("bob")) == len(TABLE) + 1, "the delivery there")

    def make_lists(self, members):
        settings_files.write(self.accounts / "mailinglists.ini", {"-": [
            {"domain": "example.org", "enabled": True, "user": name, "file": f"config\\accounts\\{name}.ini", "triggertext": ""}
            for name in members]})
        for name, member in members.items():
            had = 200 if name == "enough" else 0
            settings_files.write(self.accounts / f"{name}.ini", {"addresses": {"-": member}, "todayrecord": {
                "lastmodtime": datetime.date.today().strftime("%Y%m%d"), "todaystriggercount": had,
                "todaysstrangerstriggercount": had // 2}})

    def fill(self, name):
        with smtplib.SMTP("127.0.0.1", self.here.ports["smtp"], timeout=LIMIT) as client:
            client.sendmail("eve@far.example", [f"{name}@example.org"], "Subject: First\r\n\r\n" + LARGE * 277)
        wait_until(lambda: self.here.subjects(name), "the first mail")

    def send(self, to, lines, has_logged_in):
        """Answers whether it was taken."""
        with smtplib.SMTP("127.0.0.1", self.here.ports["smtp"], timeout=LIMIT) as client:
            if has_logged_in:
                client.login("eve@example.org", "secret")
            try:
                client.sendmail("eve@example.org" if has_logged_in else "eve@far.example", [f"{to}@example.org"],
                                self.text(to, lines, "login" if has_logged_in else "stranger"))
            except (smtplib.SMTPRecipientsRefused, smtplib.SMTPDataError):
                return False
            return True

    @staticmethod
    def text(to, lines, way):
        return f"From: eve@far.example\r\nTo: {to}@example.org\r\nSubject: {to} by {way}\r\n\r\n" + LARGE * lines

    def find(self, to, way):
        """Where it is, once it is anywhere."""
        def texts(server, user):
            inbox = server.config / "accounts" / server.DOMAIN / user / "Inbox"
            return [file.read_text() for file in inbox.glob("*_*_*.txt")]
        if any(self.here.subjects(user)[f"{to} by {way}"] for user in ("ann", "full", "small", "off")):
            return ARRIVED
        if any(f"{to}@example.org - " in text and f"{to} by {way}" in text for text in texts(self.here, "eve")):
            return BY_NOTICE
        return STILL_THERE if any(f"{to} by {way}" in text for text in texts(self.there, "bob")) else None

    def test_no_mail_is_nowhere(self):
        for to, (lines, *expected, _) in TABLE.items():
            for way, answer in zip(("stranger", "login"), expected):
                with self.subTest(to=to, way=way):
                    is_taken = self.send(to, lines, way == "login")
                    self.assertEqual(wait_until(lambda: self.find(to, way), "an end") if is_taken else AT_THE_DOOR, answer)

        notices = [subject for subject in self.here.subjects("full").elements() if "account is full" in subject]
        self.assertEqual(len(notices), 1)  # he hears of it, once

        self.here.wait_for_log("pop3retr", "Retrieval complete", 2 * LIMIT)  # they begin after a minute
        wait_until(lambda: self.here.subjects("ann")["all by retrieval"], "the delivery here")
        for to, (*_, answer) in TABLE.items():
            self.assertEqual(self.find(to, "retrieval"), answer, to)
        wait_until(lambda: self.here.subjects("eve")["blind copy"], "the blind copy")
        self.assertEqual(self.here.subjects("ann")["blind copy"], 1)


if __name__ == "__main__":
    run_tests()
