"""The pages of WebMail on which users look after their accounts, and administrators after their domains."""
import re
import smtplib
import unittest

from mail_server import run_tests, settings_files, wait_until
from web_mail import WebMailServer, as_form, names_in_session, with_domain_admins

MASK = "*" * 10
USERS = {name: "secret" for name in ("ann", "bob", "cy", "dora", "eve", "fay", "gus")}


def shown(browser, page):
    """Without the token for it."""
    return {key: value for key, value in browser.get(page).items() if key != "shown"}


class AccountTest(unittest.TestCase):
    """Each test has a user of its own."""

    @classmethod
    def setUpClass(cls):
        cls.server = cls.enterClassContext(WebMailServer(USERS, {"pop3retr": {"enabled": True}}, group={"maxaddressbookentries": 4}))

    def send(self, sender, to, subject):
        with smtplib.SMTP("127.0.0.1", self.server.ports["smtp"]) as smtp:
            smtp.sendmail(sender, to, f"From: {sender}\r\nTo: {to}\r\nSubject: {subject}\r\n\r\nText\r\n")

    def test_a_page_changes_what_was_changed_on_it(self):
        at_home, at_work = self.server.log_in("fay"), self.server.log_in("fay")
        for page, mine, theirs in [("personalinformation", {"telephone": "1"}, {"city": "Oslo"}),
                                   ("signatures", {"signatureNew": "Fay"}, {"signatureReply": "F."}),
                                   ("accountoptions", {"useReplyTo": True, "replyTo": "fay@example.net"}, {"useSentFolder": False, "redirectTo": "x@example.net"}),
                                   ("autoresponse", {"subject": "Away"}, {"body": "Back on Monday"})]:
            form = as_form(at_home.get(page))
            at_work.post(page, **as_form(at_work.get(page)) | theirs)
            for _ in "once", "twice":
                at_home.post(page, **form | mine)
            self.assertEqual({key: value for key, value in at_home.get(page).items() if key in mine | theirs}, mine | theirs, page)

    def test_what_two_windows_change_of_one_filter_comes_together(self):
        windows = [self.server.log_in("fay") for _ in range(2)]
        for subject in "one", "two":
            windows[0].post("filterscustomfilter", useSubject="true", subject=subject, useFolder="false")
        windows[0].post("filters")
        tokens = [window.get("filters")["shown"] for window in windows]
        for window, token, change in zip(windows, tokens, ({"useFolder": "true", "subject": "1"}, {"subject": "first"})):
            window.post("filters", shown=window.post("filterscustomfilter", shown=token, index=0, **change)["shown"])
        left = self.server.log_in("fay").get("filters")["customFilters"]
        self.assertEqual([(rule["subject"], rule["useFolder"]) for rule in left], [("first", True), ("two", False)])

    def test_a_contact_that_another_window_renames_stays_one(self):
        at_home, at_work = self.server.log_in("fay"), self.server.log_in("fay")
        at_home.post("addressbookcontact", displayName="Bob", emailAddress="bob@example.net")
        token = at_home.get("addressbookcontact", displayName="Bob")["shown"]
        at_work.post("addressbookcontact", shown=at_work.get("addressbookcontact", displayName="Bob")["shown"], displayName="Rob")
        for telephone in "12":
            token = at_home.post("addressbookcontact", shown=token, displayName="Bob", telephone=telephone)["shown"]
        self.assertEqual([contact["displayName"] for contact in at_home.get("addressbook")["contacts"]], ["Rob"])
        self.assertEqual(at_home.get("addressbookcontact", displayName="Rob")["telephone"], "2")

    def test_a_number_stands_for_an_entry_of_the_list_that_was_shown(self):
        at_home, at_work = self.server.log_in("gus"), self.server.log_in("gus")
        form = as_form(at_home.get("pop3retrieval")) | {"host": "pop.example", "user": "gus"}
        for password in "12":  # they are told apart by that alone
            at_home.post("pop3retrieval", **form | {"password": password, "confirmPassword": password})
        lists = [window.get("pop3retrievals")["shown"] for window in (at_home, at_work)]
        for window, token in zip((at_home, at_work), lists):
            window.post("pop3retrievalsdelete", indexes=0, shown=token)
        self.assertEqual(len(at_home.get("pop3retrievals")["pop3Retrievals"]), 1)
        anew = self.server.log_in("gus")
        self.assertEqual(anew.error("pop3retrievalsdelete", indexes=0, shown=lists[0]), "errorDelete", "nobody knows which")

    def test_an_administrator_reaches_nobody_who_reaches_further(self):
        def domain(name, admin, other):
            return {"enabled": True, "domain": name, "mode": 0, "dir": f"config\\accounts\\{name}\\", "usedomainadmins": True,
                    "domainadmins": admin, "usemultidomainadmin": bool(other), "multidomainadmin": other}
        with WebMailServer(USERS) as server:
            settings_files.write(server.config / "accounts/domains.ini", {"-": [
                domain("example.org", "ann", "example.net"), domain("example.net", "bob", "example.com"), domain("example.com", "cy", "")]})
            server.stop()
            server.start()
            ann = server.log_in("ann")
            form = as_form(ann.get("user")) | {"domain": "example.net", "password": "x", "confirmPassword": "x"}
            self.assertEqual(ann.error("user", **form | {"username": "bob"}), "errorAdminName", "she would become one who reaches further")
            self.assertIsNone(ann.error("user", **form | {"username": "dora"}))
            server.stop()
            bob = {"enabled": True, "domain": "example.net", "user": "bob", "pass": "x", "dir": "config\\accounts\\example.net\\bob\\"}
            with (server.config / "accounts/users.ini").open("ab") as users:
                users.write(settings_files.text_of({"-": [bob]}).encode())
            server.start()
            ann = server.log_in("ann")
            self.assertFalse(ann.get("user", user="bob@example.net")["canEditUser"])
            self.assertTrue(ann.get("user", user="dora@example.net")["canEditUser"])
            self.assertNotIn("bob@example.net", [user["emailAddress"] for user in ann.get("domainadmin")["users"]])

    def test_the_address_book(self):
        ann = self.server.log_in("ann")
        self.assertEqual(ann.get("addressbookcontact")["country"], "US")
        ann.post("addressbookcontact", displayName=" Bob ", emailAddress="gus@example.org", firstName="Robert")
        for form, error in [({"displayName": "BOB"}, "errorDisplayNameAlreadyExists"), ({"displayName": " "}, "errorNewContact"),
                            ({"emailAddress": "a b@c"}, "errorEmailAddress"), ({"country": "GB", "postcode": "a\nb"}, "errorZipCode")]:
            self.assertEqual(ann.error("addressbookcontact", **{"displayName": "X", "emailAddress": "x@example.net"} | form), error)
        ann.post("addressbookgroup", displayName="Team", names="bob,,Nobody")
        self.assertEqual(ann.error("addressbookgroup", displayName="All", names="x," * 300), "errorGroupMaxReached")
        ann.post("addressbookcontact", **as_form(ann.get("addressbookcontact", displayName="bob")) | {"displayName": "Rob"})
        self.assertEqual(ann.get("addressbookgroup", displayName="team")["contacts"],
                         [{"displayName": "Rob", "fullName": "Robert", "emailAddress": "gus@example.org", "selected": True}])
        ann.post("composesend", to="team", subject="To the team")
        gus = self.server.log_in("gus")
        self.assertEqual(gus.get("email", uid=gus.wait_for("To the team"))["tos"][0]["name"], "Robert")

        exported = ann.download("file", path=ann.post("addressbookexport")["filePath"]).body
        for name in "Smith", "Smith, Ann":
            ann.get("addressbookcontact")
            ann.post("addressbookcontact", displayName=name, emailAddress="s@example.net")
        for _ in range(2):
            ann.post("addressbookdeletecontacts", names="Smith, Ann")
        self.assertEqual([contact["displayName"] for contact in ann.get("addressbook")["contacts"]], ["Rob", "Smith"])
        ann.post("addressbookdeletecontacts", names="rob,none,Smith")
        ann.post("addressbookdeletegroups", names="Team")
        self.assertEqual([ann.get("addressbook")[key] for key in ("contacts", "groups")], [None, None])
        ann.get("addressbookimport")
        self.assertEqual(ann.upload("addressbookimportfile", [("book.txt", exported)])["errors"], ["errorFile"])
        self.assertEqual(ann.upload("addressbookimportfile", [("book.CSV", exported)])["data"]["stage"], 3)
        self.assertEqual([ann.post("addressbookimportoverwrite", overwrite=o)["imported"] for o in ("", "", "TRUE")], [1, 0, 1])

        self.assertEqual((ann.error("addressbookimportformat", format=10), ann.post("addressbookimportformat", format=5)["stage"]), ("errorFormat", 1))
        step = ann.upload("addressbookimportfile", [("a.csv", "".join(f"n{n},n{n}@example.net\r\n" for n in range(5)).encode())])["data"]
        self.assertEqual((step["stage"], step["fields"][1]), (2, {"key": "0", "description": "#1 (n0)"}))
        self.assertEqual(ann.error("addressbookimportmap", emailAddress=2), "errorMapEmailAddress")
        ann.post("addressbookimportmap", displayName=0, emailAddress=1)
        self.assertEqual([ann.post("addressbookimportoverwrite")[key] for key in ("total", "stage")], [5, 4])
        book = ann.get("addressbook")
        self.assertEqual(([c["displayName"] for c in book["contacts"]], book["canAddContact"]), (["n0", "n1", "n2", "Rob"], False))
        self.assertEqual(ann.upload("addressbookimportfile", [("a.csv", exported)]).keys(), {"data"})
        self.assertEqual(ann.error("addressbookimportoverwrite", number=1), "errorFileInvalid", "of another tab")
        ann.get("addressbookimport")
        self.assertEqual(ann.error("addressbookimportoverwrite"), "errorFileInvalid", "the file goes with whoever begins anew")
        sessions, others = [self.server.log_in("ann") for _ in range(3)], self.server.temporary_files()
        for session in sessions:
            self.assertEqual(session.upload("addressbookimportfile", [("a.csv", exported)]).keys(), {"data"})
        self.assertEqual(len(self.server.temporary_files()), len(others) + 1, "however many sessions somebody has")
        self.assertEqual([session.error("addressbookimportoverwrite") for session in sessions], ["errorFileInvalid"] * 2 + [None])

    def test_what_a_page_saves_it_shows_in_the_next_session(self):
        pages = {
            "personalinformation": {"displayName": "Bob", "firstName": "Bö", "country": "DE", "description": "<b>"},
            "accountoptions": {"sendReadReceiptMode": 2, "useReplyTo": True, "replyTo": "b@example.net", "composeHtml": False,
                               "draftsFolder": "Later", "autoDeleteDays": 7, "useRedirection": True, "useStillDeliver": True,
                               "redirectTo": "a@example.net;b@example.net", "usePasswordReset": True, "passwordResetQuestion": "Who?"},
            "autoresponse": {"useAutoResponse": True, "subject": "Away", "body": "One\r\nTwo"},
            "signatures": {"useSignatureNew": True, "signatureNew": "<b>Bob</b>\r\n", "signatureReply": "B."},
            "filters": {"useSpamDetection": True, "spamDetectionFolder": "Spam", "useExclusiveListFolder": False},
        }
        bob = self.server.log_in("bob")
        bob.post("language", language="de")
        for page, changes in pages.items():
            before = shown(bob, page)
            secret = {"passwordResetAnswer": "Me"} if page == "accountoptions" else {}
            self.server.log_in("bob").post(page, **as_form(before | changes | secret))  # without a GET of its own
            self.assertEqual(shown(self.server.log_in("bob"), page), before | changes | dict.fromkeys(secret, MASK))
        self.assertEqual(bob.get("compose")["body"], "\r\nBob")
        self.assertEqual(bob.get("autoresponsedefault")["subject"], "Auto-response: !S!")
        self.assertEqual(bob.error("autoresponse", body="x\n" * 3414), "errorBodyTooLarge")

        options = as_form(bob.get("accountoptions"))
        for change, error in [({"redirectTo": "no address;a@example.net"}, "errorRedirectionAddresses"), ({"replyTo": ""}, "errorReplyTo"),
                              ({"deletedFolder": "INBOX"}, "errorDeletedFolder"), ({"redirectTo": ""}, "errorRedirectionAddresses")]:
            self.assertEqual(bob.error("accountoptions", **options | change), error)
        self.assertEqual(bob.post("accountoptions", **options | {"useDefaultFrom": "true"})["language"], "de")
        self.server.visitor().post("resetpassword", emailAddress="bob@example.org", answer="me", newPassword="two", confirmNewPassword="two")
        self.assertEqual(bob.envelope("navbar")["invalidSessionId"], bob.id)
        bob, other = self.server.log_in("bob", "two"), self.server.log_in("bob", "two")
        for old, again, error in ("secret", "three", "errorWrongPassword"), ("two", "", "errorPasswordsDoNotMatch"), ("two", "three", None):
            self.assertEqual(bob.error("changepassword", oldPassword=old, newPassword="three", confirmNewPassword=again), error)
        self.assertEqual([session.envelope("navbar").get("invalidSessionId") for session in (bob, other)], [None, other.id])
        self.server.log_in("bob", "three")

    def test_filters_are_a_draft_until_they_are_saved(self):
        cy = self.server.log_in("cy")
        for subject in "abcd":
            cy.post("filterscustomfilter", useSubject="true", subject=subject * 3, useFolder="true", folder="Archive")
        self.assertEqual(cy.post("filterscustomfiltermoveup", index=0)["moveIndex"], 3)
        left = cy.post("filterscustomfiltersdelete", indexes="1,x,1,9")["customFilters"]
        self.assertEqual([(f["index"], f["subject"]) for f in left], [(0, "bbb"), (1, "ddd"), (2, "aaa")])
        self.assertEqual(cy.error("filtersblocklistaddress", address="a b"), "errorBlockListAddress")
        for address in "*@bad.example", "x@example.net":
            cy.post("filtersblocklistaddress", address=address)
        cy.post("filtersblocklistaddressesdelete", addresses="X@example.net")
        self.assertIsNone(self.server.log_in("cy").get("filters")["customFilters"])
        cy.post("filters")
        self.server.log_in("cy").post("filters", useBlockList="true", useBlockListFolder="true", blockListFolder="Junk E-mail")
        self.assertEqual(cy.get("filters")["blockListAddresses"], ["*@bad.example"])
        for sender, subject, folder in ("a@example.net", "ddd", "Archive"), ("a@bad.example", "Hello", "Junk E-mail"):
            self.send(sender, "cy@example.org", subject)
            wait_until(lambda: cy.emails(folder), f"mail in {folder}")

    def test_mail_is_collected_from_another_mailbox(self):
        self.send("a@example.net", "eve@example.org", "Far away")
        self.server.log_in("eve").wait_for("Far away")
        dora = self.server.log_in("dora")
        self.assertEqual(dora.error("pop3retrievaltrigger"), "errorPOP3Retrieval")
        form = as_form(dora.get("pop3retrieval")) | {"host": "127.0.0.1", "port": self.server.ports["pop3"], "user": "eve@example.org",
                                                     "password": "secret", "confirmPassword": "secret"}
        other = self.server.log_in("dora")
        for change, error in [({"confirmPassword": ""}, "errorPasswordsDoNotMatch"), ({"port": 0}, "errorPort"),
                              ({"host": "old.example", "enabled": "false"}, None), ({"enabled": ""}, None), ({}, "errorAlreadyExists")]:
            self.assertEqual(dora.error("pop3retrieval", **form | change), error)
        other.post("pop3retrievalsdelete", indexes="0,0,x")  # without a list of its own
        [entry] = dora.get("pop3retrievals")["pop3Retrievals"]
        self.assertEqual((entry["displayName"], entry["enabled"]), ("eve@example.org@127.0.0.1", False))
        form = as_form(dora.get("pop3retrieval", index=0))
        self.assertEqual(form["password"], MASK)
        dora.post("pop3retrieval", **form | {"enabled": "true"})
        dora.post("pop3retrievaltrigger")
        dora.wait_for("Far away")

    def test_the_file_store(self):
        fay = self.server.log_in("fay")
        self.assertEqual(fay.upload("filestoreupload", [("b.html", b"<script>"), ("A", bytes(3000)), ("b.html", b"again")]), {"data": None})
        files = fay.get("filestore")["files"]
        self.assertEqual([(f["name"][-6:], f["sizeKb"]) for f in files], [("b.html", 0), ("A", 3), ("b.html", 0)])
        page = fay.download("filestorefile/b.html", name="B.HTML")
        self.assertEqual((page.body, page.headers["Content-Security-Policy"][:7]), (b"<script>", "sandbox"))
        self.assertEqual(page.headers["Content-Disposition"], "attachment", "shown, it could tell its address to a stranger")
        self.assertEqual(fay.envelope("filestorefile", query={"name": "../config.ini"}), {"data": None})
        self.assertEqual(fay.error("composeattachmentfilestore", names="a,none"), "errorAttachmentUpload")
        self.assertEqual([a["name"] for a in fay.post("composeattachmentfilestore", names="a,b.html")["attachments"]], ["a", "b.html"])
        fay.upload("filestoreupload", [("report, final.pdf", b"")])
        self.assertEqual([a["name"] for a in fay.post("composeattachmentfilestore", names="report, final.pdf\n")["attachments"]][2:],
                         ["report, final.pdf"])
        self.assertEqual([fay.error("filestoredelete", names=names) for names in ("none,a", "a", "a,../config.ini")],
                         [None, "errorDeleteFile", "errorDeleteFiles"])
        self.assertEqual(fay.download("composeattachment", name="a").body, bytes(3000))


class SharedContactsTest(unittest.TestCase):
    def test_they_are_not_deleted_and_nothing_with_them(self):
        server = WebMailServer({"ann": "secret"})
        accounts = server.config / "accounts"
        settings_files.write(accounts / "groups.ini", {"-": [
            {"group": "<Default>", "usesharedaddressbooks": True, "sharedaddressbooks": "All"}]})
        settings_files.write(accounts / "addressbooks.ini", {"-": [{"name": "All", "book": {"-": [
            {"commonname": "Smith, Pat", "userid": "pat", "domaincomponent": "example.net"}]}}]})
        with server:
            ann = server.log_in("ann")
            ann.post("addressbookcontact", displayName="Own", emailAddress="own@example.net")
            refused = ann.envelope("addressbookdeletecontacts", form={"names": "Own\nSmith, Pat\n"})
            self.assertEqual((refused["errors"], refused["data"]), (["errorDeleteShared"], {"name": "Smith, Pat"}))
            self.assertEqual(len(ann.get("addressbook")["contacts"]), 2)
            ann.post("addressbookdeletecontacts", names="Own")
            self.assertEqual([contact["displayName"] for contact in ann.get("addressbook")["contacts"]], ["Smith, Pat"])


class RightsTest(unittest.TestCase):
    def test_without_its_right_a_page_shows_and_changes_nothing(self):
        rights = "addressbook autoresponse filters pop3retr filestore password redirection".split()
        refusals = {
            "cannotEditAddressBook": "addressbookcontact addressbookgroup addressbookdeletecontacts addressbookdeletegroups", "cannotEditAutoResponse": "autoresponse",
            "cannotEditFilters": "filters filterscustomfilter filterscustomfiltermoveup filterscustomfiltermovedown "
                                 "filterscustomfiltersdelete filtersblocklistaddress filtersblocklistaddressesdelete",
            "cannotEditPOP3Retrievals": "pop3retrieval", "errorPOP3Retrieval": "pop3retrievaltrigger", "cannotEditPassword": "changepassword",
            "cannotEditUsers": "user useralias useraliasesdelete", "errorAttachmentUpload": "composeattachmentfilestore",
            "errorBlockSender": "emailblocksender",
            None: "addressbookexport addressbookimportformat addressbookimportfile "
                  "addressbookimportmap addressbookimportoverwrite pop3retrievalsdelete filestoreupload filestoredelete domainadmindelete"}
        pages = ("navbar addressbook addressbookcontact addressbookgroup addressbookimport autoresponse autoresponsedefault filters "
                 "filterscustomfilter pop3retrievals pop3retrieval filestore domainadmin domainadminpeople user").split()
        for_everybody = ("language|folder.*|email(readreceipt|attachment)?|compose(?!attachmentfilestore).*|personalinformation|"
                         "accountoptions|signatures.*|file")
        self.assertEqual({name for name in names_in_session() if not re.fullmatch(for_everybody, name)},
                         {*pages, *" ".join(refusals.values()).split(), "filestorefile"})
        with WebMailServer({"ann": "secret", "bob": "secret"}) as server:
            ann = server.log_in("ann")
            ann.post("addressbookcontact", displayName="a", emailAddress="a@example.net")
            ann.post("autoresponse", subject="a")
            ann.post("pop3retrieval", host="a")
            ann.upload("filestoreupload", [("a", b"a")])
            ann.post("composesend", to="ann@example.org", subject="a")
            uid = ann.wait_for("a")
            server.stop()
            group = {f"allow{right}webmailedit": False for right in rights} | {"allowpop3retrwebmailmanualtrigger": False}
            settings_files.write(server.config / "accounts/groups.ini", {"-": [{"group": "<Default>"} | group]})
            server.start()

            ann = server.log_in("ann")
            ann.emails()

            def stored():
                return {file: file.read_bytes() for file in (server.config / "accounts").rglob("*")
                        if file.is_file() and file.name not in ("config.ini", "sync") and not file.parent.name.endswith("logs")}
            before = stored()
            for name in pages:
                self.assertFalse(any(ann.get(name, displayName="a", index=0, user="bob@example.org").values()), name)
            self.assertIsNone(ann.get("filestorefile", name="a"))
            for error, names in refusals.items():
                for name in names.split():
                    self.assertEqual(ann.error(name, names="a", indexes=0, uid=uid, emailAddresses="bob@example.org"), error, name)
            ann.post("accountoptions", useRedirection="true", redirectTo="a@example.net")
            self.assertEqual(stored(), before)


class DomainAdminTest(unittest.TestCase):
    def test_users_come_change_and_go_within_the_scope(self):
        with with_domain_admins(WebMailServer(USERS), "ann", "Bob") as server:
            ann = server.log_in("ann")
            form = as_form(ann.get("user")) | {"username": "new", "password": "first", "confirmPassword": "first", "city": "Oslo"}
            self.assertEqual(ann.post("useralias", alias="info")["aliasAddresses"], "info@example.org")
            self.assertEqual(ann.post("useraliasesdelete", aliases="INFO@example.org")["aliasAddresses"], "")
            for change, error in [({"domain": "example.com"}, "errorDomain"), ({"aliasAddresses": "a@example.com"}, "errorAliasDomain"),
                                  ({"aliasAddresses": "a@"}, "errorAlias"), ({"password": MASK, "confirmPassword": MASK}, "errorBlankPassword"),
                                  ({"password": "x" * 51, "confirmPassword": "x" * 51}, "errorPassword"), ({"username": "a b"}, "errorUser"),
                                  ({"redirectionAddresses": "none"}, "errorEmailAddress"), ({"username": "cy"}, "errorAlreadyExists"),
                                  ({"aliasAddresses": "info,a@example.net"}, None), ({}, "errorAlreadyExists")]:
                self.assertEqual(ann.error("user", **form | change), error, change)

            # The mask keeps the password of now, not that of when the page was opened.
            form = ann.get("user", user="NEW@example.org")
            self.assertEqual([form[key] for key in ("city", "aliasAddresses", "password")], ["Oslo", "a@example.net,info@example.org", MASK])
            server.log_in("new", "first").post("changepassword", oldPassword="first", newPassword="second", confirmNewPassword="second")
            ann.post("user", **as_form(form) | {"username": "moved", "domain": "example.net"})
            server.visitor().post("login", username="moved@example.net", password="second")

            form = as_form(ann.get("user", user="bob@example.org"))
            for change, error in ({"enabled": ""}, "errorAdminDisable"), ({"username": "b"}, "errorAdminRename"), ({"domain": "example.net"}, "errorAdminMove"):
                self.assertEqual(ann.error("user", **form | change), error)
            form = {key: value for key, value in as_form(ann.get("user", user="cy@example.org")).items() if key != "shown"}
            self.assertFalse(ann.get("user", user="nobody@example.org")["canEditUser"])
            self.assertEqual(ann.error("user", **form | {"username": "nobody"}), "errorBlankPassword", "it is about cy no more")

            for addresses, error in [("bob@example.org,cy@example.org", "errorDeleteAdmin"), ("x@example.com", ""),
                                     ("dora@example.org,,moved@example.net,ann@example.org,eve@example.org", "errorDeleteUser")]:
                self.assertEqual(ann.error("domainadmindelete", emailAddresses=addresses), error)
            server.stop()
            server.start()
            users = server.log_in("ann").get("domainadmin")["users"]
            self.assertEqual([(u["username"], u["isAdmin"], u["isSelf"]) for u in users],
                             [("ann", True, True), ("bob", True, False)] + [(name, False, False) for name in ("cy", "eve", "fay", "gus")])
            self.assertFalse((server.config / "accounts/example.org/new").exists())


if __name__ == "__main__":
    run_tests()
