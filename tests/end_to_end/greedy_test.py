"""Somebody takes all he can get. Another one, at his address or elsewhere, notices nothing."""
import base64
import contextlib
import pathlib
import re
import smtplib
import socket
import threading
import time
import unittest

from mail_server import LIMIT, MailServer, free_ports, run_tests, settings_files, wait_until
from name_server import NameServer

GREEDY, OTHER = "127.0.0.66", "127.0.0.7"
MB = 1 << 20
SOON = 20  # seconds until a greeting: an upper bound, since the machine may be busy


class Greedy(unittest.TestCase):
    def start(self, settings=None, prepare=lambda server: None):
        server = MailServer({"ann": "secret", "bob": "secret"}, settings)
        self.addCleanup(server.__exit__)
        prepare(server)
        server.start()
        self.server = server

    def connect(self, held, client=GREEDY, service="smtp"):
        return held.enter_context(
            socket.create_connection(("127.0.0.1", self.server.ports[service]), LIMIT, source_address=(client, 0)))

    def smtp(self, client=GREEDY, user=None):
        """Whoever is not greedy is greeted soon."""
        begin = time.monotonic()
        session = smtplib.SMTP("127.0.0.1", self.server.ports["smtp"], "client.example", LIMIT, (client, 0))
        if client != GREEDY or user:
            self.assertLess(time.monotonic() - begin, SOON)
        if user:
            session.login(f"{user}@example.org", "secret")
        return session

    def send_and_receive(self, subject, client=OTHER, limit=20):
        """Bob writes to Ann, who has it soon."""
        with self.smtp(client, "bob") as session:
            session.sendmail("bob@example.org", ["ann@example.org"], f"Subject: {subject}\r\n\r\nHello\r\n")
        wait_until(lambda: self.server.subjects("ann")[subject], f'"{subject}"', limit)

    def memory(self):
        status = pathlib.Path(f"/proc/{self.server.main_pid()}/status").read_text()
        return int(re.search(r"VmRSS:\s+(\d+)", status)[1]) * 1024

    # --- Memory

    def check_memory(self, take):
        """`take` has 49 connections, and leaves them open."""
        self.send_and_receive("before")
        before = self.memory()
        with contextlib.ExitStack() as held:
            take(held)
            self.assertLess(self.memory() - before, 64 * MB)
            for number, client in enumerate((OTHER, GREEDY)):
                self.send_and_receive(f"meanwhile {number}", client)
        wait_until(lambda: self.memory() - before < 48 * MB, "the return of the memory")

    def test_mails_of_very_many_parts_take_little_memory(self):
        text = b"Content-Type: multipart/mixed; boundary=b\r\n\r\n"
        text += b"--b\r\nContent-Type: message/rfc822\r\n\r\nSubject: x\r\n\r\n\r\n" * 50_000
        for end in b"", b".\r\n":
            self.start()

            def take(held):
                for _ in range(49):
                    client = self.connect(held)
                    answers = held.enter_context(client.makefile("rb"))
                    client.sendall(b"HELO x\r\nMAIL FROM:<x@far.example>\r\nRCPT TO:<bob@example.org>\r\nDATA\r\n")
                    while not answers.readline().startswith(b"354"):
                        pass
                    client.sendall(text + end)
                time.sleep(2)

            with self.subTest(end=end):
                self.check_memory(take)
            self.server.stop()

    def test_large_searches_take_little_memory(self):
        port = free_ports(1)[0]
        self.start({"ldap": {"enabled": True, "ports": port}})
        self.server.ports["ldap"] = port
        request = b"\x05\x00" * 51_000
        for head in b"\x02\x01\x01\x63\x84", b"\x30\x84":  # a search, in a message
            request = head + len(request).to_bytes(4, "big") + request

        def take(held):
            for _ in range(49):
                self.connect(held, service="ldap").sendall(request)
            time.sleep(2)

        self.check_memory(take)

    # --- Connections

    def test_senders_whose_name_servers_are_silent_keep_nobody_out(self):
        with contextlib.ExitStack() as held:
            names = held.enter_context(socket.create_server(("127.0.0.1", 0)))
            names.settimeout(LIMIT)
            self.start({"smtp": {"maxconnections": 20, "usespam": True, "usespf": True, "usedns": True,
                                 "dns": f"127.0.0.1:{names.getsockname()[1]}"}})
            for number in range(20):
                self.connect(held).sendall(b"HELO x\r\nMAIL FROM:<x@n%d.example>\r\nRCPT TO:<ann@example.org>\r\n" % number)
            for _ in range(20):
                held.enter_context(names.accept()[0])
            for client in OTHER, GREEDY:
                self.smtp(client).close()

    def check_greetings(self, service, addresses, work):
        """Each of 60 connections is always at work, and comes again when it was ended; there is room for no more."""
        self.start({"mailserver": {"usebindips": True, "bindips": "127.0.0.1", "usemaxconnectionsperip": True,
                                   "maxconnectionsperip": 60 // len(addresses)}, service: {"maxconnections": 60}})
        over, busy = threading.Event(), set()
        self.addCleanup(over.set)

        def keep_working(number):
            end = time.monotonic() + 60
            while not over.is_set() and time.monotonic() < end:
                with contextlib.suppress(OSError, EOFError), contextlib.ExitStack() as held:
                    client = self.connect(held, addresses[number % len(addresses)], service)
                    answers = held.enter_context(client.makefile("rb"))

                    def ask(text, answer):
                        client.sendall(text)
                        while not (line := answers.readline()).startswith(answer):
                            if not line or over.is_set():
                                raise EOFError
                    ask(b"", b"")
                    for _ in work(ask):
                        busy.add(number)
                over.wait(0.05)

        for number in range(60):
            threading.Thread(target=keep_working, args=(number,), daemon=True).start()
        wait_until(lambda: len(busy) == 60, "all connections at work")
        greeted = dict.fromkeys((OTHER, addresses[0]), 0)
        for client in [*greeted] * 50:
            with contextlib.suppress(OSError), contextlib.ExitStack() as held:
                greeted[client] += self.connect(held, client, service).recv(100)[:4] in (b"220 ", b"* OK")
        for client, times in greeted.items():
            self.assertGreaterEqual(times, 48, client)
        for client in greeted:
            self.send_and_receive(f"from {client}", client)

    def test_a_user_with_all_connections_at_work_keeps_nobody_out(self):
        def read(ask):
            ask(b"a LOGIN ann@example.org secret\r\n", b"a OK")
            search = b"a NOOP\r\n" * 50 + b"b SEARCH TEXT hello\r\n"
            ask(b"a SELECT INBOX\r\n" + search, b"a OK")
            while True:
                ask(search, b"b OK")  # the next one waits already
                yield
        self.check_greetings("imap4", [GREEDY], read)

    def send_mails(self, ask, login=b""):
        ask(b"EHLO x\r\n", b"250 ")
        if login:
            ask(b"AUTH PLAIN " + login + b"\r\n", b"235")
        envelope = b"MAIL FROM:<ann@example.org>\r\nRCPT TO:<ann@example.org>\r\nDATA\r\n"
        ask(envelope, b"354")
        while True:
            ask(b"Subject: noise\r\n\r\nHello\r\n.\r\n" + envelope, b"354")
            yield

    def test_a_user_who_always_mails_himself_keeps_nobody_out(self):
        login = base64.b64encode(b"\0ann@example.org\0secret")
        self.check_greetings("smtp", [GREEDY], lambda ask: self.send_mails(ask, login))

    def test_strangers_who_always_send_keep_nobody_out(self):
        self.check_greetings("smtp", [f"127.0.2.{number}" for number in range(1, 11)], self.send_mails)

    def test_endless_mails_of_linked_domains_keep_no_mail_out(self):
        linked = [f"made{number}.example" for number in range(5)]
        users = [(domain, f"user{number}") for domain in linked for number in range(12)]

        def prepare(server):
            def add(file, sections):
                with open(server.config / "accounts" / file, "a", newline="") as end:
                    end.write(settings_files.text_of({"-": [{"enabled": True} | section for section in sections]}))
            add("domains.ini", [{"domain": domain, "dir": f"config\\accounts\\{domain}\\", "usedomainadmins": True, "domainadmins": "user0",
                                 "usemultidomainadmin": True, "multidomainadmin": ";".join(linked)} for domain in linked])
            add("users.ini", [{"domain": domain, "user": user, "pass": "secret", "ingroup": "<Default>",
                               "dir": f"config\\accounts\\{domain}\\{user}\\"} for domain, user in users])

        self.start({"smtp": {"maxconnections": 60}}, prepare)
        with contextlib.ExitStack() as held:
            for domain, user in users:
                session = self.smtp()
                held.callback(session.close)
                session.login(f"{user}@{domain}", "secret")
                for command in "MAIL FROM:<>", "RCPT TO:<ann@example.org>", "DATA":
                    self.assertIn(session.docmd(command)[0], (250, 354))
            outside = [self.smtp(OTHER) for _ in range(20)]
            for session in outside:
                session.sendmail("x@far.example", ["ann@example.org"], "Subject: Hello\r\n\r\nHello\r\n")
                session.close()
        self.server.wait_for_log("smtp", " gave way, ")

    # --- Logs

    def test_who_connects_again_and_again_fills_no_log(self):
        self.start()
        for _ in range(1000):
            with self.smtp() as session:
                session.putcmd("HELO", "x" * 400)
                session.getreply()
        with self.smtp() as session, self.assertRaises(smtplib.SMTPAuthenticationError):
            session.login("ann@example.org", "guessed")
        self.send_and_receive("Hello", GREEDY)
        self.send_and_receive("Hello again", OTHER)
        lines = [line for line in self.server.log("smtp").splitlines() if f" {GREEDY} -> " in line]
        self.assertLess(len(lines), 150)
        self.assertTrue(any("Failed: Action=[Login]" in line for line in lines))
        self.assertEqual(sum("Complete Email Transaction" in line for line in lines), 1)
        self.assertTrue(f" {OTHER} -> Success: Action=[Received Hello]" in self.server.log("smtp"))
        self.server.wait_for_log("smtp", " times more", 70)

    # --- Mailing lists

    def test_strangers_silence_no_list(self):
        def prepare(server):
            settings_files.write(server.config / "accounts/mailinglists.ini", {"-": {
                "domain": "example.org", "enabled": True, "user": "list", "file": "config\\accounts\\list.ini",
                "triggertext": ""}})
            settings_files.write(server.config / "accounts/list.ini", {"addresses": {"-": "ann@example.org"}})

        self.start(prepare=prepare)
        with self.smtp() as session:
            for _ in range(110):
                with contextlib.suppress(smtplib.SMTPRecipientsRefused, smtplib.SMTPDataError):  # enough for today
                    session.sendmail("x@far.example", ["list@example.org"], "Subject: noise\r\n\r\nHello\r\n")
        wait_until(lambda: self.server.subjects("ann")["noise"] == 100, "the noise")
        with self.smtp(OTHER, "bob") as session:
            session.sendmail("bob@example.org", ["list@example.org"], "Subject: News\r\n\r\nHello\r\n")
        wait_until(lambda: self.server.subjects("ann")["News"], "the news")

    # --- Scanners

    def test_mails_that_take_long_to_scan_hold_up_nobody_else(self):
        scanner = {"enabled": True, "name": "Slow", "application": "/bin/sh", "arguments": 'slow.sh "%s"', "returnvalue": "1",
                   "actions": {"-": {"type": 201, "bool": True}}}
        self.start({"antivirusfiltering": {"enabled": True, "maxsimultaneousscans": 4, "antivirusscanners": {"-": scanner}}},
                   lambda server: (server.folder / "slow.sh").write_text("sleep 1"))
        part = "--b\r\nContent-Disposition: attachment; filename=a.txt\r\n\r\nHello\r\n"
        with self.smtp() as session:
            for parts in (45, 45, 45, 45, 10, 10, 10, 10):
                session.sendmail("x@far.example", ["bob@example.org"],
                                 "Content-Type: multipart/mixed; boundary=b\r\n\r\n" + part * parts + "--b--\r\n")
        for client in OTHER, GREEDY:
            self.send_and_receive(f"from {client}", client, 10)

    # --- Remote mailboxes

    def test_mailboxes_that_drip_leave_places_for_others(self):
        with contextlib.ExitStack() as held:
            listener = held.enter_context(socket.create_server(("127.0.0.1", 0)))
            connections = []

            def serve():
                with contextlib.suppress(OSError):
                    while True:
                        client = held.enter_context(listener.accept()[0])
                        client.sendall(b"+OK")  # and nothing more
                        connections.append(client)

            threading.Thread(target=serve, daemon=True).start()
            mailbox = {"host": "127.0.0.1", "password": "x"}

            def prepare(server):
                port = listener.getsockname()[1]
                accounts = server.config / "accounts/example.org"
                settings_files.write(accounts / "ann/pop3retr.ini", {"-": [
                    mailbox | {"port": port, "user": f"u{number}"} for number in range(30)]})
                settings_files.write(accounts / "bob/pop3retr.ini", {"-": mailbox | {
                    "port": server.ports["pop3"], "user": "nobody@example.org"}})

            self.start({"pop3retr": {"enabled": True}}, prepare)
            for user in "ann", "bob":
                with self.connect(held, service="pop3") as client:
                    client.sendall(f"USER {user}@example.org\r\nPASS secret\r\nSTAT\r\n".encode())
                    answers = client.makefile("rb")
                    while not answers.readline().endswith(b" 0\r\n"):
                        pass
            self.server.wait_for_log("pop3retr", "Login details rejected", 20)
            self.assertEqual(len(connections), 5)

    # --- Other servers

    def test_nobody_fills_the_queue_for_others(self):
        def prepare(server):
            settings_files.write(server.config / "accounts/example.org/ann/delivery.ini", {
                "redirection": {"enabled": True, "redirections": {"-": "ann@far.example"}}})

        nobody = {"method": 1, "relayhost": "127.0.0.1", "relayport": free_ports(1)[0]}
        self.start({"outmail": {"route": nobody, "maxqueuesize": 50}}, prepare)

        def fill(session, sender, recipient):
            with self.assertRaises(smtplib.SMTPRecipientsRefused) as refused:
                for _ in range(200):
                    session.sendmail(sender, [recipient], "Subject: noise\r\n\r\nHello\r\n")
                    time.sleep(0.02)
            self.assertEqual(refused.exception.recipients[recipient][0], 452)

        with self.smtp() as session:
            fill(session, "x@far.example", "ann@example.org")
        with self.smtp(OTHER, "bob") as session:
            fill(session, "bob@example.org", "friend@far.example")
            session.sendmail("bob@example.org", ["bob@example.org"], "Subject: Hello\r\n\r\nHello\r\n")
        with self.smtp(OTHER, "ann") as session:
            session.sendmail("ann@example.org", ["friend@far.example"], "Subject: Hello\r\n\r\nHello\r\n")

    def test_a_host_that_drips_holds_up_nobody_elses_mail(self):
        def prepare(server):
            settings_files.write(server.config / "accounts/example.org/ann/delivery.ini", {
                "autoresponses": {"enabled": True, "subject": "Away", "body": "Until Monday"}})

        with contextlib.ExitStack() as held:
            names = held.enter_context(NameServer())
            names.mx("friends.example", 10, "127.0.0.51")
            for number in range(260):
                names.mx(f"n{number}.example", 10, "127.0.0.50")
            try:
                dripping = held.enter_context(socket.create_server(("127.0.0.50", 25), backlog=300))
                good = held.enter_context(socket.create_server(("127.0.0.51", 25)))
            except OSError as error:
                self.skipTest(f"port 25 is not free: {error}")
            clients, arrived = [], threading.Event()

            def accept():
                with contextlib.suppress(OSError):
                    while True:
                        clients.append(held.enter_context(dripping.accept()[0]))

            def drip():
                while dripping.fileno() >= 0:
                    for client in list(clients):
                        with contextlib.suppress(OSError):
                            client.sendall(b"220-Wait\r\n")
                    time.sleep(2)

            def take():
                with contextlib.suppress(OSError), good.accept()[0] as client, client.makefile("rb") as lines:
                    client.sendall(b"220 Hello\r\n")
                    for line in lines:
                        client.sendall(b"354 Go on\r\n" if line.startswith(b"DATA") else
                                       b"250 OK\r\n" if re.match(b"EHLO|MAIL|RCPT|\\.\r", line) else b"")
                        if line == b".\r\n":
                            return arrived.set()

            for work in accept, drip, take:
                threading.Thread(target=work, daemon=True).start()
            self.start({"outmail": {"enabled": True, "route": {"usedns": True, "dns": names.address}}}, prepare)
            with self.smtp() as session:
                for number in range(260):
                    session.sendmail(f"x@n{number}.example", ["ann@example.org"], "Subject: noise\r\n\r\nHello\r\n")
            wait_until(lambda: len(clients) >= 20, "the greedy answers")
            with self.smtp(OTHER, "bob") as session:
                session.sendmail("bob@example.org", ["friend@friends.example"], "Subject: Hello\r\n\r\nHello\r\n")
            self.assertTrue(arrived.wait(20))


if __name__ == "__main__":
    run_tests()
