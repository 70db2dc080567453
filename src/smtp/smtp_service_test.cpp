#include <gmock/gmock.h>

#include "net/tcp_socket.h"
#include "platform/clock.h"
#include "records/store/account_filter.h"
#include "smtp/smtp.h"
#include "testing/accounts/test_accounts.h"
#include "testing/test_waiting.h"

using namespace ovx;
using namespace std::chrono_literals;
using ::testing::HasSubstr;
using ::testing::Not;
using Action = BayesLearnSource::Action;

namespace {

class NoIntake : public MessageIntake {
    bool addEmail(std::string_view, bool, EmailPtr) override { return false; }
};

class SMTPService : public ::testing::Test {
protected:
    SMTPService() {
        for (const auto* folder : {"config", "config\\logs", "config\\spam"}) (void)platform::makeFolder(folder);
        server.domain("a.com");
        for (const auto* user : {"ann", "ben"}) server.user(user, "a.com");
        EXPECT_TRUE(server.load().empty());
        smtp.setBaseFolder("config\\");
        smtp.applyLogSettings(0, 1000, LogFile::Level::normal, 0);
        settings.enabled = true;
        settings.ports = ExtensionList("0");
        settings.bindMethod.value = settings.ownAddresses;
        settings.bindIPs.add("127.0.0.1");
        settings.spam.useBayes = true;
    }
    Status start() {
        smtp.applySettings(settings);
        return smtp.init();
    }
    // Each line without its time.
    std::string log() const {
        std::string all;
        const auto names = platform::listNames("config\\logs").value();
        for (const auto& name : names) all += platform::readFile("config\\logs\\" + name).value_or("");
        return all;
    }
    // Does it and waits for its end.
    void ask(BayesLearnSource source) {
        failures = std::make_shared<BayesFailures>();
        const auto request = smtp.queueBayesAction(source, failures);
        ASSERT_TRUE(request);
        waitUntil([&] { return !smtp.isBayesianBusy(); });
    }
    template <class Condition>
    static void waitUntil(Condition&& condition) {
        EXPECT_TRUE(ovx::waitUntil(condition));
    }
    std::shared_ptr<AccountControl> open(std::string_view user) {
        return *server.accounts.openAccount("TEST", user, "a.com", false);
    }
    void putMails(std::string_view user, std::string_view folder, int count, std::string_view text) {
        const auto account = open(user);
        (void)account->createDirectory("TEST", folder);
        for (int i = 0; i < count; ++i) {
            const auto mail = TestEmails::make("Subject: " + std::string(text) + "\n\n" + std::string(text) + " word" +
                                               std::to_string(i));
            EXPECT_TRUE(account->insertEmail("TEST", *mail, folder, {}));
        }
    }
    int countMails(std::string_view user, std::string_view folder, std::uint32_t withFlag = 0) {
        const auto listing = open(user)->viewDirectory("TEST", folder);
        int count = 0;
        listing->mails().each([&](const MailState& m) { count += (m.flags.bits & withFlag) == withFlag; });
        return count;
    }

    TestAccounts server;
    NoIntake intake;
    struct NoInquiry : RecipientInquiry {
        std::optional<std::string> findRefusal(const EmailAddress&, const EmailAddress&, const Logging&,
                                               const platform::WakeUp&) override {
            return {};
        }
    } inquiry;
    SMTP smtp{server.systems, intake, inquiry};
    SMTPSettings settings;
    std::shared_ptr<BayesFailures> failures;  // of the last thing asked
};

TEST_F(SMTPService, LoadsAndSavesItsDatabases) {
    settings.spam.useGreyList = settings.spam.useSpamTrap = true;
    ASSERT_TRUE(start());
    EXPECT_THAT(log(), HasSubstr("Success: Action=[Load Bayesian Database], Details=[Tokens=0]"));
    auto& stores = smtp.shared().stores;
    stores.spamTrap.addIP(IPAddress("192.0.2.7"));
    (void)stores.greyList.check(IPAddress("192.0.2.7"), EmailAddress("a@b.c"), EmailAddress("ann@a.com"));
    smtp.deinit();
    EXPECT_FALSE(stores.greyList.isLoaded() || stores.spamTrap.isLoaded() || stores.bayes.isLoaded());
    EXPECT_THAT(log(), HasSubstr("Action=[Save Grey Listing Database], Details=[Records=1]"));
    ASSERT_TRUE(start());
    EXPECT_TRUE(stores.spamTrap.isTrapped(IPAddress("192.0.2.7")));
    EXPECT_EQ(stores.greyList.recordCount(), 1u);
}

TEST_F(SMTPService, SaysOnceWhyItIsOffline) {
    TCPSocket other;
    ASSERT_TRUE(other.listenOn(0, IPAddress("127.0.0.1")));
    const std::string taken = std::to_string(other.getLocalPort()),
                      told = "Unable to listen on port " + taken + " of 127.0.0.1.";
    settings.ports = ExtensionList(taken);
    EXPECT_FALSE(start());
    EXPECT_FALSE(smtp.init());
    EXPECT_THAT(smtp.statusText(), HasSubstr(told));
    const std::string text = log();
    EXPECT_EQ(text.find(told), text.rfind(told));
}

TEST_F(SMTPService, SetsDamagedDatabasesAside) {
    settings.spam.useGreyList = true;
    for (const auto path : {AntiSpamStores::bayesPath, AntiSpamStores::greyListPath})
        ASSERT_TRUE(platform::replaceFile(path, "damaged"));
    AntiSpamStores& stores = smtp.shared().stores;
    EXPECT_FALSE(stores.load(settings));  // somebody may be copying them there
    const platform::ClockShift clock(1min);
    EXPECT_TRUE(stores.load(settings));
    EXPECT_TRUE(stores.bayes.isLoaded() && stores.greyList.isLoaded());
    EXPECT_THAT(log(), HasSubstr("Attempting database reset."));
    const auto files = platform::listNames("config\\spam").value();
    ASSERT_EQ(files.size(), 2u);
    for (const auto& file : files) EXPECT_EQ(platform::readFile("config\\spam\\" + file), "damaged");
}

TEST_F(SMTPService, DoesWithoutAnUnreadableDatabaseUntilItCanBeRead) {
    settings.spam.useGreyList = settings.spam.useSpamTrap = true;
    const std::pair<std::string, std::string> files[] = {
        {std::string(AntiSpamStores::bayesPath), "The Bayesian filter is off, since bayesian.tdb cannot be read: "},
        {std::string(AntiSpamStores::greyListPath), "Grey listing is off, since greylist.rdb cannot be read: "},
        {settings.spam.spamTrapFilePath, "The SPAM trap is off, since spamtrap.txt cannot be read: "}};
    for (const auto& [file, trouble] : files) {
        std::optional<UnreachableFolder> hidden(std::in_place, file);
        ASSERT_TRUE(start());
        EXPECT_THAT(smtp.statusText(), HasSubstr(trouble + "too many levels of symbolic links."));
        EXPECT_THAT(log(), HasSubstr("Details=[" + file + ": too many levels of symbolic links]"));
        EXPECT_FALSE(smtp.listeningPorts().empty());
        (void)smtp.queueBayesAction({});
        hidden.reset();
        smtp.applySettings(settings);  // wakes the job, which would look in half a minute
        waitUntil([&] { return smtp.statusText().find("cannot be read") == std::string::npos; });
        smtp.deinit();
    }
}

TEST_F(SMTPService, SavesAndTidiesUpAtItsTimes) {
    platform::ClockShift clock(0ms);
    settings.spam.useBayes = false;
    settings.spam.useGreyList = true;
    ASSERT_TRUE(start());
    (void)smtp.shared().stores.greyList.check(IPAddress("192.0.2.7"), EmailAddress("a@b.c"), EmailAddress("ann@a.com"));
    clock.advance(2h + 1min);
    smtp.applySettings(settings);  // wakes the job, which sleeps on a clock that nobody moves
    waitUntil([&] { return log().find("Auto-Save Grey Listing Database], Details=[Records=1]") != std::string::npos; });
    clock.advance(5h);
    smtp.applySettings(settings);
    waitUntil([&] { return log().find("Auto-Remove Expired Records], Details=[Removed 1 old") != std::string::npos; });
}

TEST_F(SMTPService, LearnsFromWhatUsersSorted) {
    auto& spam = settings.spam;
    spam.useBayesLearnByUsers = true;
    spam.bayesLearnFromGroups.add(defaultGroupName);
    spam.bayesDeleteSpamMailsAfterLearn = true;
    spam.bayesLearnByMailsOnlyOfAgeDays = 2;
    putMails("ann", "Junk", 3, "pills");
    putMails("ann", "Inbox", 2, "hello");
    for (const auto* ignored : {"Sent", "Deleted Messages", "Drafts", "Trash.Old", "Suspects", "Unwanted"})
        putMails("ann", ignored, 2, "answer");
    smtp.setJunkFolder([] { return "Unwanted"; });
    (void)open("ann")->change<AccountFilter>([](AccountFilter& filter) {
        filter.useFlaggedAsSpam = true;
        filter.flaggedAsSpamIntoDir = "Suspects";
        return Status();
    });
    putMails("ben", "spam", 1, "pills");
    ASSERT_TRUE(start());
    ask({.action = Action::learnFromUsers});
    EXPECT_EQ(smtp.shared().stores.bayes.getStatus().spamMessages, 0u);  // all are too young

    platform::ClockShift clock(72h);
    ask({.action = Action::learnFromUsers});
    EXPECT_THAT(log(), HasSubstr("User=ann@a.com, Learned SPAM=3, Learned Non-SPAM=2]"));
    EXPECT_THAT(log(), HasSubstr("User=ben@a.com, Learned SPAM=1, Learned Non-SPAM=0]"));
    EXPECT_EQ(countMails("ann", "Junk"), 0);
    EXPECT_EQ(countMails("ann", "Inbox", MailFlags::learnedAsNonSpam), 2);
    ask({.action = Action::learnFromUsers});
    EXPECT_EQ(smtp.shared().stores.bayes.getStatus().goodMessages, 2u);  // nothing is learned twice

    ask({.action = Action::reset});
    EXPECT_EQ(smtp.bayesStatusText(), "0 SPAM and 0 non-SPAM. Learning required, minimum 25 of each.");
}

// Whoever moves a message to another folder teaches the other kind; a reset or a crash lets all be learned anew.
TEST_F(SMTPService, JudgesByWhereUsersKeepTheirMail) {
    auto& spam = settings.spam;
    spam.useBayesLearnByUsers = true;
    spam.bayesLearnFromGroups.add(defaultGroupName);
    spam.bayesLearnByMailsOnlyOfAgeDays = 0;
    putMails("ann", "Junk", 30, "pills");
    putMails("ann", "Inbox", 30, "hello");
    putMails("ben", "Junk", 30, "casino");
    ASSERT_TRUE(start());
    BayesianFilter& filter = smtp.shared().stores.bayes;
    const auto learn = [&] {
        ask({.action = Action::learnFromUsers});
        const auto status = filter.getStatus();
        const auto score = filter.score(TestEmails::make("Subject: pills\n\npills")->getReader());
        return std::to_string(status.spamMessages) + "/" + std::to_string(status.goodMessages) + " " +
               (score.value > 90   ? "spam"
                : score.value < 10 ? "good"
                                   : "unsure");
    };
    EXPECT_EQ(learn(), "60/30 spam");
    smtp.deinit();
    ASSERT_TRUE(start());
    ASSERT_TRUE(open("ann")->moveAllEmails("TEST", "Junk", "Inbox"));
    EXPECT_EQ(learn(), "30/60 good");
    EXPECT_EQ(learn(), "30/60 good");
    ask({.action = Action::reset});
    EXPECT_EQ(smtp.bayesStatusText(), "0 SPAM and 0 non-SPAM. Learning required, minimum 25 of each.");
    EXPECT_EQ(learn(), "30/60 good");

    // What the disk does not take is lost with the process, and so are its marks.
    ask({.action = Action::reset});
    spam.bayesDeleteSpamMailsAfterLearn = true;
    smtp.applySettings(settings);
    {
        const UnreachableFolder full("config\\spam");
        EXPECT_EQ(learn(), "30/60 good");
        EXPECT_EQ(countMails("ben", "Junk"), 30);
    }
    ASSERT_TRUE(filter.load());
    EXPECT_EQ(learn(), "30/60 good");
    EXPECT_EQ(countMails("ben", "Junk"), 0);
}

TEST_F(SMTPService, AFullInboxLeavesRoomForSpam) {
    auto& spam = settings.spam;
    spam.useBayesLearnByUsers = true;
    spam.bayesLearnFromGroups.add(defaultGroupName);
    spam.bayesLearnByMailsOnlyOfAgeDays = 0;
    spam.bayesMaxTokens = 100;
    putMails("ann", "Inbox", 150, "hello");
    ASSERT_TRUE(start());
    ask({.action = Action::learnFromUsers});
    putMails("ben", "Junk", 30, "pills");
    ask({.action = Action::learnFromUsers});
    EXPECT_EQ(smtp.shared().stores.bayes.getStatus().spamMessages, 30u);

    spam.bayesMaxTokens = 10;
    smtp.applySettings(settings);
    ask({.action = Action::reset});
    EXPECT_TRUE(failures->get().empty());
    ask({.action = Action::learnNonSpam, .user = "ann", .domain = "a.com", .folder = "Inbox"});
    EXPECT_THAT(smtp.bayesStatusText(), ::testing::MatchesRegex("[0-9]+ tokens - Database full!.*Learning required.*"));
    EXPECT_EQ(failures->get().size(), 2u);
    ask({.action = Action::learnSpam, .user = "ben", .domain = "a.com", .folder = "Junk"});
    EXPECT_EQ(smtp.shared().stores.bayes.getStatus().spamMessages, BayesianFilter::minimumLearned);
}

TEST_F(SMTPService, KeepsWhatItCouldNotLearn) {
    auto& spam = settings.spam;
    spam.useBayesLearnByUsers = spam.bayesDeleteSpamMailsAfterLearn = true;
    spam.bayesLearnFromUsers.add("ann@a.com");
    spam.bayesLearnByMailsOnlyOfAgeDays = 0;
    putMails("ann", "Junk", 2, "pills");
    const auto listing = open("ann")->viewDirectory("TEST", "Junk");
    const std::string lost = listing->getMail(0).getPath();
    ASSERT_TRUE(platform::removeFile(lost) && platform::makeFolder(lost));  // a message that nobody can read
    ASSERT_TRUE(start());
    ask({.action = Action::learnFromUsers});
    EXPECT_THAT(log(), HasSubstr("Learned SPAM=1,"));
    EXPECT_TRUE(platform::folderExists(lost));

    putMails("ann", "Junk", 1, "watches");
    ASSERT_TRUE(platform::removeFile(AntiSpamStores::bayesPath) && platform::makeFolder(AntiSpamStores::bayesPath));
    ask({.action = Action::learnFromUsers});
    EXPECT_EQ(countMails("ann", "Junk"), 1);  // it is not safe in the database
    EXPECT_EQ(failures->get().size(), 1u);
}

TEST_F(SMTPService, LearnsFromAFolderOrFilesWhenAsked) {
    putMails("ben", "Inbox", 2, "pills");
    (void)platform::makeFolder("mails");
    for (const auto* name : {"a.eml", "b.EML", "c.txt", "d.html"})
        ASSERT_TRUE(platform::replaceFile("mails\\" + std::string(name), std::string("Subject: x\r\n\r\n") + name));
    ASSERT_TRUE(start());
    ask({.action = Action::learnSpam, .user = "ben", .domain = "a.com", .folder = "Inbox"});
    EXPECT_THAT(log(), HasSubstr("User=ben@a.com, Learned=2]"));
    EXPECT_EQ(countMails("ben", "Inbox", MailFlags::learnedAsSpam), 2);
    ask({.action = Action::learnNonSpam, .fileFolder = "mails", .extensions = {"*.eml;txt"}});
    EXPECT_THAT(log(), HasSubstr("Action=[Manual Learn], Details=[Emails=3]"));
    EXPECT_TRUE(failures->get().empty());
    // The same messages, by the files that they are: they counted as spam.
    const BayesLearnSource files{.action = Action::learnNonSpam,
                                 .fileFolder = *open("ben")->viewDirectory("TEST", "Inbox")->getMail(0).folder,
                                 .extensions = {"txt"}};
    ask(files);
    EXPECT_EQ(smtp.shared().stores.bayes.getStatus().spamMessages, 0u);
    const BayesLearnSource nowhere[] = {
        {.action = Action::learnSpam, .user = "nobody", .domain = "a.com", .folder = "Inbox"},
        {.action = Action::learnSpam, .user = "ben", .domain = "a.com", .folder = "Nowhere"},
        {.action = Action::learnSpam, .fileFolder = "nowhere", .extensions = {"eml"}},
    };
    for (const BayesLearnSource& source : nowhere) {
        ask(source);
        ASSERT_EQ(failures->get().size(), 1u) << source.user << source.fileFolder;
        EXPECT_THAT(log(), HasSubstr("Failed: Action=[Manual Learn], Details=[" + failures->get()[0].details));
    }
    const auto status = smtp.shared().stores.bayes.getStatus();
    EXPECT_EQ(std::to_string(status.spamMessages) + "/" + std::to_string(status.goodMessages), "0/5");
}

TEST_F(SMTPService, DoesOneThingAtATimeAndCancelsOnlyThat) {
    EXPECT_EQ(smtp.queueBayesAction({}).error(), MessageId::bayesianNotActive);
    EXPECT_EQ(smtp.bayesStatusText(), "Not Loaded");
    (void)platform::replaceFile(AntiSpamStores::bayesPath, "of an unused filter");
    smtp.suspendAntiSpamDatabases();
    smtp.reloadAntiSpamDatabases();
    EXPECT_TRUE(platform::removeFile(AntiSpamStores::bayesPath));
    ASSERT_TRUE(start());
    const auto first = smtp.queueBayesAction({});
    ASSERT_TRUE(first);
    waitUntil([&] { return !smtp.isBayesianBusy(); });

    putMails("ann", "Inbox", 50, "hello");
    const BayesLearnSource learn{.action = Action::learnSpam, .user = "ann", .domain = "a.com", .folder = "Inbox"};
    const auto second = smtp.queueBayesAction(learn);
    ASSERT_TRUE(second);
    EXPECT_EQ(smtp.queueBayesAction({}).error(), MessageId::bayesianBusy);
    smtp.cancelBayesAction(*first);  // over long ago
    waitUntil([&] { return !smtp.isBayesianBusy(); });
    EXPECT_EQ(smtp.shared().stores.bayes.getStatus().spamMessages, 50u);

    const auto third = smtp.queueBayesAction({.action = Action::reset});
    smtp.cancelBayesAction(*third);  // before it begins, or too late: it ends in any case
    waitUntil([&] { return !smtp.isBayesianBusy(); });
    ask({.action = Action::learnNonSpam, .user = "ann", .domain = "a.com", .folder = "Inbox"});

    smtp.suspendAntiSpamDatabases();
    EXPECT_EQ(smtp.queueBayesAction({}).error(), MessageId::bayesianBusy);
    EXPECT_FALSE(platform::fileExists(AntiSpamStores::bayesPath));
    (void)platform::replaceFile(AntiSpamStores::greyListPath, "restored");
    smtp.reloadAntiSpamDatabases();
    EXPECT_THAT(log(), HasSubstr("Reload SPAM Trap Database"));
    EXPECT_TRUE(platform::fileExists(AntiSpamStores::bayesPath));
    EXPECT_EQ(platform::readFile(AntiSpamStores::greyListPath), "restored");
    EXPECT_TRUE(smtp.queueBayesAction({}));
}

TEST_F(SMTPService, ScoresRetrievedMail) {
    const auto mail = TestEmails::make("Subject: pills\n\npills");
    const EmailAddress admin("admin@example.com");
    settings.spam.useSpam = true;
    EXPECT_EQ(smtp.checkBayesian(admin, *mail).text, "Bayesian filter disabled.");
    ASSERT_TRUE(start());
    EXPECT_EQ(smtp.checkBayesian(admin, *mail).text, "The database requires more learning.");
    for (int i = 0; i < 25; ++i) {
        const auto good = TestEmails::make("Subject: meeting\n\nLet us meet on Monday in room " + std::to_string(i));
        ASSERT_TRUE(smtp.shared().stores.bayes.learnMail(true, mail->getReader()));
        ASSERT_TRUE(smtp.shared().stores.bayes.learnMail(false, good->getReader()));
    }
    settings.spam.useBayesLearnSpamByScore = true;
    settings.spam.bayesSpamDetectedActions = {true, "No ####SUBJECT####, please.", true, {true, "SPAM-BAYES"}};
    smtp.applySettings(settings);
    const BayesianCheck check = smtp.checkBayesian(admin, *mail);
    EXPECT_TRUE(check.checked && check.detected && check.refuse);
    smtp.learnFrom(*mail);
    EXPECT_TRUE(mail->isSpamFlagged() && mail->getLearned().asSpam && mail->hasBayesianScore());
    EXPECT_THAT(mail->getCustomEvents(), ::testing::Contains("SPAM-BAYES"));
    EXPECT_THAT(check.text, Not(HasSubstr("####")));
}

}  // namespace
