#include "server/mail_server.h"

#include <gmock/gmock.h>

#include "accounts/edit_session.h"
#include "accounts/user_edit.h"
#include "core/files/folders.h"
#include "core/settings/settings_file.h"
#include "platform/clock.h"
#include "testing/test_folder.h"
namespace ovx {
namespace {
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty;

struct MailServerTest : testing::Test {
    MailServerTest() {
        server.setBaseFolder(folder.path());
        EXPECT_THAT(load(), IsEmpty());
        EXPECT_THAT(save(), IsEmpty());
    }
    MailServer::Errors load() {
        MailServer::Errors errors;
        const bool loaded = server.load(errors);
        EXPECT_EQ(loaded, errors.empty());
        return errors;
    }
    MailServer::Errors save(MailServer::Save which = MailServer::Save::all) {
        MailServer::Errors errors;
        const bool saved = server.save(errors, which);
        EXPECT_EQ(saved, errors.empty());
        return errors;
    }
    // As a person does it, in an editor.
    void edit(std::string_view file, std::string_view key, std::string_view value) {
        SettingsFileIni tree;
        ASSERT_TRUE(tree.load(folder / file));
        ASSERT_TRUE(tree.replaceValue(key, value));
        ASSERT_TRUE(tree.save(folder / file));
    }
    std::string valueIn(std::string_view file, std::string_view key) {
        SettingsFileIni tree;
        return tree.load(folder / file) ? std::string(tree.getValue(key).value_or("(no value)")) : "(no file)";
    }
    std::string log() { return platform::readFile(folder / "logs\\server_0.txt").value_or(""); }
    template <class Record>
    Record copyOf() {
        return *server.getSettings<Record>();
    }

    TestFolder folder;
    ThreadPool pool;
    MailServer server{pool};
};

TEST_F(MailServerTest, SavingNeverUndoesWhatSomebodyEdited) {
    edit("mailserver.ini", "primarydomain", "edited.example");
    edit("gui.ini", "userselecteddomain", "edited.example");
    edit("logging.ini", "filesizekb", "77");
    edit("smtp.ini", "maxhopcount", "77");
    EXPECT_THAT(save(), IsEmpty());
    EXPECT_EQ(valueIn("mailserver.ini", "primarydomain"), "edited.example");
    EXPECT_EQ(valueIn("gui.ini", "userselecteddomain"), "edited.example");
    EXPECT_EQ(valueIn("logging.ini", "filesizekb"), "77");
    EXPECT_EQ(valueIn("smtp.ini", "maxhopcount"), "77");
    EXPECT_EQ(server.getSettings<MailServerSettings>()->primaryDomain, "edited.example");
    EXPECT_EQ(server.getSettings<SMTPSettings>()->maxHopCount, 77u);
}

TEST_F(MailServerTest, AStartNamesWhatItCannotUseAndWorksOn) {
    edit("mailserver.ini", "maxaccountsizekb", "");
    edit("mailserver.ini", "accountpath", "");  // as on a new server
    edit("smtp.ini", "maxrcptpermail", "many");
    EXPECT_THAT(load(), IsEmpty());
    EXPECT_EQ(server.getSettings<MailServerSettings>()->maxAccountSizeKB, 204800u);
    EXPECT_EQ(server.getSettings<SMTPSettings>()->maxRcptPerMail, 128u);
    EXPECT_THAT(log(), HasSubstr("[mailserver.ini: \"maxaccountsizekb\" cannot be used: it counts as \"204800\".]"));
    EXPECT_THAT(log(), Not(HasSubstr("accountpath")));
    EXPECT_THAT(platform::readFile(folder / "logs\\smtp_0.txt").value_or(""),
                HasSubstr("[smtp.ini: \"maxrcptpermail\" cannot be used: it counts as \"128\".]"));
}

TEST_F(MailServerTest, AnswersThisMachineAloneWhileNobodyKnowsWhomElse) {
    const std::string file = folder / "mailserver.ini", whole = platform::readFile(file).value();
    ASSERT_TRUE(platform::replaceFile(file, whole + "{ half"));
    MailServer next(pool);
    next.setBaseFolder(folder.path());
    MailServer::Errors errors;
    EXPECT_FALSE(next.load(errors));
    EXPECT_TRUE(next.getSettings<MailServerSettings>()->useBindIPs);
    EXPECT_EQ(next.getSettings<MailServerSettings>()->bindIPs.join(), "127.0.0.1");
    ASSERT_TRUE(platform::replaceFile(file, whole));
    errors.clear();
    EXPECT_TRUE(next.load(errors));
    EXPECT_FALSE(next.getSettings<MailServerSettings>()->useBindIPs);
}

TEST_F(MailServerTest, WhatCannotBeWrittenIsNotInForce) {
    auto smtp = copyOf<SMTPSettings>();
    smtp.maxHopCount = 31;
    auto general = copyOf<MailServerSettings>();
    general.primaryDomain = "unwritten.example";
    const UnreachableFolder unwritable(folder.path());
    EXPECT_FALSE(server.updateSettings(smtp));
    EXPECT_FALSE(server.updateSettings(general));
    EXPECT_EQ(server.getSettings<SMTPSettings>()->maxHopCount, 50u);
    EXPECT_NE(server.getSettings<MailServerSettings>()->primaryDomain, "unwritten.example");
}

TEST_F(MailServerTest, AtTheEndOnlyMissingFilesAreWritten) {
    auto smtp = copyOf<SMTPSettings>();
    smtp.maxHopCount = 31;
    ASSERT_TRUE(server.updateSettings(smtp));
    edit("mailserver.ini", "primarydomain", "edited.example");
    Accounts& accounts = server.getAccounts();
    MailServer::Errors errors;
    EditHandle session = accounts.beginEdit(true, errors);
    ASSERT_TRUE(session && session->addDomain(initNewDomain(accounts, "a.com")));
    UserEdit ann = initNewUser(accounts, "ann", "a.com");
    ann.user.password = "secret";
    ASSERT_TRUE(session->addUser(ann) && accounts.endEdit(session, errors));
    EXPECT_THAT(load(), IsEmpty());
    for (const auto* file : {"gui.ini", "smtp.ini", "mailserver.ini", "accounts\\users.ini"})
        ASSERT_TRUE(platform::removeFile(folder / file));
    EXPECT_THAT(load(), IsEmpty());
    const auto written = platform::lastWriteTime(folder / "pop3.ini");
    EXPECT_THAT(save(MailServer::Save::onlyMissing), IsEmpty());
    EXPECT_EQ(valueIn("gui.ini", "userdisplaymethod"), "0");
    EXPECT_EQ(valueIn("smtp.ini", "maxhopcount"), "31");  // as it was in force
    EXPECT_EQ(valueIn("mailserver.ini", "primarydomain"), "edited.example");
    EXPECT_EQ(platform::lastWriteTime(folder / "pop3.ini"), written);
    EXPECT_THAT(platform::readFile(folder / "accounts\\users.ini").value_or(""), HasSubstr("user=ann"));
}

TEST_F(MailServerTest, AccountsThatAreBeingEditedStayWhereTheyAre) {
    MailServer::Errors errors;
    EditHandle session = server.getAccounts().beginEdit(true, errors);
    ASSERT_TRUE(session);
    edit("mailserver.ini", "accountpath", folder / "elsewhere\\");
    EXPECT_THAT(load(), ElementsAre(MessageId::serverSettingsNotLoadedAccountsEdited,
                                    MessageId::accountsEditedByAnotherAdministrator));
    EXPECT_THAT(save(), ElementsAre(MessageId::serverSettingsNotLoadedAccountsEdited));
    EXPECT_EQ(valueIn("mailserver.ini", "accountpath"), folder / "elsewhere\\");

    auto settings = copyOf<MailServerSettings>();
    EXPECT_EQ(settings.accountPath.str(), folder / "accounts\\");
    settings.primaryDomain = "example.org";
    settings.adminEmail = EmailAddress("admin@example.org");
    EXPECT_EQ(server.updateSettings(settings).error(), MessageId::generalSettingsNotUpdatedAccountsEdited);
    EXPECT_TRUE(server.updateServerSettingsFromWizard(settings));
    settings.odbcTable = "OTHER";
    EXPECT_EQ(server.updateServerSettingsFromWizard(settings).error(), MessageId::fileAccessError);

    server.getAccounts().cancelEdit(session);
    EXPECT_TRUE(server.updateSettings(settings));
    EXPECT_EQ(valueIn("mailserver.ini", "odbctable"), "OTHER");
}

TEST_F(MailServerTest, AccountsThatAreBeingEditedAreReadAfterwards) {
    Accounts& accounts = server.getAccounts();
    MailServer::Errors errors;
    EditHandle session = accounts.beginEdit(true, errors);
    ASSERT_TRUE(session);
    ASSERT_TRUE(platform::replaceFile(folder / "accounts\\groups.ini", "{ -\r\n group=staff\r\n}\r\n"));
    EXPECT_THAT(load(), ElementsAre(MessageId::accountsEditedByAnotherAdministrator));
    accounts.cancelEdit(session);
    EXPECT_FALSE(accounts.groupExists("staff"));
    const platform::ClockShift later(std::chrono::seconds(10));
    (void)server.loadFailedAgain();
    EXPECT_TRUE(accounts.groupExists("staff"));
}

TEST_F(MailServerTest, OnlyValidSettingsTakeEffectAndEachChangeIsLogged) {
    auto smtp = copyOf<SMTPSettings>();
    smtp.enabled = true;
    smtp.ports = ExtensionList("2525");
    smtp.spam.useSpam = true;
    smtp.spam.useGreyList = true;
    EXPECT_TRUE(server.updateSettings(smtp));
    EXPECT_TRUE(server.isEnabled<SMTPSettings>());
    EXPECT_EQ(valueIn("smtp.ini", "ports"), "2525");
    EXPECT_THAT(log(), HasSubstr("Success: Action=[Update Settings], Details=[SMTP]"));

    smtp.ports.clear();
    EXPECT_FALSE(server.updateSettings(smtp));
    EXPECT_EQ(server.getSettings<SMTPSettings>()->ports.join(), "2525");
    EXPECT_THAT(log(), HasSubstr("Failed: Action=[Update Settings], Details=[SMTP], Error=["));

    smtp = copyOf<SMTPSettings>();
    smtp.spam.useSpam = false;
    EXPECT_TRUE(server.updateSettings(smtp));
    EXPECT_FALSE(server.isSPAMEnabled());
    EXPECT_EQ(server.getSettings<SMTPSettings>()->ports.join(), "2525");
    EXPECT_THAT(log(), HasSubstr("Success: Action=[Update Settings], Details=[SMTP (SPAM)]"));
}

TEST_F(MailServerTest, NoSettingGivesAwayOrWritesOverTheServersOwnFiles) {
    const std::string logs = folder / "logs\\", pages = folder / "pages\\";
    ASSERT_TRUE(createFolderPath(pages));
    using Refusal = std::optional<MessageId>;
    const auto store = [&](auto settings, auto&& change) {
        change(settings);
        const Status stored = server.updateSettings(settings);
        return stored ? Refusal() : stored.error();
    };
    const auto trapIn = [&](const std::string& file) {
        return store(copyOf<SMTPSettings>(), [&](auto& s) { s.spam.spamTrapFilePath = file; });
    };
    EXPECT_EQ(trapIn(folder / "smtp.ini"), MessageId::noSpamTrapFile);
    EXPECT_EQ(trapIn("config\\spam\\greylist.rdb"), MessageId::noSpamTrapFile);
    EXPECT_EQ(trapIn("config\\spam\\others.txt"), Refusal());

    const auto pagesIn = [&](const std::string& path) {
        return store(copyOf<WebMailSettings>(), [&](auto& s) { s.defaultTemplateDir = path; });
    };
    const auto domainPagesIn = [&](const std::string& path) {
        return store(copyOf<WebMailSettings>(), [&](auto& s) { s.domainTemplates = {{"a.example", path}}; });
    };
    EXPECT_EQ(pagesIn(logs), MessageId::invalidDefaultTemplateDirectory);
    EXPECT_EQ(domainPagesIn(logs), MessageId::invalidDomainTemplateDirectory);
    EXPECT_EQ(pagesIn(pages), Refusal());
    EXPECT_EQ(domainPagesIn(pages), Refusal());

    const auto accountsIn = [&](const std::string& path) {
        return store(copyOf<MailServerSettings>(), [&](auto& s) {
            s.primaryDomain = "example.org";
            s.adminEmail = EmailAddress("admin@example.org");
            s.accountPath = FolderPath(path);
        });
    };
    EXPECT_EQ(accountsIn(pages), MessageId::invalidAccountDirectory);
    EXPECT_EQ(accountsIn(folder / "others\\"), Refusal());
}

TEST_F(MailServerTest, WarnsOfWhatIsValidAndStillOfNoUse) {
    auto smtp = copyOf<SMTPSettings>();
    smtp.enabled = smtp.useSmtpAuth = true;
    EXPECT_EQ(server.hasSMTPSettingsWarning(smtp), std::nullopt);
    smtp.useSmtpAuthLogin = smtp.useSmtpAuthPopBefore = false;
    EXPECT_EQ(server.hasSMTPSettingsWarning(smtp), MessageId::noSmtpAuthMethod);

    POP3RetrSettings retrievals;
    retrievals.useBayesForUsers = true;
    EXPECT_EQ(server.hasPOP3RetrSettingsWarning(retrievals), std::nullopt);
    EXPECT_EQ(server.hasRemoteAdminSettingsWarning(retrievals), std::nullopt);
    retrievals.enabled = true;
    EXPECT_EQ(server.hasPOP3RetrSettingsWarning(retrievals), MessageId::bayesianFilterDisabled);
    EXPECT_EQ(server.hasRemoteAdminSettingsWarning(retrievals), MessageId::noAdminLogin);
    smtp.spam.useBayes = true;
    ASSERT_TRUE(server.updateSettings(smtp));
    EXPECT_EQ(server.hasPOP3RetrSettingsWarning(retrievals), std::nullopt);
}

TEST_F(MailServerTest, AdministratorsNeedANameAndAPassword) {
    EXPECT_FALSE(server.checkAdminLogin("", ""));
    auto settings = copyOf<MailServerSettings>();
    settings.primaryDomain = "example.org";
    settings.adminEmail = EmailAddress("admin@example.org");
    settings.adminUser = "Admin";
    ASSERT_TRUE(server.updateSettings(settings));
    EXPECT_FALSE(server.checkAdminLogin("Admin", ""));
    settings.adminPass.text = "Secret";
    ASSERT_TRUE(server.updateSettings(settings));
    EXPECT_TRUE(server.checkAdminLogin("aDMIN", "Secret"));
    EXPECT_FALSE(server.checkAdminLogin("Admin", "secret"));
    EXPECT_FALSE(server.checkAdminLogin("", "Secret"));
    EXPECT_THAT(log(), HasSubstr("Failed: Action=[Admin Login]"));
}

}  // namespace
}  // namespace ovx
