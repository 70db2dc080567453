#include "accounts/lists/mailing_list.h"

#include <gtest/gtest.h>

#include <thread>

#include "accounts/edit_session.h"
#include "core/text/strings.h"
#include "platform/clock.h"
#include "records/server/logging_settings.h"
#include "testing/accounts/test_accounts.h"

namespace ovx {
namespace {

class MailingLists : public ::testing::Test, protected TestAccounts {
protected:
    MailingLists() {
        domain("a.com");
        user("ann", "a.com");
        user("bob", "a.com");
    }
    void put(MailingListSettings settings) {
        settings.enabled = true;
        settings.name = "news";
        settings.file = file("news.ini");
        registry.putMailingList("a.com", settings);
        EXPECT_EQ(load(), std::vector<MessageId>());
    }
    MailingList get() const {
        auto list = accounts.getMailingList("news", "a.com");
        EXPECT_TRUE(list);
        return list ? std::move(*list) : MailingList();
    }
    void putMembers(const std::vector<std::string_view>& members) const {
        MailingList list = get();
        for (const std::string_view member : members) EXPECT_TRUE(list.addAddress(EmailAddress(member)));
        EXPECT_TRUE(list.saveState());
    }
    std::string members() const {
        std::string all;
        const MailingList list = get();
        for (const EmailAddress& address : list.getAddresses()) all += address.getAddress() + " ";
        return all;
    }

    struct Sent {
        std::string_view from, subject;
        bool trusted = true;
        SPFResult spf = SPFResult::none;
        std::string_view login = {};
        std::string_view whyUnserved = {}, holder = {};
    };
    static constexpr std::string_view tooMany = "The mailing list has reached its limit of messages for today.";
    // Sends a message to the list. Answers what it made, each as "subject -> recipients".
    std::vector<std::string> send(const Sent& sent) {
        EmailPtr mail = TestEmails::make(
            "From: x@x.com\nMessage-ID: <1@x.com>\nSubject: " + std::string(sent.subject) + "\n\nHello.", sent.trusted);
        mail->setEnvelopeSender(EmailAddress(sent.from));
        mail->setSPFResult(sent.spf);
        mail->setLogin(EmailAddress(sent.login));
        mail->setHolder(sent.holder);
        EXPECT_TRUE(mail->addRecipient(EmailAddress("news@a.com"), 10, false));
        made.clear();
        std::string whyUnserved;
        for (const Unserved& one : accounts.deliverLocal("TEST", *mail, made)) whyUnserved += one.reason;
        EXPECT_NE(whyUnserved.find(sent.whyUnserved), std::string::npos) << whyUnserved;
        EXPECT_EQ(mail->getRecipientCount(), 0u);
        std::vector<std::string> texts;
        for (const EmailPtr& one : made) {
            std::string& text = texts.emplace_back(one->getReader().getDecodedSubject() + " ->");
            for (const EmailAddress& to : one->getRecipients()) text += " " + to.getAddress();
        }
        return texts;
    }
    using Texts = std::vector<std::string>;
    std::vector<EmailPtr> made;
};

TEST_F(MailingLists, StrangersUseUpNobodyElsesLimit) {
    MailingListSettings settings;
    settings.maxTriggersPerDay = 1;
    domain("b.com");
    user("carl", "b.com");
    put(settings);
    putMembers({"ann@a.com"});
    EXPECT_EQ(send({"who@w.com", "TRIGGER", false}), (Texts{" -> ann@a.com"}));
    // An account of another customer counts as one, also when a list of his own hands it on.
    EXPECT_EQ(send({"carl@b.com", "TRIGGER", true, SPFResult::none, "carl@b.com", tooMany}), Texts());
    EXPECT_EQ(send({"carl@b.com", "TRIGGER", true, SPFResult::none, {}, tooMany, "carl@b.com"}), Texts());
    const std::string_view ann = "ann@a.com";
    EXPECT_EQ(send({ann, "TRIGGER", true, SPFResult::none, ann}), (Texts{" -> ann@a.com"}));
    EXPECT_EQ(send({ann, "TRIGGER", true, SPFResult::none, ann, tooMany}), Texts());
}

TEST_F(MailingLists, HandMessagesOnToTheirMembers) {
    MailingListSettings settings;
    settings.useTriggeredReplyTo = settings.useTriggeredFrom = settings.useSMTPSender = true;
    settings.triggeredReplyTo = settings.triggeredFrom = EmailAddress("list@a.com");
    settings.useNotifyAddress = true;
    settings.maxTriggersPerDay = 2;
    settings.notifyOnTriggerFail = true;
    settings.notifyBody = "####ACTION####/####DETAILS####/####ADDRESSCOUNT####/####FROMADDRESS####";
    domain("b.com");
    user("carl", "b.com");
    put(settings);
    putMembers({"x@x.com", "ann@a.com"});
    MailingList list = get();
    list.addGroup("staff");
    list.addDomain("b.com");
    ASSERT_TRUE(list.saveState());

    EXPECT_EQ(send({"who@w.com", "Big trigger, news"}),
              (Texts{"Big , news -> ann@a.com x@x.com carl@b.com",
                     "Mailing List Notification - Mailing List Triggered -> admin@example.com"}));
    EXPECT_EQ(made[0]->getEnvelopeSender().getAddress(), "list@a.com");
    const std::string text = TestEmails::textOf(*made[0]);
    EXPECT_NE(text.find("From: <list@a.com>\r\n"), text.npos);
    EXPECT_NE(text.find("Reply-To: <list@a.com>\r\n"), text.npos);
    EXPECT_NE(text.find("Precedence: list\r\n"), text.npos);
    EXPECT_NE(text.find("Hello."), text.npos);
    EXPECT_NE(TestEmails::textOf(*made[1]).find("Mailing List Triggered/None/2/who@w.com"), text.npos);

    EXPECT_EQ(send({"who@w.com", "no such word"}), Texts());
    EXPECT_EQ(send({"who@w.com", "TRIGGER \xC3\xA4"})[0], " \xC3\xA4 -> ann@a.com x@x.com carl@b.com");
    EXPECT_NE(TestEmails::textOf(*made.back()).find("Failed To Trigger/Reached daily trigger limit."),
              std::string::npos);
    EXPECT_EQ(send({"who@w.com", "TRIGGER", true, SPFResult::none, {}, tooMany}),
              (Texts{"Mailing List Notification - Failed To Trigger -> admin@example.com"}));
    EXPECT_EQ(get().getToday().triggerCount, 2u);
    const platform::ClockShift tomorrow(std::chrono::hours(24));
    EXPECT_EQ(send({"who@w.com", "TRIGGER =?x-unheard-of?B?GyRCRnw=?="}).size(), 2u);
    EXPECT_EQ(made[0]->getReader().getEnvelope().getSubject(), "=?x-unheard-of?B?GyRCRnw=?=");
    EXPECT_EQ(get().getToday().triggerCount, 1u);
}

TEST_F(MailingLists, ServeMoreMembersThanAMessageCanName) {
    put({});
    MailingList list = get();
    for (int i = 0; i < 20481; ++i) (void)list.addAddress(EmailAddress(intToString(i, 5) + "@x.com"));
    ASSERT_TRUE(list.saveState());
    send({"who@w.com", "TRIGGER"});
    std::size_t served = 0;
    for (const EmailPtr& copy : made) served += copy->getRecipientCount();
    EXPECT_EQ(made.size(), 3u);
    EXPECT_EQ(served, 20481u);
}

TEST_F(MailingLists, AddAndRemoveWhoeverAsks) {
    MailingListSettings settings;
    settings.allowAutoAdd = settings.allowAutoRemove = true;
    settings.sendAddedMessage = settings.sendRemovedMessage = true;
    settings.addedMessageSubject = "Welcome";
    settings.removedMessageSubject = "Bye";
    settings.autoRemoveSubject = "löschen";
    settings.triggerText = "fiyat";
    settings.maxAddressesPerIPPerDay = 2;
    settings.maxAddresses = 3;
    settings.useNotifyAddress = true;
    settings.notifySubject = "####DETAILS####";
    put(settings);

    EXPECT_EQ(send({"x@x.com", ""}), (Texts{"Welcome -> x@x.com", "None -> admin@example.com"}));
    EXPECT_NE(TestEmails::textOf(*made[0]).find("\r\nIn-Reply-To: <1@x.com>\r\n"), std::string::npos);
    EXPECT_EQ(send({"X@x.com", ""}), Texts());
    EXPECT_EQ(send({"y@x.com", "hello"}), Texts());
    const std::string limit = "Exceeded maximum addresses per IP per day limit.";
    EXPECT_EQ(send({"y@x.com", ""}), (Texts{"Welcome -> y@x.com", "None -> admin@example.com",
                                            limit + " Whoever asks next is refused. -> admin@example.com"}));
    EXPECT_EQ(send({"z@x.com", ""}), Texts{limit + " -> admin@example.com"});
    const bool isStranger = true;  // whom nobody else tells
    EXPECT_EQ(send({"z@x.com", "", !isStranger}),
              (Texts{limit + " -> admin@example.com", "Failed To Add Address -> z@x.com"}));
    EXPECT_EQ(members(), "x@x.com y@x.com ");
    EXPECT_EQ(send({"x@X.com", "bitte LÖSCHEN"}), (Texts{"Bye -> x@X.com", "None -> admin@example.com"}));
    EXPECT_EQ(send({"x@X.com", "bitte LÖSCHEN"}), Texts());
    EXPECT_EQ(send({"x@X.com", "FİYAT: FİYATLAR ğ"}), (Texts{": LAR ğ -> y@x.com", "None -> admin@example.com"}));
    EXPECT_EQ(members(), "y@x.com ");
    EXPECT_EQ(get().getToday().removedCount, 1u);
    EXPECT_EQ(get().getToday().addedCount, 2u);
}

TEST_F(MailingLists, ANewOneTakesAllMailAndLetsItsMembersGo) {
    MailingListSettings settings = initNewMailingList(accounts, "news", "a.com").settings;
    settings.allowAutoRemove = true;
    put(settings);
    putMembers({"x@x.com", "ann@a.com"});
    EXPECT_EQ(send({"who@w.com", "Hello"}), Texts{"Hello -> ann@a.com x@x.com"});
    EXPECT_EQ(send({"who@w.com", "Remove me?"}).size(), 1u);
    const std::string_view signedSubject = "=?utf-8?Q?h=C3=A4llo?=";
    EXPECT_EQ(send({"who@w.com", signedSubject}).size(), 1u);
    EXPECT_EQ(made.at(0)->getReader().getEnvelope().getSubject(), signedSubject);
    EXPECT_EQ(send({"x@x.com", "REMOVE ME"}), Texts());
    EXPECT_EQ(members(), "ann@a.com ");
}

TEST_F(MailingLists, TheLogSaysWhyTheyTakeAMessageNot) {
    put({});
    ASSERT_TRUE(platform::makeFolder(file("logs")));
    accounts.setBaseFolder(root());
    accounts.applyLogSettings({}, false);
    EXPECT_EQ(send({"who@w.com", "Hello"}), Texts());
    EXPECT_NE(
        read("logs\\accounts_0.txt")
            .find("From=who@w.com, To=news@a.com: Not taken by the mailing list. The subject lacks the trigger text."),
        std::string::npos);
}

// A name on an envelope proves nothing: only a login does for the server's own users.
TEST_F(MailingLists, BelieveNoForgedSender) {
    MailingListSettings settings;
    settings.allowAutoRemove = settings.useOnlyMembersCanTrigger = true;
    put(settings);
    putMembers({"ann@a.com", "x@x.com"});
    EXPECT_EQ(send({"ann@a.com", "trigger", false}), Texts());
    EXPECT_EQ(send({"ann@a.com", "remove me", false}), Texts());
    EXPECT_EQ(send({"x@x.com", "trigger", false, SPFResult::fail}), Texts());
    EXPECT_EQ(send({"x@x.com", "remove me", false, SPFResult::fail}), Texts());
    EXPECT_EQ(send({"y@x.com", "trigger", true}), Texts());
    EXPECT_EQ(members(), "ann@a.com x@x.com ");

    // Nor does another's login.
    registry.aliases.add({"anna", "a.com", "ann", "a.com"});
    load();
    putMembers({"anna@a.com"});
    EXPECT_EQ(send({"ann@a.com", "trigger", true, SPFResult::none, "bob@a.com"}), Texts());
    EXPECT_EQ(send({"x@x.com", "remove me", true, SPFResult::none, "bob@a.com"}), Texts());
    (void)send({"anna@a.com", "remove me", true, SPFResult::none, "ann@a.com"});
    EXPECT_EQ(members(), "ann@a.com x@x.com ");

    EXPECT_EQ(send({"ann@a.com", "trigger", true}).size(), 1u);
    EXPECT_EQ(send({"x@x.com", "trigger", false}).size(), 1u);
    send({"x@x.com", "remove me", false});
    EXPECT_EQ(members(), "ann@a.com ");
    domain("backup.com", DomainMode::backup);  // whose users log in elsewhere
    load();
    putMembers({"y@backup.com"});
    EXPECT_EQ(send({"y@backup.com", "trigger", false}).size(), 1u);
    EXPECT_EQ(send({"bob@a.com", "trigger", true}), Texts());
    MailingList list = get();
    list.addDomain("A.com");
    ASSERT_TRUE(list.saveState());
    EXPECT_EQ(send({"bob@a.com", "trigger", true}).size(), 1u);
}

TEST_F(MailingLists, KnowTheirMembersByAnyAddress) {
    domain("b.com");
    for (const char* domain : {"a.com", "b.com"}) registry.aliases.add({"info", domain, "bob", "a.com"});
    MailingListSettings settings = initNewMailingList(accounts, "news", "a.com").settings;
    settings.allowAutoRemove = settings.useOnlyMembersCanTrigger = true;
    put(settings);
    const auto mayPost = [&](std::string_view from, std::string_view login, bool trusted = true) {
        return !send({from, "Hello", trusted, SPFResult::none, login}).empty();
    };
    for (const char* known : {"bob@a.com", "info@a.com"}) {
        putMembers({known, "x@x.com"});
        for (const char* from : {"bob@a.com", "info@a.com", "info@b.com"}) {
            EXPECT_TRUE(mayPost(from, "bob@a.com")) << known << from;
            EXPECT_TRUE(mayPost(from, "")) << known << from;  // from the office's own machines
            EXPECT_FALSE(mayPost(from, "", false)) << known << from;
            EXPECT_FALSE(mayPost(from, "ann@a.com")) << known << from;
        }
        EXPECT_FALSE(mayPost("ann@a.com", "ann@a.com"));
        EXPECT_EQ(send({"info@b.com", "remove me", true, SPFResult::none, "bob@a.com"}), Texts());
        EXPECT_EQ(members(), "x@x.com ");
    }
    MailingList list = get();
    list.addDomain("a.com");
    ASSERT_TRUE(list.saveState());
    EXPECT_TRUE(mayPost("info@b.com", "bob@a.com"));
    putMembers({"info@b.com"});
    EXPECT_EQ(send({"bob@a.com", "remove me", true, SPFResult::none, "bob@a.com"}), Texts());
    EXPECT_EQ(members(), "x@x.com ");
}

// Another server's list that has this one as a member sends back what it got from here.
TEST_F(MailingLists, KnowAgainWhatTheyHaveHandedOn) {
    put(initNewMailingList(accounts, "news", "a.com").settings);
    putMembers({"list@far.org"});
    ASSERT_EQ(send({"who@w.com", "Hello", true}).size(), 1u);
    EXPECT_TRUE(made[0]->mayBeSigned());
    ASSERT_EQ(send({"who@w.com", "Hello", false}).size(), 1u);
    EXPECT_FALSE(made[0]->mayBeSigned());
    const EmailPtr back = TestEmails::make(TestEmails::textOf(*made[0]), false);
    back->setEnvelopeSender(EmailAddress("list@far.org"));
    ASSERT_TRUE(back->addRecipient(EmailAddress("news@a.com"), 10, false));
    made.clear();
    EXPECT_TRUE(accounts.deliverLocal("TEST", *back, made).empty());
    EXPECT_TRUE(made.empty());
}

TEST_F(MailingLists, TakeTenSimultaneousCommands) {
    MailingListSettings settings;
    settings.allowAutoAdd = true;
    put(settings);
    std::vector<std::thread> threads;
    for (int i = 0; i < 10; ++i)
        threads.emplace_back([&, i] {
            EmailPtr mail = TestEmails::make("Subject:\n\n");
            mail->setEnvelopeSender(EmailAddress(intToString(i, 5) + "@x.com"));
            EXPECT_TRUE(mail->addRecipient(EmailAddress("news@a.com"), 10, false));
            std::vector<EmailPtr> answers;
            EXPECT_TRUE(accounts.deliverLocal("TEST", *mail, answers).empty());
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(get().getAddresses().size(), 10u);
    EXPECT_EQ(get().getToday().addedCount, 10u);
}

TEST_F(MailingLists, KeepTheirFileInOrder) {
    put({});
    write("news.ini",
          "{ addresses\r\n -=bob@x.com\r\n -=\r\n -=Ann@x.com\r\n -=nobody\r\n}\r\n"
          "{ todayrecord\r\n lastmodtime=20010101\r\n todaysaddedcount=7\r\n}\r\n");
    EXPECT_EQ(members(), "Ann@x.com bob@x.com ");
    EXPECT_EQ(get().getToday().addedCount, 0u);

    // An editor keeps what mail did meanwhile.
    MailingList edited = get();
    putMembers({"new@x.com"});
    edited.removeAddress(EmailAddress("ANN@x.com"));
    ASSERT_TRUE(edited.addAddress(EmailAddress("BOB@x.com")));
    EXPECT_FALSE(edited.addAddress(EmailAddress("nobody")));
    ASSERT_TRUE(edited.saveEditedState());
    EXPECT_EQ(members(), "BOB@x.com new@x.com ");
    const std::string text = read("news.ini");
    ASSERT_TRUE(edited.loadState());
    ASSERT_TRUE(edited.saveState());
    EXPECT_EQ(read("news.ini"), text);

    putMembers({"late@x.com"});
    edited.settings.file = edited.settings.file.str() + ".moved";
    ASSERT_TRUE(edited.saveEditedState());
    EXPECT_TRUE(edited.hasAddress(EmailAddress("late@x.com")));
}

}  // namespace
}  // namespace ovx
