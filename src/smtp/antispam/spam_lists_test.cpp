// The grey list, the spam traps and the logins that let mail out.
#include <gmock/gmock.h>

#include "core/crypto/hash.h"
#include "core/files/little_endian.h"
#include "platform/clock.h"
#include "smtp/antispam/grey_list_filter.h"
#include "smtp/antispam/pop_before_smtp.h"
#include "smtp/antispam/spam_trap_filter.h"
#include "testing/message/test_emails.h"

using namespace ovx;
using namespace std::chrono_literals;

namespace {

const IPAddress client("192.0.2.7"), other("192.0.3.8");
const EmailAddress ann("ann@example.com"), bob("bob@example.org");

TEST(GreyListFilter, LetsInWhoTriesAgainInTime) {
    TestFolder folder;
    GreyListFilter list(folder / "greylist.rdb");
    ASSERT_TRUE(list.load());
    list.setTimes(10, 60, 2);
    platform::ClockShift clock(0ms);
    const auto check = [&] { return list.check(client, bob, ann); };

    EXPECT_FALSE(check());
    clock.advance(9min);
    EXPECT_FALSE(check());
    clock.advance(2min);
    EXPECT_TRUE(list.check(IPAddress("192.0.2.200"), bob, ann));  // its provider has many addresses
    EXPECT_TRUE(check());
    EXPECT_FALSE(list.check(other, bob, ann));
    EXPECT_FALSE(list.check(client, bob, bob));
    clock.advance(47h);
    EXPECT_TRUE(check());
    EXPECT_EQ(list.removeExpired(), 2u);  // those that never came again
    clock.advance(47h);
    EXPECT_TRUE(check());  // seen again within its lifetime
    clock.advance(49h);
    EXPECT_FALSE(check());
    clock.advance(61min);
    EXPECT_FALSE(check());  // too late: it starts anew
    clock.advance(11min);
    EXPECT_TRUE(check());
}

TEST(GreyListFilter, AlwaysLeavesTimeToComeIn) {
    GreyListFilter list("");
    list.setTimes(240, 30, 36);
    platform::ClockShift clock(0ms);
    EXPECT_FALSE(list.check(client, bob, ann));
    clock.advance(241min);
    EXPECT_TRUE(list.check(client, bob, ann));
}

TEST(GreyListFilter, NoClientCanFillIt) {
    GreyListFilter list("");
    platform::ClockShift clock(0ms);
    const auto address = [](unsigned i) { return IPAddress("2001:db8::" + uintToString(i % 9999)); };  // all are his
    for (unsigned i = 0; i < GreyListFilter::mostNewOfClient; ++i)
        EXPECT_FALSE(list.check(address(i), EmailAddress(uintToString(i) + "@x.org"), ann));
    clock.advance(2min);
    const EmailAddress later("later@x.org");
    EXPECT_FALSE(list.check(address(0), later, ann));
    EXPECT_FALSE(list.check(client, bob, ann));
    EXPECT_EQ(list.recordCount(), GreyListFilter::mostNewOfClient + 1);  // the other client's
    EXPECT_TRUE(list.check(address(1), EmailAddress("0@x.org"), ann));   // no longer new
    EXPECT_FALSE(list.check(address(0), later, ann));
    EXPECT_EQ(list.recordCount(), GreyListFilter::mostNewOfClient + 2);
    clock.advance(24h);
    EXPECT_EQ(list.removeExpired(), GreyListFilter::mostNewOfClient + 1);
    EXPECT_FALSE(list.check(address(0), EmailAddress("new@x.org"), ann));
    EXPECT_EQ(list.recordCount(), 2u);
}

TEST(GreyListFilter, KeepsItsRecordsInItsFile) {
    TestFolder folder;
    const std::string path = folder / "greylist.rdb";
    platform::ClockShift clock(0ms);
    {
        GreyListFilter list(path);
        EXPECT_FALSE(list.check(client, bob, ann));
        EXPECT_EQ(list.save(), Saved::unchanged);  // not loaded
        ASSERT_TRUE(list.load());
        EXPECT_FALSE(list.check(client, bob, ann));
        EXPECT_FALSE(list.check(other, bob, ann));
        clock.advance(2min);
        EXPECT_TRUE(list.check(client, bob, ann));
        EXPECT_EQ(list.save(), Saved::written);
        EXPECT_EQ(list.save(), Saved::unchanged);
    }
    std::string file = platform::readFile(path).value();
    EXPECT_EQ(file.size(), 1032u + 2 * 28);
    EXPECT_EQ(file.substr(0, 8), std::string("\1\0\0\0\2\0\0\0", 8));
    clock.advance(24h);
    GreyListFilter list(path);
    ASSERT_TRUE(list.load());
    EXPECT_TRUE(list.check(client, bob, ann));
    EXPECT_FALSE(list.check(other, bob, ann));

    const auto loadFrom = [&](const std::string& content) {
        EXPECT_TRUE(platform::replaceFile(path, content));
        return list.load();
    };
    EXPECT_TRUE(loadFrom(file.substr(0, file.size() - 1)));  // a record was cut off
    EXPECT_EQ(list.recordCount(), 1u);
    EXPECT_FALSE(loadFrom(file.substr(0, 1031)));
    EXPECT_FALSE(list.isLoaded());
    file[0] = 2;
    EXPECT_FALSE(loadFrom(file));
    ASSERT_TRUE(platform::removeFile(path));
    EXPECT_TRUE(list.load() && list.recordCount() == 0);
}

TEST(GreyListFilter, KnowsWhomOlderVersionsKnew) {
    TestFolder folder;
    GreyListFilter list(folder / "greylist.rdb");
    const auto now = std::uint64_t(DateTime::now().count());
    std::string file("\1\0\0\0\1\0\0\0", 8);
    file.append(1024, '\0');
    appendNumber(file, hashText(client.toString() + " " + bob.getAddress() + " " + ann.getAddress()));
    appendNumber(file, now - 24 * 3'600'000);
    appendNumber(file, now - 3'600'000);
    file.append("\1\0\0\0\0\0\0\0", 8);
    ASSERT_TRUE(platform::replaceFile(folder / "greylist.rdb", file) && list.load());
    const IPAddress neighbour("192.0.2.200");
    EXPECT_FALSE(list.check(neighbour, bob, ann));
    EXPECT_TRUE(list.check(client, bob, ann));
    EXPECT_TRUE(list.check(neighbour, bob, ann));
    EXPECT_EQ(list.recordCount(), 1u);
}

TEST(SPAMTrapFilter, SharesItsFileWithThoseWhoEditIt) {
    TestFolder folder;
    const std::string path = folder / "spamtrap.txt";
    const auto file = [&] { return platform::readFile(path).value_or("(none)"); };
    SPAMTrapFilter traps;
    ASSERT_TRUE(traps.load(path));
    EXPECT_EQ(traps.save(path), Saved::unchanged);
    traps.addIP(other);
    traps.addIP(client);
    EXPECT_TRUE(traps.isTrapped(client));
    EXPECT_EQ(traps.save(path), Saved::written);
    EXPECT_EQ(file(), "192.0.2.7\r\n192.0.3.8\r\n");
    EXPECT_EQ(traps.save(path), Saved::unchanged);

    // Somebody removes one address and adds another while the server catches a third.
    ASSERT_TRUE(platform::replaceFile(path, "192.0.3.8\n\nno address\n192.0.2.1\n"));
    traps.addIP(IPAddress("192.0.2.4"));
    EXPECT_EQ(traps.save(path), Saved::written);
    EXPECT_EQ(file(), "192.0.2.1\r\n192.0.2.4\r\n192.0.3.8\r\n");
    EXPECT_FALSE(traps.isTrapped(client));
    EXPECT_TRUE(traps.isTrapped(IPAddress("192.0.2.1")));
}

TEST(POPBeforeSMTP, RemembersALoginForAWhile) {
    SettingsStoreIni<SMTPSettings> settings;
    POPBeforeSMTP table(settings);
    const SaslLogin ann{"ann@example.com", "secret"}, bob{"bob@example.com", "hidden"};
    platform::ClockShift clock(0ms);
    table.add(client, ann);
    EXPECT_FALSE(table.lookup(client));  // the feature is off

    SMTPSettings on;
    on.useSmtpAuthPopBefore = true;
    settings.set(on);
    table.add(client, ann);
    clock.advance(20min);
    EXPECT_EQ(table.lookup(client), ann);
    table.add(client, bob);
    clock.advance(29min);
    EXPECT_EQ(table.lookup(client), bob);
    EXPECT_FALSE(table.lookup(other));
    clock.advance(2min);
    EXPECT_FALSE(table.lookup(client));

    for (unsigned i = 0; i < POPBeforeSMTP::mostEntries; ++i)
        table.add(IPAddress("10.0." + std::to_string(i / 250) + "." + std::to_string(i % 250)), ann);
    EXPECT_TRUE(table.lookup(IPAddress("10.0.39.249")));
    table.add(other, bob);
    EXPECT_FALSE(table.lookup(other));
    table.add(IPAddress("10.0.0.0"), bob);
    EXPECT_EQ(table.lookup(IPAddress("10.0.0.0")), bob);
}

}  // namespace
