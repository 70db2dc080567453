#include "smtp/antispam/client_checks.h"

#include <algorithm>

#include "accounts/accounts.h"
#include "core/text/strings.h"
#include "message/spam_findings.h"
#include "smtp/antispam/bayes_learning.h"
namespace ovx {

bool ClientChecks::applyTo(const Email& mail) const {
    return spam_.useSpam && !(spam_.useNeverSpamWhenRelaying && mail.isSenderTrusted());
}

ClientChecks::Refusal ClientChecks::refuse(const Email& mail, std::string_view text, Refusal::Kind kind) const {
    return {kind, fillRefuseText(text, mail, around_.administrator)};
}

// --- Delays, of a minute at the most

void ClientChecks::delay(unsigned seconds) const {
    if (spam_.useTransactionDelays) (void)around_.stop.wait(std::chrono::seconds(std::min(seconds, 60u)));
}
void ClientChecks::delayGreeting() const {
    if (spam_.useSpam && !white_.ip) delay(spam_.transactionDelaySecsConnect);
}
void ClientChecks::delaySender(const Email& mail) const {
    if (applyTo(mail) && !isClientWhite()) delay(spam_.transactionDelaySecsMAIL);
}
void ClientChecks::delayRecipient(const Email& mail) const {
    if (applyTo(mail) && !white_.any()) delay(spam_.transactionDelaySecsRCPT);
}

// --- The client

bool ClientChecks::isBlocked() const {
    return around_.memory.hostNames.isBlocked(around_.remote, around_.local) ||
           around_.memory.blackLists.isBlocked(around_.remote, around_.local);
}

void ClientChecks::checkAddress() {
    if (!spam_.useSpam) return;
    const auto isOn = [&](const IPGate& list, GatePurpose purpose) {
        return list.matchesIP(around_.systems.dns, around_.remote, around_.local, purpose);
    };
    white_.ip = spam_.useSpamWhiteList && isOn(spam_.spamWhiteList, GatePurpose::allows);
    black_.ip = !white_.ip && spam_.useSpamBlackList && isOn(spam_.spamBlackList, GatePurpose::blocks);
    if (white_.ip) logWhite("IP is white listed.");
    if (black_.ip) logSpam("IP is black listed.");
}

bool ClientChecks::admitsHost(const Email& mail, std::string_view host) {
    host_ = host;
    if (!spam_.useSpam || white_.ip) return true;
    if (spam_.useSpamWhiteList && spam_.spamWhiteList.matchesHostName(host)) {
        white_.host = true;
        logWhite("Host is white listed.");
    }
    if (white_.host) return true;
    if (spam_.useSpamBlackList && spam_.spamBlackList.matchesHostName(host)) {
        black_.host = true;
        logSpam("Host is black listed.");
    }
    if (!applyTo(mail)) return true;
    if (spam_.useHost && spam_.hostNames.matchesAny(host)) {
        around_.memory.hostNames.recordFailure(around_.remote);
        return false;
    }
    delay(spam_.transactionDelaySecsHELO);
    return true;
}

// --- The sender

void ClientChecks::checkSender(const Email& mail, const EmailAddress& sender) {
    if (!applyTo(mail) || white_.ip || white_.host) return;
    if (spam_.useSpamWhiteList && spam_.spamWhiteList.matchesSenderAddress(sender.getAddress())) {
        white_.sender = true;
        return logWhite("Sender is white listed.");
    }
    if (!black_.ip && !black_.host && spam_.useSpamBlackList &&
        spam_.spamBlackList.matchesSenderAddress(sender.getAddress())) {
        black_.sender = true;
        logSpam("Sender is black listed.");
    }
    senderDomainFailed_ = isSenderDomainForged(mail, sender);
    if (senderDomainFailed_) logSpam("SPAM detected by Sender Domain Check.");
}

// Whether it claims one of the server's own domains without being entitled to.
bool ClientChecks::isSenderDomainForged(const Email& mail, const EmailAddress& sender) const {
    const Accounts& accounts = *around_.systems.accounts;
    if (!spam_.useSenderDomainCheck || !accounts.isStandardLocalDomain(sender.getDomain())) return false;
    if (spam_.senderDomainCheckAuthReq && !mail.isSenderTrusted()) return true;
    return spam_.senderDomainCheckUserExistReq && accounts.areUsersLoaded() && !accounts.lookupRecipient(sender);
}

// --- The message

ClientChecks::Verdict ClientChecks::checkDataStart(const Email& mail) const {
    if (!spamTrapHit_ || !spam_.spamTrapActions.refuse) return {};
    around_.log.logResult("Start Email Transaction", "IP listed in SPAM Trap.", false);
    return refuse(mail, spam_.spamTrapActions.refuseText, Refusal::forNow);
}

void ClientChecks::logRefusedMessage(std::string_view why) const {
    around_.log.logResult("Complete Email Transaction", why, false);
}

ClientChecks::Verdict ClientChecks::checkMessage(Email& mail) {
    if (auto refusal = checkGreyListAtEnd(mail)) return refusal;
    if (!applyTo(mail) || white_.any()) return {};
    if (const auto text = checkDKIM(mail, spam_, around_.systems.dns, around_.stop, around_.log)) {
        logRefusedMessage("SPAM detected by DKIM.");
        return refuse(mail, *text);
    }
    return checkBayes(mail);
}

ClientChecks::Verdict ClientChecks::checkGreyListAtEnd(const Email& mail) const {
    if (!message_.greyListAtEnd) return {};
    bool isKnown = true;
    for (const EmailAddress& recipient : mail.getRecipients())  // all: each has to be remembered
        if (!around_.memory.stores.greyList.check(around_.remote, mail.getEnvelopeSender(), recipient)) isKnown = false;
    if (isKnown) return {};
    logRefusedMessage("Grey List temp fail.");
    return refuse(mail, spam_.greyListTempRefuseMailMsg, Refusal::forNow);
}

ClientChecks::Verdict ClientChecks::checkBayes(Email& mail) {
    if (!spam_.useBayes) return {};
    const Logging& log = around_.log;
    BayesianFilter& filter = around_.memory.stores.bayes;
    const auto score = filter.score(mail.getReader());
    if (!score) {
        log.logResult("Bayesian Scoring", score.failureText(), false);
        return {};
    }
    log.logResult("Bayesian Scoring", "Score=" + floatToString(score.value, 2) + "%", true);
    mail.setBayesianScore(float(score.value));
    for (const auto& [details, isLearned] : bayesLearnByScore(mail, score.value, filter, spam_))
        log.logResult("Bayesian Auto-Learn", details, isLearned);

    if (score.value < spam_.bayesSpamDetectedScore) return {};
    message_.bayesSpam = true;
    logSpam("The mail's bayesian score passed the detection threshold.");
    if (!spam_.bayesSpamDetectedActions.refuse) return {};
    logRefusedMessage("SPAM detected by the mail's bayesian score passing the detection threshold.");
    return refuse(mail, spam_.bayesSpamDetectedActions.refuseText);
}

void ClientChecks::markAsFound(Email& mail) const {
    if (!applyTo(mail)) return;
    if (white_.any()) return mark(mail, spam_.spamWhiteListEvent);
    if (black_.any()) mark(mail, spam_.spamBlackListActions);
    if (senderDomainFailed_) mark(mail, spam_.senderDomainCheckActions);
    if (spamTrapHit_) mark(mail, spam_.spamTrapActions);
    if (rbl_.listings.size() >= spam_.spamRBLTriggerCount) {
        for (const std::size_t place : rbl_.listings) {
            const SPAMRBL& list = spam_.spamRBLs[place];
            if (list.setSpamFlag) mail.setSpamFlag(true);
            mark(mail, list.event);
        }
    }
    if (message_.bayesSpam) mark(mail, spam_.bayesSpamDetectedActions);
}

}  // namespace ovx
