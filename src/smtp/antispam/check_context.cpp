#include "smtp/antispam/check_context.h"

#include <algorithm>

#include "message/spam_findings.h"
#include "service/connection_monitoring.h"
namespace ovx {

bool CheckContext::applyTo(const Email& mail) const {
    return settings.useSpam && !(settings.useNeverSpamWhenRelaying && mail.isSenderTrusted());
}

void CheckContext::delay(unsigned seconds) const {
    if (settings.useTransactionDelays) letClientWait(stop, std::chrono::seconds(std::min(seconds, 60u)));
}

SpamRefusal CheckContext::refuse(const Email& mail, std::string_view text, SpamRefusal::Kind kind) const {
    return {kind, fillRefuseText(text, mail, administrator)};
}

void CheckContext::logRefusedRecipient(const EmailAddress& recipient, std::string_view why) const {
    log.logResult("Received Recipient", recipient.getAddress() + ": " + std::string(why), false);
}

}  // namespace ovx
