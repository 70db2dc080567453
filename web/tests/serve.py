"""Runs a mail server with its pages for a browser test, until the standard input ends.

    serve.py PROGRAMS PAGES SETUP

SETUP is JSON: mailboxes, settings by file, and further files of the folder "config". The answer is one line of JSON.
A line "restart" starts the server anew, which ends all sessions, and is answered in the same way.
"""
import json
import pathlib
import shutil
import sys

sys.path.insert(0, str(pathlib.Path(__file__).resolve().parents[2] / "tests/end_to_end"))
from mail_server import MailServer, free_ports, settings_files


def main():
    pages, setup = sys.argv[2], json.loads(sys.argv[3])
    server = MailServer(configure=False)
    names = dict.fromkeys([*server.ports, *setup["services"]])
    server.ports = dict(zip(names, free_ports(len(names))))
    shutil.copytree(pages, server.folder, dirs_exist_ok=True)
    server.configure(setup.get("mailboxes"), setup.get("settings"))
    for name, settings in setup.get("files", {}).items():
        settings_files.write(server.config / name, settings)

    def tell():
        print(json.dumps({"folder": str(server.folder), "ports": server.ports}), flush=True)

    with server:
        tell()
        for _ in sys.stdin:
            server.stop()
            server.start()
            tell()


if __name__ == "__main__":
    main()
