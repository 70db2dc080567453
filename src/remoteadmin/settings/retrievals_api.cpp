#include <algorithm>

#include "records/retrieval/pop3_retr_settings.h"
#include "remoteadmin/settings/settings_endpoint.h"
namespace ovx {
namespace {

// clang-format off
constexpr ErrorKey retrievalErrors[] = {
    {MessageId::noHostAddress,               "errorPop3RetrNoHost"},
    {MessageId::invalidPort,                 "errorPop3RetrInvalidPort"},
    {MessageId::deleteAfterDaysIsZero,       "errorPop3RetrDeleteAfterDaysInvalid"},
    {MessageId::deleteIfExceedsCountIsZero,  "errorPop3RetrDeleteAfterCountInvalid"},
    {MessageId::noAddressHeaders,            "errorPop3RetrNoCheckHeaders"},
    {MessageId::noDeliveryInformation,       "errorPop3RetrNoDeliverySet"},
    {MessageId::invalidEmailAddressFormat,   "errorPop3RetrInvalidAddress"},
    {MessageId::pop3RetrAlreadyExists,       "errorPop3RetrAlreadyExists"},
    {MessageId::pop3RetrMaxQueueSizeIsZero,  "errorPop3RetrMaxQueueSizeTooShort"},
    {MessageId::pollingTooFrequent,          "errorPop3RetrPollPeriodTooShort"},
    {MessageId::maxMailsPerConnectionTooLow, "errorPop3RetrMaxMailsPerConnectionTooShort"},
    {MessageId::pop3RetrMaxHopCountTooLow,   "errorPop3RetrMaxHopCountTooShort"},
};
// clang-format on

// clang-format off
void connectionFields(Fields& field, POP3RetrConnection& c) {
    remoteLoginFields(field, c);
    field("enabled",              c.enabled);
    field("destinationFolder",    c.destinationFolder);
    field("useLeaveCopyOnServer", c.useLeaveCopyOnServer);
    field("useDeleteAfterDays",   c.useDeleteAfterDays);
    field("deleteAfterDays",      c.deleteAfterDays);
    field("useDeleteAfterCount",  c.useDeleteAfterCount);
    field("deleteAfterCount",     c.deleteAfterCount);
}
// clang-format on

void headerDomainFields(Fields& field, POP3RetrAuto::HeaderDomain& d) {
    field("domain", d.domain);
    field("useConvertDomain", d.useConvertDomain);
    field("convertDomain", d.convertDomain);
}

void retrievalFields(Fields& field, POP3RetrAuto& r) {
    field.nested("connection", r.connection, connectionFields);
    field.shown("originalHost", [&] { return r.connection.host.str(); });
    field.shown("originalUser", [&] { return r.connection.user.str(); });

    field.texts("addresses", r.forAddresses, ListForm::array, [&](const std::vector<std::string>& list) {
        r.setForAddresses(std::vector<EmailAddress>(list.begin(), list.end()));
    });
    field("useHeaderAddresses", r.useHeaderAddresses);
    field("checkHeaders", r.checkHeaders);
    field("useOnlyDeliverToExistentUsers", r.useOnlyDeliverToExistentUsers);
    field.records("domains", r.domains, headerDomainFields, [&](const JsonValue& element, const auto&) {
        const auto domain = recordFromJson<POP3RetrAuto::HeaderDomain>(element, headerDomainFields);
        const bool isThere = r.hasHeaderDomain(domain.domain) || r.addHeaderDomain(domain);
        return isThere ? Status() : refuseEntry("domains", domain.domain);
    });
}

// The password that its mask stands for: among those of one host and user, the n-th posted one has the n-th.
RemotePassword takePassword(std::vector<POP3RetrAuto>& stored, const JsonValue& element) {
    const auto original = std::ranges::find_if(stored, [&](const POP3RetrAuto& r) {
        return r.connection.host.str() == element.get("originalHost").viewText() &&
               r.connection.user.str() == element.get("originalUser").viewText();
    });
    return original == stored.end() ? RemotePassword() : std::exchange(original->connection, {}).password;
}

void retrievals(Fields& field, std::string_view key, POP3RetrSettings& s) {
    field.records(key, s.retrievals, retrievalFields, [&](const JsonValue& element, auto& stored) {
        POP3RetrAuto retrieval;
        retrieval.connection.password = takePassword(stored, element);
        (void)fieldsFromJson(element, retrieval, retrievalFields);
        return s.addRetrieval(retrieval);
    });
}

}  // namespace

// clang-format off
void remoteLoginFields(Fields& field, POP3RetrConnection& c) {
    field("host",              c.host);
    field("port",              c.port);
    field("user",              c.user);
    field.password("password", c.password);
    field("useSSL",            c.useSSL);
    field("requireSSL",        c.requireSSL);
}

void retrievalsFields(Fields& field, POP3RetrSettings& s) {
    field("isEnabled",                         s.enabled);
    field("maxOutboundConnections",            s.maxConnections);
    field("maxQueueSize",                      s.maxQueueSize);
    field("maxUserRetrievalsPerDay",           s.maxTriggersPerDay);
    field("maxUserRetrievalsPerIpPerDay",      s.maxTriggersPerDayPerIP);
    field("maxHopCount",                       s.maxHopCount);
    field("sendHopCountFailureMsg",            s.sendHopCountFailure);
    field("maxEmailsPerConnectionEnabled",     s.useMaxMailsPerConnection);
    field("maxEmailsPerConnection",            s.maxMailsPerConnection);
    field("reconnectImmediatelyIfMaxReached",  s.ifMaxMailsReachedReconnect);
    field("useConvertBareLFs",                 s.useConvertBareLFs);
    field("addReceivedHeaderLine",             s.insertReceivedLine);
    field("insertForTextInReceivedHeaderLine", s.insertForFieldInReceivedLine);
    field("useSpamWhiteListForAutos",          s.useSpamWhiteListForAutos);
    field("useSpamWhiteListForUsers",          s.useSpamWhiteListForUsers);
    field("useSpamBlackListForAutos",          s.useSpamBlackListForAutos);
    field("useSpamBlackListForUsers",          s.useSpamBlackListForUsers);
    field("useSendSpamBlackListFailure",       s.useSendSpamBlackListFailure);
    field("useSpamDkimForAutos",               s.useDkimForAutos);
    field("useSpamDkimForUsers",               s.useDkimForUsers);
    field("useSendSpamDkimFailure",            s.useSendDkimFailure);
    field("useSpamBayesianForAutos",           s.useBayesForAutos);
    field("useSpamBayesianForUsers",           s.useBayesForUsers);
    field("useSendSpamBayesianFailure",        s.useSendBayesFailure);
    field("pollFreqMins",                      s.pollFrequencyMins);
    retrievals(field, "autos", s);
}
// clang-format on

BaseVM getPOP3Retrievals(RAApi& api) {
    BaseVM reply = showSettings<POP3RetrSettings>(api, retrievalsFields);
    reply.data["account-domains"] = jsonList(api.accounts().getDomainNames());
    return reply;
}

BaseVM postPOP3Retrievals(RAApi& api) {
    const MailServer& server = api.server();
    const Status saved = updateFromForm<POP3RetrSettings>(api, retrievalsFields);
    BaseVM reply = answerSave(api, "Update POP3Retr Settings", saved, retrievalErrors);
    if (saved && server.hasPOP3RetrSettingsWarning(*server.getSettings<POP3RetrSettings>()))
        reply.data["warnings"].append("warningPop3RetrBayesNotAvailable");
    return reply;
}

}  // namespace ovx
