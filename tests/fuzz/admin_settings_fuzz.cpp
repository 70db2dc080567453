// Whatever is posted to Remote Admin's settings, as a form and as the JSON within one, through every field table.
#include <cstdint>
#include <cstdlib>

#include "message/dkim/dkim_keys.h"
#include "records/delivery/out_mail_settings.h"
#include "records/filtering/antivirus_filtering_settings.h"
#include "records/filtering/content_filtering_settings.h"
#include "records/ldap/ldap_settings.h"
#include "records/retrieval/pop3_retr_settings.h"
#include "records/server/logging_settings.h"
#include "records/server/mail_server_settings.h"
#include "records/smtp/smtp_settings.h"
#include "records/webmail/web_mail_settings.h"
#include "remoteadmin/settings/settings_tables.h"

namespace ovx {
namespace {

// The second reading meets what the first has stored: masks, original names, filters that come back unchanged.
template <class Record, class Table>
void post(std::string_view text, Table&& table) {
    HTTPBody body({}, {HTTPBodyKind::urlEncoded, text.size(), {}});
    body.feed(text);
    const std::optional<JsonValue> json = parseJson(text);

    Record record;
    for (int round = 0; round < 2; ++round) {
        if (json)
            (void)fieldsFromJson(*json, record, table);
        else if (!body.hasFailed())
            (void)fieldsFromForm(POSTReader(body), record, table);
    }
    (void)record.validate();
    const std::string reply = writeCompactJson(fieldsToJson(record, table));
    const auto readBack = parseJson(reply);
    if (!readBack || writeCompactJson(*readBack) != reply) std::abort();
}

void postToAny(char which, std::string_view text) {
    DKIMKeys keys;
    switch (which) {
        case 'g': return post<MailServerSettings>(text, generalFields);
        case 'l': return post<LoggingSettings>(text, loggingFields);
        case 's': return post<SMTPSettings>(text, smtpFields);
        case 'p': return post<SPAMSettings>(text, spamFields);
        case 'w': return post<WebMailSettings>(text, webMailFields);
        case 'a': return post<AntivirusFilteringSettings>(text, antivirusFilteringFields);
        case 'd':
            return post<LDAPSettings>(text, [](Fields& f, auto& s) { ldapFields(f, s, [](auto) { return false; }); });
        case 'o': return post<OutMailSettings>(text, [&](Fields& f, auto& s) { outMailFields(f, s, keys); });
        case 'r': return post<POP3RetrSettings>(text, retrievalsFields);
        default: return post<ContentFilteringSettings>(text, contentFilteringFields);
    }
}

}  // namespace
}  // namespace ovx

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    if (!text.empty() && size < 60000) ovx::postToAny(text.front(), text.substr(1));  // a larger body would need a file
    return 0;
}
