"""Reading, sorting and writing mail through WebMail's API."""
import concurrent.futures
import contextlib
import email
import email.message
import email.policy
import html
import http.client
import json
import re
import smtplib
import struct
import unittest

from mail_server import run_tests, wait_until
from web_mail import SIGN_UPS, Browser, WebMailServer, as_form, names_in_session

USERS = {name: "secret" for name in ("ann", "bob", "cy", "dora", "eve", "fay", "gus", "hal", "ida", "jo", "kim", "lee", "max", "ned", "nia", "oli", "pam", "tea", "uma", "vic", "zed")}
PICTURE, REPORT = b"\x89PNG picture", bytes(range(256)) * 40

BOUNCE = b"\r\n".join([
    b"Subject: Returned", b"Content-Type: multipart/report; report-type=delivery-status; boundary=b", b"",
    b"--b", b"", b"Nobody is there.", b"--b", b"Content-Type: message/delivery-status", b"", b"Status: 5.1.1", b"--b--", b""])


def message(subject, text="Hello", page=None, pictures=(), sender="Zoë Zett <zoe@example.net>", **headers):
    mail = email.message.EmailMessage(email.policy.SMTP)
    for name, value in ({"From": sender, "To": "ann@example.org", "Subject": subject} | headers).items():
        mail[name.replace("_", "-")] = value
    if text is not None:
        mail.set_content(text)
    if page:
        (mail.set_content if text is None else mail.add_alternative)(page, subtype="html", charset="iso-8859-1")
        for content_id in pictures:
            mail.get_body().add_related(PICTURE + content_id.encode(), "image", "png", cid=f"<{content_id}>")
    return mail


def rich_message(**headers):
    mail = message("Re:Lunch", "Shall we <eat>?", '<p onclick="x()">Caf\xe9 <img src="CID:logo%40x"> cid:logo@x <script>evil()</script>'
                   '<a href="mailto:zoe@example.net?subject=Hi%20there&id=bad">write</a>', ["logo@x"], **headers)
    mail.add_attachment(REPORT, "application", "pdf", filename="../Größe\u202e.pdf")
    mail.add_attachment(message("", "Inner text", '<img src="cid:in">', ["in"]))
    return mail


def addresses(page, attribute="src"):
    return [html.unescape(found) for found in re.findall(f'{attribute}="([^"]*)"', page)]


class WebMailTest(unittest.TestCase):
    """Each test has a user of its own."""

    @classmethod
    def setUpClass(cls):
        settings = SIGN_UPS | {"maxmailsperpage": 3, "maxrecipientspermail": 3}
        cls.server = cls.enterClassContext(WebMailServer(USERS, {"webmail": settings}, aliases={"dory": "dora"}))

    def mailbox(self, user, *mails, folder="Inbox"):
        """Logs in with these in the folder, the first the oldest, and looks at it."""
        with self.server.imap(user) as imap:
            for number, mail in enumerate(mails):
                self.assertEqual(imap.append(folder, None, f'"01-Jan-2024 10:{number:02}:00 +0000"', bytes(mail))[0], "OK")
        browser = self.server.log_in(user)
        return browser, sorted(entry["uid"] for entry in browser.emails(folder))

    def stored(self, user, folder):
        """The folder as IMAP4 sees it: flags and message of each."""
        with self.server.imap(user) as imap:
            count = int(imap.select(folder, readonly=True)[1][0])
            fetched = (imap.fetch(str(n + 1), "(FLAGS BODY.PEEK[])")[1][0] for n in range(count))
            return [(head.decode(), email.message_from_bytes(text, policy=email.policy.default)) for head, text in fetched]

    def test_from_the_sign_up_to_every_page(self):
        self.server.visitor().post("register", username="new", domain="example.org", password="first", confirmPassword="first",
                                   firstName="Nina", passwordResetQuestion="Colour?", passwordResetAnswer="Mauve")
        self.server.mailboxes = self.server.mailboxes | {"new": "first"}
        with smtplib.SMTP("127.0.0.1", self.server.ports["smtp"]) as smtp:
            smtp.sendmail("zoe@example.net", "new@example.org", bytes(rich_message(Reply_To="max@example.org")))
        new = self.server.log_in("new")
        uid = new.wait_for("Re:Lunch")
        view, page = new.read(uid)
        self.assertEqual(new.fetch(addresses(page)[0]).body, PICTURE + b"logo@x")
        self.assertIn("Inner text", new.read(uid, attachmentIndex=view["attachments"][1]["index"], view="text")[1])

        def posted(form):
            return as_form(form) | {"to": "max@example.org", "usecopyto": ""}
        for mode in "reply", "forward":
            new.post("composesend", **posted(new.get("compose", mode=mode, uid=uid)))
        form = new.get("compose") | {"subject": "Later", "body": '<img src="/ComposeAttachment?name=&view=10%3A30.png">'}
        new.upload("composeattachmentupload", [("10:30.png", PICTURE)])
        new.post("composesavedraft", **posted(form))
        [draft] = new.emails("Drafts")
        form = new.get("compose", mode="edit", uid=draft["uid"])
        self.assertEqual(new.fetch(addresses(form["body"])[0]).body, PICTURE)
        new.post("composesend", **posted(form))

        for name in "personalinformation", "accountoptions", "autoresponse", "signatures", "filters", "language":
            shown = new.get(name)
            new.post(name, **as_form(shown))
            self.assertEqual(new.get(name), shown)
        new.post("addressbookcontact", displayName="Max", emailAddress="max@example.org")
        new.post("addressbookgroup", displayName="Friends", names="Max")
        new.post("pop3retrieval", host="pop.example.net")
        self.assertEqual(new.upload("filestoreupload", [("notes.txt", b"one")]), {"data": None})
        new.post("changepassword", oldPassword="first", newPassword="second", confirmNewPassword="second")
        self.server.mailboxes["new"] = "second"

        [(flags, _)] = self.stored("new", "Inbox")
        self.assertTrue("\\Seen" in flags and "\\Answered" in flags, flags)
        self.assertEqual(self.stored("new", "Drafts"), [])
        sent = [(mail["From"], mail["Subject"]) for _, mail in self.stored("new", "Sent")]
        self.assertEqual(sent, [("Nina <new@example.org>", subject) for subject in ("Re: Lunch", "Fwd: Lunch", "Later")])
        wait_until(lambda: len(self.server.subjects("max")) == 3, "the arrival of all three")

    def test_a_form_that_is_posted_again_sends_and_saves_nothing_more(self):
        """As browsers do by themselves when the connection breaks before the answer."""
        oli = self.server.log_in("oli")
        for name, folder in ("composesavedraft", "Drafts"), ("composesend", "Inbox"):
            number = oli.get("compose")["number"]
            oli.upload("composeattachmentupload", [("a.txt", b"attached")])
            form = {"number": number, "to": "oli@example.org", "subject": f"Once, by {name}"}
            first = oli.post(name, **form)
            again = self.server.log_in("oli")  # and so may its owner
            self.assertEqual([oli.post(name, **form), again.post(name, **form)], [first, first])
            if name == "composesend":  # what has gone takes no corrections
                for change in {"to": "bob@example.org"}, {"files": "b.txt"}:
                    self.assertEqual(oli.error(name, **form | change), "errorSentBefore")
            oli.get("compose")
            oli.post("composesend", to="oli@example.org", subject="Last")
            oli.wait_for("Last")
            self.assertEqual([(mail["subject"], mail["hasAttachments"]) for mail in oli.emails(folder) if "Once" in mail["subject"]],
                             [(form["subject"], True)])

    def test_a_draft_that_two_people_send_at_one_moment_goes_once_and_is_none_any_more(self):
        two = [self.server.log_in("tea") for _ in range(2)]
        for subject in "One", "Two", "Moved meanwhile":
            form = {"to": "tea@example.org", "subject": subject}
            uid = two[0].post("composesavedraft", **form)["uid"]
            drafts = [tea.emails("Drafts") and tea.get("compose", mode="edit", uid=uid) for tea in two]
            if subject == "Moved meanwhile":
                two[0].post("foldermove", uids=uid, folder="Archive")
            with concurrent.futures.ThreadPoolExecutor() as pool:
                sent = pool.map(lambda tea, draft: tea.post(
                    "composesend", number=draft["number"], sentAs=draft["sentAs"], **form), two, drafts)
                self.assertEqual(list(sent), [None, None])
            two[0].wait_for(subject)
        two[0].post("composesend", to="tea@example.org", subject="Last")
        two[0].wait_for("Last")
        self.assertEqual([len(self.stored("tea", folder)) for folder in ("INBOX", "Drafts", "Deleted", "Archive")], [4, 0, 2, 1])
        for flags, _ in self.stored("tea", "Deleted") + self.stored("tea", "Archive"):
            self.assertTrue("\\Seen" in flags and "\\Draft" not in flags, flags)

    def test_two_tabs_of_a_session_write_and_read_each_their_own(self):
        pam, [first, second] = self.mailbox("pam", b"Subject: One\r\n\r\n", b"Subject: Two\r\n\r\n")
        numbers = [pam.get("compose")["number"] for _ in range(2)]
        for number, name in zip(numbers, "ab"):
            pam.upload("composeattachmentupload", [(name, b"content"), ("cancelled", b"too late")], number=number)
            kept = pam.post("composeattachmentupload", number=number, files=json.dumps([[name, 7]]))["attachments"]
            self.assertEqual([a["name"] for a in kept], [name], "what the page shows")
        pam.post("composesend", number=numbers[1], to="pam@example.org", subject="B")
        view, _ = pam.read(pam.wait_for("B"))
        self.assertEqual([a["name"] for a in view["attachments"]], ["b"])
        for name, form in ("composesend", {"to": "pam@example.org", "subject": "C"}), ("composeattachmentdelete", {"name": "a"}):
            self.assertEqual(pam.error(name, number=12345, **form), "errorAttachmentsLost")
        pam.post("composesend", number=numbers[0], to="pam@example.org", subject="A")
        view, _ = pam.read(pam.wait_for("A"))
        self.assertEqual([a["name"] for a in view["attachments"]], ["a"])

        pam.post("foldermove", uids=first, folder="Archive")
        [archived] = pam.emails("Archive")
        self.assertEqual(pam.read(second, folder="Inbox")[0]["subject"], "Two")
        self.assertEqual(pam.envelope("folderdelete", query={"folder": "Inbox"}, form={"uids": f"{archived['uid']},{second}"}), {"data": None})
        self.assertEqual(len(pam.emails("Archive")), 1)
        self.assertNotIn(second, [entry["uid"] for entry in pam.emails()])
        left = [entry["uid"] for entry in pam.emails()]
        for name, form in ("folderdelete", {}), ("foldermove", {"folder": "Archive"}), ("folderread", {}):
            refused = pam.envelope(name, query={"folder": "Gone"}, form={"uids": ",".join(map(str, left))} | form)
            self.assertIn("errors", refused, "another tab has deleted that folder")
        self.assertEqual([entry["uid"] for entry in pam.emails()], left)

    def test_a_message_with_pictures_and_an_attached_message(self):
        ann, [uid] = self.mailbox("ann", rich_message())
        view = ann.get("email", uid=uid)
        self.assertEqual((view["view"], view["from"]["name"], view["isAttachedMail"]), ("html", "Zoë Zett", False))
        self.assertEqual([(a["name"], a["isAttachedMail"]) for a in view["attachments"]], [("..Größe.pdf", False), ("No Subject", True)])
        self.assertIn("\\Seen", self.stored("ann", "Inbox")[0][0])

        body = ann.download("file", path=view["bodyPath"])
        page = body.body.decode()
        self.assertEqual(body.headers["Content-Type"], "text/html; charset=utf-8")
        self.assertIn("<p>Café ", page)
        self.assertNotIn("evil", page)
        self.assertNotIn(ann.id, page)
        self.assertEqual(addresses(page, "href"), [f"/Compose?folder=Inbox&mailtoUid={uid}&mailto=zoe%40example.net&subject=Hi%20there"])
        picture = ann.fetch(addresses(page)[0])
        self.assertEqual((picture.body, picture.headers["Content-Type"]), (PICTURE + b"logo@x", "image/png"))
        report, attached = view["attachments"]
        pdf = ann.download("emailattachment/report.pdf", uid=uid, index=report["index"])
        self.assertEqual((pdf.body, report["sizeBytes"]), (REPORT, len(REPORT)))
        for download in body, picture, pdf:
            self.assertRegex(download.headers["Content-Security-Policy"], "^sandbox (?!.*(scripts|same-origin))")
            self.assertEqual((download.headers["X-Content-Type-Options"], download.headers["Referrer-Policy"]), ("nosniff", "no-referrer"))

        inner, page = ann.read(uid, attachmentIndex=attached["index"])
        self.assertEqual((inner["isAttachedMail"], inner["attachments"]), (True, None))
        self.assertEqual(ann.fetch(addresses(page)[0]).body, PICTURE + b"in")
        source = ann.read(uid, attachmentIndex=attached["index"], view="source")[1]
        self.assertTrue("Inner text" in source and "application/pdf" not in source)
        self.assertRegex(ann.read(uid, view="TEXT")[1], r"(?s)^<pre .*Shall we &lt;eat&gt;\?")
        self.assertIn("&lt;zoe@example.net&gt;", ann.read(uid, view="source")[1])

        # Nothing else is ever sent, and nothing twice.
        other = self.server.log_in("ann")
        unread = ann.get("email", uid=uid)["bodyPath"]
        for browser, path in (ann, view["bodyPath"]), (other, unread), (ann, "config/accounts/users.ini"), (ann, ""):
            self.assertEqual(browser.envelope("file", query={"path": path}), {"data": None})
        for query in {"index": -1}, {"index": 99}, {"cid": "none"}, {"index": 0, "attachmentIndex": report["index"]}, {}:
            self.assertEqual(ann.envelope("emailattachment", query={"uid": uid} | query), {"data": None})
        self.assertEqual(ann.envelope("email", query={"uid": 999})["errors"], ["errorUid"])
        ann.get("logout")
        wait_until(lambda: not (self.server.folder / unread).exists(), "the end of the session's files")

    def test_a_text_goes_on_behind_a_picture(self):
        """As telephones send it. No text hides another one, turns it round or makes it black on black."""
        mail = message("Trip", None, '<body bgcolor="#000000">one<div style="display: none"><!--')
        mail.add_attachment(PICTURE, "image", "png", filename="a.png")
        mail.add_attachment('<body dir="rtl">two <img src="cid:b">', subtype="html", disposition="inline")
        mail.add_attachment(PICTURE, "image", "png", filename="b.png", cid="<b>")
        mail.add_attachment("BEGIN:VCALENDAR", subtype="calendar", disposition="inline")
        zed, [uid, invitation] = self.mailbox("zed", mail, b"Content-Type: text/calendar\r\n\r\nBEGIN:VCALENDAR\r\n")
        self.assertEqual([a["fileExtension"] for a in zed.get("email", uid=invitation)["attachments"]], ["ics"])
        view, page = zed.read(uid)
        self.assertRegex(page, '^<div><div style="background-color:#000000"[^>]*>one<div style="display: none"></div></div></div>'
                               '<div><div dir="rtl">two <img src="[^"]+">')
        self.assertEqual([a["fileExtension"] for a in view["attachments"]], ["png", "ics"])
        self.assertRegex(zed.read(uid, view="text")[1], r"one\s+two")
        form = zed.get("compose", mode="forward", uid=uid)
        self.assertRegex(form["body"], "one<div.*></div></div><div>two <img")
        self.assertEqual([a["fileExtension"] for a in form["attachments"]], ["png", "ics"])

    def test_a_search_sees_what_people_see(self):
        texts = {
            "plain": "Content-Type: text/plain; charset=utf-8\n\nBr\u00f6tchen, ab, F\u0130YAT",
            "quoted": "Content-Type: text/plain; charset=iso-8859-1\nContent-Transfer-Encoding: quoted-printable\n\nBR=D6T=\nCHEN",
            "html": "Content-Type: text/html\n\n<p class=ab>Br&ouml;t<b>chen</b></p>",
            "coded": "From: =?utf-8?q?J=C3=B6rg?=\n\t<j@example.net>\nContent-Transfer-Encoding: base64\n\nMTIzYWJhYmFi",
            "file": "Content-Type: application/pdf; name=Offer.pdf\n\n%PDF",
        }
        raw = [f"Subject: {name} =?utf-8?b?w5xiZXJzaWNodA==?=\n{text}\n".replace("\n", "\r\n").encode() for name, text in texts.items()]
        old = "From: Иван <i@example.net>\r\nSubject: Счёт\r\nContent-Type: text/plain; charset=windows-1251\r\n\r\n"
        ann, _ = self.mailbox("ned", *raw, old.encode("cp1251"))

        def found(text, mode="searchEntireMail"):
            pages = (ann.emails(searchText=text, searchMode=mode, page=page) for page in (1, 2))
            return sorted({entry["subject"].split()[0] for entries in pages for entry in entries})
        self.assertEqual(found("br\u00f6TCHEN"), ["html", "plain", "quoted"])
        self.assertEqual(found("fiyat"), ["plain"])
        self.assertEqual(found("MTIz"), [])
        self.assertEqual(found("123abab"), ["coded"])
        self.assertEqual(found("class=ab"), [])
        for mode in "searchHeader", "searchEntireMail":
            self.assertEqual(found("transfer", mode), [])
            self.assertEqual(found("иван", mode), ["Счёт"])
        self.assertEqual(found("offer.pdf"), ["file"])
        self.assertEqual(found("J\u00d6RG <j", "searchHeader"), ["coded"])
        self.assertEqual(found("\u00fcbersicht", "searchSubject"), sorted(texts))

    def test_the_list_in_order_on_pages_and_searched(self):
        subjects = ["delta", "Alpha", "=?utf-8?q?ech=6F?=", "bravo", "charlie"]
        raw = (f"From: {'edcba'[n]}@example.net\r\nSubject: {s}\r\n\r\n{'x' * 65470}needle{n % 2}\r\n".encode() for n, s in enumerate(subjects))
        bob, _ = self.mailbox("bob", *raw)

        def shown(**query):
            return " ".join(entry["subject"] for entry in bob.emails(**query))
        self.assertEqual(shown(), "charlie bravo echo")
        self.assertEqual(shown(page=-1), "Alpha delta")
        self.assertEqual(shown(sortMode="SUBJECT", sortReverse="false"), "Alpha bravo charlie")
        self.mailbox("bob", message("beta"))
        self.assertEqual(shown(), "Alpha beta bravo")
        self.assertEqual(shown(searchText="ECHO", searchMode="searchSubject"), "echo")
        self.assertEqual(shown(searchText="echo", searchMode="searchHeader"), "echo")
        self.assertEqual(shown(searchText="b@example", searchMode="searchHeader"), "bravo")
        self.assertEqual(shown(searchText="Needle0", searchMode="searchEntireMail", page=2), "charlie delta echo")

        charlie, delta, echo = (entry["uid"] for entry in bob.emails())
        view = bob.get("email", uid=delta)
        self.assertEqual((view["previousUid"], view["nextUid"]), (charlie, echo))
        bob.post("folderdelete", uids=f"{echo},,x")
        listing = bob.get("folder")
        self.assertEqual((listing["mailCount"], listing["unreadCount"], listing["params"]["searchText"]), (2, 1, "Needle0"))
        self.assertEqual(bob.envelope("folder", query={"folder": "../ann/Inbox"})["errors"], ["errorFolder"])
        listing = bob.get("folder", stopSearch="true", page=2)
        self.assertEqual((listing["mailCount"], listing["pageCount"], listing["params"]["page"]), (5, 2, 1))

        bob.post("folderunread", uids=delta)
        bob.post("folderread", uids=f"{charlie},{charlie}")
        self.assertEqual([str(mail["Subject"]) for flags, mail in self.stored("bob", "Inbox") if "\\Seen" in flags], ["charlie"])
        bob.post("foldermove", folder="Archive", uids=charlie)
        bob.post("foldermoveemails", folder="deleted", destination="ARCHIVE")
        self.assertEqual(shown(folder="Archive"), "charlie echo")
        self.assertEqual(bob.error("foldermove", folder="Nowhere", uids=charlie), "errorMove")
        self.assertEqual(bob.error("foldermoveemails", folder="Inbox", destination="INBOX"), "errorMoveAllEmailsInvalidName")

    def test_folders(self):
        cy, _ = self.mailbox("cy")
        for parent, name in ("", "apple"), ("Work", "Old"), ("Inbox", "Lists"), ("", "Workshop"):
            cy.post("foldersnew", parentFolder=parent, newFolder=name)
        for name, error in ("", "errorNewFolderInvalidName"), ("a.b", "errorNewFolderInvalidName"), ("APPLE", "errorNewFolder"):
            self.assertEqual(cy.error("foldersnew", newFolder=name), error)
        self.assertEqual(cy.post("foldersrename", originalParentFolder="Work", originalFolder="Old", parentFolder="Work", newFolder="New"),
                         {"originalFolder": "Work.Old", "newFolder": "Work.New"})
        self.mailbox("cy", message("kept"), folder="Inbox.Lists")
        self.mailbox("cy", message("thrown away"), folder="Work.New")
        cy.emails("Work.New")
        folders = {folder["name"]: folder for folder in cy.get("folders")["folders"]}
        self.assertEqual(list(folders), ["Inbox", "Inbox.Lists", "Drafts", "Sent", "Deleted", "Archive", "Junk E-mail",
                                         "Work", "Work.New", "Workshop", "apple"])
        true_of = {name: {key for key, value in folder.items() if value is True} for name, folder in folders.items()}
        self.assertEqual(true_of["Work"], {"real", "hasChildren", "expanded", "canDelete"})
        self.assertEqual(true_of["Inbox.Lists"], {"real", "canExpand", "canHide", "canDelete"})
        self.assertEqual(true_of["Junk E-mail"], {"real", "canExpand", "isJunk", "isSpecial"})
        self.assertEqual([folders["Work.New"][key] for key in ("displayName", "tabCount", "unreadMailCount")], ["New", 1, 1])

        self.assertEqual(cy.error("foldersdelete", folder="inbox"), "errorDeleteFolder")
        cy.post("foldersread", folder="inbox.lists")
        self.assertEqual([(e["subject"], e["read"]) for e in cy.emails("Inbox.Lists")], [("kept", True)])
        cy.post("foldersdelete", folder="work")
        self.assertEqual([e["subject"] for e in cy.emails("Deleted")], ["thrown away"])
        cy.post("foldersempty", folder="Deleted")
        self.assertEqual(cy.emails("Deleted"), [])
        with self.server.imap("cy") as imap:
            for names in b" ".join(imap.list()[1]), b" ".join(imap.lsub()[1]):
                self.assertTrue(b"Workshop" in names and b"Work." not in names, names)

    def test_a_reply_becomes_a_draft_and_is_sent_from_another_session(self):
        dora, [uid] = self.mailbox("dora", rich_message(Reply_To="eve@example.org", To="Dory <DORY@example.org>, <b>@example.net",
                                                        Cc="fay@example.org", Message_ID="<one@example.net>"))
        form = dora.get("compose", mode="replyAll", uid=uid)
        self.assertEqual((form["subject"], form["aliases"]), ("Re: Lunch", ["dora@example.org", "dory@example.org"]))
        self.assertEqual((form["tos"][0]["address"], form["ccs"][0]["address"]), ("eve@example.org", "fay@example.org"))
        self.assertNotIn("dory", json.dumps(form["tos"]).lower())
        self.assertIn("From: &quot;Zoë Zett&quot; &lt;zoe@example.net&gt;<br />", form["body"])
        self.assertNotRegex(form["body"], "onclick|script")
        [link] = addresses(form["body"])
        picture = dora.fetch(link)
        self.assertEqual((picture.body, picture.headers["Pragma"]), (PICTURE + b"logo@x", "no-cache"))

        names = dora.upload("composeattachmentupload", [("a b.txt", b"one"), ("A B.TXT", b"two"), ("gone", b""), ("写真 ö.png", b"3")])["data"]["attachments"]
        self.assertEqual([a["name"] for a in names], ["inline_1.png", "a b.txt", "0_A B.TXT", "gone", "写真 ö.png"])
        dora.post("composeattachmentdelete", name="GONE")
        foreign = f'<img src="http://example.net/p?id={dora.id}&view=a%20b.txt">{dora.id[:9]}{dora.id}{dora.id[9:]}'
        fields = {"from": "Dory@example.org", "to": "eve@example.org; no address", "bcc": "fay@example.org", "subject": form["subject"],
                  "view": "html", "importance": 2, "usecopyto": "", "copytofolder": "Replies"}
        body = form["body"].replace('"/Compose', '"https://mail.example.org/Compose') + foreign
        saved = dora.post("composesavedraft", body=body, **fields)
        self.assertEqual(saved, {"folder": "Drafts", "page": 1, "uid": dora.emails("Drafts")[0]["uid"]})
        [(flags, draft)] = self.stored("dora", "Drafts")
        self.assertIn("\\Draft", flags)
        for part in draft.walk():
            self.assertNotIn(dora.id.encode(), part.get_payload(decode=True) or b"")

        later = self.server.log_in("dora")
        [entry] = later.emails("Drafts")
        self.assertTrue(later.get("email", uid=entry["uid"])["isDraft"])
        form = later.get("compose", mode="edit", uid=entry["uid"])
        self.assertEqual([form[key] for key in ("from", "importance", "useCopyTo", "copyToFolder")], ["Dory@example.org", 2, True, "Replies"])
        own, other = addresses(form["body"])
        self.assertEqual((later.fetch(own).body, other), (PICTURE + b"logo@x", "http://example.net/p?id=&view=a%20b.txt"))
        later.emails("Inbox")
        later.post("composesend", body=form["body"], mode="reply", uid=uid, **fields)

        self.server.log_in("eve").wait_for("Re: Lunch")
        self.server.log_in("fay").wait_for("Re: Lunch")
        [(_, mail)] = self.stored("eve", "Inbox")
        self.assertEqual([mail[name] for name in ("From", "To", "Bcc", "In-Reply-To", "X-Priority")],
                         ["dory@example.org", "eve@example.org", None, "<one@example.net>", "1"])
        parts = {part.get_filename(): part for part in mail.walk() if part.get_filename()}
        self.assertEqual({name: part.get_payload(decode=True) for name, part in parts.items()},
                         {"inline_1.png": PICTURE + b"logo@x", "a b.txt": b"one", "0_A B.TXT": b"two", "写真 ö.png": b"3"})
        self.assertEqual(addresses(mail.get_body(["html"]).get_content()), ["cid:" + parts["inline_1.png"]["Content-ID"][1:-1], other])
        self.assertTrue(later.emails()[0]["replied"])
        self.assertEqual((len(later.emails("Drafts")), len(later.emails("Replies"))), (0, 1))

        own = [message(to, sender="dory@example.org", To=to, Cc="c@example.net") for to in ("b@example.net", "dora@example.org")]
        invitation = message("for her", sender="eve@example.org", To="b@example.net", Reply_To="dory@example.org")
        dora, uids = self.mailbox("dora", *own, invitation, folder="Archive")
        forms = [dora.get("compose", mode="reply", uid=uid) for uid in uids]
        self.assertEqual([[one["address"] for one in form["tos"]] for form in forms], [["dory@example.org", "b@example.net"], ["dory@example.org"], ["dory@example.org"]])
        self.assertEqual([one["address"] for one in forms[0]["ccs"]], ["c@example.net"])

    def test_forwards(self):
        gus, [rich, plain, bounce] = self.mailbox("gus", rich_message(Importance="High"), message("FW: <Notes>", "a < b\nc"), BOUNCE)
        self.assertEqual([a["name"] for a in gus.get("compose", mode="forward", uid=bounce)["attachments"]], ["delivery-status.txt"])
        self.assertIn("Subject: FW: &lt;Notes&gt;<br /><br /><div>a &lt; b<br>c", gus.get("compose", mode="forward", uid=plain)["body"])
        self.assertEqual(gus.envelope("compose", query={"mode": "edit", "uid": plain})["errors"], ["errorEditDraft"])
        for mode, attached in ("forward", ["..Größe.pdf", "No Subject"]), ("forwardAsAttachment", ["Re:Lunch.eml"]):
            gus.emails()
            form = gus.get("compose", mode=mode, uid=rich)
            self.assertEqual((form["subject"], form["importance"], [a["name"] for a in form["attachments"]]), ("Fwd: Lunch", 2, attached))
            gus.post("composesend", to="hal@example.org", subject=mode, view="html", body=form["body"], mode=mode, uid=rich,
                     **{"from": "somebody@example.org"})
            hal = self.server.log_in("hal")
            view, page = hal.read(hal.wait_for(mode))
            self.assertEqual((view["from"]["address"], len(view["attachments"])), ("gus@example.org", len(attached)))
            self.assertEqual(hal.fetch(addresses(page)[0]).body, PICTURE + b"logo@x")
        inner = hal.get("email", uid=view["uid"], attachmentIndex=view["attachments"][0]["index"])
        pdf = hal.download("emailattachment", uid=view["uid"], attachmentIndex=view["attachments"][0]["index"], index=inner["attachments"][0]["index"])
        self.assertEqual(pdf.body, REPORT)
        self.assertEqual([entry["forwarded"] for entry in gus.emails()], [False, False, True])
        for to in "", "nobody", "a@example.org,b@example.org;c@example.org,d@example.org":
            self.assertEqual(gus.error("composesend", to=to), "errorSendFailed")
        self.assertEqual(gus.emails("Sent"), [])
        gus.post("composesend", to="gus@example.org", subject="Lines", view="text", body="one\ntwo", usecopyto="", copytofolder="Sent")
        self.assertIn("one\r\ntwo", self.stored("gus", "Sent")[0][1].get_payload())

    def test_a_mailed_draft_file_shows_no_attachment_but_its_own(self):
        marker = "id={{@{QBWEBMAIL_COMPOSE_IMAGE_333819}@}}"
        body = f'<img src="http://example.net/?{marker}" onerror="x()"><img src="http://example.net/ComposeAttachment?{marker}&view=a">'
        texts = [b""] * 6 + [body.encode(), b""]
        mail = message("trap", X_QBWebMail_Draft="3")
        mail.add_attachment(struct.pack("<4I1024x", 3, 2, 0, 1) + b"".join(struct.pack("<I", len(t)) + t for t in texts),
                            "application", "octet-stream", filename="QBWEBMAIL_DRAFT_V3.DFT")
        ida, [uid] = self.mailbox("ida", mail)
        # Whoever sends such a mail makes no draft of it.
        self.assertEqual(ida.envelope("compose", query={"mode": "edit", "uid": uid})["errors"], ["errorEditDraft"])
        self.assertEqual((ida.get("email", uid=uid)["isDraft"], ida.emails()[0]["draft"]), (False, False))
        with self.server.imap("ida") as imap:
            imap.select("Inbox")
            imap.store("1", "+FLAGS", "(\\Draft)")
        ida.emails()
        self.assertEqual(ida.get("compose", mode="edit", uid=uid)["body"],
                         f'<img src="http://example.net/?{marker}">')

    def test_pictures_of_received_mail_are_kept_and_sent_but_no_link_to_them(self):
        uma, [uid] = self.mailbox("uma", rich_message())
        [link] = addresses(uma.read(uid)[1])
        older = f'<img src="/EmailAttachment?id={uma.id}&amp;uid={uid}&amp;cid=logo%40x&amp;folder=Inbox">'
        text = f'Yours <img src="http://mail.example.org:8000{html.escape(link)}">{older}'
        uma.post("signatures", useSignatureNew="true", signatureNew=text)
        self.assertRegex(uma.get("signatures")["signatureNew"], r'^Yours <img src="data:image/png;base64,[^"]+">$')
        copied = {"to": "vic@example.org", "subject": "Copied", "view": "html"}
        refused = uma.envelope("composesend", form=copied | {"body": text})  # without a word nothing is missing
        self.assertEqual(refused["errors"], ["errorPictureGone"])
        uma.post("composesend", body=refused["data"]["body"], **copied)
        uma.emails()
        uma.post("folderdelete", uids=uid)

        later = self.server.log_in("uma")
        uma.get("logout")
        self.assertNotIn(PICTURE, uma.fetch(link).body)
        form = later.get("compose")
        [shown] = addresses(form["body"])
        self.assertEqual(later.fetch(shown).body, PICTURE + b"logo@x")
        [_, odd] = later.upload("composeattachmentupload", [("a.webp", b"odd")])["data"]["attachments"]
        shown = later.fetch(odd["link"])
        self.assertEqual((shown.headers["Content-Type"], shown.body), ("image/webp", b"odd"))
        later.post("composeattachmentdelete", name="a.webp")
        later.post("composesend", to="vic@example.org", subject="Signed", view="html", body=form["body"])
        vic = self.server.log_in("vic")
        for subject in "Copied", "Signed":
            vic.wait_for(subject)
        for _, mail in self.stored("vic", "Inbox"):
            [picture] = [part for part in mail.walk() if part.get_content_maintype() == "image"]
            self.assertEqual(picture.get_payload(decode=True), PICTURE + b"logo@x")
            self.assertEqual(addresses(mail.get_body(["html"]).get_content()), ["cid:" + picture["Content-ID"][1:-1]])

    def test_a_reply_quotes_what_the_message_says(self):
        def stored(content_type, body, subject=b"Odd"):
            return b"Subject: %b\r\nFrom: zoe@example.net\r\nContent-Type: %b\r\n\r\n%b\r\n" % (subject, content_type, body)

        everybody = [f"reader{number}@example.net" for number in range(1500)]
        nia, _ = self.mailbox(
            "nia",
            stored(b"text/plain; charset=utf-8", "Grüße ".encode() + "ü".encode()[:1] + " für dich".encode()),
            stored(b"text/plain; charset=ISO-2022-JP", "日本".encode("iso2022_jp"), b"=?ISO-2022-JP?B?GyRCRnxLXBsoQg==?="),
            stored(b"text/html; charset=utf-8", b"<div>Hello,</div><div>see you at 5</div><table><tr><td>a<td>b</table>"),
            stored(b"text/plain", b"line\r\n" * 200_000),
            b"To: " + ",\r\n ".join(everybody).encode() + b"\r\n" + stored(b"text/plain", b"Hi"))
        with self.server.imap("nia") as imap:
            imap.select("Inbox")
            uids = imap.uid("search", "ALL")[1][0].decode().split()
        nia.post("accountoptions", **as_form(nia.get("accountoptions") | {"composeHtml": False}))
        quotes = [nia.get("compose", mode="replyAll", uid=uid) for uid in uids]
        self.assertIn("Grüße \uFFFD für dich\r\n", quotes[0]["body"])
        self.assertEqual((quotes[1]["subject"], quotes[1]["body"].count("日本")), ("Re: 日本", 2))
        self.assertTrue(quotes[2]["body"].endswith("Hello,\r\nsee you at 5\r\na b"), quotes[2]["body"])
        self.assertEqual([person["address"] for person in quotes[4]["tos"][1:]], everybody)

        nia.get("compose", mode="reply", uid=uids[3])
        nia.post("composesavedraft", subject="Long", view="text", body=quotes[3]["body"])
        [draft] = nia.emails("Drafts")
        self.assertEqual(nia.get("compose", mode="edit", uid=draft["uid"])["body"], quotes[3]["body"])

    def test_receipts_and_blocked_senders(self):
        asking = (message(f"ask {n}", Disposition_Notification_To="kim@example.org") for n in range(2))
        jo, [first, second, everybody] = self.mailbox("jo", *asking, message("spam", sender="*@example.net"))
        self.assertEqual([jo.get("email", uid=first)["readReceiptRequested"] for _ in range(2)], [True, False])
        jo.post("emailreadreceipt", uid=first, sendReceipt="true", dontAskAgain="true")
        view = jo.get("email", uid=second)
        self.assertEqual((view["readReceiptRequested"], view["canEditFilters"]), (False, True))
        self.assertEqual(jo.get("folder")["unreadCount"], 1)
        kim = self.server.log_in("kim")
        for subject, how in ("Read: ask 0", "MDN-sent-manually"), ("Read: ask 1", "MDN-sent-automatically"):
            self.assertIn(how, kim.read(kim.wait_for(subject), view="source")[1])
        self.assertEqual([entry["mailReceiptRead"] for entry in kim.emails()], [True, True])

        self.assertEqual(jo.error("emailblocksender", uid=everybody), "errorBlockSender")
        jo.post("emailblocksender", uid=first)
        self.assertFalse(jo.get("email", uid=second)["canEditFilters"])

    def test_any_input_gets_an_envelope(self):
        lee, [uid] = self.mailbox("lee", rich_message())
        keys = ("uid uids folder page mode mailto subject searchText searchMode attachmentIndex view newFolder parentFolder originalFolder "
                "destination to from body copytofolder usecopyto importance name names language index path displayName "
                "emailAddress indexes address format host port signatureNew sentFolder").split()
        names = [name for name in names_in_session() if name != "changepassword"]  # that one makes its caller wait
        for value in b"\xff\xfe\0\r\n<\"", "../../ann/Inbox", "9" * 100, "-1,":
            fields = {key: value for key in keys} | {"uid": uid}
            for name in names:
                self.assertIn("data", lee.envelope(name, query=fields))
                self.assertIn("data", lee.envelope(name, form=fields))
        self.assertEqual(lee.error("language", language=""), "errorUpdate")
        lee.post("language", language="x" * 1_000_000)
        lee.post("accountoptions", **dict.fromkeys(["draftsFolder", "passwordResetQuestion", "passwordResetAnswer"], "x" * 300_000))
        self.assertLess((self.server.config / "accounts/example.org/lee/config.ini").stat().st_size, 500_000)
        lee.post("composeattachmentdelete", name="x" * 1_000_000)
        self.assertLess(max(map(len, self.server.log("webmail").splitlines())), 200_000)
        self.assertEqual((lee.post("language", language="de"), lee.get("language")), ({"language": "de"},) * 2)
        self.assertEqual((len(lee.get("languages")["languages"]), len(lee.get("countries")["countries"])), (133, 242))
        self.assertEqual(Browser(self.server, "stale").envelope("folders"), {"data": None, "invalidSessionId": "stale"})


class RestrictedAccountTest(unittest.TestCase):
    def test_rights_limits_and_the_footer(self):
        group = {"allowwebmailsendtoexternal": False, "usemaxmailsizekb": True, "maxmailsizekb": 100,
                 "usemaxmailsendsperday": True, "maxmailsendsperday": 2}
        settings = {"usebasemessage": True, "basemessage": "Sent from ####FROMIP####", "allowhtmlcomposing": False, "disablehtmlreading": True}
        with WebMailServer(settings={"webmail": settings}, group=group) as server:
            with server.imap("ann") as imap:
                imap.append("Inbox", None, None, bytes(message("Page", None, "<style>p{}</style><P>a &lt; b")))
            ann = server.log_in("ann")
            uid = ann.wait_for("Page")
            view, page = ann.read(uid, view="html")
            self.assertEqual((view["view"], view["canViewHtml"], page), ("text", False, ""))
            self.assertRegex(ann.get("compose", mode="reply", uid=uid)["body"],
                             r'(?s)^\s+------ Original Email ------\s+From: "Zoë Zett" <zoe@example.net>.*Subject: Page\s+a < b\s*$')

            uploaded = ann.upload("composeattachmentupload", [("fits", bytes(45_000)), ("does not", bytes(45_000))])
            self.assertEqual(uploaded["errors"], ["errorAttachmentUploadTooLarge"])
            self.assertEqual(ann.error("composesavedraft"), "errorSaveDraftEmailTooLarge")
            self.assertEqual(ann.error("composesend", to="ann@example.org", body="x" * 50_000), "errorSendFailedEmailTooLarge")
            self.assertEqual(ann.error("composesend", to="ann@example.org,zoe@example.net"), "errorSendFailedExternalRelaying")
            ann.post("composesend", to="ann@example.org", subject="Hi", view="html", body="<b>Hi\n")
            view, page = ann.read(ann.wait_for("Hi"))
            self.assertEqual([a["name"] for a in view["attachments"]], ["fits"])
            self.assertIn("&lt;b&gt;Hi\r\n\r\n\r\n" + "_" * 76 + "\r\nSent from 127.0.0.1", page)
            self.assertEqual([ann.error("composesend", to="ann@example.org") for _ in range(2)], [None, "errorSendFailed"])
            wait_until(lambda: not server.temporary_files(), "the end of all temporary files")


class SeveralSessionsTest(unittest.TestCase):
    def test_what_browsers_do_not_read_takes_little_disk(self):
        limits = {"usemaxaccountsizekb": True, "maxaccountsizekb": 20_000, "usemaxmailsizekb": True, "maxmailsizekb": 20_000}
        with WebMailServer(group=limits) as server, contextlib.ExitStack() as browsers:
            mail = message("Large", "&" * 4_000_000)
            mail.add_attachment(bytes(9_000_000), "application", "zip", filename="a.zip")
            with server.imap("ann") as imap:
                imap.append("Inbox", None, None, bytes(mail))
            sessions = [server.log_in("ann") for _ in range(3)]
            [uid] = {session.emails()[0]["uid"] for session in sessions}
            with concurrent.futures.ThreadPoolExecutor() as pool:  # whoever is first marks it as read
                views = list(pool.map(lambda session: session.get("email", uid=uid, view="text"), sessions))
            self.assertTrue(all(view["bodyPath"] for view in views))
            for session in sessions * 6:
                session.get("email", uid=uid, view="text")
            self.assertLess(sum(file.stat().st_size for file in (server.folder / "temp").iterdir()), 402_653_184)
            for session in sessions[:2]:
                session.get("logout")
            self.assertEqual(sessions[2].read(uid, view="text")[1].count("&amp;"), 4_000_000)
            unread = server.temporary_files()

            for _ in range(3):
                browser = browsers.enter_context(contextlib.closing(http.client.HTTPConnection("127.0.0.1", server.ports["webmail"])))
                browser.request("GET", f"/api/emailattachment?index=2&uid={uid}", headers={"Authorization": sessions[2].id})
                self.assertEqual(browser.getresponse().headers["Content-Length"], "9000000")
            self.assertEqual(server.temporary_files(), unread)
            self.assertEqual(sessions[2].upload("filestoreupload", [("film", bytes(70_000_000))])["errors"], ["errorTooLarge"])

    def test_a_mail_that_has_lost_its_files_is_not_sent_without_them(self):
        with WebMailServer() as server:
            ann = server.log_in("ann")
            for name in "film", "end":
                self.assertNotIn("errors", ann.upload("composeattachmentupload", [(name, bytes(2000))]))
            (server.folder / "temp" / server.temporary_files()[0]).unlink()  # another mail needed its room

            mail = {"to": "ann@example.org", "subject": "Film"}
            self.assertEqual([ann.error(name, **mail) for name in ("composesend", "composesavedraft")], ["errorAttachmentsLost"] * 2)
            for name in "film", "end":
                ann.post("composeattachmentdelete", name=name)
            ann.post("composesend", **mail)

    def test_a_reply_that_nobody_reads_keeps_no_colleague_waiting(self):
        with WebMailServer() as server:
            phone, desk = server.log_in("ann"), server.log_in("ann")
            with contextlib.closing(http.client.HTTPConnection("127.0.0.1", server.ports["webmail"])) as unread:
                unread.request("POST", "/api/composeconvertbodytohtml", b"body=" + b"<" * 13_000_000,
                               {"Authorization": phone.id, "Content-Type": "application/x-www-form-urlencoded"})
                with contextlib.closing(unread.getresponse()):
                    self.assertIsNone(desk.error("composeconvertbodytohtml", body="<" * 2_000_000))


if __name__ == "__main__":
    run_tests()
