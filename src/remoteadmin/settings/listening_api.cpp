// What all listening services have in common, and those that have little more.
#include "core/crypto/certificate_files.h"
#include "records/access/imap4_settings.h"
#include "records/access/pop3_settings.h"
#include "records/remoteadmin/remote_admin_settings.h"
#include "remoteadmin/settings/settings_endpoint.h"
namespace ovx {
namespace {

// clang-format off
constexpr ErrorKey remoteAdminErrors[] = {
    {MessageId::invalidRemoteAdminPort,               "errorRemoteAdminPort"},
    {MessageId::remoteAdminMaxConnectionsIsZero,      "errorRemoteAdminMaxConnections"},
    {MessageId::invalidRemoteAdminTimeout,            "errorRemoteAdminTimeout"},
    {MessageId::invalidRemoteAdminBindIP,             "errorRemoteAdminNoBindIPs"},
    {MessageId::invalidRemoteAdminSSLPort,            "errorRemoteAdminSSLPort"},
    {MessageId::invalidRemoteAdminSSLCertificate,     "errorRemoteAdminSSLCert"},
    {MessageId::illegalCharactersInRemoteAdminBindIP, "errorRemoteAdminBadBindIPs"},
};
constexpr ErrorKey pop3Errors[] = {
    {MessageId::invalidPop3Port,               "errorPop3PortInvalid"},
    {MessageId::pop3MaxConnectionsIsZero,      "errorPop3MaxConnectionsTooLow"},
    {MessageId::invalidPop3Timeout,            "errorPop3TimeoutInvalid"},
    {MessageId::invalidPop3BindIP,             "errorPop3NoBindIps"},
    {MessageId::invalidPop3SSLPort,            "errorPop3SslPortInvalid"},
    {MessageId::invalidPop3SSLCertificate,     "errorPop3SslCertInvalid"},
    {MessageId::illegalCharactersInPop3BindIP, "errorPop3BadBindIps"},
};
constexpr ErrorKey imap4Errors[] = {
    {MessageId::invalidImap4Port,               "errorImap4PortInvalid"},
    {MessageId::imap4MaxConnectionsIsZero,      "errorImap4MaxConnectionsTooLow"},
    {MessageId::invalidImap4Timeout,            "errorImap4TimeoutInvalid"},
    {MessageId::invalidImap4BindIP,             "errorImap4NoBindIps"},
    {MessageId::invalidImap4SSLPort,            "errorImap4SslPortInvalid"},
    {MessageId::invalidImap4SSLCertificate,     "errorImap4SslCertInvalid"},
    {MessageId::illegalCharactersInImap4BindIP, "errorImap4BadBindIps"},
};
// clang-format on

}  // namespace

// clang-format off
void listeningFields(Fields& field, ServiceSettingsListening& s) {
    field("isEnabled",         s.enabled);
    field("ports",             s.ports);
    field("maxConnections",    s.maxConnections);
    field("idleTimeoutSecs",   s.idleTimeout);
    field.choice("bindMethod", s.bindMethod.value, {"server", "all", "ips"});
    field("bindIPs",           s.bindIPs);
    field("useAntihammering",  s.useAntiHammering);
    field("useBlockedIPs",     s.useBlockedIPs);
    field("blockedIPs",        s.blockedIPs);
    field("useSafeIPs",        s.useSafeIPs);
    field("safeIPs",           s.safeIPs);
}

void listeningAndSSLFields(Fields& field, ServiceSettingsListening& s) {
    listeningFields(field, s);
    field("useSSLImplicit", s.useSSLImplicit);
    field("useSSLExplicit", s.useSSLExplicit);
    field("sslPorts",       s.sslPorts);
    field("sslCertificate", s.sslCertificate);
    field.shown("sslCertificates", [] { return jsonList(listCertificateNames(certificateFolder)); });
}
// clang-format on

void imap4Fields(Fields& field, IMAP4Settings& s) {
    listeningAndSSLFields(field, s);
    field("subscribeAutomatically", s.subscribeAutomatically);
    field("autoExpungeDeletedMails", s.autoExpungeDeletedMails);
}

BaseVM getRemoteAdmin(RAApi& api) { return showSettings<RemoteAdminSettings>(api, listeningAndSSLFields); }
BaseVM postRemoteAdmin(RAApi& api) {
    return answerSave(api, "Update Remote Admin Settings",
                      updateFromForm<RemoteAdminSettings>(api, listeningAndSSLFields), remoteAdminErrors);
}

BaseVM getPOP3(RAApi& api) { return showSettings<POP3Settings>(api, listeningAndSSLFields); }
BaseVM postPOP3(RAApi& api) {
    return answerSave(api, "Update POP3 Settings", updateFromForm<POP3Settings>(api, listeningAndSSLFields),
                      pop3Errors);
}

BaseVM getIMAP4(RAApi& api) { return showSettings<IMAP4Settings>(api, imap4Fields); }
BaseVM postIMAP4(RAApi& api) {
    return answerSave(api, "Update IMAP4 Settings", updateFromForm<IMAP4Settings>(api, imap4Fields), imap4Errors);
}

}  // namespace ovx
