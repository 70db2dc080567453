"""Kills a server again and again while mail comes in, and looks whether all that it accepted arrives whole.

    python3 bench/kill_bench.py build/release/src/programs [KILLS]

Every mail goes to a mailbox and to another server. Now and then one is large, up to 80 MB, and the next kills come
while that is routed. A thousand kills take some minutes and up to 2 GB of disk.
"""
import collections
import contextlib
import itertools
import os
import pathlib
import random
import re
import signal
import smtplib
import socketserver
import sys
import threading
import time

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "tests" / "end_to_end"))
from mail_server import LIMIT, MailServer, wait_until  # noqa: E402

KILLS = int(sys.argv[2]) if len(sys.argv) > 2 else 1000
SENDERS, MAILBOXES = 6, ["ann", "bob", "cy"]
LARGE_MB, KILLS_PER_LARGE, QUICK_KILLS = [80, 5, 20], 100, 12
LINE = b"x" * 78 + b"\r\n"


def text_of(number, lines):
    return b"Subject: %d %d\r\n\r\n" % (number, lines) + LINE * lines + b"The end.\r\n"


def number_of(text):
    """None unless the mail is whole."""
    subject = re.search(rb"Subject: (\d+) (\d+)\r\n", text)
    number, lines = map(int, subject.groups()) if subject else (0, 0)
    return number if subject and text.endswith(text_of(number, lines).partition(b"\r\n")[2]) else None


class NextHop(socketserver.ThreadingTCPServer):
    daemon_threads, request_queue_size = True, 100

    class Visit(socketserver.StreamRequestHandler):
        def handle(self):
            with contextlib.suppress(OSError):
                self.wfile.write(b"220 ready\r\n")
                for command in self.rfile:
                    if command == b"DATA\r\n" and not self.take_mail():
                        return
                    self.wfile.write(b"250 OK\r\n")

        def take_mail(self):
            self.wfile.write(b"354 go on\r\n")
            text = bytearray()
            while not text.endswith(b"\r\n.\r\n"):
                if not (piece := self.rfile.read1(1 << 20)):
                    return False
                text += piece
            self.server.arrived.append(number_of(text[:-3]))
            return True

    def __init__(self):
        super().__init__(("127.0.0.1", 0), self.Visit)
        self.arrived = []
        threading.Thread(target=self.serve_forever, daemon=True).start()


class Senders:
    def __init__(self, port):
        self.port, self.numbers, self.accepted, self.ending = port, itertools.count(), set(), threading.Event()
        self.threads = [threading.Thread(target=self.keep_sending, daemon=True) for _ in range(SENDERS)]
        for thread in self.threads:
            thread.start()

    def connect(self):
        client = smtplib.SMTP("127.0.0.1", self.port, "localhost", LIMIT)
        client.login("ann@example.org", "secret")
        return client

    def send(self, client, lines):
        number = next(self.numbers)
        recipients = [f"{random.choice(MAILBOXES)}@example.org", "x@example.net"]
        if not client.sendmail("ann@example.org", recipients, text_of(number, lines)):
            self.accepted.add(number)

    def keep_sending(self):
        while not self.ending.wait(0.02):
            with contextlib.suppress(OSError), self.connect() as client:
                while not self.ending.wait(0.02):
                    self.send(client, random.choice([1, 20, 400, 2000]))

    def end(self):
        self.ending.set()
        for thread in self.threads:
            thread.join()


def kill(server):
    """With its loader, which would wait ever longer before it starts the next one."""
    main = server.main_pid()
    server.loader.kill()
    os.kill(main, signal.SIGKILL)
    server.loader.wait()


def holds_mail(file):
    with contextlib.suppress(FileNotFoundError), open(file, "rb") as spooled:
        return spooled.read(1) != b"-"


def main():
    next_hop = NextHop()
    settings = {
        "mailserver": {"usemailloopprotection": False, "maxaccountsizekb": 100_000_000},
        "outmail": {"maxqueuesize": 1_000_000, "resenddelaymins": 1,
                    "route": {"method": 1, "relayhost": "127.0.0.1", "relayport": next_hop.server_address[1]}}}
    with MailServer(dict.fromkeys(MAILBOXES, "secret"), settings) as server:
        senders, sizes = Senders(server.ports["smtp"]), itertools.cycle(LARGE_MB)
        for count in range(KILLS):
            if count % KILLS_PER_LARGE == 0:
                with contextlib.closing(senders.connect()) as client:
                    senders.send(client, (next(sizes) << 20) // len(LINE))
            time.sleep(random.uniform(0, 0.05 if count % KILLS_PER_LARGE < QUICK_KILLS else 0.4))
            kill(server)
            server.start()
        senders.end()

        def is_quiet():
            return not any(map(holds_mail, server.config.glob("accepted/*.mail"))) and not any(server.config.glob("outmail/*.ini"))

        wait_until(is_quiet, "the end of all deliveries", 600)
        server.stop()
        set_aside = [file.name for file in server.config.glob("*/*.damaged")]
        stored = [number_of(file.read_bytes()) for file in server.config.glob("accounts/*/*/Inbox/*_*_*.txt")]

    print(f"{KILLS} kills, {len(senders.accepted)} mails accepted, {len(set_aside)} set aside")
    is_sound = not set_aside
    for place, numbers in ("in mailboxes", stored), ("at the next server", next_hop.arrived):
        copies = collections.Counter(numbers)
        broken, lost = copies.pop(None, 0), len(senders.accepted - copies.keys())
        print(f"{place}: {lost} lost, {broken} not whole, {sum(n > 1 for n in copies.values())} more than once")
        is_sound = is_sound and not lost and not broken
    sys.exit(0 if is_sound else 1)


if __name__ == "__main__":
    main()
