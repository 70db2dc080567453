#include "gui/wizard/wizard.h"

#include "accounts/accounts.h"
#include "records/access/pop3_settings.h"
#include "records/delivery/out_mail_settings.h"
#include "testing/gui/desk.h"
namespace ovx {
namespace {
using testing::HasSubstr;

struct Wizard : Desk {
    void open(WizardStart start = {}) {
        person.open([this, start] { runWizard(nullptr, system, start); });
    }
    // Presses the button; the page that follows, with those of its buttons that can be used.
    std::string go(const std::string& button = "Next >") {
        person.press(button);
        return page();
    }
    std::string page() {
        std::string seen = person.title();
        person.screenshot("wizard " + seen);
        seen += ":";
        for (const std::string button : {"Skip >>", "< Back", "Next >", "Finish", "Close"})
            if (person.sees(button) && person.isEnabled(button)) seen += " " + button;
        return seen;
    }
    void fill(std::initializer_list<std::pair<const char*, const char*>> fields) {
        for (const auto& [field, text] : fields) person.type(field, text);
    }
    static constexpr const char *back = "< Back", *skip = "Skip >>";
    Person person;
};

TEST_F(Wizard, AFirstRunGoesEveryWay) {
    open();
    EXPECT_EQ(page(), "Welcome: Next > Close");
    EXPECT_EQ(go(), "General: Next > Close");
    person.type("Primary domain", "no domain");
    person.press("Next >");
    person.answer("Save general settings", "OK");
    fill({{"Primary domain", "example.org"}, {"Admin email address", "ann@example.org"}, {"Username", "admin"}});
    person.type("Password", "secret");
    EXPECT_EQ(go(), "Services: < Back Next > Close");
    EXPECT_TRUE(server.checkAdminLogin("admin", "secret"));
    EXPECT_FALSE(server.getSettings<MailServerSettings>()->useMailLoopProtection);
    EXPECT_TRUE(person.isChecked("Enable POP3") && !person.isChecked("Enable webmail"));

    person.press("Enable outgoing email");
    EXPECT_EQ(go(), "SPAM filtering: < Back Next > Close");
    EXPECT_TRUE(server.isEnabled<POP3Settings>() && server.getSettings<SMTPSettings>()->useSmtpAuthLogin);
    EXPECT_THAT(go(back), HasSubstr("Services"));
    person.press("Enable outgoing email");
    EXPECT_EQ(go(), "Outgoing email route: < Back Next > Close");
    person.press("Relay mode");
    EXPECT_FALSE(person.isEnabled("Test DNS"));
    person.press(back);
    person.answer("Check outgoing email settings", "OK");
    person.type("SMTP relay host", "relay.example");
    go();
    EXPECT_EQ(server.getSettings<OutMailSettings>()->route.relayHost, "relay.example");
    EXPECT_EQ(server.getSettings<OutMailSettings>()->queueLifeMins, 5 * 24 * 60u);
    EXPECT_TRUE(server.getSettings<OutMailSettings>()->useSendWarningMails);
    EXPECT_THAT(go(back), HasSubstr("Outgoing email route"));
    go();
    person.type("Preset level", "Low");
    person.press("Next >");
    person.answer("Load preset SPAM filter level", "Yes");
    EXPECT_EQ(page(), "Add Domain: Skip >> Next > Close");
    EXPECT_TRUE(server.getSettings<SPAMSettings>()->useSpam);

    EXPECT_EQ(go(), "Domain: < Back Next > Close");
    person.type("Domain name", "example.org");
    EXPECT_EQ(go(), "Add User: Skip >> Next > Close");
    EXPECT_THAT(person.text(), HasSubstr("add a user to domain 'example.org'?"));
    EXPECT_EQ(go(), "User: < Back Next > Close");
    person.press("Next >");
    person.answer("Check user settings", "OK");
    fill({{"User", "ann"}, {"Password", "secret"}, {"First name", "Ann"}});
    EXPECT_EQ(go(), "User personal data: < Back Next > Close");
    EXPECT_EQ(person.value("Country"), "United States");
    person.type("City", "Leeds");
    go(back);
    go();
    EXPECT_EQ(person.value("City"), "Leeds");
    EXPECT_EQ(go(), "Add Another User: Skip >> Next > Close");
    EXPECT_THAT(read("config\\accounts\\users.ini"), HasSubstr("user=ann"));
    EXPECT_EQ(go(skip), "Add Another Domain: Skip >> Next > Close");

    go();
    person.press("Alias domain");
    person.press("Convert domain to");
    fill({{"Domain name", "example.org"}, {"Convert domain to", "example.org"}});
    person.press("Next >");
    person.answer("Save Domain", "OK");
    person.type("Domain name", "alias.example");
    EXPECT_THAT(go(), HasSubstr("Add Another Domain"));

    go();
    person.type("Domain name", "backup.example");
    person.press("Backup domain");
    EXPECT_EQ(go(), "Add static route: Skip >> Next > Close");
    EXPECT_EQ(go(), "Static route: < Back Next > Close");
    person.type("SMTP relay host", "forgotten.example");
    go(back);
    go();
    person.press("Next >");
    person.answer("Save static route", "OK");
    person.type("SMTP relay host", "main.example");
    EXPECT_THAT(go(), HasSubstr("Add Another Domain"));
    EXPECT_THAT(read("config\\outmail.ini"), testing::AllOf(HasSubstr("backup.example"), HasSubstr("main.example")));

    EXPECT_EQ(go(skip), "Perform system diagnostics: Skip >> Next > Close");
    EXPECT_EQ(go(skip), "Finished: Finish");
    person.key(Qt::Key_Escape);
    person.press("Finish");
    EXPECT_EQ(person.title(), "");
}

TEST_F(Wizard, ALaterRunKeepsMailAsTheFirstWould) {
    open();
    person.press("Close");
    person.answer("Close setup wizard", "Yes");
    open({WizardPage::general});
    fill({{"Primary domain", "example.org"}, {"Admin email address", "ann@example.org"}});
    go();
    go();
    EXPECT_FALSE(server.getSettings<MailServerSettings>()->useMailLoopProtection);
    EXPECT_EQ(server.getSettings<OutMailSettings>()->queueLifeMins, 5 * 24 * 60u);
}

TEST_F(Wizard, ItsOtherBeginningsOfferNoWayBackAndEndEarly) {
    addUser("ann");
    open({WizardPage::spam});
    EXPECT_EQ(page(), "SPAM filtering: Next > Close");
    person.press("Load");  // of no level
    person.type("Preset level", "Medium (Recommended)");
    person.press("Load");
    person.answer("Load preset SPAM filter level", "Yes");
    person.screenshot("wizard spam level");
    EXPECT_TRUE(person.isChecked("Enable grey list") && !person.isChecked("Enable transaction delays"));
    person.type("Preset level", "High");
    person.press("Next >");
    person.answer("Load preset SPAM filter level", "No");
    EXPECT_EQ(go(), "Finished: Finish");
    EXPECT_TRUE(server.getSettings<SPAMSettings>()->useGreyList);
    EXPECT_FALSE(server.getSettings<SPAMSettings>()->useTransactionDelays);
    person.press("Finish");

    open({WizardPage::domain});
    EXPECT_EQ(page(), "Domain: Next > Close");
    person.type("Domain name", "example.net");
    go();
    go(skip);
    EXPECT_EQ(go(skip), "Finished: Finish");
    person.press("Finish");

    open({WizardPage::user, "example.org"});
    EXPECT_EQ(page(), "User: Next > Close");
    fill({{"User", "bob"}, {"Password", "secret"}});
    person.key(Qt::Key_Escape);
    person.answer("Close setup wizard", "No");
    go();
    go();
    EXPECT_EQ(go(skip), "Finished: Finish");
    EXPECT_THAT(accounts.getUserNames("example.org"), testing::ElementsAre("ann", "bob"));
    person.press("Finish");

    open({WizardPage::askUser, "gone.example"});
    person.press("Next >");
    person.answer("Add new user", "OK");
    EXPECT_EQ(page(), "Add User: Skip >> Close");
}

TEST_F(Wizard, AServiceWhoseFileIsWrongIsLeftAlone) {
    giveAdministrator();
    const std::string wrong = "enabled=1\nports=0\n";
    write("config\\ldap.ini", wrong);
    load();
    open({WizardPage::general});
    person.press("Next >");
    EXPECT_THAT(person.answer("LDAP settings error", "OK"), HasSubstr("problem with the current LDAP Settings:"));
    EXPECT_FALSE(person.isEnabled("Enable LDAP (Settings Error)"));
    EXPECT_FALSE(person.isChecked("Enable POP3"));  // only a first run has presets
    person.press("Enable POP3");
    go();
    EXPECT_TRUE(server.isEnabled<POP3Settings>());
    EXPECT_EQ(read("config\\ldap.ini"), wrong);
}

TEST_F(Wizard, KeepsARequiredLoginPossible) {
    giveAdministrator(true);
    open({WizardPage::general});
    person.type("Password", "");
    person.press("Next >");
    EXPECT_EQ(person.answer("Save general settings", "OK"), "A required login needs an admin username and password.");
    EXPECT_TRUE(server.checkAdminLogin("admin", "secret"));
}

TEST_F(Wizard, WhatChangedWhileItWasOpenStays) {
    giveAdministrator();
    open({WizardPage::general});
    go();
    write("config\\smtp.ini", "enabled=1\nmaxhopcount=31\nusetarpitting=1\n");
    write("config\\pop3.ini", "idletimeout=77\n");
    person.press("Enable POP3");
    go();
    EXPECT_TRUE(server.isEnabled<POP3Settings>());
    EXPECT_EQ(server.getSettings<POP3Settings>()->idleTimeout, 77u);
    EXPECT_EQ(server.getSettings<SMTPSettings>()->maxHopCount, 31u);
    EXPECT_TRUE(server.getSettings<SMTPSettings>()->spam.useTarpitting);

    go(), go();
    person.type("Domain name", "backup.example");
    person.press("Backup domain");
    go(), go();
    write("config\\outmail.ini", "queuelifemins=99\n");
    person.type("SMTP relay host", "main.example");
    EXPECT_THAT(go(), HasSubstr("Add Another Domain"));
    EXPECT_THAT(read("config\\outmail.ini"), testing::AllOf(HasSubstr("queuelifemins=99"), HasSubstr("main.example")));
}

TEST_F(Wizard, AnOlderInstallationIsOfferedAndItsSettingsShown) {
    ASSERT_TRUE(createFolderPath("new\\config"));
    write("Orvex Mail Server 6\\config\\mailserver.ini", "primarydomain=old.example\n");
    std::filesystem::current_path("new");
    open();
    EXPECT_EQ(go(), "Import existing Orvex Mail Server settings: Skip >> Next > Close");
    person.press("Next >");
    person.press("Start");
    person.answer("Warning", "Yes");
    person.await("Previous installation transfer tool");
    person.press("OK");
    person.screenshot("transfer");
    person.press("Close");
    EXPECT_EQ(person.value("Primary domain"), "old.example");
}

}  // namespace
}  // namespace ovx
