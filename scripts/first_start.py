"""Gives a new program folder a configuration that serves, and tells once how to use it.

    first_start.py FOLDER [--standard-ports]
"""
import pathlib
import secrets
import sys

import settings_files

DOMAIN, MAILBOX, ADMIN = "example.org", "user", "admin"


def main():
    folder, standard = pathlib.Path(sys.argv[1]), "--standard-ports" in sys.argv[2:]
    if (folder / "config/mailserver.ini").exists():
        return
    smtp, pop3, imap4 = (25, 110, 143) if standard else (2525, 2110, 2143)
    password, admin_password = secrets.token_hex(8), secrets.token_hex(8)
    settings_files.write_configuration(folder, DOMAIN, {MAILBOX: password}, {
        # On its own ports it is for trying out, and answers this machine alone.
        "mailserver": {"adminuser": ADMIN, "adminpass": admin_password, "usemailloopprotection": True,
                       "usebindips": not standard, "bindips": "127.0.0.1"},
        "smtp": {"enabled": True, "ports": f"{smtp};587" if standard else smtp},
        "pop3": {"enabled": True, "ports": pop3},
        "imap4": {"enabled": True, "ports": imap4},
        "outmail": {"enabled": True},
    })
    address = f"{MAILBOX}@{DOMAIN}"
    print(f"""
This server is new. It has one mailbox:

    Address and user name   {address}
    Password                {password}
    Incoming mail           localhost, IMAP port {imap4} or POP3 port {pop3}, no connection security
    Outgoing mail           localhost, SMTP port {smtp}, no connection security, normal password

Its administrator is "{ADMIN}" with the password {admin_password}

Enter the mailbox in a mail program such as Thunderbird and write to {address}, or send and read a first mail with curl:

    printf 'From: {address}\\r\\nSubject: Hello\\r\\n\\r\\nIt works.\\r\\n' | curl -sS smtp://localhost:{smtp} \\
        --user '{address}:{password}' --mail-from {address} --mail-rcpt {address} --upload-file -
    curl 'imap://localhost:{imap4}/INBOX;MAILINDEX=1' --user '{address}:{password}'

This is shown only once. The settings are in {folder / "config"}
""")


if __name__ == "__main__":
    main()
