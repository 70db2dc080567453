"""What a mail program reads of its messages over IMAP4, by Python's own client and parser."""
import email
import email.message
import email.policy
import imaplib
import random
import unittest

import mail_server

POLICY = email.policy.SMTP


def plain(text, **headers):
    mail = email.message.EmailMessage(POLICY)
    mail["From"], mail["To"] = "Ann <ann@example.org>", "bob@example.org"
    mail["Date"] = "Fri, 05 Jan 2024 09:08:07 +0100"
    for name, value in headers.items():
        mail[name] = value
    mail.set_content(text)
    return mail


def with_parts():
    """Texts in two forms, a picture in one of them, a file, and two forwarded messages."""
    mail = plain("Grüße.\n", Subject="All sorts")
    mail.add_alternative("<p>Grüße.</p>\n", subtype="html")
    mail.get_payload()[1].add_related(bytes(range(256)), "image", "png", cid="<picture>")
    mail.add_attachment(bytes(range(256)) * 100, "application", "octet-stream", filename='a "b" c.bin')
    mail.add_attachment(plain("A plain one.\n", Subject="First"))
    inner = plain("One with a file.\n", Subject="Second")
    inner.add_attachment(b"abc", "application", "pdf", filename="x.pdf")
    mail.add_attachment(inner)
    return mail


def leaves(part, number=""):
    """The parts as IMAP4 numbers them."""
    if part.get_content_type() == "message/rfc822":
        held = part.get_payload(0)
        number = number or "1"
        yield number, part
        yield from leaves(held, number) if held.is_multipart() else [(number + ".1", held)]
    elif part.is_multipart():
        for i, child in enumerate(part.get_payload(), 1):
            yield from leaves(child, f"{number}.{i}".lstrip("."))
    else:
        yield number or "1", part


def multipart(body, boundary="b"):
    return f"Content-Type: multipart/mixed; boundary={boundary}\n\n{body}"


ODD_MESSAGES = [
    multipart("--b\n\nno end\n--b\n\none end\n\n--b\n\n\n--b\nContent-Type: a/b\n\n\xff\x01\n\n\n--b--\n"),
    multipart("before\n--b \t\nContent-Transfer-Encoding: quoted-printable\n\na=\nb=3D\n\n--b\n\n--bb\n--b-- \nafter"),
    multipart("--b\n" + multipart("--c\n\ninner, never closed\n", "c") + "--b\n\nouter, never closed\n"),
    multipart("--b\n" + multipart("--c\n\nin\n--c--\nafter\n", "c") + "--b\nContent-Type: a/b\n"),
    multipart("no parts at all\n"),
    "Content-Type: message/rfc822\n\nSubject: at the top\n\ntext\n",
    "Content-Type: message/rfc822\n\n" + multipart("--b\nContent-Transfer-Encoding: base64\n\nQUJD\n--b--\n"),
    "Subject: no body",
]

# Each key with what RFC 3501 says of it, for a message with its number, its flags and its parsed text.
KEYS = {
    "ALL": lambda n, flags, mail: True,
    "SEEN": lambda n, flags, mail: "Seen" in flags,
    "UNFLAGGED": lambda n, flags, mail: "Flagged" not in flags,
    "KEYWORD Done": lambda n, flags, mail: False,
    "UNKEYWORD Done": lambda n, flags, mail: True,
    "2": lambda n, flags, mail: n == 2,
    "1,4:5": lambda n, flags, mail: n in (1, 4, 5),
    "9:*": lambda n, flags, mail: n == 6,
    "UID {2}:{4}": lambda n, flags, mail: 2 <= n <= 4,
    "SUBJECT sub": lambda n, flags, mail: "sub" in mail["Subject"].lower(),
    "SUBJECT 2024": lambda n, flags, mail: "2024" in mail["Subject"],
    'SUBJECT "list (a)"': lambda n, flags, mail: "list (a)" in mail["Subject"],
    "FROM from": lambda n, flags, mail: False,
    'CC ""': lambda n, flags, mail: "Cc" in mail,
    'HEADER X-Mark ""': lambda n, flags, mail: "X-Mark" in mail,
    "HEADER x-mark two": lambda n, flags, mail: "two" in mail.get_all("X-Mark", []),
    "BODY odd": lambda n, flags, mail: "odd" in mail.get_payload(),
}


def random_key(chance, depth=0):
    """Its text, and its meaning."""
    kind = chance.choice(["key", "NOT", "OR", "list"]) if depth < 4 else "key"
    if kind == "key":
        return chance.choice(list(KEYS.items()))
    count = {"NOT": 1, "OR": 2, "list": chance.randint(1, 3)}[kind]
    texts, meanings = zip(*(random_key(chance, depth + 1) for _ in range(count)))
    join = {"NOT": lambda answers: not any(answers), "OR": any, "list": all}[kind]
    text = f"({' '.join(texts)})" if kind == "list" else f"{kind} {' '.join(texts)}"
    return text, lambda *message: join(meaning(*message) for meaning in meanings)


class Fetch(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.server = cls.enterClassContext(mail_server.MailServer())

    def setUp(self):
        self.client = imaplib.IMAP4("127.0.0.1", self.server.ports["imap4"])
        self.addCleanup(self.client.logout)
        self.client.login("ann@example.org", "secret")
        self.client.create(self.id())
        self.client.select(self.id())

    def append(self, mail):
        data = mail if isinstance(mail, bytes) else mail.as_bytes()
        self.assertEqual(self.client.append(self.id(), None, None, data)[0], "OK")
        self.client.noop()
        return data

    def fetch(self, items, number="1"):
        """The whole answer as one text, literals included."""
        kind, data = self.client.fetch(number, items)
        self.assertEqual(kind, "OK", data)
        return b"".join(b"\r\n".join(piece) if isinstance(piece, tuple) else piece for piece in data if piece)

    def section(self, name, number="1"):
        kind, data = self.client.fetch(number, f"(BODY.PEEK[{name}])")
        self.assertEqual(kind, "OK", data)
        return data[0][1] if isinstance(data[0], tuple) else None

    def test_parts_are_what_was_sent(self):
        sent = with_parts()
        data = self.append(sent)
        self.assertEqual(self.section(""), data)
        self.assertIn(f"RFC822.SIZE {len(data)})".encode(), self.fetch("(RFC822.SIZE)"))
        self.assertEqual(self.section("HEADER") + self.section("TEXT"), data)
        seen = []
        for number, part in leaves(email.message_from_bytes(data, policy=POLICY)):
            read = email.message_from_bytes(self.section(number + ".MIME") + self.section(number), policy=POLICY)
            with self.subTest(number):
                self.assertEqual(read.get_content_type(), part.get_content_type())
                if part.get_content_type() == "message/rfc822":
                    held = part.get_payload(0).as_bytes()
                    self.assertEqual(read.get_payload(0).as_bytes(), held)
                    nested = self.section(number + ".HEADER") + self.section(number + ".TEXT")
                    self.assertEqual(nested, held)
                else:
                    self.assertEqual(read.get_payload(decode=True), part.get_payload(decode=True))
            seen.append(number)
        self.assertEqual(seen, ["1.1", "1.2.1", "1.2.2", "2", "3", "3.1", "4", "4.1", "4.2"])

    def test_parts_of_odd_messages_are_what_python_finds(self):
        for index, text in enumerate(ODD_MESSAGES, 1):
            data = self.append(text.replace("\n", "\r\n").encode("latin-1"))
            structure = self.fetch("(BODYSTRUCTURE)", str(index))
            self.assertNotIn(b"()", structure)
            for number, part in leaves(email.message_from_bytes(data)):
                if part.is_multipart():
                    continue
                with self.subTest(text=text, number=number):
                    content = self.section(number, str(index))
                    self.assertIn(f'" {len(content)} '.encode(), structure)
                    encoding = f"Content-Transfer-Encoding: {part['Content-Transfer-Encoding']}\r\n\r\n"
                    read = email.message_from_bytes(encoding.encode() + content)
                    self.assertEqual(read.get_payload(decode=True), part.get_payload(decode=True))

    def test_an_empty_folder_keeps_the_session(self):
        self.assertEqual(self.client.fetch("1:*", "(FLAGS)")[0], "NO")

    def test_searches_agree_with_a_plain_model(self):
        folder = []
        for n, subject in enumerate(["Submarine", "list (a)", "2024", "parts", "list (a) 2024", "none"], 1):
            mail = plain("odd\n" if n % 2 else "even\n", Subject=subject, **({"Cc": "c@example.org"} if n > 4 else {}))
            for mark in ["one", "two"][:n % 3]:
                mail["X-Mark"] = mark
            self.append(mail)
            flags = " ".join([r"\Seen"] * (n in (2, 3, 6)) + [r"\Flagged"] * (n in (1, 2)))
            self.client.store(str(n), "FLAGS", f"({flags})")
            folder.append((n, flags, mail))
        uids = [None] + self.client.uid("search", None, "ALL")[1][0].decode().split()
        chance = random.Random(1)
        for text, meaning in list(KEYS.items()) + [random_key(chance) for _ in range(500)]:
            expected = " ".join(str(message[0]) for message in folder if meaning(*message))
            self.assertEqual(self.client.search(None, text.format(*uids)), ("OK", [expected.encode()]), text)

    def test_a_message_in_pieces_is_the_whole(self):
        data = self.append(with_parts())
        for section in "", "TEXT", "2", "HEADER":
            whole = self.section(section)
            pieces = b""
            while piece := self.piece(section, len(pieces)):
                pieces += piece
            self.assertEqual(pieces, whole)

    def piece(self, section, start):
        kind, data = self.client.fetch("1", f"(BODY.PEEK[{section}]<{start}.1000>)")
        self.assertIn(f"BODY[{section}]<{start}>".encode(), data[0][0])
        return data[0][1]

    def test_reading_marks_messages_as_seen(self):
        texts = [self.append(plain(f"{i}\n")) for i in range(3)]
        self.section("")
        self.assertNotIn(b"Seen", self.fetch("(FLAGS)", "1:3"))
        self.client.select(self.id(), readonly=True)
        self.client.fetch("1:3", "(RFC822)")
        self.assertNotIn(b"Seen", self.fetch("(FLAGS)", "1:3"))
        self.client.select(self.id())
        for number, text in zip(self.client.search(None, "UNSEEN")[1][0].split()[:2], texts):
            data = self.client.fetch(number, "(RFC822)")[1]
            self.assertEqual(data[0][1], text)
        self.assertEqual(self.client.search(None, "UNSEEN"), ("OK", [b"3"]))

    def test_search(self):
        self.append(plain("The quick brown fox\n", Subject="Animals"))
        self.append(plain("jumps over the lazy dog\n", Subject="More animals", Cc="cat@example.org"))
        self.append(with_parts())
        self.client.store("2", "+FLAGS", r"(\Flagged)")
        cases = {
            "ALL": b"1 2 3",
            '(BODY "QUICK brown")': b"1",
            '(OR SUBJECT "all sorts" (CC cat))': b"2 3",
            "NOT FLAGGED": b"1 3",
            '(FLAGGED SINCE "01-Jan-2024")': b"2",
            "SENTON 5-Jan-2024 LARGER 10000": b"3",
            "2:* UNFLAGGED": b"3",
            "TEXT nowhere": b"",
        }
        for keys, numbers in cases.items():
            with self.subTest(keys):
                self.assertEqual(self.client.search(None, keys), ("OK", [numbers]))
        uids = self.client.uid("search", None, "2:3")[1][0]
        self.assertEqual(self.client.uid("search", None, "UID " + uids.decode().replace(" ", ",")), ("OK", [uids]))
        self.assertEqual(self.client.search("base64", 'SUBJECT "QW5pbWFscw=="'), ("OK", [b"1 2"]))


if __name__ == "__main__":
    mail_server.run_tests()
