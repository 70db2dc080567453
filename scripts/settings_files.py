"""Writes the server's settings files, and the first configuration of a new server.

The settings of a file are a dictionary; one within it is a section of that name, and a list repeats its section.
"""
import base64
import pathlib


def text_of(settings, depth=0):
    indent, text = " " * depth, ""
    for key, value in settings.items():
        if isinstance(value, (dict, list)):
            for section in value if isinstance(value, list) else [value]:
                text += f"{indent}{{ {key}\r\n{text_of(section, depth + 1)}{indent}}}\r\n"
        else:
            text += f"{indent}{key}={int(value) if isinstance(value, bool) else value}\r\n"
    return text


def scrambled(password):
    """As the server stores it."""
    shifted = bytes((byte + 91 + 7 * position) % 256 for position, byte in enumerate(password.encode()))
    return "[[ovx]]" + base64.b64encode(shifted).decode()


def write(path, settings):
    path.parent.mkdir(mode=0o700, parents=True, exist_ok=True)
    new = path.with_name(path.name + ".new")  # no half a file stays where the disk is full
    new.touch(mode=0o600)
    new.write_bytes(b"\xef\xbb\xbf" + text_of(settings).encode())
    new.replace(path)


def write_configuration(program_folder, domain, mailboxes, settings, aliases=None, groups=None):
    """One domain with its mailboxes (names and passwords) and aliases (names and mailboxes), further groups, and the
    settings files by name; what they leave out is as usual. "mailserver.ini" comes last: where it is, all is."""
    config = pathlib.Path(program_folder) / "config"
    accounts = "config\\accounts\\" + domain + "\\"
    general = {"primarydomain": domain, "adminemail": f"{next(iter(mailboxes))}@{domain}"}
    for name, values in settings.items():
        if name != "mailserver":
            write(config / f"{name}.ini", values)
    write(config / "accounts/domains.ini", {"-": [{"enabled": True, "domain": domain, "mode": 0, "dir": accounts}]})
    write(config / "accounts/users.ini", {"-": [
        {"domain": domain, "enabled": True, "user": name, "pass": password, "ingroup": "<Default>", "dir": accounts + name + "\\"}
        for name, password in mailboxes.items()]})
    if aliases:
        write(config / "accounts/aliases.ini", {"-": [
            {"address": f"{name}@{domain}", "foruser": mailbox, "fordomain": domain} for name, mailbox in aliases.items()]})
    if groups:
        write(config / "accounts/groups.ini", {"-": groups})
    write(config / "mailserver.ini", general | settings.get("mailserver", {}))
