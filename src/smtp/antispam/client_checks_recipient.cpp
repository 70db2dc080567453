#include <utility>

#include "core/text/strings.h"
#include "message/spam_findings.h"
#include "smtp/antispam/client_checks.h"
#include "smtp/antispam/spf.h"
namespace ovx {

void logRefusedRecipient(const Logging& log, const EmailAddress& recipient, std::string_view why) {
    log.logResult("Received Recipient", recipient.getAddress() + ": " + std::string(why), false);
}

void ClientChecks::countRefusedRecipient() {
    if (spam_.useSpam && spam_.useTarpitting) around_.memory.tarpitting.recordFailure(around_.remote);
}

ClientChecks::Verdict ClientChecks::checkRecipient(Email& mail, const EmailAddress& recipient) {
    if (!applyTo(mail) || isClientWhite()) return {};
    if (spam_.useSpamWhiteList && spam_.spamWhiteList.matchesRecipientAddress(recipient.getAddress())) {
        white_.recipient = true;
        logWhite("Recipient is white listed.");
        return {};
    }
    if (auto refusal = checkBlackList(mail, recipient)) return refusal;
    if (auto refusal = checkTarpitting(mail, recipient)) return refusal;
    if (auto refusal = checkSenderDomain(mail)) return refusal;
    if (auto refusal = checkGreyList(mail, recipient)) return refusal;
    if (auto refusal = checkSpamTrap(mail, recipient)) return refusal;
    if (auto refusal = checkRBLs(mail, recipient)) return refusal;
    return checkSPF(mail, recipient);
}

ClientChecks::Verdict ClientChecks::checkBlackList(const Email& mail, const EmailAddress& recipient) {
    if (!black_.ip && !black_.host && !black_.sender && spam_.useSpamBlackList &&
        spam_.spamBlackList.matchesRecipientAddress(recipient.getAddress())) {
        black_.recipient = true;
        logSpam("Recipient is black listed.");
    }
    if (!black_.any() || !spam_.spamBlackListActions.refuse) return {};
    return refuse(mail, spam_.spamBlackListActions.refuseText);
}

ClientChecks::Verdict ClientChecks::checkTarpitting(const Email& mail, const EmailAddress& recipient) const {
    if (!spam_.useTarpitting || !around_.memory.tarpitting.isBlocked(around_.remote, around_.local)) return {};
    logRefusedRecipient(around_.log, recipient, "Tarpitting triggered.");
    return refuse(mail, "Tarpitting triggered.");
}

ClientChecks::Verdict ClientChecks::checkSenderDomain(const Email& mail) const {
    if (!senderDomainFailed_ || !spam_.senderDomainCheckActions.refuse) return {};
    return refuse(mail, spam_.senderDomainCheckActions.refuseText);
}

ClientChecks::Verdict ClientChecks::checkGreyList(const Email& mail, const EmailAddress& recipient) {
    if (!spam_.useGreyList) return {};
    const EmailAddress& sender = mail.getEnvelopeSender();
    const IPGate& exempt = spam_.greyListWhiteIPs;
    if (spam_.useGreyListWhiteIPs &&
        (exempt.matchesHostName(host_) || exempt.matchesRecipientAddress(recipient.getAddress()) ||
         exempt.matchesSenderAddress(sender.getAddress()) ||
         exempt.matchesIP(around_.systems.dns, around_.remote, around_.local, GatePurpose::allows)))
        return {};
    if (sender.empty()) {  // servers that ask whether an address exists do so without a sender
        message_.greyListAtEnd = true;
        return {};
    }
    if (around_.memory.stores.greyList.check(around_.remote, sender, recipient)) return {};
    logRefusedRecipient(around_.log, recipient, "Grey List temp fail.");
    return refuse(mail, spam_.greyListTempRefuseMailMsg, Refusal::forNow);
}

ClientChecks::Verdict ClientChecks::checkSpamTrap(const Email& mail, const EmailAddress& recipient) {
    if (!spam_.useSpamTrap) return {};
    SPAMTrapFilter& trap = around_.memory.stores.spamTrap;
    if (!spamTrapHit_) {
        if (trap.isTrapped(around_.remote)) {
            spamTrapHit_ = true;
            logSpam("SPAM detected by SPAM Trap.");
        } else if (spam_.spamTrapAddresses.matchesAny(recipient.getAddress())) {
            trap.addIP(around_.remote);
            spamTrapHit_ = true;
            logSpam("New IP and SPAM detected by SPAM Trap.");
        }
    }
    if (!spamTrapHit_ || !spam_.spamTrapActions.refuse) return {};
    logRefusedRecipient(around_.log, recipient, "IP listed in SPAM Trap.");
    return refuse(mail, spam_.spamTrapActions.refuseText);
}

// --- What name servers say of the client

ClientChecks::Verdict ClientChecks::checkRBLs(const Email& mail, const EmailAddress& recipient) {
    if (!spam_.useSpamRBL || around_.remote == around_.local) return {};
    askRBLs();
    if (spam_.useSpamRBLBlock && !rbl_.listings.empty() && rbl_.listings.size() >= spam_.spamRBLTriggerCount) {
        logRefusedRecipient(around_.log, recipient, "IP blocked due to RBL listing.");
        around_.memory.blackLists.recordFailure(around_.remote);
        return Refusal{Refusal::blocked, "IP blocked due to RBL listing."};
    }
    if (!rbl_.refuse) return {};
    for (const std::size_t place : rbl_.listings) {
        const SPAMRBL& list = spam_.spamRBLs[place];
        if (!list.refuseEmails) continue;
        logRefusedRecipient(around_.log, recipient, "SPAM detected by RBL '" + list.name + "'.");
        return refuse(mail, list.rejectMsg);
    }
    return {};
}

// Each recipient asks anew: a client that is listed once counts as often as it names one.
void ClientChecks::askRBLs() {
    if (!rbl_.queries) rbl_.queries.emplace(around_.systems.pool, spam_.spamRBLs, around_.remote);
    bool isRefusingListed = false;
    for (std::size_t i = 0; i < spam_.spamRBLs.size(); ++i) {
        const SPAMRBL& list = spam_.spamRBLs[i];
        if (!list.enabled) continue;
        const auto answer = rbl_.queries->get(i, around_.stop);
        if (answer.isListed) {
            rbl_.listings.push_back(i);
            logSpam("SPAM detected by RBL '" + list.name + "'.");
            isRefusingListed = isRefusingListed || list.refuseEmails;
            if (isRefusingListed && rbl_.listings.size() >= spam_.spamRBLTriggerCount) rbl_.refuse = true;
        }
        if (answer.time > std::chrono::seconds(10))
            around_.log.logResult(
                "RBL Check Delayed",
                "Querying of RBL '" + list.name + "' caused an excessive delay, please check settings.", false);
        if (rbl_.refuse) return;
    }
}

ClientChecks::Verdict ClientChecks::checkSPF(Email& mail, const EmailAddress& recipient) {
    if (!std::exchange(spf_.isAsked, true)) spf_.refuseText = askSPF(mail);
    if (!spf_.refuseText) return {};
    const Refusal refusal = refuse(mail, *spf_.refuseText, Refusal::bySPF);
    logRefusedRecipient(around_.log, recipient, "SPAM detected by SPF (" + refusal.text + ")");
    return refusal;
}

std::optional<std::string> ClientChecks::askSPF(Email& mail) const {
    if (!spam_.useSPF) return {};
    DNSResolver& dns = around_.systems.dns;
    if (spam_.useSPFWhiteIPs &&
        (spam_.spfWhiteIPs.matchesHostName(host_) ||
         spam_.spfWhiteIPs.matchesIP(dns, around_.remote, around_.local, GatePurpose::allows))) {
        around_.log.logResult("SPF", "IP is white listed.", true);
        return {};
    }

    SPF spf(dns, spam_.useDNS, spam_.dns, around_.serverHost, &around_.stop);
    const SPFResult result = spf.check(around_.remote, host_, mail.getEnvelopeSender());
    mail.setSPFResult(result);
    if (result == SPFResult::fail || result == SPFResult::tempError || result == SPFResult::permError)
        (void)around_.stop.wait(std::chrono::seconds(5));
    std::optional<std::string> refuseText;
    switch (result) {
        case SPFResult::neutral: mark(mail, spam_.spfNeutralEvent); break;
        case SPFResult::pass: mark(mail, spam_.spfPassEvent); break;
        case SPFResult::softFail: mark(mail, spam_.spfSoftFailEvent); break;
        case SPFResult::none: mark(mail, spam_.spfNoneEvent); break;
        case SPFResult::tempError: mark(mail, spam_.spfTempErrorEvent); break;
        case SPFResult::permError: refuseText = refuseOrMark(mail, spam_.spfPermError); break;
        case SPFResult::fail: {
            std::string reason = spf.getReason();
            if (!spf.getExplanation().empty())
                reason.append(" Your domain said: ").append(truncateString(spf.getExplanation(), 100));
            mail.setSPFReason(controlCharactersToBlanks(reason));
            refuseText = refuseOrMark(mail, spam_.spfFail);
            break;
        }
    }
    around_.log.logResult("SPF", "Domain=" + spf.getDomain() + ", Result=" + std::string(spfResultName(result)),
                          !refuseText);
    return refuseText;
}

}  // namespace ovx
