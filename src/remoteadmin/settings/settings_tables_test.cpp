#include "remoteadmin/settings/settings_tables.h"

#include <gmock/gmock.h>

#include "accounts/lists/mailing_list.h"
#include "accounts/user_edit.h"
#include "message/dkim/dkim_keys.h"
#include "records/access/imap4_settings.h"
#include "records/access/pop3_settings.h"
#include "records/accounts/account_records.h"
#include "records/delivery/out_mail_settings.h"
#include "records/filtering/antivirus_filtering_settings.h"
#include "records/filtering/content_filtering_settings.h"
#include "records/ldap/ldap_settings.h"
#include "records/remoteadmin/remote_admin_settings.h"
#include "records/retrieval/pop3_retr_settings.h"
#include "records/server/logging_settings.h"
#include "records/server/mail_server_settings.h"
#include "records/smtp/smtp_settings.h"
#include "records/webmail/web_mail_settings.h"
#include "remoteadmin/accounts/account_fields.h"
namespace ovx {
namespace {

// Makes it another value. False for kinds with a list or a record of their own, whose tables are tried elsewhere.
template <class Value>
bool change(Value& value) {
    if constexpr (std::same_as<Value, bool>)
        value = !value;
    else if constexpr (std::integral<Value>)
        ++value;
    else if constexpr (std::is_enum_v<Value>)
        value = Value(int(value) + 1);
    else if constexpr (std::same_as<Value, std::string>)
        value += "x";
    else if constexpr (std::same_as<Value, EmailAddress>)
        value = EmailAddress("another@example.org");
    else if constexpr (std::same_as<Value, ExtensionList>)
        value.add("another");
    else if constexpr (std::same_as<Value, IPGate>)
        value = IPGate("192.0.2.9");
    else if constexpr (requires { value.value = value.value > 0 ? 0 : 1; })
        value.value = value.value > 0 ? 0 : 1;
    else if constexpr (requires {
                           value = Value(std::string_view());
                           value.str();
                       })
        value = Value(std::string_view("another"));
    else if constexpr (requires { value.text += "x"; })
        value.text += "x";
    else
        return false;
    return true;
}

// The keys of a settings file whose change the API does not show.
template <class Record, class Table>
std::vector<std::string> keysWithoutAMember(Table&& table) {
    const JsonValue before = fieldsToJson(Record(), table);
    std::vector<std::string> keys;
    std::size_t fields = 0;
    const Record fresh;
    Record::eachField(fresh, [&](auto&&...) { ++fields; });
    for (std::size_t wanted = 0; wanted < fields; ++wanted) {
        Record record;
        std::size_t at = 0;
        std::string key;
        Record::eachField(record, [&](std::string_view name, auto& value, auto&&...) {
            if (at++ == wanted && change(value)) key = name;
        });
        if (!key.empty() && fieldsToJson(record, table) == before) keys.push_back(key);
    }
    return keys;
}

// Whoever adds a setting finds it named here until a table has it. Those that stand here are edited in their files.
TEST(SettingsTables, ShowEveryKeyOfTheFiles) {
    using testing::UnorderedElementsAre;
    DKIMKeys keys;
    EXPECT_THAT(keysWithoutAMember<MailServerSettings>(generalFields),
                UnorderedElementsAre("performantivirusfilterfirst"));
    EXPECT_THAT(keysWithoutAMember<LoggingSettings>(loggingFields), UnorderedElementsAre());
    EXPECT_THAT(keysWithoutAMember<POP3Settings>(listeningAndSSLFields), UnorderedElementsAre());
    EXPECT_THAT(keysWithoutAMember<IMAP4Settings>(imap4Fields), UnorderedElementsAre());
    EXPECT_THAT(keysWithoutAMember<RemoteAdminSettings>(listeningAndSSLFields),
                UnorderedElementsAre("defaulttemplatedir"));
    EXPECT_THAT(keysWithoutAMember<SMTPSettings>([](Fields& f, SMTPSettings& s) {
                    smtpFields(f, s);
                    spamFields(f, s.spam);
                }),
                UnorderedElementsAre());
    EXPECT_THAT(keysWithoutAMember<WebMailSettings>(webMailFields), UnorderedElementsAre());
    EXPECT_THAT(keysWithoutAMember<POP3RetrSettings>(retrievalsFields), UnorderedElementsAre());
    EXPECT_THAT(keysWithoutAMember<ContentFilteringSettings>(contentFilteringFields), UnorderedElementsAre());
    EXPECT_THAT(keysWithoutAMember<AntivirusFilteringSettings>(antivirusFilteringFields), UnorderedElementsAre());
    EXPECT_THAT(keysWithoutAMember<OutMailSettings>([&](Fields& f, auto& s) { outMailFields(f, s, keys); }),
                UnorderedElementsAre());
    EXPECT_THAT(keysWithoutAMember<LDAPSettings>(
                    [](Fields& f, auto& s) { ldapFields(f, s, [](std::string_view) { return false; }); }),
                UnorderedElementsAre("usesslexplicit", "usesslimplicit", "sslports", "sslcertificate"));
    EXPECT_THAT(keysWithoutAMember<Domain>(domainFields), UnorderedElementsAre());
    EXPECT_THAT(keysWithoutAMember<Group>(groupFields),
                UnorderedElementsAre("useonlywebmaildomain", "onlywebmaildomain"));
    EXPECT_THAT(keysWithoutAMember<User>([](Fields& f, const User& u) {
                    UserEdit edit;
                    edit.user = u;
                    userFields(f, edit);
                }),
                UnorderedElementsAre());
    EXPECT_THAT(keysWithoutAMember<MailingListSettings>([](Fields& f, const MailingListSettings& s) {
                    MailingList list(s);
                    mailingListFields(f, list);
                }),
                UnorderedElementsAre());
}

}  // namespace
}  // namespace ovx
