#include "records/smtp/smtp_settings.h"

#include "core/text/strings.h"
namespace ovx {

void SMTPSettings::check(Checks& checks) {
    ServiceSettingsListening::check(checks);
    if (!enabled) return;
    if (useSmtpAuth && useSmtpAuthLogin) {
        checks.orOff(useSmtpAuthLoginDetails, smtpAuthLoginUser, isMadeOf(smtpAuthLoginUser, "!#$%&-='+^_`{}~.@"),
                     MessageId::invalidSmtpAuthUser);
        checks.orOff(useSmtpAuthLoginDetails, smtpAuthLoginPass, isPasswordText(smtpAuthLoginPass.text),
                     MessageId::invalidSmtpAuthPassword);
    }
    if (useSmtpAuth && useSmtpAuthPopBefore)
        checks.orUsual(smtpAuthPopBeforeTimeMins, smtpAuthPopBeforeTimeMins > 0, MessageId::popBeforeSmtpTimeIsZero);
    checks.orOff(useMaxMailsPerIPPerDay, maxMailsPerIPPerDay, maxMailsPerIPPerDay > 0, MessageId::maxMailsPerIPIsZero);
    checks.orOff(useMaxMailsKBPerIPPerDay, maxMailsKBPerIPPerDay, maxMailsKBPerIPPerDay > 0,
                 MessageId::maxKBPerIPIsZero);
    checks.orUsual(maxRcptPerMail, maxRcptPerMail > 0, MessageId::maxRecipientsIsZero);
    checks.orUsual(maxHopCount, maxHopCount > 1, MessageId::maxHopCountTooLow);
    spam.check(checks);
}
Status SMTPSettings::validateSMTP() const {
    SMTPSettings others = *this;
    others.spam = {};
    return others.validate();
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
