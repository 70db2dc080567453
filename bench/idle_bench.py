"""How little an idle server takes, beside a bare loop that wakes twenty times a second and does nothing.

    python3 bench/idle_bench.py build/release/src/programs
"""
import contextlib
import pathlib
import subprocess
import sys
import time

sys.path.insert(0, str(pathlib.Path(__file__).parents[1] / "tests" / "end_to_end"))
from idle_clients import idle_clients  # noqa: E402
from mail_server import MailServer, wait_until  # noqa: E402

SECONDS = 5


def processor_time(pids):
    """Nanoseconds that all threads of the processes have run."""
    return sum(int((task / "schedstat").read_text().split()[0])
               for pid in pids for task in pathlib.Path(f"/proc/{pid}/task").iterdir())


def memory_mb(pid):
    status = pathlib.Path(f"/proc/{pid}/status").read_text()
    return int(status.split("VmRSS:")[1].split()[0]) // 1024


def compare_with_bare_loop(programs):
    with subprocess.Popen(["perl", "-e", "select undef, undef, undef, 0.05 while 1"]) as loop:
        try:
            time.sleep(1)  # what follows a start is no idle time
            before = processor_time(programs), processor_time([loop.pid])
            time.sleep(SECONDS)
            return (processor_time(programs) - before[0]) / (processor_time([loop.pid]) - before[1])
        finally:
            loop.kill()


def main():
    with MailServer(settings={"pop3retr": {"enabled": True}}) as server:
        programs = [server.loader.pid, wait_until(server.main_pid, "the main program")]
        used = compare_with_bare_loop(programs)
        print(f"without clients: {used:.2f} of the bare loop's processor time, {sum(map(memory_mb, programs))} MB")
    count = 1000
    with MailServer(settings={"imap4": {"maxconnections": count}}) as server, contextlib.ExitStack() as held:
        idle_clients(server, count, held)
        used = compare_with_bare_loop([server.main_pid()])
        print(f"with {count} mail programs that wait for news: {used:.2f}")


if __name__ == "__main__":
    main()
