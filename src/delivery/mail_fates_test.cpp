#include <gtest/gtest.h>

#include "accounts/edit_session.h"
#include "accounts/lists/mailing_list.h"
#include "accounts/user_edit.h"
#include "core/crypto/digests.h"
#include "core/files/folders.h"
#include "core/files/lock_file.h"
#include "core/text/strings.h"
#include "testing/delivery/test_delivery.h"

namespace ovx {
namespace {

// Whatever keeps somebody from his mail, and however it came and went on: in the end it is in a mailbox, on its way, or
// its sender knows.
class MailFates : public ::testing::Test, protected TestDelivery {
protected:
    struct Weather {
        const char* name;
        const char* reply = "";  // of all other servers
        bool isOutgoingOff = false;
    };
    struct Sender {
        const char* address;
        bool isTrusted = false;
    };
    static constexpr const char* outside = "x@far.org";

    MailFates() {
        change([](MailServerSettings& settings) { settings.useMailLoopProtection = false; });
        for (const char* name : {"keeps", "sends", "remote", "gone", "closed", "alone", "open", "chain"})
            user(name, "a.com");
        list("closed-list", "never in a subject", {"bob@a.com"});
        list("own-list", "", {"alone@a.com"});
        list("open-list", "", {outside});
        load();
        redirect("remote", outside);
        redirect("gone", "nobody@a.com");
        redirect("closed", "closed-list@a.com");
        redirect("alone", "own-list@a.com");
        redirect("open", "open-list@a.com");
        redirect("chain", "remote@a.com");
        start();
    }
    void list(const std::string& name, std::string_view trigger, std::initializer_list<std::string_view> members) {
        MailingList list;
        list.settings.enabled = true;
        list.settings.useOnlyMembersCanTrigger = list.settings.allowAutoAdd = false;
        list.settings.maxTriggersPerDay = 10'000;
        list.settings.name = name;
        list.settings.file = file(name + ".ini");
        list.settings.triggerText = trigger;
        for (const std::string_view member : members) ASSERT_TRUE(list.addAddress(EmailAddress(member)));
        ASSERT_TRUE(list.saveState());
        registry.putMailingList("a.com", list.settings);
    }
    void limitMailboxes(unsigned kb) {
        Group group = *registry.findGroup(defaultGroupName);
        group.useMaxAccountSizeKB = true;
        group.maxAccountSizeKB = kb;
        registry.groups.put(group);
        load();
    }

    static EmailPtr makeStrangers(const std::string& subject, unsigned kb, const std::vector<std::string>& recipients) {
        EmailPtr mail = TestEmails::make("Subject: " + subject + "\n\n" + std::string(kb * 1000, 'x'), false);
        mail->setEnvelopeSender(EmailAddress("eve@other.org"));
        for (const std::string& one : recipients) (void)mail->addRecipient(EmailAddress(one), 10, false);
        return mail;
    }

    void start() {
        sorter = std::make_unique<Sorter>(systems, outMail, filters, filters);
        sorter->setBaseFolder(config());
        returns = std::make_unique<OutMailReturns>(systems, *sorter, outMail);
        ASSERT_TRUE(outMail.init());
        ASSERT_TRUE(sorter->init());
        ASSERT_TRUE(returns->init());
    }
    void restart() {
        returns.reset();
        sorter.reset();
        outMail.deinit();
        start();
    }
    void later(int minutes) {
        clock.advance(std::chrono::minutes(minutes));
        (void)sorter->init();
        (void)outMail.init();
    }

    // Whatever leaves one of the two folders was put into the other one before.
    bool isQuiet() const { return listSpool().empty() && listQueue().empty() && listSpool().empty(); }
    // Where a message with this subject is, or a notice that quotes it.
    std::string find(const std::string& subject) {
        std::string places;
        const auto look = [&](const std::string& place, const std::string& text) {
            if (containsText(text, subject)) places += place + " ";
        };
        for (const User& one : registry.findDomain("a.com")->users)
            for (const std::string& text : inbox(one.name.str())) look(one.name.str(), text);
        for (const auto& delivery : nextHop.deliveries()) look(delivery.recipient, delivery.text);
        for (const std::string& name : listSpool())
            look("spool", platform::readFile(config() + "accepted\\" + name).value_or(""));
        for (const std::string& name : listQueue()) look("queue", platform::readFile(queueFile(name)).value_or(""));
        return places;
    }

    platform::ClockShift clock{std::chrono::milliseconds(0)};
    NoFilters filters;
    std::unique_ptr<Sorter> sorter;
    std::unique_ptr<OutMailReturns> returns;
};

TEST_F(MailFates, NoMailIsNowhere) {
    const Weather weathers[] = {{"fine"}, {"refused", "550 No"}, {"late", "450 Not now"}, {"off", "", true}};
    const Sender senders[] = {{"sends@a.com", true}, {"eve@other.org"}, {""}};
    for (const Weather& weather : weathers)
        for (const bool useNotices : {true, false})
            for (const bool restarts : {false, true}) {
                nextHop.answer(outside, weather.reply);
                changeOutMail([&](OutMailSettings& settings) {
                    settings.enabled = !weather.isOutgoingOff;
                    settings.useSendFailureMails = useNotices;
                });
                std::vector<std::string> subjects;
                for (const Sender& sender : senders)
                    for (const char* to : {"keeps", "remote", "gone", "closed", "alone", "open", "chain"}) {
                        const std::string subject = std::string("Subject ") + weather.name + (useNotices ? "+" : "-") +
                                                    (restarts ? "r" : "") + " " + sender.address + " to " + to + ";";
                        EmailPtr mail = makeMail({std::string(to) + "@a.com"}, sender.address, subject);
                        mail->setSenderTrusted(sender.isTrusted);
                        ASSERT_TRUE(sorter->addEmail("SMTP", false, std::move(mail)));
                        subjects.push_back(subject);
                    }
                if (restarts) restart();
                ASSERT_TRUE(waitUntil([&] { return later(10), isQuiet(); })) << weather.name;
                for (const std::string& subject : subjects) EXPECT_NE(find(subject), "") << subject;
            }
}

// Strangers hear nothing of their mail, and the first server of its domain will not have it.
TEST_F(MailFates, WhatABackupCannotHandOnIsWithItsAdministrator) {
    domain("backed.org", DomainMode::backup);
    load();
    const auto bringInVain = [&](const std::string& subject, const char* sender = "eve@other.org") {
        EmailPtr mail = makeMail({"x@backed.org"}, sender, subject);
        mail->setSenderTrusted(false);
        ASSERT_TRUE(sorter->addEmail("SMTP", false, std::move(mail)));
    };
    const auto bring = [&](const char* sender, const std::string& subject) {
        bringInVain(subject, sender);
        ASSERT_TRUE(waitUntil([&] { return later(10), isQuiet(); }));
    };
    change([](MailServerSettings& settings) {
        settings.adminEmail = EmailAddress("ann@a.com");
        settings.useMailLoopProtection = true;  // these mails look all the same
        settings.maxSimilarMails = 1;
    });
    nextHop.answer("x@backed.org", "550 I know better");
    bring("eve@other.org", "Refused");
    nextHop.answer("x@backed.org", "450 Later");
    bring("", "Too old");
    changeOutMail([](OutMailSettings& settings) { settings.enabled = false; });
    bring("eve@other.org", "Switched off");
    changeOutMail([](OutMailSettings& settings) { settings.enabled = true; });
    const auto kept = inbox("ann");
    ASSERT_EQ(kept.size(), 3u);
    EXPECT_TRUE(containsText(kept[0], "x@backed.org - Rejected with: 550 I know better"));
    EXPECT_TRUE(containsText(kept[0], "message/rfc822") && containsText(kept[0], "Subject: Refused"));
    EXPECT_TRUE(containsText(kept[1], "Subject: Too old") && containsText(kept[2], "Subject: Switched off"));

    // Nor will he take it where he reads his mail: it waits on the disk.
    change([](MailServerSettings& settings) { settings.adminEmail = EmailAddress("x@backed.org"); });
    nextHop.answer("x@backed.org", "550 Never");
    const auto isSetAside = [](const std::vector<std::string>& files) {
        return !files.empty() && files[0].ends_with(".damaged");
    };
    bringInVain("Unwanted;");
    ASSERT_TRUE(waitUntil([&] { return later(10), isSetAside(listQueue()) && listSpool().empty(); }));
    EXPECT_EQ(find("Unwanted;"), "queue ");
    change([](MailServerSettings& settings) { settings.adminEmail = EmailAddress("nobody@a.com"); });
    bringInVain("Unwanted here;");
    ASSERT_TRUE(waitUntil([&] { return later(10), isSetAside(listSpool()) && listQueue().size() == 2; }));
    EXPECT_EQ(find("Unwanted here;"), "spool ");
}

TEST_F(MailFates, WhatIsForAnAdministratorWithoutAnAddressWaitsForOne) {
    domain("backed.org", DomainMode::backup);
    load();
    change([](MailServerSettings& settings) { settings.adminEmail = {}; });
    nextHop.answer("x@backed.org", "550 I know better");
    nextHop.answer("y@backed.org", "450 Not now");
    for (const char* subject : {"One", "Two"}) {
        EmailPtr mail = makeMail({"x@backed.org", "y@backed.org"}, "eve@other.org", subject);
        mail->setSenderTrusted(false);
        ASSERT_TRUE(sorter->addEmail("SMTP", false, std::move(mail)));
    }
    const auto lines = [this](std::string_view text) {
        const std::string log = logOf("outmail");
        unsigned count = 0;
        for (std::size_t at = 0; (at = log.find(text, at)) != log.npos; ++at) ++count;
        return count;
    };
    ASSERT_TRUE(waitUntil([&] { return nextHop.attempts() == 2 && lines("he has no address") == 1; }));
    nextHop.answer("y@backed.org", "");
    ASSERT_TRUE(waitUntil([&] {
        clock.advance(std::chrono::minutes(1));
        changeOutMail([](OutMailSettings&) {});  // it looks at the clock again
        return nextHop.deliveries().size() == 2;
    }));
    for (int i = 0; i < 20; ++i) later(5);
    EXPECT_EQ(lines("he has no address"), 1u);
    EXPECT_EQ(lines("The administrator gets it."), 0u);
    change([](MailServerSettings& settings) { settings.adminEmail = EmailAddress("ann@a.com"); });
    ASSERT_TRUE(waitUntil([&] { return later(10), isQuiet(); }));
    EXPECT_EQ(inbox("ann").size(), 2u);
}

TEST_F(MailFates, WhoseDomainMovesHereHasHisMailInHisMailbox) {
    domain("backed.org", DomainMode::backup);
    load();
    nextHop.answer("x@backed.org", "450 Not now");
    ASSERT_TRUE(sorter->addEmail("SMTP", false, makeMail({"x@backed.org"}, "eve@other.org")));
    ASSERT_TRUE(waitUntil([&] { return nextHop.attempts() == 1 && listSpool().empty(); }));
    domain("backed.org");
    user("x", "backed.org");
    load();
    ASSERT_TRUE(waitUntil([&] { return later(10), isQuiet(); }));
    const auto account = accounts.openAccount("TEST", "x", "backed.org", false);
    ASSERT_TRUE(account);
    EXPECT_EQ((*account)->viewDirectory("TEST", "Inbox")->getCount(), 1u);
    EXPECT_EQ(nextHop.attempts(), 1u);
}

// They name the accounts that sent a mail on once, for all its recipients.
TEST_F(MailFates, FilesOfAnOlderVersionAreTakenUp) {
    returns.reset();
    sorter.reset();
    outMail.deinit();
    const std::string owner = "{ redirectedby\r\n-=remote@a.com\r\n}\r\n", text = "Subject: Older ";
    const std::string envelope =
        "source=SMTP\r\nfilter=0\r\nstage=5\r\nuniqueid=1\r\nremoteip=10.0.0.1\r\n{ "
        "envelope\r\nsender=eve@other.org\r\n"
        "{ recipients\r\n{ -\r\naddress=x@far.org\r\npersonalname=\r\n}\r\n{ -\r\naddress=keeps@a.com\r\n"
        "personalname=\r\n}\r\n}\r\n" +
        owner + "}\r\n";
    const std::string accepted = text + "spool;\r\n\r\n";
    ASSERT_TRUE(createFolderPath(config() + "accepted\\"));
    ASSERT_TRUE(platform::replaceFile(config() + "accepted\\older.mail",
                                      "00" + uintToString(unsigned(envelope.size()), 10) + " " +
                                          uintToString(unsigned(accepted.size()), 20) + " " +
                                          sha256Base64(envelope + accepted) + "\r\n" + envelope + accepted));
    ASSERT_TRUE(platform::replaceFile(
        queueFile("1_20260101000000_1.ini"),
        "queueentrytime=20260101000000\r\nutcoffsetmins=0\r\nfrom=eve@other.org\r\ntellssender=0\r\n" + owner +
            "{ notsentto\r\n{ -\r\naddress=x@far.org\r\nreason=Unreachable.\r\n}\r\n}\r\n{ sentto\r\n}\r\n"));
    ASSERT_TRUE(platform::replaceFile(queueFile("1_20260101000000_1.ini.txt"), text + "queue;\r\n\r\n"));
    nextHop.answer(outside, "550 No");
    start();
    ASSERT_TRUE(waitUntil([&] { return later(10), isQuiet(); }));
    EXPECT_EQ(find("Older spool;"), "keeps remote ");
    EXPECT_EQ(find("Older queue;"), "remote ");
}

// What waits follows a user, and a domain, to the new name: a mail to him, his own, and the notice about it.
TEST_F(MailFates, MailFollowsWhoeverIsRenamed) {
    const auto rename = [&](std::string_view from, const char* to) {
        std::vector<MessageId> errors;
        EditHandle session = accounts.beginEdit(true, errors);
        ASSERT_TRUE(session);
        UserEdit edit = *accounts.getUser(from, "a.com");
        edit.user.name = to;
        ASSERT_TRUE(session->saveUser(from, "a.com", edit));
        Domain domain = *accounts.getDomain("a.com");
        domain.name = "b.com";
        ASSERT_TRUE(session->saveDomain("a.com", domain));
        ASSERT_TRUE(accounts.endEdit(session, errors));
    };
    nextHop.answer(outside, "450 Not now");
    ASSERT_EQ(inbox("bob").size(), 0u);
    LockFileGateway backup(registry.findUser("bob", "a.com")->dir + "sync");
    ASSERT_TRUE(backup.acquire(std::chrono::seconds(10)));
    EmailPtr strangers = makeMail({"bob@a.com"}, "eve@other.org", "To him;");
    strangers->setSenderTrusted(false);
    ASSERT_TRUE(sorter->addEmail("SMTP", false, std::move(strangers)));
    ASSERT_TRUE(sorter->addEmail("SMTP", false, makeMail({outside}, "bob@a.com", "From him;")));
    ASSERT_TRUE(waitUntil([&] { return listSpool().size() == 1 && nextHop.attempts() == 1; }));
    backup.release();
    returns.reset();
    sorter.reset();
    outMail.deinit();
    rename("bob", "robert");
    nextHop.answer(outside, "550 No");
    start();
    // Accepted by the old name just before it went.
    ASSERT_TRUE(sorter->addEmail("SMTP", false, makeMail({"bob@a.com"}, "eve@other.org", "In between;")));
    ASSERT_TRUE(waitUntil([&] { return later(10), isQuiet(); }));
    const auto account = accounts.openAccount("TEST", "robert", "b.com", false);
    ASSERT_TRUE(account);
    EXPECT_EQ((*account)->viewDirectory("TEST", "Inbox")->getCount(), 3u);
}

// What waits for somebody goes his way: whoever gets the name next reads none of it, by whatever name it came.
TEST_F(MailFates, NobodyInheritsMailWithAName) {
    Domain other = domain("other.com", DomainMode::alias);
    other.convertDomain = "a.com";
    registry.putDomain(other);
    registry.aliases.add({"info", "a.com", "bob", "a.com"});
    load();
    const auto edit = [&](auto&& change) {
        std::vector<MessageId> errors;
        EditHandle session = accounts.beginEdit(true, errors);
        ASSERT_TRUE(session);
        change(*session);
        ASSERT_TRUE(accounts.endEdit(session, errors));
    };
    const auto enable = [&](bool isEnabled) {
        edit([&](EditSession& session) {
            UserEdit bob = *accounts.getUser("bob", "a.com");
            bob.user.enabled = isEnabled;
            ASSERT_TRUE(session.saveUser("bob", "a.com", bob));
        });
    };
    const auto remove = [](EditSession& session) { ASSERT_TRUE(session.deleteUsers({"bob"}, "a.com", false)); };
    const auto makeAnother = [&](EditSession& session) {
        UserEdit bob = initNewUser(accounts, "bob", "a.com");
        bob.user.password = "another";
        ASSERT_TRUE(bob.addAlias(EmailAddress("info@a.com")));
        ASSERT_TRUE(session.addUser(bob));
    };
    const auto send = [&](const char* subject) {
        for (const char* name : {"bob@a.com", "bob@other.com", "info@a.com"}) {
            EmailPtr mail = makeMail({name}, "eve@other.org", subject);
            mail->setSenderTrusted(false);
            ASSERT_TRUE(sorter->addEmail("SMTP", false, std::move(mail)));
        }
        ASSERT_TRUE(waitUntil([&] {  // each was looked at
            return std::ranges::count_if(listSpool(), [&](const std::string& name) {
                       return containsText(platform::readFile(config() + "accepted\\" + name).value_or(""),
                                           "failingsince=1");
                   }) == 3;
        }));
    };
    enable(false);
    send("To him;");
    {
        std::vector<MessageId> errors;
        EditHandle session = accounts.beginEdit(true, errors);
        remove(*session);
        accounts.cancelEdit(session);
    }
    enable(true);
    ASSERT_TRUE(waitUntil([&] { return later(60), isQuiet(); }));
    EXPECT_EQ(inbox("bob").size(), 3u) << "he is still there";
    enable(false);
    send("Not to another one;");
    edit(remove);
    edit(makeAnother);
    restart();
    ASSERT_TRUE(waitUntil([&] { return later(60), isQuiet(); }));
    EXPECT_EQ(find("Not to another one;"), "");
    ASSERT_TRUE(sorter->addEmail("SMTP", false, makeMail({"info@a.com"}, "ann@a.com", "To the other one;")));
    ASSERT_TRUE(waitUntil([&] { return isQuiet(); }));
    EXPECT_EQ(find("To the other one;"), "bob ");
}

// Others fill his mailbox meanwhile, but for the room that his mail was promised.
TEST_F(MailFates, PromisedRoomIsKeptAlsoOverARestart) {
    limitMailboxes(100);
    ASSERT_EQ(inbox("bob").size(), 0u);
    LockFileGateway backup(registry.findUser("bob", "a.com")->dir + "sync");
    ASSERT_TRUE(backup.acquire(std::chrono::seconds(10)));
    const auto makeLarge = [](const std::string& subject) { return makeStrangers(subject, 60, {"bob@a.com"}); };
    EmailPtr promised = makeLarge("Promised;");
    ASSERT_TRUE(accounts.keepRoomFor(*promised));
    ASSERT_TRUE(sorter->addEmail("SMTP", false, std::move(promised)));
    ASSERT_TRUE(waitUntil([&] { return listSpool().size() == 1; }));
    restart();
    EXPECT_FALSE(accounts.wouldTake(EmailAddress("bob@a.com"), makeLarge("Now;").get()));
    ASSERT_TRUE(sorter->addEmail("WebMail", false, makeLarge("Later;")));
    backup.release();
    ASSERT_TRUE(waitUntil([&] { return later(10), find("Promised;") == "bob "; }));
    for (int i = 0; i < 100; ++i) later(10);
    EXPECT_TRUE(containsText(find("Later;"), "spool"));  // it waits for room, and he knows
    EXPECT_EQ(inbox("bob").size(), 2u);
    limitMailboxes(200);
    EXPECT_TRUE(waitUntil([&] { return later(30), isQuiet(); }));
    EXPECT_EQ(inbox("bob").size(), 3u);
}

// A mail takes its room in a mailbox once, whichever names lead there, and one that never fits waits for none.
TEST_F(MailFates, AnOwnerReadsOfHisRoomOnlyWhatIsSo) {
    limitMailboxes(100);
    for (const char* name : {"info", "sales"}) registry.aliases.add({name, "a.com", "bob", "a.com"});
    load();
    const auto bring = [&](const std::string& subject, unsigned kb, const std::vector<std::string>& recipients) {
        EmailPtr mail = makeStrangers(subject, kb, recipients);
        for (const std::string& one : recipients) (void)accounts.wouldTake(EmailAddress(one), mail.get());
        if (!accounts.keepRoomFor(*mail)) return false;
        EXPECT_TRUE(sorter->addEmail("SMTP", false, std::move(mail)));
        EXPECT_TRUE(waitUntil([&] { return isQuiet(); }));
        return true;
    };
    EXPECT_TRUE(bring("Once;", 60, {"bob@a.com", "info@a.com", "sales@a.com"}));
    EXPECT_EQ(inbox("bob").size(), 1u);
    EXPECT_TRUE(bring("Never;", 120, {"bob@a.com", "info@a.com", outside}));
    ASSERT_EQ(inbox("bob").size(), 2u);
    EXPECT_TRUE(containsText(inbox("bob").back(), "the email was too large"));
    EXPECT_FALSE(bring("Full;", 60, {"bob@a.com", "info@a.com"}));
    ASSERT_EQ(inbox("bob").size(), 3u);
    EXPECT_TRUE(containsText(inbox("bob").back(), "Full;"));
}

}  // namespace
}  // namespace ovx
