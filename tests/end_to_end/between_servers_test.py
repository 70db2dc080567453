"""A mail travels from one server to another, and word comes back when it does not arrive."""
import asyncio
import contextlib
import poplib
import smtplib
import socket
import threading
import unittest

from mail_server import LIMIT, MailServer, OtherServer, run_tests, settings_files, wait_until

ANN, BOB, NOBODY = "ann@example.org", "bob@example.net", "nobody@example.net"


def inbox(server, user):
    """The texts of all messages; an empty list while there are none."""
    client = poplib.POP3("127.0.0.1", server.ports["pop3"], timeout=LIMIT)
    client.user(user)
    client.pass_("secret")
    texts = [b"\n".join(client.retr(number + 1)[1]).decode() for number in range(client.stat()[0])]
    client.quit()
    return texts


class Provider:
    """One host for many domains, a port for each. It takes every call, and says nothing before it is told to greet."""

    ADDRESS = "127.0.0.2"

    def __init__(self, domains):
        self.domains, self.calls, self.mails = domains, 0, 0
        self._loop, self._greets = asyncio.new_event_loop(), asyncio.Event()
        threading.Thread(target=self._loop.run_forever, daemon=True).start()
        listeners = [socket.create_server((self.ADDRESS, 0), backlog=50) for _ in domains]
        self.routes = [
            {"domain": domain, "route": {"method": 1, "relayhost": self.ADDRESS, "relayport": one.getsockname()[1]}}
            for domain, one in zip(domains, listeners)]
        for one in listeners:
            self._run(asyncio.start_server(self._talk, sock=one))

    def _run(self, work):
        return asyncio.run_coroutine_threadsafe(work, self._loop).result(LIMIT)

    def greet(self):
        self._loop.call_soon_threadsafe(self._greets.set)

    async def _talk(self, reader, writer):
        self.calls += 1
        await self._greets.wait()
        with contextlib.suppress(OSError):
            writer.write(b"220 late\r\n")
            while line := await reader.readline():
                if line.startswith(b"DATA"):
                    writer.write(b"354 go on\r\n")
                    await reader.readuntil(b"\r\n.\r\n")
                    self.mails += 1
                writer.write(b"250 OK\r\n")
        writer.close()


class BetweenServers(unittest.TestCase):
    def test_a_mail_arrives_at_the_other_server_and_a_refusal_comes_back(self):
        with OtherServer({"bob": "secret"}) as there:
            with MailServer({"ann": "secret"}, {"outmail": {"route": there.route()}}) as here:
                with smtplib.SMTP("127.0.0.1", here.ports["smtp"], timeout=LIMIT) as client:
                    client.login(ANN, "secret")
                    client.sendmail(ANN, [BOB, NOBODY, ANN], "Subject: To all\r\n\r\n.Hello\r\n")
                (arrived,) = wait_until(lambda: inbox(there, "bob"), "the mail at the other server")
                self.assertRegex(arrived, r"\nSubject: To all\nDate: .*\nMessage-ID: <\S+@example.org>\n\n\.Hello$")
                self.assertEqual(arrived.count("Received: from "), 2)
                wait_until(lambda: len(inbox(here, "ann")) == 2, "the copy and the notice")
                (notice,) = [text for text in inbox(here, "ann") if not text.endswith("\n.Hello")]
                self.assertIn(NOBODY, notice)
                self.assertNotIn(BOB, notice)

    def test_a_hundred_silent_hosts_hold_up_nobody(self):
        def relay(address, port):
            return {"method": 1, "relayhost": address, "relayport": port}

        # It takes every call and never says a word.
        with OtherServer({"bob": "secret"}) as there, socket.create_server(("", 0), backlog=200) as silence:
            silent = [f"silent{number}.example" for number in range(100)]
            routes = [{"domain": domain, "route": relay(f"127.0.1.{number}", silence.getsockname()[1])}
                      for number, domain in enumerate(silent, 1)]
            outmail = {"route": there.route(), "staticroutes": {"-": routes}}
            with MailServer({"ann": "secret"}, {"outmail": outmail}) as here:
                with smtplib.SMTP("127.0.0.1", here.ports["smtp"], timeout=LIMIT) as client:
                    client.login(ANN, "secret")
                    for domain in silent + silent[:1] * 60:
                        client.sendmail(ANN, [f"x@{domain}"], "Subject: Into the void\r\n\r\n")
                    client.sendmail(ANN, [BOB], "Subject: In time\r\n\r\n")
                wait_until(lambda: inbox(there, "bob"), "the mail at the other server")
                wait_until(lambda: len(list((here.config / "outmail").glob("*.ini"))) == 160, "the others waiting")

    def test_a_busy_provider_gets_all_its_mail_and_holds_up_nobody(self):
        provider = Provider([f"customer{number}.example" for number in range(50)])
        with OtherServer({"bob": "secret"}) as there:
            outmail = {"route": there.route(), "staticroutes": {"-": provider.routes}}
            with MailServer({"ann": "secret"}, {"outmail": outmail}) as here:
                with smtplib.SMTP("127.0.0.1", here.ports["smtp"], timeout=LIMIT) as client:
                    client.login(ANN, "secret")
                    for domain in provider.domains * 6:
                        client.sendmail(ANN, [f"x@{domain}"], "Subject: News\r\n\r\n")
                    wait_until(lambda: provider.calls >= 220, "as many connections as there can be")
                    client.sendmail(ANN, [BOB], "Subject: In time\r\n\r\n")
                wait_until(lambda: inbox(there, "bob"), "the mail at the other server")
                provider.greet()
                wait_until(lambda: provider.mails == 300, "all mail at the provider")

    def test_a_customer_with_hundreds_of_silent_hosts_holds_up_no_other(self):
        # He writes there himself, or has an account that sends on what strangers write.
        for is_sent_on in False, True:
            with self.subTest(is_sent_on=is_sent_on):
                self.play_customer_with_silent_hosts(is_sent_on)

    def play_customer_with_silent_hosts(self, is_sent_on):
        def send(here, account, recipients):
            with smtplib.SMTP("127.0.0.1", here.ports["smtp"], timeout=LIMIT) as client:
                if not is_sent_on:
                    client.login(account, "secret")
                for recipient in recipients:
                    sender, to = ("eve@far.example", account) if is_sent_on else (account, recipient)
                    client.sendmail(sender, [to], "Subject: News\r\n\r\n")

        provider = Provider(["provider.example"])
        with socket.create_server(("", 0), backlog=300) as silence:
            port = silence.getsockname()[1]
            silent = [{"domain": f"silent{number}.example",
                       "route": {"method": 1, "relayhost": f"127.0.1.{number}", "relayport": port}} for number in range(1, 251)]
            here = MailServer({"ann": "secret"}, {"outmail": {"staticroutes": {"-": silent + provider.routes}}})
            domains = {domain: f"config\\accounts\\{domain}\\" for domain in ("example.org", "example.com")}
            settings_files.write(here.config / "accounts/domains.ini", {"-": [
                {"enabled": True, "domain": domain, "dir": folder} for domain, folder in domains.items()]})
            settings_files.write(here.config / "accounts/users.ini", {"-": [
                {"enabled": True, "domain": domain, "user": "ann", "pass": "secret", "dir": f"{folder}ann\\"}
                for domain, folder in domains.items()]})
            to_silence = [f"x@{route['domain']}" for route in silent]
            for domain, recipients in ("example.com", to_silence), ("example.org", ["x@provider.example"]):
                settings_files.write(here.config / f"accounts/{domain}/ann/delivery.ini", {"redirection": {
                    "enabled": is_sent_on, "redirections": {str(place): one for place, one in enumerate(recipients)}}})
            with here:
                send(here, "ann@example.com", to_silence[:1] if is_sent_on else to_silence)
                wait_until(lambda: here.log("outmail").count("Connection accepted.") >= 220, "as many connections as there can be")
                send(here, ANN, ["x@provider.example"] * 5)
                wait_until(lambda: provider.calls >= 5, "all calls to the provider")


if __name__ == "__main__":
    run_tests()
