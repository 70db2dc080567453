"""A display for tests, and somebody at its keyboard.

    with Display() as display, DesktopServer(display) as server:
        display.keys(STATUS, "alt+s")
        display.keys("Settings", "Escape")
"""
import os
import re
import shutil
import subprocess

from mail_server import LIMIT, PROGRAMS, MailServer, wait_until

STATUS = "Orvex Mail Server 7.0.1"


class Display:
    """Xvfb without a window manager or a tray."""

    def __enter__(self):
        self._server = subprocess.Popen(["Xvfb", "-displayfd", "1", "-screen", "0", "1280x720x24", "-nolisten", "tcp", "-noreset"],
                                        stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True)
        with self._server.stdout as told:
            name = ":" + told.readline().strip()
        self.environment = {key: value for key, value in os.environ.items() if not key.startswith(("QT_", "XDG_", "DBUS_"))}
        self.environment |= {"DISPLAY": name, "QT_LOGGING_RULES": "*.warning=false",
                             "DBUS_SESSION_BUS_ADDRESS": "disabled:"}  # or the tester's own tray would be found
        # Sanitizers misjudge the threads and leftovers of the desktop's libraries; the windows' own tests have them on.
        self.environment |= {"LSAN_OPTIONS": "detect_leaks=0", "TSAN_OPTIONS": "report_bugs=0"}
        return self

    def __exit__(self, *_):
        self.die()

    def die(self):
        self._server.terminate()
        self._server.wait(LIMIT)

    def _xdotool(self, *arguments):
        return subprocess.run(["xdotool", *arguments], env=self.environment, capture_output=True, text=True, timeout=LIMIT)

    def find(self, title):
        """The window in sight that has this title, or None."""
        found = self._xdotool("search", "--onlyvisible", "--name", "^" + re.sub(r"([.?*+()\[\]])", r"\\\1", title) + "$")
        return (found.stdout.split() or [None])[-1]

    def wait_for(self, title):
        return wait_until(lambda: self.find(title), f'the window "{title}"')

    def wait_until_gone(self, title):
        wait_until(lambda: not self.find(title), f'the end of the window "{title}"')

    def keys(self, title, *strokes):
        """Waits for the window. A stroke is a key such as "alt+n", or a list that holds a text to type."""
        window = self.wait_for(title)
        # The key that follows the focus at once may overtake it in the program.
        self._xdotool("windowfocus", "--sync", window, "sleep", "0.3")
        for stroke in strokes:
            self._xdotool(*(["type", "--", *stroke] if isinstance(stroke, list) else ["key", stroke]))


class DesktopServer(MailServer):
    """With its windows on that display."""

    def __init__(self, display, *arguments, **named):
        super().__init__(*arguments, **named)
        self.environment = dict(display.environment)
        for program in "ovxdesktop.so", "browse", "svcflip":
            shutil.copy2(PROGRAMS / program, self.folder)

    def configure(self, *arguments):
        super().configure(*arguments)
        (self.config / "lastversion.ini").write_text("0")  # no wizard
