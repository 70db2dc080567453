"""A running server is backed up and restored, and killed at either."""
import fcntl
import imaplib
import itertools
import os
import signal
import smtplib
import threading
import unittest

from mail_server import LIMIT, run_tests, wait_until
from remote_admin_test import Administrator, Server


def start_backup(admin):
    admin.post("backupexport/start", path="backup/all.ovx", config="true", accounts="true", mails="true")


def start_restore(admin, archive):
    admin.post("backuprestore/start", **admin.call("backuprestore/upload", "-F", f"file=@{archive}"))


def read_folder(client, name):
    """Flags and text of each message."""
    client.select(name, readonly=True)
    messages = client.uid("FETCH", "1:*", "(FLAGS BODY.PEEK[TEXT])")[1]
    return [(b"\\Flagged" in item[0], item[1].decode().strip()) for item in messages if isinstance(item, tuple)]


class Backup(unittest.TestCase):
    def setUp(self):
        self.server = self.enterContext(Server())
        self.admin = Administrator(self.server)
        self.archive = self.server.folder / "backup/all.ovx"
        self.mailbox = self.server.config / "accounts/example.org/ann"

    def log_in(self, server):
        client = self.enterContext(imaplib.IMAP4("127.0.0.1", server.ports["imap4"], timeout=LIMIT))
        client.login("ann@example.org", "secret")
        return client

    def back_up(self):
        start_backup(self.admin)
        self.assertNotIn("failures", self.admin.finished("backupexport"))

    def restore(self, admin):
        start_restore(admin, self.archive)
        self.assertNotIn("failures", admin.finished("backuprestore"))

    def kill(self):
        before = self.server.log("server").count("Action=[Init]")
        os.kill(self.server.main_pid(), signal.SIGKILL)
        wait_until(lambda: self.server.log("server").count("Action=[Init]") > before, "the new start")
        self.admin = Administrator(self.server)

    def test_mail_flows_meanwhile_and_every_message_is_there_once(self):
        client = self.log_in(self.server)
        client.create("Work")
        for text in "first", "second":
            client.append("Work", "\\Flagged", None, f"Subject: {text}\r\n\r\n{text}\r\n".encode())

        sent, enough = [], threading.Event()

        def send():
            with smtplib.SMTP("127.0.0.1", self.server.ports["smtp"], timeout=LIMIT) as smtp:
                for n in itertools.takewhile(lambda _: not enough.is_set(), range(90)):
                    smtp.sendmail("x@example.net", "ann@example.org", f"Subject: {n}\r\n\r\n{n}\r\n")
                    sent.append(str(n))

        sender = threading.Thread(target=send)
        sender.start()
        early = wait_until(lambda: self.server.subjects("ann"), "the first mail")
        self.back_up()
        enough.set()
        sender.join()
        wait_until(lambda: len(self.server.subjects("ann")) == len(sent), "all mail")

        client.select("Work")
        client.store("1:2", "FLAGS", "\\Seen")
        client.store("1", "+FLAGS", "\\Deleted")
        client.expunge()
        self.restore(self.admin)
        self.assertEqual(client.noop()[0], "OK")
        self.assertEqual(read_folder(client, "Work"), [(False, "second"), (True, "first")])  # it is new to mail programs
        self.assertCountEqual([text for _, text in read_folder(client, "Inbox")], sent)

        empty = Server()
        (empty.config / "accounts/users.ini").unlink()
        self.enterContext(empty)
        self.restore(Administrator(empty))
        client = self.log_in(empty)
        self.assertEqual(read_folder(client, "Work"), [(True, "first"), (True, "second")])
        self.assertLessEqual(set(early), {text for _, text in read_folder(client, "Inbox")})

    def test_a_kill_leaves_the_former_archive_and_every_file_old_or_new(self):
        stored = [self.mailbox / "@@@filestore" / str(n) for n in range(500)]
        stored[0].parent.mkdir(parents=True, exist_ok=True)
        for file in stored:
            file.write_text("archived" * 5000)
        self.back_up()
        former = self.archive.read_bytes()

        with open(self.mailbox / "sync") as lock:  # the backup waits for this mailbox
            fcntl.flock(lock, fcntl.LOCK_EX)
            start_backup(self.admin)
            wait_until(lambda: "ann@" in self.admin.get("backupexport/status")["action"], "the mailbox's turn")
            self.kill()
        self.assertEqual(self.archive.read_bytes(), former)
        self.back_up()
        self.assertEqual(list(self.archive.parent.iterdir()), [self.archive])

        for file in stored:
            file.write_text("changed")
        start_restore(self.admin, self.archive)
        wait_until(lambda: any(stored[0].parent.glob(".*")) or stored[0].read_text() != "changed", "the first file")
        self.kill()
        self.assertLessEqual({file.read_text() for file in stored}, {"changed", "archived" * 5000})
        self.restore(self.admin)
        self.assertCountEqual(stored[0].parent.iterdir(), stored)
        self.assertEqual({file.read_text() for file in stored}, {"archived" * 5000})

    def test_mail_follows_its_owner_although_the_restore_that_moved_him_was_killed(self):
        def send(subject):
            with smtplib.SMTP("127.0.0.1", self.server.ports["smtp"], timeout=LIMIT) as smtp:
                smtp.sendmail("x@example.net", "ann@example.org", f"Subject: {subject}\r\n\r\n")

        send("before")
        wait_until(lambda: self.server.subjects("ann"), "the first mail")
        self.back_up()
        self.server.stop()

        settings, replacement = self.server.config / "mailserver.ini", self.server.folder / "replacement"
        replacement.mkdir()
        for name in "domains.ini", "users.ini":
            text = (self.server.config / "accounts" / name).read_text()
            (replacement / name).write_text(text.replace("config\\accounts\\", "replacement\\"))
        settings.write_text(settings.read_text().replace("accountpath=config\\accounts\\", "accountpath=replacement\\"))
        (self.server.config / "accountroot.txt").unlink()
        self.server.start()
        self.admin = Administrator(self.server)
        send("since")
        inbox = replacement / "example.org/ann/Inbox"
        wait_until(lambda: list(inbox.glob("*_*_*.txt")), "the second mail")

        with open(inbox.parent / "sync") as lock:  # the restore waits for this mailbox
            fcntl.flock(lock, fcntl.LOCK_EX)
            start_restore(self.admin, self.archive)
            wait_until(lambda: "accountpath=config" in settings.read_text(), "the restored settings")
            self.kill()
        self.restore(self.admin)
        self.assertEqual(self.server.subjects("ann"), {"before": 1, "since": 1})


if __name__ == "__main__":
    run_tests()
