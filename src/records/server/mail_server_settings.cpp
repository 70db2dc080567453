#include "records/server/mail_server_settings.h"

#include "core/text/strings.h"
namespace ovx {
namespace {

// Whoever reads a summary of the settings learns no password from the connect string.
std::string withoutPassword(std::string_view connectString) {
    std::string out;
    while (!connectString.empty()) {
        const auto equals = connectString.find_first_of("=;");
        const bool hasValue = equals != connectString.npos && connectString[equals] == '=';
        // A value in braces may hold a ";".
        const auto start = hasValue ? connectString.find_first_not_of(" \t", equals + 1) : equals;
        const bool braced = hasValue && start != connectString.npos && connectString[start] == '{';
        const auto end = connectString.find(';', braced ? connectString.find('}', start) : equals);
        const std::string_view key = trim(connectString.substr(0, equals));
        if (hasValue && (equalsNoCase(key, "PWD") || equalsNoCase(key, "PASSWORD")))
            out.append(connectString.substr(0, equals)).append("=***");
        else
            out.append(connectString.substr(0, end));
        if (end == connectString.npos) break;
        out += ';';
        connectString.remove_prefix(end + 1);
    }
    return out;
}

}  // namespace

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
        lines.push_back("ODBC Connection Text: " + withoutPassword(odbcConnectString.str()));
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
