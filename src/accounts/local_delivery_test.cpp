#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <functional>

#include "accounts/edit_session.h"
#include "accounts/lists/mailing_list.h"
#include "core/files/folders.h"
#include "platform/clock.h"
#include "platform/random.h"
#include "records/store/redirection.h"
#include "store/hurry.h"
#include "testing/accounts/test_accounts.h"

namespace ovx {
namespace {

class AccountsDelivery : public ::testing::Test, protected TestAccounts {
protected:
    AccountsDelivery() {
        domain("a.com");
        user("ann", "a.com");
        user("bob", "a.com");
        registry.aliases.add({"info", "x.com", "ann", "a.com"});
    }
    EmailPtr make(std::initializer_list<const char*> recipients, const char* sender = "eve@far.org",
                  bool trusted = true) {
        EmailPtr mail = TestEmails::make("From: Eve <eve@far.org>\nSubject: Hello\n\nHow are you?", trusted);
        mail->setEnvelopeSender(EmailAddress(sender));
        for (const char* recipient : recipients) (void)mail->addRecipient(EmailAddress(recipient), 100, false);
        return mail;
    }
    template <class Addresses>
    static std::string join(const Addresses& list) {
        std::string all;
        for (const EmailAddress& address : list) all += address.getAddress() + " ";
        return all;
    }
    // As the sorter does; answers who waits.
    std::string deliver(Email& mail, Accounts& by) {
        const auto unserved = by.deliverLocal("SMTP", mail, made);
        return join(settle(mail, unserved, systems, Logging(log, systems.messages), made));
    }
    std::string deliver(Email& mail) { return deliver(mail, accounts); }
    std::size_t count(std::string_view user, std::string_view folder = "Inbox") {
        auto account = accounts.openAccount("TEST", user, "a.com", false);
        auto listing = (*account)->viewDirectory("TEST", folder);
        return listing ? listing->getCount() : 999;
    }
    std::vector<EmailPtr> made;
};

TEST_F(AccountsDelivery, ServesLocalRecipientsAndLeavesTheOthers) {
    Domain backup = domain("backup.com", DomainMode::backup), moved = domain("moved.com", DomainMode::alias);
    moved.convertDomain = "backup.com";
    registry.putDomain(moved);
    load();
    EmailPtr mail = make({"bob@a.com", "far@far.org", "INFO@x.com", "who@a.com", "x@moved.com", "nor@a.com"});
    mail->setLearned({.asNonSpam = true});
    EXPECT_EQ(deliver(*mail), "");
    int learned = 0;  // it was once, so one copy says so
    for (const auto* user : {"ann", "bob"})
        (*accounts.openAccount("TEST", user, "a.com", false))
            ->viewDirectory("TEST", "Inbox")
            ->mails()
            .each([&](auto& m) { learned += bool(m.flags.learned()); });
    EXPECT_EQ(learned, 1);
    EXPECT_EQ(join(mail->getRecipients()), "far@far.org x@backup.com ");
    EXPECT_EQ(count("ann"), 1u);
    EXPECT_EQ(count("bob"), 1u);

    ASSERT_EQ(made.size(), 1u);  // one notice for all who got nothing
    EXPECT_EQ(join(made[0]->getRecipients()), "eve@far.org ");
    EXPECT_TRUE(made[0]->getEnvelopeSender().empty());
    const std::string text = TestEmails::textOf(*made[0]);
    EXPECT_NE(text.find("who@a.com - Account is not local, relaying disallowed.\r\n"
                        "nor@a.com - Account is not local, relaying disallowed.\r\n"),
              std::string::npos)
        << text;

    made.clear();
    for (EmailPtr& quiet : std::array{make({"who@a.com"}, ""), make({"who@a.com"}, "eve@far.org", false)}) {
        EXPECT_EQ(deliver(*quiet), "");
        EXPECT_EQ(quiet->getRecipientCount() + made.size(), 0u);
    }
}

TEST_F(AccountsDelivery, WhatFailsForNowIsTriedAgain) {
    // A file where the folder should be: the disk refuses.
    User bob = *registry.findUser("bob", "a.com");
    bob.setDir(file("taken\\bob"));
    registry.putUser("a.com", bob);
    load();
    ASSERT_TRUE(platform::removeFolder(file("taken")));
    write("taken", "no folder");
    EmailPtr mail = make({"ann@a.com", "bob@a.com", "far@far.org"});
    EXPECT_EQ(deliver(*mail), "bob@a.com ");
    EXPECT_EQ(join(mail->getRecipients()), "far@far.org ");
    EXPECT_TRUE(made.empty());

    ASSERT_TRUE(platform::removeFile(file("taken")) && platform::makeFolder(file("taken")));
    mail->clearRecipients();
    (void)mail->addRecipient(EmailAddress("bob@a.com"), 100, false);
    EXPECT_EQ(deliver(*mail), "");
    EXPECT_EQ(count("bob"), 1u);
    EXPECT_EQ(count("ann"), 1u);
}

TEST_F(AccountsDelivery, MailAndLoginsWaitUntilEveryFileWasRead) {
    load();
    for (std::size_t kind = 0; kind < recordKinds; ++kind) {
        const std::string_view name = textsOf(RecordKind(kind)).file;
        SCOPED_TRACE(name);
        Accounts fresh(systems);
        std::vector<MessageId> errors;
        {
            const UnreachableFolder shut(file(name));
            EXPECT_FALSE(fresh.load(errors));
        }
        EXPECT_FALSE(fresh.areUsersLoaded());
        EXPECT_EQ(fresh.logIn("TEST", "ann@a.com", "secret", true).error(), MessageId::accountAccessFailed);
        EXPECT_FALSE(fresh.checkSmtpAuth("ann@a.com", "secret", true));
        EmailPtr mail = make({"info@x.com", "who@a.com"});
        EXPECT_EQ(deliver(*mail, fresh), "info@x.com who@a.com ");
        EXPECT_EQ(mail->getRecipientCount() + made.size(), 0u);
        EXPECT_TRUE(fresh.load(errors));
        EXPECT_FALSE(fresh.lacksSomething());
    }
}

TEST_F(AccountsDelivery, ADiskThatIsNotMountedHoldsEverythingUp) {
    const std::string mounted = emails.folder() / "accounts", elsewhere = emails.folder() / "unmounted";
    const EmailAddress ann("ann@a.com");
    accounts.setBaseFolder(emails.folder().path());
    load();
    EmailPtr mail = make({"ann@a.com"});
    EXPECT_EQ(deliver(*mail), "");
    Accounts atNextStart(systems);
    atNextStart.setBaseFolder(emails.folder().path());

    ASSERT_TRUE(platform::moveFile(mounted, elsewhere));
    for (const bool hasMountPoint : {false, true}) {
        const std::string below = mounted + "\\notes.txt";
        ASSERT_TRUE(!hasMountPoint || (platform::makeFolder(mounted) && platform::replaceFile(below, "no accounts")));
        for (Accounts* server : {&accounts, &atNextStart}) {
            const std::vector<MessageId> notThere{MessageId::accountsDirectoryAccessFailed};
            std::vector<MessageId> errors;
            EXPECT_FALSE(server->load(errors));
            EXPECT_EQ(errors, notThere);
            EXPECT_FALSE(server->beginEdit(true, errors));
            EXPECT_EQ(server->wouldTake(ann).obstacle, Obstacle::passing);
            EXPECT_EQ(server->logIn("TEST", "ann@a.com", "secret", true).error(), MessageId::accountAccessFailed);
        }
        mail = make({"ann@a.com"});
        EXPECT_EQ(deliver(*mail), "ann@a.com ");
        (void)platform::removeFile(below);
        EXPECT_TRUE(platform::listNames(mounted).value_or({}).empty());
    }
    ASSERT_TRUE(platform::removeFolder(mounted));
    ASSERT_TRUE(platform::moveFile(elsewhere, mounted));
    std::vector<MessageId> errors;
    EXPECT_TRUE(atNextStart.load(errors));
    EXPECT_TRUE(atNextStart.logIn("TEST", "ann@a.com", "secret", true));
    EXPECT_EQ(count("ann"), 1u);

    change([&](MailServerSettings& settings) { settings.accountPath = FolderPath(emails.folder() / "nowhere"); });
    Accounts misled(systems);
    misled.setBaseFolder(emails.folder().path());
    EXPECT_FALSE(misled.load(errors));
    EXPECT_EQ(misled.wouldTake(ann).obstacle, Obstacle::passing);
    EXPECT_TRUE(platform::folderIsAbsent(emails.folder() / "nowhere"));
}

// It may be mounted on the very folder of one domain: an empty one is there without it.
TEST_F(AccountsDelivery, ADiskForOneDomainThatIsNotMountedHoldsItUp) {
    const std::string note = emails.folder() / "accountroot.txt", place = root() + "b.com\\";
    const std::string mounted = "/dev/shm/ovx test " + std::to_string(platform::randomBelow(1'000'000'000)) + "/";
    accounts.setBaseFolder(emails.folder().path());
    domain("b.com");
    user("eve", "b.com");
    user("far", "b.com");
    User far = *registry.findUser("far", "b.com");
    far.setDir(mounted);
    registry.putUser("b.com", far);
    load();
    EmailPtr mail = make({"eve@b.com", "far@b.com"});
    EXPECT_EQ(deliver(*mail), "");
    EXPECT_TRUE(deleteFolder(mounted));
    const std::string noted = platform::readFile(note).value_or("");
    EXPECT_EQ(containsText(noted, "\n\\dev\\shm\\\r\n"), platform::isMountPoint("/dev/shm")) << noted;

    const auto wasMounted = [&] { return platform::replaceFile(note, noted + place + "\r\n"); };
    ASSERT_TRUE(wasMounted());
    EXPECT_TRUE(accounts.wouldTake(EmailAddress("eve@b.com")));
    ASSERT_TRUE(platform::moveFile(place, root() + "elsewhere") && platform::makeFolder(place));
    EXPECT_FALSE(accounts.wouldTake(EmailAddress("eve@b.com")));
    EXPECT_TRUE(accounts.wouldTake(EmailAddress("ann@a.com")));
    EXPECT_EQ(accounts.logIn("TEST", "eve@b.com", "secret", true).error(), MessageId::accountAccessFailed);
    mail = make({"ann@a.com", "eve@b.com"});
    EXPECT_EQ(deliver(*mail), "eve@b.com ");
    EXPECT_TRUE(platform::listNames(place).value_or({"?"}).empty());
    ASSERT_TRUE(platform::removeFolder(place) && platform::moveFile(root() + "elsewhere", place));
    EXPECT_EQ(deliver(*mail), "");

    const std::string mailbox = place + "eve\\";  // or on a mailbox
    ASSERT_TRUE(platform::replaceFile(note, noted + mailbox + "\r\n"));
    ASSERT_TRUE(platform::moveFile(mailbox, root() + "elsewhere") && platform::makeFolder(mailbox));
    EXPECT_EQ(accounts.logIn("TEST", "eve@b.com", "secret", true).error(), MessageId::accountAccessFailed);
    EXPECT_FALSE(accounts.wouldTake(EmailAddress("eve@b.com")));
    EXPECT_EQ(deliver(*make({"eve@b.com"})), "eve@b.com ");
    EXPECT_TRUE(platform::folderIsAbsent(mailbox + "Inbox"));
}

// Somebody moves them to a larger disk. One mailbox stays behind, and one is nowhere.
TEST_F(AccountsDelivery, AccountsThatMoveKeepTheirMailboxes) {
    const std::string larger = emails.folder() / "larger\\", aside = emails.folder() / "aside",
                      note = emails.folder() / "accountroot.txt";
    accounts.setBaseFolder(emails.folder().path());
    user("gone", "a.com");
    MailingList list;
    list.settings.enabled = list.settings.useSMTPSender = true;
    list.settings.useOnlyMembersCanTrigger = false;
    list.settings.name = "all";
    list.settings.triggerText = {};
    list.settings.file = file("a.com\\all.ini");
    ASSERT_TRUE(list.addAddress(EmailAddress("ann@a.com")) && list.saveState());
    registry.putMailingList("a.com", list.settings);
    load();
    EXPECT_EQ(deliver(*make({"ann@a.com", "bob@a.com", "gone@a.com"})), "");

    ASSERT_TRUE(platform::moveFile(emails.folder() / "accounts", emails.folder() / "larger"));
    ASSERT_TRUE(platform::moveFile(larger + "a.com\\gone", aside));
    ASSERT_TRUE(createFolderPath(file("a.com")) && platform::moveFile(larger + "a.com\\bob", file("a.com\\bob")));
    change([&](MailServerSettings& settings) { settings.accountPath = FolderPath(larger); });
    for (const bool isAgain : {false, true}) {
        Accounts next(systems);
        next.setBaseFolder(emails.folder().path());
        std::vector<MessageId> errors;
        EXPECT_TRUE(next.load(errors));
        const auto registry = next.getRegistry();
        EXPECT_EQ(registry->findUser("ann", "a.com")->dir, larger + "a.com\\ann\\");
        EXPECT_EQ(registry->findUser("bob", "a.com")->dir, file("a.com\\bob\\"));
        EXPECT_EQ(registry->findMailingList("all", "a.com")->file.str(), larger + "a.com\\all.ini");
        EXPECT_EQ(registry->findDomain("a.com")->settings->dirs.join(), larger + "a.com\\");
        EXPECT_EQ(deliver(*make({"ann@a.com", "bob@a.com", "gone@a.com"}), next), "gone@a.com ");
        EXPECT_FALSE(next.wouldTake(EmailAddress("gone@a.com")));
        const auto ann = next.openAccount("TEST", "ann", "a.com", false);
        EXPECT_EQ((*ann)->viewDirectory("TEST", "Inbox")->getCount(), isAgain ? 3u : 2u);
    }

    // He gets a new one once his line is gone; and who is new has none to miss.
    std::string lines = platform::readFile(note).value_or("");
    const std::string his = "mailbox " + file("a.com\\gone\\") + "\r\n";
    ASSERT_TRUE(containsText(lines, his)) << lines;
    ASSERT_TRUE(platform::replaceFile(note, lines.erase(lines.find(his), his.size())));
    ASSERT_TRUE(createFolderPath(file("a.com")));
    Accounts last(systems);
    last.setBaseFolder(emails.folder().path());
    std::vector<MessageId> errors;
    EXPECT_TRUE(last.load(errors));
    EXPECT_EQ(deliver(*make({"gone@a.com"}), last), "");
}

// As those of a version that kept no note, when it is replaced in the same hour.
TEST_F(AccountsDelivery, AccountsFollowFromBesideTheSettingsWithoutANote) {
    load();
    EXPECT_EQ(deliver(*make({"ann@a.com"})), "");
    const std::string larger = emails.folder() / "larger\\";
    ASSERT_TRUE(platform::moveFile(emails.folder() / "accounts", emails.folder() / "larger"));
    change([&](MailServerSettings& settings) { settings.accountPath = FolderPath(larger); });
    Accounts next(systems);
    next.setBaseFolder(emails.folder().path());
    std::vector<MessageId> errors;
    EXPECT_TRUE(next.load(errors));
    EXPECT_EQ(next.getRegistry()->findUser("ann", "a.com")->dir, larger + "a.com\\ann\\");
}

TEST_F(AccountsDelivery, AMailboxThatIsMissingAtAStartIsNotMadeAnew) {
    accounts.setBaseFolder(emails.folder().path());
    domain("b.com");
    user("eve", "b.com");
    load();
    EXPECT_EQ(deliver(*make({"ann@a.com", "bob@a.com", "eve@b.com"})), "");
    ASSERT_TRUE(platform::moveFile(file("a.com\\bob"), file("aside")));
    ASSERT_TRUE(platform::moveFile(file("b.com"), file("b aside")) && platform::makeFolder(file("b.com")));
    write("b.com\\notes.txt", "below the mount point");
    Accounts next(systems);
    next.setBaseFolder(emails.folder().path());
    std::vector<MessageId> errors;
    EXPECT_TRUE(next.load(errors));
    EXPECT_EQ(deliver(*make({"ann@a.com", "bob@a.com", "eve@b.com"}), next), "bob@a.com eve@b.com ");
    EXPECT_EQ(next.logIn("TEST", "bob@a.com", "secret", true).error(), MessageId::accountAccessFailed);
    EXPECT_TRUE(platform::folderIsAbsent(file("a.com\\bob")) && platform::folderIsAbsent(file("b.com\\eve")));
    ASSERT_TRUE(platform::moveFile(file("aside"), file("a.com\\bob")));
    EXPECT_EQ(deliver(*make({"bob@a.com"}), next), "");
}

TEST_F(AccountsDelivery, NobodyOfABackupDomainIsRefusedByAListThatWasNeverRead) {
    Domain backup = domain("backup.com", DomainMode::backup);
    backup.useBackupAllowUsers = true;
    backup.backupAllowUsersFile = emails.folder() / "allowed.txt";
    registry.putDomain(backup);
    {
        const UnreachableFolder shut(backup.backupAllowUsersFile);
        load();
    }
    EXPECT_EQ(accounts.reachOf(EmailAddress("x@backup.com")), Reach::notKnown);
    EXPECT_EQ(accounts.reachOf(EmailAddress("x@a.com")), Reach::nobody);
    EXPECT_TRUE(accounts.lacksSomething());
    load();
    EXPECT_EQ(accounts.reachOf(EmailAddress("x@backup.com")), Reach::elsewhere);
}

// Lists that hand on whatever comes, each with these members; a name without a domain is a whole domain.
class ListsOfLists : public AccountsDelivery {
protected:
    template <class Change = void (*)(MailingListSettings&)>
    void list(
        const std::string& name, std::initializer_list<std::string_view> members,
        Change&& change = [](MailingListSettings&) {}) {
        MailingList list;
        list.settings.enabled = list.settings.useSMTPSender = true;
        list.settings.useOnlyMembersCanTrigger = list.settings.allowAutoAdd = false;
        list.settings.name = name;
        list.settings.file = file(name + ".ini");
        list.settings.triggerText = {};
        change(list.settings);
        for (const std::string_view member : members)
            member.find('@') == member.npos ? list.addDomain(member) : void(list.addAddress(EmailAddress(member)));
        ASSERT_TRUE(list.saveState());
        registry.putMailingList("a.com", list.settings);
    }
    // Delivers the message and all that comes of it, as the sorter would. Answers who gets it on other servers.
    std::string send(EmailPtr mail) {
        std::vector<std::string> others;
        made.clear();
        made.push_back(std::move(mail));
        while (!made.empty()) {
            const EmailPtr next = std::move(made.back());
            made.pop_back();
            EXPECT_EQ(deliver(*next), "");
            for (const EmailAddress& one : next->getRecipients()) others.push_back(one.getAddress() + " ");
        }
        std::ranges::sort(others);
        std::string all;
        for (const std::string& one : others) all += one;
        return all;
    }
};

TEST_F(ListsOfLists, BringEverybodyOneCopy) {
    for (const std::string name : {"l1", "l2", "l3", "l4", "l5"}) list(name, {"a.com", "x@far.org"});
    load();
    EXPECT_EQ(send(make({"l1@a.com"})), "x@far.org ");
    EXPECT_EQ(count("ann"), 1u);
    EXPECT_EQ(count("bob"), 1u);
    EXPECT_EQ(send(make({"l1@a.com", "l2@a.com", "info@x.com", "x@far.org"})), "x@far.org ");
    EXPECT_EQ(count("ann"), 2u);
}

TEST_F(ListsOfLists, BringItOnceThoughTheProcessEndedMeanwhile) {
    list("l1", {"a.com"});
    load();
    EmailPtr mail = make({"l1@a.com"}), again = copyEmail(*mail);
    again->succeed(*mail);
    again->setMayHaveArrived(true);
    send(std::move(mail));
    send(make({"ann@a.com", "bob@a.com"}));
    send(std::move(again));
    EXPECT_EQ(count("ann"), 2u);
    EXPECT_EQ(count("bob"), 2u);
}

// The first one was asked who may post, and its trigger text stood in the subject.
TEST_F(ListsOfLists, TakeWhatAnotherOneHandsOn) {
    for (const bool hasSender : {true, false}) {
        const auto asStrict = [&](MailingListSettings& settings) {
            settings.useSMTPSender = hasSender;
            settings.triggerText = "[news]";
            settings.useOnlyMembersCanTrigger = true;
        };
        list("all", {"sales@a.com", "eve@far.org"}, asStrict);
        list("sales", {"ann@a.com"}, asStrict);
        load();
        const auto post = [&] {
            EmailPtr mail = TestEmails::make("Subject: [news] Hello\n\n", true);
            mail->setEnvelopeSender(EmailAddress("eve@far.org"));
            (void)mail->addRecipient(EmailAddress("all@a.com"), 10, false);
            return mail;
        };
        const std::size_t before = count("ann");
        EXPECT_EQ(send(post()), "eve@far.org ");
        EXPECT_EQ(count("ann"), before + 1);

        // One that has had enough today has it tomorrow.
        list("sales", {"ann@a.com"}, [&](MailingListSettings& settings) {
            asStrict(settings);
            settings.maxTriggersPerDay = 1;
        });
        load();
        EXPECT_EQ(send(post()), "eve@far.org ");
        EmailPtr mail = post();
        made.clear();
        EXPECT_EQ(deliver(*mail), "");
        ASSERT_EQ(made.size(), 1u);
        const EmailPtr copy = std::move(made[0]);
        made.clear();
        EXPECT_EQ(deliver(*copy), "sales@a.com ");
        EXPECT_TRUE(made.empty());
        EXPECT_EQ(count("ann"), before + 2);
        const platform::ClockShift tomorrow(std::chrono::hours(24));
        copy->clearRecipients();
        (void)copy->addRecipient(EmailAddress("sales@a.com"), 10, false);
        EXPECT_EQ(send(copyEmail(*copy)), "");
        EXPECT_EQ(count("ann"), before + 3);
    }
}

TEST_F(ListsOfLists, TakeCopiesFromElsewhereAndNoAnswersOfMachines) {
    list("sales", {"ann@a.com", "eve@far.org"});
    list("staff", {"ann@a.com", "eve@far.org"},
         [](MailingListSettings& settings) { settings.useOnlyMembersCanTrigger = true; });
    load();
    const auto bring = [&](const char* to, const std::string& header, const char* sender, bool isSigned = false) {
        EmailPtr mail = TestEmails::make("From: eve@far.org\nSubject: Hello\n" + header + "\n", false);
        mail->setEnvelopeSender(EmailAddress(sender));
        if (isSigned) mail->setDKIMResult({.code = DKIMResult::valid, .selector = "s", .domain = "far.org"});
        (void)mail->addRecipient(EmailAddress(to), 10, false);
        const std::size_t before = count("ann");
        (void)send(std::move(mail));
        return count("ann") - before;
    };
    const std::string copied = "X-Passed-Lists: <list@other.org>\n";
    EXPECT_EQ(bring("sales@a.com", copied, ""), 1u);
    EXPECT_EQ(bring("sales@a.com", copied, "list@other.org"), 1u);
    EXPECT_EQ(bring("sales@a.com", copied + "X-Passed-Lists: <sales@a.com>\n", "list@other.org"), 0u);
    EXPECT_EQ(bring("staff@a.com", copied, "list@other.org"), 0u);
    EXPECT_EQ(bring("staff@a.com", copied, "list@other.org", true), 1u);
    EXPECT_EQ(bring("sales@a.com", "", ""), 0u);
    EXPECT_EQ(bring("sales@a.com", "Auto-Submitted: auto-replied (vacation)\n", "bob@far.org"), 0u);
    EXPECT_EQ(bring("sales@a.com", "Auto-Submitted: auto-generated\n", "alarm@far.org"), 1u);
}

TEST_F(ListsOfLists, WaitAWeekForADisabledMember) {
    list("news", {"bob@a.com"});
    User bob = *registry.findUser("bob", "a.com");
    bob.enabled = false;
    registry.putUser("a.com", bob);
    load();
    const EmailPtr mail = make({"news@a.com"});
    EXPECT_EQ(deliver(*mail), "");
    ASSERT_EQ(made.size(), 1u);
    const EmailPtr copy = std::move(made[0]);
    const Recipient member = copy->getRecipient(0);
    EXPECT_EQ(deliver(*copy), "bob@a.com ");
    const platform::ClockShift later(std::chrono::hours(24 * 8));
    (void)copy->addRecipient(member, 10, false);
    EXPECT_EQ(deliver(*copy), "");
}

// Its sender hears of it: at the door, or by a notice where the last member has gone since.
TEST_F(ListsOfLists, TakeNothingThatReachesNobody) {
    const EmailAddress news("news@a.com");
    User bob = *registry.findUser("bob", "a.com");
    bob.enabled = false;
    registry.putUser("a.com", bob);
    domain("empty.com");
    list("circle", {"news@a.com", "gone@a.com"});
    list("full", {"circle@a.com", "ann@a.com"});
    const struct {
        std::initializer_list<std::string_view> members;
        bool reachesSomebody;
    } cases[] = {{{}, false},
                 {{"gone@a.com", "news@a.com", "circle@a.com", "empty.com"}, false},
                 {{"gone@a.com", "full@a.com"}, true},
                 {{"a.com"}, true},
                 {{"x@far.org"}, true},
                 {{"bob@a.com"}, true}};  // it waits for him
    for (const auto& [members, reachesSomebody] : cases) {
        SCOPED_TRACE(members.size() > 0 ? *std::prev(members.end()) : "nobody");
        list("news", members);
        load();
        EmailPtr mail = make({"news@a.com"});
        EXPECT_EQ(bool(accounts.wouldTake(news)), reachesSomebody);
        EXPECT_EQ(bool(accounts.wouldTake(news, mail.get())), reachesSomebody);
        made.clear();
        EXPECT_EQ(deliver(*mail), "");
        ASSERT_FALSE(made.empty());
        const bool isTold = TestEmails::textOf(*made[0]).find("The mailing list reaches nobody.") != std::string::npos;
        EXPECT_EQ(isTold, !reachesSomebody);
    }

    // Who cannot be looked up now may be there.
    list("news", {"circle@a.com"});
    load();
    EXPECT_FALSE(accounts.wouldTake(news));
    {
        const UnreachableFolder shut(file("circle.ini"));
        EXPECT_TRUE(accounts.wouldTake(news));
    }
    const UnreachableFolder shut(file(textsOf(RecordKind::aliases).file));
    Accounts fresh(systems);
    std::vector<MessageId> errors;
    EXPECT_FALSE(fresh.load(errors));
    EXPECT_TRUE(fresh.wouldTake(news));
}

TEST_F(ListsOfLists, KnowEachOthersMembersHoweverFarApart) {
    list("top", {"left@a.com", "right@a.com"});
    list("left", {"leftmost@a.com"});
    list("right", {"rightmost@a.com"});
    list("leftmost", {"x@far.org", "ann@a.com", "top@a.com"});
    list("rightmost", {"X@far.org", "y@far.org", "INFO@x.com"});
    load();
    EXPECT_EQ(send(make({"top@a.com"})), "x@far.org y@far.org ");
    EXPECT_EQ(count("ann"), 1u);
}

TEST_F(ListsOfLists, RememberThemWhenAListIsMetLater) {
    list("first", {"ann@a.com", "x@far.org"});
    list("second", {"x@far.org", "y@far.org", "bob@a.com", "first@a.com"});
    load();
    redirect("ann", "second@a.com");
    EXPECT_EQ(send(make({"first@a.com", "bob@a.com"})), "x@far.org y@far.org ");
    EXPECT_EQ(count("bob"), 1u);

    // One that cannot be read now hands it on later, to those who do not have it yet.
    EmailPtr mail = make({"first@a.com", "second@a.com"});
    {
        const UnreachableFolder shut(file("second.ini"));
        EXPECT_EQ(deliver(*mail), "second@a.com ");
    }
    made.clear();
    (void)mail->addRecipient(EmailAddress("second@a.com"), 10, false);
    EXPECT_EQ(send(std::move(mail)), "y@far.org ");
}

// Its members need two copies, and there is room for one.
TEST_F(ListsOfLists, HandOnLaterWhatCannotBeCopiedNow) {
    list("news", {});
    std::string members = "{ addresses\r\n";
    for (std::size_t i = 0; i <= EmailEnvelope::mostRecipients; ++i)
        members += " -=" + std::to_string(i) + "@far.org\r\n";
    write("news.ini", members + "}\r\n");
    load();
    EmailPtr mail = make({"news@a.com"});
    std::vector<EmailPtr> others;
    while (EmailPtr one = copyEmail(*mail)) others.push_back(std::move(one));
    others.pop_back();
    EXPECT_EQ(deliver(*mail), "news@a.com ");
    EXPECT_TRUE(made.empty());
    others.clear();
    (void)mail->addRecipient(EmailAddress("news@a.com"), 10, false);
    EXPECT_EQ(deliver(*mail), "");
    std::size_t served = 0;
    for (const EmailPtr& copy : made) served += copy->getRecipientCount();
    EXPECT_EQ(served, EmailEnvelope::mostRecipients + 1);
}

TEST_F(AccountsDelivery, WhoeverIsSwitchedOffHasHisMailOnceHeIsBack) {
    Domain rest = *registry.findDomain("a.com")->settings;
    rest.useCatchAllUser = true;
    rest.catchAllUser = "bob";
    Domain relaying = rest;
    relaying.relayMails = true;
    Group staff;
    staff.name = "staff";
    registry.groups.put(staff);
    user("ann", "a.com", "secret", "staff");
    const User ann = *registry.findUser("ann", "a.com");
    const std::function<void()> ways[] = {
        [&] {
            User off = ann;
            off.enabled = false;
            registry.putUser("a.com", off);
        },
        [&] {
            Group off = staff;
            off.enableUsers = false;
            registry.groups.put(off);
        },
        [&] {
            Group off = staff;
            off.allowMailRecv = false;
            registry.groups.put(off);
        },
        [&] {
            Domain off = rest;
            off.enabled = false;
            registry.putDomain(off);
        },
    };
    std::size_t arrived = 0;
    for (const Domain& usual : {rest, relaying})
        for (const auto& switchOff : ways) {
            const auto switchOn = [&] {
                registry.putUser("a.com", ann);
                registry.groups.put(staff);
                registry.putDomain(usual);
                load();
            };
            switchOn();
            const EmailPtr mail = make({"ann@a.com", "info@x.com"}, "eve@far.org", false);
            switchOff();
            load();
            EXPECT_EQ(accounts.wouldTake(EmailAddress("ann@a.com")).reach, Reach::switchedOff);
            EXPECT_EQ(deliver(*mail), "ann@a.com info@x.com ");
            EXPECT_EQ(mail->getRecipientCount() + made.size(), 0u);
            switchOn();
            (void)mail->addRecipient(EmailAddress("ann@a.com"), 100, false);
            EXPECT_EQ(deliver(*mail), "");
            EXPECT_EQ(count("ann"), ++arrived);
        }
    EXPECT_EQ(count("bob"), 0u);
}

// Whoever fetches it for them finds there whom a blind copy was for. Others, and strangers, say nothing of it.
TEST_F(ListsOfLists, AMailboxThatGathersTheMailOfManyLearnsWhomItIsFor) {
    Domain rest = *registry.findDomain("a.com")->settings, moved = domain("moved.com", DomainMode::alias),
           alias = domain("alias.com", DomainMode::alias);
    alias.useConvertDomain = true;
    alias.convertDomain = "a.com";
    registry.putDomain(alias);
    rest.useCatchAllUser = true;
    rest.catchAllUser = "bob";
    registry.putDomain(rest);
    moved.useConvertDomain = false;
    moved.convertAddress = EmailAddress("bob@a.com");
    registry.putDomain(moved);
    list("staff", {"dora@a.com", "fred@a.com"});
    load();
    const std::string text =
        "X-Original-To: eve@a.com\nDELIVERED-TO: eve@a.com,\n\tboss@a.com\nTo: dora@a.com\nEnvelope-To : eve@a.com\n"
        "Subject: Hello\n\nEnvelope-To: stays\n";
    const auto find = [&](std::initializer_list<const char*> recipients) {
        const auto read = [&](const char* user) {
            const auto account = accounts.openAccount("TEST", user, "a.com", false);
            std::string all;
            (*account)->viewDirectory("TEST", "Inbox")->mails().each([&](const MailState& mail) {
                all += platform::readFile(mail.getPath()).value_or("?") + "|";
            });
            (void)(*account)->deleteEmails("TEST", "Inbox", false);
            return all;
        };
        EmailPtr mail = TestEmails::make(text, true);
        mail->setEnvelopeSender(EmailAddress("eve@far.org"));
        for (const char* one : recipients) (void)mail->addRecipient(EmailAddress(one), 100, false);
        EXPECT_EQ(send(std::move(mail)), "");
        std::string all = read("ann") + read("bob");
        std::erase(all, '\r');
        return all;
    };
    const std::string left = "To: dora@a.com\nSubject: Hello\n\nEnvelope-To: stays\n|";
    EXPECT_EQ(find({"dora@a.com", "ann@a.com", "fred@alias.com", "carl@moved.com"}),
              text + "|Envelope-To: dora@a.com, fred@a.com, carl@moved.com\n" + left);
    EXPECT_EQ(find({"ann@a.com", "info@x.com", "bob@a.com"}), text + "|" + text + "|");
    EXPECT_THAT(find({"staff@a.com"}), testing::StartsWith("Envelope-To: dora@a.com, fred@a.com\n"));
    redirect("ann", "zoe@alias.com");
    EXPECT_EQ(find({"ann@a.com", "fred@a.com"}),
              "Envelope-To: fred@a.com\n" + left + "Envelope-To: zoe@a.com\n" + left);
}

TEST_F(AccountsDelivery, ABusyMailboxIsPassedBy) {
    load();
    ASSERT_EQ(count("ann"), 0u);
    const platform::File backup(file("a.com\\ann\\sync"), platform::File::Open::create);
    EmailPtr mail = make({"ann@a.com", "bob@a.com"});
    Hurry hurry;
    const auto unserved = accounts.deliverLocal("SMTP", *mail, made, &hurry);
    ASSERT_EQ(unserved.size(), 1u);
    EXPECT_EQ(unserved[0].recipient.getAddress(), "ann@a.com");
    EXPECT_EQ(unserved[0].obstacle, Obstacle::busy);
    EXPECT_EQ(count("bob"), 1u);
}

TEST_F(AccountsDelivery, WholeDomainsAndGroupsAreAllTheirUsers) {
    Group staff;
    staff.name = "staff";
    registry.groups.put(staff);
    domain("b.com");
    user("carl", "b.com", "x", "staff");
    user("dora", "b.com");
    User off = *registry.findUser("bob", "a.com");
    off.enabled = false;
    registry.putUser("a.com", off);
    load();
    EmailPtr mail = make({});
    mail->addRecipientDomain("A.com");
    mail->addRecipientGroup("STAFF");
    EXPECT_EQ(deliver(*mail), "");
    EXPECT_EQ(mail->getRecipientDomains().size() + mail->getRecipientGroups().size(), 0u);  // not again with a retry
    EXPECT_EQ(count("ann"), 1u);
    auto carl = accounts.openAccount("TEST", "carl", "b.com", false),
         dora = accounts.openAccount("TEST", "dora", "b.com", false);
    EXPECT_EQ((*carl)->viewDirectory("TEST", "Inbox")->getCount(), 1u);
    EXPECT_EQ((*dora)->viewDirectory("TEST", "Inbox")->getCount(), 0u);
}

TEST_F(AccountsDelivery, RedirectionsLeadOnUntilTheyLeadBack) {
    user("carl", "a.com");
    load();
    redirect("ann", "bob@a.com");
    EmailPtr mail = make({"ann@a.com"});
    EXPECT_EQ(deliver(*mail), "");
    EXPECT_EQ(count("ann"), 0u);
    EXPECT_EQ(count("bob"), 1u);

    redirect("bob", "ann@a.com");  // now it would go round for ever
    mail = make({"ann@a.com"});
    EXPECT_EQ(deliver(*mail), "");
    EXPECT_GE(count("ann") + count("bob"), 2u);
    EXPECT_EQ(mail->getRecipientCount() + made.size(), 0u);
}

TEST_F(AccountsDelivery, WhoeverMaySendNothingOutRedirectsNothingThere) {
    Group visitors;
    visitors.name = "visitors";
    visitors.allowSMTPAuth = visitors.allowWebMailSendToExternal = false;
    const auto redirectsTo = [&](const char* address) {
        registry.groups.put(visitors);
        user("ann", "a.com", "secret", "visitors");
        load();
        redirect("ann", address);
        EmailPtr mail = make({"ann@a.com"});
        const std::size_t before = count("ann");
        EXPECT_EQ(deliver(*mail), "");
        return count("ann") == before;
    };
    EXPECT_FALSE(redirectsTo("x@far.org"));
    EXPECT_TRUE(redirectsTo("bob@a.com"));
    visitors.allowWebMail = false;  // the administrator has chosen it for them
    EXPECT_TRUE(redirectsTo("x@far.org"));
}

TEST_F(AccountsDelivery, RedirectsWithACopyWhatNamesTooManyAlready) {
    load();
    redirect("ann", "x@far.org");
    EmailPtr mail = make({"ann@a.com"});
    EmailEnvelope envelope = mail->getEnvelope();
    while (envelope.recipients.size() < EmailEnvelope::mostRecipients) envelope.recipients.emplace_back("y@far.org");
    mail->setEnvelope(envelope);
    EXPECT_EQ(deliver(*mail), "");
    EXPECT_EQ(mail->getRecipientCount(), EmailEnvelope::mostRecipients - 1);
    ASSERT_EQ(made.size(), 1u);
    EXPECT_EQ(join(made[0]->getRecipients()), "x@far.org ");
}

TEST_F(AccountsDelivery, TheSenderHearsNothingOfWhomACopyGoesOnTo) {
    load();
    Redirection redirection;
    redirection.enabled = redirection.stillDeliver = true;
    ASSERT_TRUE(redirection.addAddress(EmailAddress("x@far.org")));
    ASSERT_TRUE((*accounts.openAccount("TEST", "ann", "a.com", false))->save(redirection));
    const EmailPtr mail = make({"ann@a.com"});
    EXPECT_EQ(deliver(*mail), "");
    EXPECT_EQ(count("ann"), 1u);
    EXPECT_FALSE(mail->getRecipient(0).concernsSender);
}

// Its own copy waits for room, and comes again without what it has sent on.
TEST_F(AccountsDelivery, AFullAccountRedirectsOnceWhatNamesTooManyAlready) {
    Group group = *registry.findGroup(defaultGroupName);
    group.useMaxAccountSizeKB = true;
    group.maxAccountSizeKB = 4;
    registry.groups.put(group);
    load();
    const auto makeLarge = [] {
        EmailPtr mail = TestEmails::make("Subject: Hello\n\n" + std::string(3000, 'x'));
        (void)mail->addRecipient(EmailAddress("ann@a.com"), 1, false);
        return mail;
    };
    EXPECT_EQ(deliver(*makeLarge()), "");
    Redirection redirection;
    redirection.enabled = redirection.stillDeliver = true;
    ASSERT_TRUE(redirection.addAddress(EmailAddress("x@far.org")));
    ASSERT_TRUE((*accounts.openAccount("TEST", "ann", "a.com", false))->save(redirection));

    const EmailPtr mail = makeLarge();
    EmailEnvelope envelope = mail->getEnvelope();
    envelope.recipients.resize(EmailEnvelope::mostRecipients, EmailAddress("y@far.org"));
    mail->setEnvelope(envelope);
    EXPECT_EQ(deliver(*mail), "ann@a.com ");
    ASSERT_EQ(made.size(), 1u);
    EXPECT_TRUE(made[0]->getRecipient(0).concernsSender);  // nobody has it yet
    mail->clearRecipients();
    (void)mail->addRecipient(EmailAddress("ann@a.com"), 1, false);
    EXPECT_EQ(deliver(*mail), "ann@a.com ");
    EXPECT_EQ(join(mail->getRecipients()), "");
}

TEST_F(AccountsDelivery, AnAccountStaysOpenForTheNextMailUnseen) {
    load();
    EmailPtr mail = make({"ann@a.com"});
    accounts.deliverLocal("SMTP", *mail, made);
    EXPECT_TRUE(accounts.getOpenAccounts().empty());
    auto first = accounts.openAccount("TEST", "ann", "a.com", false);
    AccountControl* const address = first->get();
    std::uint32_t seen = 0;
    (*first)->checkForChanges(seen);
    *first = nullptr;
    // It hears of changes meanwhile.
    Group group = *registry.findGroup(defaultGroupName);
    group.allowIMAP4 = false;
    registry.groups.put(group);
    load();
    first = accounts.openAccount("TEST", "ann", "a.com", false);
    EXPECT_EQ(first->get(), address);
    EXPECT_FALSE((*first)->canUseImap4());
    *first = nullptr;
    platform::ClockShift later(std::chrono::minutes(6));
    const std::weak_ptr<AccountControl> none;
    accounts.closeIdleAccounts();
    EXPECT_TRUE(accounts.getOpenAccounts().empty());
}

}  // namespace
}  // namespace ovx
