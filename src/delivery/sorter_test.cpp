#include "delivery/sorter.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <latch>

#include "accounts/lists/mailing_list.h"
#include "core/files/lock_file.h"
#include "core/text/strings.h"
#include "testing/delivery/test_delivery.h"
#include "testing/full_disk.h"

namespace ovx {
namespace {

// Both kinds of filters; a test says what they do.
struct TestFilters : EmailFiltering, EmailScanning {
    std::function<FilterResult(EmailPtr&, std::vector<EmailPtr>&)> content, antivirus;
    std::function<std::vector<EmailPtr>(Email&)> part;

    FilterResult filterEmail(EmailPtr& mail, std::vector<EmailPtr>& newMails, std::vector<EmailPtr>& parts) override {
        note("content ");
        if (part) parts = part(*mail);
        return content ? content(mail, newMails) : FilterResult::passed;
    }
    bool hasScanners() const override { return true; }
    FilterResult scanEmail(EmailPtr& mail, std::vector<EmailPtr>& newMails, Circumstances circumstances) override {
        note(circumstances.noLocalRecipient ? "scan-remote " : circumstances.isLastTry ? "scan-last " : "scan ");
        return antivirus ? antivirus(mail, newMails) : FilterResult::passed;
    }
    std::string takeCalls() {
        const std::scoped_lock hold(lock_);
        return std::exchange(calls_, {});
    }

private:
    void note(const char* call) {
        const std::scoped_lock hold(lock_);
        calls_ += call;
    }
    std::mutex lock_;
    std::string calls_;
};

class SorterTest : public ::testing::Test, protected TestDelivery {
protected:
    SorterTest() {
        sorter.setBaseFolder(config());
        serverLog.setBaseName(config() + "logs\\server_");
        sorter.setLog(Logging(serverLog, systems.messages));
    }
    void start() {
        ASSERT_TRUE(outMail.init());
        ASSERT_TRUE(sorter.init());
        ASSERT_TRUE(returns.init());
    }
    bool submit(EmailPtr mail, bool filter = false) { return sorter.addEmail("SMTP", filter, std::move(mail)); }
    // Nothing is left on its way.
    bool isQuiet() const { return listSpool().empty() && listQueue().empty(); }
    // However far the clock is pushed while a test waits.
    void neverGiveUp() {
        changeOutMail([](OutMailSettings& settings) { settings.queueLifeMins = 10'000'000; });
    }
    bool logGets(std::string_view text) {
        return waitUntil([&] { return containsText(logOf("server"), text); });
    }
    bool isQuietLater() {
        return waitUntil([&] { return later(1), isQuiet(); });
    }
    // As if the process had ended right after the answer.
    std::string leaveInSpool(const EmailPtr& mail, const SortingRecord& record = {}) {
        const std::string root = config();
        AcceptedMailSpool spool(root);
        return root + "accepted\\" + spool.add({{mail.get(), &record}})->at(0).name();
    }
    void later(int minutes) {
        clock.advance(std::chrono::minutes(minutes));
        (void)sorter.init();
        (void)outMail.init();
    }

    platform::ClockShift clock{std::chrono::milliseconds(0)};
    LogFile serverLog;
    TestFilters filters;
    Sorter sorter{systems, outMail, filters, filters};
    OutMailReturns returns{systems, sorter, outMail};
};

TEST_F(SorterTest, EveryRecipientIsServed) {
    start();
    ASSERT_TRUE(submit(makeMail({"ann@a.com", "x@far.org", "bob@a.com", "y@far.org"})));
    EXPECT_TRUE(waitUntil([&] { return isQuiet(); }));
    EXPECT_EQ(inbox("ann").size(), 1u);
    EXPECT_EQ(inbox("bob"), inbox("ann"));
    EXPECT_EQ(nextHop.recipients(), "x@far.org y@far.org ");
    EXPECT_EQ(nextHop.deliveries()[0].text, inbox("ann")[0]);
    EXPECT_EQ(filters.takeCalls(), "");
}

TEST_F(SorterTest, WhoeverGetsNothingLeavesANotice) {
    changeOutMail([](OutMailSettings& settings) { settings.enabled = false; });
    start();
    ASSERT_TRUE(submit(makeMail({"x@far.org", "nobody@a.com", "y@far.org"})));
    ASSERT_TRUE(submit(makeMail({"z@far.org"}, "")));  // it waits: somebody may switch the service on
    EXPECT_TRUE(waitUntil([&] { return later(60), isQuiet(); }));
    EXPECT_TRUE(logGets("From=, To=z@far.org: The Outgoing Email service is not enabled. Nobody is told."));
    const auto notices = inbox("ann");
    ASSERT_EQ(notices.size(), 2u);
    const std::string all = notices[0] + notices[1];
    EXPECT_NE(all.find("x@far.org - The Outgoing Email service is not enabled.\r\n"
                       "y@far.org - The Outgoing Email service is not enabled.\r\n"),
              std::string::npos)
        << all;
    EXPECT_NE(all.find("nobody@a.com - Account is not local, relaying disallowed."), std::string::npos) << all;

    // A full queue returns nothing, however long it is full.
    changeOutMail([](OutMailSettings& settings) {
        settings.enabled = true;
        settings.maxQueueSize = 0;
    });
    ASSERT_TRUE(submit(makeMail({"x@far.org"})));
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(waitUntil([&] { return listSpool().size() == 1; }));
        later(10 * 24 * 60);
    }
    EXPECT_EQ(inbox("ann").size(), 2u);
    changeOutMail([](OutMailSettings& settings) { settings.maxQueueSize = 10; });
    EXPECT_TRUE(isQuietLater());
    EXPECT_EQ(nextHop.recipients(), "x@far.org ");
}

TEST_F(SorterTest, FiltersSeeWhatWasHandedInAndNothingElse) {
    change([](MailServerSettings& settings) { settings.performAntivirusFilterFirst = true; });
    start();
    filters.content = [&](EmailPtr&, std::vector<EmailPtr>& newMails) {
        newMails.push_back(makeMail({"bob@a.com"}, "", "A copy"));
        return FilterResult::passed;
    };
    ASSERT_TRUE(submit(makeMail({"ann@a.com"}), true));
    ASSERT_TRUE(submit(makeMail({"x@far.org"}), false));
    EXPECT_TRUE(waitUntil([&] { return isQuiet(); }));
    EXPECT_EQ(filters.takeCalls(), "scan content ");
    EXPECT_EQ(inbox("ann").size(), 1u);
    EXPECT_EQ(inbox("bob").size(), 1u);

    filters.antivirus = [](EmailPtr& mail, std::vector<EmailPtr>&) {
        mail.reset();
        return FilterResult::dropped;
    };
    ASSERT_TRUE(submit(makeMail({"x@far.org"}), true));
    EXPECT_TRUE(waitUntil([&] { return isQuiet(); }));
    EXPECT_EQ(filters.takeCalls(), "scan-remote ");
    EXPECT_EQ(nextHop.recipients(), "x@far.org ");

    User bob = *registry.findUser("bob", "a.com");  // his mail is scanned now, and he may read it later
    bob.enabled = false;
    registry.putUser("a.com", bob);
    load();
    ASSERT_TRUE(submit(makeMail({"bob@a.com"}), true));
    EXPECT_TRUE(waitUntil([&] { return isQuiet(); }));
    EXPECT_EQ(filters.takeCalls(), "scan ");
}

// Each part has its own way from then on: none waits for another, and none begins anew because of another.
TEST_F(SorterTest, PartsOfAMailAreAllThereOrNone) {
    neverGiveUp();
    filters.part = [](Email& mail) {
        std::vector<EmailPtr> parts;
        parts.push_back(mail.takeOut({false, true, false}));
        parts.back()->setDeliveryFolder("Sent");
        return parts;
    };
    filters.antivirus = [](EmailPtr& mail, std::vector<EmailPtr>&) {
        return mail->getRecipient(0).getAddress() == "bob@a.com" ? FilterResult::notNow : FilterResult::passed;
    };
    start();
    ASSERT_TRUE(submit(makeMail({"ann@a.com", "bob@a.com", "x@far.org"}), true));
    EXPECT_TRUE(waitUntil([&] { return nextHop.recipients() == "x@far.org " && listSpool().size() == 1; }));
    EXPECT_EQ(inbox("ann").size(), 1u);
    sorter.deinit();
    filters.antivirus = nullptr;
    filters.takeCalls();
    ASSERT_TRUE(sorter.init());
    EXPECT_TRUE(isQuietLater());
    EXPECT_EQ(filters.takeCalls(), "scan ");
    EXPECT_EQ(inbox("ann").size(), 1u);
    EXPECT_EQ((*accounts.openAccount("TEST", "bob", "a.com", false))->viewDirectory("TEST", "Sent")->getCount(), 1u);

    // As if the process had ended before the last of them was safe, and right after.
    const std::string root = config();
    for (const bool isLastSafe : {false, true}) {
        AcceptedMailSpool spool(root);
        const EmailPtr one = makeMail({"ann@a.com"}), other = makeMail({"bob@a.com"});
        SortingRecord record;
        record.stage = SortingStage::contentChecked;
        auto whole = spool.add({{one.get(), &record}});
        ASSERT_TRUE(whole);
        const std::string file = root + "accepted\\" + whole->at(0).name();
        const auto text = platform::readFile(file);
        ASSERT_TRUE(spool.divide(whole->at(0), {{one.get(), &record}, {other.get(), &record}}));
        ASSERT_TRUE(isLastSafe || platform::replaceFile(file, *text));
        AcceptedMailSpool next(root);
        auto all = next.takeAll();
        ASSERT_EQ(all->size(), isLastSafe ? 2u : 1u);
        EXPECT_EQ(listSpool().size(), all->size());
        for (auto& place : *all) next.remove(std::move(place));
    }
}

TEST_F(SorterTest, AFilterWithoutTimeIsAskedAgainAndNoOther) {
    neverGiveUp();
    start();
    filters.content = [](EmailPtr& mail, std::vector<EmailPtr>& newMails) {
        newMails.push_back(makeMail({"bob@a.com"}, "", "A copy"));
        mail = makeMail({"ann@a.com"}, "ann@a.com", "Changed");
        return FilterResult::passed;
    };
    std::atomic<int> busy = 2;
    filters.antivirus = [&](EmailPtr& mail, std::vector<EmailPtr>&) {
        if (busy-- > 0) mail->clearRecipients();
        return mail->getRecipientCount() == 0 ? FilterResult::notNow : FilterResult::passed;
    };
    ASSERT_TRUE(submit(makeMail({"ann@a.com"}), true));
    EXPECT_TRUE(waitUntil([&] { return busy == 1; }));
    EXPECT_EQ(inbox("ann").size(), 0u);
    EXPECT_TRUE(isQuietLater());
    EXPECT_EQ(filters.takeCalls(), "content scan scan scan ");
    ASSERT_EQ(inbox("ann").size(), 1u);
    EXPECT_TRUE(containsText(inbox("ann")[0], "Changed"));
    EXPECT_EQ(inbox("bob").size(), 1u);
}

TEST_F(SorterTest, AFilterThatNeverHasTimeEndsWithANotice) {
    start();
    for (const bool changesText : {false, true}) {
        filters.antivirus = [&](EmailPtr& mail, std::vector<EmailPtr>&) {
            EXPECT_EQ(mail->getReader().getDecodedSubject(), "Hello");
            if (changesText) mail = makeMail({"x@far.org"}, "", "Half done");
            return FilterResult::notNow;
        };
        ASSERT_TRUE(submit(makeMail({"bob@a.com"}), true));
        EXPECT_TRUE(waitUntil([&] { return later(60), inbox("ann").size() == 1u + changesText && isQuiet(); }));
        EXPECT_TRUE(containsText(inbox("ann").back(), "bob@a.com - General account error."));
        EXPECT_TRUE(filters.takeCalls().ends_with(" scan-last "));  // once, and nothing behind it
    }
    EXPECT_EQ(inbox("bob").size(), 0u);
    EXPECT_TRUE(logGets("From=ann@a.com, To=bob@a.com: General account error. Given up after many tries."));
}

TEST_F(SorterTest, ABusyMailboxHoldsUpNobodyElse) {
    neverGiveUp();
    change([](MailServerSettings& settings) { settings.useMailLoopProtection = false; });
    start();
    ASSERT_EQ(inbox("bob").size(), 0u);
    LockFileGateway backup(registry.findUser("bob", "a.com")->dir + "sync");
    ASSERT_TRUE(backup.acquire(std::chrono::seconds(10)));
    for (int i = 0; i < 110; ++i) ASSERT_TRUE(submit(makeMail({"bob@a.com"}, "x@far.org")));
    ASSERT_TRUE(submit(makeMail({"ann@a.com"})));
    EXPECT_TRUE(waitUntil([&] { return inbox("ann").size() == 1; }));
    backup.release();
    EXPECT_TRUE(isQuietLater());
    EXPECT_EQ(inbox("bob").size(), 110u);
}

// The process ended when they were in the mailbox and still in the spool, each at another stage.
TEST_F(SorterTest, WhatArrivedBeforeACrashDoesNotComeAgainToAMailboxThatWasBusySince) {
    neverGiveUp();
    constexpr SortingStage stages[] = {SortingStage::accepted, SortingStage::described, SortingStage::filtered};
    std::vector<EmailPtr> made;
    for (const SortingStage stage : stages) {
        const EmailPtr mail = makeMail({"ann@a.com"});
        (void)leaveInSpool(mail, {.source = "SMTP", .stage = stage});
        accounts.deliverLocal("SORTER", *mail, made);
    }
    accounts.deliverLocal("SORTER", *makeMail({"ann@a.com"}), made);
    ASSERT_EQ(inbox("ann").size(), 4u);
    LockFileGateway backup(registry.findUser("ann", "a.com")->dir + "sync");
    ASSERT_TRUE(backup.acquire(std::chrono::seconds(10)));
    const auto allHaveMetIt = [&] {
        return std::ranges::none_of(listSpool(), [&](const std::string& name) {
            return containsText(platform::readFile(config() + "accepted\\" + name).value_or(""), "failingsince=0\r");
        });
    };
    for (int i = 0; i < 2; ++i) {
        start();
        EXPECT_TRUE(waitUntil([&] { return later(1), allHaveMetIt(); }));
        sorter.deinit();
    }
    backup.release();
    start();
    EXPECT_TRUE(isQuietLater());
    EXPECT_EQ(inbox("ann").size(), 4u);
}

TEST_F(SorterTest, WhatCannotBeLookedAtStaysAndIsTriedAgain) {
    const std::string path = leaveInSpool(makeMail({"ann@a.com"}));
    platform::File holder(path, platform::File::Open::write);
    {
        const UnreachableFolder away(config() + "accepted");
        start();
        EXPECT_TRUE(logGets("Action=[Load Accepted Emails], Details=[too many levels of symbolic links]"));
    }
    later(1);
    EXPECT_TRUE(logGets(".mail: locked by somebody else]"));
    holder.close();
    EXPECT_TRUE(isQuietLater());
    EXPECT_EQ(inbox("ann").size(), 1u);
}

TEST_F(SorterTest, MailWaitsForAQueueThatCannotBeRead) {
    ASSERT_EQ(outMail.addToQueue(*makeMail({"x@far.org"})), OutMail::Queued::yes);
    {
        const UnreachableFolder away(config() + "outmail");
        start();
        EXPECT_FALSE(outMail.deleteQueueContents().status);
    }
    EXPECT_TRUE(containsText(logOf("outmail"), "Action=[Load Queue Contents], Details=[too many levels"));
    EXPECT_TRUE(isQuietLater());
    EXPECT_EQ(nextHop.recipients(), "x@far.org ");

    // Nor is a service off whose settings nobody has seen.
    OutMail unknown(systems, nextHop.maker());
    unknown.setBaseFolder(config());
    const UnreachableFolder away(config() + "outmail.ini");
    EXPECT_FALSE(unknown.loadSettings());
    EXPECT_EQ(unknown.addToQueue(*makeMail({"x@far.org"})), OutMail::Queued::notNow);
}

TEST_F(SorterTest, AResistingMailboxIsTriedAgainAloneAndGivenUpInTheEnd) {
    // A file where the folder should be: the disk refuses.
    User bob = *registry.findUser("bob", "a.com");
    bob.setDir(file("taken\\bob"));
    registry.putUser("a.com", bob);
    load();
    ASSERT_TRUE(platform::removeFolder(file("taken")));
    write("taken", "no folder");
    start();
    for (const char* subject : {"First", "Second"}) {
        ASSERT_TRUE(submit(makeMail({"ann@a.com", "bob@a.com", "x@far.org"}, "ann@a.com", subject), true));
        EXPECT_TRUE(waitUntil([&] { return listSpool().size() == 1 && listQueue().empty(); }));
        if (containsText(subject, "Second")) break;
        ASSERT_TRUE(platform::removeFile(file("taken")) && platform::makeFolder(file("taken")));
        EXPECT_TRUE(waitUntil([&] {
            later(1);
            return isQuiet();
        }));
        EXPECT_EQ(inbox("bob").size(), 1u);
        EXPECT_EQ(inbox("ann").size(), 1u);
        EXPECT_EQ(nextHop.recipients(), "x@far.org ");
        EXPECT_EQ(filters.takeCalls(), "content scan ");
        std::filesystem::remove_all(platform::nativePath(file("taken")));
        write("taken", "no folder");
        accounts.closeIdleAccounts();
    }
    EXPECT_TRUE(waitUntil([&] {
        later(60);
        return isQuiet();
    }));
    ASSERT_EQ(inbox("ann").size(), 3u);
    EXPECT_NE(inbox("ann")[2].find("bob@a.com - General account error.\r\n"), std::string::npos);
}

TEST_F(SorterTest, WhatWasAcceptedIsTakenUpAtTheNextStart) {
    start();
    returns.deinit();
    sorter.deinit();
    {
        // As if the process had ended right after the answer: the mail is known to its file alone.
        std::string root = config();
        AcceptedMailSpool spool(root);
        const EmailPtr mail = makeMail({"ann@a.com"});
        mail->setDeliveryFolder("Inbox");
        mail->setSPFResult(SPFResult::pass);
        mail->fromPersonalData().description = "Two\r\nlines";
        SortingRecord record;
        record.source = "SMTP";
        const auto places = spool.add({{mail.get(), &record}});
        ASSERT_TRUE(places);
        const auto loaded = spool.load(places->at(0));
        ASSERT_TRUE(loaded.mail);
        EXPECT_EQ(loaded.record, record);
        EXPECT_EQ(loaded.mail->getEnvelope(), mail->getEnvelope());
        EXPECT_EQ(loaded.mail->fromPersonalData(), mail->fromPersonalData());
        EXPECT_EQ(loaded.mail->getUniqueId(), mail->getUniqueId());
        EXPECT_EQ(loaded.mail->getRemoteIp(), mail->getRemoteIp());
        EXPECT_EQ(TestEmails::textOf(*loaded.mail), TestEmails::textOf(*mail));
    }
    ASSERT_TRUE(platform::replaceFile(config() + "accepted\\half.mail", "-"));
    ASSERT_TRUE(platform::replaceFile(config() + "accepted\\bad.mail", "1 nothing of the kind"));
    ASSERT_TRUE(sorter.init());
    EXPECT_TRUE(waitUntil([&] { return listSpool() == std::vector<std::string>{"bad.mail.damaged"}; }));
    EXPECT_EQ(inbox("ann").size(), 1u);
}

TEST_F(SorterTest, WhoeverHandsMailInHasItNotedAlsoAfterAKill) {
    const std::string notes = config() + "notes";
    const auto makeNotedMail = [&](std::string_view text, std::uint64_t size) {
        EmailPtr mail = makeMail({"ann@a.com"});
        mail->setNoteOnceSafe({notes, size, std::string(text)});
        return mail;
    };
    EXPECT_FALSE(submit(makeNotedMail("No such file.", 0)));
    ASSERT_TRUE(platform::replaceFile(notes, "First.\r\n"));
    leaveInSpool(makeNotedMail("Second.\r\n", 8));
    leaveInSpool(makeNotedMail("It has been written, and the file went on.\r\n", 5));
    start();
    EXPECT_TRUE(submit(makeNotedMail("Third.\r\n", 17)));
    EXPECT_EQ(platform::readFile(notes), "First.\r\nSecond.\r\nThird.\r\n");
    EXPECT_TRUE(waitUntil([&] { return isQuiet(); }));
    EXPECT_EQ(inbox("ann").size(), 3u);
}

TEST_F(SorterTest, OnlyAMailThatItselfEndsTheProcessIsSetAside) {
    SortingRecord record;
    record.filter = true;
    leaveInSpool(makeMail({"ann@a.com"}, "ann@a.com", "Innocent"), record);
    leaveInSpool(makeMail({"bob@a.com", "x@far.org"}, "ann@a.com", "Poison"), record);
    // Both are under way at every end: ten kills from outside, then three crashes.
    for (int life = 0; life < 13; ++life) {
        const pid_t server = ::fork();
        if (server == 0) {
            const rlimit noDump{};
            ::setrlimit(RLIMIT_CORE, &noDump);
            std::latch both(2);
            filters.content = [&](EmailPtr& mail, std::vector<EmailPtr>&) {
                both.arrive_and_wait();
                if (mail->getReader().getDecodedSubject() == "Poison") ::raise(life < 10 ? SIGKILL : SIGABRT);
                while (true) ::pause();
                return FilterResult::passed;
            };
            (void)waitUntil([&] { return later(1), false; });
            ::_exit(0);
        }
        int status = 0;
        ASSERT_EQ(::waitpid(server, &status, 0), server);
        ASSERT_NE(status, 0);
    }
    EXPECT_TRUE(waitUntil([&] { return later(1), listSpool().size() == 1 && listSpool()[0].ends_with(".damaged"); }));
    EXPECT_EQ(inbox("ann").size(), 1u);
    EXPECT_EQ(inbox("bob").size(), 0u);
    EXPECT_TRUE(logGets("From=ann@a.com, To=bob@a.com;x@far.org: Its routing has crashed again and again."));
}

TEST_F(SorterTest, MailsThatCauseEachOtherComeToAnEnd) {
    change([](MailServerSettings& settings) { settings.useMailLoopProtection = false; });
    // A list with another as its member.
    const auto putList = [&](std::string_view name, std::string_view member) {
        MailingListSettings settings;
        settings.enabled = true;
        settings.name = name;
        settings.file = file(std::string(name) + ".ini");
        settings.triggerText = "";
        settings.maxTriggersPerDay = 100'000;
        settings.useSMTPSender = true;
        registry.putMailingList("a.com", settings);
        MailingList list(settings);
        EXPECT_TRUE(list.addAddress(EmailAddress(member)));
        EXPECT_TRUE(list.saveState());
    };
    putList("one", "two@a.com");
    putList("two", "bob@a.com");
    load();
    const auto countTriggers = [&] {
        return accounts.getMailingList("one", "a.com")->getToday().triggerCount +
               accounts.getMailingList("two", "a.com")->getToday().triggerCount;
    };
    // Not until all is quiet: a look at a folder can miss the mail that takes another's place.
    SortingRecord deep;
    deep.depth = 200;
    leaveInSpool(makeMail({"one@a.com"}), deep);
    start();
    EXPECT_TRUE(logGets("Too many messages caused each other."));
    EXPECT_EQ(countTriggers(), 2u);
    EXPECT_TRUE(inbox("bob").empty());

    sorter.deinit();
    SortingRecord fertile;
    fertile.generated = 20'000;
    leaveInSpool(makeMail({"one@a.com"}), fertile);
    ASSERT_TRUE(sorter.init());
    EXPECT_TRUE(logGets("caused more than 20000 others."));
    EXPECT_EQ(countTriggers(), 2u + 2u);
}

TEST_F(SorterTest, AFullDiskLosesNothing) {
    neverGiveUp();
    start();
    EmailPtr refused = makeMail({"ann@a.com"}), accepted = makeMail({"ann@a.com", "x@far.org"});
    std::atomic<bool> isFull = false;
    std::unique_ptr<FullDisk> disk;
    filters.content = [&](EmailPtr&, std::vector<EmailPtr>&) {
        disk = std::make_unique<FullDisk>();
        isFull = true;
        return FilterResult::passed;
    };
    ASSERT_TRUE(submit(std::move(accepted), true));  // full from the moment of its delivery on
    EXPECT_TRUE(waitUntil([&] { return isFull.load(); }));
    EXPECT_FALSE(submit(std::move(refused)));
    filters.content = nullptr;
    disk.reset();
    EXPECT_TRUE(waitUntil([&] {
        later(1);
        return isQuiet();
    }));
    EXPECT_EQ(inbox("ann").size(), 1u);
    EXPECT_EQ(nextHop.recipients(), "x@far.org ");
}

TEST_F(SorterTest, AStrangersMailStaysWithWhoeverRedirectsItInVain) {
    start();
    redirect("ann", "x@far.org");
    nextHop.answer("x@far.org", "550 Not for me");
    const auto submitStrangers = [&] {
        EmailPtr mail = makeMail({"ann@a.com", "bob@a.com"}, "eve@other.org");
        mail->setSenderTrusted(false);
        ASSERT_TRUE(submit(std::move(mail)));
    };
    submitStrangers();
    EXPECT_TRUE(waitUntil([&] { return inbox("ann").size() == 1 && isQuiet(); }));
    EXPECT_EQ(nextHop.attempts(), 1u);
    changeOutMail([](OutMailSettings& settings) { settings.enabled = false; });
    submitStrangers();
    EXPECT_TRUE(isQuietLater());
    EXPECT_EQ(inbox("ann").size(), 2u);
    EXPECT_EQ(inbox("bob").size(), 2u);

    redirect("ann", "gone@a.com");
    submitStrangers();
    EXPECT_TRUE(waitUntil([&] { return inbox("ann").size() == 3 && isQuiet(); }));
}

TEST_F(SorterTest, WhatATargetRefusesComesBackToWhoeverRedirectedIt) {
    changeOutMail([](OutMailSettings& settings) { settings.useSendFailureMails = false; });
    start();
    redirect("ann", "x@far.org");
    redirect("bob", "y@far.org");
    nextHop.answer("x@far.org", "550 Not for me");
    for (const char* sender : {"eve@other.org", ""}) {
        EmailPtr mail = makeMail({"ann@a.com", "bob@a.com"}, sender);
        ASSERT_TRUE(submit(std::move(mail)));
    }
    EXPECT_TRUE(waitUntil([&] { return inbox("ann").size() == 2 && isQuiet(); }));
    EXPECT_EQ(inbox("bob").size(), 0u);
    EXPECT_EQ(nextHop.recipients(), "y@far.org y@far.org ");
}

TEST_F(SorterTest, ScansLeaveRoomForOtherMail) {
    change([](MailServerSettings& settings) { settings.useMailLoopProtection = false; });
    start();
    platform::WakeUp go;
    filters.antivirus = [&](EmailPtr&, std::vector<EmailPtr>&) {
        platform::waitForAny({&go});
        return FilterResult::passed;
    };
    for (int i = 0; i < 110; ++i) ASSERT_TRUE(submit(makeMail({"bob@a.com"}), true));
    ASSERT_TRUE(submit(makeMail({"ann@a.com"})));
    EXPECT_TRUE(waitUntil([&] { return inbox("ann").size() == 1; }));
    EXPECT_EQ(inbox("bob").size(), 0u);
    go.set();
    EXPECT_TRUE(waitUntil([&] { return isQuiet(); }));
    EXPECT_EQ(inbox("bob").size(), 110u);
}

TEST_F(SorterTest, AFullSorterThatStopsRefuses) {
    start();
    platform::WakeUp go;
    filters.content = [&](EmailPtr&, std::vector<EmailPtr>&) {
        platform::waitForAny({&go});
        return FilterResult::passed;
    };
    for (int i = 0; i < 100; ++i) ASSERT_TRUE(submit(makeMail({"ann@a.com"}, "", std::to_string(i)), true));
    std::thread stopper([&] { sorter.requestStop(); });
    EXPECT_FALSE(submit(makeMail({"ann@a.com"})));
    stopper.join();
    go.set();
    EXPECT_TRUE(sorter.init());  // what has met a busy mailbox waits until then
    EXPECT_TRUE(waitUntil([&] { return isQuiet(); }));
    EXPECT_EQ(inbox("ann").size(), 100u);
}

}  // namespace
}  // namespace ovx
