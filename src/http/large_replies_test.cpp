#include "http/large_replies.h"

#include <gtest/gtest.h>

#include "platform/clock.h"
#include "platform/files.h"
using namespace ovx;
using namespace std::chrono_literals;

namespace {

struct Connection final : SharedPlaces::Guest {
    SharedPlaces::Time idleSince() const override { return since; }
    void giveWay() override { hasEnded = true; }
    SharedPlaces::Time since = SharedPlaces::atWork;
    bool hasEnded = false;
};

TEST(LargeReplies, WhatNobodyFetchesOrReadsGivesWay) {
    platform::ClockShift clock(0s);
    LargeReplies all(100);
    const std::string path = *platform::makeTemporaryFile(testing::TempDir(), "page");
    Connection reads, readsNothing;
    LargeReplies::Reply page(all, {"ann"}, path), read(all, {"bob"}), unread(all, {"cat"});
    read.sendBy(&reads);
    unread.sendBy(&readsNothing);
    ASSERT_TRUE(page.grow(40) && read.grow(20) && unread.grow(40));
    readsNothing.since = platform::steadyNow();
    clock.advance(10s);

    LargeReplies::Reply first(all, {"dan"}), second(all, {"dan"}), third(all, {"dan"});
    EXPECT_TRUE(first.grow(30) && second.grow(30));
    EXPECT_TRUE(platform::fileIsAbsent(path) && readsNothing.hasEnded);
    EXPECT_FALSE(reads.hasEnded);
    clock.advance(10s);
    EXPECT_TRUE(third.grow(30)) << "his own first page has waited";
    EXPECT_FALSE(reads.hasEnded);
}

}  // namespace
