/*
 * Tests the message list and the sortable folder listing built on it. The list goes through random
 * changes next to a plain map that serves as its model, and copies taken on the way must not
 * change with it. The listing is checked with small fixed sets, with real message files for
 * sorting by header texts, and with random changes where a listing that follows its folder must
 * equal one sorted from scratch.
 */
#include "store/account_sub_dir_state.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "testing/test_folder.h"
namespace ovx {
namespace {

// The suffix is the same for all, so following a folder can tell two messages of one number apart
// only by their time.
MailState makeMail(std::uint32_t uid, std::uint32_t flags = 0, std::uint64_t size = 1, platform::FileTime time = 0) {
    MailState mail;
    mail.setName({uid, {flags}, "s"});
    mail.size = size;
    mail.time = time;
    return mail;
}
// Gives the numbers in the order on view, which is what sorting changes.
std::vector<std::uint32_t> uidsOf(const AccountSubDirState& listing) {
    std::vector<std::uint32_t> uids;
    for (std::size_t i = 0; i < listing.getCount(); ++i) uids.push_back(listing.getMail(i).uid);
    return uids;
}

// Random changes, checked against a map; every tenth state is kept and must stay as it was.
TEST(MailList, StaysTrueAndLeavesItsCopiesAlone) {
    // The fixed seed makes a failing run repeatable.
    std::mt19937 random(7);
    std::map<std::uint32_t, std::uint32_t> model;  // flags by number
    MailList list;
    std::vector<std::pair<MailList, std::map<std::uint32_t, std::uint32_t>>> kept;
    // The map ascends by number, so its position must match the index in the list. A failed ASSERT
    // leaves only this lambda, not the test around it.
    const auto check = [](const MailList& l, const std::map<std::uint32_t, std::uint32_t>& m) {
        ASSERT_EQ(l.size(), m.size());
        std::size_t i = 0, unseen = 0;
        for (const auto& [uid, flags] : m) {
            ASSERT_EQ(l[i].uid, uid);
            ASSERT_EQ(l[i].flags.bits, flags);
            ASSERT_EQ(l.indexOf(uid), i++);
            unseen += (flags & MailFlags::seen) == 0;
        }
        ASSERT_EQ(l.totals().unseen, unseen);
        // Numbers here go up to 20000, so this one must not be found.
        ASSERT_FALSE(l.find(100001));
    };
    for (int round = 0; round < 60; ++round) {
        // About a third of the rounds change up to 1999 messages, the others at most 2 and
        // sometimes none.
        const std::size_t count = random() % 3 == 0 ? random() % 2000 : random() % 3;
        std::vector<MailState> mails;
        std::vector<std::uint32_t> gone;
        for (std::size_t i = 0; i < count; ++i) {
            const std::uint32_t uid = 1 + random() % 20000;
            // Every third round removes, the others put. Numbers to remove may well be absent.
            if (round % 3 == 2)
                gone.push_back(uid);
            else
                mails.push_back(makeMail(uid, random() % 4));
        }
        // If a number occurs twice in one batch the later flags win in the model, and the list has
        // to agree.
        for (const MailState& mail : mails) model[mail.uid] = mail.flags.bits;
        for (const std::uint32_t uid : gone) model.erase(uid);
        list.put(mails);
        list.remove(gone);
        if (round % 10 == 0) kept.emplace_back(list, model);
        check(list, model);
    }
    for (auto& [l, m] : kept) {
        check(l, m);
        std::uint32_t last = 0;
        // Applying the reported differences to the old model must give the final one, so a change
        // that goes unreported shows up at the end.
        l.compare(list, [&](const MailState* before, const MailState* after) {
            const std::uint32_t uid = before ? before->uid : after->uid;
            // Differences come in ascending order, each number once. AccountSubDirState::follow
            // depends on this when it renumbers.
            ASSERT_GT(uid, last);
            ASSERT_EQ(m.contains(last = uid), before != nullptr);
            m.erase(uid);
            if (after) m[uid] = after->flags.bits;
        });
        ASSERT_EQ(m, model);
    }
}

TEST(AccountSubDirState, SortsAndCounts) {
    AccountSubDirState listing("Inbox", 1);
    // Put in out of order on purpose: the listing must start as 2, 5, 9 all the same.
    listing.put({makeMail(5, MailFlags::seen, 30, 100), makeMail(2, MailFlags::recent, 10, 300),
                 makeMail(9, MailFlags::deleted, 20, 200)});
    using List = std::vector<std::uint32_t>;
    EXPECT_EQ(uidsOf(listing), (List{2, 5, 9}));
    listing.sortBy(MailOrder::date, true);
    EXPECT_EQ(uidsOf(listing), (List{2, 9, 5}));
    EXPECT_EQ(listing.indexOfUid(5), 2u);
    listing.sortBy(MailOrder::date, false);
    EXPECT_EQ(uidsOf(listing), (List{5, 9, 2}));
    // Message 5 comes first but has been seen, so the first unseen one is 9 at index 1.
    EXPECT_EQ(listing.firstUnseenIndex(), 1u);
    listing.sortBy(MailOrder::size, false);
    EXPECT_EQ(uidsOf(listing), (List{2, 9, 5}));
    listing.sortBy(MailOrder::uid, true);
    EXPECT_EQ(uidsOf(listing), (List{9, 5, 2}));
    listing.sortBy(MailOrder::uid, false);
    EXPECT_EQ(uidsOf(listing), (List{2, 5, 9}));

    listing.addToSize(1000);
    // The sizes 30, 10 and 20 and the 1000 extra bytes make 1060. Without the deleted message 9
    // only 30 and 10 remain, and the extra bytes are not counted there.
    EXPECT_EQ(listing.getTotalSize(), 1060u);
    EXPECT_EQ(listing.getCountWithoutDeleted(), 2u);
    EXPECT_EQ(listing.getSizeWithoutDeleted(), 40u);
    EXPECT_EQ(listing.getRecentCount(), 1u);
    listing.clearDeletedOnAll();
    EXPECT_EQ(listing.getCountWithoutDeleted(), 3u);
    // Clearing the deleted flag must leave the other flags alone.
    EXPECT_TRUE(listing.findByUid(5)->flags.has(MailFlags::seen));
}

TEST(AccountSubDirState, SortsByWhatTheHeadersSay) {
    const TestFolder folder;
    const auto write = [&](const char* name, const char* from, const char* subject) {
        const std::string text =
            std::string("From: ") + from + "\r\nTo: x@example.com\r\nSubject: " + subject + "\r\n\r\n";
        ASSERT_TRUE(platform::replaceFile(folder / name, text));
    };
    write("1_0_s.txt", "zoe@example.com", "beta");
    write("2_0_s.txt", "Adam <adam@example.com>", "Gamma");
    write("3_0_s.txt", "bea@example.com", "alpha");
    AccountSubDirState listing("Inbox", 1);
    for (const char* name : {"1_0_s.txt", "2_0_s.txt", "3_0_s.txt"}) listing.put({*MailState::fromFile(folder / name)});
    // The subjects alpha, beta and Gamma sort without regard to case; by plain character codes
    // Gamma would come first.
    listing.sortBy(MailOrder::subject, false);
    EXPECT_EQ(uidsOf(listing), (std::vector<std::uint32_t>{3, 1, 2}));
    // Message 2 sorts by its personal name Adam, the others by address, so in reverse it is zoe,
    // bea, Adam.
    listing.sortBy(MailOrder::sender, true);
    EXPECT_EQ(uidsOf(listing), (std::vector<std::uint32_t>{1, 3, 2}));

    write("4_0_s.txt", "carl@example.com", "delta");
    AccountSubDirState later("Inbox", 1);
    // Message 2 has gone and 4 is new. In the reversed sender order carl belongs between zoe and
    // bea.
    for (const char* name : {"1_0_s.txt", "3_0_s.txt", "4_0_s.txt"}) later.put({*MailState::fromFile(folder / name)});
    listing.follow(later);
    EXPECT_EQ(uidsOf(listing), (std::vector<std::uint32_t>{1, 4, 3}));
}

TEST(AccountSubDirState, FollowsItsFolderAsIfSortedAnew) {
    std::mt19937 random(11);
    for (const bool reverse : {false, true}) {
        AccountSubDirState folder("Inbox", 1), follower;
        // Sorted while still empty, so the chosen order has to hold for messages that come later.
        follower.sortBy(MailOrder::date, reverse);
        for (std::uint32_t round = 0, next = 1; round < 60; ++round) {
            // Only 50 different times are used, so equal dates are frequent and the order among
            // equal messages is tested too. Numbers are never used twice.
            for (auto n = random() % 30; n > 0; --n) folder.put({makeMail(next++, 0, 1, random() % 50)});
            // The number may be 0 or already gone, and then nothing is removed.
            for (auto n = random() % 15; n > 0; --n) folder.remove({std::uint32_t(random() % next)});
            follower.follow(folder);
            AccountSubDirState anew = folder;
            anew.sortBy(MailOrder::date, reverse);
            ASSERT_EQ(uidsOf(follower), uidsOf(anew)) << round;
        }
    }
}

}  // namespace
}  // namespace ovx
