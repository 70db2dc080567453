#include "records/server/mail_server_settings.h"

#include "core/text/strings.h"
#include "records/server/connect_string.h"
namespace ovx {

Status MailServerSettings::validateOdbc() const {
    if (accountPath.empty()) return MessageId::accountDirectoryNotSpecified;
    if (odbcConnectString.empty() || odbcConnectString == MailServerSettings().odbcConnectString)
        return MessageId::invalidODBCConnectString;
    const std::pair<const CutText<20>&, MessageId> names[] = {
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
        if (!isMadeOf(name.str(), " $%^&()+={}~#',@_-\xEF\xBF\xBD")) return error;
    return {};
}

Status MailServerSettings::validate() const {
    const std::pair<bool, MessageId> faults[] = {
        {!isValidMailDomain(primaryDomain), MessageId::invalidPrimaryDomain},
        {!adminEmail.isValid(), MessageId::invalidAdminEmail},
        {maxAccountSizeKB < maxMailSizeKB, MessageId::maxAccountSizeBelowMaxMailSize},
        {maxAccountSizeKB == 0, MessageId::maxAccountSizeIsZero},
        {maxMailSizeKB == 0, MessageId::maxMailSizeIsZero},
        {serviceStartDelaySecs > 300, MessageId::serviceStartDelayTooHigh},
        {accountPath.empty(), MessageId::accountDirectoryNotSpecified},
        {autoReloadAndInitTimeMins == 0, MessageId::autoReloadTimeTooShort},
        {useSkeletonPass && !isPasswordText(skeletonPass.text), MessageId::invalidSkeletonPassword},
        {useBindIPs && bindIPs.empty(), MessageId::invalidServerBindIP},
        {antiHammerMaxFailedAttempts == 0, MessageId::antiHammerMaxFailedAttemptsIsZero},
        {useMaxConnectionsPerIP && maxConnectionsPerIP == 0, MessageId::maxConnectionsPerIPIsZero},
        {useMailLoopProtection && maxSimilarMails == 0, MessageId::loopProtectionMaxSimilarMailsIsZero},
        {useMailLoopProtection && maxMailsPerPair == 0, MessageId::loopProtectionMaxMailsPerPairIsZero},
        {useMailLoopProtection && useInsertCopyOfLoopedMailsInto && !insertCopyOfLoopedMailsInto.isValid(),
         MessageId::invalidLoopProtectionAddress},
        {threadPoolSize < 50 || threadPoolSize > 1000, MessageId::invalidThreadPoolSize},
    };
    for (const auto& [isFault, error] : faults)
        if (isFault) return error;
    return useODBC ? validateOdbc() : Status();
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
