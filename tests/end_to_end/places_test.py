"""Whoever takes the most gives way: those who hold all that there is keep nobody else out."""
import concurrent.futures
import contextlib
import http.client
import imaplib
import json
import resource
import smtplib
import socket
import ssl
import unittest

from mail_server import free_ports, run_tests, wait_until
from web_mail import SIGN_UPS, WebMailServer

AT_ONCE = 20  # seconds: an upper bound, where somebody who is kept out waits for minutes
OFFICE, ELSEWHERE = "127.0.0.2", "127.0.0.9"
TRUSTING = ssl._create_unverified_context()  # the certificate is the server's own
PER_ADDRESS = {"mailserver": {"usebindips": True, "bindips": "127.0.0.1", "usemaxconnectionsperip": True, "maxconnectionsperip": 50}}
resource.setrlimit(resource.RLIMIT_NOFILE, (resource.getrlimit(resource.RLIMIT_NOFILE)[1],) * 2)


class Tab:
    """One of a browser's connections. Like a browser it calls again when the server has closed it between two requests."""

    def __init__(self, server, address):
        self.connection = http.client.HTTPConnection("127.0.0.1", server.ports["webmail"], AT_ONCE, (address, 0))

    def fetch(self, path, session=None, form=None):
        headers = {"Connection": "keep-alive"} | ({"Authorization": session} if session else {})
        if form is not None:
            headers["Content-Type"] = "application/x-www-form-urlencoded"
        was_used = self.connection.sock is not None
        try:
            self.connection.request("GET" if form is None else "POST", path, form, headers)
            reply = self.connection.getresponse()
        except (http.client.RemoteDisconnected, ConnectionError):
            if not was_used:
                raise
            self.connection.close()
            return self.fetch(path, session, form)
        assert reply.status == 200, reply.status
        return reply.read()

    def log_in(self, user):
        return json.loads(self.fetch("/api/login", form=f"username={user}@example.org&password=secret"))


class Places(unittest.TestCase):
    def start(self, users=("ann",), settings=None):
        self.server = WebMailServer(dict.fromkeys(users, "secret"), PER_ADDRESS | (settings or {}))
        self.addCleanup(self.server.__exit__)
        self.server.make_certificate()
        self.server.start()
        self.held = self.enterContext(contextlib.ExitStack())

    def connect(self, service, address):
        return self.held.enter_context(socket.create_connection(("127.0.0.1", self.server.ports[service]), AT_ONCE, (address, 0)))

    def tab(self, address):
        tab = Tab(self.server, address)
        self.held.callback(tab.connection.close)
        return tab

    def use_everything(self, address):
        port = self.server.ports
        with smtplib.SMTP("127.0.0.1", port["smtp"], timeout=AT_ONCE, source_address=(address, 0)) as client:
            client.sendmail("eve@example.net", "ann@example.org", f"Subject: From {address}\r\n\r\nHello\r\n")
        wait_until(lambda: self.server.subjects("ann")[f"From {address}"], "the mail")
        with socket.create_connection(("127.0.0.1", port["pop3"]), AT_ONCE, (address, 0)) as client:
            self.assertEqual(client.recv(3), b"+OK")
        with socket.create_connection(("127.0.0.1", port["imap4"]), AT_ONCE, (address, 0)) as client:
            client.sendall(b"a LOGIN ann@example.org secret\r\na SELECT INBOX\r\na LOGOUT\r\n")
            self.assertIn(b"a OK LOGOUT", client.makefile("rb").read())
        self.assertIn("data", self.tab(address).log_in("ann"))

    def test_connections_that_say_little_keep_nobody_out(self):
        self.start()
        greedy = {service: [f"127.0.{i}.{n}" for n in range(1, 5)] for i, service in enumerate(self.server.ports, 1)}
        silent = [self.connect(service, address) for service in greedy for address in greedy[service] for _ in range(50)]
        self.assertEqual(len(silent), 800)
        for client in silent:
            with contextlib.suppress(ConnectionError):
                client.sendall(b"NOOP\r\n")
        for address in ELSEWHERE, greedy["smtp"][0], greedy["imap4"][0], greedy["webmail"][0]:
            self.use_everything(address)
        self.assertIn("Too many at once: ", self.server.log("smtp"))

    def test_uploads_go_on_while_others_idle(self):
        self.start(settings={"webmail": {"maxconnections": 100}})
        session = self.tab(OFFICE).log_in("ann")["data"]["id"]
        text = b"names=" + b"1," * 100_000
        uploads = [self.connect("webmail", OFFICE) for _ in range(20)]
        for upload in uploads:
            upload.sendall(b"POST /api/filestoredelete HTTP/1.1\r\nHost: x\r\nAuthorization: %b\r\n"
                           b"Content-Type: application/x-www-form-urlencoded\r\nContent-Length: %d\r\n\r\n" % (session.encode(), len(text)))
            upload.sendall(text[:100_000])
        for number in range(1, 121):
            self.assertEqual(self.tab(f"127.3.0.{number}").fetch("/"), b"<p>The application</p>")
        for upload in uploads:
            upload.sendall(text[100_000:])
            self.assertEqual(upload.recv(12), b"HTTP/1.1 200")

    def test_refused_uploads_that_never_end_keep_nobody_out(self):
        self.start(settings={"webmail": {"maxconnections": 20}})
        for _ in range(20):
            client = self.connect("webmail", OFFICE)
            client.sendall(b"POST /api/login HTTP/1.1\r\nHost: x\r\nContent-Length: 1000000000\r\n\r\n")
            self.assertEqual(client.recv(9), b"HTTP/1.1 ")
        for address in ELSEWHERE, OFFICE:
            self.tab(address).fetch("/")

    def test_an_office_has_browsers_and_mail_programs_at_one_address(self):
        users = [f"user{n}" for n in range(20)]
        self.start(["ann", *users])
        programs = []
        for user in users:
            for _ in range(4):
                programs.append(imaplib.IMAP4("127.0.0.1", self.server.ports["imap4"], timeout=AT_ONCE))
                self.held.callback(programs[-1].shutdown)
                programs[-1].login(f"{user}@example.org", "secret")

        def browse(user):
            tabs = [self.tab("127.0.0.1") for _ in range(6)]
            with concurrent.futures.ThreadPoolExecutor(6) as pool:
                for _ in range(3):
                    self.assertEqual(set(pool.map(lambda tab: tab.fetch("/"), tabs)), {b"<p>The application</p>"})
                session = tabs[0].log_in(user)["data"]["id"]
                for _ in range(3):
                    for reply in pool.map(lambda tab: tab.fetch("/api/folder?folder=Inbox", session), tabs):
                        self.assertIn("emails", json.loads(reply)["data"])
        with concurrent.futures.ThreadPoolExecutor(20) as pool:
            list(pool.map(browse, users))
        self.assertEqual({program.noop()[0] for program in programs}, {"OK"})

    def test_an_office_comes_to_work_at_once(self):
        port = free_ports(1)[0]
        users = [f"user{n}" for n in range(20)]
        self.start(users, {"imap4": {"usesslimplicit": True, "sslports": port, "sslcertificate": "own"}})
        self.server.ports["tls"] = port
        for service in "imap4", "tls":
            programs = [self.connect(service, OFFICE) for _ in range(80)]
            if service == "tls":
                with concurrent.futures.ThreadPoolExecutor(80) as pool:
                    programs = list(pool.map(lambda client: self.held.enter_context(TRUSTING.wrap_socket(client)), programs))
            for number, client in enumerate(programs):
                client.sendall(b"a LOGIN %b@example.org secret\r\n" % users[number % 20].encode())
            for client in programs:
                answers = client.makefile("rb")
                self.assertEqual([answers.readline()[:4] for _ in range(2)], [b"* OK", b"a OK"])

        # A browser keeps its connections, for the pages to come.
        tabs = [self.tab(OFFICE) for _ in range(6 * 20)]
        for _ in range(2):
            for tab in tabs:
                tab.connection.request("GET", "/", headers={"Connection": "keep-alive"})
            for tab in tabs:
                self.assertEqual(tab.connection.getresponse().read(), b"<p>The application</p>")

    def test_many_sessions_and_captchas_of_a_few_leave_some_for_others(self):
        self.start(["ann", "bob", "eve"], {"webmail": SIGN_UPS | {"maxsessions": 40, "useantibotgraphiconsignup": True}})
        sessions = [self.server.log_in(user) for user in ["ann"] * 30 + ["bob"] * 10]
        self.assertNotIn("invalidSessionId", sessions[0].envelope("folder"))  # while there is room, any number reads one mailbox
        eve = self.server.log_in("eve")
        for _ in range(5):
            self.server.log_in("ann")
        eve.get("folder", folder="Inbox")
        ended = ["invalidSessionId" in session.envelope("folder") for session in sessions]
        self.assertTrue(any(ended[:30]))
        self.assertFalse(any(ended[30:]), "bob has his")

        def sign_up(address):
            return json.loads(self.tab(address).fetch("/api/register"))["data"].get("captchaCode")
        homes = [f"127.1.0.{n}" for n in range(1, 51)]
        with concurrent.futures.ThreadPoolExecutor(8) as pool:
            self.assertTrue(all(pool.map(sign_up, homes * 20)))
        self.assertTrue(sign_up(ELSEWHERE))

    def test_a_list_without_end_is_refused_and_a_long_one_costs_little(self):
        self.start(["ann", "bob"])
        ann = self.tab(OFFICE)
        session = ann.log_in("ann")["data"]["id"]
        before = len(self.server.log("webmail"))
        for size, error in (10_000_000, "errorTooLarge"), (1_000_000, "errorDeleteFiles"):
            with contextlib.suppress(ConnectionError):  # it need not take what it refuses
                reply = json.loads(ann.fetch("/api/filestoredelete", session, b"names=" + b"1," * (size // 2)))
                self.assertEqual(reply["errors"], [error])
        self.assertLess(len(self.server.log("webmail")) - before, 10_000)


if __name__ == "__main__":
    run_tests()
