#include "records/smtp/smtp_settings.h"

#include "core/text/strings.h"
namespace ovx {

Status SMTPSettings::validateSMTP() const {
    if (const Status status = ServiceSettingsListening::validate(); !status || !enabled) return status;
    const bool fixedLogin = useSmtpAuth && useSmtpAuthLogin && useSmtpAuthLoginDetails;
    const std::pair<bool, MessageId> faults[] = {
        {fixedLogin && !isMadeOf(smtpAuthLoginUser, "!#$%&-='+^_`{}~.@"), MessageId::invalidSmtpAuthUser},
        {fixedLogin && !isPasswordText(smtpAuthLoginPass.text), MessageId::invalidSmtpAuthPassword},
        {useSmtpAuth && useSmtpAuthPopBefore && smtpAuthPopBeforeTimeMins == 0, MessageId::popBeforeSmtpTimeIsZero},
        {useMaxMailsPerIPPerDay && maxMailsPerIPPerDay == 0, MessageId::maxMailsPerIPIsZero},
        {useMaxMailsKBPerIPPerDay && maxMailsKBPerIPPerDay == 0, MessageId::maxKBPerIPIsZero},
        {maxRcptPerMail == 0, MessageId::maxRecipientsIsZero},
        {maxHopCount <= 1, MessageId::maxHopCountTooLow},
    };
    for (const auto& [isFault, error] : faults)
        if (isFault) return error;
    return {};
}

Status SMTPSettings::validate() const {
    const Status status = validateSMTP();
    return status && enabled ? spam.validate() : status;
}

std::vector<std::string> SMTPSettings::describe() const {
    std::vector<std::string> lines = ServiceSettingsListening::describe();
    lines.push_back("Maximum Recipients per Email: " + uintToString(maxRcptPerMail));
    lines.push_back("Maximum Hop Count: " + uintToString(maxHopCount));
    lines.push_back(std::string("Relay Security SMTP Auth: ") + (useSmtpAuth ? "Enabled" : "Disabled"));
    lines.push_back(std::string("Relay Security IP Restrictions: ") + (useRestrictRelayToIPs ? "Enabled" : "Disabled"));
    for (std::string& line : spam.describe()) lines.push_back(std::move(line));
    return lines;
}

DailySendLimits SMTPSettings::getSendLimits() const {
    DailySendLimits limits;
    if (useMaxMailsPerIPPerDay) limits.mails = maxMailsPerIPPerDay;
    if (useMaxMailsKBPerIPPerDay) limits.kb = maxMailsKBPerIPPerDay;
    return limits;
}

}  // namespace ovx
