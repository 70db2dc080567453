#include "filtering/filter_action.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <thread>

#include "testing/message/test_emails.h"
#include "testing/service/test_systems.h"

using namespace ovx;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

namespace {

using Type = FilterActionType;

FilterActionSettings action(Type type, std::string_view text1 = {}, std::string_view text2 = {}) {
    FilterActionSettings made;
    made.type = type;
    made.text1.text = text1;
    made.text2.text = text2;
    return made;
}
FilterActionSettings to(Type type, std::vector<std::string_view> addresses) {
    FilterActionSettings made = action(type, "subject", "body");
    for (const auto address : addresses) made.addresses.emplace_back(address);
    return made;
}
FilterActionSettings matching(FilterActionSettings made, std::string_view text,
                              unsigned how = StringCompare::contains) {
    made.match.setText(text);
    made.match.type.value = how;
    return made;
}

class FilterActionTest : public ::testing::Test {
protected:
    FilterActionTest() {
        systems_.set([](auto& settings) {
            settings.adminEmail = EmailAddress("admin@example.com");
            settings.primaryDomain = "example.com";
        });
        log_.setPath("log.txt");
        log_.setLevel(LogFile::Level::normal);
        mail_ = make("Subject: Hello\nFrom: ann@far.example\nMessage-ID: <1@far.example>\n\ntext");
    }
    static EmailPtr make(std::string_view text) {
        EmailPtr mail = TestEmails::make(text);
        mail->setEnvelopeSender(EmailAddress("ann@far.example"));
        (void)mail->addRecipient(EmailAddress("bob@example.com", "Bob"), 100, false);
        (void)mail->addRecipient(EmailAddress("eve@example.com"), 100, false);
        return mail;
    }
    void run(const FilterActionSettings& settings) {
        newMails_.clear();
        (void)FilterAction(settings, tags_, systems_, Logging(log_, systems_.messages)).run(mail_, newMails_);
    }
    std::vector<std::string> recipients() const {
        std::vector<std::string> all;
        for (const EmailAddress& address : mail_->getRecipients()) all.push_back(address.getAddress());
        return all;
    }
    std::string lastLogLine() const {
        const auto lines = splitString(platform::readFile("log.txt").value_or(""), '\n');
        return lines.empty() ? "" : lines.back();
    }

    TestEmails emails_;
    TestSystems systems_;
    LogFile log_;
    const FilterTagContext tags_{FilterTagContext::Kind::rule, "Rule", EmailAddress("admin@example.com")};
    EmailPtr mail_;
    std::vector<EmailPtr> newMails_;
};

TEST_F(FilterActionTest, ChangesWhoGetsTheMessage) {
    run(matching(to(Type::renameRecipients, {"new@example.com"}), "bob@example.com", StringCompare::equals));
    EXPECT_THAT(recipients(), ElementsAre("bob@example.com", "eve@example.com"));  // their brackets count
    run(matching(to(Type::renameRecipients, {"new@example.com"}), "bob@example.com"));
    EXPECT_THAT(recipients(), ElementsAre("eve@example.com", "new@example.com"));
    run(matching(action(Type::removeRecipients), "eve"));
    run(to(Type::addRecipients, {"####ADMINEMAIL####", "NEW@example.com"}));
    EXPECT_THAT(recipients(), ElementsAre("new@example.com", "admin@example.com"));
    mail_->addRecipientGroup("all");
    run(to(Type::redirectTo, {"####FROMADDRESS####"}));
    EXPECT_THAT(recipients(), ElementsAre("ann@far.example"));
    EXPECT_TRUE(mail_->getRecipientGroups().empty());

    mail_->setEnvelopeSender({});
    run(to(Type::redirectTo, {"####FROMADDRESS####"}));  // to nobody
    EXPECT_THAT(recipients(), ElementsAre("ann@far.example"));
    EXPECT_THAT(lastLogLine(), HasSubstr("Failed: Action=[Perform Action], Details=[Redirect to"));
}

TEST_F(FilterActionTest, AddsRecipientsUpToALimitButRenamesBeyondIt) {
    for (int i = 0; i < 100; ++i)
        (void)mail_->addRecipient(EmailAddress("u" + std::to_string(i) + "@a.example"), 200, false);
    run(to(Type::addRecipients, {"new@example.com"}));
    EXPECT_EQ(mail_->getRecipientCount(), 102U);
    EXPECT_THAT(lastLogLine(), HasSubstr("Failed: "));
    run(matching(to(Type::renameRecipients, {"new@example.com"}), "bob"));
    EXPECT_EQ(mail_->getRecipientCount(), 102U);
    EXPECT_EQ(recipients().back(), "new@example.com");
}

TEST_F(FilterActionTest, MarksTheMessage) {
    run(action(Type::addCustomEvent, "####RULENAME#### 1"));
    run(action(Type::addCustomEvent, "other"));
    run(matching(action(Type::removeCustomEvent), "oth"));
    EXPECT_THAT(mail_->getCustomEvents(), ElementsAre("Rule 1"));
    run(action(Type::setSpamFlag));
    EXPECT_TRUE(mail_->isSpamFlagged());
    run(action(Type::removeSpamFlag));
    EXPECT_FALSE(mail_->isSpamFlagged());
    run(action(Type::renameSender, "####ADMINEMAIL####"));
    EXPECT_EQ(mail_->getEnvelopeSender(), EmailAddress("admin@example.com"));
}

TEST_F(FilterActionTest, WritesNewMessages) {
    mail_->setSenderTrusted(true);
    FilterActionSettings reply = to(Type::replyToEmail, {"####ADMINEMAIL####"});
    reply.text1.text = "Re: ####SUBJECT####";
    reply.flag = true;
    reply.text3.text = "missing.txt";
    run(reply);
    ASSERT_EQ(newMails_.size(), 1U);
    EXPECT_THAT(newMails_[0]->getRecipients(), ElementsAre(EmailAddress("ann@far.example")));
    EXPECT_TRUE(newMails_[0]->getEnvelopeSender().empty());
    EXPECT_THAT(TestEmails::textOf(*newMails_[0]),
                AllOf(HasSubstr("Subject: Re: Hello\r\n"), HasSubstr("\r\nIn-Reply-To: <1@far.example>\r\n"),
                      HasSubstr("\r\nUnable to open body file.\r\n")));
    (void)platform::replaceFile("missing.txt", "gr\xFC\xDF ####SUBJECT####");  // as an editor of old wrote it
    run(reply);
    ASSERT_EQ(newMails_.size(), 1U);
    EXPECT_THAT(TestEmails::textOf(*newMails_[0]), HasSubstr("\r\ngr=C3=BC=C3=9F Hello\r\n"));

    run(to(Type::sendEmail, {"a@example.com", "b@example.com", "c@example.com"}));
    ASSERT_EQ(newMails_.size(), 1U);
    EXPECT_EQ(newMails_[0]->getRecipientCount(), 2U);
    run(to(Type::sendEmailToRecipients, {"a@example.com"}));
    ASSERT_EQ(newMails_.size(), 1U);
    EXPECT_EQ(newMails_[0]->getRecipientCount(), 2U);

    mail_->setEnvelopeSender({});
    run(reply);
    EXPECT_TRUE(newMails_.empty());
    EXPECT_THAT(lastLogLine(), HasSubstr("Details=[Reply With: Not to this sender, or not again today.]"));
}

TEST_F(FilterActionTest, WritesToNobodyWhomAStrangerNames) {
    mail_ = make("From: ann@far.example\nReply-To: victim@far.example\nSubject: Hello\n\ntext");
    for (const Type type : {Type::sendCopyTo, Type::redirectTo, Type::addRecipients}) {
        run(to(type, {"####HEADERREPLYTOADDRESS####"}));
        EXPECT_TRUE(newMails_.empty());
        EXPECT_THAT(recipients(), ElementsAre("bob@example.com", "eve@example.com"));
    }
    run(to(Type::sendEmail, {"####ADMINEMAIL####", "####ADMINEMAIL####", "####HEADERREPLYTOADDRESS####"}));
    ASSERT_EQ(newMails_.size(), 1U);
    EXPECT_THAT(newMails_[0]->getRecipients(), ElementsAre(EmailAddress("admin@example.com")));
    const auto answered = [&] { return run(to(Type::replyToEmail, {"####ADMINEMAIL####"})), newMails_.size(); };
    EXPECT_EQ(answered(), 1U);
    EXPECT_EQ(answered(), 0U);
}

TEST_F(FilterActionTest, LosesNoLineOfAFileThatManyWrite) {
    constexpr int threads = 4, lines = 50;
    std::vector<std::thread> writers;
    for (int i = 0; i < threads; ++i)
        writers.emplace_back([&] {
            const EmailPtr own = make("Subject: " + std::string(300, 'x') + "\n\n");
            EmailPtr mail = copyEmail(*own);
            const FilterActionSettings settings = action(Type::addTextToFile, "out.txt", "####SUBJECT####\r\n");
            std::vector<EmailPtr> none;
            for (int line = 0; line < lines; ++line)
                (void)FilterAction(settings, tags_, systems_, Logging(log_, systems_.messages)).run(mail, none);
        });
    for (std::thread& writer : writers) writer.join();
    EXPECT_EQ(platform::getFileSize("out.txt").value_or(0), threads * lines * 302U);
}

TEST_F(FilterActionTest, StartsAProgramWithWholeArguments) {
    ASSERT_TRUE(platform::replaceFile("run", "#!/bin/sh\nprintf '%s|' \"$@\" > out.tmp\nmv out.tmp out\n"));
    std::filesystem::permissions("run", std::filesystem::perms::owner_all);
    mail_ = make("Subject: a \" b; touch x\n\n");
    run(action(Type::executeApplication, "run", "-s ####SUBJECT#### \"c d\" \\e"));
    while (!platform::fileExists("out")) std::this_thread::yield();
    EXPECT_EQ(platform::readFile("out"), "-s|a \" b; touch x|c d|\\e|");
}

TEST_F(FilterActionTest, AddsHtmlAndKeepsAllElse) {
    mail_ = make(
        "Received: from a\nSubject: s\nContent-Type: multipart/mixed; boundary=b\n\n--b\n\ntext\n"
        "--b\nContent-Type: image/png\n\nimage\n--b--");
    mail_->fromPersonalData().city = "Ulm";
    const auto envelope = mail_->getEnvelope();
    run(action(Type::convertTextContentToHtml));
    EXPECT_TRUE(mail_->getReader().hasHtmlPart() && mail_->getReader().hasTextPart());
    EXPECT_EQ(mail_->getEnvelope(), envelope);
    EXPECT_EQ(mail_->fromPersonalData().city, "Ulm");
    EXPECT_THAT(TestEmails::textOf(*mail_),
                AllOf(StartsWith("Received: from a\r\n"), HasSubstr("image/png\r\n\r\nimage\r\n")));
    const std::string before = TestEmails::textOf(*mail_);
    run(action(Type::convertTextContentToHtml));
    EXPECT_EQ(TestEmails::textOf(*mail_), before);
}

TEST_F(FilterActionTest, TakesOutWhatAScannerFound) {
    constexpr std::string_view text =
        "Subject: s\nContent-Type: multipart/mixed; boundary=b\n\n--b\n\ntext\n"
        "--b\nContent-Type: image/png; name=a.png\n\nvirus\n--b--";
    (void)platform::makeFolder("kept");
    AntivirusFilterActionSettings copy, strip;
    copy.type = Type::copyAllInfectedPartsToDirectory;
    copy.text1.text = "kept";
    strip.type = Type::stripAllInfectedParts;
    strip.flag = true;
    const auto perform = [&](const AntivirusFilterActionSettings& settings, const std::vector<int>& parts) {
        return AntivirusFilterAction(settings, tags_, systems_, Logging(log_, systems_.messages))
            .performOnInfectedParts(mail_, parts);
    };
    mail_ = make(text);
    ASSERT_TRUE(perform(copy, {2}) && perform(strip, {2}));
    EXPECT_THAT(TestEmails::textOf(*mail_), AllOf(Not(HasSubstr("virus")), HasSubstr("text")));
    const auto kept = platform::listFolder("kept").value();
    ASSERT_EQ(kept.size(), 1U);
    EXPECT_EQ(platform::readFile("kept\\" + kept[0].name), "virus");

    mail_ = make(text);  // nobody knows where it is
    ASSERT_TRUE(perform(copy, {}) && perform(strip, {}));
    EXPECT_THAT(TestEmails::textOf(*mail_),
                AllOf(Not(HasSubstr("virus")), Not(HasSubstr("\r\ntext\r\n")), HasSubstr("Content-Type: text/plain")));
    EXPECT_EQ(platform::listFolder("kept").value().size(), 2U);
}

}  // namespace
