"""The checks that guard the door, with name servers of the test: one that the settings name, and one that the machine
has in its /etc/resolv.conf. For the latter the test starts itself anew, with a network and a file system of its own."""
import concurrent.futures
import fcntl
import os
import smtplib
import socket
import struct
import subprocess
import sys
import tempfile
import unittest

import dkim

from mail_server import LIMIT, MailServer, run_tests, wait_until
from name_server import NameServer

OWN_WORLD = ["unshare", "--map-root-user", "--mount", "--net"]
INSIDE = "OVX_TEST_HAS_OWN_WORLD"
MAIL = b"From: eve@good.test\r\nSubject: Hello\r\n\r\nHow are you?\r\n"


def start_anew_in_own_world():
    """Does not return unless that is not permitted here."""
    if subprocess.run([*OWN_WORLD, "true"], capture_output=True).returncode == 0:
        os.execvpe(OWN_WORLD[0], [*OWN_WORLD, sys.executable, *sys.argv], os.environ | {INSIDE: "1"})


def furnish_own_world():
    with socket.socket() as any_socket:  # the loopback device is to be up and running
        fcntl.ioctl(any_socket, 0x8914, struct.pack("16sh14x", b"lo", 0x41))
    with tempfile.NamedTemporaryFile("w") as file:
        file.write("nameserver 127.0.0.1\n")
        file.flush()
        subprocess.run(["mount", "--bind", file.name, "/etc/resolv.conf"], check=True)


def send_all(server, mails, client="127.0.0.2"):
    """Over one connection. The last reply to each, which is that to the recipient when he is refused."""
    replies = []
    with smtplib.SMTP("127.0.0.1", server.ports["smtp"], "client.test", LIMIT, (client, 0)) as session:
        session.ehlo_or_helo_if_needed()
        for sender, mail in mails:
            session.mail(sender)
            code, text = session.rcpt("ann@example.org")
            if code == 250:
                code, text = session.data(mail)
            replies.append(f"{code} {text.decode()}")
    return replies


def send(server, sender, mail=MAIL, client="127.0.0.2"):
    return send_all(server, [(sender, mail)], client)[0]


@unittest.skipUnless(INSIDE in os.environ, "needs a network of its own, which is not permitted here")
class NameServers(unittest.TestCase):
    ACCEPTED = "250 Email accepted and queued for delivery."

    @classmethod
    def setUpClass(cls):
        cls.key = subprocess.run(["openssl", "genrsa", "-traditional", "2048"], check=True, capture_output=True).stdout
        public = subprocess.run(["openssl", "rsa", "-pubout"], input=cls.key, check=True, capture_output=True).stdout
        cls.texts = {
            "good.test": "v=spf1 a:out.good.test -all",
            "bad.test": "v=spf1 a:out.good.test -all exp=why.bad.test",
            "why.bad.test": "%{i} is not ours",
            "s._domainkey.good.test": "v=DKIM1; p=" + "".join(public.decode().splitlines()[1:-1]),
        }

    def sign(self, mail):
        return dkim.sign(mail, b"s", b"good.test", self.key) + mail

    def test_each_sender_gets_what_he_would_get_alone(self):
        honest = self.sign(MAIL)
        cases = [
            ("eve@forged.test", MAIL, "550 Recipient refused. SPF failed"),
            ("known@good.test", honest, self.ACCEPTED),
            ("friend@forged.test", MAIL, self.ACCEPTED),
            ("mallory@forged.test", honest, "550 Recipient refused. SPF failed"),
            ("new@good.test", honest, "451 Recipient refused. Temporary email refusal"),
            ("known@good.test", honest + b"More\r\n", "554 Delivery failed: DKIM failed"),
            ("known@black.test", honest, "530 Recipient refused. This mail was Black Listed."),
            ("known@good.test", honest, self.ACCEPTED),
        ]
        settings = {"usespam": True, "usespf": True, "usedkim": True, "usedkimfailrefusemail": True,
                    "usespamwhitelist": True, "spamwhitelist": "s=friend@forged.test",
                    "usespamblacklist": True, "spamblacklist": "s=*@black.test",
                    "usegreylist": True, "usegreylistwhiteips": True, "greylistwhiteips": "s=known@*;s=*@forged.test"}
        with NameServer(53) as names, MailServer(settings={"smtp": settings}) as server, \
                concurrent.futures.ThreadPoolExecutor() as threads:
            names.host("out.good.test", "127.0.0.2")
            names.txt("forged.test", "v=spf1 -all")
            for name, text in self.texts.items():
                names.txt(name, text)
            orders = [[case] for case in cases] + [cases, cases[::-1], cases[3:] + cases[:3]]
            replies = [threads.submit(send_all, server, [case[:2] for case in order]) for order in orders]
            for order, got in zip(orders, replies):
                self.assertEqual([reply[:len(case[2])] for case, reply in zip(order, got.result())],
                                 [expected for _, _, expected in order])

    def check(self, texts_from, settings):
        """The addresses always come from the name server of the machine."""
        list_entry = {"name": "list", "dnslookupstr": "####REVERSEFROMIP####.list.test", "useip4": True, "useip6": False}
        settings = {"usespam": True, "usespf": True, "usedkim": True, "usedkimfailrefusemail": True,
                    "usespamrbl": True, "spamrbls": {"-": [list_entry]}} | settings
        for name, text in self.texts.items():
            texts_from.txt(name, text)
        signed = self.sign(MAIL)
        with MailServer(settings={"smtp": settings}) as server, concurrent.futures.ThreadPoolExecutor() as threads:
            cases = {  # at the same time, since each refusal of this kind takes its time
                self.ACCEPTED: ("eve@good.test", signed),
                "554 Delivery failed: DKIM failed: ": ("eve@good.test", signed + b"More\r\n"),
                "550 Recipient refused. SPF failed: Not Permitted. Your domain said: 127.0.0.3 is not ours":
                    ("eve@bad.test", MAIL, "127.0.0.3"),
                "530 Recipient refused. Your IP is listed in one of our RBL servers.":
                    ("eve@good.test", MAIL, "127.0.0.4"),
            }
            replies = {expected: threads.submit(send, server, *case) for expected, case in cases.items()}
            for expected, reply in replies.items():
                self.assertEqual(reply.result()[:len(expected)], expected)
            for result in "[SPF], Details=[Domain=good.test, Result=PASS]", "[DKIM], Details=[Result=PASS,":
                self.assertIn("Success: Action=" + result, server.log("smtp"))

    def test_those_of_the_settings_and_of_the_machine_are_asked(self):
        with NameServer(53) as of_machine, NameServer() as of_settings:
            of_machine.host("out.good.test", "127.0.0.2")
            of_machine.host("4.0.0.127.list.test", "127.0.0.2")
            self.check(of_settings, {"usedns": True, "dns": of_settings.address})
            self.check(of_machine, {})


class GreyList(unittest.TestCase):
    def test_a_sender_gets_in_on_the_second_try(self):
        with MailServer(settings={"smtp": {"usespam": True, "usegreylist": True}}) as server:
            refusal = "451 Recipient refused. Temporary email refusal, please try again shortly."
            self.assertEqual(send(server, "eve@good.test"), refusal)
            self.assertEqual(send(server, "eve@good.test"), refusal)  # too soon
            server.stop()
            self.let_time_pass(server.config / "spam/greylist.rdb")
            server.start()
            self.assertTrue(send(server, "eve@good.test").startswith("250 "))
            wait_until(lambda: list(server.config.glob("accounts/**/Inbox/*.txt")), "the mail")

    def let_time_pass(self, file):
        """Two minutes since the first and only record was made."""
        content = bytearray(file.read_bytes())
        first_seen, last_seen = struct.unpack_from("<qq", content, 1036)
        struct.pack_into("<qq", content, 1036, first_seen - 120_000, last_seen - 120_000)
        file.write_bytes(content)


if __name__ == "__main__":
    if INSIDE in os.environ:
        furnish_own_world()
    else:
        start_anew_in_own_world()
    run_tests()
