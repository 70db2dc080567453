// The tools that work on the registry: CSV files, the database, cleanup, an older installation.
#include <gmock/gmock.h>

#include <filesystem>

#include "accounts/odbc/odbc_access.h"
#include "accounts/registry/registry.h"
#include "core/files/csv_file.h"
#include "core/files/lock_file.h"
#include "records/webmail/web_mail_settings.h"
#include "testing/accounts/test_database.h"
#include "testing/tools/test_installation.h"
#include "tools/cleanup_tool.h"
#include "tools/odbc_transfer_tool.h"
#include "tools/transfer_tool.h"
#include "tools/user_csv_tool.h"
namespace ovx {
namespace {
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::Not;
using Rows = std::vector<std::string>;

const std::string root = "config\\accounts\\";

struct AccountToolsTest : testing::Test, TestInstallation {
    AccountToolsTest() {
        addUser("ann", "example.org", "se,cret");
        addUser("bob", "b.example");
    }
    std::vector<User> users() const {
        std::vector<User> all;
        const auto registry = accounts.getRegistry();
        for (const RegistryDomain& domain : registry->domains)
            all.insert(all.end(), domain.users.begin(), domain.users.end());
        return all;
    }
    void deleteUser(std::string_view user, std::string_view domain) {
        edit([&](EditSession& session) { EXPECT_TRUE(session.deleteUsers({std::string(user)}, domain, false)); });
    }
};

// --- CSV ---

struct UserCSVTest : AccountToolsTest {
    Rows import(
        bool update, const std::function<void(UserCSVImportSettings&)>& choose = [](auto&) {}) {
        const auto csv = std::make_shared<SettingsFileCSV>();
        auto map = mapUserCSVColumns("users.csv", *csv);
        choose(*map);
        edit([&](EditSession& session) {
            EXPECT_TRUE(tool->startImport(session, csv, *map, update));
            await(*tool);
        });
        return rowsOf(tool);
    }
    PoolJob<ImportUserCSVTool> tool = makePoolJob<ImportUserCSVTool>(system);
};

TEST_F(UserCSVTest, UsersComeBackTheSame) {
    const auto before = users();
    ASSERT_TRUE(tool->startExport("users.csv", {}));
    EXPECT_THAT(rowsOf(tool), IsEmpty());
    EXPECT_THAT(read("users.csv"),
                testing::StartsWith("Domain,Group,User,Password,\"Email Address\",Directory,Enabled\r\n"
                                    "b.example,<Default>,bob,secret,bob@b.example,"));
    EXPECT_EQ(std::filesystem::status("users.csv").permissions(), std::filesystem::perms(0600));
    deleteUser("ann", "example.org");
    EXPECT_THAT(import(false, [](auto& map) { map.useDir = true; }), IsEmpty());
    EXPECT_EQ(users(), before);
    EXPECT_EQ(std::tuple(tool->getImportedCount(), tool->getSkippedCount(), tool->getFailedCount()),
              std::tuple(1u, 1u, 0u));
}

TEST_F(UserCSVTest, ABadRecordFailsAlone) {
    write("users.csv", "E-mail Address;pass;Active\nann@example.org;changed;0\n;x;1\nlong@new.example;" +
                           std::string(51, 'x') + ";1\nbad name@example.org;x;1\ncarl@new.example;fresh;perhaps\n");
    EXPECT_THAT(import(true, [](auto& map) { map.useGroup = false, map.groupSet = defaultGroupName; }),
                ElementsAre("Check Record 2 531", "Create User (long@new.example) 229",
                            testing::StartsWith("Create User (bad name@example.org) ")));
    EXPECT_EQ(tool->getFailedCount(), 3u);
    EXPECT_FALSE(accounts.getUserRecord("ann", "example.org")->enabled);
    EXPECT_EQ(accounts.getUserRecord("ann", "example.org")->password.str(), "changed");
    EXPECT_TRUE(accounts.logIn("test", "carl@new.example", "fresh", true));
}

TEST_F(UserCSVTest, ColumnsByNumberMakeTheFirstLineARecord) {
    write("users.csv", "dora,,pw\n");
    const auto byNumber = [](std::string password) {
        return [=](UserCSVImportSettings& map) {
            EXPECT_TRUE(map.indexes);
            map.useEnabled = map.useDomain = map.useGroup = false;
            map.domainSet = "example.org", map.groupSet = defaultGroupName, map.userField = "0",
            map.passField = password;
        };
    };
    EXPECT_THAT(import(false, byNumber("3")), ElementsAre("Locate Fields 529"));
    EXPECT_THAT(import(false, byNumber("2")), IsEmpty());
    EXPECT_TRUE(accounts.logIn("test", "dora@example.org", "pw", true));
}

TEST_F(UserCSVTest, AnImportConnectsToTheDatabaseOnceAndCanBeCancelled) {
    const TestDatabase database;
    MailServerSettings settings = *server.getSettings<MailServerSettings>();
    database.describeIn(settings);
    ASSERT_EQ(createODBCUserTable(settings), "");
    write("config\\mailserver.ini", "useodbc=1\nodbcconnectstring=" + settings.odbcConnectString.str() + "\n");
    load();
    write("users.csv", "User,Domain,Password,Group,Enabled\n");
    for (const auto* user : {"a,example.org", "b,example.org", "c,new.example", "d,new.example", "a,example.org"})
        write("users.csv", read("users.csv") + user + ",pw,<Default>,1\n");
    const auto csv = std::make_shared<SettingsFileCSV>();
    Accounts::Errors errors;
    EditHandle session = accounts.beginEdit(true, errors);
    ASSERT_TRUE(tool->startImport(*session, csv, *mapUserCSVColumns("users.csv", *csv), true));
    EXPECT_THAT(rowsOf(tool), IsEmpty());
    EXPECT_EQ(users().size(), 4u);
    std::string log = read("config\\logs\\accounts_0.txt");
    EXPECT_EQ(replaceAll(log, "Action=[Update User], Details=[Open ODBC connection.", ""), 1);

    accounts.cancelEdit(session);
    EXPECT_TRUE(accounts.load(errors));
    EXPECT_THAT(users(), IsEmpty());
    EXPECT_FALSE(accounts.domainExists("new.example"));
}

TEST_F(UserCSVTest, ANewUserGetsNoFolderThatHoldsOtherThings) {
    write("documents\\letter.odt", "mine");
    write("documents\\Inbox\\1_0_a.txt", "mail");
    write("webmail\\default\\index.html", "page");
    write("former\\Inbox\\1_0_a.txt", "mail");
    const auto importInto = [&](const std::string& folder) {
        write("users.csv",
              "User,Domain,Password,Group,Enabled,Directory\nzoe,example.org,pw,<Default>,1," + folder + "\n");
        return import(false, [](auto& map) { map.useDir = true; });
    };
    for (const auto* folder :
         {"documents", "webmail\\default", "webmail\\default\\zoe", "remoteadmin\\zoe", "temp\\zoe"})
        EXPECT_THAT(importInto(folder), ElementsAre(HasSubstr("Create User (zoe@example.org)"))) << folder;
    EXPECT_THAT(importInto("former"), IsEmpty());

    // What somebody puts beside his mail later outlives the account, and the log tells of it.
    write("former\\letter.odt", "mine");
    edit([&](EditSession& session) { EXPECT_TRUE(session.deleteUsers({"zoe"}, "example.org", true).filesNotDeleted); });
    EXPECT_EQ(read("former\\letter.odt"), "mine");
    EXPECT_FALSE(platform::folderExists("former\\Inbox"));
    EXPECT_THAT(read("config\\logs\\accounts_0.txt"), testing::ContainsRegex("Delete Files.*former.*not empty"));

    // A mailbox on another disk goes with the link to it.
    std::filesystem::create_directories("disk/zoe");
    std::filesystem::create_directory_symlink("disk/zoe", "linked");
    EXPECT_THAT(importInto("linked"), IsEmpty());
    edit(
        [&](EditSession& session) { EXPECT_FALSE(session.deleteUsers({"zoe"}, "example.org", true).filesNotDeleted); });
    EXPECT_FALSE(platform::isLink("linked") || platform::folderExists("disk\\zoe"));
}

TEST_F(UserCSVTest, AnExportSparesTheServersOwnFiles) {
    const std::string before = read(root + "users.ini");
    for (const std::string& own : Rows{root + "users.ini", "webmail\\default\\users.csv", "remoteadmin\\users.csv"}) {
        ASSERT_TRUE(tool->startExport(own, {}));
        EXPECT_THAT(rowsOf(tool), ElementsAre("Create File 534")) << own;
    }
    EXPECT_EQ(read(root + "users.ini"), before);
    EXPECT_EQ(tool->startExport("users.csv", {.userField = ""}).error(), MessageId::csvFieldMapIncomplete);
}

// --- The database ---

struct ODBCTransferTest : AccountToolsTest {
    ODBCTransferTest() { database.describeIn(settings); }
    int resultOf(const Status& started) {
        EXPECT_TRUE(started);
        await(*tool);
        return tool->hasFailed() ? int(tool->getResult().error()) : 0;
    }
    TestDatabase database;
    MailServerSettings settings = *server.getSettings<MailServerSettings>();
    PoolJob<AccountToolIniToODBC> tool = makePoolJob<AccountToolIniToODBC>(system);
};

TEST_F(ODBCTransferTest, UsersComeBackTheSame) {
    const auto before = users();
    EXPECT_EQ(resultOf(tool->startODBCToIni(settings, false)), 178);
    ASSERT_EQ(createODBCUserTable(settings), "");
    edit([&](EditSession&) { EXPECT_EQ(resultOf(tool->startODBCToIni(settings, false)), 161); });
    EXPECT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    EXPECT_EQ(std::tuple(tool->getTotalCount(), tool->getDoneCount()), std::tuple(2u, 2u));

    deleteUser("ann", "example.org");
    addUser("ANN", "example.org", "other");
    addUser("zoe");
    EXPECT_EQ(resultOf(tool->startODBCToIni(settings, true)), 0);
    EXPECT_EQ(users().size(), 3u);
    EXPECT_EQ(users()[1], before[1]);
    EXPECT_THAT(read(root + "users.ini"), Not(HasSubstr("ANN")));
    EXPECT_EQ(resultOf(tool->startODBCToIni(settings, false)), 0);
    EXPECT_EQ(users(), before);
}

TEST_F(ODBCTransferTest, ASecondTransferLeavesNoFormerUsersInTheDatabase) {
    ASSERT_EQ(createODBCUserTable(settings), "");
    addUser("zoe");
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    EXPECT_THAT(tool->getRemoved(), IsEmpty());
    deleteUser("zoe", "example.org");
    deleteUser("ann", "example.org");
    addUser("Ann", "example.org", "other");
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    EXPECT_THAT(tool->getRemoved(), ElementsAre("zoe@example.org"));
    const auto before = users();
    ASSERT_TRUE(platform::removeFile(root + "users.ini"));
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);  // as it is while the database is in use
    EXPECT_THAT(tool->getRemoved(), IsEmpty());
    ASSERT_EQ(resultOf(tool->startODBCToIni(settings, false)), 0);
    EXPECT_EQ(users(), before);
}

TEST_F(ODBCTransferTest, WhoeverLeftTheDatabaseDoesNotComeBackWithTheOthers) {
    ASSERT_EQ(createODBCUserTable(settings), "");
    addUser("zoe");
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    addUser("new");  // the database has never had him
    ODBCAccess database(settings);
    ASSERT_EQ(database.open(), "");
    ASSERT_EQ(database.openTable(false), "");
    ASSERT_EQ(database.deleteUser("zoe", "example.org"), "");
    ASSERT_EQ(database.renameDomain("b.example", "c.example"), "");
    database.close();
    ASSERT_EQ(resultOf(tool->startODBCToIni(settings, true)), 0);
    EXPECT_THAT(tool->getRemoved(), testing::UnorderedElementsAre("zoe@example.org", "bob@b.example"));
    EXPECT_FALSE(accounts.logIn("test", "zoe@example.org", "secret", true));
    EXPECT_TRUE(accounts.userExists("new", "example.org") && accounts.userExists("ann", "example.org"));

    ASSERT_EQ(database.open(), "");
    ASSERT_EQ(database.openTable(false), "");
    for (const auto* domain : {"example.org", "c.example"}) ASSERT_EQ(database.deleteDomainUsers(domain), "");
    database.close();
    ASSERT_EQ(resultOf(tool->startODBCToIni(settings, true)), 0);  // an empty table says nothing about anybody
    EXPECT_TRUE(accounts.userExists("ann", "example.org"));
}

TEST_F(ODBCTransferTest, NobodyComesIntoADomainThatTakesNoUsers) {
    ASSERT_EQ(createODBCUserTable(settings), "");
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    deleteUser("bob", "b.example");
    edit([&](EditSession& session) {
        Domain domain = *accounts.getDomain("b.example");
        domain.mode = DomainMode::backup;
        EXPECT_TRUE(session.saveDomain("b.example", domain));
    });
    EXPECT_EQ(resultOf(tool->startODBCToIni(settings, false)), 212);
    EXPECT_EQ(std::tuple(tool->getDoneCount(), tool->getFailedCount()), std::tuple(1u, 1u));
    EXPECT_EQ(users().size(), 1u);
}

TEST_F(ODBCTransferTest, APasswordThatWaitsToBeSavedGoesAlong) {
    ASSERT_EQ(createODBCUserTable(settings), "");
    ASSERT_TRUE(accounts.changePassword("bob", "b.example", "secret", "Fresh-123", "Fresh-123"));
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    EXPECT_FALSE(accounts.hasChangedPasswords());
    ASSERT_EQ(resultOf(tool->startODBCToIni(settings, false)), 0);
    EXPECT_EQ(accounts.getUserRecord("bob", "b.example")->password.str(), "Fresh-123");
}

TEST_F(ODBCTransferTest, AStopLeavesTheFileAsItIs) {
    ASSERT_EQ(createODBCUserTable(settings), "");
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    addUser("zoe");
    LockFileGateway anotherProcess(root + "editsync");  // holds the run in front of the first row
    ASSERT_TRUE(anotherProcess.acquire({}));
    ASSERT_TRUE(tool->startODBCToIni(settings, false));
    tool->requestStop();
    anotherProcess.release();
    await(*tool);
    EXPECT_EQ(users().size(), 3u);
}

// --- Cleanup ---

struct CleanupTest : AccountToolsTest {
    static Rows pathsOf(const std::vector<CleanupEntry>& entries) {
        Rows paths;
        for (const CleanupEntry& entry : entries) paths.push_back(entry.path);
        return paths;
    }
    void scan() {
        std::vector<MessageId> errors;
        EXPECT_TRUE(tool->startScan(true, errors));
        await(*tool);
    }
    void deleteSelected() {
        EXPECT_TRUE(tool->startDelete());
        await(*tool);
    }
    PoolJob<AccountToolCleanup> tool = makePoolJob<AccountToolCleanup>(system);
};

TEST_F(CleanupTest, OffersWhatBelongsToNobodyAndNothingElse) {
    const Rows living = {root + "example.org\\ann\\any\\thing",
                         root + "kept\\mail\\1_0_x.txt",
                         root + "disk\\moved\\config.ini",
                         root + "spare\\allowed.txt",
                         root + "lists\\team.ini",
                         "config\\ldap\\used.ldap",
                         root + "example.org\\welcome.txt",
                         root + "texts\\away.txt",
                         root + "users.db",
                         root + "formernames.ini",
                         root + "formeraddresses.txt"};
    for (const std::string& file : living) write(file, "living");
    std::filesystem::create_directory_symlink("../disk/moved", platform::nativePath(root + "example.org\\carl"));
    write(root + "users.ini", read(root + "users.ini") + "{ -\ndomain=gone.example\nuser=kept\ndir=" + root +
                                  "kept\\mail\\\n}\n" + "{ -\ndomain=example.org\nenabled=1\nuser=carl\ndir=" + root +
                                  "example.org\\carl\\\n}\n");
    write(root + "domains.ini", read(root + "domains.ini") +
                                    "{ -\nenabled=1\ndomain=spare.example\nmode=2\ndir=" + root +
                                    "unused\nusebackupallowusers=1\nbackupallowusersfile=" + living[3] + "\n}\n");
    write(root + "mailinglists.ini", "{ -\ndomain=example.org\nuser=team\nfile=" + living[4] +
                                         "\naddedmessagebodyfilepath=" + living[6] + "\n}\n");
    write(root + "b.example\\bob\\delivery.ini",
          "{ autoresponses\nbodyisfilepath=1\nbodyfilepath=" + living[7] + "\n}\n");
    write("config\\ldap.ini", "{ dbs\n{ -\nname=all\nfilepath=" + living[5] + "\n}\n}\n");
    write("config\\mailserver.ini",
          "odbcconnectstring=Driver=SQLite3;Database=" + platform::nativePath(living[8]) + "\n");
    for (const std::string& file : Rows{root + "example.org\\gone\\Inbox\\mail", root + "example.org\\stray",
                                        root + "ninth.ini", root + "unused\\x", "config\\ldap\\old.ldap"})
        write(file, "dead");
    load();
    scan();
    EXPECT_TRUE(tool->isScanFinished());
    EXPECT_THAT(pathsOf(tool->getDirEntries()), ElementsAre(root + "example.org\\gone\\", root + "unused\\"));
    EXPECT_THAT(pathsOf(tool->getFileEntries()),
                ElementsAre(root + "example.org\\stray", root + "ninth.ini", "config\\ldap\\old.ldap"));

    tool->setFileSelected(1, false);
    ASSERT_TRUE(deleteFolder(root + "unused"));
    deleteSelected();
    EXPECT_EQ(std::tuple(tool->getDeletedDirCount(), tool->getDeletedFileCount()), std::tuple(2u, 2u));
    EXPECT_THAT(pathsOf(tool->getFileEntries()), ElementsAre(root + "ninth.ini"));
    EXPECT_FALSE(platform::folderExists(root + "example.org\\gone"));
    for (const std::string& file : living) EXPECT_EQ(read(file), "living");
}

TEST_F(CleanupTest, DeletingAsksAgain) {
    write(root + "example.org\\late\\Inbox\\1_0_x.txt", "x");
    write("outside\\file", "x");
    scan();
    edit([&](EditSession& session) {
        UserEdit late = initNewUser(accounts, "late", "example.org");
        late.user.password = "secret";
        late.user.setDir(root + "example.org\\late");
        EXPECT_TRUE(session.addUser(late));
    });
    std::filesystem::create_directory_symlink("../../outside", platform::nativePath(root + "door"));
    for (const std::string& folder :
         Rows{"", "\\", root, root + "..", root + "example.org", root + "example.org\\ann\\Inbox", "outside"})
        tool->addDirEntry(folder);
    for (const std::string& file : Rows{root + "users.ini", root + "door\\file", root + "example.org\\ann\\config.ini"})
        tool->addFileEntry(file);
    deleteSelected();
    EXPECT_EQ(std::tuple(tool->getDirEntries().size(), tool->getFileEntries().size()), std::tuple(8u, 3u));
    EXPECT_EQ(read(root + "example.org\\late\\Inbox\\1_0_x.txt") + read("outside\\file"), "xx");
}

TEST_F(CleanupTest, ARootThatHoldsTheServerKeepsIt) {
    write("config\\mailserver.ini", "accountpath=.\\\n");
    ASSERT_TRUE(platform::removeFile("config\\accountroot.txt"));  // to begin anew there
    load();
    scan();
    EXPECT_THAT(pathsOf(tool->getDirEntries()), ElementsAre(".\\" + root));  // of the former root
}

TEST_F(CleanupTest, DoesNotStartWhileUsersAreUnknown) {
    write("config\\mailserver.ini", "useodbc=1\nodbcconnectstring=DSN=none\n");
    load();
    std::vector<MessageId> errors;
    EXPECT_FALSE(tool->startScan(false, errors));
    EXPECT_THAT(errors, ElementsAre(MessageId::usersNotLoaded));
}

// --- An older installation ---

struct OlderInstallationTest : testing::Test, TestInstallation {
    Rows takeOver(std::string_view folder) {
        EXPECT_TRUE(tool->start(folder));
        return rowsOf(tool);
    }
    TestFolder older;
    PoolJob<OVXTransferTool> tool = makePoolJob<OVXTransferTool>(system);
};

TEST_F(OlderInstallationTest, BecomesThisOne) {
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
    const auto person = [](const std::string& name) {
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
    write(users, "{ -\ndomain=closed.test\nenabled=1\nuser=fay\npass=secret\ndir=" + root + "fay\\\n}\n");
    EXPECT_THAT(takeOver(older.path()), ElementsAre("Account fay@closed.test 212"));
    EXPECT_FALSE(accounts.userExists("fay", "closed.test"));
    closed.mode = DomainMode::standard;
    edit([&](EditSession& session) { ASSERT_TRUE(session.saveDomain("closed.test", closed)); });
    EXPECT_THAT(takeOver(older.path()), IsEmpty());
    EXPECT_TRUE(accounts.userExists("fay", "closed.test"));
}

TEST_F(OlderInstallationTest, LaterMailComesToWhereTheAccountsHaveMoved) {
    const std::string from = older / "config\\accounts\\";
    const auto person = [](const std::string& name) {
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
    write(older / "config\\mailserver.ini", "useodbc=1\nodbcconnectstring=DSN=none\n");
    write(older / "config\\new.ini", "");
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

TEST_F(OlderInstallationTest, WhatIsRefusedCopiesNothing) {
    write(older / "config\\new.ini", "");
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
