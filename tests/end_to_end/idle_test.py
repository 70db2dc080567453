"""An idle server leaves the machine alone."""
import contextlib
import pathlib
import resource
import socket
import subprocess
import time
import unittest

from mail_server import MailServer, run_tests, wait_until

SECONDS = 5


def processor_time(pids):
    """Nanoseconds that all threads of the processes have run."""
    return sum(int((task / "schedstat").read_text().split()[0])
               for pid in pids for task in pathlib.Path(f"/proc/{pid}/task").iterdir())


def memory_kb(pid):
    status = pathlib.Path(f"/proc/{pid}/status").read_text()
    return int(status.split("VmRSS:")[1].split()[0])


def compare_with_bare_loop(programs):
    """How much processor time the programs take beside a loop that wakes twenty times a second and does nothing."""
    with subprocess.Popen(["perl", "-e", "select undef, undef, undef, 0.05 while 1"]) as loop:
        try:
            time.sleep(1)  # what follows a start is no idle time
            before = processor_time(programs), processor_time([loop.pid])
            time.sleep(SECONDS)
            return (processor_time(programs) - before[0]) / (processor_time([loop.pid]) - before[1])
        finally:
            loop.kill()


class Idle(unittest.TestCase):
    def test_uses_less_than_a_bare_loop_that_wakes_twenty_times_a_second(self):
        with MailServer() as server:
            programs = [server.loader.pid, wait_until(server.main_pid, "the main program")]
            used = compare_with_bare_loop(programs)
            memory = sum(map(memory_kb, programs))
            print(f"processor time: {used:.2f} of the bare loop's; memory: {memory // 1024} MB")
            self.assertLess(used, 1)
            self.assertLess(memory, 60 * 1024)

    def test_does_so_with_a_thousand_mail_programs_that_wait_for_news(self):
        count = 1000
        resource.setrlimit(resource.RLIMIT_NOFILE, (resource.getrlimit(resource.RLIMIT_NOFILE)[1],) * 2)
        with MailServer(settings={"imap4": {"maxconnections": count}}) as server, contextlib.ExitStack() as held:
            clients = [held.enter_context(socket.create_connection(("127.0.0.1", server.ports["imap4"]), 60))
                       for _ in range(count)]
            answers = [held.enter_context(client.makefile("rb")) for client in clients]
            for client in clients:
                client.sendall(b"a LOGIN ann@example.org secret\r\na SELECT INBOX\r\na IDLE\r\n")
            for answer in answers:
                while not answer.readline().startswith(b"+ "):
                    pass
            used = compare_with_bare_loop([server.main_pid()])
            print(f"processor time with {count} clients: {used:.2f} of the bare loop's")
            self.assertLess(used, 1)
            clients[0].sendall(b"DONE\r\na APPEND INBOX {4+}\r\ntext\r\n")
            for answer in answers:  # all hear of it at once
                while b"EXISTS" not in answer.readline():
                    pass


if __name__ == "__main__":
    run_tests()
