#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <set>
#include <thread>

#include "core/files/lock_file.h"
#include "store/hurry.h"
#include "testing/message/test_emails.h"
#include "testing/store/test_account.h"
namespace ovx {
namespace {

// Two threads deliver into one account while others rename its folders, copy, move, delete and flag. Every message that
// was stored is somewhere afterwards, and what the account knows is what the disk holds.
TEST(AccountControl, LosesNothingWhileManyWorkOnIt) {
    constexpr int perThread = 80;
    const TestEmails emails;
    TestAccount a;
    ASSERT_TRUE(a->createDirectory("TEST", "Work"));
    std::atomic<bool> delivering{true};
    std::atomic<int> stored{0};
    {
        std::vector<std::jthread> others;
        others.emplace_back([&] {
            for (bool back = false; delivering; back = !back) {
                (void)a->renameDirectory("RENAME", back ? "Job" : "Work", back ? "Work" : "Job");
                (void)a->moveAllEmails("MOVE", "Inbox", back ? "Work" : "Job");
            }
        });
        others.emplace_back([&] {
            while (delivering) {
                const auto inbox = a->viewDirectory("COPY", "Inbox");
                if (!inbox || inbox->getCount() == 0) continue;
                const std::uint32_t uid = inbox->getMail(0).uid;
                const auto copy = a->copyEmails("COPY", {uid}, "Inbox", "Archive");
                if (copy) (void)a->deleteEmailsByUid("DELETE", copy.uids, "Archive", false);
                (void)a->changeFlags("FLAG", "Inbox", {uid}, {MailFlags::seen, 0});
            }
        });
        std::vector<std::jthread> deliveries;
        for (int t = 0; t < 2; ++t)
            deliveries.emplace_back([&, t] {
                for (int i = 0; i < perThread; ++i) {
                    const std::string text = std::to_string(t) + "-" + std::to_string(i);
                    const EmailPtr mail = TestEmails::make("Subject: " + text + "\n\n");
                    if (mail && a->deliverEmail("DELIVER", *mail, {}, nullptr)) ++stored;
                }
            });
        deliveries.clear();
        delivering = false;
    }
    EXPECT_EQ(stored, 2 * perThread);

    std::set<std::string> texts;
    std::set<std::uint32_t> uids;
    std::size_t messages = 0;
    const auto known = *a->viewDirectoryListingEx("TEST");
    for (const auto& dir : known) {
        const auto listing = a->viewDirectory("TEST", dir.name);
        ASSERT_TRUE(listing);
        listing->mails().each([&](const MailState& mail) {
            texts.insert(platform::readFile(mail.getPath()).value_or("lost"));
            uids.insert(mail.uid);
            ++messages;
        });
    }
    EXPECT_EQ(texts.size(), std::size_t(2 * perThread));
    EXPECT_FALSE(texts.contains("lost"));
    EXPECT_EQ(uids.size(), messages);
    a.open();
    EXPECT_EQ(*a->viewDirectoryListingEx("TEST"), known);
}

TEST(AccountControl, DeletesAFolderWithoutWhatIsJustArriving) {
    const TestEmails emails;
    TestAccount a;
    AccountOptions options;
    options.usePutDeletedIntoDir = true;
    ASSERT_TRUE(a->save(options));
    constexpr int messages = 50;
    std::atomic<bool> isOver = false;
    std::jthread owner([&] {
        while (!isOver) {
            (void)a->createDirectory("TEST", "Work");
            (void)a->emptyAndDeleteDirectory("TEST", "Work");
        }
    });
    for (int i = 0; i < messages; ++i)
        EXPECT_TRUE(
            a->deliverEmail("TEST", *TestEmails::make("Subject: " + std::to_string(i) + "\n\n"), "Work", nullptr));
    isOver = true;
    owner.join();
    std::size_t found = 0;
    const auto folders = a->viewDirectoryListingEx("TEST");
    for (const auto& dir : *folders)
        if (const auto listing = a->viewDirectory("TEST", dir.name)) found += listing->getCount();
    EXPECT_EQ(found, std::size_t(messages));
}

TEST(AccountControl, TurnsAwayWhoDoesNotWaitAndSaysWhenItIsFree) {
    const TestEmails emails;
    TestAccount a;
    const EmailPtr mail = TestEmails::make("Subject: one\n\n");
    std::promise<void> begun, mayEnd;
    std::jthread longOperation([&] {
        (void)a->changeSubscribedDirectories("LONG", [&](SubscribedDirsList&) {
            begun.set_value();
            mayEnd.get_future().wait();
            return false;
        });
    });
    begun.get_future().wait();

    std::atomic<int> told{0};
    Hurry hurry{[&] { ++told; }};
    EXPECT_EQ(a->deliverEmail("TEST", *mail, {}, nullptr, &hurry).error(), MessageId::accountAccessFailed);
    EXPECT_TRUE(hurry.metBusyAccount);
    EXPECT_EQ(told, 0);
    mayEnd.set_value();
    longOperation.join();
    EXPECT_EQ(told, 1);

    LockFileGateway backup(a.file("sync"));
    ASSERT_TRUE(backup.acquire({}));
    Hurry again;
    EXPECT_FALSE(a->deliverEmail("TEST", *mail, {}, nullptr, &again));
    EXPECT_TRUE(again.metBusyAccount);
    backup.release();
    EXPECT_TRUE(a->deliverEmail("TEST", *mail, {}, nullptr));
    EXPECT_EQ(a->viewDirectory("TEST", "Inbox")->getCount(), 1u);
}

}  // namespace
}  // namespace ovx
