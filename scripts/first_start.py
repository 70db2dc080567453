"""Gives a new program folder a configuration that serves, and tells once how to use it.

    first_start.py FOLDER [--standard-ports] [--domain=DOMAIN]
"""
import argparse
import contextlib
import ipaddress
import pathlib
import re
import secrets
import socket
import subprocess
import sys

sys.dont_write_bytecode = True  # or a start as root would leave a folder of root's beside this file
import settings_files
from memory import memory_of

MAILBOX, ADMIN = "user", "admin"
ADMIN_PORT = 9000  # it answers this machine alone, whatever the others do
CERTIFICATE = "server"
WEBMAIL_PORT, WEBMAIL_TLS_PORT = 8000, 8100
GUARDED = {"useantihammering": True, "sslcertificate": CERTIFICATE}  # for every service, also one that is still off
# Whoever signs up may be anybody, and call himself anything. He could redirect mail that strangers write in another's
# name, too, and fill the disk.
VISITORS = {"group": "Visitors", "usemaxaccountsizekb": True, "maxaccountsizekb": 100 * 1024,
            "usemaxmailsendsperday": True, "maxmailsendsperday": 50, "usemaxrecipientsperday": True, "maxrecipientsperday": 200,
            "usemaxmailsendsperdaykb": True, "maxmailsendsperdaykb": 100 * 1024,  # it may lie in the queue for days
            "allowownname": False, "allowsmtpauth": False, "allowredirectionwebmailedit": False}
MAIL_SERVICE = GUARDED | {"enabled": True, "usesslexplicit": True, "maxconnections": 1000}  # some 35 KB each


def make_certificate(folder, host):
    """Signed by itself. One that somebody has put there stays; an empty one is what a full disk has left."""
    key, certificate = folder / f"{CERTIFICATE}.key", folder / f"{CERTIFICATE}.crt"
    if all(file.exists() and file.stat().st_size for file in (key, certificate)):
        return
    for level in folder.parent, folder:
        level.mkdir(mode=0o700, parents=True, exist_ok=True)
    subprocess.run(["openssl", "req", "-x509", "-newkey", "rsa:2048", "-noenc", "-days", "3650", "-subj", f"/CN={host[:64]}",
                    "-addext", f"subjectAltName=DNS:{host},DNS:localhost,IP:127.0.0.1",
                    "-addext", "basicConstraints=critical,CA:FALSE", "-addext", "extendedKeyUsage=serverAuth",
                    "-keyout", key, "-out", certificate], check=True, capture_output=True, umask=0o077)


def scans_at_once(memory):
    """A scanner may need a gigabyte, and so may all else together."""
    return max(1, -(-memory // 2**30) - 1)


def domain_name(text):
    label = r"[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?"  # RFC 1035 2.3.4
    if len(text) > 253 or not re.fullmatch(rf"{label}(\.{label})*", text.lower()):
        raise argparse.ArgumentTypeError(f"'{text}' is no domain name")
    return text.lower()


def public_addresses():
    """Those under which others see this machine. One behind a router does not know its own. Nothing is sent."""
    for family, anybody in (socket.AF_INET, "192.0.2.1"), (socket.AF_INET6, "2001:db8::1"):
        with contextlib.suppress(OSError), socket.socket(family, socket.SOCK_DGRAM) as way_out:
            way_out.connect((anybody, 9))
            address = ipaddress.ip_address(way_out.getsockname()[0])
            if address.is_global:
                yield address


def mail_host(domain, machine):
    """The name under which others find the server. That of the machine is as good, where it has one in the domain."""
    return machine.lower() if machine.lower().endswith("." + domain) else f"mail.{domain}"


def dns_records(domain, host, addresses):
    """As a zone file has them."""
    records = [(f"{host}.", "A" if address.version == 4 else "AAAA", address) for address in addresses]
    records = records or [(f"{host}.", "A", "YOUR.ADDRESS")]
    records += [(f"{domain}.", "MX", f"10 {host}."),
                (f"{domain}.", "TXT", '"v=spf1 mx -all"'),
                (f"{host}.", "TXT", '"v=spf1 a -all"'),  # for notices: they have no sender, and are judged by the greeting
                (f"_dmarc.{domain}.", "TXT", '"v=DMARC1; p=none"')]
    width = max(len(name) for name, *_ in records)
    lines = "\n".join(f"    {name:{width}}  IN  {kind:4}  {value}" for name, kind, value in records)
    return f"""
So that others find this server and trust its mail, add these records to the domain's DNS:

{lines}

and ask whoever gives this machine its address to name it {host} (the PTR record). docs/going-live.md says
what each is for, and leads on to the first answer from a large provider.
"""


def main():
    parser = argparse.ArgumentParser(description=__doc__.splitlines()[0])
    parser.add_argument("folder", type=pathlib.Path)
    parser.add_argument("--standard-ports", action="store_true", help="serve everybody on the ports that mail has by custom")
    parser.add_argument("--domain", type=domain_name, help="the domain of its mail; example.org unless another is named")
    arguments = parser.parse_args()
    folder, standard, domain = arguments.folder, arguments.standard_ports, arguments.domain or "example.org"
    if (folder / "config/mailserver.ini").exists():
        if arguments.domain:
            print(f"The server in {folder} has its configuration already: --domain is for a new one.", file=sys.stderr)
        return
    smtp, pop3, imap4 = (587, 110, 143) if standard else (2525, 2110, 2143)  # many homes cannot reach port 25
    mail_service = MAIL_SERVICE | {"usesslimplicit": standard}  # telephones try the ports 465, 993 and 995 first
    password, admin_password = secrets.token_hex(8), secrets.token_hex(8)
    goes_live = standard and arguments.domain
    host = mail_host(domain, socket.getfqdn()) if goes_live else socket.gethostname()
    make_certificate(folder / "config/certs", host)
    (folder / "config/lastversion.ini").write_bytes(b"0\r\n")  # no wizard: its presets would switch services off
    settings_files.write_configuration(folder, domain, {MAILBOX: settings_files.scrambled(password)}, {
        "mailserver": {"adminuser": ADMIN, "adminpass": settings_files.scrambled(admin_password),
                       # With this name it greets other servers, which compare it with the PTR record.
                       "primarydomain": host if goes_live else domain,
                       "usemaxconnectionsperip": True, "maxconnectionsperip": 50,
                       "usemailloopprotection": False,  # it drops mail that merely looks alike
                       "maxaccountsizekb": 10 * 1024 * 1024,
                       # On its own ports it is for trying out, and answers this machine alone.
                       "usebindips": not standard, "bindips": "127.0.0.1"},
        "logging": {"useautodeleteafterdays": True},
        "smtp": mail_service | {"ports": f"25;{smtp}" if standard else smtp,
                                "useconvertbarelfs": True,  # scripts often send their mail that way
                                "maxrcptpermail": 1000},
        "pop3": mail_service | {"ports": pop3},
        "imap4": mail_service | {"ports": imap4, "maxconnections": 2000},  # a mail program keeps four and more
        # A mail program that looks every five minutes logs in 300 times a day, and an office shares one address.
        "pop3retr": {"maxtriggersperday": 20_000, "maxtriggersperdayperip": 1000},
        "ldap": GUARDED,
        "webmail": GUARDED | {"enabled": True, "ports": WEBMAIL_PORT, "sslports": WEBMAIL_TLS_PORT, "usesslimplicit": standard,
                              "maxconnections": 1000, "maxrecipientspermail": 1000, "placeingroup": VISITORS["group"],
                              "maxsignupsperdayperip": 100},  # a school shares one address, and so does a class
        "remoteadmin": GUARDED | {"enabled": True, "ports": ADMIN_PORT, "bindmethod": 2, "bindips": "127.0.0.1"},
        "antivirusfiltering": {"maxsimultaneousscans": scans_at_once(memory_of(pathlib.Path("/")))},
        "outmail": {"enabled": True, "route": {"usessl": True, "trydomainifnomxfound": True},
                    "maxqueuesize": 100_000,  # it is as quick with them
                    # Others wait as long for a server that is down (RFC 5321 4.5.4.1).
                    "queuelifemins": 5 * 24 * 60, "usesendwarningmails": True, "sendwarningmailsaftermins": 4 * 60},
    }, aliases={"postmaster": MAILBOX}, groups=[VISITORS])
    address = f"{MAILBOX}@{domain}"
    webmail = f"https://{host}:{WEBMAIL_TLS_PORT}" if standard else f"http://localhost:{WEBMAIL_PORT}"
    server = host if goes_live else "localhost"
    records = dns_records(domain, host, public_addresses()) if goes_live else ""
    print(f"""
This server is new. It has one mailbox:

    In a browser            {webmail}
    Address and user name   {address}
    Password                {password}
    Incoming mail           {server}, IMAP port {imap4} or POP3 port {pop3}, STARTTLS
    Outgoing mail           {server}, SMTP port {smtp}, STARTTLS, normal password

It also gets the mail for postmaster@{domain}. The server has signed its certificate itself, so a mail program asks once
whether to trust it.

Its administrator is "{ADMIN}" with the password {admin_password}
Remote Admin is at http://127.0.0.1:{ADMIN_PORT}/ for this machine alone.

Enter the mailbox in a mail program such as Thunderbird and write to {address}, or send and read a first mail with curl:

    printf 'From: {address}\\r\\nSubject: Hello\\r\\n\\r\\nIt works.\\r\\n' | curl -sS smtp://localhost:{smtp} \\
        --user '{address}:{password}' --mail-from {address} --mail-rcpt {address} --upload-file -
    curl 'imap://localhost:{imap4}/INBOX;MAILINDEX=1' --user '{address}:{password}'
{records}
This is shown only once. The settings are in {folder / "config"}
""")


if __name__ == "__main__":
    main()
