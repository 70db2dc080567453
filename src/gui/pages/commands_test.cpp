// The menus of the pages, and the buttons that reach beyond the sheet.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QFileDialog>
#include <QTimer>

#include "accounts/odbc/odbc_access.h"
#include "core/text/strings.h"
#include "net/dns/name_resolution.h"
#include "records/delivery/out_mail_settings.h"
#include "records/retrieval/pop3_retr_settings.h"
#include "records/webmail/web_mail_settings.h"
#include "testing/accounts/test_database.h"
#include "testing/gui/test_settings_sheet.h"
#include "testing/net/dns_test_server.h"
#include "testing/net/pop3_test_server.h"
#include "testing/net/smtp_test_server.h"
#include "tools/tested_servers.h"
namespace ovx {
namespace {
using testing::Contains, testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::MatchesRegex,
    testing::StartsWith;

struct Commands : SettingsSheetTest {
    // Waits for the end of the tool with this title, and closes it.
    std::string outcomeOf(const std::string& title, const std::string& field = "Progress") {
        person.await(title);
        person.awaitEnabled("Close");
        const std::string said = person.value(field);
        person.screenshot("Outcome of " + title);
        person.press("Close");
        return said;
    }
    std::string test(const std::string& button, const std::string& question) {
        person.press(button);
        person.answer(question, "Yes");
        return outcomeOf("System diagnostics");
    }
    void pickFolder(const std::string& folder) {  // none: he cancels
        person.await("Select a Folder");
        person.open([folder] {
            auto& picker = dynamic_cast<QFileDialog&>(Person::window());
            picker.setDirectory(toQt(std::filesystem::absolute("./" + folder).lexically_normal().string()));
            static_cast<QDialog&>(picker).done(folder.empty() ? QDialog::Rejected : QDialog::Accepted);
        });
    }
};

TEST_F(Commands, EachMenuLeadsToItsDialogs) {
    makeCertificate("mail");
    configure("mailserver", general + std::string("usemailloopprotection=1\nuseinsertcopyofloopedmailsinto=1\n"));
    configure("pop3", "enabled=1\nuseblockedips=1\nblockedips=10.0.0.1\n");
    configure("ldap", "enabled=1\n{ dbs\n{ -\nname=all\nfilepath=all.ldap\n}\n}\n");
    configure("outmail", "enabled=1\nusestaticroutes=0\nusedkim=0\n{ localips\n{ -\ndomain=a.example\nip=::1\n}\n}\n");
    configure("pop3retr", "enabled=1\n");
    // clang-format off
    const struct {
        std::string node, tab, list, menu;  // without a list it is the node's
        Person::Texts opened;               // by each entry that is not grey; a list's first row is selected then
    } menus[] = {
        {"General", "Loop protection", "Insert first failed email into account",
         "Add|Add list|Add existing|Add admin email||(Delete)",
         {"Add email address", "Add email addresses", "Add email addresses", "Settings", "Settings"}},
        {"POP3", "IP restrictions", "Enable blocked IP addresses", "Add|Block all||(Edit)|(Delete)",
         {"<New Blocked IP>", "Settings", "10.0.0.1", "Settings"}},
        {"LDAP", "", "", "Edit||Add database||Compile all",
         {"Settings", "Add LDAP database", "Compile all LDAP databases"}},
        {"LDAP", "LDAP databases", "LDAP databases", "Add||(Edit)|(Delete)||(Compile)|Compile all",
         {"Add LDAP database", "all", "Delete databases", "Compile LDAP databases", "Compile all LDAP databases"}},
        {"Outgoing email", "", "", "Edit||(Add static route)|Add DKIM domain", {"Settings", "<New DKIM Domain>"}},
        {"Outgoing email", "IP binding", "Bind to local IP address when sending from domain", "Add||(Edit)|(Delete)",
         {"<New Local IP Bind>", "'a.example' binds to '::1'", "Delete local IP binds"}},
        {"POP3 retrievals", "", "", "Edit||Add POP3 retrieval", {"Settings", "<New POP3 Retrieval>"}},
        {"SSL certificates", "", "", "Edit||Create SSL certificate|Import SSL certificate",
         {"Settings", "Create self-signed certificate", "Import certificate"}},
        {"SSL certificates", "", "SSL certificates", "Create|Import||(Delete)|(View)",
         {"Create self-signed certificate", "Import certificate", "Delete SSL certificates", "mail"}},
    };
    // clang-format on
    for (const auto& each : menus) {
        SCOPED_TRACE(each.menu);
        goTo(each.node, each.tab);
        EXPECT_EQ(openMenu(each.list), each.menu);
        choose({});
        Person::Texts opened;
        for (std::string entry : splitString(each.menu, '|')) {
            if (entry.empty() || (entry.starts_with('(') && each.list.empty())) continue;
            if (entry.starts_with('(')) person.select(each.list, {0}), entry = entry.substr(1, entry.size() - 2);
            openMenu(each.list);
            choose(entry);
            if (opened.emplace_back(person.title()) != "Settings") person.key(Qt::Key_Escape);
        }
        EXPECT_EQ(opened, each.opened);
        if (person.isEnabled("Save")) save();
    }
}

TEST_F(Commands, UsersComeBackFromADatabase) {
    const TestDatabase database;
    change<MailServerSettings>([&](MailServerSettings& s) { database.describeIn(s); });
    ASSERT_EQ(createODBCUserTable(inForce<MailServerSettings>()), "");
    const auto convert = [&](const std::string& button, const std::string& caption, const std::string& answer) {
        goTo("General", "ODBC");
        person.press(button);
        person.answer(caption, "Yes");
        if (!answer.empty()) person.answer(caption, answer);
        if (answer == "Cancel") return;
        EXPECT_EQ(person.answer("ODBC transfer tool", "OK"), "Conversion completed.");
        person.press("Close");
        awaitSheet();
    };
    convert("File system to ODBC", "Convert file to ODBC", "OK");
    addUser("bob");
    convert("ODBC to file system", "Convert ODBC to file", {});  // where people log in: there is nothing to choose
    EXPECT_THAT(accounts.getUserNames("example.org"), ElementsAre("ann", "bob"));

    change<MailServerSettings>([](MailServerSettings& s) { s.useODBC = true; });
    for (const auto& [merges, hasBob] : {std::pair("Cancel", true), std::pair("Yes", true), std::pair("No", false)}) {
        convert("ODBC to file system", "Convert ODBC to file", merges);
        EXPECT_EQ(containsText(read("config\\accounts\\users.ini"), "user=bob"), hasBob) << merges;
    }
}

TEST_F(Commands, ATemplateIsADomainAndAFolder) {
    const std::string list = "Domain specific templates";
    configure("webmail", "enabled=1\n");
    goTo("Webmail", "Templates");
    const auto add = [&](const std::string& folder) {
        person.press("Add");
        person.type("Domain", "example.org");
        person.press("OK");
        pickFolder(folder);
    };
    add({});
    EXPECT_THAT(person.rows(list), IsEmpty());
    add("webmail");
    add("webmail/default");
    EXPECT_THAT(person.rows(list), ElementsAre(MatchesRegex(R"(example.org\|.*\\webmail\\default\\)")));
    person.press("Browse");
    pickFolder("webmail");
    save();
    EXPECT_THAT(inForce<WebMailSettings>().defaultTemplateDir, MatchesRegex(R"(.*webmail[\\/])"));
}

TEST_F(Commands, ACancelledCompileLeavesTheOtherFilesAlone) {
    std::string databases;
    for (unsigned i = 0; i < 1000; ++i)
        databases += "{ -\nname=a" + uintToString(i) + "\nfilepath=a.ldap\ndomains=example.org\n}\n";
    configure("ldap", "enabled=1\n{ dbs\n" + databases + "{ -\nname=last\nfilepath=last.ldap\n}\n}\n");
    static constexpr const char* card = "config/accounts/example.org/ann/personal.ini";  // holds each who reads it
    std::filesystem::remove(card);
    ASSERT_EQ(::mkfifo(card, 0600), 0);

    goTo("LDAP", "LDAP databases");
    person.press("Compile all");
    person.answer("Compile all LDAP databases", "Yes");
    ASSERT_TRUE(waitUntil([&] { return person.text().starts_with("Building records from domain 'example.org'"); }));
    person.screenshot("Running compile");
    person.key(Qt::Key_Escape);
    EXPECT_FALSE(person.isEnabled("Close"));
    person.open([] {
        QTimer letOnePass;
        QObject::connect(&letOnePass, &QTimer::timeout, [] { ::close(::open(card, O_WRONLY | O_NONBLOCK)); });
        letOnePass.start(20);
        Person::find<QAbstractButton>("Cancel").click();
    });
    EXPECT_EQ(person.answer("LDAP database compiler", "OK"), "Stopped.");
    person.screenshot("Stopped compile");
    EXPECT_THAT(person.text(), StartsWith("Stopped."));
    EXPECT_TRUE(person.isEnabled("Close") && !person.isEnabled("Cancel"));
    EXPECT_FALSE(platform::fileExists("last.ldap"));
}

TEST_F(Commands, RoutesAreTestedAsTheyAreTyped) {
    DNSTestServer dns;
    dns.addMX(TestedServers::wellKnownDomain, 10, "mx.example");
    SMTPTestServer relay;
    configure("outmail", "enabled=1\n");
    goTo("Outgoing email");
    const auto typeAndTest = [&](const std::string& question) {
        person.press("Use DNS hosts");
        person.type("Use DNS hosts", dns.address());
        person.press("Test DNS");
        person.answer("Test DNS", "Yes");
        EXPECT_EQ(outcomeOf("Test DNS", "Results"), dns.address() + ": Success.");

        person.press("Relay mode");
        person.type("SMTP relay host", "127.0.0.1");
        person.type("SMTP relay port", uintToString(relay.port()));
        relay.reset();
        EXPECT_EQ(test("Test outgoing route", question), "Completed, no errors found.");
        EXPECT_THAT(relay.takeCommands(), Contains(StartsWith("EHLO")));
    };
    typeAndTest("Test outgoing route");
    person.showTab("Static routes");
    person.press("Add");
    typeAndTest("Test static route");

    const NameServerInstead detected(dns.address());
    person.press("Independent mode");
    person.press("Auto-detect DNS hosts (recommended)");
    person.press("Test DNS");
    person.answer("Test DNS", "Yes");
    EXPECT_EQ(outcomeOf("Test Auto-Detected DNS", "Results"), dns.address() + ": Success.");
}

TEST_F(Commands, ADKIMRecordIsLookedUpAndItsDomainMadeTheDefault) {
    DNSTestServer dns;
    const NameServerInstead detected(dns.address());
    configure("outmail", "enabled=1\n{ dkim\n{ -\ndomain=a.example\nselector=a\n}\n}\n");
    goTo("Outgoing email", "DKIM");
    person.press("Add");
    person.type("Domain", "example.org");
    person.type("Selector", "mail");
    person.press("Generate DKIM key");
    person.answer("Generate DKIM key", "OK");
    person.press("Test DNS TXT record");
    EXPECT_EQ(outcomeOf("TXT Lookup"), "Completed. DNS Record Did Not Match.");
    dns.addTXT(person.value("DNS TXT record name"), person.value("DNS TXT record value"));
    person.press("Test DNS TXT record");
    EXPECT_EQ(outcomeOf("TXT Lookup"), "Completed. DNS Record Matched.");
    person.press("OK");

    for (const std::vector<int>& selected : {std::vector{1}, {0, 1}}) {
        person.select("DKIM domains", selected);
        person.press("Set default");
        EXPECT_THAT(person.rows("DKIM domains"), ElementsAre("a.example|a|", "example.org|mail|Yes"));
    }
    save();
    EXPECT_EQ(inForce<OutMailSettings>().dkimDefaultDomain, "example.org");
}

TEST_F(Commands, ARetrievalIsTestedAndDownloadedNow) {
    POP3TestServer remote;
    for (const char* service : {"smtp", "pop3", "imap4", "webmail", "ldap", "remoteadmin"})
        configure(service, "enabled=0\n");
    configure("pop3retr", "enabled=1\n");
    start();
    goTo("POP3 retrievals", "Automatic POP3 retrievals");
    person.press("Add");
    person.type("Host", "127.0.0.1");
    person.type("Port", uintToString(remote.port()));
    person.type("User", "all");
    person.type("Password", "secret");
    EXPECT_EQ(test("Test POP3 retrieval", "Test POP3 retrieval"), "Completed, no errors found.");
    EXPECT_THAT(remote.takeTalk(), HasSubstr("USER|PASS"));
    person.press("Always deliver to email addresses/Add");
    person.type("Email address", "ann@example.org");
    person.press("OK");
    person.press("OK");

    person.select("POP3 retrievals", {0});
    remote.add("1", "Subject: Fetched\r\n\r\nHello\r\n");
    person.press("Download now");
    person.answer("Unsaved changes", "Discard");  // it is fetched as the page has it
    EXPECT_THAT(person.answer("Download now", "OK"), HasSubstr("is now processing"));
    EXPECT_TRUE(waitUntil([&] { return remote.ids().empty(); }));

    save();
    remote.add("2", "Subject: Fetched\r\n\r\nHello again\r\n");
    EXPECT_TRUE(waitUntil([&] {  // a mailbox whose visit is just ending is passed over
        person.press("Download all now");
        EXPECT_THAT(person.answer("Download all now", "OK"), HasSubstr("is now processing"));
        return remote.ids().empty();
    }));
}

// Others change the list while he has it before him.
TEST_F(Commands, ADownloadIsOfTheMailboxThatWasChosen) {
    POP3TestServer remote;
    for (const char* service : {"smtp", "pop3", "imap4", "webmail", "ldap", "remoteadmin"})
        configure(service, "enabled=0\n");
    change<POP3RetrSettings>([&](POP3RetrSettings& s) {
        s.enabled = true;
        for (const char* user : {"other", "all"}) {
            POP3RetrAuto retrieval;
            retrieval.connection.host = "127.0.0.1";
            retrieval.connection.port = remote.port();
            retrieval.connection.user = user;
            retrieval.connection.password = "secret";
            ASSERT_TRUE(retrieval.addForAddress(EmailAddress("ann@example.org")));
            ASSERT_TRUE(s.addRetrieval(retrieval));
        }
    });
    start();
    goTo("POP3 retrievals", "Automatic POP3 retrievals");
    person.select("POP3 retrievals", {1});
    remote.add("1", "Subject: Fetched\r\n\r\nHello\r\n");
    const auto download = [&](const std::string& minutes) {
        change<POP3RetrSettings>([](POP3RetrSettings& s) { EXPECT_TRUE(s.removeRetrieval(0)); });
        person.type("Poll frequency (minutes)", minutes);
        person.press("Download now");
        person.answer("Unsaved changes", "Save");
        return person.answer("Download now", "OK");
    };
    EXPECT_THAT(download("77"), HasSubstr("is now processing"));
    EXPECT_TRUE(waitUntil([&] { return remote.ids().empty(); }));
    EXPECT_THAT(download("78"), HasSubstr("not exist"));  // he is still selected, and now gone too
    EXPECT_THAT(person.rows("POP3 retrievals"), IsEmpty());
}

// Both clicks come at once when the window has stood still.
TEST_F(Commands, TheTreeWaitsForTheDialogThatIsOpen) {
    configure("outmail", "enabled=1\n");
    goTo("Outgoing email", "IP binding");
    person.open([] {
        auto& tree = *Person::window().findChild<QTreeWidget*>();
        tree.setCurrentItem(tree.findItems("SMTP", Qt::MatchExactly | Qt::MatchRecursive).front());
        Person::find<QAbstractButton>("Add").click();
    });
    person.type("Domain", "example.org");
    person.type("Local IP address", "::1");
    person.press("OK");
    person.answer("Unsaved changes", "Save");
    EXPECT_EQ(person.node(), "SMTP");
    EXPECT_TRUE(person.sees("Enable service"));
    EXPECT_EQ(inForce<OutMailSettings>().localIps.size(), 1u);
}

TEST_F(Commands, BothReportsAreMade) {
    const auto noting = noteWhatIsOpened();
    DNSTestServer dns;
    const NameServerInstead detected(dns.address());

    goTo("Tools");
    std::filesystem::create_directory("report.txt");
    person.press("Configuration report");
    EXPECT_EQ(person.answer("Setup report failed", "OK"), "Unable to create setup report.");
    std::filesystem::remove("report.txt");
    person.press("Configuration report");
    EXPECT_TRUE(waitUntil([] { return read("opened").ends_with("/report.txt"); }));
    EXPECT_THAT(read("report.txt"), HasSubstr("example.org"));
    EXPECT_THAT(test("Diagnostics report", "Perform system diagnostics"), StartsWith("Completed, "));
}

}  // namespace
}  // namespace ovx
