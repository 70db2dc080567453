#include <gtest/gtest.h>

#include "core/files/lock_file.h"
#include "testing/accounts/test_accounts.h"

namespace ovx {
namespace {

class AccountsLogin : public ::testing::Test, protected TestAccounts {
protected:
    AccountsLogin() {
        domain("a.com");
        domain("b.com");
        user("ann", "a.com", "one");
        user("ann", "b.com", "two");
        user("eve", "b.com", "three");
        registry.aliases.add({"info", "x.com", "eve", "b.com"});
        Group strict;
        strict.name = "strict";
        strict.useOnlySecureLogin = true;
        registry.groups.put(strict);
        user("sam", "a.com", "sam", "strict");
        EXPECT_EQ(load(), std::vector<MessageId>());
    }
    // The account that was opened, or the error's number.
    std::string logIn(std::string_view login, std::string_view password, bool secure = false) {
        auto account = accounts.logIn("POP3", login, password, secure);
        return account ? (*account)->getEmailAddress().getAddress() : std::to_string(int(account.error()));
    }
    // The same for a client that may be guessing.
    std::string logInFrom(std::string_view client, std::string_view login, std::string_view password) {
        const SaslLogin who{std::string(login), std::string(password)};
        auto account = accounts.logIn("POP3", who, true, {.remote = IPAddress(client), .local = {}});
        return account ? (*account)->getEmailAddress().getAddress() : std::to_string(int(account.error()));
    }
    std::string passwords(std::string_view login, std::string_view client = "10.0.0.9") const {
        std::string all;
        for (const std::string& password : accounts.getLoginPasswords(login, IPAddress(client))) all += password + " ";
        return all;
    }
};

TEST_F(AccountsLogin, TakesAddressesAliasesAndBareNames) {
    EXPECT_EQ(logIn("Ann@A.com", "one"), "ann@a.com");
    EXPECT_EQ(logIn("ann@a.com", "two"), "214");
    EXPECT_EQ(logIn("info@x.com", "three"), "eve@b.com");
    EXPECT_EQ(logIn("who@a.com", "one"), "206");
    EXPECT_EQ(logIn("EVE", "three"), "eve@b.com");
    EXPECT_EQ(logIn("eve", "no"), "214");
    EXPECT_EQ(logIn("who", "no"), "206");
    EXPECT_EQ(logIn("sam", "sam"), "215");
    EXPECT_EQ(logIn("sam", "sam", true), "sam@a.com");
    EXPECT_EQ(passwords("eve"), "three ");
    EXPECT_EQ(passwords("info@x.com"), "three ");
    EXPECT_TRUE(accounts.getOpenAccounts().empty());  // none is left behind

    change([](MailServerSettings& settings) {
        settings.useOnlyEmailLogin = settings.useSkeletonPass = true;
        settings.skeletonPass.text = "master";
    });
    std::vector<MessageId> errors;
    ASSERT_TRUE(accounts.load(errors));
    EXPECT_EQ(logIn("eve", "three"), "206");
    EXPECT_EQ(passwords("eve"), "");
    EXPECT_EQ(logIn("info@x.com", "master"), "eve@b.com");
    EXPECT_EQ(passwords("eve@b.com"), "three master ");
}

TEST_F(AccountsLogin, NobodyLogsInWithoutAPassword) {
    user("old", "a.com", "");
    change([](MailServerSettings& settings) { settings.useSkeletonPass = true; });
    load();
    for (const std::string_view login : {"old", "old@a.com"}) {
        EXPECT_EQ(logIn(login, ""), "214") << login;
        EXPECT_EQ(logIn(login, "guess"), "214") << login;
        EXPECT_FALSE(accounts.checkSmtpAuth(login, "", true)) << login;
    }
}

TEST_F(AccountsLogin, SmtpAsksTheGroup) {
    const auto login = accounts.checkSmtpAuth("info@x.com", "three", false);
    ASSERT_TRUE(login);
    EXPECT_EQ(login->account.getAddress(), "eve@b.com");
    EXPECT_EQ(login->group.name.str(), "<Default>");
    EXPECT_FALSE(accounts.checkSmtpAuth("sam", "sam", false));
    EXPECT_TRUE(accounts.checkSmtpAuth("sam", "sam", true));
    EXPECT_FALSE(accounts.checkSmtpAuth("eve", "one", true));
}

TEST_F(AccountsLogin, PasswordsChangeAtOnceAndReachTheirFile) {
    const auto change = [&](std::string_view was, std::string_view becomes, std::string_view again) {
        const Status result = accounts.changePassword("ann", "a.com", was, becomes, again);
        return result ? "" : std::to_string(int(result.error()));
    };
    EXPECT_EQ(change("no", "new", "new"), "214");
    EXPECT_EQ(change("one", "new", "old"), "213");
    EXPECT_EQ(change("one", "", ""), "229");
    EXPECT_EQ(change("one", "one", "one"), "229");
    EXPECT_EQ(change("one", "a\"b", "a\"b"), "229");
    EXPECT_EQ(change("one", std::string(51, 'x'), std::string(51, 'x')), "229");
    EXPECT_FALSE(accounts.hasChangedPasswords());

    auto open = accounts.openAccount("TEST", "ann", "a.com", false);
    ASSERT_TRUE(open);
    EXPECT_EQ(change("one", "new", "new"), "");
    EXPECT_EQ(logIn("ann@a.com", "new"), "ann@a.com");
    ASSERT_TRUE((*open)->checkUsable());
    EXPECT_EQ((*open)->getPassword(), "new");

    std::vector<MessageId> errors;
    ASSERT_TRUE(accounts.hasChangedPasswords());
    ASSERT_TRUE(accounts.saveChangedPasswords(errors));
    EXPECT_FALSE(accounts.hasChangedPasswords());
    EXPECT_NE(read("users.ini").find("pass=new\r\n"), std::string::npos);
    LockFileGateway editing(root() + "editsync");
    ASSERT_TRUE(editing.acquire(std::chrono::seconds(0)));
    EXPECT_EQ(change("new", "newer", "newer"), "");
    EXPECT_FALSE(accounts.saveChangedPasswords(errors));
    EXPECT_EQ(errors, std::vector<MessageId>{MessageId::accountsDirectoryLocked});
    EXPECT_TRUE(accounts.hasChangedPasswords());
}

// Else whoever sets a password, his own or that of somebody whom he administers, could find out those of others who
// have the same name.
TEST_F(AccountsLogin, ANameThatSeveralHaveMeansWhoIsKnownThere) {
    const std::string home = "10.0.0.1", office = "10.0.0.2", elsewhere = "10.0.0.3", wrong = "214";
    EXPECT_EQ(logInFrom(home, "ann", "two"), wrong) << "nobody is known there";
    EXPECT_EQ(logInFrom(home, "ann@b.com", "two"), "ann@b.com");
    EXPECT_EQ(logInFrom(home, "ann", "two"), "ann@b.com");
    EXPECT_EQ(logInFrom(home, "ann", "one"), wrong);
    EXPECT_EQ(passwords("ann", home) + "|" + passwords("ann", elsewhere), "two |");
    EXPECT_EQ(logInFrom(office, "ann@a.com", "one"), "ann@a.com");

    EXPECT_TRUE(accounts.changePassword("ann", "b.com", "two", "one", "one"));
    for (const bool areBothKnown : {false, true}) {
        EXPECT_EQ(logInFrom(home, "ann", "one"), "ann@b.com") << areBothKnown;
        EXPECT_EQ(logInFrom(office, "Ann", "one"), "ann@a.com") << areBothKnown;
        EXPECT_EQ(logInFrom(home, "ann@a.com", "one"), "ann@a.com");
        EXPECT_EQ(logInFrom(office, "ann@b.com", "one"), "ann@b.com");
    }
    for (const char* guess : {"one", "two", "three", "four", "five"})
        EXPECT_EQ(logInFrom(elsewhere, "ann", guess), wrong) << guess;
    EXPECT_EQ(logInFrom(elsewhere, "ann", "one"), std::to_string(int(MessageId::ipTemporarilyBlocked)));

    User disabled = *registry.findUser("ann", "a.com");
    disabled.enabled = false;
    registry.putUser("a.com", disabled);
    load();
    EXPECT_EQ(logInFrom("10.0.0.4", "ann", "one"), "ann@b.com") << "she alone can log in";
}

TEST_F(AccountsLogin, WhoeverChangesHisPasswordAllDayShutsNobodyElseOut) {
    std::string now = "one";
    for (int i = 0; i < 2000; ++i) {
        const std::string next = std::to_string(i);
        ASSERT_TRUE(accounts.changePassword("ann", "a.com", now, next, next)) << i;
        now = next;
    }
    EXPECT_TRUE(accounts.changePassword("eve", "b.com", "three", "new", "new"));
}

TEST_F(AccountsLogin, AnOpenAccountIsSharedAndFollowsItsRecords) {
    auto first = accounts.openAccount("TEST", "ann", "a.com", false),
         second = accounts.openAccount("TEST", "ANN", "A.com", false);
    ASSERT_TRUE(first && second);
    EXPECT_EQ(first->get(), second->get());
    ASSERT_EQ(accounts.getOpenAccounts().size(), 1u);
    EXPECT_EQ(accounts.getOpenAccounts()[0].refCount, 2u);
    EXPECT_FALSE(accounts.openAccount("TEST", "info", "x.com", false));
    EXPECT_TRUE(accounts.openAccount("TEST", "info", "x.com", true));

    Group group = *registry.findGroup(defaultGroupName);
    group.allowPOP3 = false;
    registry.groups.put(group);
    load();
    EXPECT_FALSE((*first)->canUsePop3());
    registry.remove(RecordKind::users, {"ann"}, "a.com");
    load();
    EXPECT_EQ((*first)->checkUsable().error(), MessageId::accountDisabled);
    EXPECT_TRUE(accounts.getOpenAccounts().empty());
    // A new user of that name has an account of its own.
    user("ann", "a.com", "one");
    load();
    auto third = accounts.openAccount("TEST", "ann", "a.com", false);
    ASSERT_TRUE(third);
    EXPECT_NE(third->get(), first->get());
    EXPECT_TRUE((*third)->checkUsable());
}

}  // namespace
}  // namespace ovx
