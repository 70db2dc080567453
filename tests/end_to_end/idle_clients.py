"""Mail programs that have opened their mailbox and wait for news."""
import resource
import socket


def idle_clients(server, count, held):
    """The sockets and what reads their answers; `held`, an exit stack, closes them."""
    resource.setrlimit(resource.RLIMIT_NOFILE, (resource.getrlimit(resource.RLIMIT_NOFILE)[1],) * 2)
    clients = [held.enter_context(socket.create_connection(("127.0.0.1", server.ports["imap4"]), 60))
               for _ in range(count)]
    answers = [held.enter_context(client.makefile("rb")) for client in clients]
    for client in clients:
        client.sendall(b"a LOGIN ann@example.org secret\r\na SELECT INBOX\r\na IDLE\r\n")
    for answer in answers:
        while not answer.readline().startswith(b"+ "):
            pass
    return clients, answers
