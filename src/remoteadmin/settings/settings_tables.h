#pragma once
#include <functional>
#include <string_view>

#include "remoteadmin/fields.h"

// The field tables of the settings. Each stands beside its endpoint.
namespace ovx {
struct AntivirusFilteringSettings;
struct AntivirusScannerSettings;
struct AntivirusFilterActionSettings;
struct ContentFilteringSettings;
struct ContentFilterRuleSettings;
class DKIMKeys;
struct IMAP4Settings;
struct LDAPSettings;
struct LoggingSettings;
struct MailServerSettings;
struct OutgoingRoute;
struct OutMailSettings;
struct POP3RetrConnection;
struct POP3RetrSettings;
struct ServiceSettingsListening;
struct SMTPSettings;
struct SPAMRBL;
struct SPAMSettings;
struct StaticRoute;
struct WebMailSettings;

void generalFields(Fields& field, MailServerSettings& s);
void odbcFields(Fields& field, MailServerSettings& s);  // a part of the general ones
void loggingFields(Fields& field, LoggingSettings& s);

void listeningFields(Fields& field, ServiceSettingsListening& s);
void listeningAndSSLFields(Fields& field, ServiceSettingsListening& s);
void imap4Fields(Fields& field, IMAP4Settings& s);
void smtpFields(Fields& field, SMTPSettings& s);
void webMailFields(Fields& field, WebMailSettings& s);
void ldapFields(Fields& field, LDAPSettings& s, const std::function<bool(std::string_view)>& isServerFile);

void outMailFields(Fields& field, OutMailSettings& s, DKIMKeys& keys);
void routeFields(Fields& field, OutgoingRoute& r);
// None when there is no route, or the domain has another spelling.
Password getStaticRoutePassword(const StaticRoute* route, std::string_view domain);
void retrievalsFields(Fields& field, POP3RetrSettings& s);
void remoteLoginFields(Fields& field, POP3RetrConnection& c);  // what it takes to log in there

void spamFields(Fields& field, SPAMSettings& s);
void rblFields(Fields& field, SPAMRBL& r);

void contentFilteringFields(Fields& field, ContentFilteringSettings& s);
void ruleFields(Fields& field, ContentFilterRuleSettings& r);  // it reads conditions and actions unchecked
void antivirusFilteringFields(Fields& field, AntivirusFilteringSettings& s);
void scannerFields(Fields& field, AntivirusScannerSettings& s);         // the same
void scannerSetupFields(Fields& field, AntivirusScannerSettings& s);    // without its name, switch and actions
void scannerProgramFields(Fields& field, AntivirusScannerSettings& s);  // nor what it scans
void antivirusActionFields(Fields& field, AntivirusFilterActionSettings& a);

void newServiceFields(Fields& field);  // the first steps' switches, as new settings have them

}  // namespace ovx
