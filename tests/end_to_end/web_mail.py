"""A running server with WebMail, and a browser's part in talking to it, played by curl.

    with WebMailServer({"ann": "secret"}) as server:
        ann = server.log_in("ann")
        ann.get("folder", folder="Inbox")["emails"]
"""
import collections
import imaplib
import json
import pathlib
import re
import subprocess
import urllib.parse

from mail_server import LIMIT, MailServer, settings_files, wait_until

Reply = collections.namedtuple("Reply", "status headers body")
SIGN_UPS = {"enableautosignups": True, "useantibotgraphiconsignup": False,
            "signupdomains": {"-": [{"domain": "example.org", "useonlyvisibleondomain": True, "onlyvisibleondomain": "127.0.0.1"}]}}


def names_in_session():
    """All of them, from the server's own table."""
    table = (pathlib.Path(__file__).parents[2] / "src/webmail/api_names.cpp").read_text().partition("inSession[]")[2]
    return re.findall(r'\{"([a-z0-9]+)\*?",', table.partition("};")[0])


def as_form(data):
    """What a page posts when nothing was changed."""
    return {key: str(value).lower() if isinstance(value, bool) else value for key, value in data.items()
            if not isinstance(value, (list, type(None)))}


def plain_jpeg(width, height):
    """Grey all over: every block is "no change" and "end of block", a bit each."""
    def segment(marker, data):
        return bytes([0xFF, marker]) + (len(data) + 2).to_bytes(2, "big") + data
    one_code = bytes([1] + [0] * 15 + [0])
    return (b"\xff\xd8" + segment(0xDB, bytes([0] + [1] * 64))
            + segment(0xC0, b"\x08" + height.to_bytes(2, "big") + width.to_bytes(2, "big") + b"\x01\x01\x11\x00")
            + segment(0xC4, b"\x00" + one_code + b"\x10" + one_code) + segment(0xDA, b"\x01\x01\x00\x00\x3f\x00")
            + bytes(width * height // 256) + b"\xff\xd9")


class Browser:
    """`get`, `post` and `upload` answer the "data" of a reply that has no error; `error` answers the key of one that has."""

    def __init__(self, server, session_id=None, options=()):
        self.server, self.id, self.options = server, session_id, list(options)

    def fetch(self, address, *options, data=None):
        """An address as it stands in a page: without the session's header."""
        answer = subprocess.run(["curl", "-sSig", "--path-as-is", "-H", "Expect:", "-m", str(LIMIT), *self.options, *options,
                                 f"http://127.0.0.1:{self.server.ports['webmail']}{address}"],
                                input=data, capture_output=True, check=True).stdout
        head, _, body = answer.partition(b"\r\n\r\n")
        status, *lines = head.decode().split("\r\n")
        return Reply(int(status.split()[1]), dict(line.split(": ", 1) for line in lines), body)

    def request(self, name, *options, query=None, form=None):
        """With a form it is a POST."""
        if self.id:
            options += "-H", f"Authorization: {self.id}"
        if form is not None:
            options += "--data-binary", "@-"
        return self.fetch(f"/api/{name}?{urllib.parse.urlencode(query or {})}", *options,
                          data=urllib.parse.urlencode(form or {}).encode())

    def envelope(self, name, *options, query=None, form=None):
        return json.loads(self.request(name, *options, query=query, form=form).body)

    @staticmethod
    def data_of(envelope):
        assert envelope.keys() == {"data"}, envelope
        return envelope["data"]

    def get(self, name, /, **query):
        return self.data_of(self.envelope(name, query=query))

    def post(self, name, /, **form):
        return self.data_of(self.envelope(name, form=form))

    def error(self, name, /, **form):
        return self.envelope(name, form=form).get("errors", [None])[0]

    def upload(self, name, files, field="file", **query):
        """Files are pairs of name and content; answers the envelope."""
        options = []
        for number, (file_name, content) in enumerate(files):
            path = self.server.folder / f"upload{number}"
            path.write_bytes(content)
            options += "-F", f'{field}=@{path};filename="{file_name}"'
        return self.envelope(name, *options, query=query)

    def download(self, name, /, **query):
        return self.request(name, query=query)

    def emails(self, folder="Inbox", **query):
        return self.get("folder", folder=folder, **query)["emails"] or []

    def wait_for(self, subject):
        """The UID of that message in the inbox."""
        return wait_until(lambda: next((e["uid"] for e in self.emails() if e["subject"] == subject), None), subject)

    def read(self, uid, **query):
        """A message and its text."""
        view = self.get("email", uid=uid, **query)
        return view, self.download("file", path=view["bodyPath"]).body.decode()


class WebMailServer(MailServer):
    SERVICES = *MailServer.SERVICES, "webmail"

    def __init__(self, mailboxes=None, settings=None, group=None, aliases=None):
        """`group` holds the settings of the group that everybody is in; aliases are names and their mailboxes."""
        settings = dict(settings or {})
        settings["webmail"] = {"defaulttemplatedir": "pages\\"} | settings.get("webmail", {})
        super().__init__(mailboxes, settings)
        self.mailboxes = mailboxes or {"ann": "secret"}
        self.pages = self.folder / "pages"
        (self.pages / "assets/captcha").mkdir(parents=True)
        (self.pages / "assets/captcha/grey.jpg").write_bytes(plain_jpeg(320, 96))
        (self.pages / "index.html").write_text("<p>The application</p>")
        if group:
            settings_files.write(self.config / "accounts/groups.ini", {"-": [{"group": "<Default>"} | group]})
        if aliases:
            settings_files.write(self.config / "accounts/aliases.ini", {"-": [
                {"address": f"{name}@{self.DOMAIN}", "foruser": mailbox, "fordomain": self.DOMAIN}
                for name, mailbox in aliases.items()]})

    def visitor(self, *options):
        return Browser(self, options=options)

    def log_in(self, user, password=None):
        login = self.visitor().post("login", username=user, domain=self.DOMAIN, password=password or self.mailboxes[user])
        return Browser(self, login["id"])

    def imap(self, user):
        client = imaplib.IMAP4("127.0.0.1", self.ports["imap4"], timeout=LIMIT)
        client.login(f"{user}@{self.DOMAIN}", self.mailboxes[user])
        return client

    def temporary_files(self):
        return sorted(file.name for file in (self.folder / "temp").glob("web*"))


def with_domain_admins(server, *admins):
    """They administer example.org and example.net, but not example.com."""
    def domain(name, **more):
        return {"enabled": True, "domain": name, "mode": 0, "dir": f"config\\accounts\\{name}\\"} | more
    settings_files.write(server.config / "accounts/domains.ini", {"-": [
        domain("example.org", usedomainadmins=True, domainadmins=";".join(admins), usemultidomainadmin=True, multidomainadmin="example.net"),
        domain("example.net"), domain("example.com")]})
    return server
