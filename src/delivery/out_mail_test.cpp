#include "delivery/out_mail.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>

#include "core/crypto/certificates.h"
#include "core/text/strings.h"
#include "message/compose/mail_creator.h"
#include "testing/delivery/test_delivery.h"
#include "testing/full_disk.h"

namespace ovx {
namespace {

// Takes the notices, or refuses them.
struct TestIntake : MessageIntake {
    std::mutex lock;
    std::vector<std::string> mails;
    std::atomic<bool> accepts = true;
    std::atomic<unsigned> refused = 0;

    bool addEmail(std::string_view, bool, EmailPtr mail) override {
        const std::scoped_lock hold(lock);
        if (!accepts) return ++refused, false;
        std::string text = TestEmails::textOf(*mail);
        replaceAll(text, "=\r\n", "");  // of quoted-printable lines
        mails.push_back(mail->getRecipients().at(0).getAddress() + "\n" + text);
        return true;
    }
    std::size_t count() {
        const std::scoped_lock hold(lock);
        return mails.size();
    }
};

class OutMailTest : public ::testing::Test, protected TestDelivery {
protected:
    void start() {
        ASSERT_TRUE(outMail.init());
        ASSERT_TRUE(returns.init());
    }
    OutMail::Queued queue(std::initializer_list<std::string_view> recipients, std::string_view sender = "ann@a.com") {
        return outMail.addToQueue(*makeMail(recipients, sender));
    }
    void later(int minutes) {
        clock.advance(std::chrono::minutes(minutes));
        (void)outMail.init();
    }
    // Until the queue has nothing under way.
    bool hasTried(unsigned attempts) {
        return waitUntil([&] { return nextHop.attempts() == attempts && outMail.getTraffic().connections == 0; });
    }
    std::string onlyStatus() const {
        for (const std::string& name : listQueue())
            if (name.ends_with(".ini")) return platform::readFile(queueFile(name)).value_or("(not read)");
        return "(none)";
    }

    platform::ClockShift clock{std::chrono::milliseconds(0)};
    TestIntake intake;
    OutMailReturns returns{systems, intake, outMail};
};

TEST_F(OutMailTest, TriesAgainUntilEverybodyHasIt) {
    changeOutMail([](OutMailSettings& settings) { settings.useSendTransmissionConfirmation = true; });
    start();
    nextHop.answer("y@far.org", "450 Not now");
    ASSERT_EQ(queue({"x@far.org", "y@far.org", "z@b.org"}), OutMail::Queued::yes);
    EXPECT_TRUE(hasTried(2));
    EXPECT_EQ(outMail.queuedCount(), 1u);
    nextHop.answer("y@far.org", "");
    later(9);
    EXPECT_EQ(nextHop.attempts(), 2u);
    later(1);
    EXPECT_TRUE(waitUntil([&] { return listQueue().empty(); }));
    EXPECT_EQ(nextHop.deliveries().size(), 3u);
    ASSERT_EQ(intake.count(), 1u);
    EXPECT_TRUE(intake.mails[0].starts_with("ann@a.com\n"));
    EXPECT_NE(intake.mails[0].find("Subject: Email transmission confirmation"), std::string::npos);
    for (const char* recipient : {"\r\nx@far.org\r\n", "\r\ny@far.org\r\n", "\r\nz@b.org\r\n"})
        EXPECT_NE(intake.mails[0].find(recipient), std::string::npos) << intake.mails[0];
    EXPECT_TRUE(waitUntil([&] { return outMail.queuedCount() == 0; }));
}

TEST_F(OutMailTest, WarnsOnceAndGivesUpInTheEnd) {
    changeOutMail([](OutMailSettings& settings) {
        settings.useSendWarningMails = settings.attachOriginalMailToFailureMail = true;
        settings.useRecipientFailApplication = true;
        settings.recipientFailApplicationPath = "/usr/bin/touch";
    });
    changeOutMail([&](OutMailSettings& settings) {
        settings.recipientFailApplicationParameters = platform::nativePath(config()) + "failed-%s";
    });
    start();
    nextHop.answer("x@far.org", "450 Not now");
    ASSERT_EQ(queue({"x@far.org"}), OutMail::Queued::yes);
    EXPECT_TRUE(hasTried(1));
    later(60);
    EXPECT_TRUE(waitUntil([&] { return intake.count() == 1; }));
    EXPECT_NE(intake.mails[0].find("(warning only)"), std::string::npos);
    EXPECT_NE(intake.mails[0].find("queue for 60 minutes"), std::string::npos) << intake.mails[0];
    EXPECT_NE(intake.mails[0].find("x@far.org - Rejected with: 450 Not now"), std::string::npos);
    EXPECT_TRUE(containsText(intake.mails[0], "\r\nIn-Reply-To: <1@a.com>\r\n"));
    EXPECT_TRUE(hasTried(2));
    EXPECT_TRUE(containsText(onlyStatus(), "warningsent=1")) << onlyStatus();
    later(119);
    EXPECT_TRUE(hasTried(3));
    EXPECT_EQ(intake.count(), 1u);
    EXPECT_FALSE(platform::fileExists(config() + "failed-x@far.org"));

    // The message stays until somebody has taken the notice.
    intake.accepts = false;
    later(1);
    EXPECT_TRUE(waitUntil([&] { return intake.refused > 0; }));
    EXPECT_EQ(listQueue().size(), 2u);
    intake.accepts = true;
    EXPECT_TRUE(waitUntil([&] {
        later(1);
        return listQueue().empty();
    }));
    ASSERT_EQ(intake.count(), 2u);
    EXPECT_NE(intake.mails[1].find("Subject: Email system error - undeliverable email\r\n"), std::string::npos);
    EXPECT_NE(intake.mails[1].find("How are you?"), std::string::npos);  // the original
    EXPECT_TRUE(waitUntil([&] { return platform::fileExists(config() + "failed-x@far.org"); }));
}

TEST_F(OutMailTest, ARefusalForGoodIsNotWaitedFor) {
    start();
    nextHop.answer("x@far.org", "550 No such user");
    ASSERT_EQ(queue({"x@far.org"}), OutMail::Queued::yes);
    ASSERT_EQ(queue({"x@far.org"}, ""), OutMail::Queued::yes);        // nobody to tell
    ASSERT_EQ(queue({"x@far.org"}, "no one"), OutMail::Queued::yes);  // nor here
    const EmailPtr strangers = makeMail({"x@far.org"});               // who can have named anybody
    strangers->setSenderTrusted(false);
    ASSERT_EQ(outMail.addToQueue(*strangers), OutMail::Queued::yes);
    EXPECT_TRUE(waitUntil([&] { return listQueue().empty(); }));
    EXPECT_EQ(intake.count(), 1u);
    changeOutMail([](OutMailSettings& settings) { settings.useSendFailureMails = false; });
    ASSERT_EQ(queue({"x@far.org"}), OutMail::Queued::yes);
    EXPECT_TRUE(waitUntil([&] { return listQueue().empty(); }));
    EXPECT_EQ(intake.count(), 1u);
}

TEST_F(OutMailTest, ARefusalDoesNotWaitForOtherRecipients) {
    start();
    nextHop.answer("x@far.org", "550 No such user");
    nextHop.answer("y@far.org", "450 Not now");
    ASSERT_EQ(queue({"x@far.org", "y@far.org"}), OutMail::Queued::yes);
    EXPECT_TRUE(waitUntil([&] { return intake.count() == 1 && !containsText(onlyStatus(), "x@far.org"); }));
    EXPECT_TRUE(containsText(intake.mails[0], "x@far.org - Rejected with: 550 No such user"));
    EXPECT_FALSE(containsText(intake.mails[0], "y@far.org"));
    EXPECT_TRUE(containsText(onlyStatus(), "y@far.org"));
    EXPECT_EQ(nextHop.attempts(), 1u);
}

// It may be all that the sender hears, and another start sends it.
TEST_F(OutMailTest, AConfirmationNamesWhoWasRefused) {
    changeOutMail([](OutMailSettings& settings) {
        settings.useSendTransmissionConfirmation = true;
        settings.useSendFailureMails = false;
    });
    start();
    nextHop.answer("y@far.org", "550 No such user");
    nextHop.answer("z@b.org", "450 Not now");
    ASSERT_EQ(queue({"x@far.org", "y@far.org", "z@b.org"}), OutMail::Queued::yes);
    EXPECT_TRUE(hasTried(2));
    EXPECT_TRUE(waitUntil([&] { return containsText(onlyStatus(), "givenup"); })) << onlyStatus();
    outMail.deinit();
    nextHop.answer("z@b.org", "");
    start();
    EXPECT_TRUE(waitUntil([&] { return later(10), intake.count() == 1; }));
    EXPECT_TRUE(containsText(intake.mails[0], "y@far.org - Rejected with: 550 No such user")) << intake.mails[0];
    EXPECT_TRUE(containsText(intake.mails[0], "x@far.org\r\nz@b.org\r\n"));
}

// Where an account sends its mail on, and keeps no copy, is no business of whoever writes to it.
TEST_F(OutMailTest, TheSenderReadsOfNobodyWhomHeHasNotNamed) {
    changeOutMail([](OutMailSettings& settings) {
        settings.useSendTransmissionConfirmation = settings.useSendWarningMails = true;
    });
    start();
    Recipient hers("secret@far.org");
    hers.broughtBy = "bob@a.com";
    hers.concernsSender = false;
    const auto send = [&](std::initializer_list<std::string_view> named) {
        const EmailPtr mail = makeMail(named);
        ASSERT_TRUE(mail->addRecipient(hers, 10, false));
        ASSERT_EQ(outMail.addToQueue(*mail), OutMail::Queued::yes);
    };
    for (const char* one : {"secret@far.org", "late@far.org"}) nextHop.answer(one, "450 Not now");
    send({});
    EXPECT_TRUE(hasTried(1));
    later(60);
    EXPECT_TRUE(hasTried(2));
    send({"late@far.org", "x@far.org"});
    EXPECT_TRUE(hasTried(3));
    later(60);
    EXPECT_TRUE(waitUntil([&] { return intake.count() == 1 && nextHop.attempts() == 5; }));
    for (const char* one : {"secret@far.org", "late@far.org"}) nextHop.answer(one, "");
    later(10);
    EXPECT_TRUE(waitUntil([&] { return intake.count() == 2 && listQueue().empty(); }));
    ASSERT_EQ(intake.count(), 2u);
    EXPECT_TRUE(containsText(intake.mails[0], "(warning only)") && containsText(intake.mails[0], "late@far.org"));
    EXPECT_TRUE(containsText(intake.mails[1], "x@far.org\r\nlate@far.org\r\n")) << intake.mails[1];
    for (const std::string& mail : intake.mails) EXPECT_FALSE(containsText(mail, "secret")) << mail;
}

TEST_F(OutMailTest, ASilentServerHoldsUpNobodyElse) {
    start();
    nextHop.answer("x@silent.org", TestNextHop::silence);
    nextHop.answer("x@far.org", "550 No such user");
    nextHop.answer("x@b.org", "550 Nor here");
    nextHop.answer("x@c.org", "450 Not now");
    ASSERT_EQ(queue({"x@silent.org", "x@far.org", "x@b.org", "x@c.org", "x@d.org"}), OutMail::Queued::yes);
    EXPECT_TRUE(waitUntil([&] { return nextHop.attempts() == 4; }));
    EXPECT_EQ(nextHop.recipients(), "x@d.org ");
    EXPECT_EQ(intake.count(), 0u);  // others may be refused as well
    ASSERT_TRUE(waitUntil([&] { return later(1), intake.count() == 1; }));
    EXPECT_TRUE(containsText(intake.mails[0], "550 No such user") && containsText(intake.mails[0], "550 Nor here"));
    nextHop.answer("x@c.org", "");
    later(9);
    EXPECT_TRUE(waitUntil([&] { return nextHop.recipients() == "x@d.org x@c.org "; }));
    outMail.deinit();
    EXPECT_TRUE(containsText(onlyStatus(), "x@silent.org"));
    for (const char* done : {"x@far.org", "x@b.org"}) EXPECT_FALSE(containsText(onlyStatus(), done)) << onlyStatus();
    nextHop.answer("x@silent.org", "");
    start();
    EXPECT_TRUE(waitUntil([&] { return listQueue().empty(); }));
    EXPECT_EQ(nextHop.recipients(), "x@d.org x@c.org x@silent.org ");
    EXPECT_EQ(intake.count(), 1u);
}

// Somebody writes to hundreds of silent hosts, twice to some and perhaps by several accounts, and Bob a few to one that
// only takes its time.
TEST_F(OutMailTest, WhoeverHasTheMostConnectionsGivesWayFirst) {
    struct Call : OutMailTransfer {
        Call(OutMailOrder order, std::atomic<unsigned>& begun, std::atomic<unsigned>& bobsEnded)
            : OutMailTransfer(std::move(order)), begun_(begun), bobsEnded_(bobsEnded) {}
        void deliver() override {
            ++begun_;
            if (!mayConnect(IPAddress(recipients()[0].getDomain()))) return;
            platform::waitForAny({&stopSignal()});
            if (mail().getEnvelope().sender.name == "bob@a.com") ++bobsEnded_;
        }
        std::atomic<unsigned>&begun_, &bobsEnded_;
    };
    for (const unsigned accounts : {1, 7}) {
        std::atomic<unsigned> begun = 0, bobsEnded = 0;
        OutMail busy(systems,
                     [&](OutMailOrder order) { return std::make_shared<Call>(std::move(order), begun, bobsEnded); });
        busy.setBaseFolder(config());
        busy.applySettings(*outMail.settings().get());
        const auto send = [&](std::string_view from, unsigned host) {
            const EmailPtr mail = makeMail({"x@10.0.0." + uintToString(host)});
            mail->setLogin(EmailAddress(from));
            ASSERT_EQ(busy.addToQueue(*mail), OutMail::Queued::yes);
        };
        for (int i = 0; i < 5; ++i) send("bob@a.com", 0);
        for (unsigned i = 0; i < 260; ++i) send("ann" + uintToString(i % accounts) + "@a.com", 1 + i % 200);
        EXPECT_TRUE(waitUntil([&] {
            clock.advance(std::chrono::milliseconds(50));
            return busy.init() && begun >= 260;
        }));
        EXPECT_EQ(bobsEnded, 0u) << accounts;
        ASSERT_TRUE(busy.deleteQueueContents().status);
    }
}

// Many let a server that they do not know wait for some seconds.
TEST_F(OutMailTest, ANewsletterLeavesEachHostTimeToGreet) {
    struct Call : OutMailTransfer {
        Call(OutMailOrder order, std::atomic<unsigned>& begun, std::atomic<unsigned>& hurried)
            : OutMailTransfer(std::move(order)), begun_(begun), hurried_(hurried) {}
        void deliver() override {
            ++begun_;
            const auto begin = platform::steadyNow();
            if (!mayConnect(IPAddress(recipients()[0].getDomain()))) return;
            platform::waitForAny({&stopSignal()});
            if (platform::steadyNow() - begin < std::chrono::seconds(8)) ++hurried_;
        }
        std::atomic<unsigned>&begun_, &hurried_;
    };
    std::atomic<unsigned> begun = 0, hurried = 0;
    OutMail busy(systems, [&](OutMailOrder order) { return std::make_shared<Call>(std::move(order), begun, hurried); });
    busy.setBaseFolder(config());
    busy.applySettings(*outMail.settings().get());
    const EmailPtr mail = makeMail({});
    for (int i = 0; i < 300; ++i)
        (void)mail->addRecipient(EmailAddress("x@10.0." + intToString(i / 200) + "." + intToString(i % 200)), 1000,
                                 false);
    ASSERT_EQ(busy.addToQueue(*mail), OutMail::Queued::yes);
    unsigned before = 0;
    EXPECT_TRUE(waitUntil([&] {
        if (std::exchange(before, begun) == begun) clock.advance(std::chrono::milliseconds(20));
        return busy.init() && begun == 300;
    }));
    EXPECT_EQ(hurried, 0u);
    ASSERT_TRUE(busy.deleteQueueContents().status);
}

TEST_F(OutMailTest, NoticesComeAfterPeoplesMail) {
    changeOutMail([](OutMailSettings& settings) { settings.maxOutboundConnections = 1; });
    ASSERT_EQ(queue({"notice@far.org"}, ""), OutMail::Queued::yes);
    clock.advance(std::chrono::seconds(1));
    ASSERT_EQ(queue({"person@far.org"}), OutMail::Queued::yes);
    start();
    EXPECT_TRUE(waitUntil([&] { return listQueue().empty(); }));
    EXPECT_EQ(nextHop.recipients(), "person@far.org notice@far.org ");
}

TEST_F(OutMailTest, TheFilesAreTheQueue) {
    changeOutMail([](OutMailSettings& settings) { settings.maxQueueSize = 2; });
    EXPECT_EQ(queue({}), OutMail::Queued::yes);
    EXPECT_EQ(queue({"w@far.org", "x@far.org", "y@far.org"}), OutMail::Queued::yes);  // nothing runs yet
    nextHop.hang(true);
    start();
    EXPECT_TRUE(waitUntil([&] { return nextHop.recipients() == "w@far.org "; }));
    EXPECT_EQ(queue({"z@far.org"}), OutMail::Queued::yes);
    EXPECT_EQ(queue({"z@far.org"}), OutMail::Queued::noRoomYet);
    EXPECT_TRUE(containsText(logOf("outmail"), " KB: Queue full for 10.0.0.1.]"));
    EXPECT_TRUE(waitUntil([&] { return nextHop.recipients() == "w@far.org z@far.org "; }));
    outMail.requestStop();  // in the middle of both: it goes on where it was, as soon as it may
    EXPECT_TRUE(hasTried(2));
    ASSERT_TRUE(outMail.init());
    EXPECT_TRUE(waitUntil([&] { return containsText(nextHop.recipients(), "x@far.org"); }));
    outMail.deinit();
    nextHop.hang(false);
    EXPECT_TRUE(containsText(onlyStatus(), "far.org")) << onlyStatus();
    start();
    EXPECT_TRUE(waitUntil([&] { return listQueue().empty(); }));
    std::string all = nextHop.recipients();
    EXPECT_EQ(all.size(), 40u) << all;  // nobody twice
    changeOutMail([](OutMailSettings& settings) { settings.enabled = false; });
    EXPECT_EQ(queue({"x@far.org"}), OutMail::Queued::disabled);
}

// Its sorter brings it again, to everybody.
TEST_F(OutMailTest, NothingLeavesThatTheDiskHasNoRoomFor) {
    start();
    nextHop.hang(true);
    const EmailPtr mail = makeMail({"x@far.org", "y@far.org"});
    {
        const FullDisk disk;
        EXPECT_EQ(outMail.addToQueue(*mail), OutMail::Queued::notNow);
    }
    EXPECT_EQ(nextHop.recipients(), "");
    EXPECT_TRUE(listQueue().empty());
    EXPECT_EQ(outMail.queuedCount(), 0u);
}

// The status that was written when it came in says that everybody waits.
TEST_F(OutMailTest, NobodyGetsItTwiceWhileTheDiskIsFull) {
    ASSERT_EQ(queue({"x@far.org", "y@far.org", "z@far.org"}), OutMail::Queued::yes);
    const std::size_t roomForThat = onlyStatus().size() + 50;  // but not for what becomes of it
    ASSERT_TRUE(outMail.deleteQueueContents().status);
    start();
    for (const char* later : {"y@far.org", "z@far.org"}) nextHop.answer(later, "450 " + std::string(200, 'n'));
    {
        const FullDisk disk(roomForThat);
        ASSERT_EQ(queue({"x@far.org", "y@far.org", "z@far.org"}), OutMail::Queued::yes);
        EXPECT_TRUE(hasTried(1));
    }
    for (const char* now : {"y@far.org", "z@far.org"}) nextHop.answer(now, "");
    later(10);
    EXPECT_TRUE(waitUntil([&] { return listQueue().empty(); }));
    EXPECT_EQ(nextHop.recipients(), "x@far.org y@far.org z@far.org ");
}

TEST_F(OutMailTest, DamagedPairsAreSetAside) {
    ASSERT_EQ(queue({"x@far.org"}), OutMail::Queued::yes);
    std::string name = listQueue()[0];
    name.resize(name.find(".ini") + 4);
    ASSERT_TRUE(platform::removeFile(queueFile(name + ".txt")));
    ASSERT_TRUE(platform::replaceFile(queueFile("2_20260101000000_1.ini"), std::string(100, '\0')));
    ASSERT_TRUE(platform::replaceFile(queueFile("2_20260101000000_1.ini.txt"), "Subject: s\r\n\r\n"));
    ASSERT_TRUE(platform::replaceFile(queueFile("3_20260101000000_1.ini.txt"), "Subject: served\r\n\r\n"));
    start();
    EXPECT_EQ(outMail.queuedCount(), 0u);
    auto names = listQueue();
    std::ranges::sort(names);
    EXPECT_EQ(names, (std::vector<std::string>{name + ".damaged", "2_20260101000000_1.ini.damaged",
                                               "2_20260101000000_1.ini.damaged.txt"}));
    EXPECT_TRUE(containsText(logOf("outmail"), "Set Aside Damaged Email"));
    EXPECT_TRUE(nextHop.deliveries().empty());
}

// Older versions do not write whether the sender may be told, and here is none.
TEST_F(OutMailTest, AnOldFileWithoutASenderIsTriedAgain) {
    changeOutMail([](OutMailSettings& settings) {
        settings.useSendWarningMails = true;
        settings.sendWarningMailsAfterMins = 60;
    });
    start();
    nextHop.answer("x@far.org", "450 Not now");
    ASSERT_EQ(queue({"x@far.org"}, ""), OutMail::Queued::yes);
    EXPECT_TRUE(hasTried(1));
    outMail.deinit();
    std::string text = onlyStatus();
    ASSERT_TRUE(containsText(text, "tellssender=0\r\n"));
    replaceAll(text, "tellssender=0\r\n", "");
    for (const std::string& name : listQueue())
        if (name.ends_with(".ini")) (void)platform::replaceFile(queueFile(name), text);
    later(70);
    EXPECT_TRUE(hasTried(2));
    EXPECT_EQ(intake.count(), 0u);
}

TEST_F(OutMailTest, DeletesItsContents) {
    start();
    nextHop.answer("x@far.org", "450 Not now");
    for (int i = 0; i < 3; ++i) ASSERT_EQ(queue({"x@far.org"}), OutMail::Queued::yes);
    EXPECT_TRUE(hasTried(3));
    const auto emptied = outMail.deleteQueueContents();
    ASSERT_TRUE(emptied.status);
    EXPECT_EQ(emptied.messages, 3u);
    EXPECT_TRUE(listQueue().empty());
    EXPECT_EQ(outMail.queuedCount(), 0u);
    EXPECT_TRUE(outMail.isInitialised());
    const std::string log = logOf("outmail");
    for (const char* text : {"Temporarily disabled.", "3 emails.", "Re-initialised."})
        EXPECT_TRUE(containsText(log, text)) << log;
}

TEST_F(OutMailTest, SignsForDomainsThatWishIt) {
    (void)platform::makeFolder(emails.folder() / "config\\dkim");
    const auto put = [&](std::string_view domain, bool enabled) {
        changeOutMail([&](OutMailSettings& settings) {
            settings.dkim.clear();
            EXPECT_TRUE(settings.dkim.add({enabled, std::string(domain), "key"}));
        });
    };
    put("a.com", false);
    ASSERT_EQ(queue({"x@far.org"}), OutMail::Queued::yes);
    EXPECT_FALSE(containsText(logOf("outmail"), "DKIM"));
    put("A.com", true);
    ASSERT_EQ(queue({"x@far.org"}), OutMail::Queued::yes);
    EXPECT_TRUE(containsText(logOf("outmail"), "Failed: Action=[Add DKIM Header Line], Details=[Failed to load DKIM"));
    ASSERT_EQ(SSLCertificateControl::generateRsaKey("A.com", "config\\dkim\\", ".pem", 1024), "");
    ASSERT_EQ(queue({"x@far.org"}), OutMail::Queued::yes);
    const EmailPtr strangers = makeMail({"x@far.org"}), listCopy = makeMail({"x@far.org"});
    strangers->setSenderTrusted(false);
    EmailEnvelope envelope = listCopy->getEnvelope();
    envelope.isListCopy = envelope.isStrangersText = true;
    listCopy->setEnvelope(envelope);
    for (const EmailPtr& forged : {std::cref(strangers), std::cref(listCopy)})
        ASSERT_EQ(outMail.addToQueue(*forged), OutMail::Queued::yes);
    // An answer has no sender on its envelope, nor has what somebody else sends so.
    MailCreator answer;
    answer.addTo(EmailAddress("x@far.org"));
    answer.setFrom(EmailAddress("ann@a.com"), false);
    ASSERT_EQ(outMail.addToQueue(**answer.createEmail(true, {})), OutMail::Queued::yes);
    ASSERT_EQ(queue({"x@far.org"}, ""), OutMail::Queued::yes);
    const EmailPtr receipt = makeMail({"x@far.org"}, "");
    receipt->setLogin(EmailAddress("ann@a.com"));
    ASSERT_EQ(outMail.addToQueue(*receipt), OutMail::Queued::yes);
    start();
    EXPECT_TRUE(waitUntil([&] { return listQueue().empty(); }));
    EXPECT_EQ(std::ranges::count_if(nextHop.deliveries(),
                                    [](const auto& one) { return one.text.starts_with("DKIM-Signature: "); }),
              3)
        << logOf("outmail");
}

}  // namespace
}  // namespace ovx
