"""Messages that break the rules, or bend them, each with the same file attached: what they say can be read in two ways."""
import base64

FILE = b"This file is a virus, as far as the tests are concerned.\n"
ENCODED = base64.b64encode(FILE)

ATTACHED = ["Content-Type: application/octet-stream; name=a.exe", "Content-Transfer-Encoding: base64"]
MIXED = "Content-Type: multipart/mixed; boundary=b"


def message(top=(MIXED,), part=ATTACHED, body=ENCODED, before=("--b",), after=("--b--",)):
    """The lines of its header, of the part's header, and those around the part."""
    lines = ["Subject: odd", *top, "", *before, *part, "", body, *after, ""]
    return b"\r\n".join(line if isinstance(line, bytes) else line.encode() for line in lines)


def typed(*fields):
    return message(part=[*fields, "Content-Transfer-Encoding: base64"])


def encoded(*fields, body=ENCODED):
    return message(part=[ATTACHED[0], *fields], body=body)


ODD = {
    "nothing odd": message(),
    # Repeated fields
    "7bit behind base64": encoded("Content-Transfer-Encoding: base64", "Content-Transfer-Encoding: 7bit"),
    "base64 behind 7bit": encoded("Content-Transfer-Encoding: 7bit", "Content-Transfer-Encoding: base64"),
    "a text behind a multipart": message([MIXED, "Content-Type: text/plain"]),
    "a multipart behind a text": message(["Content-Type: text/plain", MIXED]),
    "a text behind a file": typed(ATTACHED[0], "Content-Type: text/plain"),
    "an empty type in front": message(["Content-Type:", MIXED]),
    "two names in two fields": typed(ATTACHED[0], "Content-Disposition: attachment; filename=b.txt",
                                     "Content-Disposition: attachment; filename=c.exe"),
    # Repeated parameters
    "the first boundary is right": message([MIXED + "; boundary=c"]),
    "the second boundary is right": message(["Content-Type: multipart/mixed; boundary=c; BOUNDARY=b"]),
    "a boundary in sections": message(["Content-Type: multipart/mixed; boundary*0=; boundary*1=b"]),
    "a plain and an encoded boundary": message([MIXED + "; boundary*=''c"]),
    "an encoded and a plain boundary": message(["Content-Type: multipart/mixed; boundary*=''b; boundary=c"]),
    "two names": typed(ATTACHED[0] + "; name=b.txt"),
    "a hundred parameters in front": message([
        "Content-Type: multipart/mixed;" + ";".join(f"x{i}=y" for i in range(120)), " ;boundary=b"]),
    # Blanks
    "a blank before the colon of the encoding": encoded("Content-Transfer-Encoding : base64"),
    "a blank before the colon of the type": message(["Content-Type : multipart/mixed; boundary=b"]),
    "a tab before the colon": encoded("Content-Transfer-Encoding\t: base64"),
    "blanks around everything": message(["Content-Type:  multipart/mixed ;  boundary = b "],
                                        ["Content-Type:application/octet-stream;name=a.exe",
                                         "Content-Transfer-Encoding:\t base64 \t"]),
    "blanks inside the type": message(["Content-Type: multipart / mixed; boundary=b"]),
    "blanks behind the delimiters": message(before=["--b \t"], after=["--b-- "]),
    "a line of blanks in the header": message([MIXED, " \t", "X-More: x"]),
    "a name with blanks": typed("Content-Type: application/octet-stream; name=a b.exe"),
    "a folded encoding": encoded("Content-Transfer-Encoding:", " base64"),
    # Comments, quotes and escapes
    "a comment behind the encoding": encoded("Content-Transfer-Encoding: base64 (really)"),
    "a comment before the encoding": encoded("Content-Transfer-Encoding: (really) base64"),
    "a quoted encoding": encoded('Content-Transfer-Encoding: "base64"'),
    "an encoding with a semicolon": encoded("Content-Transfer-Encoding: base64;"),
    "a comment in the type": message(["Content-Type: multipart/mixed (x;y); boundary=b"]),
    "a comment behind the boundary": message([MIXED + " (c)"]),
    "a boundary in a comment": message(["Content-Type: multipart/mixed; (boundary=c;) boundary=b"]),
    "an escape in the boundary": message(['Content-Type: multipart/mixed; boundary="\\b"']),
    "a text behind the quotes": message(['Content-Type: multipart/mixed; boundary=""b']),
    "an open quote": message(['Content-Type: multipart/mixed; boundary="b']),
    "semicolons without parameters": message(["Content-Type: multipart/mixed;;; boundary=b;"]),
    "no subtype": message(["Content-Type: multipart; boundary=b"]),
    # Containers
    "no boundary": message(["Content-Type: multipart/mixed"]),
    "another boundary": message(["Content-Type: multipart/mixed; boundary=c"]),
    "no closing delimiter": message(after=[]),
    "a part behind the closing delimiter": message(before=["--b", "", "text", "--b--", "--b"]),
    "a container with the same boundary": message(before=["--b", MIXED, "", "--b"]),
    "a container whose boundary goes on": message(
        before=["--b", "Content-Type: multipart/mixed; boundary=b-", "", "--b-"], after=["--b---", "--b--"]),
    "a container without a boundary": message(before=["--b", "Content-Type: multipart/mixed", "", "--b"]),
    "an encoded container": message([MIXED, "Content-Transfer-Encoding: base64"]),
    "an attached message": message(before=["--b", "Content-Type: message/rfc822", "", MIXED.replace("=b", "=c"), "", "--c"],
                                   after=["--c--", "--b--"]),
    "an attached message of another kind": message(
        before=["--b", "Content-Type: message/global", "", MIXED.replace("=b", "=c"), "", "--c"], after=["--c--", "--b--"]),
    "an encoded message": message(part=["Content-Type: message/rfc822", "Content-Transfer-Encoding: base64"],
                                  body=base64.b64encode(message())),
    # Headers that end too early, or too late
    "a line that is no field": encoded("What is this", "Content-Transfer-Encoding: base64"),
    "a line that is no field at the top": message(["What is this", MIXED]),
    "an address list without its blank": message(["To: a@example.org,", "b@example.org", MIXED]),
    "no empty line": message(part=ATTACHED[:1], before=["--b", ATTACHED[1]], after=["", ENCODED, "--b--"], body=b""),
    "a CR alone in the header": encoded("X: y\rContent-Transfer-Encoding: base64"),
    "delimiters behind a CR alone": message(
        before=["--b", "", "text\r--b\r" + "\r".join(ATTACHED) + "\r\r" + ENCODED.decode() + "\r--b--"]),
    "a long field": message(["Content-Type: multipart/mixed;", *[" x" + str(i) + "=" + "y" * 900 + ";" for i in range(20)],
                             " boundary=b"]),
    # Contents
    "base64 with foreign characters": encoded(ATTACHED[1], body=ENCODED[:10] + b" *\r\n\r\n!" + ENCODED[10:]),
    "base64 that ends too early": encoded(ATTACHED[1], body=ENCODED.rstrip(b"=")),
    "an encoding that hardly anybody knows": encoded("Content-Transfer-Encoding: x-uuencode",
                                                     body=b"begin 644 a.exe\r\n#0V%T\r\n`\r\nend"),
    "a file in a text": message(part=["Content-Type: text/plain"], body=b"begin 644 a.exe\r\n#0V%T\r\n`\r\nend"),
    "quoted-printable in small letters": encoded("Content-Transfer-Encoding: quoted-printable",
                                                 body=FILE.replace(b"\n", b"=0a").replace(b" a v", b" =\r\na =76")),
}
