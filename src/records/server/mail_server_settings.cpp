#include "records/server/mail_server_settings.h"

#include "core/text/strings.h"
#include "records/server/connect_string.h"
namespace ovx {

void MailServerSettings::checkOdbc(Checks& checks) {
    checks.orAsItIs(accountPath, !accountPath.empty(), MessageId::accountDirectoryNotSpecified);
    const bool isNamed = !odbcConnectString.empty() && odbcConnectString != MailServerSettings().odbcConnectString;
    checks.orAsItIs(odbcConnectString, isNamed, MessageId::invalidODBCConnectString);
    const std::pair<CutText<20>&, MessageId> names[] = {
        {odbcTable, MessageId::invalidODBCTable},
        {odbcDomainField, MessageId::invalidODBCDomainColumn},
        {odbcUserField, MessageId::invalidODBCUserColumn},
        {odbcPassField, MessageId::invalidODBCPasswordColumn},
        {odbcDirField, MessageId::invalidODBCDirectoryColumn},
        {odbcInGroupField, MessageId::invalidODBCGroupColumn},
        {odbcEnabledField, MessageId::invalidODBCEnabledColumn},
    };
    for (const auto& [name, error] : names)
        // The last three bytes are what stands for a character that could not be converted.
        checks.orUsual(name, isMadeOf(name.str(), " $%^&()+={}~#',@_-\xEF\xBF\xBD"), error);
}
Status MailServerSettings::validateOdbc() const {
    struct Alone : MailServerSettings {
        void check(Checks& checks) { checkOdbc(checks); }
    };
    return firstFault(Alone{*this});
}

void MailServerSettings::check(Checks& checks) {
    checks.orAsItIs(primaryDomain, isValidMailDomain(primaryDomain), MessageId::invalidPrimaryDomain);
    checks.orAsItIs(adminEmail, adminEmail.isValid(), MessageId::invalidAdminEmail);
    const MailServerSettings usual;
    // A mailbox that holds no mail of the largest size would refuse what the server has accepted.
    const unsigned room = std::max(usual.maxAccountSizeKB, maxMailSizeKB);
    checks.orElse(maxAccountSizeKB, maxAccountSizeKB >= maxMailSizeKB, MessageId::maxAccountSizeBelowMaxMailSize, room);
    checks.orUsual(maxAccountSizeKB, maxAccountSizeKB > 0, MessageId::maxAccountSizeIsZero);
    checks.orElse(maxMailSizeKB, maxMailSizeKB > 0, MessageId::maxMailSizeIsZero,
                  std::min(usual.maxMailSizeKB, maxAccountSizeKB));
    checks.orUsual(serviceStartDelaySecs, serviceStartDelaySecs <= 300, MessageId::serviceStartDelayTooHigh);
    checks.orAsItIs(accountPath, !accountPath.empty(), MessageId::accountDirectoryNotSpecified);
    checks.orUsual(autoReloadAndInitTimeMins, autoReloadAndInitTimeMins > 0, MessageId::autoReloadTimeTooShort);
    checks.orOff(useSkeletonPass, skeletonPass, isPasswordText(skeletonPass.text), MessageId::invalidSkeletonPassword);
    checks.orOff(useBindIPs, bindIPs, !bindIPs.empty(), MessageId::invalidServerBindIP);
    checks.orUsual(antiHammerMaxFailedAttempts, antiHammerMaxFailedAttempts > 0,
                   MessageId::antiHammerMaxFailedAttemptsIsZero);
    checks.orOff(useMaxConnectionsPerIP, maxConnectionsPerIP, maxConnectionsPerIP > 0,
                 MessageId::maxConnectionsPerIPIsZero);
    if (useMailLoopProtection) {
        checks.orUsual(maxSimilarMails, maxSimilarMails > 0, MessageId::loopProtectionMaxSimilarMailsIsZero);
        checks.orUsual(maxMailsPerPair, maxMailsPerPair > 0, MessageId::loopProtectionMaxMailsPerPairIsZero);
        checks.orOff(useInsertCopyOfLoopedMailsInto, insertCopyOfLoopedMailsInto, insertCopyOfLoopedMailsInto.isValid(),
                     MessageId::invalidLoopProtectionAddress);
    }
    checks.orUsual(threadPoolSize, threadPoolSize >= 50 && threadPoolSize <= 1000, MessageId::invalidThreadPoolSize);
    checks.orOff(useODBC, odbcConnectString, odbcConnectString != usual.odbcConnectString,
                 MessageId::invalidODBCConnectString);
    if (useODBC) checkOdbc(checks);
}

std::vector<std::string> MailServerSettings::describe() const {
    std::vector<std::string> lines{"Account Directory: \"" + accountPath.str() + "\"",
                                   "Primary Domain: " + primaryDomain,
                                   "Admin Email Address: " + adminEmail.getAddress()};
    if (useODBC) {
        lines.push_back("ODBC Mode: Enabled");
        lines.push_back("ODBC Connection Text: " + maskConnectString(odbcConnectString.str(), "***"));
        lines.push_back("ODBC Table: " + odbcTable.str());
    } else {
        lines.push_back("ODBC Mode: Disabled");
    }
    lines.push_back("Listen on IP: " + (useBindIPs ? bindIPs.join() : "All IPs"));
    lines.push_back("Maximum Email Size (KB): " + uintToString(maxMailSizeKB));
    lines.push_back("Maximum Account Size (KB): " + uintToString(maxAccountSizeKB));
    return lines;
}

}  // namespace ovx
