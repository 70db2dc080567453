"""Compares what the reader sees with Python's parser, in messages with the odd corners that real ones have. Where they
differ the reader must say that there may be more than it sees, so that virus scanners get the whole message."""
import base64
import difflib
import email
import email.header
import hashlib
import pathlib
import quopri
import random
import subprocess
import sys
import tempfile

from odd_messages import FILE, ODD

COUNT = 400


class Writer:
    """One random message. Delimiters are alike on purpose: one is often the beginning of another."""

    def __init__(self, seed):
        self.random = random.Random(seed)
        self.containers = 0

    def maybe(self, chance):
        return self.random.random() < chance

    def text(self):
        words = ["word", "--", "--b", "-- ", "From x", ".", "", "x:y", "=", "ä", "\tq", "--b1x", "--b1--x"]
        return [self.random.choice(words).encode("latin-1" if self.maybe(0.5) else "utf-8")
                for _ in range(self.random.randrange(5))]

    def leaf(self, needs_type):
        kind = self.random.choice(["text/plain", "text/html", "application/x", "Image/PNG"] + [None] * (not needs_type))
        header = [] if kind is None else [b"Content-Type: " + kind.encode() + self.random.choice([b"", b"; charset=utf-8", b";\r\n\tx=\"a;b\""])]
        body = self.text()
        encoding = self.random.choice([None, "base64", "quoted-printable", "8bit"])
        if encoding:
            header.append(b"content-transfer-encoding: " + encoding.encode())
        if encoding == "base64":
            body = base64.encodebytes(b"\r\n".join(body)).split()
        if encoding == "quoted-printable":
            body = quopri.encodestring(b"\n".join(body)).split(b"\n")
        return header, body

    def multipart(self, depth):
        self.containers += 1
        delimiter = b"b" * self.random.randrange(1, 3) + str(self.containers).encode()
        kind = self.random.choice([b"mixed", b"alternative", b"digest", b"related"])
        quote = b'"' if self.maybe(0.5) else b""
        header = [b"Content-Type: multipart/" + kind + b";" + self.random.choice([b" ", b"\r\n "]) + b"boundary=" + quote + delimiter + quote]
        body = self.text() if self.maybe(0.5) else []
        for _ in range(self.random.randrange(4)):
            for _ in range(2 if self.maybe(0.1) else 1):
                body.append(b"--" + delimiter + self.random.choice([b"", b"", b" \t"]))
            # A digest's parts without a type are messages, and their text here is no header.
            part_header, part_body = self.entity(depth + 1, needs_type=kind == b"digest")
            body += part_header + [b""] + part_body
        if self.maybe(0.7):
            body.append(b"--" + delimiter + b"--")
            body += self.text()
        return header, body

    def entity(self, depth, needs_type=False):
        if depth < 5 and self.maybe(0.5):
            return self.multipart(depth)
        if depth < 5 and self.maybe(0.3):
            header, body = self.message(depth + 1)
            return [b"Content-Type: message/rfc822"], header + [b""] + body
        return self.leaf(needs_type)

    def message(self, depth=0):
        header, body = self.entity(depth)
        fields = [b"Subject: =?utf-8?q?a_?= =?iso-8859-1?B?5A==?= b", "X-Raw: ä".encode("latin-1"), b"To: a@x,\r\n\tb@x"]
        self.random.shuffle(fields)
        return fields[:2] + header + fields[2:], body

    def bytes(self):
        header, body = self.message()
        return b"\r\n".join(header + [b""] + body) + b"\r\n"


def outline(entity, own_id, prefix):
    name = entity.get_filename()
    line = f"{own_id} {entity.get_content_type()}" + (f" {name!r}" if name else "")
    if entity.get_content_type() == "message/rfc822":
        yield line
        yield from message_outline(entity.get_payload(0), own_id + ".")
    elif entity.get_content_maintype() == "multipart":
        yield line
        for number, part in enumerate(entity.get_payload() if entity.is_multipart() else [], 1):
            yield from outline(part, f"{prefix}{number}", f"{prefix}{number}.")
    else:
        content = b"" if entity.is_multipart() else entity.get_payload(decode=True)
        yield f"{line} {hashlib.md5(content).hexdigest()}"


def message_outline(message, prefix=""):
    has_parts = message.get_content_maintype() == "multipart" and message.is_multipart()
    yield from outline(message, prefix + ("0" if has_parts else "1"), prefix)


def main():
    messages = {f"random {seed}": Writer(seed).bytes() for seed in range(COUNT)} | ODD
    with tempfile.TemporaryDirectory() as folder:
        files = [pathlib.Path(folder, f"{number}.eml") for number in range(len(messages))]
        for file, content in zip(files, messages.values()):
            file.write_bytes(content)
        output = subprocess.run([sys.argv[1], *files], stdout=subprocess.PIPE, check=True).stdout.decode()
    seen = []
    for line in output.splitlines():
        if line.startswith("message "):
            seen.append([])
        seen[-1].append(line)
    wrong = 0
    for (name, content), is_seen in zip(messages.items(), seen, strict=True):
        message = email.message_from_bytes(content)
        subject = str(email.header.make_header(email.header.decode_header(message["Subject"])))
        expected = [f"message {subject}", *message_outline(message)]
        has_more = is_seen[-1] == "may have more"
        if has_more:
            is_seen.pop()
        is_known = name not in ODD or any(line.endswith(hashlib.md5(FILE).hexdigest()) for line in is_seen)
        if is_seen == expected and is_known or has_more and name in ODD:
            continue
        wrong += 1
        if wrong <= 3:
            print(name, content.decode("latin-1"), sep="\n")
            print(*difflib.unified_diff(expected, is_seen, "expected", "seen", lineterm=""), sep="\n")
    print(f"{wrong} of {len(messages)} messages differ")
    return 1 if wrong else 0


if __name__ == "__main__":
    sys.exit(main())
