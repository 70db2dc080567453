"""Mail that comes in over SMTP and is collected over POP3, with clients that other people wrote."""
import contextlib
import hashlib
import os
import poplib
import signal
import smtplib
import ssl
import subprocess
import threading
import unittest
import uuid

from mail_server import LIMIT, MailServer, free_ports, run_tests, wait_until

TRUSTING = ssl._create_unverified_context()  # the certificate is the server's own
BODY = "Subject: =?utf-8?B?w4Q=?=\r\n\r\nGrüße\r\n.\r\n..two\r\n\r\nend\r\n".encode()


class CollectingMail(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.tls_port = free_ports(1)[0]
        cls.server = MailServer({"ann": "secret", "bob": "pass word"},
                                {"pop3": {"usesslexplicit": True, "usesslimplicit": True, "sslports": cls.tls_port,
                                          "sslcertificate": "own"}})
        cls.addClassCleanup(cls.server.__exit__)
        cls.server.make_certificate()
        cls.server.start()

    def connect(self, user=None, password="secret"):
        client = poplib.POP3("127.0.0.1", self.server.ports["pop3"], timeout=LIMIT)
        self.addCleanup(client.close)
        if user:
            client.user(user)
            client.pass_(password)
        return client

    def send(self, recipient, body=BODY, count=1):
        """Answers once the mails are in the inbox."""
        before = self.count(recipient)
        with smtplib.SMTP("127.0.0.1", self.server.ports["smtp"], timeout=LIMIT) as client:
            for _ in range(count):
                client.sendmail("somebody@example.net", [f"{recipient}@example.org"], body)
        wait_until(lambda: self.count(recipient) == before + count, "delivery")

    def count(self, user):
        client = self.connect(user, {"ann": "secret", "bob": "pass word"}[user])
        count = client.stat()[0]
        client.quit()
        return count

    def curl(self, path, *options, login="ann:secret"):
        run = subprocess.run(["curl", "-sS", "-k", "-m", str(LIMIT), "-u", login, *options,
                              f"pop3://127.0.0.1:{self.server.ports['pop3']}/{path}"], capture_output=True)
        self.assertEqual(run.returncode, 0, run.stderr)
        return run.stdout

    def test_a_mail_travels_from_smtplib_to_poplib(self):
        self.send("bob", count=3)
        client = self.connect("bob", "pass word")
        answer, lines, size = client.retr(1)
        self.assertEqual(b"\r\n".join(lines[lines.index(BODY.split(b"\r\n")[0]):]) + b"\r\n", BODY)
        self.assertTrue(lines[0].startswith(b"Received: from "))
        self.assertEqual(answer, b"+OK %d octets" % size)
        self.assertEqual(client.top(1, 2)[1], lines[:lines.index(b"") + 3])

        names = [line.split()[1] for line in client.uidl()[1]]
        self.assertEqual(len(set(names)), 3)
        client.dele(1)
        client.dele(3)
        client.rset()
        client.dele(2)
        client.quit()
        client = self.connect("bob", "pass word")
        self.assertEqual([line.split()[1] for line in client.uidl()[1]], [names[0], names[2]])
        client.dele(1)
        client.close()  # without a QUIT nothing is deleted
        self.assertEqual(self.count("bob"), 2)

    def test_poplib_logs_in_by_challenge_and_under_tls(self):
        client = self.connect()
        self.assertIn(b"Welcome ann@example.org,", client.apop("ann@example.org", "secret"))
        client = self.connect()
        self.assertIn("STLS", client.capa())
        client.stls(TRUSTING)
        secure = poplib.POP3_SSL("127.0.0.1", self.tls_port, timeout=LIMIT, context=TRUSTING)
        self.addCleanup(secure.close)
        for client in client, secure:
            self.assertNotIn("STLS", client.capa())
            client.user("ann")
            self.assertIn(b"Welcome ann,", client.pass_("secret"))

    def test_curl_collects_mail(self):
        self.send("ann")
        for options in [], ["--ssl-reqd"], *(["--login-options", f"AUTH={how}"] for how in ("PLAIN", "CRAM-MD5", "+APOP")):
            with self.subTest(options):
                self.assertTrue(self.curl("1", *options).endswith(b"\r\n" + BODY))
        self.assertIn(b"1 ", self.curl(""))
        self.assertTrue(self.curl("", "-X", "TOP 1 0").endswith(b"\r\n\r\n"))
        self.curl("1", "-X", "DELE", "-I")
        self.assertEqual(self.count("ann"), 0)

    def test_fifty_megabytes_arrive_whole(self):
        text = os.urandom(25_000_000).hex()
        lines = [text[at:at + 76] + "\r\n" for at in range(0, len(text), 76)]
        body = ("Subject: large\r\n\r\n" + "".join(lines)).encode()
        self.send("ann", body)
        self.assertEqual(hashlib.sha256(self.curl(str(self.count("ann")))[-len(body):]).digest(),
                         hashlib.sha256(body).digest())


class KilledServer(unittest.TestCase):
    def test_what_was_accepted_is_collected_after_the_server_was_killed(self):
        with MailServer({"ann": "secret"}) as server:
            accepted = []

            def send_until_it_dies():
                with contextlib.suppress(smtplib.SMTPException, OSError):
                    client = smtplib.SMTP("127.0.0.1", server.ports["smtp"], timeout=LIMIT)
                    while True:
                        name = str(uuid.uuid4())
                        client.sendmail("somebody@example.net", ["ann@example.org"], f"Subject: {name}\r\n\r\n")
                        accepted.append(name)

            for _ in range(3):
                before, pid = len(accepted), server.main_pid()
                senders = [threading.Thread(target=send_until_it_dies) for _ in range(4)]
                for sender in senders:
                    sender.start()
                wait_until(lambda: len(accepted) > before + 100, "mail")
                os.kill(pid, signal.SIGKILL)
                for sender in senders:
                    sender.join()
                wait_until(lambda: server.main_pid() not in (None, pid), "a new process")
                wait_until(lambda: self.collect(server) is not None, "its answer")
            wait_until(lambda: set(accepted) <= self.collect(server), "all mail")

    def collect(self, server):
        """The subjects in the inbox; None when nobody answers."""
        try:
            client = poplib.POP3("127.0.0.1", server.ports["pop3"], timeout=LIMIT)
            client.user("ann")
            client.pass_("secret")
            count = client.stat()[0]
            lines = [line.decode() for number in range(1, count + 1) for line in client.top(number, 0)[1]]
            client.quit()
            return {line[9:] for line in lines if line.startswith("Subject: ")}
        except (OSError, EOFError, poplib.error_proto):
            return None


if __name__ == "__main__":
    run_tests()
