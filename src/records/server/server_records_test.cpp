#include <gmock/gmock.h>

#include "core/settings/settings_store.h"
#include "records/server/gui_settings.h"
#include "records/server/logging_settings.h"
#include "records/server/mail_server_settings.h"

using namespace ovx;
using ::testing::Contains;
using ::testing::ElementsAre;

namespace {

MailServerSettings usable() {
    MailServerSettings s;
    s.primaryDomain = "example.org";
    s.adminEmail = EmailAddress("admin@example.org");
    s.accountPath = FolderPath("accounts");
    return s;
}

TEST(MailServerSettings, NamesTheFirstFault) {
    EXPECT_TRUE(usable().validate());
    const std::pair<MessageId, void (*)(MailServerSettings&)> cases[] = {
        {MessageId::invalidPrimaryDomain, [](auto& s) { s.primaryDomain = ".."; }},
        {MessageId::maxAccountSizeIsZero, [](auto& s) { s.maxAccountSizeKB = s.maxMailSizeKB = 0; }},
        {MessageId::maxAccountSizeBelowMaxMailSize, [](auto& s) { s.maxAccountSizeKB = 1000; }},
        {MessageId::invalidSkeletonPassword, [](auto& s) { s.useSkeletonPass = true; }},
        {MessageId::invalidThreadPoolSize, [](auto& s) { s.threadPoolSize = 49; }},
        {MessageId::invalidODBCConnectString, [](auto& s) { s.useODBC = true; }},
        {MessageId::invalidODBCUserColumn,
         [](auto& s) {
             s.useODBC = true;
             s.odbcConnectString = "DSN=users";
             s.odbcUserField = "name; DROP";
         }},
    };
    for (const auto& [error, spoil] : cases) {
        MailServerSettings s = usable();
        spoil(s);
        const Status status = s.validate();
        ASSERT_FALSE(status) << int(error);
        EXPECT_EQ(status.error(), error);
    }
}

TEST(MailServerSettings, ShowsNoPasswordOfADatabase) {
    MailServerSettings s = usable();
    s.useODBC = true;
    s.odbcConnectString = "DSN=users;UID=ovx;pwd={a;b};OPTION=3";
    EXPECT_THAT(s.describe(), Contains("ODBC Connection Text: DSN=users;UID=ovx;pwd=***;OPTION=3"));
}

TEST(MailServerSettings, ReadsFilesOfEarlierVersions) {
    SettingsFileIni file(true);
    EXPECT_TRUE(SettingsStoreIni<MailServerSettings>::read(file).useMailLoopProtection);
    file.setValue("primarydomain", "example.org");
    file.setValue("startupnontservicegui", "0");
    file.setValue("iplookupmode", "7");
    file.setValue("insertcopyofloopedmailsinto", "a@example.org;;none");
    file.setValue("adminpass", encodePassword(" a b\r\n"));
    const auto s = SettingsStoreIni<MailServerSettings>::read(file);
    EXPECT_FALSE(s.useMailLoopProtection);
    EXPECT_TRUE(s.startupNonServiceGUI);
    EXPECT_EQ(s.ipLookupMode.value, 2u);
    EXPECT_EQ(s.adminPass.text, " a b");
    EXPECT_THAT(s.insertCopyOfLoopedMailsInto.items, ElementsAre(EmailAddress("a@example.org")));
}

TEST(LoggingSettings, KeepsEachLogsDepthAndNumber) {
    LoggingSettings s;
    s.categories.find("SMTP")->depth.value = 3;
    s.categories.find("smtp")->logNumber = 17;
    SettingsFileIni file(true);
    writeFields(file, s, {});
    EXPECT_EQ(SettingsStoreIni<LoggingSettings>::read(file), s);
    EXPECT_EQ(s.levelOf("smtp"), LogFile::Level::debug);
    EXPECT_EQ(s.levelOf("pop3"), LogFile::Level::normal);
    s.fileSizeKB = 0;
    EXPECT_FALSE(s.validate());
    s.enabled = false;
    EXPECT_TRUE(s.validate());
    EXPECT_EQ(s.levelOf("smtp"), LogFile::Level::nothing);
}

TEST(GUISettings, ShowsUsersInTenWaysAndReadsThemBack) {
    const std::string_view texts[] = {"ann@a.example", "ann  @a.example", "ann  @  a.example", "ann  -  a.example",
                                      "a.example  -  ann"};
    for (unsigned method = 0; method < 10; ++method) {
        const std::string text = formatUserDisplay(method, "ann", "a.example", "staff");
        EXPECT_EQ(text, std::string(texts[method % 5]) + (method < 5 ? "" : "  (staff)"));
        std::string user, domain;
        parseUserDisplay(method, text, user, domain);
        EXPECT_EQ(user + "/" + domain, "ann/a.example") << method;
    }
    std::string user, domain = "kept";
    parseUserDisplay(3, "ann", user, domain);
    EXPECT_EQ(user + "/" + domain, "ann/kept");
}

}  // namespace
