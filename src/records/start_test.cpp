#include <gtest/gtest.h>

#include "core/text/strings.h"
#include "records/access/imap4_settings.h"
#include "records/access/pop3_settings.h"
#include "records/delivery/out_mail_settings.h"
#include "records/filtering/antivirus_filtering_settings.h"
#include "records/ldap/ldap_settings.h"
#include "records/remoteadmin/remote_admin_settings.h"
#include "records/retrieval/pop3_retr_settings.h"
#include "records/server/logging_settings.h"
#include "records/server/mail_server_settings.h"
#include "records/smtp/smtp_settings.h"
#include "records/webmail/web_mail_settings.h"

// What a start makes of settings files in which something is missing or impossible.
namespace ovx {
namespace {

template <class Record>
SettingsFileIni fileOf(const Record& record) {
    SettingsFileIni file(true);
    writeFields(file, record, {});
    return file;
}

// Spoils one value after the other. Whatever it is, the service stays on, and its page can be saved.
template <class Record>
void spoilEach(Record record, const std::vector<std::string_view>& needed = {}) {
    if constexpr (requires { record.enabled; }) record.enabled = true;
    ASSERT_TRUE(record.validate()) << int(record.validate().error());
    const SettingsFileIni whole = fileOf(record);
    for (std::size_t i = 0; i < whole.getValueCount(); ++i)
        for (const std::string_view value : {"", "no such thing", "0", "-1"}) {
            const std::string& key = whole.getKeyAt(i);
            SettingsFileIni spoilt = fileOf(record);
            spoilt.replaceValue(key, value);
            const auto [started, faults] = startWith<Record>(spoilt);
            const std::string what = key + "=" + std::string(value);
            if constexpr (requires { record.enabled; }) {
                EXPECT_EQ(started.enabled, key != "enabled" || value != "0") << what;
            }
            const bool isNeeded = std::ranges::count(needed, key) > 0 || (value == "0" && key.ends_with("ports"));
            const Status valid = started.validate();
            EXPECT_TRUE(valid || isNeeded) << what << ": " << (valid ? 0 : int(valid.error()));
            const Status before = [&] {
                Record asRead;
                readRecord(spoilt, asRead);
                return asRead.validate();
            }();
            EXPECT_TRUE(before || !faults.empty()) << what;
        }
}

TEST(Start, ASpoiltValueStopsNoService) {
    const auto secured = [](auto record) {
        record.useSSLExplicit = record.useSSLImplicit = true;
        record.sslCertificate = "server";
        return record;
    };
    spoilEach(secured(POP3Settings()), {"sslcertificate"});
    spoilEach(secured(IMAP4Settings()), {"sslcertificate"});
    spoilEach(secured(LDAPSettings()), {"sslcertificate"});
    spoilEach(secured(RemoteAdminSettings()), {"sslcertificate"});
    SMTPSettings smtp = secured(SMTPSettings());
    SPAMSettings& spam = smtp.spam;
    spam.useSpam = spam.useDKIM = spam.useSPF = spam.useGreyList = spam.useSpamBlackList = spam.useTarpitting = true;
    spam.useSenderDomainCheck = spam.useTransactionDelays = spam.useHost = spam.useBayes = spam.useSpamRBL = true;
    spoilEach(smtp, {"sslcertificate"});
    WebMailSettings webMail = secured(WebMailSettings());
    webMail.setDefaultTemplateDir(".");
    webMail.useSendNoticeMail = webMail.useCloneUser = webMail.useRequiredSignupFields = true;
    webMail.signupNoticeAddresses.add("admin@example.org");
    webMail.cloneUser = EmailAddress("model@example.org");
    ASSERT_TRUE(webMail.storeSignupDomain({"example.org", false, {}}));
    webMail.enableAutoSignups = true;
    spoilEach(webMail, {"sslcertificate", "defaulttemplatedir"});
    spoilEach(OutMailSettings());
    spoilEach(POP3RetrSettings());
    spoilEach(AntivirusFilteringSettings());
    spoilEach(LoggingSettings());

    MailServerSettings general;
    general.primaryDomain = "example.org";
    general.adminEmail = EmailAddress("admin@example.org");
    general.accountPath = FolderPath("accounts");
    general.useBindIPs = general.useMaxConnectionsPerIP = true;
    general.bindIPs.add("127.0.0.1");
    spoilEach(general, {"primarydomain", "adminemail", "accountpath"});
}

TEST(Start, NumbersCountAsUsualAndEntriesAreOffAlone) {
    SettingsFileIni file;
    file.parse("maxaccountsizekb=\nstartupautoinit=\nmaxmailsizekb=300000\n");
    const auto general = startWith<MailServerSettings>(file).record;
    EXPECT_TRUE(general.startupAutoInit);
    EXPECT_EQ(general.maxAccountSizeKB, 300000u);

    file.parse("antihammersafeips=192.0.2.1-192.0.2.9;10.0.0.0/8\nuseantihammersafeips=1\n");
    const Faults ofList = startWith<MailServerSettings>(file).faults;
    ASSERT_FALSE(ofList.empty());
    EXPECT_EQ(ofList[0].text(), "\"antihammersafeips\" cannot be used: it counts as \"192.0.2.1-192.0.2.9\".");

    OutMailSettings out;
    out.enabled = true;
    StaticRoute good, bad;
    good.domain = "a.com";
    bad.domain = "b.com";
    for (StaticRoute* route : {&good, &bad}) {
        route->route.method.value = OutgoingRoute::toRelay;
        route->route.relayHost = "relay.example.org";
        ASSERT_TRUE(out.staticRoutes.add(*route));
    }
    file = fileOf(out);
    file.getSection("staticroutes")->getSectionAt(1).getSection("route")->replaceValue("relayhost", "");
    const auto [started, faults] = startWith<OutMailSettings>(file);
    EXPECT_TRUE(started.findStaticRoute("a.com"));
    EXPECT_FALSE(started.findStaticRoute("b.com"));
    ASSERT_EQ(faults.size(), 1u);
    EXPECT_EQ(faults[0].text(), "\"staticroutes\" cannot be used: \"b.com\" is off.");
}

}  // namespace
}  // namespace ovx
