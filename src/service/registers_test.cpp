#include <gmock/gmock.h>

#include "core/settings/settings_file.h"
#include "net/dns/dns_resolver.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "service/anti_hammering.h"
#include "service/connection_monitoring.h"
#include "service/mail_send_usage.h"
namespace ovx {
namespace {
using std::chrono::milliseconds;
using std::chrono::seconds;
const IPAddress one("10.0.0.1"), two("10.0.0.2"), local("10.0.0.9");

struct Connection final : SharedPlaces::Guest {
    Connection(ConnectionMonitoring& all, std::string_view address) : entry(all, IPAddress(address), woken, *this, 2) {}
    SharedPlaces::Time idleSince() const override { return SharedPlaces::atWork; }
    void giveWay() override { hasLeft = true; }
    bool hasLeft = false;
    platform::WakeUp woken;
    ConnectionMonitor entry;
};

TEST(ConnectionMonitoring, WakesTheConnectionsOfOneAddress) {
    ConnectionMonitoring all;
    Connection first(all, "10.0.0.1"), second(all, "10.0.0.1"), other(all, "::1");
    all.wake(one);
    EXPECT_TRUE(first.woken.isSet() && second.woken.isSet());
    EXPECT_FALSE(other.woken.isSet());
}
TEST(ConnectionMonitoring, TheLimitOfAnAddressLeavesTimeToLogIn) {
    ConnectionMonitoring all;
    platform::ClockShift clock{seconds(0)};
    Connection user(all, "10.0.0.1"), first(all, "10.0.0.1");
    clock.advance(seconds(1));
    Connection second(all, "10.0.0.1"), third(all, "10.0.0.1"), other(all, "10.0.0.2");
    user.entry.leaveStrangers();
    clock.advance(seconds(9));
    EXPECT_FALSE(first.hasLeft);
    Connection fourth(all, "10.0.0.1");
    EXPECT_TRUE(first.hasLeft);
    EXPECT_FALSE(user.hasLeft || second.hasLeft || third.hasLeft || fourth.hasLeft || other.hasLeft);
    EXPECT_THAT(fourth.entry.news(), ::testing::HasSubstr("10.0.0.1 holds 3 of 4"));
}

class AntiHammeringTest : public testing::Test {
protected:
    bool fail(const IPAddress& address, int times = 1) {
        bool blocked = false;
        while (times-- > 0) blocked = guard.recordFailure(address);
        return blocked;
    }
    std::string file() { return *platform::makeTemporaryFile(testing::TempDir(), "hammer"); }
    platform::ClockShift clock{seconds(0)};
    DNSResolver dns;
    AntiHammering guard{dns};
};

TEST_F(AntiHammeringTest, BlocksTheFifthFailureForHalfAnHour) {
    std::vector<IPAddress> told;
    guard.setOnBlocked([&](const IPAddress& address) { told.push_back(address); });
    EXPECT_FALSE(fail(one, 4));
    EXPECT_TRUE(guard.isAllowed(one, local));
    EXPECT_TRUE(fail(one));
    EXPECT_TRUE(fail(one));
    EXPECT_FALSE(guard.isAllowed(one, local));
    EXPECT_TRUE(guard.isAllowed(two, local));
    EXPECT_EQ(told, std::vector{one});

    clock.advance(seconds(90));
    EXPECT_EQ(guard.getBlockedList(), (std::vector<AntiHammer::Blocked>{{"10.0.0.1", 28}}));
    clock.advance(seconds(1711));
    EXPECT_EQ(guard.getBlockedList(), (std::vector<AntiHammer::Blocked>{{"10.0.0.1", 0}}));
    EXPECT_TRUE(guard.isAllowed(one, local));

    fail(two, 4);
    clock.advance(seconds(301));
    EXPECT_FALSE(fail(two, 4));  // the old ones are forgotten
    EXPECT_TRUE(fail(two));
}

TEST_F(AntiHammeringTest, TheSameRefusedLoginCountsOnceADay) {
    const SaslLogin old{"ann@example.org", "old"};
    const auto guess = [&](int number) { return guard.recordFailure(one, SaslLogin{"ann", std::to_string(number)}); };
    for (int i = 0; i < 20; ++i) EXPECT_FALSE(guard.recordFailure(one, old));
    for (int i = 1; i < 4; ++i) EXPECT_FALSE(guess(i));
    EXPECT_FALSE(guard.recordFailure(one, SaslLogin{"Ann@example.org", "old"}));
    EXPECT_FALSE(guard.recordFailure(two, old));
    EXPECT_TRUE(guess(4));  // the fifth login that was refused

    clock.advance(std::chrono::hours(23));
    for (int i = 5; i < 9; ++i) EXPECT_FALSE(guess(i));
    EXPECT_FALSE(guard.recordFailure(one, old));
    clock.advance(std::chrono::hours(2));
    for (int i = 9; i < 13; ++i) EXPECT_FALSE(guess(i));
    EXPECT_TRUE(guard.recordFailure(one, old));
}

TEST_F(AntiHammeringTest, AFewWrongAnswersToChallengesCountAsOne) {
    const SaslLogin hidden{"ann", {}};
    for (int hour = 0; hour < 3; ++hour, clock.advance(std::chrono::hours(1)))
        for (unsigned i = 0; i < AntiHammer::mostHiddenRepeats; ++i) EXPECT_FALSE(guard.recordFailure(one, hidden));
    for (unsigned i = 0; i < AntiHammer::mostHiddenRepeats + 3; ++i) EXPECT_FALSE(guard.recordFailure(one, hidden));
    EXPECT_TRUE(guard.recordFailure(one, hidden));
}

// Whoever has IPv6 can take another address for each try.
TEST_F(AntiHammeringTest, AWholeNetworkOfIPv6IsOneClient) {
    const IPAddress first("2001:db8::1"), second("2001:db8::2:3:4:5"), neighbour("2001:db8:0:1::1");
    EXPECT_FALSE(fail(first, 4));
    EXPECT_TRUE(fail(second));
    EXPECT_FALSE(guard.isAllowed(first, local));
    EXPECT_TRUE(guard.isAllowed(neighbour, local));
    EXPECT_TRUE(guard.unblock({"2001:db8::1"}));
    EXPECT_TRUE(guard.isAllowed(second, local));
}

TEST_F(AntiHammeringTest, LetsSafeAddressesGo) {
    guard.applySettings({.maxFailedAttempts = 1, .useSafeIPs = true, .safeIPs = IPGate("10.0.0.1")});
    EXPECT_TRUE(fail(one) && fail(two));
    EXPECT_TRUE(guard.isAllowed(one, local));
    EXPECT_FALSE(guard.isAllowed(two, local));
    EXPECT_EQ(guard.getBlockedList().size(), 1u);
}

TEST_F(AntiHammeringTest, KeepsItsStateOverARestart) {
    const std::string path = file();
    EXPECT_EQ(guard.load(path).error, AntiHammer::Loaded::otherVersion);
    EXPECT_TRUE(guard.saveIfChanged());
    EXPECT_EQ(platform::readFile(path).value_or(""), "");
    fail(one, 5);
    fail(two, 4);
    EXPECT_TRUE(guard.saveIfChanged());

    clock.advance(seconds(100));
    AntiHammering next(dns);
    const auto loaded = next.load(path);
    EXPECT_EQ(loaded.error, AntiHammer::Loaded::none);
    EXPECT_EQ(loaded.blocked, 1u);
    EXPECT_EQ(loaded.failed, 1u);
    EXPECT_EQ(next.getBlockedList(), (std::vector<AntiHammer::Blocked>{{"10.0.0.1", 28}}));
    EXPECT_TRUE(next.recordFailure(two));  // the fifth
    EXPECT_TRUE(next.exportBlockedList(path + "x"));
    EXPECT_EQ(platform::readFile(path + "x"), "10.0.0.1\r\n10.0.0.2\r\n");

    EXPECT_FALSE(next.unblock({"10.0.0.3", "junk"}));
    EXPECT_TRUE(next.unblock({"10.0.0.1"}));
    SettingsFileIni state;
    ASSERT_TRUE(state.load(path));
    ASSERT_EQ(state.getSectionCount(), 1u);
    EXPECT_EQ(state.getSectionAt(0).getValue("ip"), "10.0.0.2");
    clock.advance(seconds(1801));
    EXPECT_EQ(AntiHammering(dns).load(path).blocked, 0u);
    (void)platform::removeFile(path);
    (void)platform::removeFile(path + "x");
    EXPECT_EQ(AntiHammering(dns).load(path).error, AntiHammer::Loaded::notRead);
}

TEST(MailSendUsage, RefusesWhatIsBeyondTheDay) {
    using Refusal = MailSendUsage::Refusal;
    platform::ClockShift clock(seconds(0));
    MailSendUsage usage;
    usage.applySettings({.mails = 3, .kb = 10});
    const DailySendLimits none, twoMails{.mails = 2}, twoKB{.kb = 2};
    EXPECT_EQ(usage.check(one, "me@example.org", none), std::nullopt);
    usage.record(one, "Me@example.org", 9626);
    EXPECT_EQ(usage.check(one, "me@example.org", twoMails), std::nullopt);
    EXPECT_EQ(usage.check(one, "me@example.org", twoKB), Refusal::senderKB);
    usage.recordSender("me@example.org", 0);
    EXPECT_EQ(usage.checkSender("me@example.org", twoMails), Refusal::senderMails);
    usage.record(one, "", 102);  // 9.5 KB
    EXPECT_EQ(usage.check(one, "", none), Refusal::addressKB);
    usage.record(one, "", 0);
    EXPECT_EQ(usage.check(one, "", none), Refusal::addressMails);
    EXPECT_EQ(usage.check(two, "", none), std::nullopt);
    EXPECT_EQ(usage.checkSender("new@example.org", {.mails = 0}), Refusal::senderMails);

    clock.advance(std::chrono::hours(24 * 31));  // in most months the same day of the month
    EXPECT_EQ(usage.check(one, "me@example.org", twoMails), std::nullopt);
}
}  // namespace
}  // namespace ovx
