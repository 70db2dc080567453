"""WebMail before the login: its pages, the login itself, sign-up and password reset; and who gets in where."""
import concurrent.futures
import functools
import json
import re
import unittest

from mail_server import run_tests, settings_files, wait_until
from web_mail import SIGN_UPS, Browser, WebMailServer, as_form, names_in_session, with_domain_admins

FORM = {"username": "new", "domain": "example.org", "password": "first", "confirmPassword": "first", "firstName": "Nina",
        "passwordResetQuestion": "Colour?", "passwordResetAnswer": "Mauve", "postcode": "N1", "Hobby": "Chess"}


def at_once(*calls):
    """For those that the server lets wait."""
    with concurrent.futures.ThreadPoolExecutor(len(calls)) as pool:
        return list(pool.map(lambda call: call(), calls))


class VisitorsTest(unittest.TestCase):
    def test_each_host_gets_its_pages_and_their_configuration(self):
        server = WebMailServer(settings={"webmail": {
            "defaultlanguage": "de-CH", "domaintemplates": {"-": [{"domain": "blue.example", "dir": "blue"}]}}})
        (server.folder / "blue").mkdir()
        (server.folder / "blue/index.html").write_text("Blue")
        (server.folder / "blue/web.config").write_text("Edited")
        configuration = server.pages / "assets/config.json"
        configuration.write_text('{"apiHost": "api.example", "domains": 7}')
        with server:
            self.assertEqual(json.loads(server.visitor().fetch("/assets/config.json").body), {
                "apiHost": "api.example", "apiPort": server.ports["webmail"], "apiPortSSL": 8100, "defaultLanguage": "de", "domains": ""})
            self.assertEqual(configuration.stat().st_mode & 0o777, 0o644, "another web server must be able to read it")
            self.assertEqual((server.pages / "Web.config").read_bytes().count(b"\r\n"), 25)
            self.assertEqual(sorted(file.name for file in (server.folder / "blue").iterdir()), ["index.html", "web.config"])
            self.assertEqual(server.visitor("-H", "Host: BLUE.example:80").fetch("/Compose").body, b"Blue")
            self.assertEqual(server.visitor().fetch("/../config/mailserver.ini").body, b"<p>The application</p>")
            written = configuration.stat().st_mtime_ns
            server.stop()
            server.start()
            self.assertEqual(configuration.stat().st_mtime_ns, written)

    def test_sign_up_and_password_reset(self):
        settings = SIGN_UPS | {"usesendnoticemail": True, "usesendwelcomemail": True, "userequiredsignupfields": True,
                               "requiredsignupfields": "firstName;Hobby", "maxsignupsperdayperip": 2, "defaultlanguage": "fr"}
        with WebMailServer(settings={"webmail": settings}) as server:
            visitor, elsewhere = server.visitor(), server.visitor("-H", "Host: other.example")
            page = visitor.get("register")
            self.assertEqual([page[key] for key in ("canRegister", "domains", "requiredFields")], [True, ["example.org"], ["firstName", "Hobby"]])
            self.assertEqual((elsewhere.get("register")["canRegister"], elsewhere.error("register", **FORM)), (False, "errorDomain"))
            for change, error in [({"password": "x" * 51, "confirmPassword": "x" * 51}, "errorPassword"),
                                  ({"confirmPassword": "First"}, "errorPasswordsDoNotMatch"), ({"passwordResetAnswer": ""}, "errorPasswordResetAnswer"),
                                  ({"firstName": ""}, "errorFirstName"), ({"Hobby": ""}, "errorPersonalInformation"),
                                  ({"username": "../ann"}, "errorUsername"), ({"username": "Postmaster"}, "errorUsernameTaken"), ({"country": "GB", "state": "a\nb"}, "errorCounty"),
                                  *[({"username": "ANN", "password": ""}, "errorUsernameTaken")] * 11, ({}, None), ({"username": "second"}, None),
                                  ({"username": "third"}, "errorSignUpsToday")]:
                self.assertEqual(visitor.error("register", **FORM | change), error, change)
            self.assertTrue(visitor.get("register")["temporaryDisabled"])

            new, ann = server.log_in("new", "first"), server.log_in("ann")
            new.wait_for("Welcome")
            self.assertEqual((new.get("navbar")["firstName"], new.get("language")["language"]), ("Nina", "fr"))
            notice = ann.read(ann.wait_for("New account signup event"))[1]
            self.assertIn("passwordResetQuestion: Colour?\r\n" + " " * 13 + "postcode: N1\r\n", notice)
            self.assertNotRegex(notice, "Mauve|first\r")

            server.stop()
            settings_files.write(server.config / "accounts/aliases.ini",
                                 {"-": [{"address": "nina@example.org", "foruser": "new", "fordomain": "example.org"}]})
            server.start()
            self.assertEqual(visitor.post("resetpassword", emailAddress="nina@example.org", newPassword="x")["question"], "Colour?")
            reset = {"emailAddress": "nina@example.org", "answer": "mauve", "postcode": "n1", "newPassword": "second", "confirmNewPassword": "second"}
            for change, error in [({"emailAddress": "nobody@example.org"}, "errorEmailAddress"),
                                  ({"emailAddress": "ann@example.org"}, "errorPasswordResetDisabled"),
                                  ({"confirmNewPassword": ""}, "errorPasswordsDoNotMatch"), ({"postcode": ""}, "errorIncorrectDetails"),
                                  ({"newPassword": "x" * 51, "confirmNewPassword": "x" * 51}, "errorInvalidPassword"), ({}, None)]:
                self.assertEqual(visitor.error("resetpassword", **reset | change), error, change)
            server.log_in("new", "second")

    def test_nobody_guesses_answers_or_names_without_an_end(self):
        with WebMailServer(settings={"webmail": SIGN_UPS}) as server:
            server.visitor().post("register", **FORM)
            reset = {"emailAddress": "new@example.org", "postcode": "N1", "newPassword": "taken", "confirmNewPassword": "taken"}
            addresses = [server.visitor("--interface", f"127.0.0.{n}") for n in range(2, 15)]
            answers = at_once(*[lambda visitor=visitor: visitor.error("resetpassword", answer="Red", **reset) for visitor in addresses])
            self.assertEqual(sorted(answers), ["errorIncorrectDetails"] * 10 + ["errorPasswordResetTomorrow"] * 3)
            server.stop()
            server.start()
            self.assertEqual(server.visitor().error("resetpassword", answer="Mauve", **reset), "errorPasswordResetTomorrow")
            new = server.log_in("new", "first")
            warning = new.read(new.wait_for("Wrong answers to your security question"))[1]
            self.assertIn("new@example.org", warning)
            self.assertEqual([mail["subject"] for mail in new.emails()].count("Wrong answers to your security question"), 1)

            names = [server.visitor().error("register", **FORM) for _ in range(201)]
            self.assertEqual(names, ["errorUsernameTaken"] * 200 + ["errorRegister"])
            self.assertIsNone(addresses[0].error("register", **FORM | {"username": "other"}))

    def test_a_sign_up_starts_with_the_settings_and_folders_of_another(self):
        with WebMailServer(settings={"webmail": SIGN_UPS | {"usecloneuser": True, "cloneuser": "ann@example.org"}}) as server:
            ann = server.log_in("ann")
            ann.post("foldersnew", newFolder="Start here")
            ann.post("accountoptions", useReplyTo="false", useRequestReadReceipt="true")
            ann.post("addressbookcontact", displayName="Bob", emailAddress="bob@example.net")
            ann.post("composesend", to="ann@example.org", subject="Hers")
            ann.wait_for("Hers")
            server.visitor().post("register", **FORM)
            new = server.log_in("new", "first")
            self.assertIn("Start here", [folder["name"] for folder in new.get("folders")["folders"]])
            self.assertTrue(new.get("accountoptions")["useRequestReadReceipt"])
            self.assertEqual([new.emails(), new.emails("Sent"), new.get("addressbook")["contacts"]], [[], [], None])
            self.assertEqual(server.visitor().post("resetpassword", emailAddress="new@example.org")["question"], "Colour?")

    def test_a_visitor_gets_no_name_that_means_somebody_else(self):
        users = {name: "secret" for name in ("ann", "bob", "cleo")}
        with with_domain_admins(WebMailServer(users, {"webmail": SIGN_UPS}, aliases={"boss": "ann"}), "ann") as server:
            ann = server.log_in("ann")
            ann.post("domainadmindelete", emailAddresses="bob@example.org")
            ann.post("user", **as_form(ann.get("user", user="cleo@example.org")) | {"username": "clara"})
            server.stop()
            server.start()
            for name in "Bob", "cleo", "clara", "boss", "No-Reply", "support":
                self.assertEqual(server.visitor().error("register", **FORM | {"username": name}), "errorUsernameTaken", name)
            for name in "eva.", ".eva":
                self.assertEqual(server.visitor().error("register", **FORM | {"username": name}), "errorUsername", name)
            ann, bob = server.log_in("ann"), {"username": "bob", "domain": "example.org", "password": "his", "confirmPassword": "his"}
            self.assertIsNone(ann.error("user", **as_form(ann.get("user")) | bob))
            server.log_in("bob", "his")

    def test_nobody_signs_up_into_a_group_or_a_domain_that_has_no_place_for_him(self):
        with WebMailServer(settings={"webmail": SIGN_UPS | {"placeingroup": "Visitors"}}) as server:
            visitor = server.visitor()
            page = visitor.get("register")
            self.assertEqual([page["canRegister"], page["refusal"], visitor.error("register", **FORM)], [False] + ["errorSignUpGroup"] * 2)
            self.assertIn('"placeingroup" is "Visitors"', server.log("webmail"))
            settings_files.write(server.config / "accounts/groups.ini", {"-": [{"group": "Visitors"}]})
            settings_files.write(server.config / "accounts/domains.ini", {"-": [
                {"enabled": True, "domain": "example.org", "dir": "config\\accounts\\example.org\\", "usemaxusers": True, "maxusers": 2}]})
            server.stop()
            server.start()
            self.assertIsNone(visitor.error("register", **FORM))
            self.assertEqual([visitor.get("register")["refusal"], visitor.error("register", **FORM | {"username": "x"})], ["errorDomainFull"] * 2)
            self.assertEqual([one.get("login")["useAutoSignups"] for one in (visitor, server.visitor("-H", "Host: other.example"))], [True, False])

    def test_whoever_forgot_his_password_is_asked_for_what_he_has_entered_himself(self):
        with with_domain_admins(WebMailServer(settings={"webmail": SIGN_UPS}), "ann") as server:
            visitor, ann = server.visitor(), server.log_in("ann")
            form = FORM | {"passwordResetAnswer": "Österreich", "postcode": "n1 9gu "}
            visitor.post("register", **form)
            ann.post("user", **as_form(ann.get("user", user="new@example.org")) | {"telephone": "555"})
            new = server.log_in("new", "first")
            new.post("personalinformation", **as_form(new.get("personalinformation")) | {"city": "Wien"})

            def asks():
                asked = visitor.post("resetpassword", emailAddress="new@example.org")
                return [asked["asksForPostcode"], asked["asksForTelephone"]]
            self.assertEqual(asks(), [True, False])
            reset = {"emailAddress": " New@example.org ", "answer": " österreich", "postcode": "N19GU", "newPassword": "second", "confirmNewPassword": "second"}
            self.assertEqual(visitor.error("resetpassword", **reset | {"postcode": ""}), "errorIncorrectDetails")
            self.assertIsNone(visitor.error("resetpassword", **reset))
            new = server.log_in("new", "second")
            new.post("personalinformation", **as_form(new.get("personalinformation")) | {"telephone": "123"})
            self.assertEqual(asks(), [True, True])

            server.stop()  # an older version has noted nobody who entered what
            file = server.config / "accounts/example.org/new/personal.ini"
            file.write_bytes(re.sub(rb"own\w+=.*\n", b"", file.read_bytes()))
            server.start()
            self.assertEqual(asks(), [False, False])

    def test_captchas_and_guessing(self):
        settings = SIGN_UPS | {"useantibotgraphiconlogin": True, "useantibotgraphiconsignup": True, "usedomainlistonlogin": True}
        with WebMailServer(settings={"webmail": settings}) as server:
            visitor = server.visitor()
            page = visitor.get("login")
            self.assertEqual(page["domains"], ["example.org"])
            picture = visitor.fetch("/api/" + page["captchaImagePath"])
            self.assertEqual((picture.headers["Content-Type"], picture.body[:2]), ("image/jpeg", b"\xff\xd8"))
            self.assertGreater(len(picture.body), 1400, "an empty picture is smaller")
            self.assertEqual(visitor.fetch("/api/" + page["captchaImagePath"]).status, 404)
            self.assertEqual(visitor.error("register", code=visitor.get("register")["captchaCode"], **FORM), "errorCaptcha")
            self.assertEqual(visitor.error("login", username="ann@example.org", password="secret", code=page["captchaCode"]), "errorSecurityCode")

        with WebMailServer(settings={"webmail": SIGN_UPS | {"useantihammering": True}}) as server:
            visitor, ann = server.visitor(), server.log_in("ann")
            guess = functools.partial(visitor.error, "login", username="ann@example.org")
            self.assertEqual(at_once(*[lambda: guess(password="old")] * 5), ["errorLoginFailed"] * 5)  # it counts once
            self.assertEqual(guess(password="another"), "errorLoginFailed")
            for _ in range(9):  # nobody guesses a session
                Browser(server, "stale").envelope("folders")
            ask = functools.partial(visitor.error, "resetpassword")
            self.assertEqual(at_once(*[lambda n=n: ask(emailAddress=f"x{n}@example.org") for n in range(20)]), ["errorEmailAddress"] * 20)
            self.assertEqual([visitor.error("login", username="bob@example.org", password="secret"), visitor.error("register", **FORM),
                              visitor.error("resetpassword")], ["errorAntiHammering", "errorRegister", "errorAntiHammering"])
            self.assertTrue(ann.get("folders")["folders"], "whoever is in stays in")
            self.assertTrue(server.log_in("ann").get("folders")["folders"], "and who is known there gets in")

    def test_no_name_answers_without_a_usable_account(self):
        names = names_in_session()
        self.assertLessEqual({"folders", "composesend", "file"}, set(names))
        with WebMailServer({"ann": "secret", "bob": "secret"}, {"webmail": SIGN_UPS}) as server:
            ann, bob = server.log_in("ann"), server.log_in("bob")
            users = server.config / "accounts/users.ini"
            users.write_bytes(users.read_bytes().replace(b"enabled=1", b"enabled=0", 1))
            server.visitor().post("register", **FORM)  # the server reads the file before it writes to it
            wait_until(lambda: "invalidSessionId" in ann.envelope("navbar"), "the end of ann's session")
            for browser, answer in ((server.visitor(), {"data": None}), (ann, {"data": None, "invalidSessionId": ann.id}),
                                    (Browser(server, bob.id, ["--interface", "127.0.0.2"]), {"data": None, "invalidSessionId": bob.id})):
                for name in names:
                    self.assertEqual([browser.envelope(name), browser.envelope(name, form={"folder": "Inbox"})], [answer] * 2, name)
            self.assertIsNone(bob.get("register"))

        with WebMailServer(group={"allowwebmail": False}) as server:
            self.assertEqual(server.visitor().error("login", username="ann@example.org", password="secret"), "errorWebMailDisabled")


if __name__ == "__main__":
    run_tests()
