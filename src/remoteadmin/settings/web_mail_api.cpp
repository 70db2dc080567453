#include "records/webmail/web_mail_settings.h"
#include "remoteadmin/settings/settings_endpoint.h"
namespace ovx {
namespace {

// clang-format off
constexpr ErrorKey webMailErrors[] = {
    {MessageId::invalidWebmailPort,               "errorWebMailPort"},
    {MessageId::webmailMaxConnectionsIsZero,      "errorWebMailMaxConnections"},
    {MessageId::invalidWebmailTimeout,            "errorWebMailTimeout"},
    {MessageId::invalidWebmailBindIP,             "errorWebMailNoBindIPs"},
    {MessageId::invalidWebmailSSLPort,            "errorWebMailSSLPort"},
    {MessageId::invalidWebmailSSLCertificate,     "errorWebMailSSLCert"},
    {MessageId::illegalCharactersInWebmailBindIP, "errorWebMailBadBindIPs"},
    {MessageId::maxSessionsIsZero,                "errorWebMailMaxSessionsTooSmall"},
    {MessageId::idleSessionTimeoutIsZero,         "errorWebMailIdleSessionTimeout"},
    {MessageId::mailsPerPageTooLow,               "errorWebMailMaxMailsPerPageTooSmall"},
    {MessageId::invalidArchiveDirectory,          "errorWebMailInvalidArchiveFolder"},
    {MessageId::invalidJunkDirectory,             "errorWebMailInvalidJunkFolder"},
    {MessageId::invalidDefaultTemplateDirectory,  "errorWebMailNoDefaultTemplate"},
    {MessageId::invalidSignUpDomain,              "errorWebMailInvalidDomain"},
    {MessageId::invalidDomainTemplateDirectory,   "errorWebMailInvalidTemplateDir"},
    {MessageId::invalidNoticeAddress,             "errorWebMailInvalidNoticeAddress"},
    {MessageId::invalidPlaceInGroup,              "errorWebMailInvalidPlaceInGroup"},
    {MessageId::invalidCloneUser,                 "errorWebMailInvalidCloneUser"},
    {MessageId::maxSignUpsIsZero,                 "errorWebMailMaxSignupsPerDayTooSmall"},
    {MessageId::maxSignUpsPerIPIsZero,            "errorWebMailMaxSignupsPerIPPerDayTooSmall"},
    {MessageId::invalidSignUpOptions,             "errorWebMailInvalidRequiredFields"},
    {MessageId::noSignUpDomain,                   "errorWebMailAutoSignupsNoDomains"},
    {MessageId::invalidVisibleToDomain,           "errorWebMailInvalidOnlyVisibleDomain"},
};
// clang-format on

void domainTemplateFields(Fields& field, WebMailDomainTemplate& t) {
    field("domain", t.domain);
    field("dir", t.dir);
}
void signupDomainFields(Fields& field, WebMailSignupDomain& d) {
    field("domain", d.domain);
    field("useOnlyVisibleOnDomain", d.useOnlyVisibleOnDomain);
    field("onlyVisibleOnDomain", d.onlyVisibleOnDomain);
}

// One of the two lists whose entries the record checks and sorts in itself.
template <class Entry, class Store>
void storedList(Fields& field, std::string_view key, std::vector<Entry>& list, void (*table)(Fields&, Entry&),
                Store&& store) {
    field.records(key, list, table, [&](const JsonValue& element, const auto&) -> Status {
        const auto entry = recordFromJson<Entry>(element, table, Strictness::loose);
        const Result<bool> hadRoom = store(entry);
        return hadRoom && !*hadRoom ? refuseExcess(key, entry.domain) : hadRoom.status();
    });
}

// A form may name a single one by a key of its own.
void signupNotices(Fields& field, NoticeAddresses& addresses) {
    const bool hasList = field.isPosted("adminAddresses");
    NoticeAddresses single = addresses;
    field.posted("adminAddress", [&](const PostedValue& address) {
        single.items.clear();
        return single.add(address.text()) || address.text().empty() ? Status()
                                                                    : refuseEntry("adminAddress", address.text());
    });
    field.noticeAddresses("adminAddresses", addresses);
    if (field.isPosted("adminAddress") && (!hasList || addresses.items.empty())) addresses = single;
}

}  // namespace

// clang-format off
void webMailFields(Fields& field, WebMailSettings& s) {
    listeningAndSSLFields(field, s);
    field("maxSessions",               s.maxSessions);
    field("idleSessionTimeoutMins",    s.idleSessionTimeoutMins);
    field.text("defaultLanguage",      s.defaultLanguage, [&](const auto& code) { s.setDefaultLanguage(code); });
    field("maxMailsPerPage",           s.maxMailsPerPage);
    field("maxRecipientsPerMail",      s.maxRecipientsPerMail);
    field("useDomainList",             s.useDomainListOnLogin);
    field("useAntiBotLogin",           s.useAntiBotGraphicOnLogin);
    field("usePasswordReset",          s.usePasswordReset);
    field("disableHTMLView",           s.disableHTMLReading);
    field("viewMailsInHTMLFirst",      s.readHTMLFirst);
    field("openNextMailAfterDeleting", s.openNextAfterDelete);
    field("insertXOriginatingIP",      s.useXOriginatingIP);
    field("useHTMLComposing",          s.allowHTMLComposing);
    field("deleteDrafts",              s.useDeleteDraftsAfterSend);
    field("useBaseMessage",            s.useBaseMessage);
    field("baseMessage",               s.baseMessage);
    field("useArchiveButton",          s.useArchiveButton);
    field("archiveToDir",              s.archiveButtonToDir);
    field("useJunkButton",             s.useJunkButton);
    field("junkToDir",                 s.junkButtonToDir);
    field.text("defaultTemplateDir", s.defaultTemplateDir, [&](const auto& path) { s.setDefaultTemplateDir(path); });
    storedList(field, "domainTemplates", s.domainTemplates, domainTemplateFields,
               [&](const auto& entry) { return s.storeDomainTemplate(entry); });

    field("enableAutoSignups",     s.enableAutoSignups);
    field("useWelcomeEmail",       s.useSendWelcomeMail);
    field("useEmailAdmin",         s.useSendNoticeMail);
    field("placeInGroup",          s.placeInGroup);
    field("useCloneUser",          s.useCloneUser);
    field("cloneUser",             s.cloneUser);
    field("maxSignupsPerDay",      s.maxSignupsPerDay);
    field("maxSignupsPerIPPerDay", s.maxSignupsPerDayPerIP);
    field("useRequiredFields",     s.useRequiredSignupFields);
    field("requiredFields",        s.requiredSignupFields);
    field("usePasswordResetting",  s.requiredSignupPasswordResetQuestion);
    field("useSignupCode",         s.useAntiBotGraphicOnSignup);
    signupNotices(field, s.signupNoticeAddresses);
    storedList(field, "signupDomains", s.signupDomains, signupDomainFields,
               [&](const auto& entry) { return s.storeSignupDomain(entry); });
}
// clang-format on

BaseVM getWebMail(RAApi& api) {
    BaseVM reply = showSettings<WebMailSettings>(api, webMailFields);
    reply.data["groups"] = jsonList(api.accounts().getGroupNames());
    reply.data["domains"] = jsonList(api.accounts().getDomainNames());
    return reply;
}
BaseVM postWebMail(RAApi& api) {
    return answerSave(api, "Update WebMail Settings", updateFromForm<WebMailSettings>(api, webMailFields),
                      webMailErrors);
}

}  // namespace ovx
