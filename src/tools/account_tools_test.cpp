// The tools that work on the registry: CSV files and cleanup.
#include <gmock/gmock.h>

#include <filesystem>

#include "accounts/odbc/odbc_access.h"
#include "accounts/registry/registry.h"
#include "core/files/csv_file.h"
#include "testing/accounts/test_database.h"
#include "testing/tools/test_installation.h"
#include "tools/cleanup_tool.h"
#include "tools/user_csv_tool.h"
namespace ovx {
namespace {
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;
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

}  // namespace
}  // namespace ovx
