/*
 * Tests three registers whose answers depend on time: connections by address, failed logins, and
 * what was sent in a day. A ClockShift moves the clock, so that hours and months pass without
 * waiting. For the logins a fixture joins an AntiHammering with made-up accounts; tryOne() sends a
 * login through it and turns the outcome into a word, and enter() and tryNames() build on that.
 * The guard keeps what it has counted through a whole test, so the order of the tries matters and
 * later steps rely on what earlier ones left.
 */
#include <gmock/gmock.h>

#include "core/settings/settings_file.h"
#include "core/text/strings.h"
#include "net/dns/dns_resolver.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "service/anti_hammering.h"
#include "service/connection_monitoring.h"
#include "service/login_passwords.h"
#include "service/mail_send_usage.h"
#include "testing/test_folder.h"
namespace ovx {
namespace {
using std::chrono::milliseconds;
using std::chrono::seconds;
// Two clients, and the server's own address, which goes along with the client's in each question
// to the guard.
const IPAddress one("10.0.0.1"), two("10.0.0.2"), local("10.0.0.9");

// A guest that is at work for good and merely notes that it was told to go, so that a test sees
// whom the limit picks. entry stands last because it is built with woken and with the guest
// itself, and it is the first to be destroyed.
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
    // From here on user is no longer one of those who have yet to log in, so it stays although it
    // is as old as first.
    user.entry.leaveStrangers();
    clock.advance(seconds(9));
    EXPECT_FALSE(first.hasLeft);
    // first is 10 seconds old now, second and third are 9. The new connection makes only the
    // oldest of them give way; a moment earlier nobody had to.
    Connection fourth(all, "10.0.0.1");
    EXPECT_TRUE(first.hasLeft);
    EXPECT_FALSE(user.hasLeft || second.hasLeft || third.hasLeft || fourth.hasLeft || other.hasLeft);
    EXPECT_THAT(fourth.entry.news(), ::testing::HasSubstr("10.0.0.1 holds 3 of 4"));
    clock.advance(seconds(1));
    Connection fifth(all, "10.0.0.1");
    EXPECT_EQ(fifth.entry.news(), "") << "told a moment ago";
    // After a minute's silence there is news again, and it tells how many had to go in the
    // meantime.
    clock.advance(seconds(60));
    Connection sixth(all, "10.0.0.1");
    EXPECT_THAT(sixth.entry.news(), ::testing::HasSubstr("2 gave way"));
}

class AntiHammeringTest : public testing::Test {
protected:
    // Answers what the last of the failures brought about, so a block that came earlier shows as
    // long as it holds.
    bool fail(const IPAddress& address, int times = 1) {
        bool blocked = false;
        while (times-- > 0) blocked = guard.recordFailure(address);
        return blocked;
    }
    // A server where everybody's password is "secret". Ann is also the boss, and can leave the domain out. So can each
    // "person", though other.org has the same ones.
    struct Accounts : LoginPasswords {
        bool renamed = false;
        std::string heir;  // whom "ann" means then
        std::vector<std::string> getLoginAccounts(std::string_view login) const override {
            const std::string name = toLowerCase(login);
            if (name == "ann" || name == "ann@example.org" || name == "boss@example.org")
                return !renamed                         ? std::vector<std::string>{"ann@example.org"}
                       : name == "ann" && !heir.empty() ? std::vector{heir}
                                                        : std::vector<std::string>();
            if (name.starts_with("person") && name.find('@') == name.npos)
                return {name + "@example.org", name + "@other.org"};
            const bool isHere = name.ends_with("@example.org") || name.ends_with("@other.org");
            return isHere ? std::vector{name} : std::vector<std::string>();
        }
        std::vector<std::string> getLoginPasswords(std::string_view) const override { return {}; }
        std::string customerOf(std::string_view) const override { return {}; }
    };
    std::string tryOne(const IPAddress& from, const SaslLogin& login) {
        // The lambda stands for the server's own check: it compares the password and, when that is
        // right, asks mayOpen() about the account. A no from there is answered like a wrong
        // password, but tryLogin() decides what the client hears, which is why a right password
        // can still end as "out".
        const Status tried = guard.tryLogin({from, local}, login, [&]() -> Result<std::string> {
            if (login.password == "disabled") return MessageId::accountDisabled;
            const auto who = accounts.getLoginAccounts(login.user);
            if (login.password != "secret" || who.empty() || !guard.mayOpen({from, local}, who[0]))
                return MessageId::incorrectPassword;
            return who[0];
        });
        if (tried) return "in";
        if (tried.error() == MessageId::ipTemporarilyBlocked) return "out";
        return tried.error() == MessageId::accountDisabled ? "not allowed" : "wrong";
    }
    // The same password for one name after another. Answers how many could be tried.
    int tryNames(const IPAddress& from, int most = 1000) {
        // names goes on from call to call, so each try has a name that no former call used. The
        // try that ends the loop is not counted.
        int tries = 0;
        while (tries < most && tryOne(from, {"x" + std::to_string(++names) + "@example.org", "123456"}) == "wrong")
            ++tries;
        return tries;
    }
    int names = 0;
    void enter(const IPAddress& from, std::string name) { EXPECT_EQ(tryOne(from, {name, "secret"}), "in") << name; }
    bool isOut(const IPAddress& address) { return guard.isBlocked(address, local); }
    std::string file() { return *platform::makeTemporaryFile(testing::TempDir(), "hammer"); }
    platform::ClockShift clock{seconds(0)};
    DNSResolver dns;
    Accounts accounts;
    // Built with dns and then handed accounts, so both have to stand before it and outlive it.
    AntiHammering guard{dns};
    AntiHammeringTest() { guard.setAccounts(accounts); }
};

TEST_F(AntiHammeringTest, BlocksTheFifthFailureForHalfAnHour) {
    std::vector<IPAddress> told;
    guard.setOnBlocked([&](const IPAddress& address) { told.push_back(address); });
    EXPECT_FALSE(fail(one, 4));
    EXPECT_FALSE(isOut(one));
    EXPECT_TRUE(fail(one));
    EXPECT_TRUE(fail(one));
    EXPECT_TRUE(isOut(one));
    EXPECT_FALSE(isOut(two));
    // The sixth failure found the address blocked already, and nobody was told a second time.
    EXPECT_EQ(told, std::vector{one});

    // Minutes are rounded down: after 90 of 1800 seconds 1710 are left, which are 28 minutes.
    // After 1790 seconds the list says 0 though the block still stands, and after 1801 it is over.
    clock.advance(seconds(90));
    EXPECT_EQ(guard.getBlockedList(), (std::vector<AntiHammer::Blocked>{{"10.0.0.1", 28}}));
    clock.advance(seconds(1700));
    EXPECT_EQ(guard.getBlockedList(), (std::vector<AntiHammer::Blocked>{{"10.0.0.1", 0}}));
    clock.advance(seconds(11));
    EXPECT_TRUE(guard.getBlockedList().empty());
    EXPECT_FALSE(isOut(one));

    fail(two, 4);
    clock.advance(seconds(301));
    EXPECT_FALSE(fail(two, 4));  // the old ones are forgotten
    EXPECT_TRUE(fail(two));
}

TEST_F(AntiHammeringTest, TheSameRefusedLoginCountsOnceADay) {
    const SaslLogin old{"ann@example.org", "old"}, right{"ann", "secret"};
    const auto guess = [&](int from, int to) {
        for (int i = from; i < to; ++i) EXPECT_EQ(tryOne(one, {"ann", std::to_string(i)}), "wrong") << i;
    };
    // Twenty times the same name and password make one failure. With the three guesses that is 4,
    // one below the limit, and writing the name in another case adds nothing.
    for (int i = 0; i < 20; ++i) EXPECT_EQ(tryOne(one, old), "wrong");
    guess(0, 3);
    EXPECT_EQ(tryOne(one, {"Ann@example.org", "old"}), "wrong");
    EXPECT_EQ(tryOne(one, right), "in");

    // Four new guesses, while the old login has been counted within the last day: still 4, so the
    // right one gets in.
    clock.advance(std::chrono::hours(23));
    guess(3, 7);
    EXPECT_EQ(tryOne(one, old), "wrong");
    EXPECT_EQ(tryOne(one, right), "in");
    // 25 hours after its first count the old login counts anew. With four new guesses it is the
    // fifth failure.
    clock.advance(std::chrono::hours(2));
    guess(7, 11);
    EXPECT_EQ(tryOne(one, old), "wrong");
    EXPECT_EQ(tryOne(one, right), "out");
}

// A program that has the old password and hides it, and somebody who guesses.
TEST_F(AntiHammeringTest, ManyWrongAnswersToChallengesCountAsOne) {
    // There is no password to compare, so the guard cannot tell a program that repeats itself from
    // somebody who guesses.
    const SaslLogin hidden{"ann", {}};
    // Each pace is kept up for a whole day, which at one try every 7 seconds makes 12343 tries,
    // and not one may be answered with "out".
    for (const int everySeconds : {7, 60, 300})
        for (int second = 0; second < 86400; second += everySeconds, clock.advance(seconds(everySeconds)))
            ASSERT_EQ(tryOne(one, hidden), "wrong") << second << " of " << everySeconds;
    // The clock stands still now, so the allowance for repeats is not renewed and runs out after a
    // fixed number of tries.
    int guesses = 0;
    for (; guesses < 1000 && tryOne(two, hidden) == "wrong"; ++guesses) continue;
    EXPECT_EQ(guesses, AntiHammering::mostHiddenRepeats + 4);
}

// --- Who is known at an address counts for himself

TEST_F(AntiHammeringTest, WhoIsKnownShutsOutHimselfAlone) {
    // A right login makes each of them known at this address. What goes wrong for them there
    // afterwards is held against the account and not against the address.
    for (const char* name : {"ann@example.org", "bob@example.org", "cat@example.org"}) enter(one, name);
    for (int i = 0; i < 5; ++i) EXPECT_EQ(tryOne(one, {"ANN", std::to_string(i)}), "wrong");
    for (const char* name : {"ann", "Ann@Example.org", "boss@example.org"})
        EXPECT_EQ(tryOne(one, {name, "secret"}), "out") << "by any name of hers";
    EXPECT_EQ(tryOne(one, {"bob@example.org", "secret"}), "in");
    EXPECT_EQ(tryOne(two, {"ann@example.org", "secret"}), "in") << "from elsewhere";
    EXPECT_FALSE(isOut(one));
    EXPECT_EQ(guard.getBlockedList(), (std::vector<AntiHammer::Blocked>{{"10.0.0.1 (ann@example.org)", 30}}));

    // Nobody knows eve here, yet five wrong passwords for one name shut out that name alone. dan
    // can still come in for the first time.
    for (int i = 0; i < 5; ++i) EXPECT_EQ(tryOne(one, {"eve@example.org", std::to_string(i)}), "wrong");
    EXPECT_EQ(tryOne(one, {"eve@example.org", "secret"}), "out");
    EXPECT_EQ(tryOne(one, {"dan@example.org", "secret"}), "in") << "unknown there until now";
    // Many names in a row shut out whoever is not known here. fay is turned away, while bob, who
    // is known, may even mistype once.
    tryNames(one);
    EXPECT_TRUE(isOut(one));
    EXPECT_EQ(tryOne(one, {"fay@example.org", "secret"}), "out") << "unknown there";
    EXPECT_EQ(tryOne(one, {"bob@example.org", "typo"}), "wrong");
    EXPECT_EQ(tryOne(one, {"bob@example.org", "secret"}), "in");
    for (const char* name : {"bob@example.org", "fay@example.org"})
        EXPECT_TRUE(guard.isShutOut({one, local}, name)) << "strangers do not learn who is known";

    const TestFolder folder;
    EXPECT_TRUE(guard.exportBlockedList(folder / "list.txt"));
    EXPECT_EQ(platform::readFile(folder / "list.txt"), "10.0.0.1\r\n") << "it is a guesser's, in whatever way";
    // Freeing the address alone also frees the account that is listed with it.
    EXPECT_TRUE(guard.unblock({"10.0.0.1"}));
    EXPECT_EQ(tryOne(one, {"ann", "secret"}), "in");
    // Passwords that were not used before, because a repeated one counts only once a day.
    for (int i = 5; i < 10; ++i) tryOne(one, {"ann", std::to_string(i)});
    EXPECT_EQ(tryOne(one, {"ann", "secret"}), "out");
    // The entry can be handed back just as the list shows it, with the account in brackets.
    EXPECT_TRUE(guard.unblock({"10.0.0.1 (ann@example.org)"}));
    EXPECT_EQ(tryOne(one, {"ann", "secret"}), "in");
}

// They share a mailbox, and five devices go on with its old password.
TEST_F(AntiHammeringTest, ColleaguesMistypeTheirNewPassword) {
    const auto expectWrong = [&](const std::string& password) {
        EXPECT_EQ(tryOne(one, {"info@example.org", password}), "wrong");
    };
    enter(one, "info@example.org");
    // Ten people bring 21 different wrong logins: "old" once and two typos each. They do not add
    // up to five, because each person ends with the right password, which makes up for what went
    // before. At most 3 stand between two right logins.
    for (int person = 0; person < 10; ++person) {
        for (int device = 0; device < 5; ++device) expectWrong("old");
        for (const std::string typo : {"secert", "Secret"}) expectWrong(typo + std::to_string(person));
        enter(one, "info@example.org");
    }
}

// All are strangers. Each has a program that goes on with the old password, every fourth mistypes, and one has
// forgotten his and tries whatever comes to his mind.
TEST_F(AntiHammeringTest, ALargeOfficeGetsIntoANewServer) {
    // With a domain a name means one account, without one it means two. Each of the two passes has
    // a network of its own, so that nobody is known there from the pass before.
    for (const std::string domain : {"@example.org", ""}) {
        const auto name = [&](int n) { return "person" + std::to_string(n) + domain; };
        const std::string network = domain.empty() ? "10.2.0." : "10.1.0.";
        for (const int atOnce : {1, 10})
            for (int first = 0; first < 60; first += atOnce) {
                // The address depends on the size of the group and not on the group, so all 60
                // share it. Wrong logins of former groups would pile up there if the right ones
                // did not make up for them.
                const IPAddress office(network + std::to_string(atOnce));
                for (int n = first; n < first + atOnce; ++n) EXPECT_EQ(tryOne(office, {name(n), "old"}), "wrong") << n;
                // Person 0 adds five typos, every fourth other person one, the rest none. With the
                // old password that makes 6 wrong ones for person 0, who is shut out, and 2 for
                // person 4, who is not.
                for (int n = first; n < first + atOnce; ++n)
                    for (int i = 0; i < (n == 0 ? 5 : n % 4 == 0); ++i)
                        tryOne(office, {name(n), "typo" + std::to_string(i)});
                for (int n = first; n < first + atOnce; ++n)
                    EXPECT_EQ(tryOne(office, {name(n), "secret"}), n == 0 ? "out" : "in") << n << " of " << atOnce;
            }
        const IPAddress office(network + "60");
        // Now all old passwords come before the first right one. Twenty names may go wrong, and
        // then strangers are turned away, so persons 20 to 59 do not even get to hear that theirs
        // is wrong.
        for (int n = 0; n < 60; ++n) EXPECT_EQ(tryOne(office, {name(n), "old"}), n < 20 ? "wrong" : "out");
        // Persons 0 to 19 come first, and a name that went wrong here may still be put right. Each
        // of them makes up for his own failure, so there is room again when person 20 arrives,
        // whose program was turned away.
        for (int n = 0; n < 60; ++n) EXPECT_EQ(tryOne(office, {name(n), "secret"}), "in") << "all programs came first";
    }
}

TEST_F(AntiHammeringTest, WhoeverTriesManyNamesShutsOutTheStrangers) {
    // ann has not been here before, so her right password does not help her after the twentieth
    // name.
    EXPECT_EQ(tryNames(one), 20);
    EXPECT_EQ(tryOne(one, {"ann", "secret"}), "out");
    // The same names x1 to x20 with another password: together they get 5 more tries. That makes
    // 25 for one block of half an hour, and hence the bound of 48 * 25 a day below.
    int more = 0;
    for (int n = 1; n <= 20; ++n) more += tryOne(one, {"x" + std::to_string(n) + "@example.org", "12345"}) == "wrong";
    EXPECT_EQ(more, 5);
    clock.advance(seconds(1801));
    EXPECT_EQ(tryOne(one, {"ann", "secret"}), "in");
    // A slow, a middling and a hasty guesser. The day's total has to stay below the same bound,
    // whichever pace he picks.
    for (const int eachMinute : {1, 5, 1000}) {
        int aDay = 0;
        for (int minute = 0; minute < 24 * 60; ++minute, clock.advance(seconds(60))) aDay += tryNames(two, eachMinute);
        EXPECT_LE(aDay, 48 * 25) << eachMinute;
    }

    // Accounts that he makes as he goes make up for those of his own domain alone.
    clock.advance(std::chrono::hours(1));
    // After each wrong guess at example.org he logs in with an account at other.org. None of that
    // takes a guess back, so he ends at 20 as in the plain case, even with an account whose user
    // part is the name of the other domain.
    int guesses = 0;
    const auto guess = [&] { return tryOne(two, {"x" + std::to_string(guesses) + "@example.org", "123456"}); };
    for (; guesses < 100 && guess() == "wrong"; ++guesses)
        (void)tryOne(two, {(guesses == 1 ? "example.org" : "new" + std::to_string(guesses)) + "@other.org", "secret"});
    EXPECT_EQ(guesses, 20);

    // Nor do those of his own where others have the same names.
    const auto isTried = [&] { return guard.mayOpen({two, local}, "person" + std::to_string(guesses) + "@other.org"); };
    clock.advance(std::chrono::hours(1));
    // A wrong "person3" can mean either domain. The right login that follows is for example.org
    // only, so the failure still stands for other.org, and after 20 names mayOpen() refuses the
    // next one there.
    for (guesses = 0; guesses < 100 && isTried(); ++guesses) {
        EXPECT_EQ(tryOne(two, {"person" + std::to_string(guesses), "123456"}), "wrong");
        enter(two, "person" + std::to_string(guesses) + "@example.org");
    }
    EXPECT_EQ(guesses, 20);
}

// Behind a carrier's address, say, where one machine is infected.
TEST_F(AntiHammeringTest, NamesThatNobodyHasShutOutNobody) {
    // Five times as many names as would shut out strangers if the accounts existed, and each is
    // still answered with "wrong".
    for (int n = 0; n < 100; ++n)
        EXPECT_EQ(tryOne(one, {"user" + std::to_string(n) + "@elsewhere.test", "x"}), "wrong");
    enter(one, "new@example.org");
    // The address is listed as blocked all the same, although a stranger has just come in from it.
    EXPECT_EQ(guard.getBlockedList(), (std::vector<AntiHammer::Blocked>{{"10.0.0.1", 30}}));
}

TEST_F(AntiHammeringTest, AFormerNameCountsForItself) {
    enter(one, "ann");
    accounts.renamed = true;  // "ann@example.org" and "ann" are nobody now
    // The name leads to no account now, so these five are not held against whoever "ann" means
    // afterwards.
    for (int i = 0; i < 5; ++i) EXPECT_EQ(tryOne(one, {"ann@example.org", std::to_string(i)}), "wrong");
    accounts.heir = "bob@example.org";
    // Now "ann" leads to bob's account. That ann was known at this address is of no use to the
    // name any more, and five new failures shut it out.
    for (int i = 0; i < 5; ++i) EXPECT_EQ(tryOne(one, {"ann", "at bob " + std::to_string(i)}), "wrong");
    EXPECT_EQ(tryOne(one, {"ann", "secret"}), "out") << "the name is somebody else's now";
    // Six right passwords in a row, all for accounts that may not be used: none is a failure, so
    // the address stays open.
    for (const char* name : {"bob", "cat", "dan", "eve", "fay", "gus"})  // they are disabled, and their passwords right
        EXPECT_EQ(tryOne(two, {name + std::string("@example.org"), "disabled"}), "not allowed");
    EXPECT_FALSE(isOut(two));
}

// How many passwords for one account somebody can try from an address within a day, who knows all of this. Before
// people were known there it were 4 in each 301 seconds, or 5 and then none for half an hour.
TEST_F(AntiHammeringTest, NobodyGetsMoreTriesBesideAMailProgramOrWithAnAccountOfHisOwn) {
    struct Guesser {
        int atOnce, everyMinutes, mostADay;
    };
    // Four tries every 6 minutes stay below five in 300 seconds, which allows 240 * 4 = 960 a day.
    // The other two run into the block and get 5 in each of 48 half hours, 240 in all.
    for (const Guesser& how : {Guesser{4, 6, 240 * 4}, Guesser{1000, 1, 48 * 5}, Guesser{1, 1, 48 * 5}})
        for (const bool besideAProgram : {false, true})
            for (const bool hasAnAccount : {false, true}) {
                int tries = 0;
                for (int minute = 0; minute < 24 * 60; ++minute, clock.advance(seconds(60))) {
                    if (besideAProgram) tryOne(one, {"ann@example.org", "secret"});
                    for (int i = 0; minute % how.everyMinutes == 0 && i < how.atOnce; ++i) {
                        // The number is the password, so each try is a new one and counts. One
                        // that is answered with "out" was no try and is taken off again.
                        const std::string guess = std::to_string(++tries);
                        if (tryOne(one, {tries % 2 ? "ann" : "boss@example.org", guess}) == "out") {
                            --tries;
                            break;
                        }
                        // A right login straight after the guess is the best chance to have it
                        // taken back, whether by the owner's program or, below, by an account of
                        // the guesser's.
                        if (besideAProgram) tryOne(one, {"ann@example.org", "secret"});
                        if (hasAnAccount) tryOne(one, {"eve@example.org", "typo" + guess});
                        if (hasAnAccount) tryOne(one, {"eve@example.org", "secret"});
                    }
                }
                // His own first login there makes up for one, and what the program takes back has its limit.
                const int more = hasAnAccount + besideAProgram * int(AntiHammering::mostTakenBack);
                EXPECT_LE(tries, how.mostADay + more) << how.atOnce << besideAProgram;
                // The lower bound makes sure that the loop got to guess at all. If it had been
                // shut out from the start, the upper one would hold without proving anything.
                EXPECT_GE(tries, how.mostADay / 2);
                clock.advance(std::chrono::hours(24 * 40));  // nobody is known any more
            }

    // He has the name of somebody who is known there, and makes up for what he had wrong himself.
    enter(two, "person1@example.org");
    // "person1" means both accounts, so each guess is wrong for his own as well, and his right
    // login could make up for it. What is taken back has a limit, so this has to end long before
    // 1000.
    unsigned guesses = 0;
    for (; guesses < 1000 && guard.mayOpen({two, local}, "person1@example.org"); ++guesses) {
        (void)tryOne(two, {"person1@other.org", "secret"});
        (void)tryOne(two, {"person1", std::to_string(guesses)});
    }
    EXPECT_LE(guesses, AntiHammering::mostTakenBack + 10);
}

TEST_F(AntiHammeringTest, RemembersForAMonthAndOverARestart) {
    const std::string folder = testing::TempDir() + "known_logins", path = folder + "\\state.ini";
    (void)platform::makeFolder(folder);
    // There is nothing to read yet, but the guard knows from now on where to save:
    // known-logins.ini appears beside this path.
    EXPECT_EQ(guard.load(path).error, AntiHammer::Loaded::notRead);
    enter(one, "ann@example.org");
    EXPECT_TRUE(guard.saveIfChanged());
    const std::string known = folder + "\\known-logins.ini", saved = platform::readFile(known).value_or("");
    // The file must not show in plain text who logs in.
    EXPECT_EQ(saved.find("ann"), saved.npos);
    (void)platform::removeFile(known);
    enter(one, "ann@example.org");
    EXPECT_TRUE(guard.saveIfChanged());
    EXPECT_TRUE(platform::fileIsAbsent(known)) << "nothing new, nothing written";

    EXPECT_TRUE(platform::replaceFile(known, saved));
    AntiHammering next(dns);
    (void)next.load(path);
    const auto tryNames = [&] {
        // Twenty names shut out strangers at one address. Whether ann still gets in there then
        // depends on what was read from the file, while bob is let in only from elsewhere.
        for (int i = 0; i < 20; ++i) next.countWrong({one, local}, {"x" + std::to_string(i), "typo"});
    };
    tryNames();
    EXPECT_TRUE(next.mayOpen({one, local}, "ann@example.org"));
    EXPECT_TRUE(next.mayOpen({two, local}, "bob@example.org"));
    EXPECT_FALSE(next.mayOpen({one, local}, "bob@example.org"));
    // More than a month without a right login, so ann is a stranger again and is kept out with the
    // others.
    clock.advance(std::chrono::hours(24 * 33));
    tryNames();
    EXPECT_FALSE(next.mayOpen({one, local}, "ann@example.org"));

    // As it was when names counted too: "ann" and "ann@example.org" from there.
    const std::string day = std::to_string(platform::now() / 1'000'000'000 / 86400);
    EXPECT_TRUE(platform::replaceFile(known, "version=1\r\nkey=0123456789abcdefghijABCDEFGHIJ01\r\n28e77bfa379b1e60=" +
                                                 ("edcc984e8c19aa57:" + day) + " 78a8ade030a0e328:" + day + "\r\n"));
    (void)next.load(path);
    EXPECT_TRUE(next.mayOpen({one, local}, "ann@example.org"));
}

// Else an office would wait for half an hour: after a restart nobody could make up for what its people had wrong
// before.
TEST_F(AntiHammeringTest, StrangersAreLetInAgainByOneOfThemAndByARestart) {
    const TestFolder folder;
    const auto expectAllIn = [&](AntiHammering& server) {
        for (const char* name : {"person1@example.org", "new@example.org"})
            EXPECT_TRUE(server.mayOpen({one, local}, name)) << name;
    };
    const auto expectAllInAfterARestart = [&] {
        EXPECT_TRUE(guard.saveIfChanged());
        // A second guard that reads the same file stands for the restarted server. It has to be
        // made after the first one has saved.
        AntiHammering next(dns);
        (void)next.load(folder / "state.ini");
        expectAllIn(next);
        EXPECT_EQ(next.getBlockedList().size(), 0u);
    };
    (void)guard.load(folder / "state.ini");
    // Twenty names have gone wrong, person1 among them, so a new one is refused. The block is not
    // carried over to the restarted server, where both names may try.
    for (int n = 0; n < 20; ++n) tryOne(one, {"person" + std::to_string(n) + "@example.org", "typo"});
    EXPECT_FALSE(guard.mayOpen({one, local}, "new@example.org"));
    expectAllInAfterARestart();
    enter(one, "person1@example.org");
    expectAllIn(guard);
    expectAllInAfterARestart();

    tryNames(one);
    // Takes away the count and not just the block: the full 20 names can be tried again, with no
    // rest from before.
    EXPECT_TRUE(guard.unblock({"10.0.0.1"}));
    EXPECT_EQ(tryNames(one), 20) << "as if nothing had been";
}

// Whoever has IPv6 can take another address for each try.
TEST_F(AntiHammeringTest, AWholeNetworkOfIPv6IsOneClient) {
    // first and second agree in their first 64 bits, 2001:db8:0:0, and so share their failures, 4
    // and 1. neighbour differs in the fourth group and is another client.
    const IPAddress first("2001:db8::1"), second("2001:db8::2:3:4:5"), neighbour("2001:db8:0:1::1");
    EXPECT_FALSE(fail(first, 4));
    EXPECT_TRUE(fail(second));
    EXPECT_TRUE(isOut(first));
    EXPECT_FALSE(isOut(neighbour));
    EXPECT_TRUE(guard.unblock({"2001:db8::1"}));
    EXPECT_FALSE(isOut(second));
}

TEST_F(AntiHammeringTest, LetsSafeAddressesGo) {
    // One failure is enough here. recordFailure() answers true for the listed address as well, but
    // neither isBlocked() nor the list holds it against it.
    guard.applySettings({.maxFailedAttempts = 1, .useSafeIPs = true, .safeIPs = IPGate("10.0.0.1")});
    EXPECT_TRUE(fail(one) && fail(two));
    EXPECT_FALSE(isOut(one));
    EXPECT_TRUE(isOut(two));
    EXPECT_EQ(guard.getBlockedList().size(), 1u);
}

TEST_F(AntiHammeringTest, KeepsItsStateOverARestart) {
    const std::string path = file();
    // The file exists and is empty, which is told apart from a missing one: that gives notRead, as
    // the last line checks.
    EXPECT_EQ(guard.load(path).error, AntiHammer::Loaded::otherVersion);
    // Nothing has happened yet, so this succeeds without writing, and the file is still empty
    // afterwards.
    EXPECT_TRUE(guard.saveIfChanged());
    EXPECT_EQ(platform::readFile(path).value_or(""), "");
    fail(one, 5);
    fail(two, 4);
    EXPECT_TRUE(guard.saveIfChanged());

    // Of 1800 seconds 1700 are left, which are 28 full minutes. The four failures of the other
    // address are kept with their time, and after 100 seconds they are recent enough for one more
    // to block it.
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

    // Neither an address that is not blocked nor a text that is no address frees anybody, and the
    // answer says so.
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
    const DailySendLimits none, twoMails{.mails = 2}, twoKB{.kb = 2}, fivePeople{.recipients = 5};
    const auto check = [&](const IPAddress& remote, std::string_view sender, const DailySendLimits& limits) {
        return usage.check(remote, sender, limits, 1);
    };
    EXPECT_EQ(check(one, "me@example.org", none), std::nullopt);
    // 9626 bytes round to 9 KB, below the 10 of the address but above the 2 of twoKB. "Me" and
    // "me" are one sender.
    usage.record(one, "Me@example.org", 9626, 3);
    EXPECT_EQ(check(one, "me@example.org", twoMails), std::nullopt);
    EXPECT_EQ(check(one, "me@example.org", twoKB), Refusal::senderKB);
    // 3 recipients are used, so 2 more just fill the limit of 5, and the 3 of the next line would
    // make 6.
    EXPECT_EQ(usage.check(one, "me@example.org", fivePeople, 2), std::nullopt);
    EXPECT_EQ(usage.check(one, "me@example.org", fivePeople, 3), Refusal::senderRecipients);
    // The second mail of the same sender from another address: a sender's count does not depend on
    // where he sends from.
    usage.record(two, "me@example.org", 0, 1);
    EXPECT_EQ(usage.checkSendingOn("me@example.org", twoMails), Refusal::senderMails);
    // 9626 and 102 are 9728 bytes, the least that rounds to 10 KB. Without a sender it counts for
    // the address alone.
    usage.record(one, "", 102, 1);  // 9.5 KB
    EXPECT_EQ(check(one, "", none), Refusal::addressKB);
    // The third mail of this address. Mails are judged before KB, so the reason changes although
    // the KB limit is still reached.
    usage.record(one, "", 0, 1);
    EXPECT_EQ(check(one, "", none), Refusal::addressMails);
    EXPECT_EQ(check(two, "", none), std::nullopt);
    EXPECT_EQ(usage.checkSendingOn("new@example.org", {.mails = 0}), Refusal::senderMails);
    // Half of 4 is 2, so two of the nine are claimed. They count as 2 of the account's own 4
    // mails, which leaves it two to write.
    EXPECT_EQ(usage.claimSendingOn("new@example.org", {.mails = 4}, 0, 9), 2u);
    EXPECT_EQ(check(two, "new@example.org", {.mails = 4}), std::nullopt) << "strangers silence nobody";
    // The two mails under the old name join the two under the new one and make 4, which reaches
    // the limit. The old name starts again from nothing.
    usage.follow([](std::string_view name) {
        return toLowerCase(name) == "me@example.org" ? std::optional<std::string>("new@example.org") : std::nullopt;
    });
    EXPECT_EQ(check(two, "new@example.org", {.mails = 4}), Refusal::senderMails) << "two of each name";
    EXPECT_EQ(check(two, "me@example.org", {.mails = 1}), std::nullopt);

    // Days are numbered through and not by their place in the month, so this is a new day. The
    // address had reached both of its limits and is free again too.
    clock.advance(std::chrono::hours(24 * 31));  // in most months the same day of the month
    EXPECT_EQ(check(one, "new@example.org", twoMails), std::nullopt);
}
}  // namespace
}  // namespace ovx
