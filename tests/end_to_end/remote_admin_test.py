"""An administrator runs the server with curl alone."""
import imaplib
import json
import smtplib
import socket
import subprocess
import unittest

from mail_server import LIMIT, MailServer, free_ports, run_tests, wait_until


class Server(MailServer):
    SERVICES = MailServer.SERVICES + ("remoteadmin",)

    def __init__(self):
        general = {"primarydomain": self.DOMAIN, "adminemail": f"ann@{self.DOMAIN}", "adminuser": "admin",
                   "adminpass": "s3cret"}
        super().__init__(settings={"mailserver": general})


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
        for action in "Login", "Test Outgoing Route", "Backup Export", "Backup Upload", "Backup Restore":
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

    def test_the_server_stops_by_itself_whatever_runs(self):
        server = self.server
        silent = self.enterContext(socket.create_server(("127.0.0.1", 0))).getsockname()[1]
        inbox = server.config / "accounts/example.org/ann/Inbox"
        inbox.mkdir(parents=True)
        for number in range(1, 2001):
            (inbox / f"{number}_0_a.txt").write_text(f"Subject: {number}\r\n\r\nText\r\n")
        (server.folder / "older/config").mkdir(parents=True)
        database = {"odbcConnectString": f"Driver=SQLite3;Database={server.folder / 'users.db'}"}
        relay = {"method": "relay", "relayHost": "127.0.0.1", "relayPort": silent, "implicitSSLPort": 465}
        self.admin.post("odbc/createtables", **database)
        self.admin.post("outmail", **relay)
        self.admin.post("spam", useSPAM="true", useBayes="true")
        self.admin.post("reinitialise")
        self.admin.post("backupexport/start", path="backup/one.ovx", accounts="true", mails="true")
        self.admin.finished("backupexport")

        jobs = {"outmailtestroute/start": relay,
                "outmailtestretrievals/start": {"host": "127.0.0.1", "port": silent},
                "outmaillookup/start": {"mode": "testdns", "param": "127.0.0.9"},
                "bayesaddspam/start": {"source": "directory", "dir": inbox, "exts": "txt"},
                "backupexport/start": {"path": "backup/two.ovx", "mails": "true", "outmail": "true"},
                "backuprestore/start": {"path": "backup/one.ovx"},
                "cleanup/scan": {},
                "odbctransfer/start": database,
                "ovxtransfer/start": {"path": "older"},
                "diagnosticsreport/start": {}}  # the last: it closes the ports for a moment
        for admin, (path, form) in zip([Administrator(server) for _ in jobs], jobs.items()):
            admin.post(path, **form)
        self.assertEqual(server.stop(), 0)
        self.assertNotIn("#ERROR", server.log("servicelog"))


if __name__ == "__main__":
    run_tests()
