"""Anybody can write any name on a mail. Nobody who did not write hears from the server for that."""
import concurrent.futures
import contextlib
import imaplib
import poplib
import smtplib
import threading
import time
import unittest

from mail_server import LIMIT, MailServer, OtherServer, run_tests, settings_files, wait_until
from web_mail import Browser, WebMailServer

ANN, VICTIM, OTHER = "ann@example.org", "victim@example.net", "other@example.net"


class Strangers(unittest.TestCase):
    def setUp(self):
        self.outside = OtherServer({"victim": "secret", "other": "secret", "box": "secret"},
                                   {"mailserver": {"usemailloopprotection": False}})
        self.server = MailServer({"ann": "secret", "bob": "secret"},
                                 {"outmail": {"route": self.outside.route()}, "pop3retr": {"enabled": True}})
        self.accounts = self.server.config / "accounts"
        for server in self.outside, self.server:
            self.addCleanup(server.__exit__)

    def start(self):
        self.outside.start()
        self.server.start()

    def send(self, to, texts, sender=VICTIM, server=None):
        with smtplib.SMTP("127.0.0.1", (server or self.server).ports["smtp"], timeout=LIMIT) as client:
            for text in texts:
                client.sendmail(sender, [to], text)

    def count(self, server, user):
        return server.subjects(user).total()

    def wait_for_mails(self, user, count):
        wait_until(lambda: self.count(self.server, user) >= count, f"{count} mails for {user}")
        for waiting in "accepted/*.mail", "outmail/*.ini":  # a file that is used again begins with "-"
            wait_until(lambda: all(file.read_bytes()[:1] == b"-" for file in self.server.config.glob(waiting)), waiting)
        self.assertEqual(self.count(self.server, user), count)

    def test_one_automatic_answer_to_the_envelope_sender_and_none_to_machines(self):
        settings_files.write(self.accounts / "example.org/ann/delivery.ini", {
            "autoresponses": {"enabled": True, "subject": "Away: !S!", "body": "Until Monday"}})
        self.start()
        self.send(ANN, [f"From: {OTHER}\r\nReply-To: {OTHER}\r\nSubject: {n}\r\n\r\nHello\r\n" for n in range(50)])
        self.send(ANN, ["Auto-Submitted: auto-replied\r\nSubject: Away\r\n\r\nHello\r\n"], OTHER)
        self.wait_for_mails("ann", 51)
        wait_until(lambda: self.count(self.outside, "victim"), "the answer")
        self.assertEqual([self.count(self.outside, user) for user in ("victim", "other")], [1, 0])

    def test_lists_that_have_each_other_as_members_bring_everybody_one_copy(self):
        lists = [f"list{number}" for number in range(5)]
        settings_files.write(self.accounts / "mailinglists.ini", {"-": [
            {"domain": "example.org", "enabled": True, "user": name, "file": f"config\\accounts\\{name}.ini",
             "triggertext": "", "usesmtpsender": True} for name in lists]})
        for name in lists:
            settings_files.write(self.accounts / f"{name}.ini", {"addresses": {"-": OTHER}, "domains": {"-": "example.org"}})
        self.start()
        self.send("list0@example.org", ["Subject: To all\r\n\r\nHello\r\n"])
        wait_until(lambda: self.count(self.outside, "other"), "the copy outside")
        for user in "ann", "bob":
            self.wait_for_mails(user, 1)
        self.assertEqual([self.count(self.outside, user) for user in ("victim", "other")], [0, 1])

    def test_a_backlog_elsewhere_arrives_whole_and_its_senders_hear_nothing(self):
        settings_files.write(self.accounts / "groups.ini", {"-": {
            "group": "<Default>", "enabled": True, "usemaxmailsizekb": True, "maxmailsizekb": 100}})
        settings_files.write(self.accounts / "example.org/ann/pop3retr.ini", {"-": {
            "host": "127.0.0.1", "port": self.outside.ports["pop3"], "user": "box", "password": "secret"}})
        self.start()
        head = f"From: {VICTIM}\r\nSubject: "
        self.send("box@example.net", [f"{head}Report {number}\r\n\r\nAll is well\r\n" for number in range(200)] +
                  [f"{head}Large\r\n\r\n" + 3000 * ("x" * 70 + "\r\n")], server=self.outside)
        wait_until(lambda: self.count(self.outside, "box") == 201, "the backlog")
        client = poplib.POP3("127.0.0.1", self.server.ports["pop3"], timeout=LIMIT)
        client.user("ann")
        client.pass_("secret")  # this fetches it
        client.quit()
        self.wait_for_mails("ann", 201)
        self.assertNotIn("Large", self.server.subjects("ann"))
        self.assertEqual([self.count(self.outside, user) for user in ("victim", "box")], [0, 1])  # the large one stays there


class Colleagues(unittest.TestCase):
    def test_an_office_behind_one_address_comes_to_work(self):
        people = {f"person{n}": f"secret{n}" for n in range(20)}
        with MailServer(people, {"imap4": {"useantihammering": True}}) as server:
            def log_in(name, password):
                client = imaplib.IMAP4("127.0.0.1", server.ports["imap4"], LIMIT)
                with contextlib.suppress(imaplib.IMAP4.error):
                    client.login(f"{name}@example.org", password)
                in_now = client.state == "AUTH"
                client.shutdown()
                return in_now

            def come(name):
                """The first has forgotten his password, five mistype, all others know theirs. Whether it lets them in now."""
                number = int(name[6:])
                wrong = 5 if number == 0 else number < 6
                at_once = [threading.Thread(target=log_in, args=(name, f"typo{n} {time.monotonic()}")) for n in range(wrong)]
                for tried in at_once:
                    tried.start()
                for tried in at_once:
                    tried.join()
                return log_in(name, people[name])

            # Nobody was ever there, and five mistype at the same moment.
            with concurrent.futures.ThreadPoolExecutor(20) as pool:
                self.assertEqual(list(pool.map(come, list(people)[1:6])), [True] * 5)
                self.assertEqual(list(pool.map(lambda name: log_in(name, people[name]), people)), [True] * 20)
                # From then on each counts for himself: also one who has forgotten his password.
                self.assertEqual(list(pool.map(come, people)), [False] + [True] * 19)
                list(pool.map(lambda stranger: log_in(f"nobody{stranger}", "guess"), range(20)))
                self.assertEqual(list(pool.map(lambda name: log_in(name, people[name]), people)), [False] + [True] * 19)
            lines = server.log("imap4").splitlines()
            self.assertLess(max(map(len, lines)), 321)

    def test_one_who_does_everything_wrong_stands_in_nobodys_way(self):
        guarded = {"useantihammering": True}
        with WebMailServer({"ann": "new", "bob": "secret"}, {name: guarded for name in ("smtp", "pop3", "imap4", "webmail")}) as server:
            def refused(work):
                """He waits five seconds each time."""
                with contextlib.suppress(imaplib.IMAP4.error, poplib.error_proto, smtplib.SMTPException, OSError):
                    work()

            def log_in(client, *work):
                try:
                    for call, *arguments in work:
                        call(*arguments)
                    return client
                except BaseException:
                    client.sock.close()
                    raise

            def imap(name, password):
                client = imaplib.IMAP4("127.0.0.1", server.ports["imap4"], LIMIT)
                return log_in(client, (client.login, f"{name}@example.org", password))

            def pop3():
                client = poplib.POP3("127.0.0.1", server.ports["pop3"], LIMIT)
                log_in(client, (client.user, "ann@example.org"), (client.pass_, "old"))

            def smtp(name, password):
                client = smtplib.SMTP("127.0.0.1", server.ports["smtp"], timeout=LIMIT)
                return log_in(client, (client.login, f"{name}@example.org", password))

            def other_site(n):
                stranger = Browser(server, options=["-H", "Origin: http://shop.example"])
                stranger.error("login", username="ann@example.org", password=f"guess{n}")
                stranger.error("register", username="x")
                stranger.error("resetpassword", emailAddress=f"nobody{n}@example.org")

            def forged():
                with smtplib.SMTP("127.0.0.1", server.ports["smtp"], timeout=LIMIT) as client:
                    client.sendmail("chief@example.org", "nobody@example.org", "Subject: Pay\r\n\r\nNow\r\n")

            # Her programs have the old password, and try for as long as they run.
            deeds = [lambda: imap("ann", "old"), pop3, lambda: smtp("ann", "old"), forged] * 5
            deeds += [lambda n=n: other_site(n) for n in range(6)]
            with concurrent.futures.ThreadPoolExecutor(len(deeds)) as pool:
                list(pool.map(refused, deeds))

            bob, sender = imap("bob", "secret"), smtp("bob", "secret")
            page = server.log_in("bob")
            sender.sendmail("bob@example.org", "bob@example.org", "Subject: One\r\n\r\nHello\r\n")
            page.wait_for("One")

            # Somebody there guesses at ann, who cannot log in there for a while. All others can, and mail arrives.
            with concurrent.futures.ThreadPoolExecutor(5) as pool:
                list(pool.map(lambda n: refused(lambda: imap("ann", f"guess{n}")), range(5)))
            with self.assertRaises((imaplib.IMAP4.error, OSError)):
                imap("ann", "new")
            imap("bob", "secret").logout()
            sender.sendmail("bob@example.org", "bob@example.org", "Subject: Two\r\n\r\nHello\r\n")
            with smtplib.SMTP("127.0.0.1", server.ports["smtp"], timeout=LIMIT) as outside:
                outside.sendmail("zoe@example.net", "bob@example.org", "Subject: Three\r\n\r\nHello\r\n")
            for subject in "Two", "Three":
                page.wait_for(subject)
            self.assertEqual(bob.select()[1], [b"3"])
            bob.logout()
            sender.quit()


if __name__ == "__main__":
    run_tests()
