#include <gmock/gmock.h>

#include "core/text/strings.h"
#include "testing/retrieval/test_retrieval.h"
using namespace ovx;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::SizeIs;

namespace {

class RetrievedMailTest : public TestRetrieval {
protected:
    RetrievedMailTest() {
        byHeader.useHeaderAddresses = true;
        EXPECT_TRUE(byHeader.addHeaderDomain({"example.com", false, ""}));
        EXPECT_TRUE(byHeader.addHeaderDomain({"old.example", true, "example.com"}));
    }
    void offerText(std::string text) {
        replaceAll(text, "\n", "\r\n");
        remote.add(uintToString(++offered), text);
    }
    // A line for each mail, with its recipients. Notices pass no filter.
    std::vector<std::string> takeRecipients() {
        std::vector<std::string> all;
        for (const auto& kept : mails.take()) {
            std::string& line = all.emplace_back(kept.filter ? "mail" : "notice");
            for (const EmailAddress& recipient : kept.mail->getRecipients()) line += " " + recipient.getAddress();
        }
        return all;
    }
    static std::string times(int count, std::string_view text) {
        std::string all;
        while (count-- > 0) all += text;
        return all;
    }
    POP3RetrAuto byHeader;
    unsigned offered = 0;
};

TEST_F(RetrievedMailTest, SortsADomainsMailByItsHeader) {
    byHeader.checkHeaders.add("DELIVERED-TO:");
    offerText("To: Ann <ann@example.com>, eve@far.example\nCc: bob@old.example,\n ANN@example.com\n");
    offerText(times(30, "X-Other: x\n") + "Delivered-To:\n bob@example.com\nDelivered-To: ann@example.com\n");
    offerText("To: bob@example.com\nContent-Type: multipart/mixed; boundary=b\n\n" + times(3000, "--b\n\nx\n"));
    offerText("Bcc: nobody@example.com\n");
    offerText("To: eve@far.example\n\nTo: ann@example.com\n");
    offerText("To: " + times(5000, "eve@far.example,\n ") + "ann@example.com\n");
    EXPECT_THAT(fetch(byHeader), HasSubstr("Retrieved email contained no recipients."));
    EXPECT_THAT(takeRecipients(), ElementsAre("mail ann@example.com bob@example.com", "mail bob@example.com",
                                              "mail bob@example.com", "mail ann@example.com"));
    EXPECT_THAT(remote.ids(), ElementsAre("4", "5"));  // nobody has that name, and the other names nobody
    EXPECT_THAT(fetch(byHeader), HasSubstr("downloaded 0 emails."));

    byHeader.useOnlyDeliverToExistentUsers = true;
    byHeader.setForAddresses({EmailAddress("archive@far.example")});
    offerText("To: nobody@example.com, bob@old.example\n");
    fetch(byHeader);
    EXPECT_THAT(takeRecipients(), ElementsAre("mail archive@far.example bob@example.com"));
}

TEST_F(RetrievedMailTest, FindsWhomBlindCopiesAndListsAreFor) {
    offerText("Delivered-To: box@far.example\nDelivered-To: ann@example.com\nTo: list@far.example\n");
    offerText("X-Original-To: ann@old.example\nDelivered-To: bob@example.com\nTo: eve@far.example, bob@example.com\n");
    offerText("Envelope-To: gone@example.com\nTo: gone@example.com, ann@example.com\n");  // Ann has one of her own
    fetch(byHeader);
    EXPECT_THAT(takeRecipients(), ElementsAre("mail ann@example.com", "mail ann@example.com"));
    EXPECT_THAT(remote.ids(), ElementsAre("3"));
}

// As Postfix, Exim and Dovecot write it for a mailbox that takes all mail of a domain.
TEST_F(RetrievedMailTest, GivesEachPersonHisOwnOfAWholeDomainsMail) {
    user("info", "example.com");
    Domain domain = *registry.findDomain("example.com")->settings;
    domain.useCatchAllUser = true;  // who is nobody
    domain.catchAllUser = "info";
    registry.putDomain(domain);
    load();
    mailbox.user = "info@example.com";
    const std::string box = "Return-Path: <eve@far.example>\nDelivered-To: info@example.com\n";
    const std::string dovecot =
        box +
        "Received: from mx.example.com\n\tby box.example.com with LMTP\n\tid x\n"
        "\t(envelope-from <eve@far.example>)\n\tfor <info@example.com>; Mon, 5 Jan 2026 09:00:00 +0100\n";
    const auto through = [](std::string_view whom) {
        return "Received: from far.example (far.example [192.0.2.1])\n\tby mx.example.com (Postfix) with ESMTPS id "
               "4x\n" +
               (whom.empty() ? "" : "\tfor <" + std::string(whom) + ">") + "; Mon, 5 Jan 2026 09:00:00 +0100 (CET)\n";
    };
    const std::string toBoth = "To: Ann <ann@example.com>\nCc: bob@example.com, eve@far.example\n";
    const std::string toNobody = "To: undisclosed-recipients:;\n";
    const std::pair<std::string, std::string> cases[] = {
        // Postfix
        {"X-Original-To: bob@example.com\n" + box + through("") + toBoth, "mail bob@example.com"},
        {"X-Original-To: info@example.com\n" + box + toBoth, "mail info@example.com"},  // a blind copy
        {box + "Delivered-To: bob@example.com\nDelivered-To: ann@example.com\n" + toBoth, "mail bob@example.com"},
        {"Delivered-To: catchall@example.com\n" + toBoth, "mail ann@example.com bob@example.com"},
        // Exim
        {"Envelope-to: bob@example.com,\n ann@example.com\nDelivery-date: x\n" + toNobody,
         "mail ann@example.com bob@example.com"},
        {"Envelope-to: bob@example.com\n" + box + toBoth, "mail bob@example.com"},
        // Dovecot
        {dovecot + through("") + toBoth, "mail ann@example.com bob@example.com"},
        {dovecot + through("ann@example.com") + toNobody, "mail ann@example.com"},
        {dovecot + through("info@example.com") + toNobody, "mail info@example.com"},
        // The mailbox is info@far.example.
        {"Delivered-To: info@far.example\n" + through("info@example.com") + toNobody, "mail info@example.com"},
    };
    for (const auto& [header, expected] : cases) {
        offerText(header);
        fetch(byHeader);
        EXPECT_THAT(takeRecipients(), ElementsAre(expected)) << header;
    }
}

TEST_F(RetrievedMailTest, TellsNobodyWhoElseHadABlindCopy) {
    const std::string own = "Envelope-To: ann@example.com\n", rest = "To: ann@example.com\n\nHello\n";
    offerText("Envelope-To: ann@example.com,\n bob@example.com\nDelivered-To: box@far.example\n" + rest);
    offerText(own + rest);
    fetch(byHeader);
    const auto arrived = mails.take();
    ASSERT_THAT(arrived, SizeIs(2));
    EXPECT_EQ(arrived[0].mail->getRecipientCount(), 2);
    EXPECT_THAT(arrived[0].text(), AllOf(HasSubstr("To: ann@example.com"), Not(HasSubstr("bob@"))));
    EXPECT_THAT(arrived[1].text(), HasSubstr("Envelope-To: ann@example.com"));
}

TEST_F(RetrievedMailTest, KeepsMailThereWhileNobodyKnowsWhoExists) {
    Accounts unread(systems);
    systems.accounts = &unread;
    byHeader.useOnlyDeliverToExistentUsers = true;
    offerText("To: ann@example.com\n");
    fetch(byHeader);
    EXPECT_THAT(remote.ids(), SizeIs(1));
}

TEST_F(RetrievedMailTest, TellsTheOwnerOfLargeMailAndLeavesThereWhatGoesRound) {
    change([](MailServerSettings& s) { s.maxMailSizeKB = 10; });
    const std::string head = "From: eve@far.example\nTo: ann@example.com\n";
    const std::string large = head + "Bcc: bob@example.com\n\n" + times(2000, "some text\n");
    offerText(large);
    offerText(times(49, "Received: x\n") + head + "\nReceived: in the text\n");
    offerText(times(50, "received: x\n") + head);
    EXPECT_THAT(fetch(byHeader), AllOf(HasSubstr("Retrieved email exceeded the general maximum email size of 10 KB."),
                                       HasSubstr("Retrieved mail exceeded maximum hop count (51 hops)."),
                                       HasSubstr("downloaded 3 emails.")));
    EXPECT_THAT(takeRecipients(),
                ElementsAre("notice ann@example.com", "notice bob@example.com", "mail ann@example.com"));
    EXPECT_THAT(remote.ids(), ElementsAre("1", "3"));
    EXPECT_THAT(fetch(byHeader), HasSubstr("downloaded 0 emails."));
    mailbox.useLeaveCopyOnServer = true;
    mailbox.deleteAfterCount = 1;  // without those that are to stay
    offerText(large);
    offerText(head);
    EXPECT_THAT(fetch(byHeader), HasSubstr("downloaded 2 emails."));
    EXPECT_THAT(remote.ids(), ElementsAre("1", "3", "4", "5"));
}

TEST_F(RetrievedMailTest, AsksForTheLimitOfTheOwnersGroup) {
    Group group = *registry.findGroup(defaultGroupName);
    group.useMaxMailSizeKB = true;
    group.maxMailSizeKB = 10;
    registry.groups.put(group);
    load();
    offerText("From: eve@far.example\n\n" + times(2000, "some text\n"));
    EXPECT_THAT(fetch(), HasSubstr("Retrieved email exceeded the user's maximum email size of 10 KB."));
    EXPECT_THAT(takeRecipients(), ElementsAre("notice ann@example.com"));
}

TEST_F(RetrievedMailTest, KeepsMailThereForAFullMailbox) {
    change([](MailServerSettings& s) { s.maxAccountSizeKB = 10; });
    const EmailPtr large = TestEmails::make("\n" + times(900, "some text\n"));
    ASSERT_TRUE((*accounts.openAccount("TEST", "ann", "example.com", false))->insertEmail("TEST", *large, "Inbox", {}));
    offerText("To: ann@example.com\n\n" + times(200, "some text\n"));
    offerText("To: ann@example.com, bob@example.com\n\n" + times(200, "some text\n"));
    EXPECT_THAT(fetch(byHeader), HasSubstr("User account full: ann@example.com"));
    // What others take comes once: here it waits for her.
    EXPECT_THAT(takeRecipients(), ElementsAre("mail ann@example.com bob@example.com"));
    EXPECT_THAT(remote.ids(), ElementsAre("1"));
    change([](MailServerSettings& s) { s.maxAccountSizeKB = 100; });
    fetch(byHeader);
    EXPECT_THAT(takeRecipients(), ElementsAre("mail ann@example.com"));
    EXPECT_THAT(remote.ids(), IsEmpty());
    EXPECT_EQ(spam.learned, 2);  // each once, however often it was fetched
}

TEST_F(RetrievedMailTest, LeavesThereWhatIsLargerThanTheMailboxAndTellsItsOwnerOnce) {
    change([](MailServerSettings& s) { s.maxAccountSizeKB = 10; });
    registry.aliases.add({"info", "example.com", "ann", "example.com"});
    load();
    offerText("From: eve@far.example\nTo: ann@example.com, info@example.com\n\n" + times(2000, "some text\n"));
    for (const bool isForMany : {false, true}) {
        const auto visit = [&] { return isForMany ? fetch(byHeader) : fetch(); };
        visit();
        EXPECT_THAT(takeRecipients(), ElementsAre("notice ann@example.com"));
        visit();
        EXPECT_THAT(takeRecipients(), IsEmpty());
        EXPECT_THAT(remote.ids(), SizeIs(1));
    }
    EXPECT_EQ((*accounts.openAccount("TEST", "ann", "example.com", false))->viewDirectory("TEST", "Inbox")->getCount(),
              0u);
}

TEST_F(RetrievedMailTest, KeepsMailThereForWhoeverIsNotHereNow) {
    POP3RetrAuto forBob;
    forBob.setForAddresses({EmailAddress("bob@example.com")});
    byHeader.useOnlyDeliverToExistentUsers = true;
    offerText("To: bob@example.com\n");
    const User bob = *registry.findUser("bob", "example.com");
    const Domain domain = *registry.findDomain("example.com")->settings;
    const std::function<void()> changes[] = {
        [&] {
            User disabled = bob;
            disabled.enabled = false;
            registry.putUser("example.com", disabled);
        },
        [&] {
            Domain disabled = domain;
            disabled.enabled = false;
            registry.putUser("example.com", bob);
            registry.putDomain(disabled);
        },
        [&] {
            registry.putDomain(domain);
            registry.remove(RecordKind::users, {"bob"}, "example.com");
        },
    };
    for (const auto& change : changes) {
        change();
        load();
        fetch(forBob);
        EXPECT_THAT(takeRecipients(), IsEmpty());
        EXPECT_THAT(remote.ids(), SizeIs(1));
        if (!registry.findUser("bob", "example.com")) break;
        fetch(byHeader);
        EXPECT_THAT(takeRecipients(), IsEmpty());
        EXPECT_THAT(remote.ids(), SizeIs(1));
    }
    registry.putUser("example.com", bob);
    load();
    fetch(forBob);
    EXPECT_THAT(takeRecipients(), ElementsAre("mail bob@example.com"));
    EXPECT_THAT(remote.ids(), IsEmpty());
}

TEST_F(RetrievedMailTest, AppliesTheAntiSpamChecksThatAreChosenForItsKind) {
    SMTPSettings smtp;
    SPAMSettings& s = smtp.spam;
    s.useSpam = s.useSpamWhiteList = s.useSpamBlackList = s.useDKIM = true;
    s.spamWhiteListEvent = {true, "WHITE"};
    s.spamBlackListActions.refuseText = "Not from ####FROMIP####.";
    s.dkimNoneEvent = {true, "UNSIGNED"};
    const auto fetchOne = [&](std::string_view white, std::string_view black) {
        s.spamWhiteList = IPGate(white);
        s.spamBlackList = IPGate(black);
        spam.applySettings(smtp);
        offerText("From: eve@far.example\n");
        return fetch();
    };
    const auto onlyMail = [&] {
        auto kept = mails.take();
        EXPECT_THAT(kept, SizeIs(1));
        return kept.empty() ? TestEmails::make("") : std::move(kept[0].mail);
    };
    const std::string server = "127.0.0.1", sender = "s=eve@*", recipient = "d=ann@*";

    settings.useSpamBlackListForAutos = settings.useDkimForAutos = true;
    fetchOne("", server);
    EXPECT_THAT(onlyMail()->getCustomEvents(), SizeIs(1));

    settings.useSpamWhiteListForUsers = settings.useSpamBlackListForUsers = settings.useDkimForUsers = true;
    for (const std::string& white : {server, sender, recipient}) {
        EXPECT_THAT(fetchOne(white, server), HasSubstr("is white listed."));
        EXPECT_THAT(onlyMail()->getCustomEvents(), AllOf(Contains("WHITE"), Not(Contains("UNSIGNED"))));
    }
    for (const std::string& black : {server, sender, recipient}) {
        EXPECT_THAT(fetchOne("", black), HasSubstr("is black listed."));
        EXPECT_THAT(mails.take(), IsEmpty());
    }
    settings.useSendSpamBlackListFailure = settings.useSendBayesFailure = true;  // its sender may be anybody
    fetchOne("", server);
    EXPECT_THAT(mails.take(), IsEmpty());

    s.spamBlackListActions.refuse = false;
    settings.useBayesForUsers = true;
    spam.bayes.text = "Bayesian filter disabled.";
    EXPECT_THAT(fetchOne("", server), HasSubstr("Bayesian Scoring: Bayesian filter disabled."));
    const EmailPtr flagged = onlyMail();
    EXPECT_TRUE(flagged->isSpamFlagged());
    EXPECT_THAT(flagged->getCustomEvents(), Contains("UNSIGNED"));

    spam.bayes = {.checked = true, .score = 99.5, .detected = true, .refuse = true, .text = "Spam."};
    EXPECT_THAT(fetchOne("", ""), HasSubstr("Bayesian Scoring: Score=99.50%"));
    EXPECT_THAT(takeRecipients(), IsEmpty());
    EXPECT_THAT(remote.ids(), IsEmpty());
}

}  // namespace
