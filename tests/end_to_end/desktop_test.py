"""The desktop program on a real display, and the server without one."""
import contextlib
import fcntl
import poplib
import smtplib
import subprocess
import unittest

from desktop import STATUS, DesktopServer, Display
from mail_server import LIMIT, PROGRAMS, run_tests, settings_files, wait_until


class OnDisplay(unittest.TestCase):
    def setUp(self):
        self.display = self.enterContext(Display())

    def server(self, **named):
        server = DesktopServer(self.display, **named)
        self.addCleanup(server.__exit__)
        return server

    def assert_serves(self, server):
        def fetched():
            with contextlib.closing(poplib.POP3("127.0.0.1", server.ports["pop3"], LIMIT)) as pop3:
                pop3.user("ann@example.org")
                pop3.pass_("secret")
                return pop3.stat()[0] and pop3.retr(1)[1]

        with smtplib.SMTP("127.0.0.1", server.ports["smtp"], timeout=LIMIT) as smtp:
            smtp.login("ann@example.org", "secret")
            smtp.sendmail("ann@example.org", "ann@example.org", "Subject: Hello\r\n\r\nIt works.\r\n")
        self.assertIn(b"It works.", wait_until(fetched, "the mail"))


class FirstRun(OnDisplay):
    def setUp(self):
        """Up to the first user, who is not saved yet. The folder holds nothing but ports that are free."""
        super().setUp()
        self.new = self.server(configure=False)
        for service, port in self.new.ports.items():
            settings_files.write(self.new.config / f"{service}.ini", {"ports": port})
        self.new.start_loader()
        keys = self.display.keys
        keys("Welcome", "Return")
        keys("General", "ctrl+a", ["example.org\tann@example.org\tadmin\tlong enough"], "Return")
        for page in "Services", "Outgoing email route", "SPAM filtering", "Add Domain":
            keys(page, "Return")
        keys("Domain", ["example.org"], "Return")
        keys("Add User", "Return")
        keys("User", ["ann\tsecret"], "Return")
        keys("User personal data", "Return")
        self.display.wait_for("Add Another User")

    def test_from_the_wizard_to_a_mail_and_the_end(self):
        for page in "Add Another User", "Add Another Domain", "Perform system diagnostics":
            self.display.keys(page, "alt+s")
        self.display.keys("Finished", "Return")
        self.display.wait_for(STATUS)
        self.assert_serves(self.new)
        self.display.keys(STATUS, "Escape")
        self.display.keys("Quit", "alt+y")
        self.assertEqual(self.new.loader.wait(LIMIT), 0)
        self.assertEqual(self.new.log("servicelog").count("Unloaded"), 2)

    def test_the_user_is_saved_at_once_and_a_stop_cancels_the_question(self):
        self.assertIn("user=ann", (self.new.config / "accounts/users.ini").read_text())
        self.display.keys("Add Another User", "Escape")
        self.display.wait_for("Close setup wizard")
        self.assertEqual(self.new.stop(), 0)
        self.assertIn("Main - Unloaded", self.new.log("servicelog"))  # it was not killed

    def test_when_the_display_dies_the_server_goes_on_without(self):
        self.display.die()
        self.new.wait_for_log("servicelog", "Running without a desktop: the display")
        wait_until(lambda: self.new.log("server").count("Action=[Init]") == 2, "the second start")
        self.assertRegex(self.new.log("servicelog"), "The display is gone.\n.*Main - Unloaded")
        self.assert_serves(self.new)


class WithoutWindows(OnDisplay):
    def test_the_log_says_why_and_mail_is_served(self):
        dead = {"DISPLAY": ":59999"}
        for environment, reason in [(dead, "the display :59999 cannot be opened"),
                                    (dead | {"QT_QPA_PLATFORMTHEME": "gtk3"}, "the display :59999"),
                                    ({"DISPLAY": "", "WAYLAND_DISPLAY": "none"}, "the display none"),
                                    ({"LD_LIBRARY_PATH": "."}, "libQt6Widgets.so.6")]:
            with self.subTest(environment):
                server = self.server()
                (server.folder / "libQt6Widgets.so.6").touch()  # as good as none
                server.environment |= environment
                server.start()
                self.assertRegex(server.log("servicelog"), f"Running without a desktop: .*{reason}")
                self.assert_serves(server)

    def test_a_gtk_theme_does_not_cut_the_orderly_end_short(self):
        server = self.server()
        server.environment |= {"QT_QPA_PLATFORMTHEME": "gtk3", "NO_AT_BRIDGE": "1"}
        server.start()
        self.display.wait_for(STATUS)
        self.display.die()
        server.wait_for_log("servicelog", "Running without a desktop")
        self.assertIn("Main - Unloaded", server.log("servicelog"))

    def test_the_main_program_needs_neither_qt_nor_x(self):
        libraries = subprocess.run(["ldd", PROGRAMS / "ovxmain"], check=True, capture_output=True, text=True).stdout
        self.assertNotRegex(libraries, "libQt|libX|libxcb")


class Helpers(OnDisplay):
    def setUp(self):
        super().setUp()
        self.folder = self.server(configure=False).folder

    def start(self, program, line, environment=None):
        return self.enterContext(subprocess.Popen([self.folder / program, *line.split(" ")], cwd=self.folder,
                                                  env=environment, stderr=subprocess.PIPE, text=True))

    def test_browse_leaves_the_chosen_path_or_nothing(self):
        result = self.folder / "the@result"
        order = f"@S.csv@two words@Comma Separated (*.csv)|*.csv|@{result}"
        for key, answer in ("Return", f"{self.folder}/two words.csv\r\n"), ("Escape", ""), (None, ""):
            result.unlink(missing_ok=True)
            browse = self.start("browse", order, self.display.environment if key else None)
            if key:
                self.display.keys("Save As", key)
            self.assertEqual(browse.wait(LIMIT), 0)
            self.assertEqual(result.read_bytes(), answer.encode())
        self.assertEqual(self.start("browse", "@O@@@").wait(LIMIT), 1)

    def test_svcflip_starts_the_application_once_the_lock_is_free(self):
        program = self.folder / "a@b c"
        program.write_text("#!/bin/sh\nflock --nonblock sync touch started\n")
        program.chmod(0o700)
        with open(self.folder / "sync", "w") as held:
            fcntl.flock(held, fcntl.LOCK_EX)
            flip = self.start("svcflip", f"@{program}@sync@toapplicationhide")
            self.assertRaises(subprocess.TimeoutExpired, flip.wait, 2)
        self.assertEqual(flip.wait(LIMIT), 0)
        wait_until((self.folder / "started").exists, "its start")

    def test_svcflip_tells_what_fails(self):
        for line, told in [("@sync@toservice", "Invalid command line"), ("@a@sync@away", "Invalid command line"),
                           ("@NO_SUCH@sync@toservice", "system service"), ("@./missing@sync@toapplication", "application")]:
            flip = self.start("svcflip", line)
            self.assertIn(told, flip.communicate(timeout=LIMIT)[1])
            self.assertEqual(flip.returncode, 1)
        flip = self.start("svcflip", "nonsense", self.display.environment)
        self.display.keys("Switch mode", "Return")
        self.assertEqual(flip.wait(LIMIT), 1)


if __name__ == "__main__":
    run_tests()
