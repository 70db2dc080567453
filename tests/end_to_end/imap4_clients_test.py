"""Mailboxes kept over IMAP4, with the mail programs that people use."""
import imaplib
import mailbox
import os
import pathlib
import pty
import ssl
import subprocess
import tempfile
import unittest

from mail_server import LIMIT, MailServer, free_ports, run_tests

TRUSTING = ssl._create_unverified_context()  # the certificate is the server's own
USER = "ann@example.org"


def mail(subject):
    header = f"From: Ann <ann@example.org>\r\nSubject: {subject}\r\nMessage-ID: <{subject}@x>\r\n"
    return f"{header}\r\nText of {subject}\r\n".encode()


class KeepingMailboxes(unittest.TestCase):
    def setUp(self):
        tls_port = free_ports(1)[0]
        server = MailServer({"ann": "secret"},
                            {"imap4": {"usesslexplicit": True, "usesslimplicit": True, "sslports": tls_port,
                                       "sslcertificate": "own"}, "mailserver": {"maxmailsizekb": 100000}})
        self.addCleanup(server.__exit__)
        server.make_certificate()
        server.start()
        self.port, self.tls_port = server.ports["imap4"], tls_port
        self.folder = pathlib.Path(self.enterContext(tempfile.TemporaryDirectory(prefix="ovx_clients_")))

    def connect(self, folder=None):
        client = imaplib.IMAP4("127.0.0.1", self.port, timeout=LIMIT)
        self.addCleanup(client.shutdown)
        client.login(USER, "secret")
        if folder:
            client.select(folder)
        return client

    def subjects(self, client):
        client.noop()
        answer = client.fetch("1:*", "(BODY.PEEK[HEADER.FIELDS (SUBJECT)])")[1]
        return [piece[1].decode().split()[1] for piece in answer if isinstance(piece, tuple)]

    def test_tls(self):
        client = imaplib.IMAP4("127.0.0.1", self.port, timeout=LIMIT)
        self.assertIn("STARTTLS", client.capabilities)
        client.send(b"x STARTTLS\r\nx LOGIN ann@example.org secret\r\n")  # what follows it in the clear never counts
        self.assertEqual(client.readline(), b"x OK Begin TLS negotiation now.\r\n")
        secure = TRUSTING.wrap_socket(client.sock)
        secure.sendall(b"y SELECT INBOX\r\n")
        self.assertEqual(secure.recv(1000), b"y BAD Protocol Error: Select received in wrong state.\r\n")
        secure.close()

        client = imaplib.IMAP4("127.0.0.1", self.port, timeout=LIMIT)
        client.starttls(TRUSTING)
        self.assertNotIn("STARTTLS", client.capabilities)
        client.login_cram_md5(USER, "secret")
        client.logout()
        client = imaplib.IMAP4_SSL("127.0.0.1", self.tls_port, ssl_context=TRUSTING)
        client.login(USER, "secret")
        client.logout()

    def test_changes_reach_the_other_client(self):
        one, other = self.connect("INBOX"), self.connect("INBOX")
        other.send(b"i IDLE\r\n")
        self.assertTrue(other.readline().startswith(b"+ "))
        for name in "abc":
            one.append("INBOX", r"(\Flagged)", None, mail(name))
        while other.readline() != b"* 3 EXISTS\r\n":  # it may hear of several at once
            pass
        self.assertEqual(other.readline(), b"* 3 RECENT\r\n")
        one.store("2", "+FLAGS", r"\Deleted")
        self.assertEqual(other.readline(), b"* 2 FETCH (FLAGS (\\Flagged \\Deleted \\Recent))\r\n")
        one.expunge()
        self.assertEqual(other.readline(), b"* 2 EXPUNGE\r\n")
        other.send(b"DONE\r\n")
        self.assertEqual(other.readline(), b"i OK IDLE completed.\r\n")
        self.assertEqual(self.subjects(other), ["a", "c"])

    def test_a_large_message(self):
        text = mail("large") + os.urandom(25_000_000).hex().encode() + b"\r\n"
        client = self.connect("INBOX")
        self.assertEqual(client.append("INBOX", None, None, text)[0], "OK")
        client.noop()
        self.assertTrue(client.fetch("1", "(RFC822)")[1][0][1] == text)

    def test_curl(self):
        def curl(path, *options):
            return subprocess.run(["curl", "--silent", "--show-error", "--insecure", "--ssl-reqd", "--user",
                                   USER + ":secret", f"imap://127.0.0.1:{self.port}{path}", *options],
                                  check=True, capture_output=True).stdout
        curl("", "-X", 'CREATE "An odd & \\"quoted\\" one"')
        self.assertIn(b'"An odd & \\"quoted\\" one"', curl("/"))
        (self.folder / "x").write_bytes(mail("x"))
        curl("/An%20odd%20&%20%22quoted%22%20one", "--upload-file", self.folder / "x")
        self.assertEqual(curl("/An%20odd%20&%20%22quoted%22%20one/;MAILINDEX=1"), mail("x"))

    def test_mbsync_keeps_both_sides_the_same(self):
        local = self.folder / "mail"
        local.mkdir()
        (self.folder / "rc").write_text(f"""
IMAPAccount server
Host 127.0.0.1
Port {self.port}
User {USER}
Pass secret
SSLType None
AuthMechs *

IMAPStore far
Account server

MaildirStore near
Path {local}/
Inbox {local}/INBOX
SubFolders Verbatim

Channel all
Far :far:
Near :near:
Patterns *
Create Both
Remove Both
Expunge Both
SyncState *
""")

        def sync():
            subprocess.run(["mbsync", "--config", self.folder / "rc", "--all"], check=True, timeout=LIMIT)

        client = self.connect()
        folders = "INBOX", "Work & play", "&AMQ-rger", "Deep.er"  # the third is how IMAP4 writes an umlaut
        for folder in folders:
            if folder != "INBOX":
                client.create(f'"{folder}"')
            for i in range(20):
                client.append(f'"{folder}"', r"(\Seen)" if i % 2 else None, None, mail(f"{folder[0]}{i}"))
        sync()

        inbox = mailbox.Maildir(local / "INBOX", create=False)
        self.assertEqual(len(inbox), 20)
        self.assertEqual(sum("S" in message.get_flags() for message in inbox), 10)
        new = mailbox.MaildirMessage(mail("new").replace(b"\r\n", b"\n"))
        new.set_subdir("cur")
        new.set_flags("F")
        inbox.add(new)
        gone = next(key for key, message in inbox.items() if message["Subject"] == "I3")
        inbox.remove(gone)
        client.select('"Work & play"')
        client.store("1:5", "+FLAGS", r"\Deleted")
        client.expunge()
        client.store("1", "FLAGS", r"\Answered")
        sync()

        client.select("INBOX")
        self.assertEqual(self.subjects(client), [f"I{i}" for i in range(20) if i != 3] + ["new"])
        self.assertEqual(client.search(None, "FLAGGED")[1], [b"20"])
        names = [message for message in mailbox.Maildir(local / "Work & play", create=False)]
        self.assertEqual(len(names), 15)
        self.assertEqual(sum("R" in message.get_flags() for message in names), 1)

    def test_mutt_reads_and_deletes(self):
        client = self.connect("INBOX")
        for name in "abc":
            client.append("INBOX", None, None, mail(name))
        (self.folder / "rc").write_text(
            f"set folder=imap://127.0.0.1:{self.port}/ imap_user={USER} imap_pass=secret\n"
            f"set ssl_starttls=no ssl_force_tls=no\n"
            f"set header_cache={self.folder}/cache delete=yes confirmappend=no quit=yes wait_key=no\n"
            f"set spoolfile=+INBOX record='' mail_check=1 imap_authenticators=login sort=mailbox-order\n"
            f"push '<first-entry><display-message><exit><next-entry><delete-message><last-entry>"
            f"<flag-message><copy-message>{self.folder}/copy<enter>y<sync-mailbox><quit>'\n")
        process, terminal = pty.fork()
        if process == 0:
            os.environ["TERM"] = "vt100"
            os.execvp("timeout", ["timeout", "--foreground", str(LIMIT), "mutt", "-n", "-F", f"{self.folder}/rc"])
        screen = b""
        try:
            while piece := os.read(terminal, 10000):
                screen += piece
        except OSError:  # it has gone
            pass
        self.assertEqual(os.waitpid(process, 0)[1], 0, screen)
        self.assertEqual(self.subjects(client), ["a", "c"], screen)
        self.assertEqual(client.search(None, "SEEN")[1], [b"1"], screen)


if __name__ == "__main__":
    run_tests()
