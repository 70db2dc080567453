#include "accounts/odbc/odbc_access.h"

#include <gtest/gtest.h>

#include "testing/accounts/test_database.h"

namespace ovx {
namespace {

class OdbcAccess : public ::testing::Test {
protected:
    OdbcAccess() {
        database.describeIn(settings);
        EXPECT_EQ(createODBCUserTable(settings), "");
    }
    static ODBCUserRow row(std::string_view user, std::string_view domain = "a.com", std::string_view group = "staff") {
        return {.enabled = true,
                .domain = std::string(domain),
                .user = std::string(user),
                .password = "secret",
                .group = std::string(group),
                .directory = "\\mail\\" + std::string(user) + "\\"};
    }
    void write(const std::vector<ODBCUserRow>& rows) {
        change([&](ODBCAccess& access) {
            for (const ODBCUserRow& r : rows) EXPECT_EQ(access.writeUser(r), "");
            return std::string();
        });
    }
    template <class Change>
    void change(Change&& change) {
        ODBCAccess access(settings);
        ASSERT_EQ(access.open(), "");
        ASSERT_EQ(access.openTable(false), "");
        EXPECT_EQ(change(access), "");
    }
    std::vector<ODBCUserRow> readAll() {
        std::vector<ODBCUserRow> rows;
        ODBCAccess access(settings);
        EXPECT_EQ(access.open(), "");
        EXPECT_EQ(access.openTable(true), "");
        while (!access.isEndOfUsers()) EXPECT_EQ(access.readNextUser(rows.emplace_back()), "");
        ODBCUserRow none;
        EXPECT_EQ(access.readNextUser(none), "End of users reached.");
        return rows;
    }

    MailServerSettings settings;
    TestDatabase database;
};

TEST_F(OdbcAccess, WritesAndReadsUsers) {
    EXPECT_TRUE(readAll().empty());
    std::vector<ODBCUserRow> rows;
    for (const std::string_view name : {"ann", "bob", "o'hara", "a_b", "50%", "x\"y"}) rows.push_back(row(name));
    rows[1].enabled = false;
    rows[2].directory = "\\mail\\" + std::string(2000, 'x') + "\\";
    write(rows);
    EXPECT_EQ(readAll(), rows);

    ODBCUserRow changed = row("O'HARA", "A.com");
    changed.password.clear();
    write({changed});
    rows[2] = changed;
    EXPECT_EQ(readAll(), rows);
}

// Names are values, never part of the statement, and no wildcards.
TEST_F(OdbcAccess, ChangesExactlyTheRowsThatAreNamed) {
    write({row("a_b"), row("axb"), row("o'hara"), row("x", "a_com"), row("y", "b.com", "%")});
    change([](ODBCAccess& access) { return access.updatePassword("A_B", "a.com", "new"); });
    change([](ODBCAccess& access) { return access.deleteUser("O'Hara", "A.COM"); });
    change([](ODBCAccess& access) { return access.renameDomain("a_com", "c.com"); });
    change([](ODBCAccess& access) { return access.moveGroupUsers("%", "all"); });
    change([](ODBCAccess& access) { return access.deleteUser("' OR 1=1 --", "a.com"); });
    auto expected = std::vector{row("a_b"), row("axb"), row("x", "c.com"), row("y", "b.com", "all")};
    expected[0].password = "new";
    EXPECT_EQ(readAll(), expected);
    change([](ODBCAccess& access) { return access.deleteDomainUsers("A.com"); });
    EXPECT_EQ(readAll().size(), 2u);
}

TEST_F(OdbcAccess, KeepsNothingOfABrokenTransaction) {
    write({row("ann")});
    change([](ODBCAccess& access) {
        EXPECT_EQ(access.beginTransaction(), "");
        return access.deleteUser("ann", "a.com");
    });
    EXPECT_EQ(readAll().size(), 1u);
    change([](ODBCAccess& access) {
        EXPECT_EQ(access.beginTransaction(), "");
        EXPECT_EQ(access.deleteUser("ann", "a.com"), "");
        return access.commit();
    });
    EXPECT_TRUE(readAll().empty());
}

// The driver waits here for somebody else's transaction, far longer than anybody should wait for it.
TEST_F(OdbcAccess, ADeadlineEndsWhatDoesNotAnswerAndANewConnectionWorks) {
    ODBCAccess other(settings), access(settings, std::chrono::milliseconds(300));
    for (ODBCAccess* one : {&other, &access}) {
        ASSERT_EQ(one->open(), "");
        ASSERT_EQ(one->openTable(false), "");
    }
    ASSERT_EQ(other.beginTransaction(), "");
    ASSERT_EQ(other.writeUser(row("ann")), "");
    EXPECT_EQ(access.writeUser(row("bob")), "The database did not answer in time.");
    EXPECT_FALSE(access.isModifying());
    other.close();
    write({row("carl")});
    ASSERT_EQ(access.open(), "");
    EXPECT_EQ(access.openTable(true), "");
}

TEST_F(OdbcAccess, SaysWhatIsWrong) {
    EXPECT_EQ(testODBCDatabase(settings), "");
    EXPECT_NE(createODBCUserTable(settings).find("already exists"), std::string::npos);
    ODBCAccess reading(settings);
    EXPECT_EQ(reading.openTable(true), "Database is not open.");
    ASSERT_EQ(reading.open(), "");
    ASSERT_EQ(reading.openTable(true), "");
    EXPECT_EQ(reading.writeUser(row("ann")), "Not currently modifying users.");

    MailServerSettings wrong = settings;
    wrong.odbcPassField = "nosuch";
    EXPECT_NE(testODBCDatabase(wrong), "");
    wrong.odbcPassField = "";
    EXPECT_EQ(testODBCDatabase(wrong), "Please check mail server settings.");
    ODBCAccess unnamed(wrong);
    ASSERT_EQ(unnamed.open(), "");
    EXPECT_EQ(unnamed.openTable(true), "Invalid table/column name.");
    wrong = settings;
    wrong.odbcConnectString = "Driver=SQLite3;Database=/nowhere/at/all.db";
    EXPECT_NE(testODBCDatabase(wrong), "");
}

}  // namespace
}  // namespace ovx
