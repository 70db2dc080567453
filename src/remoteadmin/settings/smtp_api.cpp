#include "remoteadmin/settings/settings_endpoint.h"
namespace ovx {
namespace {

// clang-format off
constexpr ErrorKey smtpErrors[] = {
    {MessageId::invalidSmtpPort,               "errorSmtpPortInvalid"},
    {MessageId::smtpMaxConnectionsIsZero,      "errorSmtpMaxConnectionsTooLow"},
    {MessageId::invalidSmtpTimeout,            "errorSmtpTimeoutInvalid"},
    {MessageId::invalidSmtpBindIP,             "errorSmtpNoBindIps"},
    {MessageId::invalidSmtpSSLPort,            "errorSmtpSslPortInvalid"},
    {MessageId::invalidSmtpSSLCertificate,     "errorSmtpSslCertInvalid"},
    {MessageId::illegalCharactersInSmtpBindIP, "errorSmtpBadBindIps"},
    {MessageId::invalidSmtpAuthUser,           "errorSmtpAuthUserInvalid"},
    {MessageId::invalidSmtpAuthPassword,       "errorSmtpAuthPassInvalid"},
    {MessageId::popBeforeSmtpTimeIsZero,       "errorSmtpPopBeforeTooShort"},
    {MessageId::maxMailsPerIPIsZero,           "errorSmtpMaxMailsPerIpPerDayTooShort"},
    {MessageId::maxKBPerIPIsZero,              "errorSmtpMaxMailsKbPerIpPerDayTooShort"},
    {MessageId::maxRecipientsIsZero,           "errorSmtpMaxRecipientsTooShort"},
    {MessageId::maxHopCountTooLow,             "errorSmtpMaxHopCountTooShort"},
};
// clang-format on

}  // namespace

// clang-format off
void smtpFields(Fields& field, SMTPSettings& s) {
    listeningAndSSLFields(field, s);
    field("disableAuthReporting",      s.useDisableAuthReporting);
    field("hideIPInReceivedHeader",    s.useHideIPInHeader);
    field("insertForInReceivedHeader", s.useForInReceiveLine);
    field("convertBareLFs",            s.useConvertBareLFs);
    field("useMaxMailsPerIPPerDay",    s.useMaxMailsPerIPPerDay);
    field("maxMailsPerIPPerDay",       s.maxMailsPerIPPerDay);
    field("useMaxMailsKBPerIPPerDay",  s.useMaxMailsKBPerIPPerDay);
    field("maxMailsKBPerIPPerDay",     s.maxMailsKBPerIPPerDay);
    field("maxRecipientsPerMail",      s.maxRcptPerMail);
    field("maxHopCount",               s.maxHopCount);
    field("sendHopCountFailure",       s.sendHopCountFailure);

    field("acceptOnlyFromRelayClients", s.useOnlyAllowAuthConnections);
    field("enableSMTPAuth",             s.useSmtpAuth);
    field("allowLogin",                 s.useSmtpAuthLogin);
    field("useSpecificAuthUser",        s.useSmtpAuthLoginDetails);
    field("authUser",                   s.smtpAuthLoginUser);
    field("authPass",                   s.smtpAuthLoginPass);
    field("usePOPBeforeSMTP",           s.useSmtpAuthPopBefore);
    field("popBeforeSMTPTimeMins",      s.smtpAuthPopBeforeTimeMins);
    field("useRelayAccessIPs",          s.useRestrictRelayToIPs);
    field("relayAccessIPs",             s.restrictRelayToIPs);
    field("blockLocalRelayIPs",         s.useRestrictRelayBlockLocal);
    field("useRelaySafeIPs",            s.useRelaySafeIPs);
    field("relaySafeIPs",               s.relaySafeIPs);
    field("allowLocalRelaySafeIPs",     s.useRelaySafeIPsAreLocal);
}
// clang-format on

BaseVM getSMTP(RAApi& api) { return showSettings<SMTPSettings>(api, smtpFields); }
BaseVM postSMTP(RAApi& api) {
    return answerSave(api, "Update SMTP Settings", updateFromForm<SMTPSettings>(api, smtpFields), smtpErrors);
}

}  // namespace ovx
