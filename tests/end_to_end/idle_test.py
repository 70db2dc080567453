"""An idle server leaves the machine alone."""
import pathlib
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


class Idle(unittest.TestCase):
    def test_uses_less_than_a_bare_loop_that_wakes_twenty_times_a_second(self):
        with MailServer() as server, subprocess.Popen(["perl", "-e", "select undef, undef, undef, 0.05 while 1"]) as loop:
            self.addCleanup(loop.kill)
            programs = [server.loader.pid, wait_until(server.main_pid, "the main program")]
            time.sleep(1)  # what follows a start is no idle time
            before = processor_time(programs), processor_time([loop.pid])
            time.sleep(SECONDS)
            used, bare = processor_time(programs) - before[0], processor_time([loop.pid]) - before[1]
            loop.kill()
            memory = sum(map(memory_kb, programs))
            print(f"processor time: {used / bare:.2f} of the bare loop's; memory: {memory // 1024} MB")
            self.assertLess(used, bare)
            self.assertLess(memory, 60 * 1024)


if __name__ == "__main__":
    run_tests()
