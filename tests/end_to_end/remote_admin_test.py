"""An administrator runs the server with curl alone."""
import concurrent.futures
import contextlib
import fcntl
import imaplib
import json
import smtplib
import socket
import sqlite3
import subprocess
import time
import unittest

from mail_server import LIMIT, MailServer, free_ports, run_tests, settings_files, wait_until


class Server(MailServer):
    SERVICES = MailServer.SERVICES + ("remoteadmin",)

    def __init__(self, mailboxes=None):
        general = {"primarydomain": self.DOMAIN, "adminemail": f"ann@{self.DOMAIN}", "adminuser": "admin",
                   "adminpass": "s3cret"}
        super().__init__(mailboxes, {"mailserver": general})


class Administrator:
    def __init__(self, server):
        self.url = f"http://127.0.0.1:{server.ports['remoteadmin']}"
        self.options = []
        self.options += ["-H", "Authorization: " + self.post("login", username="admin", password="s3cret")["id"]]

    def curl(self, path, /, *options, **fields):
        form = [word for name, value in fields.items() for word in ("--data-urlencode", f"{name}={value}")]
        command = ["curl", "-sSf", "--noproxy", "*", *self.options, *options, *form, f"{self.url}/api/{path}"]
        return subprocess.run(command, check=True, capture_output=True, timeout=LIMIT).stdout

    def call(self, path, /, *options, **fields):
        reply = json.loads(self.curl(path, *options, **fields))
        assert reply.keys() == {"data"}, reply
        return reply["data"]

    def get(self, path, /, **query):
        return self.call(path, "-G", **query)

    def post(self, path, /, **form):
        return self.call(path, "-X", "POST", **form)

    def change(self, path, query, /, **changes):
        """Posts the record that the query gives, with these changes."""
        record = {key: value if isinstance(value, str) else json.dumps(value)
                  for key, value in self.get(path, **query).items()}
        return self.post(path, **record | changes)

    def finished(self, slot):
        return wait_until(lambda: (status := self.get(f"{slot}/status"))["done"] and status, "the end of a job")


class RemoteAdmin(unittest.TestCase):
    def setUp(self):
        self.server = self.enterContext(Server())
        self.admin = Administrator(self.server)

    def test_moves_a_port_and_switches_tls_on(self):
        admin = self.admin
        imap, secure = free_ports(2)
        admin.post("certificatescreate", name="own", commonName="localhost", organisation="Example", department="Mail",
                   city="Bonn", state="NRW", country="DE", days=30, bits=2048)
        trusted = self.server.folder / "trusted.crt"
        trusted.write_bytes(admin.curl("certificates", "-G", name="own"))
        admin.post("imap4", ports=imap)
        admin.post("remoteadmin", useSSLImplicit="true", sslPorts=secure, sslCertificate="own")
        self.assertEqual(admin.post("reinitialise"), {"success": True})

        imaplib.IMAP4("127.0.0.1", imap).logout()
        admin.url = f"https://localhost:{secure}"
        admin.options += ["--cacert", trusted]
        self.assertTrue(admin.get("status")["services"][2]["detail"].startswith(f"{imap} - "))

    def test_tests_a_route_restores_a_backup_and_reads_the_log(self):
        admin, server = self.admin, self.server
        admin.post("outmailtestroute/start", method="relay", relayHost="127.0.0.1", relayPort=server.ports["smtp"],
                   implicitSSLPort=465)
        self.assertEqual(admin.finished("outmailtest")["action"], "Completed, no errors found.")

        with smtplib.SMTP("127.0.0.1", server.ports["smtp"], timeout=LIMIT) as client:
            client.sendmail("x@example.net", "ann@example.org", "Subject: Keep me\r\n\r\nText\r\n")
        wait_until(lambda: server.subjects("ann"), "the mail")
        admin.post("backupexport/start", path="backup/all.ovx", config="true", accounts="true", mails="true")
        self.assertNotIn("failures", admin.finished("backupexport"))
        copy = server.folder / "copy.ovx"
        copy.write_bytes(admin.curl("backupexport/download", "-G", path="backup/all.ovx"))

        next(server.config.glob("accounts/*/ann/Inbox/*_*_*.txt")).unlink()
        admin.post("smtp", maxHopCount=7)
        admin.post("backuprestore/start", **admin.call("backuprestore/upload", "-F", f"file=@{copy}"))
        self.assertNotIn("failures", admin.finished("backuprestore"))
        self.assertEqual(server.subjects("ann"), {"Keep me": 1})
        self.assertEqual(admin.get("smtp")["maxHopCount"], 50)

        name = next(file["name"] for file in admin.get("serverlogs")["files"] if file["name"].startswith("remoteadmin"))
        log = admin.get("serverlogs/content", filename=name)["content"]
        for action in ("Login", "Start Test Outgoing Route", "Start Backup Export", "Backup Upload",
                       "Start Backup Restore"):
            self.assertIn(f"127.0.0.1 -> Success: Action=[{action}]", log)
        self.assertNotIn("s3cret", log)

    def test_makes_accounts_that_get_mail_at_once_and_after_a_restart(self):
        admin, server = self.admin, self.server
        admin.post("domains/delete", names='["example.org"]', deleteFiles="true")
        self.assertEqual(admin.get("accounts/domains"), {"domains": []})
        admin.post("domain", domain="example.com")
        admin.post("group", group="staff")
        admin.change("user", {"domain": "example.com"}, user="bob", password="his0wn", inGroup="staff",
                     aliasAddresses='["info@example.com"]')
        admin.change("mailinglist", {"domain": "example.com"}, user="news", groups='["staff"]')

        def send_to_each(user):
            with smtplib.SMTP("127.0.0.1", server.ports["smtp"], timeout=LIMIT) as client:
                for name in user, "info", "news":
                    client.sendmail("x@example.net", f"{name}@example.com", "Subject: TRIGGER\r\n\r\nText\r\n")

        def log_in(user):
            client = self.enterContext(imaplib.IMAP4("127.0.0.1", server.ports["imap4"], timeout=LIMIT))
            client.login(f"{user}@example.com", "his0wn")
            return client

        send_to_each("bob")
        connected = log_in("bob")
        wait_until(lambda: connected.select()[1] == [b"3"], "the mail")
        bob = {"user": "bob", "domain": "example.com"}
        admin.change("user", bob, originalUser="bob", originalDomain="example.com", user="rob")
        send_to_each("rob")
        wait_until(lambda: connected.select()[1] == [b"6"], "mail for the new name")
        connected.logout()

        self.assertEqual(server.stop(), 0)
        server.start()
        send_to_each("rob")
        again = log_in("rob")
        wait_until(lambda: again.select()[1] == [b"9"], "mail after the restart")

    def test_answers_before_it_switches_itself_off(self):
        self.admin.post("remoteadmin", isEnabled="false")
        self.assertEqual(self.admin.post("reinitialise"), {"success": True})
        self.server.wait_for_log("remoteadmin", "Closed all ports and connections.")


class StopWhileJobsRun(unittest.TestCase):
    MAILBOXES = ["ann"] + [f"user{number}" for number in range(40)]

    def setUp(self):
        self.server = self.enterContext(Server(dict.fromkeys(self.MAILBOXES, "secret")))
        self.admin = Administrator(self.server)
        self.database = {"odbcConnectString": f"Driver=SQLite3;Database={self.server.folder / 'users.db'}"}
        self.admin.post("odbc/createtables", **self.database)

    def start(self, jobs):
        """Each in a session of its own, and all at once."""
        admins = [Administrator(self.server) for _ in jobs]
        with concurrent.futures.ThreadPoolExecutor(len(jobs)) as threads:
            list(threads.map(lambda admin, path: admin.post(path, **jobs[path]), admins, jobs))
        return dict(zip(jobs, admins))

    def silent_port(self):
        return self.enterContext(socket.create_server(("127.0.0.1", 0))).getsockname()[1]

    def stop(self):
        begin = time.monotonic()
        self.assertEqual(self.server.stop(), 0)
        self.assertLess(time.monotonic() - begin, 30)
        self.assertIn("Success: Action=[De-initialised]", self.server.log("server"))
        self.assertNotIn("#ERROR", self.server.log("servicelog"))

    def test_every_kind_of_job_ends_with_the_server(self):
        server, admin = self.server, self.admin
        silent = self.silent_port()
        silent_dns = "\n".join(f"127.0.0.1:{self.silent_port()}" for _ in range(30))
        mailboxes = [server.config / "accounts/example.org" / name for name in self.MAILBOXES]
        for mailbox in mailboxes:
            (mailbox / "Inbox").mkdir(parents=True)
            (mailbox / "Inbox/1_0_a.txt").write_text("Subject: One\r\n\r\nText\r\n")
        orphans = [server.config / f"accounts/example.org/gone{number}" for number in range(500)]
        older = server.folder / "older/config"
        for folder in *orphans, older:
            folder.mkdir(parents=True)
        settings_files.write_configuration(older.parent, "older.example", {"bob": "secret"}, {})
        for number in range(2000):
            (older / f"{number}.txt").write_text(f"Subject: {number}\r\n\r\nText\r\n")
        relay = {"method": "relay", "relayHost": "127.0.0.1", "relayPort": silent, "implicitSSLPort": 465}
        admin.post("outmail", useDNS="true", dns=silent_dns)
        admin.post("spam", useSPAM="true", useBayes="true")
        admin.post("reinitialise")
        admin.post("backupexport/start", path="backup/one.ovx", mails="true")
        admin.finished("backupexport")

        # These wait for somebody who does not answer, or for one mailbox after the other.
        for mailbox in mailboxes:
            fcntl.flock(self.enterContext(open(mailbox / "sync", "w")), fcntl.LOCK_EX)
        waiting = self.start({
            "outmailtestroute/start": relay,
            "outmailtestretrievals/start": {"host": "127.0.0.1", "port": silent},
            "outmailtestdns/start": {"dnsType": "listed", "dnsHosts": silent_dns},
            "outmaillookup/start": {"mode": "testdns", "param": silent_dns},
            "outmailtestdkimtxt/start": {"domain": "example.org", "selector": "one"},
            "mailinglisttest/start": {"addresses": json.dumps([f"a@{number}.example" for number in range(500)])},
            "backupexport/start": {"path": "backup/two.ovx", "mails": "true", "outmail": "true"},
            "backuprestore/start": {"path": "backup/one.ovx"}})
        scanning = server.folder / "scanning"
        scanner = {"application": "/bin/sh", "arguments": f'-c "touch {scanning}; exec sleep 600"'}
        requests = self.enterContext(concurrent.futures.ThreadPoolExecutor())
        requests.submit(admin.post, "antivirusfiltering/testscanner", **scanner)
        wait_until(scanning.exists, "the scanner's start")
        for path, owner in waiting.items():
            self.assertTrue(any(owner.get(f"{slot}/status")["running"] for slot in ("outmailtest", "cleanup")), path)

        # Nothing holds these up, so the stop follows at once. The diagnostics close the ports for a moment.
        last = Administrator(server)
        self.start({"bayesaddspam/start": {"source": "directory", "dir": older, "exts": "txt"},
                    "backupexport/estimate": {"mails": "true"},
                    "backuprestore/read": {"path": "backup/one.ovx"},
                    "cleanup/scan": {},
                    "cleanup/delete": {"dirs": "\n".join(map(str, orphans))},
                    "odbctransfer/start": self.database,
                    "ovxtransfer/start": {"path": "older"}})
        last.post("diagnosticsreport/start")
        self.stop()
        self.assertEqual([file.name for file in (server.folder / "backup").iterdir()], ["one.ovx"])

    def test_a_job_that_does_not_answer_is_left_behind(self):
        database = self.enterContext(contextlib.closing(sqlite3.connect(self.server.folder / "users.db")))
        database.execute("BEGIN EXCLUSIVE")
        self.admin.post("odbctransfer/start", **self.database)
        self.assertTrue(self.admin.get("odbctransfer/status")["running"])
        self.stop()


if __name__ == "__main__":
    run_tests()
