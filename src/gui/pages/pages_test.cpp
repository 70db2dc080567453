#include <QDateEdit>
#include <filesystem>

#include "core/text/strings.h"
#include "testing/accounts/test_database.h"
#include "testing/gui/test_settings_sheet.h"
namespace ovx {
namespace {
using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::Not;
using testing::StartsWith;

// --- General ---

using GeneralPages = SettingsSheetTest;

TEST_F(GeneralPages, ARefusedSaveKeepsWhatWasTyped) {
    goTo("General", "Admin");
    person.press("Login required to access dialog interface");
    person.type("Password", "");
    EXPECT_EQ(refusedSave(), "A required login needs an admin username and password.");
    person.type("Password", "new");
    person.showTab("Advanced");
    person.type("Thread pool size", "49");
    EXPECT_THAT(refusedSave(), HasSubstr("thread pool size"));
    EXPECT_FALSE(inForce<MailServerSettings>().useRequiresAdminLogin);

    person.type("Thread pool size", "50");
    const std::string accounts = person.value("Accounts directory");
    person.type("Accounts directory", "nowhere");
    EXPECT_THAT(refusedSave(), HasSubstr("the accounts are not in nowhere"));
    person.type("Accounts directory", accounts);
    save();
    EXPECT_TRUE(server.checkAdminLogin("admin", "new"));
    EXPECT_TRUE(person.sees("Primary domain"));  // the sheet is a new one
}

TEST_F(GeneralPages, AFileEditedByHandIsNotWrittenOver) {
    goTo("Tools");
    write("config\\mailserver.ini", std::string(general) + "maxmailsizekb=777\n");
    goTo("General");
    EXPECT_EQ(person.value("Maximum email size (KB)"), "777");

    // Nor is one that could not be read.
    const std::string logging = "config/logging.ini";
    std::filesystem::remove(logging);
    std::filesystem::create_symlink("logging.ini", logging);
    goTo("Logging");
    person.type("File size (KB)", "9");
    EXPECT_THAT(refusedSave(), HasSubstr("logging settings"));
    std::filesystem::remove(logging);
    write(logging, "cachesizekb=4\n");
    save();
    EXPECT_THAT(read(logging), testing::AllOf(HasSubstr("cachesizekb=4"), HasSubstr("filesizekb=9")));
}

TEST_F(GeneralPages, WhoeverLeavesThemFindsHimselfThere) {
    goTo("General");
    person.type("Maximum email size (KB)", "778");
    person.goTo("Logging");
    person.answer("Unsaved changes", "Save");
    awaitSheet();
    EXPECT_EQ(person.node(), "Logging");
}

TEST_F(GeneralPages, OnlyLeavingTheLoginRuleAsks) {
    const std::string either = "Either the 'user' or email address (recommended)",
                      only = "Only the email address (allow same user and password pairs to be created)";
    goTo("General", "Advanced");
    person.press(only);
    person.answer("Permitted usernames during login", "Cancel");
    EXPECT_TRUE(person.isChecked(either));
    EXPECT_FALSE(person.isEnabled("Save"));
    person.press(only);
    person.answer("Permitted usernames during login", "OK");
    EXPECT_TRUE(person.isEnabled("Save"));
    person.press(either);
    EXPECT_FALSE(person.isEnabled("Save"));
}

TEST_F(GeneralPages, AFullAddressListCountsItsRefusals) {
    const std::string list = "Insert first failed email into account";
    std::string held, typed = "HELD0@example.org\n";
    for (std::size_t i = 0; i + 3 < NoticeAddresses::most; ++i) held += "held" + uintToString(i) + "@example.org;";
    for (unsigned i = 0; i < 12; ++i) typed += "new" + uintToString(i) + "@example.org\n";
    configure("mailserver", general + ("usemailloopprotection=1\nuseinsertcopyofloopedmailsinto=1\n"
                                       "insertcopyofloopedmailsinto=" +
                                       held));
    goTo("General", "Loop protection");
    person.press("Add admin");
    person.press("Add admin");
    person.press("Add existing");
    person.select("User", {0});
    person.press("OK");
    person.press("Add list");
    person.type("Email addresses", typed);
    person.press("OK");
    person.screenshot("Refused addresses");
    EXPECT_THAT(person.answer("Add email addresses", "OK"),
                AllOf(HasSubstr("is invalid.\n\n11 of the 13 email addresses failed to be added:\n\tnew1@example.org"),
                      EndsWith("new10@example.org\n\t(Further email addresses not shown)")));
    const auto rows = person.rows(list);
    EXPECT_THAT(std::vector(rows.end() - 3, rows.end()),
                ElementsAre("####ADMINEMAIL####", "ann@example.org", "new0@example.org"));
}

TEST_F(GeneralPages, TheMaskStandsForTheDatabasesPassword) {
    configure("mailserver", std::string(general) + "odbcconnectstring=DSN=a;PWD=hidden\n");
    goTo("General", "ODBC");
    std::string shown = person.value("Connection text");
    EXPECT_THAT(shown, AllOf(StartsWith("DSN=a;PWD="), Not(HasSubstr("hidden"))));
    person.press("Use ODBC");
    person.type("Connection text", shown.substr(0, shown.size() - 1));  // a slip, mended
    person.type("Connection text", shown + ";UID=me");
    person.press("Use file system");
    save();
    EXPECT_EQ(inForce<MailServerSettings>().odbcConnectString.str(), "DSN=a;PWD=hidden;UID=me");
}

TEST_F(GeneralPages, UsersMoveToADatabaseThatIsNotSavedYet) {
    const TestDatabase database;
    MailServerSettings described;
    database.describeIn(described);
    goTo("General", "ODBC");
    person.press("Use ODBC");
    person.press("Test database");
    EXPECT_EQ(person.answer("Test ODBC database", "OK"), "The server ODBC connect string is invalid.");
    person.type("Connection text", described.odbcConnectString.str());
    person.press("Test database");
    person.answer("ODBC database test failed", "OK");
    person.press("Create table");
    person.answer("Create ODBC database table", "Yes");
    EXPECT_EQ(person.answer("Create ODBC database table", "OK"), "ODBC database table created successfully.");

    person.press("File system to ODBC");
    person.answer("Convert file to ODBC", "Yes");
    person.answer("Convert file to ODBC", "OK");
    person.awaitEnabled("OK");
    person.press("OK");
    person.press("Close");
    person.answer("Refresh required", "Yes");
    awaitSheet();
    EXPECT_TRUE(inForce<MailServerSettings>().useODBC);
    EXPECT_TRUE(accounts.userExists("ann", "example.org"));
}

// --- Messages ---

using MessagesPage = SettingsSheetTest;

TEST_F(MessagesPage, OnlyAnEditedTextIsWritten) {
    const std::string signature = "config\\messages\\Default - signature.txt",
                      stripped = "config\\messages\\Other - stripped body.txt";
    write(stripped, "old\nbytes \xE4");
    goTo("Messages");
    person.type("Message", "Default - signature");
    person.type("Text", "Grüße\n10\u00a0€");
    person.type("Message", "Other - stripped body");
    save();
    EXPECT_THAT(read(signature), EndsWith("Grüße\r\n10\u00a0€"));
    EXPECT_EQ(read(stripped), "old\nbytes \xE4");

    person.press("Restore default");
    person.answer("Restore default message", "Yes");
    EXPECT_THAT(person.value("Text"), Not(HasSubstr("bytes")));
    save();
    EXPECT_THAT(read(signature), HasSubstr("Grüße"));
    person.press("Restore all defaults");
    person.answer("Restore all default messages", "Yes");
    save();
    EXPECT_THAT(read(signature), Not(HasSubstr("Grüße")));
}

// --- Certificates ---

struct CertificatesPage : SettingsSheetTest {
    static std::vector<std::string> files() {
        std::vector<std::string> names;
        for (const auto& file : platform::listFolder(certificateFolder, platform::Entries::files).value_or({}))
            names.push_back(file.name);
        return names;
    }
    const std::string list = "SSL certificates";
};

TEST_F(CertificatesPage, ANewOneIsCheckedInOrderAndReplacesItsNamesake) {
    write("config\\certs\\Mail.CRT", "no certificate");
    goTo("SSL certificates");
    EXPECT_THAT(person.rows(list), IsEmpty());
    person.press("Create");
    const struct {
        const char *refusal, *field, *text;
    } steps[] = {{"Certificate name is not valid.", "Certificate name", "mail.example"},
                 {"Certificate name is not valid.", "Certificate name", "mail"},
                 {"Common name is not valid.", "Common name", "mail.example.org"},
                 {"Department is not valid.", "Department", "Post"},
                 {"Organisation is not valid.", "Company", "Müller"},
                 {"City/town is not valid.", "City", "Springfield"},
                 {"State/province name is not valid.", "Region", "Oregon"},
                 {"Expiry date must be at least 1 day after creation date.", "Country", "Germany"}};
    for (const auto& step : steps) {
        person.press("OK");
        EXPECT_EQ(person.answer("Input error", "OK"), step.refusal);
        person.type(step.field, step.text);
    }
    person.ask([] { Person::find<QDateEdit>("Expiry date").setDate(QDate(2060, 3, 15)); });
    person.press("2048 bits");
    person.screenshot("Create certificate");
    person.press("OK");
    person.answer("File already exists", "No");
    EXPECT_THAT(files(), ElementsAre("Mail.CRT"));
    person.press("OK");
    person.answer("File already exists", "Yes");
    person.await("Settings");
    EXPECT_THAT(files(), ElementsAre("Mail.CRT", "Mail.csr", "Mail.key"));
    // It counts days from now on, and shows the day in universal time.
    EXPECT_THAT(person.rows(list), ElementsAre(MatchesRegex(R"(Mail\|mail.example.org\|1[456] Mar 2060)")));

    person.select(list, {0});
    person.screenshot("SSL certificates");
    person.press("View");
    person.screenshot("View certificate");
    EXPECT_THAT(person.value("Certificate"), AllOf(HasSubstr("Müller"), HasSubstr("C = DE"), HasSubstr("2048 bit")));
}

TEST_F(CertificatesPage, AnImportStaysInTheFolder) {
    makeCertificate(".hidden", "elsewhere\\");
    makeCertificate("other.example", "elsewhere\\");
    goTo("SSL certificates");
    person.press("Import");
    person.screenshot("Import certificate");
    const struct {
        const char *key, *certificate, *name, *caption;
    } refusals[] = {{"none.key", ".hidden.crt", "a", "File not found"},
                    {".hidden.key", "none.crt", "a", "File not found"},
                    {".hidden.key", ".hidden.crt", "../x", "Import certificate"},
                    {".hidden.key", ".hidden.crt", "..\\x", "Import certificate"},
                    {".hidden.key", ".hidden.crt", "", "Import certificate"},
                    {".hidden.key", "other.example.crt", "", "Import failed"}};
    for (const auto& refused : refusals) {
        person.type("Private key", std::string("elsewhere/") + refused.key);
        person.type("Certificate", std::string("elsewhere\\") + refused.certificate);
        person.type("Certificate name (optional)", refused.name);
        person.press("Import");
        person.answer(refused.caption, "OK");
        EXPECT_THAT(files(), IsEmpty());
    }
    browseAnswers("elsewhere/other.example.key");
    person.press("Browse");
    person.await("Import certificate");
    person.press("Import");
    EXPECT_THAT(files(), ElementsAre("other.crt", "other.key"));
    EXPECT_THAT(person.rows(list), ElementsAre(MatchesRegex(R"(other\|mail.example.org\|[0-9]{2} ... [0-9]{2})")));
}

TEST_F(CertificatesPage, DeleteTakesItsOwnKeyAndNoOther) {
    makeCertificate("a.crt.old");
    makeCertificate("a.key.old");
    std::filesystem::rename("config/certs/a.crt.old.key", "config/certs/A.CRT.OLD.KEY");
    goTo("SSL certificates");
    person.select(list, {0});
    person.press("Delete");
    person.answer("Delete SSL certificates", "Yes");
    EXPECT_THAT(files(), ElementsAre("a.key.old.crt", "a.key.old.csr", "a.key.old.key"));
    EXPECT_THAT(person.rows(list), ElementsAre(StartsWith("a.key.old|")));
}

// --- Tools ---

using ToolsPage = SettingsSheetTest;

TEST_F(ToolsPage, EachButtonOpensItsTool) {
    const std::pair<const char*, const char*> tools[] = {
        {"A lookup", "A Lookup"},
        {"MX lookup", "MX Lookup"},
        {"TXT lookup", "TXT Lookup"},
        {"PTR lookup", "PTR Lookup"},
        {"What SMTP?", "What SMTP?"},
        {"Test DNS", "Test DNS"},
        {"DNS list", "Detect DNS List"},
        {"Logged-in users", "Logged-in users"},
        {"Blocked anti-hammering IP addresses", "Blocked anti-hammering IP addresses"},
        {"Backup", "Orvex Mail Server backup tool"},
        {"Export CSV", "Export users to CSV"},
        {"Import CSV", "Import users from CSV"},
        {"Clean up unused directories / files", "Directory / file cleanup tool"}};
    for (const auto& [button, title] : tools) {
        goTo("Tools");
        person.press(button);
        person.await(title);
        person.awaitEnabled("Close");
        person.press("Close");
        awaitSheet();
    }
    person.press("Run setup wizard");
    person.await("General");
    person.key(Qt::Key_Escape);
    person.answer("Close setup wizard", "Yes");
    awaitSheet();
    EXPECT_EQ(person.node(), "Tools");
}

TEST_F(ToolsPage, RestoreAndTransferNeedTheAccountsForThemselves) {
    for (const char* tool : {"Restore", "Transfer"}) {
        Accounts::Errors errors;
        EditHandle another = accounts.beginEdit(true, errors);
        goTo("Tools");
        person.press(tool);
        EXPECT_EQ(person.answer("Import settings", "OK"),
                  "Accounts are currently being edited by another administrator.");
        accounts.cancelEdit(another);

        person.press(tool);
        person.awaitEnabled("Close");
        EXPECT_NE(person.title(), "Settings");
        EXPECT_EQ(accounts.getEditHandleCount(), 0u);
        person.press("Close");
        awaitSheet();
        EXPECT_EQ(person.node(), "Tools");
    }
}

}  // namespace
}  // namespace ovx
