#include <atomic>
#include <random>
#include <thread>

#include "accounts/users_file.h"
#include "store/account_control.h"
#include "testing/message/test_emails.h"
#include "testing/remoteadmin/test_admin_accounts.h"
namespace ovx {
namespace {

// Makes, clones, moves and deletes users of his own at random, and keeps book of what he was answered.
struct BusyAdministrator {
    AdminClient client;
    std::string prefix;
    std::mt19937 random;
    std::map<std::string, std::string> domainOf = {};

    void act() {
        const std::string name = prefix + uintToString(random() % 4), to = random() % 2 ? "a.com" : "b.com";
        const auto known = domainOf.find(name);
        const auto ask = [&](std::string_view path, const AdminClient::Form& form) {
            return AdminAccountsTest::told(client.post(path, form));
        };
        if (known == domainOf.end()) {
            EXPECT_EQ(random() % 3
                          ? ask("wizarduser", {{"user", name}, {"domain", to}, {"password", "p"}})
                          : ask("user/clone",
                                {{"sourceUser", "ann"}, {"sourceDomain", "a.com"}, {"user", name}, {"domain", to}}),
                      "saved");
            domainOf[name] = to;
        } else if (known->second == to) {
            EXPECT_EQ(
                ask("users/delete", {{"names", name}, {"domain", to}, {"deleteFiles", random() % 2 ? "true" : ""}}),
                "");
            domainOf.erase(known);
        } else {
            const bool failsHalfWay = random() % 2;
            EXPECT_EQ(ask("users/move", {{"names", failsHalfWay ? name + ",nobody" : name},
                                         {"domain", known->second},
                                         {"targetDomain", to}}),
                      failsHalfWay ? "errorLoadFailed" : "saved");
            if (!failsHalfWay) known->second = to;
        }
    }
};

TEST_F(AdminAccountsTest, TwoAdministratorsWorkWhileMailFlows) {
    ASSERT_EQ(addUser("reader"), "saved");
    BusyAdministrator both[] = {{AdminClient(system), "one", std::mt19937(1)},
                                {AdminClient(system), "two", std::mt19937(2)}};
    std::atomic<int> working = 2;
    std::size_t delivered = 0;
    {
        std::vector<std::jthread> threads;
        for (BusyAdministrator& one : both)
            threads.emplace_back([&] {
                one.client.logIn();
                for (int i = 0; i < 50; ++i) one.act();
                --working;
            });
        for (; working > 0; ++delivered) {
            const EmailPtr mail = TestEmails::make("Subject: Meanwhile\n\nText");
            for (const std::string& to : {std::string("reader@a.com"), "one" + uintToString(delivered % 4) + "@a.com",
                                          "two" + uintToString(delivered % 4) + "@b.com"})
                (void)mail->addRecipient(EmailAddress(to), 10, false);
            std::vector<EmailPtr> notices;
            (void)accounts.deliverLocal("SMTP", *mail, notices);
        }
    }

    Texts answered{{"ann", "a.com"}, {"reader", "a.com"}}, onDisk;
    for (BusyAdministrator& one : both) answered.merge(one.domainOf);
    SettingsFileIni file;
    ASSERT_TRUE(readUsersFile(root, file));
    for (std::size_t i = 0; i < file.getSectionCount(); ++i)
        onDisk[std::string(*file.getSectionAt(i).getValue("user"))] += *file.getSectionAt(i).getValue("domain");
    EXPECT_EQ(onDisk, answered);
    EXPECT_EQ(accounts.getUserCount(), answered.size());
    EXPECT_EQ((*accounts.openAccount("TEST", "reader", "a.com", false))->viewDirectory("TEST", "Inbox")->getCount(),
              delivered);
}

}  // namespace
}  // namespace ovx
