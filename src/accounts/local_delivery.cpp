#include <algorithm>
#include <map>

#include "accounts/accounts.h"
#include "accounts/accounts_state.h"
#include "accounts/lists/list_round.h"
#include "core/files/paths.h"
#include "message/recipient_traces.h"
#include "platform/clock.h"
#include "store/hurry.h"

// How a message enters the mailboxes and mailing lists of this server.
namespace ovx {
namespace {

// Some stay disabled for good, and are members still.
constexpr platform::FileTime patienceForMembers = 7 * 24 * 3600 * 1'000'000'000LL;
constexpr Reception notTaken{Reach::mailingList, Obstacle::final, "Not taken by the mailing list."};
}  // namespace

// One message on its way to its local recipients, one after the other. Redirections bring in more on the way, but
// nobody twice: so all stay on its envelope until the end.
class LocalDelivery {
public:
    LocalDelivery(Accounts& accounts, Accounts::State& state, std::string_view client, Email& mail,
                  std::vector<EmailPtr>& newMails, Hurry* hurry)
        : accounts_(accounts), state_(state), client_(client), mail_(mail), newMails_(newMails), hurry_(hurry) {}

    std::vector<Unserved> run() {
        if (!mail_.isReadable() || !accounts_.areUsersLoaded()) {  // nobody can say yet who is local
            for (const Recipient& recipient : mail_.getRecipients()) waitingFor(recipient);
            mail_.clearRecipients();
            return std::move(unserved_);
        }
        addExpandedRecipients();
        findMailboxes();
        std::vector<Outcome> outcomes;
        bool memberHasIt = false;
        for (std::size_t i = 0; i < mail_.getRecipientCount(); ++i) {
            const Outcome& outcome = outcomes.emplace_back(deliverTo(i));
            memberHasIt |= outcome.hasArrived() && mail_.getRecipient(i).isMember;
        }
        if (memberHasIt) mail_.memberHasIt();
        leaveForOtherServers(outcomes);
        return std::move(unserved_);
    }

private:
    // What has become of the message for one recipient.
    struct Outcome : Reception {
        bool isNoticeWanted = true;
        bool hasArrived() const { return !obstacle && isHere(reach); }
        bool goesOn() const { return !obstacle && !isHere(reach); }
    };
    // It is asked once, by however many names the message is for it, and its answer holds for all of them.
    struct Mailbox {
        std::vector<std::string> names = {};
        bool isForMany = false;  // it gathers the mail of others: its copy says which of them it is for
        std::optional<Outcome> outcome = {};
    };

    void addExpandedRecipients() {
        if (mail_.getRecipientDomains().empty() && mail_.getRecipientGroups().empty()) return;
        EmailEnvelope envelope = mail_.getEnvelope();
        expandRecipients(*state_.get(), envelope);
        std::vector<Recipient>& all = envelope.recipients;
        const auto most = all.begin() + std::ptrdiff_t(std::min(all.size(), EmailEnvelope::mostRecipients));
        const std::vector<Recipient> others(most, all.end());
        all.erase(most, all.end());
        mail_.setEnvelope(std::move(envelope));
        if (others.empty()) return;
        EmailPtr copy = copyEmail(mail_);
        if (copy) copy->setRecipients(others);
        if (!copy || !addWithFurtherCopies(std::move(copy), newMails_))
            for (const Recipient& one : others) waitingFor(one);
    }
    // By which names the message is for each mailbox here.
    void findMailboxes() {
        const auto registry = state_.get();
        for (const Recipient& one : mail_.getRecipients()) {
            EmailAddress meant = one;
            const auto to = registry->resolveWritten(meant, mail_.getEnvelope().writtenAt);
            if (!to.localUser) continue;
            Mailbox& mailbox = mailboxes_[to.ownAddress()];
            // Whoever collects their domain from there need not know its aliases.
            mailbox.names.push_back(to.isFor());
            mailbox.isForMany = mailbox.isForMany || to.isGathered;
        }
        countAtFirst_ = mail_.getRecipientCount();
    }
    void waitingFor(const Recipient& recipient) {
        const Reception answer = receptionAt(Reach::notKnown);
        unserved_.push_back({recipient, *answer.obstacle, std::string(answer.reason)});
    }
    // Takes everybody else off the envelope. By now each says whose he is: more may have named him meanwhile.
    void leaveForOtherServers(const std::vector<Outcome>& outcomes) {
        std::vector<Recipient> elsewhere;
        for (std::size_t i = 0; i < outcomes.size(); ++i) {
            const Outcome& outcome = outcomes[i];
            const Recipient& one = mail_.getRecipient(i);
            // By a list: the log says why already, and whoever posts hears nothing of it. An account has it back.
            const bool isIgnored =
                outcome.reach == Reach::mailingList && !outcome.isNoticeWanted && one.sentOnBy.empty();
            if (outcome.goesOn())
                elsewhere.push_back(one);
            else if (outcome.obstacle && !isIgnored)
                unserved_.push_back({one, *outcome.obstacle, std::string(outcome.reason), outcome.isNoticeWanted});
        }
        mail_.setRecipients(std::move(elsewhere));
    }

    Outcome deliverTo(std::size_t index) {
        const auto registry = state_.get();
        EmailAddress meant = mail_.getRecipient(index);
        const auto to = registry->resolveWritten(meant, mail_.getEnvelope().writtenAt);
        if (!meant.isSameAddress(mail_.getRecipient(index))) mail_.readdress(index, meant.getAddress());
        if (to.localUser) return deliverToUser(index, to);
        if (to.mailingList) return deliverToList(index, to);
        if (to.reach == Reach::firstServer) {
            mail_.noteBackedUp(index);
            if (to.converted) mail_.readdress(index, joinAddress(to.user, to.domainName));
        }
        Reception answer = receptionAt(to.reach);
        if (to.reach == Reach::switchedOff && mail_.getRecipient(index).isMember &&
            platform::now() - mail_.getEnvelope().writtenAt > patienceForMembers)
            answer.obstacle = Obstacle::final;
        return {answer};
    }
    Outcome deliverToList(std::size_t index, const Registry::Destination& to) {
        switch (lists_.handOn(to, mail_.getRecipient(index), newMails_)) {
            case ListRound::Taken::yes: break;
            case ListRound::Taken::no: return {notTaken, false};
            case ListRound::Taken::unwanted: return {notTaken};
            case ListRound::Taken::forNobody: return {listReachesNobody};
            case ListRound::Taken::overLimit: mail_.noteWarning(index); return {listIsDone};
            case ListRound::Taken::notNow: return {refusalOf(MessageId::accountAccessFailed)};
        }
        return {{to.reach}};
    }
    Outcome deliverToUser(std::size_t index, const Registry::Destination& to) {
        // The copy for many names those whom the message was for at first. Whoever comes by a redirection gets his own.
        Mailbox own{.names = {to.isFor()}, .isForMany = true};
        Mailbox& mailbox = to.isGathered && index >= countAtFirst_ ? own : mailboxes_[to.ownAddress()];
        if (!mailbox.outcome) mailbox.outcome = putInto(mailbox, to, mail_.getRecipient(index));
        return *mailbox.outcome;
    }
    Outcome putInto(const Mailbox& mailbox, const Registry::Destination& to, const Recipient recipient) {
        const auto account = state_.openAccounts.open(to);
        if (hurry_) hurry_->metBusyAccount = false;
        const EmailPtr copy = mailbox.isForMany ? copyNaming(mailbox.names, mail_) : nullptr;
        const Email* const text = mailbox.isForMany ? copy.get() : &mail_;
        const MailDelivery delivered = account && text
                                           ? account->deliverEmail(client_, *text, {}, &newMails_, hurry_, recipient)
                                           : MailDelivery{MessageId::accountAccessFailed};
        if (!delivered.onward.empty()) sendOn(delivered, account->getEmailAddress());
        if (delivered && !delivered.isOnlyRedirected) mail_.setLearned({});  // one stored copy says so
        const MessageId code = delivered.error();
        if (delivered || code == MessageId::deletedByAccountFilter) return {{to.reach}};
        Outcome why{refusalOf(code)};
        if (code == MessageId::accountAccessFailed) {
            if (hurry_ && hurry_->metBusyAccount)
                why.obstacle = Obstacle::busy;
            else  // its own log may be shut too
                state_.log.logError("Deliver Email", to.ownAddress(), delivered.status);
        } else if (code == MessageId::accountFull) {
            if (recipient.hasRoom) why.obstacle = Obstacle::passing;
            why.isNoticeWanted = account->getGroup().sendFailureOnAccountFull;
        } else if (code == MessageId::emailExceedsMaxSize) {
            why.isNoticeWanted = account->getGroup().sendFailureOnMailTooBig;
        }
        return why;
    }

    // With the message itself, or with a copy where that would name too many.
    void sendOn(const MailDelivery& delivered, const EmailAddress& redirector) {
        if (delivered.isOnlyRedirected || !delivered) {  // when the message comes to it again, it stays there
            EmailEnvelope envelope = mail_.getEnvelope();
            envelope.passedAccounts.add(redirector.getAddress());
            mail_.setEnvelope(std::move(envelope));
        }
        const bool isFull = mail_.getRecipientCount() + delivered.onward.size() > EmailEnvelope::mostRecipients;
        EmailPtr copy = isFull ? copyEmail(mail_) : nullptr;
        if (copy) copy->clearRecipients();
        Email& carrier = copy ? *copy : mail_;
        for (const EmailAddress& address : delivered.onward) {
            Recipient next(address);
            next.broughtBy = redirector.getAddress();
            next.concernsSender = !delivered;  // else a copy is here, or comes back here
            if (delivered.isOnlyRedirected) next.sentOnBy.add(redirector.getAddress());
            (void)carrier.addRecipient(next, SIZE_MAX, true);  // one too many is better than one who never gets it
        }
        if (copy) newMails_.push_back(std::move(copy));
    }

    Accounts& accounts_;
    Accounts::State& state_;
    const std::string client_;
    Email& mail_;
    ListRound lists_{accounts_, state_, mail_};
    std::vector<EmailPtr>& newMails_;
    Hurry* const hurry_;
    std::map<std::string, Mailbox, LessNoCase> mailboxes_;
    std::size_t countAtFirst_ = 0;  // of the recipients, before any redirection
    std::vector<Unserved> unserved_;
};

std::vector<Unserved> Accounts::deliverLocal(std::string_view client, Email& mail, std::vector<EmailPtr>& newMails,
                                             Hurry* hurry) {
    return LocalDelivery(*this, *state_, client, mail, newMails, hurry).run();
}

}  // namespace ovx
