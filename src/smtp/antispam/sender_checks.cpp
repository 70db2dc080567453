#include "smtp/antispam/sender_checks.h"

#include "accounts/accounts.h"
#include "core/text/strings.h"
#include "message/spam_findings.h"
#include "service/connection_monitoring.h"
#include "smtp/antispam/spf.h"
namespace ovx {

SenderChecks::SenderChecks(ClientChecks& client, Email& mail, const EmailAddress& login)
    : client_(client), mail_(mail) {
    client.beginMail();
    mail.setSPFResult(SPFResult::none);
    mail.setSPFReason({});
    if (client.isWhite()) return;
    const SPAMSettings& spam = context_.settings;
    const std::string& sender = mail.getEnvelopeSender().getAddress();
    const bool isHisOwn = login.empty() || context_.systems.accounts->speaksFor(login, mail.getEnvelopeSender());
    if (context_.applyTo(mail)) {
        if (spam.useSpamWhiteList && spam.spamWhiteList.matchesSenderAddress(sender)) {
            isWhite_ = true;
            context_.logWhite("Sender is white listed.");
            return;
        }
        if (spam.useSpamBlackList && spam.spamBlackList.matchesSenderAddress(sender)) {
            isBlack_ = true;
            context_.logSpam("Sender is black listed.");
        }
    } else if (!spam.useSpam || isHisOwn) {
        return;
    }
    isDomainForged_ = claimsOwnDomain(mail.isSenderTrusted() && isHisOwn);
    if (isDomainForged_) context_.logSpam("SPAM detected by Sender Domain Check.");
}

void SenderChecks::delay() const {
    if (context_.applyTo(mail_) && !isWhite()) context_.delay(context_.settings.transactionDelaySecsMAIL);
}

// Whether he claims one of the server's own domains without being entitled to.
bool SenderChecks::claimsOwnDomain(bool isTrusted) const {
    const SPAMSettings& spam = context_.settings;
    const Accounts& accounts = *context_.systems.accounts;
    const EmailAddress& sender = mail_.getEnvelopeSender();
    if (!spam.useSenderDomainCheck || !accounts.isStandardLocalDomain(sender.getDomain())) return false;
    if (spam.senderDomainCheckAuthReq && !isTrusted) return true;
    return spam.senderDomainCheckUserExistReq && accounts.areUsersLoaded() && !accounts.lookupRecipient(sender);
}

SpamVerdict SenderChecks::checkSPF() {
    if (client_.isColleague()) return {};
    if (!policy_) policy_ = askSPF();
    if (!policy_->actions || !policy_->actions->refuse) return {};
    return context_.refuse(mail_, policy_->actions->refuseText, SpamRefusal::bySPF);
}

void SenderChecks::markBySPF() const {
    if (!policy_) return;
    if (policy_->actions) mark(mail_, *policy_->actions);
    if (policy_->event) mark(mail_, *policy_->event);
}

SenderChecks::Policy SenderChecks::askSPF() const {
    const SPAMSettings& spam = context_.settings;
    if (!spam.useSPF) return {};
    DNSResolver& dns = context_.systems.dns;
    if (spam.useSPFWhiteIPs &&
        (spam.spfWhiteIPs.matchesHostName(client_.getHost()) ||
         spam.spfWhiteIPs.matchesIP(dns, context_.remote, context_.local, GatePurpose::allows))) {
        context_.log.logResult("SPF", "IP is white listed.", true);
        return {};
    }

    const ClientWaiting waiting;
    SPF spf(dns, spam.useDNS, spam.dns, context_.serverHost, &context_.stop);
    const SPFResult result = spf.check(context_.remote, client_.getHost(), mail_.getEnvelopeSender());
    mail_.setSPFResult(result);
    if (result == SPFResult::fail || result == SPFResult::tempError || result == SPFResult::permError)
        letClientWait(context_.stop, std::chrono::seconds(5));
    Policy policy;
    switch (result) {
        case SPFResult::neutral: policy.event = &spam.spfNeutralEvent; break;
        case SPFResult::pass: policy.event = &spam.spfPassEvent; break;
        case SPFResult::softFail: policy.event = &spam.spfSoftFailEvent; break;
        case SPFResult::none: policy.event = &spam.spfNoneEvent; break;
        case SPFResult::tempError: policy.event = &spam.spfTempErrorEvent; break;
        case SPFResult::permError: policy.actions = &spam.spfPermError; break;
        case SPFResult::fail: {
            std::string reason = spf.getReason();
            if (!spf.getExplanation().empty())
                reason.append(" Your domain said: ").append(truncateString(spf.getExplanation(), 100));
            mail_.setSPFReason(controlCharactersToBlanks(reason));
            policy.actions = &spam.spfFail;
            break;
        }
    }
    context_.log.logResult("SPF", "Domain=" + spf.getDomain() + ", Result=" + std::string(spfResultName(result)),
                           !policy.actions || !policy.actions->refuse);
    return policy;
}

}  // namespace ovx
