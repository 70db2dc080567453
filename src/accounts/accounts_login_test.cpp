#include <gtest/gtest.h>

#include <functional>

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
    std::string passwords(std::string_view login) const {
        std::string all;
        for (const std::string& password : accounts.getLoginPasswords(login)) all += password + " ";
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

// --- By the name alone, from where somebody may be guessing

// A provider with fifty customers: each has an anna and an info, whose passwords are theirs alone. The first two have
// an office of nine besides, all of them called alike.
class ProviderLogins : public ::testing::Test, protected TestAccounts {
protected:
    static constexpr int customers = 50;
    static std::string domainOf(int n) { return "c" + std::to_string(n) + ".test"; }
    ProviderLogins() {
        for (int n = 1; n <= customers; ++n) {
            domain(domainOf(n));
            for (const std::string name : {"anna", "info"}) user(name, domainOf(n), name + std::to_string(n));
        }
        for (int n : {1, 2})
            for (const std::string name : {"bob", "cat", "dan", "eve", "fay", "gus", "hal"})
                user(name, domainOf(n), name + std::to_string(n));
        EXPECT_EQ(load(), std::vector<MessageId>());
    }
    // The account that was opened; else "wrong", which is what counts, or "out", or "several".
    std::string logIn(std::string_view from, const std::string& login, const std::string& password) {
        auto account = accounts.logIn("POP3", {login, password}, true, {.remote = IPAddress(from), .local = {}});
        if (account) return (*account)->getEmailAddress().getAddress();
        switch (account.error()) {
            case MessageId::incorrectPassword:
            case MessageId::userDoesNotExist: return "wrong";
            case MessageId::ipTemporarilyBlocked: return "out";
            case MessageId::userAndPasswordOnAnotherDomain: return "several";
            default: return std::to_string(int(account.error()));
        }
    }
    struct Step {
        std::string from, login, password, answer;
    };
    void play(const char* story, const std::vector<Step>& steps) {
        for (const auto& [from, login, password, answer] : steps)
            EXPECT_EQ(logIn(from, login, password), answer) << story << ": " << from << " " << login << " " << password;
    }
    void setPassword(std::string_view name, std::string_view domain, std::string_view password) {
        user(name, domain, password);
        load();
    }
    platform::ClockShift clock{std::chrono::seconds(0)};
};

TEST_F(ProviderLogins, WhoeverHasTheRightPasswordGetsIn) {
    std::vector<Step> road, office;
    for (int n = 1; n <= 20; ++n) road.push_back({"10.1.0." + std::to_string(n), "anna", "anna7", "anna@c7.test"});
    for (const std::string name : {"anna", "info", "bob", "cat", "dan", "eve", "fay", "gus", "hal"})
        office.push_back({"10.2.0.1", name, name + "1", name + "@c1.test"});
    const std::string shared = "10.3.0.1", old = "10.4.0.1";
    const auto guess = [](std::string from, std::string login, int times) {
        std::vector<Step> steps;
        for (int n = 0; n < times; ++n) steps.push_back({from, login, "guess" + std::to_string(n), "wrong"});
        return steps;
    };

    play("a telephone that has another address each time", road);
    play("an office on its first day", office);
    play("two annas at one address", {{shared, "anna", "anna1", "anna@c1.test"},
                                      {shared, "anna", "anna2", "anna@c2.test"},
                                      {shared, "anna", "anna1", "anna@c1.test"}});
    play("one of them has forgotten her password", guess(shared, "anna", 8));
    play("which the other one does not feel", {{shared, "anna", "anna2", "anna@c2.test"}});
    clock.advance(std::chrono::hours(1));
    play("now by her address", guess(shared, "anna@c1.test", 5));
    play("so she is shut out there alone", {{shared, "anna@c1.test", "anna1", "out"},
                                            {shared, "anna", "anna1", "wrong"},
                                            {shared, "anna", "anna2", "anna@c2.test"},
                                            {"10.3.0.2", "anna", "anna1", "anna@c1.test"}});
    for (int day = 0; day < 5; ++day, clock.advance(std::chrono::hours(24))) {
        for (int n = 0; n < 50; ++n)
            play("a program that tries an old password for days", {{old, "info", "old", "wrong"}});
        play("and the one beside it that has the new one", {{old, "info", "info3", "info@c3.test"}});
    }

    setPassword("info", "c9.test", "Spring");
    setPassword("info", "c8.test", "Spring");
    for (int n = 0; n < 20; ++n)
        play("two have the same password", {{"10.5.0." + std::to_string(n % 2), "info", "Spring", "several"}});
    play("and need their addresses",
         {{"10.5.0.1", "info@c8.test", "Spring", "info@c8.test"}, {"10.5.0.1", "info", "info7", "info@c7.test"}});
}

// Nobody was there before, and all customers come from one address.
TEST_F(ProviderLogins, AProvidersFirstDayShutsOutNobody) {
    const auto password = [](int n) { return "info" + std::to_string(n); };
    for (int n = 1; n <= customers; ++n) logIn("10.12.0.1", "info@" + domainOf(n), "old" + std::to_string(n));
    for (int n = 1; n <= customers; ++n) {
        const std::string address = "info@" + domainOf(n);
        play("all programs had old passwords", {{"10.12.0.1", address, password(n), address}});
        if (n % 5 == 0) play("some mistype", {{"10.12.0.2", "info", password(n) + "x", "wrong"}});
        play("by the name", {{"10.12.0.2", "info", password(n), address}});
    }
}

// By the name, by the address and in turns, at an address where nobody is known or one of them, be it the victim or an
// anna of the guesser's own.
TEST_F(ProviderLogins, WhoeverGuessesGetsNoMoreTriesByAName) {
    int place = 0;
    for (const std::string known : {"", "anna1", "anna2"})
        for (const std::vector<std::string>& logins :
             {std::vector<std::string>{"anna"}, {"anna@c1.test"}, {"anna", "anna@c1.test"}}) {
            const std::string from = "10.6.0." + std::to_string(++place);
            if (!known.empty()) play("known there", {{from, "anna", known, "anna@c" + known.substr(4) + ".test"}});
            for (int n = 0; n < 5; ++n)
                play("guessing", {{from, logins[n % logins.size()], "guess" + std::to_string(n), "wrong"}});
            EXPECT_EQ(logIn(from, "anna@c1.test", "anna1"), "out") << from;
            EXPECT_NE(logIn(from, "anna", "anna1"), "anna@c1.test") << from;
            play("elsewhere", {{"10.7.0.1", "anna", "anna1", "anna@c1.test"}});
        }
}

TEST_F(ProviderLogins, ANameThatManyHaveIsNotTriedForEachOfThem) {
    const std::string from = "10.13.0.1";
    for (int n = 1; n <= customers; ++n) logIn(from, "anna@" + domainOf(n), "anna" + std::to_string(n));
    int guesses = 0;
    while (guesses < 1000 && logIn(from, "anna", "guess" + std::to_string(guesses)) == "wrong") ++guesses;
    EXPECT_LT(guesses, 30);
}

// Whoever administers a domain makes an account of each name that he guesses at, and gets in there each time.
TEST_F(ProviderLogins, NamesakesMakeUpForNoGuesses) {
    const auto name = [](int n) { return "person" + std::to_string(n); };
    for (int n = 0; n < 100; ++n) {
        user(name(n), "c1.test", "right");
        user(name(n), "c2.test", "his own");
    }
    load();
    const LoginPlace place{.remote = IPAddress("10.9.0.1"), .local = {}};
    int guesses = 0;
    for (; guesses < 100 && systems.antiHammering.mayOpen(place, name(guesses) + "@c1.test"); ++guesses) {
        logIn("10.9.0.1", name(guesses), "guess");
        logIn("10.9.0.1", name(guesses), "his own");
    }
    EXPECT_EQ(guesses, 20);
}

// Also where one of the two is shut out, or known by her whole address alone.
TEST_F(ProviderLogins, TheSamePasswordNeverOpensTheOthersMailbox) {
    const std::string from = "10.11.0.1";
    for (const auto name : {"anna", "info", "bob"}) setPassword(name, "c1.test", "Spring");
    for (int n = 0; n <= 6; ++n) setPassword("anna", "c2.test", n % 2 ? "Summer" : "Spring");
    play("too many new passwords",
         {{from, "anna", "Spring", "wrong"}, {from, "anna@c2.test", "Spring", "anna@c2.test"}});

    setPassword("bob", "c2.test", "Spring");
    for (int n = 0; n < 5; ++n) logIn(from, "bob@c2.test", "guess" + std::to_string(n));
    play("shut out", {{from, "bob", "Spring", "several"}, {from, "bob@c1.test", "Spring", "bob@c1.test"}});
}

// A company has moved to another domain, and its programs send the name alone. The former domain's administrator makes
// use of that: he gives his disabled anna one password after another, and where the name alone opens an account, he has
// found the other one's.
TEST_F(ProviderLogins, ADisabledNamesakeStandsInNobodysWay) {
    const std::string from = "10.14.0.1";
    const auto disable = [&](std::string_view name, std::string_view domainName) {
        User gone = *registry.findUser(name, domainName);
        gone.enabled = false;
        registry.putUser(domainName, gone);
        load();
    };
    const auto smtpAccount = [&](std::string_view login, std::string_view password) {
        const auto match = accounts.checkSmtpAuth(login, password, true);
        return match ? match->account.getAddress() : std::string();
    };
    for (const auto name : {"anna", "info", "bob"}) setPassword(name, "c1.test", "Spring");
    for (const auto name : {"info", "bob"}) setPassword(name, "c2.test", "Spring");
    disable("info", "c2.test");
    play("a disabled account", {{from, "info", "Spring", "info@c1.test"}});
    EXPECT_EQ(smtpAccount("info", "Spring"), "info@c1.test");

    disable("anna", "c2.test");
    for (int n = 0; n <= 6; ++n) {
        User his = *registry.findUser("anna", "c2.test");
        his.password = n % 2 ? "Summer" : "Spring";
        registry.putUser("c2.test", his);
        load();
    }
    play("too many new passwords",
         {{from, "anna", "Spring", "wrong"}, {from, "anna@c1.test", "Spring", "anna@c1.test"}});

    Domain former = domain("c2.test");
    former.enabled = false;
    registry.putDomain(former);
    load();
    play("a disabled domain", {{from, "bob", "Spring", "bob@c1.test"}});
    EXPECT_EQ(smtpAccount("bob", "Spring"), "bob@c1.test");
}

// Whoever administers a domain gives his own anna one password after another: where the name alone does not open her,
// somebody else has the same. So she takes part five times a day, however she gets them.
TEST_F(ProviderLogins, ANamesakeTellsFivePasswordsADay) {
    const auto byHerself = [&](std::string_view domain, std::string_view was, std::string_view next) {
        EXPECT_TRUE(accounts.changePassword("anna", domain, was, next, next));
    };
    const auto byTheFile = [&](std::string_view domain, std::string_view, std::string_view next) {
        setPassword("anna", domain, next);
    };
    const auto madeAnew = [&](std::string_view domain, std::string_view, std::string_view next) {
        registry.remove(RecordKind::users, {"anna"}, domain);
        load();
        setPassword("anna", domain, next);
    };
    int customer = customers;
    using Set = std::function<void(std::string_view domain, std::string_view was, std::string_view next)>;
    for (const Set& set : std::initializer_list<Set>{byHerself, byTheFile, madeAnew}) {
        const std::string domain = domainOf(customer), address = "anna@" + domain, home = "10.8.0.1";
        std::string password = "anna" + std::to_string(customer--);
        for (int n = 1; n <= 7; ++n) {
            const std::string next = "guess" + std::to_string(customer) + std::to_string(n);
            set(domain, password, next);
            password = next;
            EXPECT_EQ(logIn(home, "anna", password), n <= 5 ? address : "wrong") << domain << n;
        }
        play("nobody else feels that", {{home, address, password, address}, {home, "anna", "anna1", "anna@c1.test"}});
        clock.advance(std::chrono::hours(24));
        play("the next day", {{home, "anna", password, address}});
    }
}

// The server is killed before "users.ini" has it.
TEST_F(AccountsLogin, ANewPasswordThatWasAnsweredAsSavedIsOnTheDisk) {
    constexpr std::string_view note = "changedpasswords.txt";
    ASSERT_TRUE(accounts.changePassword("ann", "a.com", "one", "new", "new"));
    const std::string users = read("users.ini"), waiting = read(note);
    EXPECT_EQ(users.find("pass=new"), users.npos);
    EXPECT_EQ(waiting.find("new"), waiting.npos) << "it is scrambled";
    const auto replaced = [&](std::string_view what, std::string_view with) {
        std::string text = users;
        replaceAll(text, what, with);
        return text;
    };
    struct Meanwhile {
        const char* what;
        std::string users, password;
    };
    for (const auto& [what, file, password] :
         {Meanwhile{"nothing", users, "new"}, Meanwhile{"somebody else was changed", replaced("three", "four"), "new"},
          Meanwhile{"she got another one there", replaced("pass=one", "pass=there"), "there"},
          Meanwhile{"she was deleted", replaced("user=ann", "user=joe"), ""}}) {
        write("users.ini", file);
        write(note, waiting);
        Accounts restarted(systems);
        std::vector<MessageId> errors;
        EXPECT_TRUE(restarted.load(errors)) << what;
        for (const std::string one : {"one", "new", "there"})
            EXPECT_EQ(bool(restarted.logIn("TEST", "ann@a.com", one, true)), one == password) << what << " " << one;
        EXPECT_TRUE(restarted.saveChangedPasswords(errors));
        EXPECT_EQ(read(note).find("ann"), std::string::npos) << what;
        EXPECT_EQ(read("users.ini").find("pass=new") != std::string::npos, password == "new") << what;
    }

    // The disk refuses it, and cannot tell what waited.
    ASSERT_TRUE(platform::removeFile(file(note)));
    ASSERT_TRUE(platform::makeFolder(file(note)));
    EXPECT_EQ(accounts.changePassword("eve", "b.com", "three", "new", "new").error(), MessageId::usersNotSaved);
    EXPECT_EQ(logIn("eve", "three"), "eve@b.com");
    Accounts restarted(systems);
    std::vector<MessageId> errors;
    EXPECT_FALSE(restarted.load(errors));
    EXPECT_TRUE(restarted.logIn("TEST", "eve@b.com", "three", true));
    EXPECT_FALSE(restarted.changePassword("eve", "b.com", "three", "new", "new"));
    ASSERT_TRUE(platform::removeFolder(file(note)));
    write(note, waiting);
    write("users.ini", users);
    EXPECT_TRUE(restarted.load(errors));
    EXPECT_TRUE(restarted.logIn("TEST", "ann@a.com", "new", true)) << "it is read once it can be";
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
