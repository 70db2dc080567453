#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "address/notice_addresses.h"
#include "core/files/paths.h"
#include "core/settings/checks.h"
#include "net/ip_gate.h"
namespace ovx {

// A folder's path; it always ends with a backslash unless it is empty.
class FolderPath {
public:
    FolderPath() = default;
    FolderPath(std::string_view path) : text_(ensureTrailingBackslash(path)) {}
    const std::string& str() const { return text_; }
    bool empty() const { return text_.empty(); }
    bool operator==(const FolderPath&) const = default;

private:
    std::string text_;
};
inline void readValue(const SettingsFileIni& file, std::string_view key, FolderPath& value) {
    if (const auto text = file.getValue(key)) value = FolderPath(*text);
}
inline void writeValue(SettingsFileIni& file, std::string_view key, const FolderPath& value, const WriteOptions&) {
    file.setValue(key, value.str());
}

// The general settings of the server; the file "mailserver.ini".
// clang-format off
struct MailServerSettings {
    bool            useRequiresAdminLogin = false;
    std::string     adminUser;
    GuardedPassword adminPass;
    bool            startupAutoInit        = true;
    bool            startupAutoHide        = false;
    bool            startupNonServiceGUI   = true;  // always true here, whatever the file says
    unsigned        serviceStartDelaySecs  = 0;
    std::string     primaryDomain;
    FolderPath      accountPath;
    bool            useOnlyEmailLogin = false;
    EmailAddress    adminEmail;
    bool            useBindIPs = false;
    ExtensionList   bindIPs;
    unsigned        antiHammerMaxFailedAttempts        = 5;
    unsigned        antiHammerStoreFailedLoginTimeSecs = 300;
    unsigned        antiHammerBlockLoginTimeSecs       = 1800;
    bool            useAntiHammerSafeIPs               = false;
    IPGate          antiHammerSafeIPs;
    bool            useMaxConnectionsPerIP = false;
    unsigned        maxConnectionsPerIP    = 10;
    bool            useMailLoopProtection  = true;
    unsigned        maxSimilarMails        = 100;
    unsigned        maxMailsPerPair        = 300;
    bool            useInsertCopyOfLoopedMailsInto = false;
    NoticeAddresses insertCopyOfLoopedMailsInto;
    bool            useMailLoopFailure        = true;
    unsigned        maxAccountSizeKB          = 204800;
    unsigned        maxMailSizeKB             = 102400;
    unsigned        autoReloadAndInitTimeMins = 30;
    bool            encryptPasswords          = true;
    bool            useSkeletonPass           = false;
    Password        skeletonPass;
    bool            useODBC = false;
    CutText<255>    odbcConnectString = "DSN=<Your ODBC Source Here>";
    CutText<20>     odbcTable         = "OVXUSERS";
    CutText<20>     odbcDomainField   = "domainname";
    CutText<20>     odbcUserField     = "username";
    CutText<20>     odbcPassField     = "pass";
    CutText<20>     odbcDirField      = "dir";
    CutText<20>     odbcInGroupField  = "ingroup";
    CutText<20>     odbcEnabledField  = "enabled";
    bool            performAntivirusFilterFirst = false;
    unsigned        threadPoolSize              = 200;
    Choice<0, 3, 2> ipLookupMode;  // an IPLookupMode

    bool operator==(const MailServerSettings&) const = default;

    void check(Checks& checks);
    void checkOdbc(Checks& checks);  // only what the ODBC tools need
    Status validate() const { return firstFault(*this); }
    Status validateOdbc() const;
    std::vector<std::string> describe() const;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("userequiresadminlogin",              r.useRequiresAdminLogin);
        field("adminuser",                          r.adminUser);
        field("adminpass",                          r.adminPass);
        field("startupautoinit",                    r.startupAutoInit);
        field("startupautohide",                    r.startupAutoHide);
        field("startupnontservicegui",              r.startupNonServiceGUI);
        field("ntservicestartdelaysecs",            r.serviceStartDelaySecs);
        field("primarydomain",                      r.primaryDomain);
        field("accountpath",                        r.accountPath);
        field("useonlyemaillogin",                  r.useOnlyEmailLogin);
        field("adminemail",                         r.adminEmail);
        field("usebindips",                         r.useBindIPs);
        field("bindips",                            r.bindIPs);
        field("antihammermaxfailedattempts",        r.antiHammerMaxFailedAttempts);
        field("antihammerstorefailedlogintimesecs", r.antiHammerStoreFailedLoginTimeSecs);
        field("antihammerblocklogintimesecs",       r.antiHammerBlockLoginTimeSecs);
        field("useantihammersafeips",               r.useAntiHammerSafeIPs);
        field("antihammersafeips",                  r.antiHammerSafeIPs);
        field("usemaxconnectionsperip",             r.useMaxConnectionsPerIP);
        field("maxconnectionsperip",                r.maxConnectionsPerIP);
        field("usemailloopprotection",              r.useMailLoopProtection);
        field("maxsimilarmails",                    r.maxSimilarMails);
        field("maxmailsperpair",                    r.maxMailsPerPair);
        field("useinsertcopyofloopedmailsinto",     r.useInsertCopyOfLoopedMailsInto);
        field("insertcopyofloopedmailsinto",        r.insertCopyOfLoopedMailsInto);
        field("usemailloopfailure",                 r.useMailLoopFailure);
        field("maxaccountsizekb",                   r.maxAccountSizeKB);
        field("maxmailsizekb",                      r.maxMailSizeKB);
        field("autoreloadandinittimemins",          r.autoReloadAndInitTimeMins);
        field("encryptpasswords",                   r.encryptPasswords);
        field("useskeletonpass",                    r.useSkeletonPass);
        field("skeletonpass",                       r.skeletonPass);
        field("useodbc",                            r.useODBC);
        field("odbcconnectstring",                  r.odbcConnectString);
        field("odbctable",                          r.odbcTable);
        field("odbcdomainfield",                    r.odbcDomainField);
        field("odbcuserfield",                      r.odbcUserField);
        field("odbcpassfield",                      r.odbcPassField);
        field("odbcdirfield",                       r.odbcDirField);
        field("odbcingroupfield",                   r.odbcInGroupField);
        field("odbcenabledfield",                   r.odbcEnabledField);
        field("performantivirusfilterfirst",        r.performAntivirusFilterFirst);
        field("threadpoolsize",                     r.threadPoolSize);
        field("iplookupmode",                       r.ipLookupMode);
    }

    void readValues(const SettingsFileIni& file) {
        // Files from before loop protection existed leave it off.
        if (!file.contains("usemailloopprotection") && file.contains("primarydomain")) useMailLoopProtection = false;
        startupNonServiceGUI = true;
        // Whoever has named his database has his users there.
        if (isLeftOpen<bool>(file, "useodbc")) useODBC = !(odbcConnectString == MailServerSettings().odbcConnectString);
    }
};
// clang-format on

}  // namespace ovx
