#include "server/mail_system.h"
#include "accounts/edit_session.h"

#include <gmock/gmock.h>

#include <thread>

#include "accounts/user_edit.h"
#include "core/text/strings.h"
#include "testing/test_folder.h"
#include "testing/test_waiting.h"
namespace ovx {
namespace {
using std::chrono::minutes, std::chrono::seconds;
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::Not;

// Remote administration that is switched off: it closes its connections, and with them whoever waits on one.
class ClosingRemoteAdmin : public Service {
public:
    ClosingRemoteAdmin(GenSystems& systems, const platform::WakeUp& answered)
        : Service({"remoteadmin", "Remote Admin", MessageId::remoteAdminSettingsNotLoaded,
                   MessageId::remoteAdminSettingsNotSaved},
                  systems),
          answered_(answered) {}
    Status init() override {
        answeredFirst = answered_.wait(seconds(20));
        return {};
    }
    void requestStop() override {}
    void deinit() override {}
    bool isInitialised() const override { return false; }
    std::shared_ptr<const ServiceSettings> commonSettings() const override {
        return std::make_shared<ServiceSettings>();
    }
    std::atomic<bool> answeredFirst{false};

private:
    const platform::WakeUp& answered_;
};

struct MailSystemTest : testing::Test {
    explicit MailSystemTest(const RemoteAdminFactory& remoteAdmin = {}) : system(pool, remoteAdmin) {
        system.setBaseFolder(folder.path());
        MailSystem::Errors errors;
        EXPECT_TRUE(system.loadSettings(errors));
    }
    void init() {
        MailSystem::Errors errors;
        EXPECT_TRUE(system.initServer(errors));
    }
    MailSystemControl::Outcome requestInit() {
        return system.control().fetchResult(system.control().post(), never).value();
    }
    bool logGets(std::string_view text) {
        return waitUntil([&] { return containsText(log(), text); });
    }
    std::string log() { return platform::readFile(folder / "logs\\server_0.txt").value_or(""); }

    TestFolder folder;
    platform::ClockShift clock{seconds(0)};
    ThreadPool pool;
    platform::WakeUp never;
    MailSystem system;
};

TEST_F(MailSystemTest, TakesRequestsOnlyWhileItRunsAndNobodyEditsSettings) {
    EXPECT_THAT(requestInit().errors, ElementsAre(MessageId::settingsEditedByAnotherAdministrator));
    init();
    system.server().setSettingsEditing(true);
    EXPECT_FALSE(requestInit().succeeded);
    system.server().setSettingsEditing(false);
    EXPECT_TRUE(requestInit().succeeded);
    EXPECT_TRUE(system.isInitialised());
}

TEST_F(MailSystemTest, ReadsWhatChangedAndSavesNowAndThen) {
    init();
    (void)platform::replaceFile(folder / "mailserver.ini", "primarydomain=edited.example\r\n");
    clock.advance(minutes(31));
    ASSERT_TRUE(logGets("Success: Action=[Auto Re-Init]"));
    EXPECT_THAT(log(), HasSubstr("Success: Action=[Auto Load]"));
    EXPECT_EQ(system.server().getSettings<MailServerSettings>()->primaryDomain, "edited.example");
    EXPECT_TRUE(platform::fileExists(folder / "gui.ini"));  // it was missing
    EXPECT_THAT(log(), Not(HasSubstr("Auto Save")));
    clock.advance(minutes(90));
    ASSERT_TRUE(logGets("Success: Action=[Auto Save]"));
    EXPECT_THAT(platform::readFile(folder / "mailserver.ini").value_or(""), HasSubstr("primarydomain=edited.example"));
}

TEST_F(MailSystemTest, CompilesDirectoriesByTheClockAndTellsOfThoseThatFail) {
    LDAPSettings ldap;
    ldap.setDatabasesPath(folder / "ldap");
    ldap.useAutoCompile = true;
    ldap.autoCompileIntervalMins = 3;
    ldap.databases = {ldap.makeNewDatabase("first"), ldap.makeNewDatabase("none\\second")};
    system.server().services().ldap.applySettings(ldap);
    init();
    ASSERT_TRUE(platform::replaceFile(folder / "gui.ini", ""));  // it is damaged, and holds up nothing else
    clock.advance(minutes(4));
    ASSERT_TRUE(logGets("Details=[none\\second: no such file or directory], Error=[Access failed.]"));
    EXPECT_TRUE(platform::fileExists(folder / "ldap\\first.ldap"));
    EXPECT_THAT(log(), HasSubstr("Action=[Auto Load]"));
}

TEST_F(MailSystemTest, TellsWhyAFileCannotBeReadAndSoonTriesAgain) {
    (void)platform::replaceFile(folder / "mailserver.ini", "primarydomain=edited.example\r\n");
    platform::File holder(folder / "mailserver.ini", platform::File::Open::write);
    MailSystem::Errors errors;
    EXPECT_FALSE(system.loadSettings(errors));
    EXPECT_THAT(log(), HasSubstr("Failed: Action=[Load], Details=[locked by somebody else], Error=[Unable to load"));
    init();
    holder.close();
    clock.advance(minutes(2));
    ASSERT_TRUE(logGets("Success: Action=[Auto Load]"));
    EXPECT_EQ(system.server().getSettings<MailServerSettings>()->primaryDomain, "edited.example");
}

TEST_F(MailSystemTest, OpensATakenPortWhenItIsFree) {
    TCPSocket other;
    ASSERT_TRUE(other.listenOn(0, IPAddress("127.0.0.1")));
    POP3& pop3 = system.server().services().pop3;
    POP3Settings settings;
    settings.enabled = true;
    settings.ports = ExtensionList(std::to_string(other.getLocalPort()));
    settings.bindMethod.value = settings.ownAddresses;
    settings.bindIPs = ExtensionList("127.0.0.1");
    pop3.applySettings(settings);
    MailSystem::Errors errors;
    EXPECT_FALSE(system.initServer(errors));
    EXPECT_THAT(errors, ElementsAre(MessageId::pop3PortNotOpened));
    system.server().setSettingsEditing(true);  // somebody looks why
    other.close();
    clock.advance(seconds(31));
    EXPECT_TRUE(logGets("Success: Action=[Init], Details=[POP3]"));
    EXPECT_EQ(pop3.listeningPorts().size(), 1u);
}

TEST_F(MailSystemTest, TellsOfMailThatIsSetAside) {
    ASSERT_TRUE(platform::makeFolder(folder / "accepted") &&
                platform::replaceFile(folder / "accepted\\bad.mail", "1?"));
    init();
    EXPECT_TRUE(logGets("Failed: Action=[Set Aside Email], Details=[bad.mail: Its file is damaged.]"));
}

TEST_F(MailSystemTest, ANewPasswordIsSavedWithAllOthersWithinAMinute) {
    MailSystem::Errors errors;
    Accounts& accounts = system.server().getAccounts();
    EditHandle session = accounts.beginEdit(true, errors);
    ASSERT_TRUE(session);
    ASSERT_TRUE(session->addDomain(initNewDomain(accounts, "example.org")));
    UserEdit user = initNewUser(accounts, "ann", "example.org");
    user.user.password = "old secret";
    ASSERT_TRUE(session->addUser(user));
    ASSERT_TRUE(accounts.endEdit(session, errors));
    init();
    ASSERT_TRUE(accounts.changePassword("ann", "example.org", "old secret", "new secret", "new secret"));
    clock.advance(minutes(1));
    EXPECT_TRUE(logGets("Success: Action=[Auto Save Passwords]"));
    EXPECT_FALSE(accounts.hasChangedPasswords());
}

TEST_F(MailSystemTest, WaitsForTheMachineOnlyUntilItIsToStop) {
    (void)platform::replaceFile(folder / "mailserver.ini", "ntservicestartdelaysecs=300\r\n");
    platform::WakeUp stop;
    std::thread stopper([&] {
        MailSystem::Errors errors;
        EXPECT_TRUE(system.loadSettings(errors));  // nobody else waits
        stop.set();
    });
    system.waitForMachine(stop);
    stopper.join();
    EXPECT_THAT(log(), Not(HasSubstr("Start Delay")));
}

TEST_F(MailSystemTest, DescribesTheSetup) {
    ASSERT_TRUE(system.writeSetupReport(folder / "report.txt"));
    const std::string report = platform::readFile(folder / "report.txt").value_or("");
    EXPECT_THAT(report, HasSubstr("\r\n* Orvex Mail Server Setup Report *\r\n"));
    for (const std::string title : {"General", "Logging", "Accounts", "SMTP", "Outgoing Email", "Content Filtering"})
        EXPECT_THAT(report, HasSubstr("\r\n" + title + "\r\n" + std::string(title.size(), '*') + "\r\n\r\n"));
}

TEST(MailSystem, AnswersBeforeItClosesTheConnectionOfWhoeverAsked) {
    platform::WakeUp answered;
    ClosingRemoteAdmin* remoteAdmin = nullptr;
    struct Test : MailSystemTest {
        using MailSystemTest::MailSystemTest;
        void TestBody() override {}
    } test([&](MailSystem& system) {
        auto made = std::make_unique<ClosingRemoteAdmin>(system.server().getContext(), answered);
        remoteAdmin = made.get();
        return made;
    });
    answered.set();
    test.init();
    answered.clear();
    remoteAdmin->answeredFirst = false;
    EXPECT_TRUE(test.requestInit().succeeded);
    answered.set();
    test.system.shutDown();
    EXPECT_TRUE(remoteAdmin->answeredFirst);
}

}  // namespace
}  // namespace ovx
