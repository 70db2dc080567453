"""What mail and commands that are made to be costly take of the running server: memory at the peak, and processor time
for each byte beside that for ordinary mail.

    python3 bench/odd_mail_bench.py build/release/src/programs
"""
import contextlib
import imaplib
import pathlib
import re
import smtplib
import socket
import sys

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "tests" / "end_to_end"))
from mail_server import MailServer, wait_until  # noqa: E402

MB = 1_000_000
ANN = "ann@example.org"


def field(name, word, size=10_000):
    return name + b":" + (b" " + word * (900 // len(word)) + b"\r\n") * (size // 900)


def parts(part, count):
    return b"Content-Type: multipart/mixed; boundary=b\r\n\r\n" + (b"--b\r\n" + part + b"\r\n") * count + b"--b--\r\n"


def attached(header, count):
    return parts(b"Content-Type: message/rfc822\r\n\r\n" + header, count)


def ordinary():
    return parts(b"Content-Transfer-Encoding: base64\r\n\r\n" + (b"A" * 76 + b"\r\n") * 250_000, 1)


MAILS = {
    "ordinary": ordinary,
    "attached addresses": lambda: attached(b"".join(field(n, b"a,", 2700) for n in (b"To", b"Cc", b"Bcc")), 1499),
    "attached charsets": lambda: attached(field(b"Subject", b"=?koi8-r?Q?a?==?big5?Q?a?==?gbk?Q?a?==?sjis?Q?a?="), 1400),
    "descriptions": lambda: parts(b"".join(field(b"Content-" + n, b"x") for n in (b"ID", b"MD5", b"Language")), 2900),
    "parameters": lambda: parts(field(b"Content-Type", b"".join(b";a%d=b" % i for i in range(99))), 2000),
    "references": lambda: (b"In-Reply-To: <" + b"x" * 900 + b">\r\n") * 90_000 + b"\r\n",
    "tiny parts": lambda: parts(b"", 2 * MB),
}
STORED = {
    "ordinary": ordinary,
    "attached addresses": lambda: attached(b"".join(field(n, b"a,", 2700) for n in (b"To", b"Cc", b"Bcc")), 240),
    "long structure": lambda: parts(field(b"Content-Description", b"x"), 190),
    "one line": lambda: b"Subject: " + b"x" * 100 * MB + b"\r\n\r\n",
    "tiny fields": lambda: b"To:\r\nb:\r\n" * 5 * MB + b"\r\n",
}
COMMANDS = [
    "FETCH 1 (ENVELOPE BODYSTRUCTURE BODY.PEEK[HEADER] BODY.PEEK[HEADER.FIELDS (To Subject)] BODY.PEEK[1])",
    "FETCH 1 (" + " ".join(["BODYSTRUCTURE"] * 250) + ")",
    "SEARCH OR SUBJECT y TEXT y",
]


@contextlib.contextmanager
def measured(server, costs):
    """Adds the megabytes and the seconds that the main program took meanwhile."""
    process = pathlib.Path(f"/proc/{server.main_pid()}")

    def now(kind):
        ticks = (process / "stat").read_text().rpartition(")")[2].split()[11:13]
        return int(re.search(kind + r":\s*(\d+)", (process / "status").read_text())[1]) / 1000, sum(map(int, ticks)) / 100

    before = now("VmRSS")
    yield
    costs.append([after - earlier for after, earlier in zip(now("VmHWM"), before)])


def receive(mail):
    costs = []
    with MailServer() as server, measured(server, costs):
        with smtplib.SMTP("127.0.0.1", server.ports["smtp"]) as client:
            client.sendmail(ANN, ANN, mail)
        wait_until(lambda: any((server.config / "accounts").glob("*/ann/Inbox/*_*_*.txt")), "delivery")
    return costs[0]


def ask(port, lines, end):
    """Reads all answers without keeping them; answers how many bytes they were."""
    with socket.create_connection(("127.0.0.1", port)) as client:
        client.sendall("".join(line + "\r\n" for line in lines).encode())
        size, last = 0, b""
        while piece := client.recv(MB):
            size, last = size + len(piece), (last + piece)[-1000:]
        assert end in last, last
        return size


def read(mail):
    costs = []
    with MailServer() as server:
        with imaplib.IMAP4("127.0.0.1", server.ports["imap4"]) as client:
            client.login(ANN, "secret")
            client.append("Inbox", None, None, mail)
        for command in COMMANDS:
            with measured(server, costs):
                ask(server.ports["imap4"], [f"a LOGIN {ANN} secret", "b EXAMINE Inbox", "c " + command, "d LOGOUT"], b"c OK")
        with measured(server, costs):
            ask(server.ports["pop3"], [f"USER {ANN}", "PASS secret", "RETR 1", "QUIT"], b"\r\n.\r\n")
    return costs


def main():
    usual = None
    for name, make in MAILS.items():
        mail = make()
        memory, seconds = receive(mail)
        usual = usual or seconds / len(mail)
        print(f"SMTP, {len(mail) // MB} MB of {name}: {memory:.0f} MB, {seconds / len(mail) / usual:.1f} times the time")
    for name, make in STORED.items():
        mail = make()
        costs = ", ".join(f"{memory:.0f} MB in {seconds:.2f} s" for memory, seconds in read(mail))
        print(f"all items, 250 structures, SEARCH and RETR, {len(mail) // MB} MB of {name}: {costs}")


if __name__ == "__main__":
    main()
