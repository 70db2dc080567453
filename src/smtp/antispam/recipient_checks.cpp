#include "smtp/antispam/recipient_checks.h"

namespace ovx {

SpamVerdict RecipientChecks::check() {
    if (!context_.applyTo(mail_)) return checkSenderDomain();
    if (sender_.isWhite()) return {};
    if (spam_.useSpamWhiteList && spam_.spamWhiteList.matchesRecipientAddress(found_.address.getAddress())) {
        found_.isWhite = true;
        context_.logWhite("Recipient is white listed.");
        return {};
    }
    client_.meetDomain(found_.address.getDomain());
    if (auto refusal = checkBlackList()) return refusal;
    if (auto refusal = checkTarpitting()) return refusal;
    if (auto refusal = checkSenderDomain()) return refusal;
    if (auto refusal = checkGreyList()) return refusal;
    if (auto refusal = checkSpamTrap()) return refusal;
    if (auto refusal = checkRBLs()) return refusal;
    return checkSPF();
}

void RecipientChecks::delay() const {
    if (context_.applyTo(mail_) && !sender_.isWhite() && !found_.isWhite)
        context_.delay(spam_.transactionDelaySecsRCPT);
}

SpamVerdict RecipientChecks::checkBlackList() {
    if (!sender_.isBlack() && spam_.useSpamBlackList &&
        spam_.spamBlackList.matchesRecipientAddress(found_.address.getAddress())) {
        found_.isBlack = true;
        context_.logSpam("Recipient is black listed.");
    }
    if (!(sender_.isBlack() || found_.isBlack) || !spam_.spamBlackListActions.refuse) return {};
    return refuse(spam_.spamBlackListActions.refuseText);
}

SpamVerdict RecipientChecks::checkTarpitting() const {
    if (!spam_.useTarpitting || client_.isColleague() ||
        !context_.memory.tarpitting.isBlocked(context_.remote, context_.local))
        return {};
    logRefused("Tarpitting triggered.");
    return refuse("Tarpitting triggered.", SpamRefusal::forNow);  // others may send from there too
}

SpamVerdict RecipientChecks::checkSenderDomain() const {
    if (!sender_.isDomainForged() || !spam_.senderDomainCheckActions.refuse) return {};
    return refuse(spam_.senderDomainCheckActions.refuseText);
}

SpamVerdict RecipientChecks::checkGreyList() {
    if (!spam_.useGreyList || client_.isColleague()) return {};
    const EmailAddress& sender = mail_.getEnvelopeSender();
    const IPGate& exempt = spam_.greyListWhiteIPs;
    if (spam_.useGreyListWhiteIPs &&
        (exempt.matchesHostName(client_.getHost()) || exempt.matchesRecipientAddress(found_.address.getAddress()) ||
         exempt.matchesSenderAddress(sender.getAddress()) ||
         exempt.matchesIP(context_.systems.dns, context_.remote, context_.local, GatePurpose::allows)))
        return {};
    if (sender.empty()) {  // servers that ask whether an address exists do so without a sender
        found_.greyListAtEnd = true;
        return {};
    }
    GreyListFilter& list = context_.memory.stores.greyList;
    if (!list.isLoaded() || list.check(context_.remote, sender, found_.address)) return {};
    logRefused("Grey List temp fail.");
    return refuse(spam_.greyListTempRefuseMailMsg, SpamRefusal::forNow);
}

SpamVerdict RecipientChecks::checkSpamTrap() const {
    if (!spam_.useSpamTrap || !client_.checkSpamTrap(mail_.getEnvelopeSender(), found_.address) ||
        !spam_.spamTrapActions.refuse)
        return {};
    logRefused("IP listed in SPAM Trap.");
    return refuse(spam_.spamTrapActions.refuseText,
                  SpamRefusal::forNow);  // a provider's address sends honest mail, too
}

SpamVerdict RecipientChecks::checkRBLs() const {
    const auto& listings = client_.getBlackListings();
    if (listings.empty()) return {};
    if (spam_.useSpamRBLBlock) {
        logRefused("IP blocked due to RBL listing.");
        context_.memory.blackLists.recordFailure(context_.remote);
        return SpamRefusal{SpamRefusal::blocked, "IP blocked due to RBL listing."};
    }
    for (const SPAMRBL* list : listings) {
        if (!list->refuseEmails) continue;
        logRefused("SPAM detected by RBL '" + list->name + "'.");
        return refuse(list->rejectMsg);
    }
    return {};
}

SpamVerdict RecipientChecks::checkSPF() const {
    auto refusal = sender_.checkSPF();
    if (refusal && client_.mayBeColleague()) refusal->kind = SpamRefusal::forNow;
    if (refusal) logRefused("SPAM detected by SPF (" + refusal->text + ")");
    return refusal;
}

}  // namespace ovx
