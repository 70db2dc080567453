#pragma once
#include <string>
#include <vector>

#include "core/settings/password.h"
#include "records/service/daily_send_limits.h"
#include "records/service/service_settings_listening.h"
#include "records/smtp/spam_settings.h"
namespace ovx {

// The settings of the SMTP service with all of its anti-spam options; the file "smtp.ini". A session keeps those that
// it began with.
// clang-format off
struct SMTPSettings : ServiceSettingsListening {
    SMTPSettings() : ServiceSettingsListening({.index = 0, .ports = "25;587", .sslPorts = "465"}) {}

    bool useDisableAuthReporting = false;  // EHLO does not tell of AUTH
    bool useHideIPInHeader       = false;  // the "Received:" line leaves out the client's address

    unsigned maxRcptPerMail      = 128;
    unsigned maxHopCount         = 50;
    bool     sendHopCountFailure = true;
    bool     useForInReceiveLine = false;  // the "Received:" line names the first recipient
    bool     useConvertBareLFs   = false;  // a bare LF ends a line within DATA

    // Who may relay.
    bool        useSmtpAuth             = true;
    bool        useSmtpAuthLogin        = true;
    bool        useSmtpAuthLoginDetails = false;  // only the login below counts, not those of the accounts
    std::string smtpAuthLoginUser;
    Password    smtpAuthLoginPass;
    bool        useSmtpAuthPopBefore      = false;
    unsigned    smtpAuthPopBeforeTimeMins = 30;
    bool        useRestrictRelayToIPs     = false;
    IPGate      restrictRelayToIPs;
    bool        useRestrictRelayBlockLocal = false;  // with the restriction on: not from the server's own address
    bool        useRelaySafeIPs            = false;
    IPGate      relaySafeIPs;
    bool        useRelaySafeIPsAreLocal = false;  // with safe addresses on: always from the server's own address

    bool     useMaxMailsPerIPPerDay      = false;
    unsigned maxMailsPerIPPerDay         = 50;
    bool     useMaxMailsKBPerIPPerDay    = false;
    unsigned maxMailsKBPerIPPerDay       = 10240;
    bool     useOnlyAllowAuthConnections = false;  // mail is taken only from clients that may relay

    SPAMSettings spam;

    bool operator==(const SMTPSettings&) const = default;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        ServiceSettingsListening::eachField(r, field);
        field("usedisableauthreporting",     r.useDisableAuthReporting);
        field("usehideipinheader",           r.useHideIPInHeader);
        field("maxrcptpermail",              r.maxRcptPerMail);
        field("maxhopcount",                 r.maxHopCount);
        field("sendhopcountfailure",         r.sendHopCountFailure);
        field("useforinreceiveline",         r.useForInReceiveLine);
        field("useconvertbarelfs",           r.useConvertBareLFs);
        field("usesmtpauth",                 r.useSmtpAuth);
        field("usesmtpauthlogin",            r.useSmtpAuthLogin);
        field("usesmtpauthlogindetails",     r.useSmtpAuthLoginDetails);
        field("smtpauthloginuser",           r.smtpAuthLoginUser);
        field("smtpauthloginpass",           r.smtpAuthLoginPass);
        field("usesmtpauthpopbefore",        r.useSmtpAuthPopBefore);
        field("smtpauthpopbeforetimemins",   r.smtpAuthPopBeforeTimeMins);
        field("userestrictrelaytoips",       r.useRestrictRelayToIPs);
        field("restrictrelaytoips",          r.restrictRelayToIPs);
        field("userestrictrelayblocklocal",  r.useRestrictRelayBlockLocal);
        field("userelaysafeips",             r.useRelaySafeIPs);
        field("relaysafeips",                r.relaySafeIPs);
        field("userelaysafeipsarelocal",     r.useRelaySafeIPsAreLocal);
        field("usemaxmailsperipperday",      r.useMaxMailsPerIPPerDay);
        field("maxmailsperipperday",         r.maxMailsPerIPPerDay);
        field("usemaxmailskbperipperday",    r.useMaxMailsKBPerIPPerDay);
        field("maxmailskbperipperday",       r.maxMailsKBPerIPPerDay);
        field("useonlyallowauthconnections", r.useOnlyAllowAuthConnections);
        SPAMSettings::eachField(r.spam, field);
    }
    void readValues(const SettingsFileIni& file) { spam.readValues(file); }

    void check(Checks& checks);  // a disabled record is valid
    Status validate() const { return firstFault(*this); }
    Status validateSMTP() const;  // without the anti-spam options
    std::vector<std::string> describe() const;
    DailySendLimits getSendLimits() const;  // of each client address
};
// clang-format on

}  // namespace ovx
