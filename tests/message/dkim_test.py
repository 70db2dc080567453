"""Signs with the server and verifies with an independent library, and the other way round."""
import base64
import itertools
import pathlib
import subprocess
import sys
import tempfile

import dkim
import nacl.signing

HEADER = (b"From: =?utf-8?B?w4Q=?= <a@example.org>\r\nTO:  b@example.org,\r\n\t \t  c@example.org  \r\n"
          b"Subject:  two  words \t\r\nX-Empty:\r\nsubject: again\r\nDate:\r\n Mon, 01 Jan 2024 00:00:00 +0000\r\n"
          b"Received: from a" + b" " * 300 + b"\r\n" + b" " * 300 + b"b\r\nMessage-ID: <1@example.org>\r\n")
BODIES = {
    "empty": b"",
    "only empty lines": b"\r\n\r\n",
    "only blanks": b" \t\r\n",
    "text": b"line\r\n",
    "trailing empty lines": b"line\r\n\r\n\r\n",
    "trailing line of blanks": b"line\r\n \t \r\n",
    "blanks everywhere": b"  a \t b  \r\n\t\r\n\r\n c\t\r\n",
    "8-bit and odd control characters": b"\xc3\xa4\x0b \x0c x\xff\r\n",
    "several buffers": b"0123456789 \t0123456789 \r\n\r\n" * 10000 + b"\r\n" * 70000 + b"end\r\n",
}
VALID, WRONG_BODY, WRONG_SIGNATURE = "11", "8", "9"


class Key:
    def __init__(self, folder, algorithm):
        self.algorithm = algorithm
        self.path = folder / algorithm
        if algorithm == "ed25519-sha256":
            signing_key = nacl.signing.SigningKey.generate()
            self.path.write_bytes(base64.b64encode(bytes(signing_key)))
            public = base64.b64encode(bytes(signing_key.verify_key)).decode()
            self.record = "v=DKIM1; k=ed25519; p=" + public
        else:
            subprocess.run(["openssl", "genrsa", "-traditional", "-out", self.path, "2048"], check=True, capture_output=True)
            public = subprocess.run(["openssl", "rsa", "-in", self.path, "-pubout"], check=True, capture_output=True).stdout
            self.record = "v=DKIM1; h=sha1:sha256; k=rsa; p=" + "".join(public.decode().splitlines()[1:-1])


def main():
    peer = sys.argv[1]
    failures = []
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        messages = {}
        for number, (kind, body) in enumerate(BODIES.items()):
            messages[kind] = folder / str(number)
            messages[kind].write_bytes(HEADER + b"\r\n" + body)
        keys = [Key(folder, algorithm) for algorithm in ("rsa-sha256", "ed25519-sha256")]

        for key, form in itertools.product(keys, ("simple", "relaxed")):
            subprocess.run([peer, "sign", key.algorithm, form, key.path, *messages.values()], check=True)
            for kind, path in messages.items():
                signed = pathlib.Path(f"{path}.signed").read_bytes()
                if not dkim.verify(signed, dnsfunc=lambda *_, **__: key.record.encode()):
                    failures.append(f"signed by the server: {key.algorithm} {form}, {kind}")

        cases, arguments = [], []
        forms = list(itertools.product((b"simple", b"relaxed"), repeat=2))
        for key, form, (kind, path), length in itertools.product(keys, forms, messages.items(), (False, True)):
            selector = f"k{len(cases)}"
            message = path.read_bytes()
            field = dkim.sign(message, selector.encode(), b"example.org", key.path.read_bytes(), canonicalize=form,
                              signature_algorithm=key.algorithm.encode(), length=length)
            changed = {VALID: message, WRONG_SIGNATURE: message.replace(b"again", b"other"),
                       WRONG_BODY: message.replace(b"\r\n\r\n", b"\r\n\r\nadded\r\n", 1)}
            for expected, text in changed.items():
                if length and expected == WRONG_BODY:
                    continue
                file = folder / f"case{len(cases)}"
                file.write_bytes(field + text)
                cases.append((expected, f"{key.algorithm} {form} {kind}, length {length}"))
                arguments += [f"{selector}._domainkey.example.org", key.record, file]
        results = subprocess.run([peer, "verify", *arguments], check=True, capture_output=True, text=True).stdout.split()
        assert len(results) == len(cases)
        for (expected, case), result in zip(cases, results):
            if result != expected:
                failures.append(f"signed elsewhere: {case}: {result}, not {expected}")
    print("\n".join(failures) or f"{len(cases)} signatures agree")
    return 1 if failures else 0


sys.exit(main())
