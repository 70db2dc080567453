#include "smtp/antispam/message_checks.h"

#include <algorithm>

#include "core/text/strings.h"
#include "message/spam_findings.h"
#include "smtp/antispam/bayes_learning.h"
#include "smtp/antispam/recipient_checks.h"
namespace ovx {

// A white-listed recipient is a pass for himself alone, and the text is the same for all.
bool MessageChecks::isWhite() const {
    const auto& recipients = sender_.getRecipients();
    return sender_.isWhite() || (!recipients.empty() && std::ranges::all_of(recipients, &RecipientFindings::isWhite));
}
bool MessageChecks::isBlack() const {
    return sender_.isBlack() || std::ranges::any_of(sender_.getRecipients(), &RecipientFindings::isBlack);
}

SpamVerdict MessageChecks::checkStart() {
    if (!context_.applyTo(mail_)) return {};
    if (auto refusal = checkEarlierRecipients()) return refusal;
    if (isWhite() || !client_.isInSpamTrap() || !spam_.spamTrapActions.refuse) return {};
    context_.log.logResult("Start Email Transaction", "IP listed in SPAM Trap.", false);
    return context_.refuse(mail_, spam_.spamTrapActions.refuseText, SpamRefusal::forNow);
}

// Who names the recipients first and himself last is judged like anybody else.
SpamVerdict MessageChecks::checkEarlierRecipients() {
    for (std::size_t i = 0; i < sender_.countEarlierRecipients(); ++i) {
        RecipientChecks recipient(sender_, mail_.getRecipient(i));
        if (auto refusal = recipient.check()) return refusal;
        recipient.accept();
    }
    return {};
}

SpamVerdict MessageChecks::check() {
    if (!context_.applyTo(mail_) || isWhite()) return {};
    if (auto refusal = checkGreyList()) return refusal;
    sender_.markBySPF();
    if (const auto text = checkDKIM(mail_, spam_, context_.systems.dns, context_.stop, context_.log)) {
        context_.logRefusedMessage("SPAM detected by DKIM.");
        return context_.refuse(mail_, *text);
    }
    return checkBayes();
}

SpamVerdict MessageChecks::checkGreyList() const {
    GreyListFilter& list = context_.memory.stores.greyList;
    if (!list.isLoaded()) return {};
    bool isKnown = true;
    for (const RecipientFindings& recipient : sender_.getRecipients())  // all: each has to be remembered
        if (recipient.greyListAtEnd && !list.check(context_.remote, mail_.getEnvelopeSender(), recipient.address))
            isKnown = false;
    if (isKnown) return {};
    context_.logRefusedMessage("Grey List temp fail.");
    return context_.refuse(mail_, spam_.greyListTempRefuseMailMsg, SpamRefusal::forNow);
}

SpamVerdict MessageChecks::checkBayes() {
    BayesianFilter& filter = context_.memory.stores.bayes;
    if (!spam_.useBayes || !filter.isLoaded()) return {};
    const Logging& log = context_.log;
    const auto score = filter.score(mail_.getReader());
    if (!score) {
        log.logResult("Bayesian Scoring", score.failureText(), false);
        return {};
    }
    log.logResult("Bayesian Scoring", "Score=" + floatToString(score.value, 2) + "%", true);
    mail_.setBayesianScore(float(score.value));
    if (score.value < spam_.bayesSpamDetectedScore) return {};
    isBayesSpam_ = true;
    context_.logSpam("The mail's bayesian score passed the detection threshold.");
    if (!spam_.bayesSpamDetectedActions.refuse) return {};
    learnByScore();
    context_.logRefusedMessage("SPAM detected by the mail's bayesian score passing the detection threshold.");
    return context_.refuse(mail_, spam_.bayesSpamDetectedActions.refuseText);
}

void MessageChecks::learnByScore() const {
    if (const auto result = bayesLearnByScore(mail_, context_.memory.stores.bayes, spam_))
        context_.log.logResult("Bayesian Auto-Learn", result->details, result->isLearned);
}

void MessageChecks::markAsFound() const {
    if (!context_.applyTo(mail_)) {
        if (sender_.isDomainForged()) mark(mail_, spam_.senderDomainCheckActions);
        return;
    }
    if (isWhite()) return mark(mail_, spam_.spamWhiteListEvent);
    learnByScore();
    if (isBlack()) mark(mail_, spam_.spamBlackListActions);
    if (sender_.isDomainForged()) mark(mail_, spam_.senderDomainCheckActions);
    if (client_.isInSpamTrap()) mark(mail_, spam_.spamTrapActions);
    for (const SPAMRBL* list : client_.getBlackListings()) {
        if (list->setSpamFlag) mail_.setSpamFlag(true);
        mark(mail_, list->event);
    }
    if (isBayesSpam_) mark(mail_, spam_.bayesSpamDetectedActions);
}

}  // namespace ovx
