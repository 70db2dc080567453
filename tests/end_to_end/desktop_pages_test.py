"""An administrator changes the running server on the settings pages, with the keyboard alone."""
import poplib
import smtplib
import socket
import ssl
import unittest

import dkim

from desktop import STATUS, DesktopServer, Display
from mail_server import LIMIT, OtherServer, free_ports, run_tests, wait_until
from remote_admin_test import Administrator

ANN, BOB = "ann@example.org", "bob@example.net"
SMTP, OUTGOING, CERTIFICATES, MESSAGES = 2, 8, 12, 14  # their places in the tree


class Server(DesktopServer):
    SERVICES = DesktopServer.SERVICES + ("remoteadmin",)


def greeting(port, source="127.0.0.1"):
    """Empty when the server hangs up, or does not listen there."""
    try:
        with socket.create_connection(("127.0.0.1", port), LIMIT, (source, 0)) as connection:
            return connection.makefile().readline()
    except ConnectionError:
        return ""


class Pages(unittest.TestCase):
    def setUp(self):
        self.display = self.enterContext(Display())
        self.keys = self.display.keys
        self.there = self.enterContext(OtherServer({"bob": "secret"}))
        general = {"primarydomain": "example.org", "adminemail": ANN, "adminuser": "admin", "adminpass": "s3cret"}
        settings = {"mailserver": general, "outmail": {"route": self.there.route()}}
        self.server = self.enterContext(Server(self.display, settings=settings))

    def open(self, node, tab=0):
        self.keys(STATUS, "alt+s")
        self.keys("Settings", *["Down"] * node)
        self.keys("Settings", "Tab", *["Right"] * tab)

    def save_and_close(self):
        self.keys("Settings", "Escape")
        self.keys("Unsaved changes", "Return")
        self.display.wait_until_gone("Settings")

    def make_certificate(self):
        self.open(CERTIFICATES)
        self.keys("Settings", "alt+c")
        self.keys("Create self-signed certificate", ["mail"], "Tab", "Tab", "Tab", "Up", "alt+n",
                  ["localhost\t\tExample\tPost\tSpringfield\tOregon"], "alt+s", "Return")
        self.display.wait_until_gone("Create self-signed certificate")
        self.keys("Settings", "Escape")
        self.display.wait_until_gone("Settings")

    def add_dkim_domain(self):
        """Answers the record that the dialog showed, by way of the clipboard and a text that is saved."""
        self.open(OUTGOING, tab=4)
        self.keys("Settings", "alt+a")
        self.keys("<New DKIM Domain>", "alt+d", ["example.org\tpost"], "alt+g")
        self.keys("Generate DKIM key", "Return")
        self.keys("<New DKIM Domain>", "alt+s", "Tab", "Tab", "ctrl+a", "ctrl+c", "alt+s", "Return")
        self.save_and_close()
        self.open(MESSAGES)
        self.keys("Settings", "alt+t", "ctrl+a", "ctrl+v")
        self.save_and_close()
        (text,) = (self.server.config / "messages").iterdir()
        return text.read_text("utf-8-sig")

    def test_clients_see_each_change_at_once(self):
        old_port, (port,), main = self.server.ports["smtp"], free_ports(1), self.server.main_pid()
        connected = self.enterContext(smtplib.SMTP("127.0.0.1", old_port, timeout=LIMIT))
        connected.login(ANN, "secret")

        self.open(SMTP)
        self.keys("Settings", "alt+p", "ctrl+a", [str(port)])
        self.save_and_close()
        self.assertRegex(greeting(port), "^220 ")
        self.assertEqual(greeting(old_port), "")

        self.make_certificate()
        self.open(SMTP)
        self.keys("Settings", "alt+t", "Tab", "Tab", "space", "alt+c", "Down")
        self.save_and_close()
        with smtplib.SMTP("localhost", port, timeout=LIMIT) as client:
            client.starttls(context=ssl.create_default_context(cafile=self.server.config / "certs" / "mail.crt"))

        self.assertRegex(greeting(port, "127.0.0.9"), "^220 ")
        self.open(SMTP, tab=1)
        self.keys("Settings", "Tab", "space", "alt+a")
        self.keys("<New Blocked IP>", ["127.0.0.9"], "Return")
        self.save_and_close()
        self.assertNotRegex(greeting(port, "127.0.0.9"), "^220 ")
        self.assertRegex(greeting(port), "^220 ")

        record = self.add_dkim_domain()
        connected.sendmail(ANN, BOB, f"From: {ANN}\r\nSubject: Signed\r\n\r\nHello\r\n")
        wait_until(lambda: self.there.subjects("bob"), "the mail at the other server")
        mailbox = poplib.POP3("127.0.0.1", self.there.ports["pop3"], LIMIT)
        mailbox.user("bob")
        mailbox.pass_("secret")
        arrived = b"".join(line + b"\r\n" for line in mailbox.retr(1)[1])
        mailbox.quit()
        published = {b"post._domainkey.example.org.": record.encode()}
        self.assertTrue(dkim.verify(arrived, dnsfunc=lambda name, **_: published[name]))
        self.assertEqual(self.server.main_pid(), main)

        admin = Administrator(self.server)
        smtp = admin.get("smtp")
        self.assertEqual((smtp["ports"], smtp["useSSLExplicit"], smtp["sslCertificate"]), (str(port), True, "mail"))
        self.assertEqual([entry["ip"] for entry in smtp["blockedIPs"]], ["127.0.0.9"])
        (signer,) = admin.get("outmail")["dkims"]
        self.assertEqual((signer["selector"], "v=DKIM1; k=rsa; p=" + signer["publicKey"]), ("post", record))


if __name__ == "__main__":
    run_tests()
