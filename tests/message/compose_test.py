"""Reads what the server composes and converts with Python's parser, which names every defect."""
import email
import email.policy
import pathlib
import subprocess
import sys
import tempfile

TEXT = ("Hello =3D wörld \x7f\t.\r\n\r\n--\r\n.\r\nFrom me\r\n" + "long " * 300 + "end\r\nŸ" * 40).encode()
MAIL = b"Subject: stored\r\nX: " + b"y" * 990 + b"\r\n\r\n\xe4 stored body\r\n"
LEAVES = {
    "text": ["text/plain"],
    "alternative": ["text/plain", "text/html"],
    "mixed": ["text/plain", "text/html", "application/octet-stream", "text/plain"],
    "report": ["text/plain", "text/plain"],
    "stripped": ["text/plain", "text/html", "text/plain", "text/plain"],
    "signed": ["text/plain", "text/html", "application/octet-stream", "text/plain"],
}


def check(kind, message):
    assert not [part.defects for part in message.walk() if part.defects], "defects"
    for name, value in message.items():
        assert not value.defects, f"{name}: {value.defects}"
    assert not message["X-Evil"], "a header line came in with the subject"
    assert message["Subject"] == ("[list] " if kind == "signed" else "") + "SmørrebrødX-Evil: 1", message["Subject"]
    assert [a.display_name for a in message["From"].addresses] == ['Me "O\\Neil"'], message["From"]
    assert [a.addr_spec for a in message["To"].addresses] == ["you@example.org", "third@example.org"]
    assert message["X-Long"].replace(" ", "") == "x" * 3000 + "y" * 900

    leaves = [part for part in message.walk() if not part.is_multipart()]
    assert [part.get_content_type() for part in leaves] == LEAVES[kind], [part.get_content_type() for part in leaves]
    body = leaves[0].get_payload(decode=True)
    assert body.startswith(TEXT), body
    assert b"signature" in body or kind != "signed"
    if kind in ("mixed", "signed"):
        assert leaves[2].get_payload(decode=True) == TEXT
        assert leaves[2].get_filename() == 'a \\"b".bin', leaves[2].get_filename()
        assert leaves[3].get_payload(decode=True).startswith(b"\xe4 stored body")
    if kind == "report":
        assert "Original-Message-ID" in leaves[1]
    if kind == "stripped":
        assert leaves[2].get_content().startswith("\ta b.bin"), leaves[2].get_content()


def main():
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        (folder / "body").write_bytes(TEXT)
        (folder / "stored").write_bytes(MAIL)
        subprocess.run([sys.argv[1], folder / "made", folder / "body", folder / "stored"], check=True)
        for kind in LEAVES:
            content = (folder / "made" / kind).read_bytes()
            assert max(map(len, content.split(b"\r\n"))) <= 998 and b"\n" not in content.replace(b"\r\n", b"")
            try:
                check(kind, email.message_from_bytes(content, policy=email.policy.default))
            except AssertionError:
                print(f"--- {kind}\n{content.decode('latin-1')}")
                raise
    print(f"{len(LEAVES)} messages are sound")


main()
