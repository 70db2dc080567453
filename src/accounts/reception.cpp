#include "accounts/reception.h"

#include <algorithm>
#include <map>
#include <set>

#include "accounts/accounts.h"
#include "accounts/accounts_state.h"
#include "accounts/lists/list_round.h"

// Who would take a mail now, and the room that is kept for one that was taken.
namespace ovx {

Reception receptionAt(Reach reach) {
    switch (reach) {
        case Reach::notKnown: return {reach, Obstacle::passing, "Nobody can say yet who is here."};
        case Reach::switchedOff: return {reach, Obstacle::lasting, "Account is disabled."};
        case Reach::nobody: return {reach, Obstacle::final, "Account is not local, relaying disallowed."};
        default: return {reach};
    }
}
Reception refusalOf(MessageId accountsError) {
    switch (accountsError) {
        case MessageId::accountFull:
            return {Reach::mailbox, Obstacle::lasting, "Account has reached the allocation limit."};
        case MessageId::emailExceedsMaxSize:
            return {Reach::mailbox, Obstacle::final, "The mail is larger than the accounts maximum mail size."};
        case MessageId::accountDisabled: return receptionAt(Reach::switchedOff);  // a moment ago
        case MessageId::accountAccessFailed: return {Reach::mailbox, Obstacle::passing, "General account error."};
        default: return {Reach::mailbox, Obstacle::final, "General account error."};
    }
}

Reception Accounts::wouldTake(const EmailAddress& recipient, const Email* mail) const {
    constexpr std::int64_t smallestKb = 1;
    const auto registry = state_->get();
    const bool isWritten = mail && mail->isReadable();
    EmailAddress meant = recipient;
    const auto to = isWritten ? registry->resolveWritten(meant, mail->getEnvelope().writtenAt)
                              : registry->resolveRecipient(recipient.getLocalPart(), recipient.getDomain());
    if (!isHere(to.reach)) return receptionAt(to.reach);
    if (state_->accountRoot.isMissing(to.localUser ? to.localUser->dir : to.mailingList->file.str()))
        return {to.reach, Obstacle::passing, "The mailbox is not there, is its disk mounted?"};
    if (to.mailingList) {
        if (isWritten) return ListRound::ask(*this, *state_, to, *mail);
        const bool isStrangers = !mail || ListRound::isStranger(*this, EmailAddress(to.ownAddress()), *mail);
        // The limit is for posts. Where people join and leave by mail, only the subject tells which it is.
        const bool takesCommands = to.mailingList->allowAutoAdd || to.mailingList->allowAutoRemove;
        if (!takesCommands && state_->listDays.hasReachedLimit(*to.mailingList, isStrangers)) return listIsDone;
        // Nobody need leave a list that reaches nobody, but people may join it.
        const auto members = state_->listDays.findMembers(*to.mailingList);
        const bool mayReach = to.mailingList->allowAutoAdd || !members || ListRound::reachesAnybody(*state_, *members);
        return mayReach ? Reception{to.reach} : listReachesNobody;
    }
    const OpenAccount account = state_->openAccounts.open(to);
    const std::int64_t kb = std::max(smallestKb, mail ? std::int64_t(mail->getSizeKB()) : 0);
    const Status status = account ? account->wouldTake(kb) : Status();
    if (status) return {to.reach};
    if (status.error() == MessageId::accountFull) account->tellOfNoRoom(kb, mail);
    Reception refusal = refusalOf(status.error());
    if (refusal.obstacle == Obstacle::passing) refusal.obstacle = Obstacle::busy;
    return refusal;
}

Accounts::OpenAccount Accounts::openMailboxOf(const EmailAddress& recipient) const {
    const auto registry = state_->get();
    return state_->openAccounts.open(registry->resolveRecipient(recipient.getLocalPart(), recipient.getDomain()));
}
bool Accounts::keepRoomFor(Email& mail) const {
    const auto kb = std::int64_t(mail.getSizeKB());
    std::map<OpenAccount, std::vector<std::size_t>> mailboxes;  // each with all recipients who share it
    for (std::size_t i = 0; i < mail.getRecipientCount(); ++i)
        mailboxes[openMailboxOf(mail.getRecipient(i))].push_back(i);
    bool isKept = mailboxes.erase(nullptr) > 0;  // room elsewhere is not ours to know
    for (const auto& [account, sharers] : mailboxes) {
        auto promise = account->promiseRoom(kb);  // first: of two at once, both must not find the last room
        if (account->getFreeKb(0) < 0) {
            // What is larger than the mailbox waits for no room: delivery tells him so.
            if (kb <= account->getLargestPossibleKb()) account->tellOfNoRoom(kb, &mail);
            continue;
        }
        isKept = true;
        for (const std::size_t i : sharers) mail.noteRoom(i);
        mail.keepWhileItLives(std::move(promise));
    }
    return isKept;
}
Accounts::KeptRoom Accounts::keepPromisedRoom(const std::vector<Recipient>& recipients, std::int64_t kb) const {
    std::set<OpenAccount> mailboxes;
    for (const Recipient& recipient : recipients)
        if (recipient.hasRoom) mailboxes.insert(openMailboxOf(recipient));
    mailboxes.erase(nullptr);
    KeptRoom kept;
    for (const OpenAccount& account : mailboxes)
        kept.emplace_back(account.get(), [account, promise = account->promiseRoom(kb)](const void*) {});
    return kept;
}
void Accounts::leaveOneNameEach(Email& mail) const {
    std::set<OpenAccount> known;
    std::vector<Recipient> left;
    for (const Recipient& one : mail.getRecipients()) {
        const OpenAccount account = openMailboxOf(one);
        if (!account || known.insert(account).second) left.push_back(one);
    }
    mail.setRecipients(std::move(left));
}

}  // namespace ovx
