"""A running mail server for tests: the loader and the main program in a folder of their own, on free loopback ports.

    with MailServer({"ann": "secret"}) as server:
        smtplib.SMTP("127.0.0.1", server.ports["smtp"])

Nothing here waits by the clock alone: every wait is for an event and has an upper bound.
"""
import atexit
import collections
import contextlib
import os
import pathlib
import random
import re
import shutil
import signal
import socket
import subprocess
import sys
import tempfile
import time
import unittest

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[2] / "scripts"))
import settings_files

PROGRAMS = pathlib.Path(sys.argv[1] if len(sys.argv) > 1 else ".")  # where the built programs lie
LIMIT = 60
_claims = []  # a named socket for each port that was given out
atexit.register(lambda: [claim.close() for claim in _claims])
for variable in "DISPLAY", "WAYLAND_DISPLAY":  # no window opens on the desktop of whoever runs the tests
    os.environ.pop(variable, None)


def run_tests():
    """`main` of a test program: its first argument is the folder of the programs."""
    unittest.main(argv=sys.argv[:1] + sys.argv[2:])


def wait_until(condition, what, limit=LIMIT):
    """Answers the first true value of the condition."""
    end = time.monotonic() + limit
    while not (value := condition()):
        if time.monotonic() > end:
            raise TimeoutError(f"{what} did not happen within {limit} seconds")
        time.sleep(0.01)
    return value


def free_ports(count):
    """From below the range of outgoing connections, any of which could take one before the server has opened it. No other
    test is given them while this one runs."""
    ports = []
    while len(ports) < count:
        port = random.randrange(12000, 32768)
        _claims.append(claim := socket.socket(socket.AF_UNIX))
        with contextlib.suppress(OSError):
            claim.bind(f"\0ovx test port {port}")
            socket.create_server(("127.0.0.1", port)).close()
            ports.append(port)
    return ports


class MailServer:
    SERVICES = "smtp", "pop3", "imap4"
    DOMAIN = "example.org"

    def __init__(self, mailboxes=None, settings=None, configure=True):
        """Mailboxes are names and passwords in example.org; settings are those of each file, "smtp" for "smtp.ini"."""
        self._temporary = tempfile.TemporaryDirectory(prefix="ovx_server_")
        self.folder = pathlib.Path(self._temporary.name)
        self.config = self.folder / "config"
        self.loader = None
        self.environment = None  # that of the test
        for program in "ovxmain", "ovxloader":
            shutil.copy2(PROGRAMS / program, self.folder)
        self.ports = dict(zip(self.SERVICES, free_ports(len(self.SERVICES))))
        if configure:
            self.configure(mailboxes, settings)

    def configure(self, mailboxes, settings):
        all_settings = {name: {"enabled": True, "ports": port} for name, port in self.ports.items()}
        all_settings["mailserver"] = {"usebindips": True, "bindips": "127.0.0.1"}
        all_settings["outmail"] = {"enabled": True}
        for name, values in (settings or {}).items():
            all_settings[name] = all_settings.get(name, {}) | values
        settings_files.write_configuration(self.folder, self.DOMAIN, mailboxes or {"ann": "secret"}, all_settings)

    def make_certificate(self):
        """For the setting `sslcertificate=own`."""
        certificate = self.config / "certs/own.crt"
        certificate.parent.mkdir(parents=True)
        subprocess.run(["openssl", "req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=localhost", "-keyout",
                        certificate.with_suffix(".key"), "-out", certificate], check=True, capture_output=True)
        return certificate

    def __enter__(self):
        try:
            self.start()
        except BaseException:
            self.__exit__()
            raise
        return self

    def __exit__(self, *_):
        try:
            if self.loader and self.loader.poll() is None:
                self.stop()
        finally:
            self._temporary.cleanup()

    def start(self, *options):
        """Answers once the server is initialised."""
        before = self.log("server").count("Action=[Init]")
        self.start_loader(*options)
        wait_until(lambda: self.log("server").count("Action=[Init]") > before or self.loader.poll() is not None, "init")
        if self.loader.poll() is not None:
            raise RuntimeError(f"the loader has ended: {(self.folder / 'errors').read_text()}")

    def start_loader(self, *options):
        with open(self.folder / "errors", "wb") as errors:
            self.loader = subprocess.Popen([self.folder / "ovxloader", *options], stdin=subprocess.DEVNULL, stderr=errors,
                                           env=self.environment)

    def stop(self):
        """Asks the loader to stop, and answers its exit code once it and the main program have ended."""
        self.loader.send_signal(signal.SIGTERM)
        code = self.loader.wait(LIMIT)
        if errors := (self.folder / "errors").read_text(errors="replace"):
            raise RuntimeError(f"the server complained: {errors}")  # a sanitizer did, or it could not initialise
        return code

    def main_pid(self):
        """The process id of the main program, None while there is none."""
        pid = self.loader.pid
        children = pathlib.Path(f"/proc/{pid}/task/{pid}/children").read_text().split()
        return int(children[0]) if children else None

    def subjects(self, user):
        """How often each subject is in the mailbox."""
        inbox = self.config / "accounts" / self.DOMAIN / user / "Inbox"
        while True:
            with contextlib.suppress(FileNotFoundError):  # somebody has just read one, and so renamed it
                texts = [file.read_text() for file in inbox.glob("*_*_*.txt")]
                return collections.Counter(re.search(r"^Subject: (.*)$", text, re.MULTILINE)[1] for text in texts)

    def log(self, name):
        """All that a log says so far: "server", "smtp", "accounts", or "servicelog" for the start-up log."""
        files = sorted((self.config / "logs").glob(f"{name}.txt" if name == "servicelog" else f"{name}_*.txt"))
        return "".join(file.read_text(errors="replace") for file in files)

    def wait_for_log(self, name, text, limit=LIMIT):
        wait_until(lambda: text in self.log(name), f'"{text}" in the log "{name}"', limit)


class OtherServer(MailServer):
    """The next one on a mail's way."""
    DOMAIN = "example.net"

    def route(self):
        """How to reach it: for the settings "outmail" of the first."""
        return {"method": 1, "relayhost": "127.0.0.1", "relayport": self.ports["smtp"]}
