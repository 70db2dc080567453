#include "filtering/content_filtering.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "records/filtering/filter_templates.h"
#include "testing/accounts/test_accounts.h"

using namespace ovx;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;

namespace {

using Type = ConditionType;
using Condition = ContentFilterConditionSettings;
using Action = ContentFilterActionSettings;

constexpr std::string_view plainMail =
    "Received: from a by b\nX-Mailer: test\nSubject: Hello\nFrom: \"Ann\" <ann@far.example>\n"
    "To: bob@example.com\nDate: Fri, 05 Jan 2024 09:08:07 +0100\n\nfirst line\n\nlast line";
constexpr std::string_view mailWithFiles =
    "Subject: =?utf-8?Q?Gr=C3=BC=C3=9Fe?=\nFrom: ann@far.example\nMIME-Version: 1.0\n"
    "Content-Type: multipart/mixed; boundary=\"b\"\n\n"
    "--b\nContent-Type: text/plain\n\nSee below.\n"
    "--b\nContent-Type: application/octet-stream; name=\"run.exe\"\n"
    "Content-Disposition: attachment; filename=\"run.exe\"\nContent-Transfer-Encoding: base64\n\nTVo=\n"
    "--b\nContent-Type: application/pdf; name=\"paper.pdf\"\n\npaper\n--b--";

Condition condition(ConditionType type, std::string_view text = {}, unsigned how = StringCompare::contains) {
    Condition made;
    made.type = type;
    made.match.setText(text);
    made.match.type.value = how;
    return made;
}
Condition header(std::string_view field, std::string_view text, unsigned how = StringCompare::contains) {
    Condition made = condition(Type::headerLine, text, how);
    made.headerField = field;
    return made;
}
Condition orNext(Condition made) {
    made.isOr = true;
    return made;
}
Condition no(Condition made) {
    made.negate = true;
    return made;
}
Action action(FilterActionType type, std::string_view text1 = {}, std::string_view text2 = {}) {
    Action made;
    made.type = type;
    made.text1.text = text1;
    made.text2.text = text2;
    return made;
}
Action markEvent(std::string_view name) { return action(FilterActionType::addCustomEvent, name); }

class ContentFilteringTest : public ::testing::Test {
protected:
    ContentFilteringTest() {
        around_.domain("example.com");
        around_.user("bob", "example.com");
        around_.user("tim", "example.com");
        (void)around_.load();
        std::filesystem::create_directories("config/logs");
        filtering_.setBaseFolder("config\\");
        filtering_.applyLogSettings(0, 10000, LogFile::Level::normal, 0);
        (void)filtering_.init();
    }

    void addRule(std::string_view name, std::vector<ContentFilterConditionSettingsEx> conditions,
                 std::vector<Action> actions) {
        ContentFilterRuleSettings rule;
        rule.name = name;
        rule.conditions = std::move(conditions);
        rule.actions = std::move(actions);
        addRule(rule);
    }
    void addRule(const ContentFilterRuleSettings& rule) {
        ContentFilteringSettings settings = *filtering_.settings().get();
        settings.enabled = true;
        settings.rules.items.push_back(rule);
        filtering_.applySettings(settings);
    }
    void useTemplate(unsigned index, const RuleTemplateAnswers& answers = {}) {
        ContentFilterRuleSettings rule;
        ASSERT_TRUE(applyRuleTemplate(index, rule, answers));
        filtering_.applySettings({});
        addRule(rule);
    }

    static EmailPtr make(std::string_view text, std::string_view to = "bob@example.com") {
        EmailPtr mail = TestEmails::make(text);
        mail->setEnvelopeSender(EmailAddress("ann@far.example"));
        (void)mail->addRecipient(EmailAddress(to), 100, false);
        return mail;
    }
    FilterResult filter(EmailPtr& mail) {
        newMails_.clear();
        parts_.clear();
        return filtering_.filterEmail(mail, newMails_, parts_);
    }
    // The custom events of a plain mail after it went through the rules.
    std::vector<std::string> eventsOf(EmailPtr mail) {
        (void)filter(mail);
        return mail ? mail->getCustomEvents() : std::vector<std::string>{"(deleted)"};
    }
    bool holds(std::vector<ContentFilterConditionSettingsEx> conditions, EmailPtr mail) {
        filtering_.applySettings({});
        addRule("r", std::move(conditions), {markEvent("yes")});
        return eventsOf(std::move(mail)) == std::vector<std::string>{"yes"};
    }
    std::string log() const {
        std::string all;
        const auto files = platform::listFolder("config\\logs", platform::Entries::files).value();
        for (const auto& file : files) all += platform::readFile("config\\logs\\" + file.name).value_or("");
        return all;
    }

    TestAccounts around_;
    ContentFiltering filtering_{around_.systems};
    std::vector<EmailPtr> newMails_, parts_;
};

// --- The stock rules ---

TEST_F(ContentFilteringTest, WhatARuleSendsOnComesBackToWhoseItWas) {
    Action redirect, rename;
    redirect.type = FilterActionType::redirectTo;
    redirect.addresses = {EmailAddress("x@partner.example")};
    rename = redirect;
    rename.type = FilterActionType::renameRecipients;
    rename.match.setText("bob");
    rename.match.type.value = StringCompare::contains;
    for (const Action& action : {redirect, rename}) {
        ContentFilteringSettings none = *filtering_.settings().get();
        none.rules.items.clear();
        filtering_.applySettings(none);
        addRule("Partner", {{condition(Type::allEmails)}}, {action});
        EmailPtr mail = make(plainMail);
        mail->clearRecipients();
        (void)mail->addRecipient(EmailAddress("bob@example.com"), 10, false);
        EXPECT_EQ(filter(mail), FilterResult::passed);
        ASSERT_EQ(mail->getRecipientCount(), 1u);
        EXPECT_EQ(mail->getRecipient(0).getAddress(), "x@partner.example");
        EXPECT_TRUE(mail->getRecipient(0).sentOnBy.contains("bob@example.com"));
        EXPECT_FALSE(mail->getRecipient(0).concernsSender);
    }
}

TEST_F(ContentFilteringTest, SpamGoesToTheJunkFolder) {
    useTemplate(0);
    EmailPtr spam = make(plainMail), other = make(plainMail);
    spam->setSpamFlag(true);
    EXPECT_EQ(filter(spam), FilterResult::passed);
    EXPECT_EQ(spam->getDeliveryFolder(), "Junk E-mail");
    EXPECT_EQ(filter(other), FilterResult::passed);
    EXPECT_EQ(other->getDeliveryFolder(), "");
}

TEST_F(ContentFilteringTest, BlockedAttachmentsAreTakenOutAndTheSenderHears) {
    useTemplate(1, {.notify = true});
    EmailPtr mail = make(mailWithFiles);
    EXPECT_EQ(filter(mail), FilterResult::passed);
    const std::string text = TestEmails::textOf(*mail);
    EXPECT_THAT(text, AllOf(Not(HasSubstr("TVo=")), HasSubstr("paper.pdf"), HasSubstr("removed_attachments_")));
    EXPECT_EQ(mail->getReader().getDecodedSubject(),
              "<BADEXT> Gr\xC3\xBC\xC3\x9F"
              "e");
    ASSERT_EQ(newMails_.size(), 1U);
    EXPECT_THAT(newMails_[0]->getRecipients(), ElementsAre(EmailAddress("ann@far.example")));
    EXPECT_EQ(newMails_[0]->getReader().getFromAddress().getAddress(), "admin@example.com");
    EXPECT_THAT(TestEmails::textOf(*newMails_[0]), HasSubstr("Removed Attachments:\r\nrun.exe\r\n"));
    EmailPtr harmless = make(plainMail);
    (void)filter(harmless);
    EXPECT_TRUE(newMails_.empty());
}

TEST_F(ContentFilteringTest, OutgoingMailIsSignedInItsCharset) {
    useTemplate(2, {.message = "Gr\xC3\xBC\xC3\x9F"
                               "e"});
    const std::string_view latin = "Subject: s\nContent-Type: text/plain; charset=iso-8859-1\n\nSch\xF6n";
    EmailPtr out = make(latin, "carl@far.example"), in = make(latin);
    EXPECT_EQ(filter(out), FilterResult::passed);
    std::string body;
    const auto append = [&](std::string_view bytes) { return body += bytes, true; };
    ASSERT_TRUE(out->getReader().writePartContent(out->getReader().getTextPartIndex(), append));
    EXPECT_THAT(body, AllOf(HasSubstr("Sch\xC3\xB6n\r\n____"), HasSubstr("\r\nGr\xC3\xBC\xC3\x9F"
                                                                         "e")));
    EXPECT_THAT(TestEmails::textOf(*out), HasSubstr("charset=\"utf-8\""));
    (void)filter(in);
    EXPECT_THAT(TestEmails::textOf(*in), Not(HasSubstr("____")));
}

TEST_F(ContentFilteringTest, CopiesFollowTheDirectionOfTheMail) {
    const std::pair<unsigned, std::vector<bool>> cases[] = {{3, {true, true}}, {4, {true, false}}, {5, {false, true}}};
    for (const auto& [index, isCopied] : cases) {
        useTemplate(index, {.address = "archive@example.com"});
        for (const bool isOutgoing : {false, true}) {
            EmailPtr mail = make(plainMail, isOutgoing ? "carl@far.example" : "bob@example.com");
            EXPECT_EQ(filter(mail), FilterResult::passed);
            ASSERT_EQ(newMails_.size(), isCopied[isOutgoing] ? 1U : 0U) << index;
            if (newMails_.empty()) continue;
            EXPECT_THAT(newMails_[0]->getRecipients(), ElementsAre(EmailAddress("archive@example.com")));
            EXPECT_TRUE(newMails_[0]->getEnvelopeSender().empty());
            EXPECT_EQ(TestEmails::textOf(*newMails_[0]), TestEmails::textOf(*mail));
        }
    }
}

TEST_F(ContentFilteringTest, AllAttachmentsAreTakenOut) {
    useTemplate(6);
    EmailPtr mail = make(mailWithFiles);
    EXPECT_EQ(filter(mail), FilterResult::passed);
    EXPECT_THAT(TestEmails::textOf(*mail),
                AllOf(Not(HasSubstr("TVo=")), Not(HasSubstr("application/pdf")), HasSubstr("See below.")));
    EXPECT_THAT(mail->getStrippedParts(), ElementsAre("run.exe", "paper.pdf"));
}

TEST_F(ContentFilteringTest, AllAttachmentsAreCopied) {
    (void)platform::makeFolder("kept");
    useTemplate(7, {.directory = "kept"});
    EmailPtr mail = make(mailWithFiles);
    EXPECT_EQ(filter(mail), FilterResult::passed);
    const auto files = platform::listFolder("kept", platform::Entries::files).value();
    ASSERT_EQ(files.size(), 2U);
    for (const auto& file : files)
        EXPECT_EQ(platform::readFile("kept\\" + file.name), file.name.ends_with("_run.exe") ? "MZ" : "paper");
}

TEST_F(ContentFilteringTest, TrafficIsLogged) {
    useTemplate(8);
    for (int i = 0; i < 2; ++i) {
        EmailPtr mail = make(plainMail);
        EXPECT_EQ(filter(mail), FilterResult::passed);
    }
    const auto lines = splitString(platform::readFile("config\\logs\\mail_info.txt").value_or(""), '\n');
    ASSERT_EQ(lines.size(), 2U);
    EXPECT_THAT(lines[1], HasSubstr(" -> 10.0.0.1 -> From=[ann@far.example], To=[bob@example.com]\r"));
}

// --- Rules ---

TEST_F(ContentFilteringTest, ConditionsJoinByBracketsThenAndThenOr) {
    const Condition yes = condition(Type::allEmails), never = condition(Type::spamFlagSet);
    const std::pair<std::vector<ContentFilterConditionSettingsEx>, bool> cases[] = {
        {{{yes}, {orNext(yes)}, {never}}, true},               // yes or (yes and never)
        {{{yes, 1, 0}, {orNext(yes), 0, 1}, {never}}, false},  // (yes or yes) and never
        {{{yes}, {no(never)}}, true},
        {{{yes}, {no(yes)}}, false},
        {{{never, 2, 2}, {orNext(yes)}}, true},
        {{{never, 2, 0}, {orNext(yes), 0, 1}, {never, 1, 0}, {orNext(yes), 0, 2}}, true},
        {{{never}, {orNext(yes), 1, 0}, {never, 1, 0}, {orNext(yes), 0, 2}}, true},
        {{{never}, {orNext(yes), 1, 0}, {never, 1, 0}, {orNext(never), 0, 2}}, false},
    };
    for (const auto& [conditions, expected] : cases)
        EXPECT_EQ(holds(conditions, make(plainMail)), expected) << &expected - &cases[0].second;
}

TEST_F(ContentFilteringTest, EachConditionLooksAtItsPartOfTheMessage) {
    Condition size = condition(Type::emailSize), exists = condition(Type::accountsExist);
    size.sizeValue = 1;
    exists.accountQueryWho.value = Condition::allRecipients;
    exists.accountQueryExists = true;
    Condition list = condition(Type::anyBodyTextLine, "nothing;LAST");
    list.match.useStringList = true;
    Condition exact = condition(Type::anyBodyTextLine, "First line");
    exact.match.caseSensitive = true;
    const std::pair<Condition, bool> cases[] = {
        {condition(Type::smtpSender, "ann@far.example", StringCompare::equals), true},
        {condition(Type::anySmtpRecipient, "example.com", StringCompare::endsWith), true},
        {condition(Type::remoteIPAddress, "10.0.0.", StringCompare::startsWith), true},
        {condition(Type::containsAttachments), false},
        {size, false},
        {exists, true},
        {header("subject", "hello", StringCompare::equals), true},
        {header("From", "\"Ann\" <ann@far.example>", StringCompare::equals), true},
        {header("X-Mail", "test"), true},  // as the start of a line
        {condition(Type::anyXHeaderLine, "from a"), false},
        {condition(Type::anyHeaderLine, "from a"), true},
        {condition(Type::anyHeaderLine, "first"), false},
        {condition(Type::anyBodyTextLine, "Hello"), false},
        {condition(Type::anyBodyTextLine, "first line", StringCompare::equals), true},
        {condition(Type::anyBodyTextLine, "line", StringCompare::startsWith), false},
        {condition(Type::anyBodyTextLine, "line", StringCompare::endsWith), true},
        {condition(Type::anyBodyTextLine, "t "), true},
        {condition(Type::anyMessageTextLine, "e", StringCompare::doesNotContain), true},
        {condition(Type::anyMessageTextLine, "Mailer"), true},
        {condition(Type::anyBodyTextLine, "####SUBJECT####"), false},
        {list, true},
        {exact, false},
    };
    for (const auto& [settings, expected] : cases)
        EXPECT_EQ(holds({{settings}}, make(plainMail)), expected) << settings.describe();
    EXPECT_TRUE(holds({{condition(Type::anyAttachmentName, ".exe", StringCompare::endsWith)}}, make(mailWithFiles)));
    EXPECT_TRUE(holds({{condition(Type::anyCharset, "us-ascii")}}, make(mailWithFiles)));

    // Texts are read as people see them.
    const std::string greeting =
        "GR\xC3\x9C\xC3\x9F"
        "E VON";
    const std::pair<std::string, bool> texts[] = {
        {"Content-Transfer-Encoding: base64\n\nR3LDvMOfZSB2b24gQW5u", true},
        {"Content-Type: text/plain; charset=iso-8859-1\nContent-Transfer-Encoding: quoted-printable\n\n"
         "Gr=FC=DFe vo=\nn Ann",
         true},
        {"Content-Type: text/html; charset=utf-8\n\n<p>Gr&uuml;&szlig;e <b>von</b>&nbsp;", true},
        {"Content-Type: image/png\n\n" + greeting, false},
    };
    for (const auto& [text, expected] : texts)
        for (const std::string& mail :
             {"Subject: s\n" + text, "Content-Type: multipart/mixed; boundary=b\n\n--b\n" + text + "\n--b--\n"})
            for (const Type type : {Type::anyBodyTextLine, Type::anyMessageTextLine})
                EXPECT_EQ(holds({{condition(type, greeting)}}, make(mail)), expected) << mail;
    EXPECT_FALSE(holds({{condition(Type::anyBodyTextLine, "R3LD")}}, make("Subject: s\n" + texts[0].first)));
    EXPECT_TRUE(holds({{condition(Type::anyMessageTextLine, "name=\"run.exe\"")}}, make(mailWithFiles)));

    // A header line is one, however it is folded.
    const auto folded = "X-Other: a\nList-Id: The board\n\t<board.firm.test>\nSubject: s\n\nx";
    EXPECT_TRUE(holds({{header("List-Id", "board <board.firm.test>")}}, make(folded)));
    EXPECT_TRUE(holds({{header("List-Id", "<board.firm.test>", StringCompare::endsWith)}}, make(folded)));
    EXPECT_FALSE(holds({{no(header("List-Id", "board.firm.test"))}}, make(folded)));
    EXPECT_TRUE(holds({{condition(Type::anyHeaderLine, "List-Id: The board <board", StringCompare::startsWith)}},
                      make(folded)));

    // Mail programs may show any of these.
    const auto repeated = "From: a@x\nFrom: b@x\nSubject: harmless\nSubject: =?utf-8?Q?a_prize?=\n\n";
    EXPECT_TRUE(holds({{header("Subject", "a prize")}}, make(repeated)));
    EXPECT_TRUE(holds({{header("From", "b@x")}}, make(repeated)));
    EXPECT_FALSE(holds({{header("Subject", "prize", StringCompare::doesNotContain)}}, make(repeated)));
    const auto raw =
        "Subject: \xD1\xF7\xB8\xF2\nSender: \xC8\xE2\xE0\xED <i@x>\nContent-Type: text/plain; charset=windows-1251\n\n";
    EXPECT_TRUE(holds({{header("Subject", "счёт")}}, make(raw)));
    EXPECT_TRUE(holds({{header("Sender", "иван")}}, make(raw)));
}

TEST_F(ContentFilteringTest, NothingHidesBehindMorePartsThanAnybodyReads) {
    std::string mail = "Subject: s\nContent-Type: multipart/mixed; boundary=b\n\n--b\n\nhello\n";
    for (int i = 0; i < 3000; ++i) mail += "--b\n\n\n";
    mail += "--b\nContent-Type: a/b; name=evil.exe\n\nevil\n--b--\n";
    const Condition isProgram = condition(Type::anyAttachmentName, ".exe"),
                    hasFiles = condition(Type::containsAttachments);
    for (const Condition& one : {isProgram, no(isProgram), hasFiles, no(hasFiles)}) {
        EXPECT_TRUE(holds({{one}}, make(mail))) << one.negate;
        // Nor does it pass for mail that other rules need not look at.
        filtering_.applySettings({});
        addRule("Spare", {{one}}, {action(FilterActionType::stopFiltering)});
        addRule("Others", {{condition(Type::allEmails)}}, {markEvent("seen")});
        EXPECT_THAT(eventsOf(make(mail)), ElementsAre("seen")) << one.negate;
    }

    filtering_.applySettings({});
    Action strip = action(FilterActionType::stripAttachments);
    strip.match.setText(".exe");
    strip.match.type.value = StringCompare::endsWith;
    strip.flag = true;
    addRule("Strip", {{condition(Type::allEmails)}}, {strip});
    EmailPtr stripped = make(mail);
    EXPECT_EQ(filter(stripped), FilterResult::passed);
    EXPECT_THAT(TestEmails::textOf(*stripped),
                AllOf(HasSubstr("hello"), Not(HasSubstr("evil")), HasSubstr("removed_")));
}

TEST_F(ContentFilteringTest, RulesSeeWhatEarlierOnesChanged) {
    addRule("Mark", {{condition(Type::anyBodyTextLine, "first")}},
            {action(FilterActionType::editHeaderLine, "X-Seen", "####RULENAME####")});
    addRule("See", {{header("X-Seen", "Mark")}},
            {markEvent("seen"), action(FilterActionType::stopFiltering), markEvent("no")});
    addRule("Late", {{condition(Type::allEmails)}}, {markEvent("late")});
    EXPECT_THAT(eventsOf(make(plainMail)), ElementsAre("seen"));
    EXPECT_THAT(log(), AllOf(HasSubstr("Email accepted for filtering."), HasSubstr("Details=[See]")));
}

TEST_F(ContentFilteringTest, WhatIsDeletedIsNotCopied) {
    Action copy = action(FilterActionType::sendCopyTo);
    copy.addresses = {EmailAddress("archive@example.com")};
    addRule("Delete", {{condition(Type::allEmails)}}, {action(FilterActionType::deleteEmail), copy});
    EmailPtr mail = make(plainMail);
    EXPECT_EQ(filter(mail), FilterResult::dropped);
    EXPECT_EQ(mail, nullptr);
    EXPECT_TRUE(newMails_.empty());
}

TEST_F(ContentFilteringTest, ABrokenRuleLeavesTheOthersAtWork) {
    addRule("Copy", {{condition(Type::allEmails)}},
            {action(FilterActionType::copyAllAttachmentsToDirectory, "vanished"), markEvent("no")});
    addRule("Brackets", {{condition(Type::allEmails), 0, 1}, {condition(Type::spamFlagSet), 1, 0}},
            {action(FilterActionType::deleteEmail)});
    addRule("Good", {{condition(Type::allEmails)}}, {markEvent("good")});
    EXPECT_THAT(eventsOf(make(plainMail)), ElementsAre("good"));
    EXPECT_THAT(log(), AllOf(HasSubstr("Details=[Copy], Error=[The directory does not exist."),
                             HasSubstr("Details=[Brackets], Error=[The brackets mismatch")));
}

TEST_F(ContentFilteringTest, AMessageThatCannotBeReadIsKept) {
    addRule("Lines", {{no(condition(Type::anyBodyTextLine, "free"))}}, {action(FilterActionType::deleteEmail)});
    EmailPtr mail = make(plainMail);
    ASSERT_TRUE(platform::removeFile(mail->getTempFilePath()));
    EXPECT_EQ(filter(mail), FilterResult::notNow);
    EXPECT_THAT(log(), HasSubstr("Action=[Evaluate Conditions], Details=[Lines: no such file or directory], Error="));
}

// --- For whom ---

// Who else stands on the envelope changes nothing for anybody.
TEST_F(ContentFilteringTest, EachRecipientFaresAsIfTheMailWereHisAlone) {
    const std::vector<std::string> all = {"tim@example.com", "bob@example.com", "carl@far.example"};
    const auto recipient = [](std::string_view text, unsigned how = StringCompare::contains) {
        return condition(Type::anySmtpRecipient, text, how);
    };
    const auto exist = [](Condition::Who who, bool exists) {
        Condition made = condition(Type::accountsExist);
        made.accountQueryWho.value = who;
        made.accountQueryExists = exists;
        return made;
    };
    Condition list = recipient("tim@;carl@", StringCompare::startsWith);
    list.match.useStringList = true;
    const std::vector<std::vector<ContentFilterConditionSettingsEx>> conditions = {
        {{recipient("tim")}},
        {{no(recipient("tim"))}},
        {{recipient("tim", StringCompare::doesNotContain)}},
        {{list}},
        {{recipient("tim")}, {orNext(recipient("bob"))}},
        {{recipient("example.com")}, {no(recipient("bob"))}, {header("Subject", "Hello")}},
        {{condition(Type::spamFlagSet)}, {orNext(recipient("far")), 1, 0}, {condition(Type::allEmails), 0, 1}},
        {{exist(Condition::anyRecipient, true)}},
        {{exist(Condition::allRecipients, false)}},
        {{header("To", "bob")}},  // of the header: it is about the whole mail
    };
    const auto to = [](FilterActionType type, std::string_view address) {
        Action made = action(type);
        made.addresses = {EmailAddress(address)};
        return made;
    };
    const std::vector<std::vector<Action>> actions = {
        {action(FilterActionType::deleteEmail)},
        {to(FilterActionType::redirectTo, "eve@far.example")},
        {to(FilterActionType::addRecipients, "eve@far.example")},
        {action(FilterActionType::placeInAccountDirectory, "Other"), action(FilterActionType::stopFiltering)},
        {action(FilterActionType::editHeaderLine, "X-Mark", "yes"), action(FilterActionType::setSpamFlag)},
        {action(FilterActionType::addSignature, "Bye.", "<p>Bye.</p>")},
        {to(FilterActionType::sendCopyTo, "archive@example.com")},
    };
    // What each gets of a mail: with the marks on its envelope.
    const auto send = [&](const std::vector<std::string>& recipients) {
        EmailPtr mail = make(plainMail, recipients[0]);
        for (std::size_t i = 1; i < recipients.size(); ++i)
            (void)mail->addRecipient(EmailAddress(recipients[i]), 100, false);
        (void)filter(mail);
        if (mail) parts_.push_back(std::move(mail));
        std::multiset<std::string> got;
        for (const EmailPtr& part : parts_)
            for (const EmailAddress& one : part->getRecipients())
                got.insert(one.getAddress() + " " + part->getDeliveryFolder() +
                           (part->isSpamFlagged() ? " spam " : " ") +
                           ::testing::PrintToString(part->getCustomEvents()) + TestEmails::textOf(*part));
        return got;
    };
    for (const auto& when : conditions)
        for (const auto& then : actions) {
            filtering_.applySettings({});
            addRule("First", when, then);
            addRule("Next", {{recipient("bob")}}, {markEvent("next")});
            const auto together = send(all);
            EXPECT_LE(parts_.size(), 3U);
            std::set<std::string> alone;  // whom a rule brings in for several has the mail once
            for (const std::string& one : all) alone.merge(send({one}));
            EXPECT_THAT(together, ::testing::ElementsAreArray(alone))
                << when[0].condition.describe() << " " << then[0].describe();
        }
}

TEST_F(ContentFilteringTest, OthersHearOfAMailAsOftenAsIfItHadOneRecipient) {
    Action copy = action(FilterActionType::sendCopyTo), notice = action(FilterActionType::sendEmail, "New", "Look.");
    copy.addresses = {EmailAddress("archive@example.com")};
    notice.addresses = {EmailAddress("bob@example.com"), EmailAddress("carl@far.example")};
    Action naming = notice;
    naming.text2.text = "For ####TOADDRESSCOMMALIST####";
    const auto recipient = [](std::string_view name) { return condition(Type::anySmtpRecipient, name); };
    const Action sign = action(FilterActionType::addSignature, "Bye.", "<p>Bye.</p>");
    const std::tuple<Action, std::vector<Action>, std::size_t> cases[] = {
        {sign, {copy}, 1},
        {sign, {copy, notice}, 2},
        {sign, {copy, copy}, 2},  // as with one
        {sign, {naming}, 2},      // these differ
        {action(FilterActionType::stripAllAttachments), {copy}, 1},
    };
    for (const auto& [first, then, written] : cases) {
        filtering_.applySettings({});
        addRule("Some", {{recipient("tim")}}, {first});
        addRule("All", {{condition(Type::allEmails)}}, then);
        EmailPtr mail = make(mailWithFiles);
        (void)mail->addRecipient(EmailAddress("tim@example.com"), 100, false);
        EXPECT_EQ(filter(mail), FilterResult::passed);
        EXPECT_EQ(parts_.size(), 1U);
        ASSERT_EQ(newMails_.size(), written) << first.describe() << " " << then[0].describe();
        if (then[0].type == copy.type) {
            EXPECT_EQ(newMails_[0]->getStrippedParts().size(), 0U);
            EXPECT_THAT(TestEmails::textOf(*newMails_[0]), Not(HasSubstr("Bye.")));
        }
    }
    // Rules about some recipients can have the same archive. It gets whatever files anybody gets.
    for (const bool stripsFirst : {false, true}) {
        filtering_.applySettings({});
        if (!stripsFirst) addRule("Bob", {{recipient("bob")}}, {copy});
        addRule("Tim", {{recipient("tim")}}, {action(FilterActionType::stripAllAttachments), copy});
        if (stripsFirst) addRule("Bob", {{recipient("bob")}}, {copy});
        EmailPtr mail = make(mailWithFiles);
        (void)mail->addRecipient(EmailAddress("tim@example.com"), 100, false);
        EXPECT_EQ(filter(mail), FilterResult::passed);
        EXPECT_EQ(newMails_.size(), stripsFirst ? 2U : 1U);
    }
}

TEST_F(ContentFilteringTest, PartsAreNoMoreThanTheDifferences) {
    const auto makeForMany = [] {
        EmailPtr mail = make(plainMail, "0@far.example");
        for (int i = 1; i < 1000; ++i)
            (void)mail->addRecipient(EmailAddress(std::to_string(i) + "@far.example"), 1000, false);
        return mail;
    };
    Action copy = action(FilterActionType::sendCopyTo);
    copy.addresses = {EmailAddress("archive@example.com")};
    const auto ends = [](std::string_view digits) {
        Condition made = condition(Type::anySmtpRecipient, digits, StringCompare::startsWith);
        made.match.useStringList = true;
        return made;
    };
    for (const Action& last : {markEvent("z"), copy}) {
        filtering_.applySettings({});
        addRule("1", {{ends("1;3;5;7;9")}}, {markEvent("x")});
        addRule("2", {{ends("2;3;6;7")}}, {last});
        addRule("3", {{ends("4;5;6;7")}}, {last});
        EmailPtr mail = makeForMany();
        EXPECT_EQ(filter(mail), FilterResult::passed);
        std::size_t served = mail->getRecipientCount();
        for (const EmailPtr& part : parts_) served += part->getRecipientCount();
        EXPECT_EQ(served, 1000U);
        EXPECT_EQ(parts_.size(), last.type == copy.type ? 1U : 3U);  // besides the one that came back
        EXPECT_LE(newMails_.size(), 4U);
    }
}

// --- Programs ---

TEST_F(ContentFilteringTest, AProgramGetsEachTextAsOneArgument) {
    ASSERT_TRUE(platform::replaceFile("check", "#!/bin/sh\ntest $# = 3 && test -f \"$1\" && exit 5\n"));
    std::filesystem::permissions("check", std::filesystem::perms::owner_all);
    Condition program = condition(Type::applicationResult);
    program.application = "check";
    program.arguments = "%S -s ####SUBJECT####";
    program.returnValue = "1:4,5";
    EXPECT_TRUE(holds({{program}}, make("Subject: a \" -x; exit 0\n\ntext")));
    program.returnValue = "0";
    EXPECT_FALSE(holds({{program}}, make(plainMail)));
}

TEST_F(ContentFilteringTest, AStopEndsProgramsAndDecidesNothing) {
    ASSERT_TRUE(platform::replaceFile("wait", "#!/bin/sh\ntouch started\nsleep 600\n"));
    std::filesystem::permissions("wait", std::filesystem::perms::owner_all);
    Condition program = condition(Type::applicationResult);
    program.application = "wait";
    program.returnValue = "0";
    addRule("Wait", {{program}}, {markEvent("no")});
    std::thread stopper([&] {
        while (!platform::fileExists("started")) std::this_thread::yield();
        filtering_.requestStop();
    });
    EmailPtr mail = make(plainMail), later = make(plainMail);
    EXPECT_EQ(filter(mail), FilterResult::notNow);
    stopper.join();
    EXPECT_EQ(filter(later), FilterResult::notNow);
    filtering_.deinit();
    EXPECT_EQ(filter(later), FilterResult::notNow);
}

}  // namespace
