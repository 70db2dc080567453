#include "remoteadmin/status_api.h"

#include "server/mail_system.h"
namespace ovx {
namespace {

JsonValue& addRow(JsonValue::List& rows, std::string_view key, std::string_view label) {
    JsonValue& row = rows.emplace_back();
    row["key"] = key;
    row["label"] = label;
    return row;
}

JsonValue serviceRows(const StatusLines& lines) {
    JsonValue::List rows;
    const auto add = [&](std::string_view key, std::string_view label, const std::string& detail) {
        JsonValue& row = addRow(rows, key, label);
        row["running"] = !detail.starts_with("Offline");
        row["detail"] = detail;
    };
    add("smtp", "SMTP", lines.smtp);
    add("pop3", "POP3", lines.pop3);
    add("imap4", "IMAP4", lines.imap4);
    add("webmail", "WebMail", lines.webMail);
    add("ldap", "LDAP", lines.ldap);
    add("remoteAdmin", "Remote Admin", lines.remoteAdmin);
    add("outMail", "Outgoing Email", lines.outMail);
    add("pop3Retr", "POP3 Retrievals", lines.pop3Retr);
    return rows;
}

JsonValue filterRows(const MailServer& server) {
    JsonValue::List rows;
    addRow(rows, "spam", "SPAM Filtering")["enabled"] = server.isSPAMEnabled();
    addRow(rows, "content", "Content Filtering")["enabled"] = server.isEnabled<ContentFilteringSettings>();
    JsonValue& antivirus = addRow(rows, "antivirus", "Antivirus Filtering");
    antivirus["enabled"] = server.isEnabled<AntivirusFilteringSettings>();
    const auto troubles = server.getScannerTroubles();
    JsonValue::List failures;
    for (const auto& [scanner, cause] : troubles.failures)
        failures.push_back(JsonValue::Object{{"scanner", scanner}, {"cause", cause}});
    antivirus["failures"] = std::move(failures);
    antivirus["waitingMails"] = troubles.waitingMails;
    return rows;
}

JsonValue accountRows(const Accounts& accounts) {
    JsonValue::List rows;
    addRow(rows, "domains", "Domains")["count"] = accounts.getDomainCount();
    addRow(rows, "groups", "Groups")["count"] = accounts.getGroupCount();
    addRow(rows, "users", "Users")["count"] = accounts.getUserCount();
    addRow(rows, "mailingLists", "Mailing Lists")["count"] = accounts.getMailingListCount();
    addRow(rows, "sharedAddressBooks", "Shared Address Books")["count"] = accounts.getSharedAddressBookCount();
    return rows;
}

}  // namespace

BaseVM getStatus(MailSystem& system) {
    MailServer& server = system.server();
    const StatusLines lines = system.status().getAll();
    const auto logs = server.getLogSizeSettings();
    BaseVM reply = makeResponseOf("server", lines.summary);
    reply.data["services"] = serviceRows(lines);
    reply.data["filters"] = filterRows(server);
    reply.data["accounts"] = accountRows(server.getAccounts());
    reply.data["logs"] = JsonValue::Object{
        {"enabled", logs.enabled}, {"cacheSizeKB", logs.cacheSizeKB}, {"fileSizeKB", logs.fileSizeKB}};
    return reply;
}

BaseVM postReinitialise(RAApi& api) {
    constexpr std::string_view action = "Reinitialise System";
    MailSystemControl& control = api.system().control();
    const auto outcome = control.fetchResult(control.post(), api.stopSignal());
    const bool succeeded = outcome && outcome->succeeded;

    if (succeeded || !outcome) api.log().logResult(action, {}, succeeded);
    if (outcome)
        for (const MessageId error : outcome->errors) api.log().logError(action, {}, error);
    const JsonValue data = JsonValue::Object{{"success", succeeded}};
    if (succeeded) return makeResponseWith(data);
    const bool isHeldUp = outcome && outcome->errors == std::vector{MessageId::settingsEditedByAnotherAdministrator};
    return makeErrorResponse(isHeldUp ? "errorReinitSettingsOpen" : "errorReinitFailed", data);
}

}  // namespace ovx
