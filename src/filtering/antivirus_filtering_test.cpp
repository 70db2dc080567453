#include "filtering/antivirus_filtering.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <functional>
#include <future>

#include "core/text/base64.h"
#include "core/text/strings.h"
#include "filtering/antivirus_scanner.h"
#include "platform/system.h"
#include "testing/message/test_emails.h"
#include "testing/service/test_systems.h"

using namespace ovx;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

namespace {

using Type = FilterActionType;
using Scanner = AntivirusScannerSettings;

constexpr std::string_view clamscan = "/usr/bin/clamscan";

AntivirusFilterActionSettings action(Type type, std::string_view text1 = {}, bool flag = false) {
    AntivirusFilterActionSettings made;
    made.type = type;
    made.text1.text = text1;
    made.flag = flag;
    return made;
}
AntivirusFilterActionSettings reply() {
    AntivirusFilterActionSettings made = action(Type::replyToEmail, "Virus in ####SUBJECT####");
    made.text2.text = "Found by ####SCANNERNAME####.";
    made.addresses.emplace_back("####ADMINEMAIL####");
    return made;
}

// Header, text and one more part.
std::string mixed(std::string_view secondPart) {
    return "Subject: Hello\nFrom: ann@far.example\nContent-Type: multipart/mixed; boundary=b\n\n"
           "--b\nContent-Type: text/plain\n\nSee below.\n--b\n" +
           std::string(secondPart) + "\n--b--\n";
}
std::string attachment(std::string_view content, std::string_view name = "run.exe") {
    return "Content-Type: application/octet-stream; name=\"" + std::string(name) +
           "\"\nContent-Transfer-Encoding: base64\n\n" + base64Encode(content);
}

class AntivirusFilteringTest : public ::testing::Test {
protected:
    AntivirusFilteringTest() {
        for (const auto* folder : {"scan", "config", "config\\logs", "kept"}) (void)platform::makeFolder(folder);
        systems_.set([](auto& settings) { settings.adminEmail = EmailAddress("admin@example.com"); });
        filtering_.setBaseFolder("config\\");
        filtering_.applyLogSettings(0, 10000, LogFile::Level::normal, 0);
        (void)filtering_.init();
    }
    ~AntivirusFilteringTest() override {
        EXPECT_THAT(platform::listNames("scan").value(), IsEmpty());  // nothing stays there
    }

    // A scanner made of shell commands: "$1" is the file.
    Scanner scanner(std::string_view commands, std::vector<AntivirusFilterActionSettings> actions) {
        (void)platform::replaceFile("scanner.sh", commands);
        Scanner made;
        made.name = "Test Scanner";
        made.application = "/bin/sh";
        made.arguments = "scanner.sh %s \"####SUBJECT####\"";
        made.actions = std::move(actions);
        return made;
    }
    void use(std::vector<Scanner> scanners, unsigned mostScans = 100) {
        AntivirusFilteringSettings settings;
        settings.enabled = true;
        settings.scanners.items = std::move(scanners);
        settings.maxSimultaneousScans = mostScans;
        filtering_.applySettings(std::move(settings));
    }

    static EmailPtr make(std::string_view text) {
        EmailPtr mail = TestEmails::make(text);
        mail->setEnvelopeSender(EmailAddress("ann@far.example"));
        (void)mail->addRecipient(EmailAddress("bob@example.com"), 100, false);
        return mail;
    }
    FilterResult scan(EmailPtr& mail, EmailScanning::Circumstances circumstances = {}) {
        newMails_.clear();
        return filtering_.scanEmail(mail, newMails_, circumstances);
    }
    static std::string textOf(const EmailPtr& mail) { return mail ? TestEmails::textOf(*mail) : "(deleted)"; }
    static std::string log() { return platform::readFile("config\\logs\\antivirusfiltering_0.txt").value_or(""); }

    TestEmails emails_;
    TestSystems systems_;
    AntivirusFiltering filtering_{systems_};
    std::vector<EmailPtr> newMails_;
};

// --- With a scanner that people use ---

class ClamScanTest : public AntivirusFilteringTest {
protected:
    // Its signatures can't be had everywhere, so it gets one of its own, for the standard test virus. Where the program
    // is missing a script takes its place.
    Scanner clam(std::vector<AntivirusFilterActionSettings> actions) {
        const std::string virus = makeTestVirus();
        std::string hex;
        for (const char c : virus.substr(10, 50)) {
            constexpr std::string_view digits = "0123456789abcdef";
            hex += {digits[static_cast<unsigned char>(c) >> 4], digits[c & 15]};
        }
        (void)platform::replaceFile("test.ndb", "Test.Virus:0:*:" + hex + "\n");
        Scanner made = scanner("", std::move(actions));
        if (!platform::fileExists(clamscan)) {
            // Like the real one it looks into mails, as far as these tests go.
            made = scanner(
                "cat \"$1\" > all; for w in $(cat \"$1\"); do echo \"$w\" | base64 -d >> all 2>&1; done\n"
                "if grep -q EICAR all; then exit 1; else exit 0; fi",
                std::move(made.actions));
            return made;
        }
        made.application = clamscan;
        made.arguments = "--no-summary -d test.ndb \"%s\"";
        return made;
    }
};

TEST_F(ClamScanTest, FindsAVirusWhereverItIs) {
    const std::string virus = makeTestVirus();
    const std::string nested = "Content-Type: message/rfc822\n\n" + mixed(attachment(virus));
    std::string inner = nested;
    replaceAll(inner, "boundary=b", "boundary=i");
    replaceAll(inner, "--b", "--i");
    const struct {
        std::string name, text;
        bool isUnderstood, keepsText;
    } cases[] = {
        {"attachment", mixed(attachment(virus)), true, true},
        {"nested message", mixed(inner), true, true},
        {"message that cannot be parsed", mixed(attachment(virus)), false, false},
        {"container without a boundary", "Subject: Hello\nContent-Type: multipart/mixed\n\nSee below.\n" + virus, true,
         false},
        {"text", "Subject: Hello\n\nSee below.\n" + virus, true, false},
    };
    const auto remove = action(Type::deleteEmail), strip = action(Type::stripAllInfectedParts, {}, true);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto makeIt = [&] {
            EmailPtr mail = make(c.text);
            mail->setSenderTrusted(true);
            if (!c.isUnderstood) mail->getReader().replaceWithBadEmailNotice();
            return mail;
        };
        use({clam({strip})});
        EmailPtr mail = makeIt();
        ASSERT_EQ(scan(mail), FilterResult::passed);
        EXPECT_THAT(textOf(mail), AllOf(HasSubstr("Subject: Hello"), Not(HasSubstr(base64Encode(virus))),
                                        Not(HasSubstr(virus)), HasSubstr("removed")));
        EXPECT_EQ(textOf(mail).find("See below.") != std::string::npos, c.keepsText);
        EXPECT_EQ(mail->getRecipientCount(), 1u);

        use({clam({reply(), remove})});
        mail = makeIt();
        EXPECT_EQ(scan(mail), FilterResult::dropped);
        ASSERT_EQ(newMails_.size(), 1u);
        EXPECT_EQ(newMails_[0]->getRecipient(0).getAddress(), "ann@far.example");
        EXPECT_THAT(textOf(newMails_[0]), HasSubstr("Found by Test Scanner."));
    }
    EmailPtr harmless = make(mixed(attachment("harmless")));
    const std::string before = textOf(harmless);
    EXPECT_EQ(scan(harmless), FilterResult::passed);
    EXPECT_EQ(textOf(harmless), before);
    EXPECT_TRUE(filtering_.testScanner(clam({remove})));
}

// --- How scanners are called and understood ---

constexpr std::string_view findsBad = "if grep -q BAD \"$1\"; then exit 3; else exit 0; fi";

TEST_F(AntivirusFilteringTest, AScannerSeesAFileForEachPart) {
    Scanner made =
        scanner("basename \"$1\" >> seen; cat \"$1\" >> seen; echo \"|$#|$2\" >> seen", {action(Type::deleteEmail)});
    const std::string text = mixed(attachment("content", "a.b;$(touch x)&long0123456789extension"));
    const auto seen = [&] {
        use({made});
        EmailPtr mail = make(text);
        EXPECT_EQ(scan(mail), FilterResult::passed);
        std::string all = platform::readFile("seen").value_or("");
        (void)platform::removeFile("seen");
        return all;
    };
    EXPECT_THAT(seen(), ::testing::MatchesRegex("AV[0-9]+~1.txt\nSee below.\\|2\\|Hello\n"
                                                "AV[0-9]+~1.btouchxlong01234\ncontent\\|2\\|Hello\n"));
    made.scanBodyParts = false;
    EXPECT_THAT(seen(), ::testing::StartsWith("AV"));
    made.scanEntireMail = true;
    EXPECT_THAT(seen(), AllOf(HasSubstr("~1.mailscan\nSubject: Hello\r\n"), Not(HasSubstr("~1.txt"))));
}

TEST_F(AntivirusFilteringTest, ManyAttachmentsAreScannedAtOnce) {
    use({scanner("basename \"$1\" >> seen", {action(Type::deleteEmail)})});
    std::string parts = attachment("0");
    for (int i = 1; i < 11; ++i) parts += "\n--b\n" + attachment("1");
    EmailPtr mail = make(mixed(parts));
    EXPECT_EQ(scan(mail), FilterResult::passed);
    EXPECT_THAT(platform::readFile("seen").value_or(""), ::testing::MatchesRegex("AV[0-9]+~1.mailscan\n"));
}

TEST_F(AntivirusFilteringTest, AScannerSeesWhatAMailProgramWould) {
    Scanner made = scanner("case \"$1\" in *.exe) test \"$(cat \"$1\")\" != virus;; esac", {action(Type::deleteEmail)});
    made.scanBodyParts = made.scanEntireMail = false;
    use({made});
    const std::string encoded = "\n\n" + base64Encode("virus");
    for (const std::string& text : {
             mixed("\nharmless\n--b \n" + attachment("virus")),
             "Content-Type: message/rfc822\n\n" + mixed(attachment("virus")),
             mixed("Content-Type: a/b; name=a.exe\nContent-Transfer-Encoding: base64 (x)" + encoded),
             mixed("Content-Disposition: inline; filename*=''a.%65xe\nContent-Transfer-Encoding: base64" + encoded),
         }) {
        EmailPtr mail = make(text);
        (void)scan(mail);
        EXPECT_FALSE(mail) << text;
    }
}

TEST_F(AntivirusFilteringTest, TheVerdictFollowsTheSettings) {
    const struct {
        std::string_view name, commands;
        std::function<void(Scanner&)> change;
        bool isInfected;
        std::string_view log;
    } cases[] = {
        {"exit code", "exit 1", {}, true, "Virus Found, Performing Actions"},
        {"clean", "exit 0", {}, false, "Success: Action=[No Virus Found], Details=[Test Scanner]"},
        {"deleted file", "rm \"$1\"", [](Scanner& s) { s.checkForFileDeletion = true; }, true, "Virus Found"},
        {"kept file", "exit 1", [](Scanner& s) { s.checkForFileDeletion = true; }, false, "No Virus Found"},
        {"raised priority", "exit 0", [](Scanner& s) { s.scanPriority = Scanner::high; }, false, "No Virus Found"},
        {"incoming", "exit 1", [](Scanner& s) { s.scanOrigin = Scanner::incoming; }, true, "Virus Found"},
        {"outgoing", "exit 1", [](Scanner& s) { s.scanOrigin = Scanner::outgoing; }, false, "accepted for scanning"},
        {"off", "exit 1", [](Scanner& s) { s.enabled = false; }, false, ""},
        {"senseless", "exit 1", [](Scanner& s) { s.returnValues = {}; }, false,
         "Action=[Extract Antivirus Scanner], Details=[Test Scanner], Error=[Invalid application return value.]"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Scanner made = scanner(c.commands, {action(Type::deleteEmail)});
        if (c.change) c.change(made);
        use({made});
        const std::size_t logged = log().size();
        EmailPtr mail = make("Subject: Hello\n\ntext");
        EXPECT_EQ(scan(mail), c.isInfected ? FilterResult::dropped : FilterResult::passed);
        EXPECT_EQ(mail == nullptr, c.isInfected);
        EXPECT_THAT(log().substr(logged), HasSubstr(c.log));
    }
}

TEST_F(AntivirusFilteringTest, AScannerThatFailsHoldsMailUpUntilItsSettingsDecide) {
    const struct {
        std::string_view commands, codes, application, log;
    } cases[] = {
        {"exit 2", "1,3:5", {}, "Details=[Test Scanner: ended with code 2], Error=[Invalid application return value.]"},
        {"kill -9 $$", "1:*", {}, "Details=[Test Scanner: was ended by signal 9], Error=[Access failed.]"},
        {"gone", "1:*", {}, "Details=[Test Scanner: ended with code 127]"},
        {"", "1:*", "gone", "Error=[The antivirus application file does not exist.]"},
        {"", "1:*", "scanner.sh", "Details=[Test Scanner: permission denied]"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.log);
        Scanner made = scanner(c.commands, {action(Type::stripAllInfectedParts)});
        ASSERT_TRUE(made.setReturnValueText(c.codes));
        if (!c.application.empty()) made.application = c.application;
        for (const bool isVirus : {true, false}) {
            made.useFailureIsVirus = isVirus;
            use({made});
            const std::size_t logged = log().size();
            EmailPtr mail = make("Subject: Hello\n\nharmless");
            std::shared_ptr<const void> waits;
            EXPECT_EQ(scan(mail, {.waits = &waits}), FilterResult::notNow);
            EXPECT_EQ(filtering_.getTroubles().waitingMails, 1u);
            EXPECT_EQ(filtering_.getTroubles().failures.count("Test Scanner"), 1u);
            EXPECT_THAT(textOf(mail), HasSubstr("harmless"));
            EXPECT_THAT(log().substr(logged), HasSubstr(c.log));
            EXPECT_EQ(scan(mail, {.isLastTry = true, .waits = &waits}), FilterResult::passed);
            EXPECT_EQ(filtering_.getTroubles().waitingMails, 0u);
            EXPECT_EQ(textOf(mail).find("harmless") == std::string::npos, isVirus);
        }
    }
    use({scanner("exit 0", {action(Type::deleteEmail)})});
    EmailPtr mail = make("Subject: Hello\n\nharmless");
    EXPECT_EQ(scan(mail), FilterResult::passed);
    EXPECT_TRUE(filtering_.getTroubles().failures.empty());
}

// --- What happens to infected mail ---

TEST_F(AntivirusFilteringTest, InfectedPartsAreKeptAndStripped) {
    const auto keep = action(Type::copyAllInfectedPartsToDirectory, "kept");
    const auto strip = action(Type::stripAllInfectedParts);
    AntivirusFilterActionSettings toHtml = action(Type::convertTextContentToHtml);
    const auto runWith = [&](std::vector<AntivirusFilterActionSettings> actions) {
        use({scanner(findsBad, std::move(actions))});
        EmailPtr mail = make(mixed(attachment("BAD") + "\n--b\n" + attachment("good")));
        EXPECT_EQ(scan(mail), FilterResult::passed);
        return textOf(mail);
    };
    const auto isClean =
        AllOf(Not(HasSubstr(base64Encode("BAD"))), HasSubstr(base64Encode("good")), HasSubstr("See below."));
    EXPECT_THAT(runWith({keep, strip}), isClean);
    const auto kept = platform::listNames("kept").value();
    ASSERT_EQ(kept.size(), 1u);
    EXPECT_THAT(kept[0], ::testing::MatchesRegex("[0-9]+_run.exe"));
    EXPECT_EQ(platform::readFile("kept\\" + kept[0]), "BAD");

    // An action in front that moves the parts.
    EXPECT_THAT(runWith({toHtml, strip}), AllOf(isClean, HasSubstr("text/html")));
    // A folder that has vanished is no reason to let anything through.
    EXPECT_THAT(runWith({action(Type::copyAllInfectedPartsToDirectory, "gone"), strip}), isClean);
}

TEST_F(AntivirusFilteringTest, AMessageThatIsInfectedAsAWholeLosesItsBody) {
    const auto strip = action(Type::stripAllInfectedParts, {}, true);
    Scanner made = scanner(findsBad, {strip});
    made.scanEntireMail = true;
    made.scanBodyParts = false;
    use({made});
    EmailPtr mail = make("Subject: Hello\nContent-Type: text/html\n\nBAD");
    ASSERT_EQ(scan(mail), FilterResult::passed);
    EXPECT_THAT(textOf(mail), AllOf(HasSubstr("Subject: Hello"), HasSubstr("text/plain"), Not(HasSubstr("BAD"))));

    mail = make("Subject: BAD\n\ntext");  // what cannot be stripped
    EXPECT_EQ(scan(mail), FilterResult::dropped);
    EXPECT_THAT(log(), HasSubstr("MIME Virus Found, Destroying Email"));
}

TEST_F(AntivirusFilteringTest, ACleanedMessageTakesThePlaceOfTheOldOne) {
    Scanner made = scanner("if grep -q BAD \"$1\"; then sed -i s/BAD/cleaned/ \"$1\"; exit 1; fi",
                           {action(Type::stripAllInfectedParts), action(Type::addCustomEvent, "seen")});
    made.scanEntireMail = true;
    use({made});
    EmailPtr mail = make("Subject: Hello\n\nBAD");
    ASSERT_EQ(scan(mail), FilterResult::passed);
    EXPECT_EQ(textOf(mail), "Subject: Hello\r\n\r\ncleaned\r\n");
    EXPECT_EQ(mail->getRecipientCount(), 1u);
    EXPECT_THAT(mail->getCustomEvents(), ElementsAre("seen"));

    // One that fails leaves a mess.
    made = scanner("echo mess > \"$1\"; kill -9 $$", {action(Type::setSpamFlag)});
    made.scanEntireMail = true;
    use({made});
    mail = make("Subject: Hello\n\ntext");
    ASSERT_EQ(scan(mail, {.isLastTry = true}), FilterResult::passed);
    EXPECT_EQ(textOf(mail), "Subject: Hello\r\n\r\ntext\r\n");
    EXPECT_TRUE(mail->isSpamFlagged());
}

TEST_F(AntivirusFilteringTest, StopFilteringEndsThePass) {
    Scanner first = scanner("exit 1", {action(Type::stopFiltering), action(Type::addCustomEvent, "never")});
    Scanner second = first;
    second.name = "Second";
    second.actions = {action(Type::deleteEmail)};
    use({first, second});
    EmailPtr mail = make("Subject: Hello\n\ntext");
    EXPECT_EQ(scan(mail), FilterResult::passed);
    EXPECT_THAT(mail->getCustomEvents(), IsEmpty());
}

// --- Nothing passes unscanned ---

TEST_F(AntivirusFilteringTest, WithoutAFileToScanTheMessageWaits) {
    use({scanner("exit 0", {action(Type::deleteEmail)})});
    ASSERT_TRUE(platform::removeFolder("scan"));
    EmailPtr mail = make("Subject: Hello\n\ntext");
    EXPECT_EQ(scan(mail), FilterResult::notNow);
    EXPECT_THAT(
        log(),
        HasSubstr(
            "Failed: Action=[Scan Email], Details=[Test Scanner: no such file or directory], Error=[Access failed.]"));
    ASSERT_TRUE(platform::makeFolder("scan"));
    EXPECT_EQ(scan(mail), FilterResult::passed);
}

TEST_F(AntivirusFilteringTest, AStopEndsScannersAtOnceAndLeavesTheirMail) {
    use({scanner("echo > started; sleep 1000", {action(Type::deleteEmail)})}, 0);  // 0 is one at a time
    const auto scanOne = [this] {
        EmailPtr mail = make("Subject: Hello\n\ntext");
        std::vector<EmailPtr> newMails;
        return filtering_.scanEmail(mail, newMails, {});
    };
    auto running = std::async(std::launch::async, scanOne), waiting = std::async(std::launch::async, scanOne);
    while (!platform::fileExists("started")) std::this_thread::yield();
    filtering_.requestStop();
    EXPECT_EQ(running.get(), FilterResult::notNow);
    EXPECT_EQ(waiting.get(), FilterResult::notNow);
    EXPECT_EQ(scanOne(), FilterResult::notNow);
    filtering_.deinit();
    (void)filtering_.init();
    use({scanner("exit 0", {action(Type::deleteEmail)})}, 1);
    EXPECT_EQ(scanOne(), FilterResult::passed);
}

TEST_F(AntivirusFilteringTest, OnlySoManyAreScannedAtATime) {
    use({scanner("mkdir busy || exit 1; rmdir busy", {action(Type::deleteEmail)})}, 1);
    std::vector<std::future<FilterResult>> scans;
    for (int i = 0; i < 8; ++i)
        scans.push_back(std::async(std::launch::async, [this] {
            EmailPtr mail = make("Subject: Hello\n\ntext");
            std::vector<EmailPtr> newMails;
            return filtering_.scanEmail(mail, newMails, {});
        }));
    for (auto& one : scans) EXPECT_EQ(one.get(), FilterResult::passed);
}

TEST_F(AntivirusFilteringTest, OneSenderLeavesAPlaceForOthers) {
    use({scanner("test \"$2\" = fast && exit 0\nfor i in $(seq 1000); do test -e go && exit 0; sleep 0.01; done\necho "
                 "> late",
                 {})},
        2);
    const auto scanFrom = [this](std::string_view client, std::string_view subject) {
        EmailPtr mail = make("Subject: " + std::string(subject) + "\n\ntext");
        mail->resetEnvelope(false, IPAddress(client));
        std::vector<EmailPtr> newMails;
        return filtering_.scanEmail(mail, newMails, {});
    };
    std::vector<std::future<FilterResult>> greedy;
    for (int i = 0; i < 3; ++i) greedy.push_back(std::async(std::launch::async, scanFrom, "10.0.0.1", "slow"));
    while (log().find("accepted") == std::string::npos) std::this_thread::yield();
    EXPECT_EQ(scanFrom("10.0.0.2", "fast"), FilterResult::passed);
    EXPECT_FALSE(platform::fileExists("late"));
    (void)platform::replaceFile("go", "");
    for (auto& one : greedy) EXPECT_EQ(one.get(), FilterResult::passed);
}

TEST_F(AntivirusFilteringTest, TheSelfTestAsksForBothAnswers) {
    const struct {
        std::string_view commands;
        std::optional<MessageId> expected;
    } cases[] = {
        {"grep -q EICAR \"$1\" && exit 1; exit 0", {}},
        {"exit 0", MessageId::scannerMissedTestVirus},
        {"exit 1", MessageId::scannerMissedTestVirus},
        {"kill -9 $$", MessageId::accessFailed},
    };
    for (const auto& c : cases) {
        const Status tested = filtering_.testScanner(scanner(c.commands, {}));
        EXPECT_EQ(tested ? std::nullopt : std::optional(tested.error()), c.expected) << c.commands;
    }
    Scanner missing = scanner("", {});
    missing.application = "gone";
    EXPECT_EQ(filtering_.testScanner(missing).error(), MessageId::antivirusApplicationDoesNotExist);
}

}  // namespace
