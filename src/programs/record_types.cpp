// Prints the records of Remote Admin's API as TypeScript types, by the paths that show and take them. The build checks
// the pages against these.
#include <cctype>
#include <iostream>
#include <variant>

#include "accounts/lists/mailing_list.h"
#include "accounts/user_edit.h"
#include "message/dkim/dkim_keys.h"
#include "records/access/imap4_settings.h"
#include "records/access/pop3_settings.h"
#include "records/accounts/domain.h"
#include "records/accounts/group.h"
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
#include "remoteadmin/accounts/contacts.h"
#include "remoteadmin/settings/settings_tables.h"
using namespace ovx;
namespace {

// Of a value in an outline. A list that came as JSON text has the type of the list, as the forms work with that.
std::string typeOf(const JsonValue& value, const std::string& indent = "") {
    if (value.isNull()) return "string[] | null";
    if (value.isBool()) return "boolean";
    if (value.isNumber()) return "number";
    if (value.isText()) return value.viewText().starts_with('[') ? "string[]" : "string";
    if (value.isList()) return value.size() > 0 ? typeOf(value.at(0), indent) + "[]" : "string[]";
    const std::string inner = indent + "    ";
    std::string members;
    for (const auto& [key, member] : value.members()) members += inner + key + ": " + typeOf(member, inner) + ";\n";
    return "{\n" + members + indent + "}";
}

std::string nameOf(std::string path) {
    path[0] = char(std::toupper(path[0]));
    return path;
}

bool isNoFile(std::string_view) { return false; }

}  // namespace

int main() {
    DKIMKeys keys;
    // clang-format off
    const std::pair<std::string, JsonValue> records[] = {
        {"general",            outlineOf<MailServerSettings>(generalFields)},
        {"logging",            outlineOf<LoggingSettings>(loggingFields)},
        {"remoteadmin",        outlineOf<RemoteAdminSettings>(listeningAndSSLFields)},
        {"smtp",               outlineOf<SMTPSettings>(smtpFields)},
        {"pop3",               outlineOf<POP3Settings>(listeningAndSSLFields)},
        {"imap4",              outlineOf<IMAP4Settings>(imap4Fields)},
        {"webmail",            outlineOf<WebMailSettings>(webMailFields)},
        {"ldap",               outlineOf<LDAPSettings>([](auto& f, auto& s) { ldapFields(f, s, isNoFile); })},
        {"outmail",            outlineOf<OutMailSettings>([&](auto& f, auto& s) { outMailFields(f, s, keys); })},
        {"pop3retrievals",     outlineOf<POP3RetrSettings>(retrievalsFields)},
        {"spam",               outlineOf<SPAMSettings>(spamFields)},
        {"contentfiltering",   outlineOf<ContentFilteringSettings>(contentFilteringFields)},
        {"antivirusfiltering", outlineOf<AntivirusFilteringSettings>(antivirusFilteringFields)},
        {"wizardservices",     outlineOf<std::monostate>([](auto& f, auto&) { newServiceFields(f); })},
        {"domain",             outlineOf<Domain>(domainFields)},
        {"group",              outlineOf<Group>(groupFields)},
        {"user",               outlineOf<UserEdit>(userFields)},
        {"mailinglist",        outlineOf<MailingList>(mailingListFields)},
        {"sharedaddressbook",  outlineOf<SharedAddressBook>(sharedBookFields)},
    };
    // clang-format on

    // Each has a name, by which the compiler then tells of a wrong key.
    for (const auto& [path, outline] : records)
        std::cout << "interface " << nameOf(path) << " " << typeOf(outline) << "\n\n";
    std::cout << "export interface Records {\n";
    for (const auto& [path, outline] : records) std::cout << "    " << path << ": " << nameOf(path) << ";\n";
    std::cout << "}\n";
}
