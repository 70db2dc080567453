"""A company with three domains and three servers. While the first one is away the two others take its mail, and whatever
they have taken is in its mailbox in the end, or with somebody who can read why not."""
import contextlib
import random
import smtplib
import socket
import unittest

from mail_server import LIMIT, MailServer, run_tests, settings_files, wait_until
from name_server import NameServer

EVEN, UNEVEN = "example.org", "example.com"  # its backups have the same preference; one comes before the other
ALIKE = "example.info"                       # all servers have the same
DOMAINS = EVEN, UNEVEN, ALIKE
NETWORK = f"127.{random.randrange(1, 255)}.{random.randrange(1, 255)}."
FIRST, SECOND, THIRD, STRANGER = (NETWORK + str(host) for host in (1, 2, 3, 4))


class CompanyServer(MailServer):
    """Answers on port 25 of an address of its own, as other servers expect."""

    def __init__(self, names, address, domain, others, mailboxes=("ann",)):
        self.DOMAIN, self.address = domain, address
        lookups = {"usedns": True, "dns": names.address}
        super().__init__(dict.fromkeys(mailboxes, "secret"), {
            "mailserver": {"bindips": address},
            "smtp": {"ports": 25, "usespam": True, "usespf": True, "usegreylist": address == FIRST} | lookups,
            "outmail": {"route": lookups, "resenddelaymins": 1}})
        settings_files.write(self.config / "accounts/domains.ini", {"-": [
            {"enabled": True, "domain": domain, "dir": f"config\\accounts\\{domain}\\"},
            *({"enabled": True} | other for other in others)]})

    def take(self, recipient, subject):
        """From a stranger."""
        with smtplib.SMTP(self.address, 25, "stranger.test", LIMIT, (STRANGER, 0)) as client:
            client.sendmail("friend@strict.test", [recipient], f"Subject: {subject}\r\n\r\nHello\r\n")


class BackupServers(unittest.TestCase):
    def setUp(self):
        try:
            socket.create_server((FIRST, 25)).close()
        except OSError as error:
            self.skipTest(f"port 25 is not free: {error}")
        held = contextlib.ExitStack()
        self.addCleanup(held.close)
        names = held.enter_context(NameServer())
        names.txt("strict.test", f"v=spf1 ip4:{STRANGER} -all")
        for domain, preferences in zip(DOMAINS, ((10, 20, 20), (10, 20, 30), (10, 10, 10))):
            for preference, address in zip(preferences, (FIRST, SECOND, THIRD)):
                names.mx(domain, preference, address)
        backed_up = [{"domain": domain, "mode": 2} for domain in DOMAINS]
        self.first = CompanyServer(names, FIRST, EVEN, [{"domain": other, "mode": 1, "convertdomain": EVEN}
                                                        for other in DOMAINS[1:]], ["ann", "full", "off"])
        settings_files.write(self.first.config / "accounts/groups.ini", {"-": [
            {"group": "<Default>"}, {"group": "tiny", "usemaxaccountsizekb": True, "maxaccountsizekb": 20}]})
        users = self.first.config / "accounts/users.ini"
        ann, full, off = users.read_text(encoding="utf-8-sig").split("}")[:3]
        users.write_text("}".join([ann, full.replace("<Default>", "tiny"), off.replace("enabled=1", "enabled=0"), ""]))
        self.backups = [CompanyServer(names, SECOND, "second.test", backed_up),
                        CompanyServer(names, THIRD, "third.test", backed_up)]
        for server in self.first, *self.backups:
            held.enter_context(server)

    def test_a_backup_says_the_same_as_the_first_server(self):
        with smtplib.SMTP(FIRST, 25, "client.test", LIMIT) as client:
            client.login(f"ann@{EVEN}", "secret")
            client.sendmail(f"ann@{EVEN}", [f"full@{EVEN}"], "Subject: First\r\n\r\n" + ("x" * 70 + "\r\n") * 277)
        wait_until(lambda: self.first.subjects("full"), "the mail that fills the mailbox")
        for domain in DOMAINS:
            for name, kind in ("nobody", 5), ("off", 5), ("full", 4):
                with self.subTest(name=name, domain=domain), self.assertRaises(smtplib.SMTPRecipientsRefused) as refused:
                    self.backups[1].take(f"{name}@{domain}", "In vain")
                self.assertEqual(refused.exception.recipients[f"{name}@{domain}"][0] // 100, kind)
            self.backups[1].take(f"ann@{domain}", "At once")
        wait_until(lambda: self.first.subjects("ann") == {"At once": len(DOMAINS)}, "the mail at the first server")

    def test_no_mail_is_lost_while_the_first_server_is_away(self):
        self.first.stop()
        sent = []
        for backup in self.backups:
            for domain in DOMAINS:
                sent.append(f"For {domain} by {backup.address}")
                backup.take(f"ann@{domain}", sent[-1])
            backup.take(f"nobody@{EVEN}", "For nobody")
        wait_until(lambda: sum(backup.log("outmail").count(": Connection failed.") for backup in self.backups) >= 6, "tries")
        self.first.start()
        wait_until(lambda: len(self.first.subjects("ann")) == len(sent), "the mail at the first server", 100)
        self.assertEqual(self.first.subjects("ann"), dict.fromkeys(sent, 1))
        for backup in self.backups:
            wait_until(lambda: backup.subjects("ann"), "the mail to the administrator")


if __name__ == "__main__":
    run_tests()
