"""How soon the status window is there, how little an open sheet takes, and how soon three windows are gone.

    python3 bench/desktop_bench.py build/release/src/programs
"""
import socket
import time

from idle_bench import compare_with_bare_loop  # and the way to the next two
from desktop import STATUS, DesktopServer, Display
from mail_server import wait_until


def answers(port):
    with socket.socket() as probe:
        return probe.connect_ex(("127.0.0.1", port)) == 0


def seconds_for(work):
    begin = time.monotonic()
    work()
    return time.monotonic() - begin


def main():
    with Display() as display, DesktopServer(display) as server:
        server.stop()
        server.start_loader()
        ports = seconds_for(lambda: wait_until(lambda: answers(server.ports["smtp"]), "the port"))
        window = seconds_for(lambda: display.wait_for(STATUS))
        print(f"the status window: {window:.2f} s after the ports, {window / ports:.2f} of the time that those took")

        programs = [server.loader.pid, server.main_pid()]
        print(f"with the status window: {compare_with_bare_loop(programs):.2f} of the bare loop's processor time")
        display.keys(STATUS, "alt+s")
        display.wait_for("Settings")
        print(f"with an idle sheet: {compare_with_bare_loop(programs):.2f}")

        display.keys("Settings", "End")
        display.keys("Settings", "alt+b")
        display.wait_for("Orvex Mail Server backup tool")
        stop = seconds_for(server.stop)
        print(f"a stop with three windows open: {stop:.2f} s, {stop / ports:.2f} of a start")


if __name__ == "__main__":
    main()
