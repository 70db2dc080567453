#include "tools/transfer_tool.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "accounts/lists/mailing_list.h"
#include "accounts/odbc/odbc_access.h"
#include "accounts/registry/registry.h"
#include "accounts/registry/registry_files.h"
#include "records/smtp/smtp_settings.h"
#include "records/webmail/web_mail_settings.h"
#include "testing/accounts/test_database.h"
#include "testing/tools/test_installation.h"
namespace ovx {
namespace {
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;
using Rows = std::vector<std::string>;

const std::string root = "config\\accounts\\", mark = "\xEF\xBB\xBF";

struct OlderInstallationTest : testing::Test, TestInstallation {
    OlderInstallationTest() {  // it has nobody yet
        for (const auto* file : {"config\\mailserver.ini", "config\\accounts\\users.ini"}) write(older / file, mark);
    }
    void addMailbox(const std::string& folder) { write(older / folder + "config.ini", mark); }
    Rows takeOver(std::string_view folder) {
        EXPECT_TRUE(tool->start(folder));
        return rowsOf(tool);
    }
    TestFolder older;
    PoolJob<OVXTransferTool> tool = makePoolJob<OVXTransferTool>(system);
};

TEST_F(OlderInstallationTest, BecomesThisOne) {
    ASSERT_TRUE(deleteFolder(older / "config"));
    write(older / "Config\\MailServer.ini", mark);
    const std::string from = older / "Config\\Accounts\\", ann = root + "example.org\\ann\\";
    write(older / "Config\\WebMail.ini",
          "defaulttemplatedir=WebMailEnhanced\\Original\\\r\nrequiredsignupfields=GivenName;email\r\n"
          "basemessage=Caf\xE9\r\n");
    write(from + "Domains.ini", "{ -\r\nenabled=1\r\ndomain=example.org\r\ndir=" + root + "example.org\\\r\n}\r\n");
    write(from + "groups.ini", "{ -\r\ngroup=<Default>\r\ndefaultdirs=sent\r\nusepermanentdirs=0\r\n}\r\n");
    write(from + "USERS.INI",
          "{ -\r\ndomain=example.org\r\nenabled=1\r\nuser=ann\r\npass=secret\r\ndir=" + ann + "\r\n}\r\n");
    write(from + "Example.org\\Ann\\Config.ini", "nextmailuid=8\r\n{ options\r\nlanguage=zh-CHS\r\n}\r\n");
    write(from + "Example.org\\Ann\\Inbox\\7_1_old.txt", "Subject: old\r\n\r\n");
    write(from + "Example.org\\Ann\\@@@filestore\\mine.ini", "caf\xE9");
    for (const auto* file : {"ovxmain.exe", "Temp\\a", "Config\\Logs\\a", "CERTS\\own.crt"}) write(older / file, "x");

    EXPECT_THAT(takeOver(older.path()), IsEmpty());
    EXPECT_EQ(tool->getStatusText(), "Completed.");
    const auto account = accounts.logIn("test", "ann@example.org", "secret", true);
    ASSERT_TRUE(account);
    EXPECT_EQ((*account)->viewDirectory("test", "Inbox")->getCount(), 1u);
    EXPECT_EQ((*account)->getLanguage(), "zh-Hans");
    EXPECT_EQ(read(platform::findAnyCase(ann + "@@@filestore\\mine.ini")), "caf\xE9");
    EXPECT_THAT(read(root + "groups.ini"), HasSubstr("defaultdirs=sent;Deleted;Drafts;Archive;Junk E-mail"));
    EXPECT_THAT(read("config\\webmail.ini"), testing::AllOf(HasSubstr("=webmail\\default\\"),
                                                            HasSubstr("=firstName;email"), HasSubstr("Caf\xC3\xA9")));
    EXPECT_EQ(read("config\\certs\\own.crt"), "x");
    for (const auto* file : {"ovxmain.exe", "temp\\a", "config\\logs\\a"}) EXPECT_EQ(read(file), "(no file)");
    EXPECT_EQ(convertSettingsFolder("config").changed, 0u);
}

// As a disk without letter case had it, in full paths of its own.
TEST_F(OlderInstallationTest, BringsItsAccountsOnceWhereverTheyWere) {
    const std::string from = older / "config\\accounts\\", there = "C:\\Mail\\Config\\";
    const auto person = [&](const std::string& name, const std::string& dir) {
        return "{ -\r\ndomain=alt.test\r\nenabled=1\r\nuser=" + name + "\r\npass=secret\r\ndir=" + dir + "\r\n}\r\n";
    };
    const auto count = [&](const std::string& name) {
        const auto account = accounts.logIn("test", name + "@alt.test", "secret", true);
        return account ? (*account)->viewDirectory("test", "Inbox")->getCount() : 999;
    };
    const std::string people = person("ann", there + "Accounts\\Alt.Test\\Ann\\") +
                               person("bob", "config\\accounts\\alt.test\\bob\\") + person("cid", "post\\cid\\");
    write("config\\mailserver.ini", "adminuser=admin\r\nadminpass=mine\r\nusebindips=1\r\nbindips=127.0.0.1\r\n");
    load();
    write(older / "config\\mailserver.ini", "accountpath=" + there +
                                                "accounts\r\nadminuser=old\r\nadminpass=old\r\n"
                                                "usebindips=1\r\nbindips=203.0.113.7\r\n");
    write(from + "domains.ini", "{ -\r\nenabled=1\r\ndomain=alt.test\r\ndir=" + there + "accounts\\ALT.test\r\n}\r\n");
    write(from + "users.ini",
          people + person("far", "D:\\far\\") + person("up", "..\\up\\") + person("out", there + "..\\..\\out\\"));
    for (const auto* name : {"ann", "bob"})
        write(from + "Alt.Test\\" + name + "\\Inbox\\7_0_first.txt", "Subject: 1\r\n\r\n");
    write(older / "Post\\Cid\\Inbox\\7_0_first.txt", "Subject: 1\r\n\r\n");
    for (const std::string& folder : Rows{root + "Alt.Test\\ann\\", root + "Alt.Test\\bob\\", "Post\\Cid\\"})
        addMailbox(folder);
    EXPECT_THAT(takeOver(older.path()),
                ElementsAre("User far@alt.test: D:\\far\\ 163", "User up@alt.test: ..\\up\\ 163",
                            "User out@alt.test: " + there + "..\\..\\out\\ 163"));
    EXPECT_EQ(accounts.getUserCount(), 0u);

    write(from + "users.ini", people);
    EXPECT_THAT(takeOver(older.path()), IsEmpty());
    EXPECT_EQ(count("ann") + count("bob"), 2u);
    EXPECT_TRUE(server.checkAdminLogin("admin", "mine"));
    EXPECT_EQ(server.getSettings<MailServerSettings>()->bindIPs.join(), "127.0.0.1");

    // Both go on for a while, and then it comes once more.
    for (const auto* address : {"ann@alt.test", "cid@alt.test"}) {
        const auto account = accounts.logIn("test", address, "secret", true);
        ASSERT_TRUE((*account)->markEmailsRead("test", "Inbox"));
    }
    edit([&](EditSession& session) { (void)session.deleteUsers({"bob"}, "alt.test", true); });
    for (const auto* folder : {"Inbox", "Deleted"})  // the second is where the first one's mail may have gone
        (void)(*accounts.logIn("test", "cid@alt.test", "secret", true))->deleteEmails("test", folder, false);
    write(root + "Alt.Test\\ann\\Inbox\\9_0_here.txt", "Subject: here\r\n\r\n");
    const auto newestOfAnn = [&] {
        const auto listing = (*accounts.logIn("test", "ann@alt.test", "secret", true))->viewDirectory("test", "Inbox");
        return listing->mails().uidAt(listing->getCount() - 1);
    };
    ASSERT_EQ(newestOfAnn(), 9u);
    write(from + "Alt.Test\\ann\\Inbox\\8_0_second.txt", "Subject: 2\r\n\r\n");
    write(from + "users.ini", people + person("eve", "config\\accounts\\alt.test\\eve\\"));
    addMailbox(root + "Alt.Test\\eve\\");
    for (int again = 0; again < 2; ++again) {
        EXPECT_THAT(takeOver(older.path()), IsEmpty());
        EXPECT_EQ(count("ann"), 3u);
        EXPECT_GT(newestOfAnn(), 9u);  // or her mail program would not see what came
        EXPECT_EQ(count("cid"), 0u);
        EXPECT_EQ(count("eve"), 0u);
        EXPECT_FALSE(accounts.getUserRecord("bob", "alt.test"));
        EXPECT_FALSE(platform::folderExists(root + "Alt.Test\\bob"));
    }
    EXPECT_FALSE(platform::folderExists("C:"));
}

TEST_F(OlderInstallationTest, ASecondTimeBringsPeopleAndMailButNoSettings) {
    const std::string users = older / "config\\accounts\\users.ini";
    const auto person = [this](const std::string& name) {
        addMailbox(root + name + "\\");
        return "{ -\ndomain=alt.test\nenabled=1\nuser=" + name + "\npass=secret\ndir=" + root + name + "\\\n}\n";
    };
    write(older / "config\\accounts\\domains.ini", "{ -\nenabled=1\ndomain=alt.test\ndir=" + root + "alt\\\n}\n");
    write(older / "config\\accounts\\groups.ini", "{ -\ngroup=<Default>\n}\n");
    write(older / "config\\mailserver.ini", "maxmailsizekb=1000\n");
    write(older / "config\\smtp.ini", "usesslexplicit=0\n");
    write(older / "config\\outmail\\1_1.ini", "mail=1\n");
    write(older / "certs\\own.crt", "older");
    write(users, person("ann"));
    EXPECT_THAT(takeOver(older.path()), IsEmpty());
    EXPECT_EQ(server.getSettings<MailServerSettings>()->maxMailSizeKB, 1000u);

    write("config\\smtp.ini", "usesslexplicit=1\n");
    {
        const UnreachableFolder unreadable("config\\imported.txt");
        EXPECT_THAT(takeOver(older.path()), ElementsAre("All 513"));
    }
    write("config\\mailserver.ini", read("config\\mailserver.ini") + "maxmailsizekb=2000\n");
    write("config\\certs\\own.crt", "newer");
    ASSERT_TRUE(platform::removeFile("config\\outmail\\1_1.ini"));  // it has left
    edit([&](EditSession& session) {
        Group group = *accounts.getGroup("<Default>");
        group.useDefaultDirs = false;
        ASSERT_TRUE(session.saveGroup("<Default>", group));
    });
    write(users, person("ann") + person("eve"));
    write(older / "config\\outmail\\2_2.ini", "mail=2\n");
    EXPECT_THAT(takeOver(older.path()), IsEmpty());
    EXPECT_TRUE(accounts.userExists("eve", "alt.test"));
    EXPECT_THAT(read("config\\smtp.ini"), HasSubstr("usesslexplicit=1"));
    EXPECT_EQ(read("config\\certs\\own.crt"), "newer");
    EXPECT_EQ(server.getSettings<MailServerSettings>()->maxMailSizeKB, 2000u);
    EXPECT_FALSE(accounts.getGroup("<Default>")->useDefaultDirs);
    EXPECT_EQ(read("config\\outmail\\1_1.ini"), "(no file)");
    EXPECT_THAT(read("config\\outmail\\2_2.ini"), HasSubstr("mail=2"));

    // Whose domain takes no users here comes once it does.
    Domain closed = initNewDomain(accounts, "closed.test");
    closed.mode = DomainMode::backup;
    edit([&](EditSession& session) { ASSERT_TRUE(session.addDomain(closed)); });
    std::string fay = person("fay");
    replaceAll(fay, "alt.test", "closed.test");
    write(users, person("ann") + person("eve") + fay);
    EXPECT_THAT(takeOver(older.path()), ElementsAre("Account fay@closed.test 212"));
    EXPECT_FALSE(accounts.userExists("fay", "closed.test"));
    closed.mode = DomainMode::standard;
    edit([&](EditSession& session) { ASSERT_TRUE(session.saveDomain("closed.test", closed)); });
    EXPECT_THAT(takeOver(older.path()), IsEmpty());
    EXPECT_TRUE(accounts.userExists("fay", "closed.test"));
}

TEST_F(OlderInstallationTest, LaterMailComesToWhereTheAccountsHaveMoved) {
    const std::string from = older / "config\\accounts\\";
    const auto person = [this](const std::string& name) {
        addMailbox(root + name + "\\");
        return "{ -\ndomain=alt.test\nenabled=1\nuser=" + name + "\npass=secret\ndir=" + root + name + "\\\n}\n";
    };
    write(from + "domains.ini", "{ -\nenabled=1\ndomain=alt.test\ndir=" + root + "alt\\\n}\n");
    write(from + "users.ini", person("ann"));
    write(from + "ann\\Inbox\\7_0_first.txt", "Subject: 1\r\n\r\n");
    EXPECT_THAT(takeOver(older.path()), IsEmpty());

    ASSERT_TRUE(platform::moveFile("config\\accounts", "larger"));
    write("config\\mailserver.ini", "accountpath=larger\\\r\n");
    load();
    write(from + "users.ini", person("ann") + person("eve"));
    for (const auto* name : {"ann", "eve"}) write(from + name + "\\Inbox\\8_0_second.txt", "Subject: 2\r\n\r\n");
    EXPECT_THAT(takeOver(older.path()), IsEmpty());
    for (const auto& [name, mails] : {std::pair("ann", 2u), std::pair("eve", 1u)}) {
        const auto account = accounts.logIn("test", std::string(name) + "@alt.test", "secret", true);
        ASSERT_TRUE(account);
        EXPECT_EQ((*account)->viewDirectory("test", "Inbox")->getCount(), mails);
        EXPECT_EQ(accounts.getUserRecord(name, "alt.test")->dir, "larger\\" + std::string(name) + "\\");
    }
}

// Whoever has users here keeps them where they are, file or database, and the others come to them.
TEST_F(OlderInstallationTest, ItsPeopleComeWhereUsersAreKept) {
    const TestDatabase database;
    MailServerSettings withTable = *server.getSettings<MailServerSettings>();
    database.describeIn(withTable);
    ASSERT_EQ(createODBCUserTable(withTable), "");
    const std::string inDatabase = "useodbc=1\nodbcconnectstring=" + withTable.odbcConnectString.str() + "\n";
    const std::string ann = "{ -\ndomain=alt.test\nenabled=1\nuser=ann\npass=secret\ndir=" + root + "ann\\\n}\n";
    write(older / "config\\accounts\\domains.ini", "{ -\nenabled=1\ndomain=alt.test\ndir=" + root + "alt\\\n}\n");
    write(older / "config\\accounts\\users.ini", ann);
    addMailbox(root + "ann\\");
    write(older / "config\\mailserver.ini", "useodbc=1\nodbcconnectstring=DSN=none\n");
    write(older / "config\\new.ini", "new=1\r\n");
    EXPECT_THAT(takeOver(older.path()), ElementsAre("All 177"));  // nobody could log in
    EXPECT_EQ(read("config\\new.ini"), "(no file)");

    write("config\\mailserver.ini", inDatabase);
    load();
    addUser("bob");
    write(older / "config\\mailserver.ini", "useodbc=0\n");
    EXPECT_THAT(takeOver(older.path()), IsEmpty());
    EXPECT_TRUE(server.getSettings<MailServerSettings>()->useODBC);
    EXPECT_TRUE(accounts.logIn("test", "bob@example.org", "secret", true));
    EXPECT_TRUE(accounts.logIn("test", "ann@alt.test", "secret", true));

    TestInstallation another;  // with its users in the file
    another.addUser("cid");
    write(older / "config\\mailserver.ini", inDatabase);
    addMailbox(root + "example.org\\bob\\");
    const auto second = makePoolJob<OVXTransferTool>(another.system);
    ASSERT_TRUE(second->start(older.path()));
    EXPECT_THAT(another.rowsOf(second), IsEmpty());
    EXPECT_FALSE(another.server.getSettings<MailServerSettings>()->useODBC);
    EXPECT_TRUE(another.accounts.logIn("test", "cid@example.org", "secret", true));
    EXPECT_TRUE(another.accounts.logIn("test", "bob@example.org", "secret", true));
}

TEST_F(OlderInstallationTest, ItsAntiSpamDataOutliveThoseInUse) {
    write("config\\smtp.ini", "enabled=1\nports=0\nusegreylist=1\n");
    start();
    SMTP& smtp = server.services().smtp;
    write(older / "Config\\Spam\\spamtrap.txt", "192.0.2.7\r\n");
    EXPECT_THAT(takeOver(older.path()), IsEmpty());
    EXPECT_TRUE(smtp.shared().stores.spamTrap.isTrapped(IPAddress("192.0.2.7")));
}

std::string person(const std::string& name, const std::string& domain = "alt.test") {
    return "{ -\r\n domain=" + domain + "\r\n enabled=1\r\n user=" + name +
           "\r\n pass=secret\r\n ingroup=<Default>\r\n dir=" + root + domain + "\\" + name + "\\\r\n}\r\n";
}

struct BrokenInstallationTest : OlderInstallationTest {
    BrokenInstallationTest() {
        write(from + "domains.ini", "{ -\r\nenabled=1\r\ndomain=alt.test\r\ndir=" + root + "alt.test\\\r\n}\r\n");
        for (const auto* name : {"ann", "anna", "eve"}) {
            write(from + "alt.test\\" + name + "\\config.ini", "nextmailuid=2\r\n");
            write(from + "alt.test\\" + name + "\\Inbox\\1_0_" + name + ".txt",
                  "To: " + std::string(name) + "\r\n\r\n");
        }
    }
    // What somebody reads here.
    std::string mailOf(const std::string& name) {
        if (!accounts.logIn("test", name + "@alt.test", "secret", true)) return "(no login)";
        const std::string inbox = accounts.getUserRecord(name, "alt.test")->dir + "Inbox\\";
        std::string all;
        for (const std::string& mail : platform::listNames(inbox).value_or({})) all += read(inbox + mail);
        return all;
    }
    const std::string from = older / "config\\accounts\\";
};

TEST_F(BrokenInstallationTest, NobodyComesWithHalfOfHisRecord) {
    const std::string whole = person("ann") + person("anna") + person("eve");
    const std::size_t anna = person("ann").size();
    for (const std::size_t end :
         {std::size_t(0), std::size_t(1), anna + 4, anna + 12, whole.find("\\anna") + 4, whole.size() - 1}) {
        write(from + "users.ini", whole.substr(0, end));
        EXPECT_THAT(takeOver(older.path()), testing::Contains("users.ini 164")) << end;
        EXPECT_EQ(accounts.getUserCount(), 0u) << end;
    }
    write(from + "users.ini", person("ann"));  // as if it were all
    EXPECT_THAT(takeOver(older.path()),
                ElementsAre("Mailboxes left behind: 2, such as " + root + "alt.test\\anna 206"));
    EXPECT_EQ(accounts.getUserCount(), 1u);
    write(from + "users.ini", whole);
    EXPECT_THAT(takeOver(older.path()), IsEmpty());
    for (const auto* name : {"ann", "anna", "eve"}) EXPECT_EQ(mailOf(name), "To: " + std::string(name) + "\r\n\r\n");
}

TEST_F(BrokenInstallationTest, WhoeverNamesWhatIsMissingWaitsForIt) {
    std::string eve = person("eve");
    replaceAll(eve, "<Default>", "staff");
    write(from + "users.ini", person("ann") + eve);
    write(from + "aliases.ini", "{ -\r\naddress=info@alt.test\r\nforuser=eve\r\nfordomain=alt.test\r\n}\r\n");
    const std::string domains = read(from + "domains.ini"), groups = "{ -\r\ngroup=staff\r\n}\r\n";
    ASSERT_TRUE(platform::removeFile(from + "domains.ini"));
    write(from + "groups.ini", groups.substr(0, 12));
    write(older / "config\\smtp.ini", "maxhopcount=2");
    EXPECT_THAT(takeOver(older.path()),
                testing::IsSupersetOf({"groups.ini 166", "config\\smtp.ini 513", "Account ann@alt.test 207",
                                       "Account eve@alt.test 208", "Alias info@alt.test 206"}));
    EXPECT_EQ(accounts.getUserCount(), 0u);
    write(from + "domains.ini", domains);
    write(from + "groups.ini", groups);
    write(older / "config\\smtp.ini", "maxhopcount=20\r\n");
    (void)takeOver(older.path());
    EXPECT_EQ(accounts.getUserRecord("eve", "alt.test")->group.str(), "staff");
    EXPECT_TRUE(accounts.belongsHere(EmailAddress("info@alt.test")));
    EXPECT_EQ(server.getSettings<SMTPSettings>()->maxHopCount, 20u);
}

TEST_F(BrokenInstallationTest, MailAndMembersThatAreMissingAreNamedAndComeLater) {
    const auto list = [](const std::string& name) {
        return "{ -\r\nenabled=1\r\ndomain=alt.test\r\nuser=" + name + "\r\nfile=" + root + "alt.test\\" + name +
               ".ini\r\n}\r\n";
    };
    write(from + "users.ini", person("ann") + person("anna") + person("eve"));
    write(from + "mailinglists.ini", list("all") + list("own") + list("team"));
    write(from + "alt.test\\all.ini", "{ addresses\r\n -=ann@al");
    ASSERT_TRUE(platform::moveFile(from + "alt.test\\eve", older / "eve"));
    EXPECT_THAT(takeOver(older.path()),
                testing::UnorderedElementsAre(root + "alt.test\\all.ini 513", "Account eve@alt.test 510",
                                              "Account all@alt.test 167", "Account own@alt.test 167",
                                              "Account team@alt.test 167"));

    // Whoever comes first here has made something of his own of it.
    edit([&](EditSession& session) {
        MailingList own = initNewMailingList(accounts, "own", "alt.test");
        ASSERT_TRUE(own.addAddress(EmailAddress("bob@far.test")));
        ASSERT_TRUE(session.addMailingList("alt.test", own));
    });
    ASSERT_TRUE(platform::moveFile(older / "eve", from + "alt.test\\eve"));
    for (const auto* name : {"all", "own", "team"})
        write(from + "alt.test\\" + name + ".ini", "{ addresses\r\n -=ann@alt.test\r\n}\r\n");
    EXPECT_THAT(takeOver(older.path()), IsEmpty());
    EXPECT_EQ(mailOf("eve"), "To: eve\r\n\r\n");
    for (const auto& [name, member] :
         {std::pair("all", "ann@alt.test"), {"own", "bob@far.test"}, {"team", "ann@alt.test"}}) {
        Rows members;
        const auto now = accounts.getMailingList(name, "alt.test");
        ASSERT_TRUE(now);
        for (const EmailAddress& address : now->getAddresses()) members.push_back(address.getAddress());
        EXPECT_THAT(members, ElementsAre(member)) << name;
    }
}

// The copy was made in the minute before it was written to its place.
TEST_F(BrokenInstallationTest, APasswordThatWaitedThereIsTheOneThatCounts) {
    addUser("eve", "alt.test");
    write(from + "users.ini", person("ann") + person("anna") + person("eve"));
    WaitingUsers waiting(from + std::string(changedPasswords));
    for (const auto* name : {"ann", "eve"}) {
        User before, now;
        before.name = now.name = name;
        before.password = "secret", now.password = "Fresh-123";
        ASSERT_TRUE(waiting.keep("alt.test", before, now));
    }
    const std::string file = from + std::string(changedPasswords), text = read(file);
    write(file, text.substr(0, text.size() - 9));
    EXPECT_THAT(takeOver(older.path()), testing::Contains("changedpasswords.txt 164"));
    EXPECT_EQ(mailOf("ann"), "(no login)");
    write(file, text);
    EXPECT_THAT(takeOver(older.path()), IsEmpty());
    EXPECT_TRUE(accounts.logIn("test", "ann@alt.test", "Fresh-123", true));
    EXPECT_EQ(mailOf("ann"), "(no login)");
    EXPECT_NE(mailOf("eve"), "(no login)") << "she was here, and keeps hers";
}

TEST_F(BrokenInstallationTest, AMailThatCameInPartComesWhole) {
    write(from + "users.ini", person("ann") + person("anna") + person("eve"));
    const std::string mail = from + "alt.test\\ann\\Inbox\\1_0_ann.txt", text = read(mail);
    write(mail, text.substr(0, 5));
    EXPECT_THAT(takeOver(older.path()), IsEmpty());
    write(mail, text);
    EXPECT_THAT(takeOver(older.path()), IsEmpty());
    EXPECT_EQ(mailOf("ann"), text);
}

// Whatever it is, and whoever has it in the older one.
TEST_F(BrokenInstallationTest, AnAddressStaysWithWhoeverHasItHere) {
    addUser("bob", "alt.test");
    edit([&](EditSession& session) {
        UserEdit bob = *accounts.getUser("bob", "alt.test");
        ASSERT_TRUE(bob.addAlias(EmailAddress("info@alt.test")));
        ASSERT_TRUE(session.saveUser("bob", "alt.test", bob));
        MailingList team = initNewMailingList(accounts, "team", "alt.test");
        ASSERT_TRUE(session.addMailingList("alt.test", team));
    });
    write(from + "users.ini", person("ann") + person("info") + person("team"));
    write(from + "mailinglists.ini",
          "{ -\r\ndomain=alt.test\r\nuser=bob\r\nfile=" + root + "alt.test\\bob.ini\r\n}\r\n");
    std::string aliases;
    for (const auto* name : {"bob", "info", "team", "own"})
        aliases += "{ -\r\naddress=" + std::string(name) + "@alt.test\r\nforuser=ann\r\nfordomain=alt.test\r\n}\r\n";
    write(from + "aliases.ini", aliases);
    EXPECT_THAT(takeOver(older.path()), testing::IsSupersetOf({"Account info@alt.test 196", "Account team@alt.test 195",
                                                               "Account bob@alt.test 200", "Alias bob@alt.test 203",
                                                               "Alias info@alt.test 202", "Alias team@alt.test 204"}));
    const auto registry = accounts.getRegistry();
    EXPECT_EQ(accounts.getUserCount(), 2u);
    EXPECT_TRUE(registry->aliases.lookup("info", "alt.test")->leadsTo("bob", "alt.test"));
    EXPECT_TRUE(registry->findMailingList("team", "alt.test"));
    EXPECT_TRUE(registry->aliases.lookup("own", "alt.test")->leadsTo("ann", "alt.test"));
}

TEST_F(BrokenInstallationTest, NoMailComesToSomebodyElsesMailbox) {
    addUser("ann", "alt.test");
    edit([&](EditSession& session) {
        UserEdit ann = *accounts.getUser("ann", "alt.test");
        ann.user.name = "office";  // and keeps her folder
        ASSERT_TRUE(session.saveUser("ann", "alt.test", ann));
    });
    write(from + "users.ini", person("ann") + person("anna") + person("eve"));
    EXPECT_THAT(takeOver(older.path()), IsEmpty());
    EXPECT_EQ(mailOf("office"), "");
    EXPECT_EQ(mailOf("ann"), "To: ann\r\n\r\n");
}

TEST_F(OlderInstallationTest, WhatIsRefusedChangesNothing) {
    addUser("ann");
    const auto before = read(root + "users.ini");
    for (const std::string& wrong : Rows{older / "config", older / "config\\accounts", "/etc"})
        EXPECT_THAT(takeOver(wrong), ElementsAre("All 497")) << wrong;
    EXPECT_EQ(read(root + "users.ini"), before);
    EXPECT_EQ(read("config\\imported.txt"), "(no file)");
    write(older / "config\\new.ini", "new=1\r\n");
    write(older / "config\\mailserver.ini", "maxmailsizekb=1");  // of 1000
    EXPECT_THAT(takeOver(older.path()), ElementsAre("All 497"));
    write(older / "config\\mailserver.ini", mark);
    EXPECT_THAT(takeOver("."), ElementsAre("All 513"));
    EXPECT_THAT(takeOver(older / "missing"), ElementsAre("All 513"));
    edit([&](EditSession&) { EXPECT_THAT(takeOver(older.path()), ElementsAre("All 161")); });
    write(older / "config\\LastVersion.dta", "");
    EXPECT_THAT(takeOver(older.path()), ElementsAre("All 512"));
    EXPECT_NE(tool->getStatusText(), "Completed.");
    EXPECT_EQ(read("config\\new.ini"), "(no file)");
}

TEST_F(OlderInstallationTest, IsFoundBesideTheProgramsFolder) {
    for (const auto* name : {"Orvex Mail Server", "orvex mail server 3", "Orvex Mail Server 6"})
        ASSERT_TRUE(platform::makeFolder(older / name));
    std::filesystem::current_path(platform::nativePath(older / "Orvex Mail Server 6"));
    EXPECT_THAT(findOlderInstallation(false), testing::EndsWith("\\orvex mail server 3"));
    ASSERT_TRUE(platform::removeFolder(older / "orvex mail server 3"));
    EXPECT_THAT(findOlderInstallation(false), testing::EndsWith("\\Orvex Mail Server"));
    EXPECT_EQ(findOlderInstallation(true), "");
}

}  // namespace
}  // namespace ovx
