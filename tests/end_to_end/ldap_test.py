"""OpenLDAP's clients look up people in the directories that the running server has compiled."""
import base64
import re
import socket
import subprocess
import time
import unittest

from mail_server import LIMIT, MailServer, free_ports, run_tests, wait_until
import settings_files  # the line above tells where it is


class Directory(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.port, cls.tls_port = free_ports(2)
        databases = [
            {"name": "staff", "domains": "example.org", "filepath": "config\\ldap\\staff.ldap"},
            {"name": "board", "groups": "Board", "sharedaddressbooks": "Partners", "usepass": True, "pass": "sécret",
             "filepath": "config\\ldap\\board.ldap"}]
        cls.server = MailServer({"ann": "secret", "bob": "other"}, {"ldap": {
            "enabled": True, "ports": cls.port, "usesslimplicit": True, "sslports": cls.tls_port, "sslcertificate": "x",
            "usedefault": True, "default": "staff", "useautocompile": True, "autocompileintervalmins": 1,
            "useblockedips": True, "blockedips": "127.0.0.2", "dbs": {"-": databases}}})
        accounts = cls.server.config / "accounts"
        users = accounts / "users.ini"
        users.write_bytes(users.read_bytes().replace(b"<Default>", b"Board", 1))
        settings_files.write(accounts / "groups.ini", {"-": [{"group": "Board"}]})
        settings_files.write(accounts / "addressbooks.ini", {"-": [{"name": "Partners", "book": {"-": [
            {"commonname": "Pat Smith", "userid": "pat", "domaincomponent": "example.net"}]}}]})
        settings_files.write(accounts / "example.org/ann/personal.ini", {"commonname": "Ann Müller", "surname": "Müller"})
        settings_files.write(accounts / "example.org/bob/personal.ini", {"surname": "Smith"})
        cls.enterClassContext(cls.server)
        wait_until((cls.server.config / "ldap/board.ldap").exists, "the first compile", 3 * LIMIT)

    def run_client(self, program, *arguments, given=""):
        return subprocess.run([program, "-x", "-H", f"ldap://127.0.0.1:{self.port}", *arguments], input=given,
                              capture_output=True, text=True, timeout=LIMIT)

    def names(self, *arguments):
        found = self.run_client("ldapsearch", "-LLL", "-b", "", *arguments, "cn")
        self.assertEqual(found.returncode, 0, found.stderr)
        return [base64.b64decode(name).decode() if encoded else name
                for encoded, name in re.findall(r"^cn:(:?) (.*)$", found.stdout, re.MULTILINE)]

    def test_finds_people_as_mail_programs_ask(self):
        typed = "(|(cn=*{0}*)(mail=*{0}*)(sn=*{0}*)(givenName=*{0}*))".format
        self.assertEqual(self.names(typed("müller")), ["Ann Müller"])
        self.assertEqual(self.names("-D", "Staff", f"(&(mail=*){typed('smith')})"), ["bob"])
        self.assertEqual(self.names("-D", "board", "-w", "sécret", "(objectClass=*)"), ["Ann Müller", "Pat Smith"])
        self.assertEqual((self.server.config / "ldap/board.ldap").stat().st_mode & 0o077, 0)

    def test_a_wrong_password_costs_time(self):
        start = time.monotonic()
        self.assertEqual(self.run_client("ldapsearch", "-D", "board", "-w", "guess").returncode, 49)
        self.assertGreater(time.monotonic() - start, 4.9)

    def test_nothing_is_changed(self):
        self.assertEqual(self.run_client("ldapadd", given="dn: cn=x\ncn: x\n").returncode, 2)
        self.assertEqual(self.run_client("ldapdelete", "cn=x").returncode, 2)
        self.assertEqual(self.names("(uid=ann)"), ["Ann Müller"])

    def test_offers_no_tls(self):
        self.assertNotEqual(self.run_client("ldapsearch", "-ZZ").returncode, 0)
        with self.assertRaises(ConnectionRefusedError):
            socket.create_connection(("127.0.0.1", self.tls_port))

    def test_tells_a_blocked_address_that_it_is_unavailable(self):
        with socket.create_connection(("127.0.0.1", self.port), LIMIT, ("127.0.0.2", 0)) as client:
            self.assertIn(b"\x0a\x01\x35", client.makefile("rb").read())


if __name__ == "__main__":
    run_tests()
