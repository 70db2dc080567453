#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "testing/accounts/test_accounts.h"

namespace ovx {
namespace {

// Everybody works at once: the registry is read anew, users log in, change their passwords and get mail.
TEST(AccountsThreads, AskDeliverAndChangeWhileTheRegistryLoads) {
    TestAccounts server;
    server.domain("a.com");
    constexpr int users = 8, rounds = 40;
    for (int i = 0; i < users; ++i) server.user("user" + std::to_string(i), "a.com", "0");
    server.registry.aliases.add({"info", "a.com", "user7", "a.com"});
    server.load();
    Accounts& accounts = server.accounts;
    std::atomic<bool> stop = false;
    std::atomic<int> lost = 0;
    std::thread loading([&] {
        for (int i = 0; !stop; ++i) {
            const std::string name = i % 2 ? "domains.ini" : "users.ini";
            server.write(name, server.read(name));
            std::vector<MessageId> errors;
            accounts.load(errors);
            if (i % 5 == 0) accounts.saveChangedPasswords(errors);
        }
    });
    std::thread asking([&] {
        while (!stop) {
            if (!accounts.isLocalAddress(EmailAddress("user3@a.com"))) ++lost;
            (void)accounts.getOpenAccounts();
            accounts.closeIdleAccounts();
        }
    });
    std::vector<std::thread> working;
    for (int worker = 0; worker < 3; ++worker)
        working.emplace_back([&, worker] {
            for (int i = 0; i < rounds; ++i) {
                const std::string user = "user" + std::to_string(worker);  // whose password is this thread's alone
                const std::string was = std::to_string(i), becomes = std::to_string(i + 1);
                if (!accounts.changePassword(user, "a.com", was, becomes, becomes)) ++lost;
                if (!accounts.logIn("POP3", user + "@a.com", becomes, true)) ++lost;
                EmailPtr mail = TestEmails::make("Subject: " + becomes + "\n\nText");
                for (const char* name : {"user7@a.com", "info@a.com"})
                    (void)mail->addRecipient(EmailAddress(name), 10, false);
                std::vector<EmailPtr> made;
                if (!accounts.deliverLocal("SMTP", *mail, made).empty()) ++lost;
            }
        });
    for (std::thread& thread : working) thread.join();
    stop = true;
    loading.join();
    asking.join();
    EXPECT_EQ(lost, 0);
    auto account = accounts.openAccount("TEST", "user7", "a.com", false);
    EXPECT_EQ((*account)->viewDirectory("TEST", "Inbox")->getCount(), std::size_t(3 * rounds));
}

// The first of them makes it.
TEST(AccountsThreads, NobodyMissesANewMailboxWhileItIsMade) {
    TestAccounts server;
    server.accounts.setBaseFolder(server.emails.folder().path());
    server.domain("a.com");
    constexpr int users = 100;
    for (int i = 0; i < users; ++i) server.user("user" + std::to_string(i), "a.com", "0");
    server.load();
    std::atomic<int> refused = 0, ready = 0;
    std::vector<std::thread> clients;
    for (int client = 0; client < 4; ++client)
        clients.emplace_back([&] {
            for (int i = 0; i < users; ++i) {
                for (++ready; ready < 4 * (i + 1);) std::this_thread::yield();
                if (!server.accounts.wouldTake(EmailAddress("user" + std::to_string(i) + "@a.com"))) ++refused;
            }
        });
    for (std::thread& client : clients) client.join();
    EXPECT_EQ(refused, 0);
}

}  // namespace
}  // namespace ovx
