#include <gmock/gmock.h>

#include "records/store/account_settings.h"
#include "testing/message/test_emails.h"
#include "testing/store/test_account.h"
namespace ovx {
namespace {
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class AccountDelivery : public testing::Test {
protected:
    static EmailPtr makeMail(std::string_view subject, std::string_view from = "bob@example.net") {
        EmailPtr mail = TestEmails::make("From: Bob <" + std::string(from) +
                                         ">\nTo: ann@example.com\nSubject: " + std::string(subject) + "\n\nHello");
        mail->setEnvelopeSender(EmailAddress(from));
        (void)mail->addRecipient(EmailAddress("ann@example.com"), 10240, false);
        return mail;
    }
    std::string deliver(const Email& mail, std::string_view folder = {}) {
        const MailDelivery delivered = account->deliverEmail("SORTER", mail, folder, &newMails);
        onward = namesOf(delivered.onward);
        return delivered ? "ok" : std::to_string(int(delivered.error()));
    }
    template <class Addresses>
    static std::vector<std::string> namesOf(const Addresses& addresses) {
        std::vector<std::string> all;
        for (const EmailAddress& address : addresses) all.push_back(address.getAddress());
        return all;
    }
    std::size_t countOf(std::string_view folder) { return account->viewDirectory("TEST", folder)->getCount(); }
    void redirect(std::initializer_list<const char*> addresses, bool cycle = false) {
        Redirection redirection;
        redirection.enabled = true;
        redirection.cycleMode = cycle;
        for (const char* address : addresses) ASSERT_TRUE(redirection.addAddress(EmailAddress(address)));
        ASSERT_TRUE(account->save(redirection));
    }

    TestEmails emails;
    TestAccount account;
    std::vector<EmailPtr> newMails;
    std::vector<std::string> onward;  // of the last delivery
};

TEST_F(AccountDelivery, StoresAMessageOnce) {
    const EmailPtr mail = makeMail("one");
    mail->setLearned({.asNonSpam = true, .chapter = 5});
    EXPECT_EQ(deliver(*mail), "ok");
    EXPECT_EQ(deliver(*mail), "ok");
    const auto inbox = *account->viewDirectory("TEST", "Inbox");
    ASSERT_EQ(inbox.getCount(), 1u);
    EXPECT_EQ(inbox.getMail(0).flags.bits, 5 * 0x800 + std::uint32_t(MailFlags::recent | MailFlags::learnedAsNonSpam));
    EXPECT_EQ(platform::readFile(inbox.getMail(0).getPath()), TestEmails::textOf(*mail));
    EXPECT_THAT(account.log(), HasSubstr("Details=[From=bob@example.net: Email discarded due to previous delivery of "
                                         "the same email.]"));
    const EmailPtr other = makeMail("two");
    other->setDeliveryFolder("archive");
    EXPECT_EQ(deliver(*other), "ok");
    EXPECT_EQ(deliver(*makeMail("three"), "Nowhere"), "ok");
    EXPECT_EQ(deliver(*makeMail("four"), "a/../b"), "ok");
    EXPECT_EQ(countOf("Archive"), 1u);
    EXPECT_EQ(countOf("Inbox"), 3u);
    EXPECT_THAT(account.log(), HasSubstr("Success: Service=[SORTER], Action=[Deliver Email], "
                                         "Details=[From=bob@example.net, For Directory=Archive]"));
}

TEST_F(AccountDelivery, StoresOnceWhatWasUnderWayWhenTheProcessEnded) {
    const EmailPtr mail = makeMail("one"), next = makeMail("two"), twin = makeMail("one");
    EXPECT_EQ(deliver(*mail), "ok");
    EXPECT_EQ(deliver(*next), "ok");
    mail->setMayHaveArrived(true);
    twin->setMayHaveArrived(true);
    EXPECT_EQ(deliver(*mail), "ok");
    EXPECT_EQ(countOf("Inbox"), 2u);
    EXPECT_EQ(deliver(*twin), "ok");
    EXPECT_EQ(countOf("Inbox"), 3u);

    // A power cut has left the start of it.
    const std::string path = account->viewDirectory("TEST", "Inbox")->getMail(0).resolvePath();
    ASSERT_TRUE(platform::replaceFile(path, "From: Bob"));
    EXPECT_EQ(deliver(*mail), "ok");
    EXPECT_EQ(countOf("Inbox"), 4u);
}

TEST_F(AccountDelivery, FollowsTheOwnersFilters) {
    AccountFilter filter;
    AccountCustomFilter rule;
    rule.subjectContains = "news";
    rule.intoDir = "Archive";
    ASSERT_TRUE(filter.addCustomFilter(rule));
    rule.subjectContains = "lottery";
    rule.useIntoDir = false;
    ASSERT_TRUE(filter.addCustomFilter(rule));
    filter.useOnlyIfInAddressBook = true;
    ASSERT_TRUE(account->save(filter));
    account.mergeSharedAddressBooks = [](std::string_view group, AddressBook& book) {
        EXPECT_EQ(group, "Staff");
        AddressBookEntry shared;
        shared.commonName = "Carol";
        shared.setEmailAddress(EmailAddress("carol@example.net"));
        (void)book.addEntry(shared);
    };
    account.group.name = "Staff";
    account.open();
    EXPECT_EQ(deliver(*makeMail("NEWS of today")), "ok");
    EXPECT_EQ(deliver(*makeMail("you won the lottery")), "268");
    EXPECT_EQ(deliver(*makeMail("hello")), "ok");
    EXPECT_EQ(deliver(*makeMail("hello", "carol@example.net")), "ok");
    EXPECT_EQ(countOf("Archive"), 1u);
    EXPECT_EQ(countOf("Junk E-mail"), 1u);
    EXPECT_EQ(countOf("Inbox"), 1u);
}

TEST_F(AccountDelivery, RedirectsWithoutLosingWhatLeadsNowhere) {
    account.getOnwardAddresses = [](const EmailAddress& address) {
        const bool isCircle = address.isSameAddress(EmailAddress("dave@example.com"));
        const bool isAnn = address.isSameAddress(EmailAddress("ann@example.com"));
        return isCircle || isAnn ? std::vector{EmailAddress(isAnn ? "dave@example.com" : "Ann@example.com")}
                                 : std::vector<EmailAddress>();
    };
    account.open();
    redirect({"x@example.org", "y@example.org"});
    EXPECT_EQ(deliver(*makeMail("away")), "ok");
    EXPECT_EQ(countOf("Inbox"), 0u);
    EXPECT_THAT(onward, ElementsAre("x@example.org", "y@example.org"));
    EXPECT_THAT(account.log(), HasSubstr("Details=[Redirected to 2 addresses.]"));
    EXPECT_EQ(account->getOnwardAddresses().size(), 2u);

    for (const char* nowhere : {"ANN@example.com", "dave@example.com"}) {
        redirect({nowhere});
        EXPECT_EQ(deliver(*makeMail("kept")), "ok");
        EXPECT_THAT(onward, IsEmpty());
    }
    EXPECT_EQ(countOf("Inbox"), 2u);

    redirect({"x@example.org", "y@example.org", "z@example.org"}, true);
    std::string order;
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(deliver(*makeMail("next")), "ok");
        order += onward.at(0).front();
    }
    EXPECT_EQ(order, "xyzx");
}

// As after a crash, before anybody else had it.
TEST_F(AccountDelivery, RedirectsAMessageAgainToTheSameAddress) {
    redirect({"x@example.org", "y@example.org"}, true);
    const EmailPtr mail = makeMail("away");
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(deliver(*mail), "ok");
        EXPECT_THAT(onward, ElementsAre("x@example.org"));
    }
}

// Two servers that send each other's mail on would do so until it has passed too many.
TEST_F(AccountDelivery, KeepsWhatAnotherServerSendsBack) {
    redirect({"ann@example.org"});
    const std::string first = "Received: from a by here; \n\tMonday\n", text = "Subject: away\n\nHello";
    EXPECT_EQ(deliver(*TestEmails::make(first + text)), "ok");
    EXPECT_THAT(onward, ElementsAre("ann@example.org"));
    EXPECT_EQ(deliver(*TestEmails::make("Received: from b by here; Monday\nReceived: from a by here; Monday\n" + text)),
              "ok");
    EXPECT_THAT(onward, IsEmpty());
    EXPECT_EQ(countOf("Inbox"), 1u);
    EXPECT_EQ(deliver(*TestEmails::make("Received: from b by here; Tuesday\n" + text)), "ok");
    EXPECT_THAT(onward, ElementsAre("ann@example.org"));
}

TEST_F(AccountDelivery, DoesNothingWhenItMustBeTriedAgain) {
    redirect({"x@example.org"});
    Redirection both = *account->load<Redirection>();
    both.stillDeliver = true;
    ASSERT_TRUE(account->save(both));
    ASSERT_TRUE(platform::moveFile(account.file("Inbox"), account.file("@@@away")));
    account.write("Inbox", "in the way");
    const EmailPtr mail = makeMail("patient");
    EXPECT_EQ(deliver(*mail), "246");
    EXPECT_THAT(onward, IsEmpty());
    ASSERT_TRUE(platform::removeFile(account.file("Inbox")));
    EXPECT_EQ(deliver(*mail), "ok");
    EXPECT_THAT(onward, ElementsAre("x@example.org"));
    EXPECT_EQ(countOf("Inbox"), 1u);
}

TEST_F(AccountDelivery, TellsTheOwnerOfRefusedMail) {
    account.group.useMaxMailSizeKB = true;
    account.group.maxMailSizeKB = 1;
    account.parkRecords();
    EmailPtr mail = TestEmails::make("From: bob@example.net\nSubject: huge\n\n" + std::string(3000, 'x'));
    mail->setEnvelopeSender(EmailAddress("bob@example.net"));
    EXPECT_EQ(deliver(*mail), "250");
    ASSERT_EQ(countOf("Inbox"), 1u);
    const std::string notice = account.show("Inbox");
    EXPECT_THAT(notice, HasSubstr("To: <ann@example.com>"));
    EXPECT_THAT(notice, HasSubstr("Size:    3 KBs"));
}

TEST_F(AccountDelivery, OwnerHearsOnceADayThatMailFindsNoRoom) {
    account.group.useMaxAccountSizeKB = true;
    account.group.maxAccountSizeKB = 20;
    account.parkRecords();
    const auto mailOf = [](std::size_t kb) {
        return TestEmails::make("From: bob@example.net\nSubject: x\n\n" + std::string(kb * 1024 - 100, 'x'));
    };
    const auto fill = [&] {
        EXPECT_EQ(deliver(*mailOf(10)), "ok");
        EXPECT_EQ(deliver(*mailOf(5)), "ok");
    };
    std::size_t mails = 2;
    const auto countNotices = [&] {  // whoever meets the full mailbox, and however often
        for (int i = 0; i < 2; ++i) {
            account->tellOfNoRoom(8, mailOf(8).get());
            EXPECT_EQ(deliver(*mailOf(9)), "249");
            account->tellOfNoRoom(7, nullptr);
        }
        return countOf("Inbox") - mails;
    };
    fill();
    EXPECT_EQ(countNotices(), 1u);
    account.open();
    EXPECT_EQ(countNotices(), 1u);
    EXPECT_EQ(deliver(*mailOf(2)), "ok");  // there is room for a smaller one
    ++mails;
    EXPECT_EQ(countNotices(), 1u);
    {
        const platform::ClockShift later(std::chrono::hours(25));
        ASSERT_NE(account.insert("Inbox", std::string(2048, 'x')), 0u);  // no room at all is left
        ++mails;
        EXPECT_EQ(countNotices(), 2u);
    }
    ASSERT_TRUE(account->deleteEmails("TEST", "Inbox", false));
    ASSERT_TRUE(account->deleteEmails("TEST", "Deleted", false));
    fill();
    mails = 2;
    EXPECT_EQ(countNotices(), 1u);  // he has tidied up: that is news
}

// Who fetches and deletes everything by POP3 never sees the copies that are kept for him.
TEST_F(AccountDelivery, OldestDeletedMailMakesRoomForNewMail) {
    account.group.useMaxAccountSizeKB = true;
    account.group.maxAccountSizeKB = 10;
    account.parkRecords();
    const auto mailOf = [](std::size_t size) {
        return TestEmails::make("From: bob@example.net\nSubject: x\n\n" + std::string(size, 'x'));
    };
    for (int i = 0; i < 3; ++i) EXPECT_EQ(deliver(*mailOf(3000)), "ok");
    ASSERT_TRUE(account->deleteEmailsByUid("POP3", {2, 1}, "Inbox", false));
    EXPECT_EQ(account->getFreeKb(5), 6);
    EXPECT_EQ(deliver(*mailOf(3000)), "ok");
    EXPECT_EQ(countOf("Inbox"), 2u);
    EXPECT_EQ(countOf("Deleted"), 1u);
    EXPECT_EQ(account->viewDirectory("TEST", "Deleted")->getMail(0).uid, 5u);
    EXPECT_EQ(deliver(*mailOf(8000)), "249");  // nothing goes where that would not help
    EXPECT_EQ(countOf("Deleted"), 1u);
}

TEST_F(AccountDelivery, MailWithAPromiseArrivesRightBehindAnother) {
    account.group.useMaxAccountSizeKB = true;
    account.group.maxAccountSizeKB = 10;
    account.parkRecords();
    const auto first = account->promiseRoom(4), second = account->promiseRoom(4);  // both live until their mail is gone
    for (int i = 0; i < 2; ++i) {
        const EmailPtr mail = TestEmails::make("Subject: x\n\n" + std::string(4000, 'x'));
        (void)mail->addRecipient(EmailAddress("ann@example.com"), 1, false);
        mail->noteRoom(0);
        EXPECT_TRUE(account->deliverEmail("SORTER", *mail, {}, nullptr, nullptr, Recipient(mail->getRecipient(0))));
    }
    EXPECT_EQ(countOf("Inbox"), 2u);
}

TEST_F(AccountDelivery, SendsOnNoMoreThanItsGroupMaySend) {
    AutoResponses away;
    away.enabled = true;
    ASSERT_TRUE(account->save(away));
    redirect({"x@example.org", "y@example.org"});
    account.group.useMaxMailSendsPerDay = true;
    account.group.maxMailSendsPerDay = 6;  // half of them are for what he writes himself
    account.parkRecords();
    EXPECT_EQ(deliver(*makeMail("one")), "ok");
    EXPECT_THAT(onward, ElementsAre("x@example.org", "y@example.org"));
    EXPECT_EQ(countOf("Inbox"), 0u);
    EXPECT_EQ(deliver(*makeMail("two")), "ok");
    EXPECT_THAT(onward, ElementsAre("x@example.org"));
    EXPECT_EQ(deliver(*makeMail("three")), "ok");
    EXPECT_THAT(onward, IsEmpty());
    EXPECT_EQ(countOf("Inbox"), 2u);
    EXPECT_THAT(newMails, IsEmpty());
}

TEST_F(AccountDelivery, AnswersForItsOwner) {
    AutoResponses away;
    away.enabled = true;
    away.subject = "Away: !S!";
    away.body = "Dear !F!, ####HEADERFROMADDRESS####";
    ASSERT_TRUE(account->save(away));
    EmailPtr forged = TestEmails::make(
        "From: eve@example.org\nReply-To: eve@example.org\nMessage-ID: <1@example.org>\nSubject: lunch?\n\nHello");
    forged->setEnvelopeSender(EmailAddress("bob@example.net"));
    EXPECT_EQ(deliver(*forged), "ok");
    ASSERT_EQ(newMails.size(), 1u);
    EXPECT_THAT(namesOf(newMails[0]->getRecipients()), ElementsAre("bob@example.net"));
    EXPECT_THAT(TestEmails::textOf(*newMails[0]),
                HasSubstr("\r\nIn-Reply-To: <1@example.org>\r\nAuto-Submitted: auto-replied\r\n"));
    EXPECT_EQ(newMails[0]->getEnvelopeSender().getAddress(), "");
    EXPECT_THAT(TestEmails::textOf(*newMails[0]), HasSubstr("Subject: Away: lunch?"));
    EXPECT_THAT(TestEmails::textOf(*newMails[0]), HasSubstr("Dear bob@example.net, eve@example.org"));
    EXPECT_EQ(deliver(*makeMail("supper?")), "ok");  // one a day
    EXPECT_EQ(newMails.size(), 1u);

    // Nobody sends his own words by way of somebody's answer.
    away.body = "About !S! and ####SUBJECT####";
    ASSERT_TRUE(account->save(away));
    std::string subject;
    for (int i = 0; i < 900; ++i) subject += "\xC3\xA4";
    EXPECT_EQ(deliver(*makeMail(subject, "dora@example.net")), "ok");
    ASSERT_EQ(newMails.size(), 2u);
    std::string body;
    ASSERT_TRUE(newMails[1]->getReader().writePartContent(0, [&](std::string_view text) {
        body += text;
        return true;
    }));
    subject.resize(400);
    EXPECT_THAT(body, HasSubstr("About " + subject + " and " + subject + "\r\n"));

    away.bodyIsFilePath = true;
    away.bodyFilePath = account.root / "body.txt";
    ASSERT_TRUE(platform::replaceFile(account.root / "body.txt", "text"));
    ASSERT_TRUE(account->save(away));
    ASSERT_TRUE(platform::removeFile(account.root / "body.txt"));
    EXPECT_EQ(deliver(*makeMail("again", "carl@example.net")), "ok");
    EXPECT_THAT(TestEmails::textOf(*newMails.at(2)), HasSubstr("Error: Unable to open body file."));
}

}  // namespace
}  // namespace ovx
