"""How a mailbox keeps up as it grows: each cost at two sizes, a factor of ten apart, which may grow by 13 at the most.

    python3 bench/mailbox_growth_bench.py build/release/src/programs
"""
import contextlib
import imaplib
import os
import pathlib
import sys
import time

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "tests" / "end_to_end"))
from idle_clients import idle_clients  # noqa: E402
from mail_server import MailServer, wait_until  # noqa: E402

MOST_GROWTH = 13
MOST_BYTES = 64  # that a message of an open mailbox takes
MESSAGES = 60_000, 600_000
SESSIONS = 100, 1000


def fill_inbox(server, user, count):
    inbox = server.config / "accounts" / server.DOMAIN / user / "Inbox"
    inbox.mkdir(mode=0o700, parents=True)
    folder = os.open(inbox, os.O_RDONLY)
    for uid in range(1, count + 1):
        os.close(os.open(f"{uid}_1_{uid}k3Vd9QmZ2a20261213120000.txt", os.O_CREAT, 0o600, dir_fd=folder))
    os.close(folder)


def resident_bytes(pid):
    return int(pathlib.Path(f"/proc/{pid}/statm").read_text().split()[1]) * os.sysconf("SC_PAGE_SIZE")


def open_inbox(server, user, count, held):
    """The seconds that it takes, and the bytes that the server grows by for each message."""
    before = resident_bytes(server.main_pid())
    client = held.enter_context(imaplib.IMAP4("127.0.0.1", server.ports["imap4"], timeout=600))
    client.login(user, "secret")
    start = time.monotonic()
    _, shown = client.select()
    seconds = time.monotonic() - start
    if int(shown[0]) != count:
        raise RuntimeError(f"{int(shown[0])} of {count} messages are shown")
    return seconds, (resident_bytes(server.main_pid()) - before) / count


def open_sessions(count):
    """The seconds until so many programs, one after the other, wait for news of one mailbox."""
    with MailServer(settings={"imap4": {"maxconnections": count}}) as server, contextlib.ExitStack() as held:
        start = time.monotonic()
        for _ in range(count):
            idle_clients(server, 1, held)
        return time.monotonic() - start


def show(what, sizes, seconds):
    growth = seconds[1] / seconds[0]
    print(f"{what}: {seconds[0]:.3f} s for {sizes[0]:,}, {seconds[1]:.3f} s for {sizes[1]:,}: {growth:.1f} times")
    return growth <= MOST_GROWTH


def main():
    users = [f"u{count}" for count in MESSAGES]
    with MailServer(dict.fromkeys(["ann", *users], "secret")) as server:
        for user, count in zip(users, MESSAGES):
            fill_inbox(server, user, count)
        before = resident_bytes(server.main_pid())
        with contextlib.ExitStack() as held:
            seconds, each = zip(*(open_inbox(server, user, count, held) for user, count in zip(users, MESSAGES)))
        keeps_up = show("opening a folder", MESSAGES, seconds)
        print(f"an open mailbox takes {each[0]:.0f} and {each[1]:.0f} bytes a message")
        keeps_up &= max(each) <= MOST_BYTES
        most_left = before + sum(MESSAGES) * MOST_BYTES // 10
        wait_until(lambda: resident_bytes(server.main_pid()) < most_left, "giving back the memory of closed mailboxes")
    keeps_up &= show("sessions at one mailbox", SESSIONS, [open_sessions(count) for count in SESSIONS])
    return not keeps_up


if __name__ == "__main__":
    sys.exit(main())
