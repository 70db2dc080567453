/*
 * Runs whole transfers between the "users.ini" of a test installation and a test database, and
 * checks result, change lines, users and logins. The fixture starts with two users in the file and
 * has a tool whose settings name the database, while the server itself goes on using the file
 * until `use(true)`. A typical case creates the table, fills it from the file, changes one side
 * behind the other's back and transfers again. Each run is awaited before its outcome is read.
 */
#include "tools/odbc_transfer_tool.h"

#include <gmock/gmock.h>

#include "accounts/odbc/odbc_access.h"
#include "accounts/registry/registry.h"
#include "core/files/lock_file.h"
#include "testing/accounts/test_database.h"
#include "testing/tools/test_installation.h"
namespace ovx {
namespace {
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;
using Rows = std::vector<std::string>;

// Ends with a separator, so file and folder names are simply appended.
const std::string root = "config\\accounts\\";

struct ODBCTransferTest : testing::Test, TestInstallation {
    ODBCTransferTest() {
        addUser("ann");
        addUser("bob", "b.example");
        // Changes the fixture's own copy of the settings; the server learns of the database in
        // `use`.
        database.describeIn(settings);
    }
    // Keeps the registry's order, so comparing two of these lists compares the order of users as
    // well.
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
    // Gives 0 for success and otherwise the number of the last failure, even if other users were
    // copied.
    int resultOf(const Status& started) {
        EXPECT_TRUE(started);
        await(*tool);
        return tool->hasFailed() ? int(tool->getResult().error()) : 0;
    }
    // Replaces the whole settings file and loads it, so the side where people log in changes at
    // once. The connect string is written in both cases.
    void use(bool isDatabase) {
        write("config\\mailserver.ini", "useodbc=" + std::to_string(isDatabase) +
                                            "\r\nodbcconnectstring=" + settings.odbcConnectString.str() + "\r\n");
        load();
        ASSERT_EQ(accounts.getRegistry()->useODBC, isDatabase);
    }
    // Writes to the table past the registry, as a foreign script would, so the server does not
    // know of the change until it loads. An empty string means success.
    void changeTable(const std::function<std::string(ODBCAccess&)>& work) {
        ODBCAccess table(settings);
        ASSERT_EQ(table.open(), "");
        ASSERT_EQ(table.openTable(false), "");
        EXPECT_EQ(work(table), "");
    }
    void enterInTable(const std::string& user, const std::string& folder) {
        changeTable([&](ODBCAccess& table) {
            return table.writeUser({true, "example.org", user, "secret", "", root + "example.org\\" + folder + "\\"});
        });
    }
    bool canLogIn(const std::string& user, std::string_view password = "secret") {
        return bool(accounts.logIn("test", user + "@example.org", password, true));
    }
    TestDatabase database;
    MailServerSettings settings = *server.getSettings<MailServerSettings>();
    PoolJob<AccountToolIniToODBC> tool = makePoolJob<AccountToolIniToODBC>(system);
};

TEST_F(ODBCTransferTest, UsersComeBackTheSame) {
    const auto before = users();
    // There is no table yet, so the run fails before it writes anything.
    EXPECT_EQ(resultOf(tool->startODBCToIni(settings, false)), 178);
    ASSERT_EQ(createODBCUserTable(settings), "");
    // The open edit session holds the accounts, so the run cannot have them for itself.
    edit([&](EditSession&) { EXPECT_EQ(resultOf(tool->startODBCToIni(settings, false)), 161); });
    EXPECT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    EXPECT_EQ(std::tuple(tool->getTotalCount(), tool->getDoneCount()), std::tuple(2u, 2u));
    use(true);
    EXPECT_EQ(users(), before);
    // Without the file, the next run shows that a destination which is neither in use nor merged
    // need not exist.
    ASSERT_TRUE(platform::removeFile(root + "users.ini"));
    EXPECT_EQ(resultOf(tool->startODBCToIni(settings, false)), 0);
    use(false);
    EXPECT_EQ(users(), before);
}

TEST_F(ODBCTransferTest, TheSideThatIsNotInUseBecomesAsTheOtherIs) {
    ASSERT_EQ(createODBCUserTable(settings), "");
    addUser("zoe");
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    // The table is not in use, so the users written to it are counted but not listed as added.
    EXPECT_THAT(tool->getChanges(), IsEmpty());
    deleteUser("zoe", "example.org");
    deleteUser("ann", "example.org");
    // Differs from the former ann in case and password. The addresses still match, so the row is
    // overwritten and no removal is told for her.
    addUser("Ann", "example.org", "other");
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    EXPECT_THAT(tool->getChanges(), ElementsAre("Removed: zoe@example.org"));

    addUser("new");  // whom the database has never had
    use(true);
    deleteUser("bob", "b.example");
    // The file holds Ann, bob and new; the table has just Ann. Ann is taken from the table, bob
    // goes because he was deleted here, and new stays because nothing is known of a deletion or a
    // new name.
    ASSERT_EQ(resultOf(tool->startODBCToIni(settings, true)), 0);
    EXPECT_THAT(tool->getChanges(), ElementsAre("Removed: bob@b.example"));
    use(false);
    EXPECT_EQ(users().size(), 2u);
    EXPECT_TRUE(canLogIn("ann", "other") && canLogIn("new"));
}

// Whichever it is, and however old the other one.
TEST_F(ODBCTransferTest, TheSideInUseLosesNobodyAndNoPassword) {
    const auto leftOut = [](const std::string& user) {
        return "Left out: " + user + "@example.org, who was deleted here.";
    };
    ASSERT_EQ(createODBCUserTable(settings), "");
    for (const auto* user : {"cid", "zoe"}) addUser(user);
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    // From here the table has the older password for cid, which must not get back into the file.
    ASSERT_TRUE(accounts.changePassword("cid", "example.org", "secret", "Fresh-1", "Fresh-1"));
    addUser("may");
    deleteUser("zoe", "example.org");
    enterInTable("eve", "eve");
    ASSERT_EQ(resultOf(tool->startODBCToIni(settings, false)), 0);
    // The choice of who comes is made before anything is written, so those left out stand before
    // those added.
    EXPECT_THAT(tool->getChanges(), ElementsAre(leftOut("zoe"), "Added: eve@example.org"));
    // Merging makes no difference to a file in use, which keeps its users anyway. eve is there
    // since the last run, so zoe alone is told.
    ASSERT_EQ(resultOf(tool->startODBCToIni(settings, true)), 0);
    EXPECT_THAT(tool->getChanges(), ElementsAre(leftOut("zoe")));
    EXPECT_TRUE(canLogIn("cid", "Fresh-1") && canLogIn("may") && canLogIn("eve") && !canLogIn("zoe"));

    // The file is still in use, so the table becomes its copy: zoe goes, may and eve are there,
    // and cid has "Fresh-1".
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    // Comes after the copy, so the table lacks late when it is put into use.
    addUser("late");
    use(true);
    ASSERT_TRUE(accounts.changePassword("cid", "example.org", "Fresh-1", "Fresh-2", "Fresh-2"));
    addUser("max");
    deleteUser("may", "example.org");
    // Now the table is in use and the file is the older side. It still has may and the former
    // password of cid, and neither may come over.
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    EXPECT_THAT(tool->getChanges(), ElementsAre(leftOut("may"), "Added: late@example.org"));
    // late is in the table by now, so the second run has nobody left to add.
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    EXPECT_THAT(tool->getChanges(), ElementsAre(leftOut("may")));
    EXPECT_TRUE(canLogIn("cid", "Fresh-2") && canLogIn("max") && canLogIn("late") && !canLogIn("may"));
}

TEST_F(ODBCTransferTest, NobodyGetsWhatBelongsToAnother) {
    ASSERT_EQ(createODBCUserTable(settings), "");
    edit([&](EditSession& session) {
        UserEdit ann = *accounts.getUser("ann", "example.org");
        // The rename leaves a trace in the registry, by which the row for ann below is recognised
        // as anna under her former name.
        ann.user.name = "anna";  // and keeps her folder
        ASSERT_TRUE(ann.addAlias(EmailAddress("info@example.org")));
        ASSERT_TRUE(session.saveUser("ann", "example.org", ann));
        Domain spare = initNewDomain(accounts, "spare.example");
        // A domain in this mode takes no accounts, which is what the row for far runs into.
        spare.mode = DomainMode::backup;
        ASSERT_TRUE(session.addDomain(spare));
    });
    changeTable([](ODBCAccess& table) {
        return table.writeUser({true, "spare.example", "far", "secret", "", "far\\"});
    });
    enterInTable("ann", "ann");
    enterInTable("info", "info");
    enterInTable("eve", "eve");
    // info and far are refused and make the run fail, yet eve is still added. Leaving out ann is
    // no failure by itself.
    EXPECT_NE(resultOf(tool->startODBCToIni(settings, true)), 0);
    // The order in which the table gives its rows is not relied on here.
    EXPECT_THAT(tool->getChanges(),
                testing::UnorderedElementsAre(
                    "Left out: ann@example.org, who is anna@example.org now.",
                    "Left out: info@example.org. User already exists as an alias to another user.",
                    "Left out: far@spare.example. Domain is not in the correct mode to allow users to be added.",
                    "Added: eve@example.org"));
    // These are anna, bob and eve.
    EXPECT_EQ(users().size(), 3u);

    edit([&](EditSession& session) {
        UserEdit anna = *accounts.getUser("anna", "example.org");
        anna.aliases.clear();
        ASSERT_TRUE(session.saveUser("anna", "example.org", anna));
    });
    // Without the alias the address is free and info comes. The run still fails, because far is
    // refused as before.
    EXPECT_NE(resultOf(tool->startODBCToIni(settings, true)), 0);
    EXPECT_THAT(tool->getChanges(), testing::Contains("Added: info@example.org"));
}

// Also whoever was deleted and made anew, and while the former database is still in use.
TEST_F(ODBCTransferTest, ANewTableInUseGetsEverybody) {
    ASSERT_EQ(createODBCUserTable(settings), "");
    // Makes ann somebody who was deleted and exists again. The old deletion must not keep her out
    // of the new table.
    deleteUser("ann", "example.org");
    addUser("ann");
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    use(true);
    const TestDatabase another;
    another.describeIn(settings);
    ASSERT_EQ(createODBCUserTable(settings), "");
    // In the first round the server still uses the former database, and the new table is empty. It
    // counts as in use nevertheless, because the server works with a database, so additions are
    // told. ann already has her folder in the registry then, which must not count as another's.
    for (const bool isInForce : {false, true}) {
        // Takes ann out of the new table again, so there is somebody to add. bob is in another
        // domain and stays, so the table is not empty when it is put into use.
        if (isInForce) changeTable([](ODBCAccess& table) { return table.deleteDomainUsers("example.org"); });
        if (isInForce) use(true);
        ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
        EXPECT_THAT(tool->getChanges(), testing::Contains("Added: ann@example.org"));
    }
    EXPECT_TRUE(canLogIn("ann"));
}

TEST_F(ODBCTransferTest, ASourceThatIsEmptyOrBrokenOffChangesNothing) {
    ASSERT_EQ(createODBCUserTable(settings), "");
    const auto before = users();
    // The new table has no rows, and merging does not turn an empty source into a valid one.
    for (const bool merge : {false, true}) EXPECT_EQ(resultOf(tool->startODBCToIni(settings, merge)), 164);
    EXPECT_EQ(users(), before);
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);

    const std::string file = read(root + "users.ini");
    // One file is empty, the other is cut off past its middle. What can still be read of the
    // second must not pass for the full list, or the table would lose the rest.
    for (const std::string& broken : Rows{"", file.substr(0, file.size() / 2 + 9)}) {
        write(root + "users.ini", broken);
        EXPECT_EQ(resultOf(tool->startIniToODBC(settings)), 164);
    }
    // Loads from the table, which shows that the two failed runs removed nobody there.
    use(true);
    EXPECT_EQ(users(), before);

    write(root + "users.ini", file);
    changeTable([](ODBCAccess& table) { return table.deleteDomainUsers("b.example"); });  // a script is at work
    // bob's row vanished without the registry's doing. Both directions must refuse: one would
    // write to a table that is being filled, the other would copy a list without him.
    for (const bool toFile : {false, true})
        EXPECT_EQ(resultOf(toFile ? tool->startODBCToIni(settings, false) : tool->startIniToODBC(settings)), 164);
    EXPECT_EQ(read(root + "users.ini"), file);
    EXPECT_EQ(users(), before);
}

TEST_F(ODBCTransferTest, APasswordThatWaitsToBeSavedGoesAlong) {
    ASSERT_EQ(createODBCUserTable(settings), "");
    // The new password is still waiting to be saved when the run starts. The load at the start of
    // the run has to come before the file is read, or the table would get the old one.
    ASSERT_TRUE(accounts.changePassword("bob", "b.example", "secret", "Fresh-123", "Fresh-123"));
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    EXPECT_FALSE(accounts.hasChangedPasswords());
    use(true);
    EXPECT_EQ(accounts.getUserRecord("bob", "b.example")->password.str(), "Fresh-123");
}

TEST_F(ODBCTransferTest, AStopLeavesTheFileAsItIs) {
    ASSERT_EQ(createODBCUserTable(settings), "");
    ASSERT_EQ(resultOf(tool->startIniToODBC(settings)), 0);
    addUser("zoe");
    LockFileGateway anotherProcess(root + "editsync");  // holds the run in front of the first row
    ASSERT_TRUE(anotherProcess.acquire({}));
    ASSERT_TRUE(tool->startODBCToIni(settings, false));
    // Must come before the lock is released, since the run could otherwise read the table to its
    // end and go on to write.
    tool->requestStop();
    anotherProcess.release();
    await(*tool);
    // These are ann, bob and zoe, whom the table does not have.
    EXPECT_EQ(users().size(), 3u);
}

}  // namespace
}  // namespace ovx
