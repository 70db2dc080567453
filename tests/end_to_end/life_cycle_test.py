"""The loader and the main program: start, watch, restart and stop."""
import fcntl
import os
import pathlib
import shutil
import signal
import smtplib
import socket
import subprocess
import time
import unittest

from mail_server import LIMIT, MailServer, free_ports, run_tests, wait_until


class LifeCycle(unittest.TestCase):
    def test_main_program_without_a_loader_initialises_and_ends(self):
        server = MailServer()
        self.addCleanup(server.__exit__)
        run = subprocess.run([server.folder / "ovxmain"], timeout=LIMIT, capture_output=True)
        self.assertEqual((run.returncode, run.stderr), (0, b""))
        self.assertEqual((server.config / "lastversion.ini").read_bytes(), b"7000100\r\n")
        self.assertIn("Success: Action=[Init]", server.log("server"))
        self.assertIn("Main - Unloaded", server.log("servicelog"))

    def test_mail_waits_for_a_registry_file_that_is_read_as_soon_as_it_can_be(self):
        server = MailServer()
        self.addCleanup(server.__exit__)
        aliases = server.config / "accounts" / "aliases.ini"
        aliases.unlink(missing_ok=True)
        aliases.symlink_to(aliases.name)  # not even root can read that
        server.start()
        with smtplib.SMTP("127.0.0.1", server.ports["smtp"], timeout=LIMIT) as client:
            client.ehlo("far.example")
            client.mail("eve@far.example")
            self.assertEqual(client.rcpt("info@example.org")[0], 451)
            aliases.unlink()
            aliases.write_text("{ -\n address=info@example.org\n foruser=ann\n fordomain=example.org\n}\n")
            server.wait_for_log("server", "Success: Action=[Auto Load]")
            self.assertEqual(client.rcpt("info@example.org")[0], 250)
        self.assertIn("aliases.ini: too many levels of symbolic links", server.log("accounts"))
        self.assertRaisesRegex(RuntimeError, "complained: Load: Unable to load the aliases.\\s*$", server.stop)

    def test_second_loader_refuses_and_touches_nothing(self):
        with MailServer() as server:
            (server.folder / "temp/in_use").touch()
            (server.folder / "update.dat_rename").touch()
            second = subprocess.run([server.folder / "ovxloader"], timeout=LIMIT, capture_output=True)
            self.assertEqual(second.returncode, 1)
            self.assertIn(b"previous instance found", second.stderr)
            self.assertIn("Loader - #ERROR - Unloading, previous instance found.", server.log("servicelog"))
            self.assertTrue((server.folder / "temp/in_use").exists())
            self.assertFalse((server.folder / "update.dat").exists())

    def test_killed_main_program_comes_again_at_once(self):
        with MailServer() as server:
            first = server.main_pid()
            (server.folder / "temp/half_a_mail").touch()
            os.kill(first, signal.SIGKILL)
            killed = time.monotonic()
            second = wait_until(lambda: server.main_pid() not in (None, first) and server.main_pid(), "a new process")
            self.assertLess(time.monotonic() - killed, 20)
            self.assertFalse((server.folder / "temp/half_a_mail").exists())
            self.assertEqual(server.stop(), 0)
            self.assertFalse(pathlib.Path(f"/proc/{second}").exists())

    def test_main_program_ends_with_its_loader_and_the_next_one_waits_for_that(self):
        with MailServer() as server:
            main = server.main_pid()
            server.loader.kill()
            server.loader.wait(LIMIT)
            os.kill(main, signal.SIGURG)  # as systemd does to what is left of a service
            server.wait_for_log("servicelog", "Main - Unloaded")

            with open(server.folder / "mainsync") as lives:
                fcntl.flock(lives, fcntl.LOCK_EX)  # as a main program does that has not ended yet
                server.start_loader()
                wait_until(lambda: server.log("servicelog").count("Loader - Loaded") == 2, "the next loader")
                self.assertIsNone(server.main_pid())
            wait_until(server.main_pid, "its main program")
            wait_until(lambda: server.log("server").count("Action=[Init]") == 2, "init")

    def test_a_removed_folder_is_made_anew(self):
        with MailServer() as server:
            for folder in "temp", "config/logs":
                shutil.rmtree(server.folder / folder)
            with smtplib.SMTP("127.0.0.1", server.ports["smtp"], timeout=LIMIT) as client:
                client.sendmail("eve@example.org", "ann@example.org", "Subject: Hello\r\n\r\nIt works.\r\n")
            wait_until(lambda: server.subjects("ann"), "the mail")
            self.assertIn("eve@example.org", server.log("smtp"))

    def test_a_service_tells_the_journal_and_delays_only_the_first_start(self):
        server = MailServer(settings={"mailserver": {"ntservicestartdelaysecs": 1}})
        self.addCleanup(server.__exit__)
        (server.config / "lastversion.ini").write_text("0")
        os.utime(server.config / "lastversion.ini", (1, 1))  # it ran last before the machine was started
        with socket.create_server(("127.0.0.1", server.ports["pop3"])):
            server.start("-service")
            server.wait_for_log("server", "Action=[Init], Error=")
            os.kill(server.main_pid(), signal.SIGKILL)
            wait_until(lambda: server.log("server").count("Action=[Init], Error=") == 2, "the second start")
        self.assertEqual(server.log("server").count("Start Delay"), 1)
        server.loader.send_signal(signal.SIGURG)  # as systemd does
        self.assertEqual(server.loader.wait(LIMIT), 0)
        self.assertRegex((server.folder / "errors").read_text(),
                         f"Initialise: Unable to open the POP3 port.*{server.ports['pop3']}.*address already in use")
        self.assertIn("Main - Unloaded", server.log("servicelog"))

    def test_asked_to_reload_it_reads_settings_and_certificates_anew(self):
        with MailServer() as server:
            main = server.main_pid()
            for process in server.loader.pid, main:
                old, server.ports["pop3"] = server.ports["pop3"], free_ports(1)[0]
                settings = server.config / "pop3.ini"
                settings.write_text(settings.read_text().replace(str(old), str(server.ports["pop3"])))
                os.kill(process, signal.SIGHUP)
                server.wait_for_log("pop3", f"Listening on port {server.ports['pop3']}.")
            self.assertEqual((server.loader.poll(), server.main_pid()), (None, main))

    @unittest.skipUnless(shutil.which("systemd-analyze"), "there is no systemd")
    def test_systemd_understands_the_unit(self):
        server = MailServer(configure=False)
        self.addCleanup(server.__exit__)
        unit = pathlib.Path(__file__).parents[2] / "packaging/QUENBYTE_OVX7_SERVICE.service"
        copy = server.folder / unit.name
        copy.write_text(unit.read_text().replace("/opt/orvexmail", str(server.folder)))
        run = subprocess.run(["systemd-analyze", "verify", "--man=no", copy], timeout=LIMIT, capture_output=True, text=True)
        self.assertEqual((run.returncode, run.stderr), (0, ""))

    def test_loader_makes_the_folder_ready(self):
        server = MailServer()
        self.addCleanup(server.__exit__)
        for folder in "temp/kept", "scan":
            (server.folder / folder).mkdir(parents=True)
        for file in "temp/old", "scan/old", "temp/kept/file", "update.exe":
            (server.folder / file).touch()
        (server.folder / "update.exe_rename").write_text("new")
        server.start()
        self.assertEqual((server.folder / "update.exe").read_text(), "new")
        self.assertEqual([p.name for p in (server.folder / "temp").iterdir()], ["kept"])
        self.assertTrue((server.folder / "temp/kept/file").exists())
        self.assertFalse(list((server.folder / "scan").iterdir()))
        for folder in "backup", "config/certs", "config/dkim", "config/spam", "config/pop3retr":
            self.assertTrue((server.folder / folder).is_dir(), folder)

    def test_older_loader_leaves_the_settings_of_a_newer_version_alone(self):
        server = MailServer()
        self.addCleanup(server.__exit__)
        (server.config / "lastversion.ini").write_text("7000101\r\n")
        run = subprocess.run([server.folder / "ovxloader"], timeout=LIMIT, capture_output=True, stdin=subprocess.DEVNULL)
        self.assertEqual(run.returncode, 1)
        self.assertIn(b"older version found", run.stderr)
        self.assertNotIn("Main - ", server.log("servicelog"))
        self.assertEqual((server.config / "lastversion.ini").read_text(), "7000101\n")


if __name__ == "__main__":
    run_tests()
