"""A small name server for tests: on a free port of 127.0.0.1 unless it is told one, over TCP and UDP.

    with NameServer() as dns:
        dns.mx("example.org", 10, "mail.example.org")
        dns.txt("example.org", "v=spf1 -all")
        ...  # dns.address, "127.0.0.1:port", goes into the settings' lists of DNS servers

Names that it was not told about do not exist.
"""
import ipaddress
import socketserver
import struct
import threading

A, PTR, MX, TXT, AAAA = 1, 12, 15, 16, 28


def encode_name(name):
    labels = [label.encode() for label in name.split(".") if label]
    return b"".join(bytes([len(label)]) + label for label in labels) + b"\0"


class NameServer:
    def __init__(self, port=0):
        self.records = {}  # name -> [(type, data)]
        self.codes = {}    # name -> response code, 2: the server failed
        self.questions = []
        for _ in range(50):  # until one port is free for both
            self._tcp = _Server(("127.0.0.1", port), _Connection)
            try:
                self._udp = _Datagrams(self._tcp.server_address, _Datagram)
                break
            except OSError:
                self._tcp.server_close()
        self._tcp.names = self._udp.names = self
        self.address = "127.0.0.1:%d" % self._tcp.server_address[1]

    def __enter__(self):
        for server in (self._tcp, self._udp):
            threading.Thread(target=server.serve_forever, args=(0.05,), daemon=True).start()
        return self

    def __exit__(self, *_):
        for server in (self._tcp, self._udp):
            server.shutdown()
            server.server_close()

    def _add(self, name, kind, data):
        self.records.setdefault(name.lower(), []).append((kind, data))

    def host(self, name, address):
        address = ipaddress.ip_address(address)
        self._add(name, A if address.version == 4 else AAAA, address.packed)

    def mx(self, name, preference, host):
        self._add(name, MX, struct.pack(">H", preference) + encode_name(host))

    def txt(self, name, text):
        pieces = [text[at:at + 255].encode() for at in range(0, len(text), 255)] or [b""]
        self._add(name, TXT, b"".join(bytes([len(piece)]) + piece for piece in pieces))

    def reverse(self, address, name):
        self._add(ipaddress.ip_address(address).reverse_pointer, PTR, encode_name(name))

    def reply(self, query):
        labels, at = [], 12
        while query[at]:
            labels.append(query[at + 1:at + 1 + query[at]].decode())
            at += 1 + query[at]
        name, kind = ".".join(labels).lower(), struct.unpack_from(">H", query, at + 1)[0]
        self.questions.append((name, kind))
        code = self.codes.get(name, 0 if name in self.records else 3)
        found = [data for known, data in self.records.get(name, []) if known == kind] if code == 0 else []
        out = query[:2] + struct.pack(">HHHHH", 0x8180 | code, 1, len(found), 0, 0) + query[12:at + 5]
        return out + b"".join(struct.pack(">HHHIH", 0xC00C, kind, 1, 3600, len(data)) + data for data in found)


class _Server(socketserver.ThreadingTCPServer):
    allow_reuse_address = True
    daemon_threads = True


class _Datagrams(socketserver.ThreadingUDPServer):
    daemon_threads = True


class _Connection(socketserver.StreamRequestHandler):
    def handle(self):
        size = self.rfile.read(2)
        if len(size) == 2:
            reply = self.server.names.reply(self.rfile.read(*struct.unpack(">H", size)))
            self.wfile.write(struct.pack(">H", len(reply)) + reply)


class _Datagram(socketserver.DatagramRequestHandler):
    def handle(self):
        self.wfile.write(self.server.names.reply(self.rfile.read()))
