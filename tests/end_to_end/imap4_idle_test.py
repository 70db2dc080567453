"""A thousand mail programs wait for news of one mailbox."""
import contextlib
import unittest

from idle_clients import idle_clients
from mail_server import MailServer, run_tests


class Idle(unittest.TestCase):
    def test_all_hear_of_new_mail_at_once(self):
        count = 1000
        with MailServer(settings={"imap4": {"maxconnections": count}}) as server, contextlib.ExitStack() as held:
            clients, answers = idle_clients(server, count, held)
            clients[0].sendall(b"DONE\r\na APPEND INBOX {4+}\r\ntext\r\n")
            for answer in answers:
                while b"EXISTS" not in answer.readline():
                    pass


if __name__ == "__main__":
    run_tests()
