"""Sends mail to the SMTP service with clients that other people wrote."""
import base64
import hmac
import pathlib
import smtplib
import socket
import ssl
import subprocess
import sys

BODY = ("Subject: =?utf-8?B?w4Q=?=\r\nDate: Mon, 1 Jan 2024 10:00:00 +0000\r\nMessage-ID: <1@client>\r\n\r\n"
        "Grüße\r\n.\r\n..two\r\n").encode()
TRUSTING = ssl._create_unverified_context()  # the certificate is the server's own
LOGIN = ("ann@example.com", "secret")


class Server:
    def __init__(self, program):
        self.process = subprocess.Popen([program], stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        self.port, self.tls_port = map(int, self.process.stdout.readline().split())

    def take_one(self):
        """Sender, number of recipients and text of the only mail that came."""
        self.process.stdin.write("\n")
        self.process.stdin.flush()
        mails = [self.process.stdout.readline().split(" ", 2) for _ in range(int(self.process.stdout.readline()))]
        assert len(mails) == 1, mails
        sender, recipients, path = mails[0]
        return sender, int(recipients), pathlib.Path(path.rstrip("\n")).read_bytes()

    def expect(self, sender, recipients, body=BODY):
        got = self.take_one()
        assert got[:2] == (sender, recipients), got
        assert got[2].startswith(b"Received: from ") and got[2].endswith(b"\r\n" + body), got[2]


def send_after_login(server, client, mechanism=None, initial_response=True):
    recipients = [f"user{i}@other.org" for i in range(100)]
    with client:
        client.ehlo("client")
        client.user, client.password = LOGIN
        answers = {
            "PLAIN": client.auth_plain,
            "LOGIN": client.auth_login,
            "CRAM-MD5": client.auth_cram_md5,
            "CRAM-SHA1": lambda challenge=None: None if challenge is None else
            LOGIN[0] + " " + hmac.new(LOGIN[1].encode(), challenge, "sha1").hexdigest(),
        }
        if mechanism:
            client.auth(mechanism, answers[mechanism], initial_response_ok=initial_response)
        else:
            client.login(*LOGIN)
        assert client.sendmail("ann@example.com", recipients, BODY, ["BODY=8BITMIME"]) == {}
    server.expect("ann@example.com", 100)


def send_pipelined(server):
    commands = b"EHLO client\r\nMAIL FROM:<eve@other.org>\r\n" + b"RCPT TO:<ann@example.com>\r\n" * 3 + \
        b"RCPT TO:<no@example.com>\r\nDATA\r\n" + b"Subject: x\r\n\r\n.\r\nNOOP\r\nQUIT\r\n"
    with socket.create_connection(("127.0.0.1", server.port)) as connection:
        connection.sendall(commands)
        replies = connection.makefile("rb").read().decode().splitlines()
    codes = [reply[:3] for reply in replies if reply[3:4] == " "]
    assert codes == ["220", "250", "250", "250", "250", "250", "530", "354", "250", "250", "221"], replies
    server.expect("eve@other.org", 1, b"Subject: x\r\n\r\n")


def inject_before_tls(server):
    """What an attacker adds behind STARTTLS must not be run as if the client had said it under TLS."""
    with socket.create_connection(("127.0.0.1", server.port)) as connection:
        connection.recv(1000)
        connection.sendall(b"STARTTLS\r\nNOOP\r\n")
        assert connection.recv(1000) == b"220 Starting TLS...\r\n"
        with TRUSTING.wrap_socket(connection) as secure:
            secure.sendall(b"EHLO client\r\n")
            lines = b""
            while not lines.endswith(b"250 OK\r\n"):
                lines += secure.recv(1000)
            assert lines.startswith(b"250-example.com\r\n") and b"STARTTLS" not in lines, lines


def send_with_programs(server):
    mail = ["--mail-from", "ann@example.com", "--mail-rcpt", "x@other.org", "--upload-file", "-"]
    curl = ["curl", "--silent", "--show-error", "--insecure", "--user", ":".join(LOGIN)]
    for address in ([f"smtp://127.0.0.1:{server.port}", "--ssl-reqd"], [f"smtps://127.0.0.1:{server.tls_port}"]):
        subprocess.run(curl + address + mail, input=BODY, check=True)
        server.expect("ann@example.com", 1)
    subprocess.run(["swaks", "--server", "127.0.0.1", "--port", str(server.port), "--tls", "--pipeline",
                    "--auth", "CRAM-MD5", "--auth-user", LOGIN[0], "--auth-password", LOGIN[1],
                    "--from", "ann@example.com", "--to", "x@other.org,y@other.org", "--data", "-", "--silent", "2"],
                   input=b"Subject: x\r\n\r\nHi\r\n", check=True)
    assert server.take_one()[:2] == ("ann@example.com", 2)


def main():
    server = Server(sys.argv[1])
    for mechanism in ("PLAIN", "LOGIN", "CRAM-MD5", "CRAM-SHA1"):
        send_after_login(server, smtplib.SMTP("127.0.0.1", server.port), mechanism, "CRAM" not in mechanism)
    send_after_login(server, smtplib.SMTP("127.0.0.1", server.port), "LOGIN", False)
    starting = smtplib.SMTP("127.0.0.1", server.port)
    starting.starttls(context=TRUSTING)
    send_after_login(server, starting)
    send_after_login(server, smtplib.SMTP_SSL("127.0.0.1", server.tls_port, context=TRUSTING))
    send_pipelined(server)
    inject_before_tls(server)
    send_with_programs(server)
    server.process.stdin.close()
    assert server.process.wait(60) == 0


main()
