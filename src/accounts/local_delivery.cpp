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
}  // namespace

// One message on its way to its local recipients.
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
        // Redirections add recipients on the way, but nobody twice: all stay in the message until the end.
        std::vector<bool> handled;
        for (std::size_t i = 0; i < mail_.getRecipientCount(); ++i)
            handled.push_back(deliverTo(i, EmailAddress(mail_.getRecipient(i))));
        noteMembers(handled);
        // The log says why already, and whoever posts to a list hears nothing of it. An account that has sent it on has
        // it back.
        for (const std::size_t index : notTaken_)
            if (!mail_.getRecipient(index).sentOnBy.empty())
                failures_.emplace_back(index, Unserved{{}, Obstacle::final, "Not taken by the mailing list.", false});
        for (auto& [index, why] : failures_) {
            why.recipient = mail_.getRecipient(index);  // who was brought in by more than one since
            unserved_.push_back(std::move(why));
        }
        EmailEnvelope envelope = mail_.getEnvelope();
        std::size_t next = 0;
        std::erase_if(envelope.recipients, [&](const EmailAddress&) { return handled[next++]; });
        mail_.setEnvelope(std::move(envelope));
        return std::move(unserved_);
    }

private:
    // It has the message once, or has it not, whatever names the message has for it.
    struct Mailbox {
        std::vector<std::string> names = {};
        bool isForMany = false;  // it gathers the mail of others: the message says there which of them it is for
        EmailPtr own = {};       // that message
        bool hasIt = false;
        std::optional<Unserved> whyNot = {};
    };
    void noteMembers(std::vector<bool> handled) {
        for (const auto& [index, why] : failures_) handled[index] = false;
        for (const std::size_t index : notTaken_) handled[index] = false;
        for (std::size_t i = 0; i < handled.size(); ++i)
            if (handled[i] && mail_.getRecipient(i).isMember) return mail_.memberHasIt();
    }
    void addExpandedRecipients() {
        if (mail_.getRecipientDomains().empty() && mail_.getRecipientGroups().empty()) return;
        EmailEnvelope envelope = mail_.getEnvelope();
        expandRecipients(*state_.get(), envelope);
        std::vector<Recipient>& all = envelope.recipients;
        const auto most = all.begin() + std::ptrdiff_t(std::min(all.size(), EmailEnvelope::mostRecipients));
        const std::vector<Recipient> others(most, all.end());
        all.erase(most, all.end());
        mail_.setEnvelope(envelope);
        if (others.empty()) return;
        envelope.recipients = others;
        EmailPtr copy = copyEmail(mail_);
        if (copy) copy->setEnvelope(std::move(envelope));
        std::vector<EmailPtr> further;
        if (copy && addWithFurtherCopies(std::move(copy), further))
            std::ranges::move(further, std::back_inserter(newMails_));
        else
            for (const Recipient& one : others) waitingFor(one);
    }
    // By which names the message is for each mailbox here.
    void findMailboxes() {
        const auto registry = state_.get();
        for (const Recipient& one : mail_.getRecipients()) {
            EmailAddress meant = one;
            const auto to = registry->resolveWritten(meant, mail_.getEnvelope().writtenAt);
            if (!to.localUser) continue;
            Mailbox& mailbox = mailboxes_[joinAddress(to.localUser->name.str(), (*to.domain)->name.str())];
            // Whoever collects their domain from there need not know its aliases.
            mailbox.names.push_back(to.isFor());
            mailbox.isForMany = mailbox.isForMany || to.isGathered;
        }
        expected_ = mail_.getRecipientCount();
    }
    // Whom a redirection has named since, and many share a mailbox, has a copy of his own there.
    Mailbox& mailboxOf(std::size_t index, const std::string& address, const Registry::Destination& to) {
        if (!to.isGathered || index < expected_) return mailboxes_[address];
        Mailbox& own = mailboxes_[mail_.getRecipient(index).getAddress()];
        if (own.names.empty()) own = {.names = {to.isFor()}, .isForMany = true};
        return own;
    }
    void waitingFor(const Recipient& recipient) {
        const Reception answer = receptionAt(Reach::notKnown);
        unserved_.push_back({recipient, *answer.obstacle, std::string(answer.reason)});
    }
    void fail(std::size_t index, const Reception& why, bool isNoticeWanted = true) {
        failures_.emplace_back(index, Unserved{{}, *why.obstacle, std::string(why.reason), isNoticeWanted});
    }

    // True when the recipient is served, refused or to be tried again; false when the recipient is another server's.
    bool deliverTo(std::size_t index, const EmailAddress& recipient) {
        const auto registry = state_.get();
        EmailAddress meant = recipient;
        const auto destination = registry->resolveWritten(meant, mail_.getEnvelope().writtenAt);
        if (!meant.isSameAddress(recipient)) mail_.readdress(index, meant.getAddress());
        if (destination.localUser) {
            deliverToUser(index, destination);
            return true;
        }
        if (destination.mailingList) {
            const EmailAddress list(
                joinAddress(destination.mailingList->name.str(), (*destination.domain)->name.str()));
            switch (lists_.handOn(*destination.mailingList, list, mail_.getRecipient(index), newMails_)) {
                case ListRound::Taken::yes: break;
                case ListRound::Taken::no: notTaken_.push_back(index); break;
                case ListRound::Taken::notNow: fail(index, refusalOf(MessageId::accountAccessFailed)); break;
                case ListRound::Taken::unwanted:
                    fail(index, {Reach::mailingList, Obstacle::final, "Not taken by the mailing list."});
                    break;
                case ListRound::Taken::overLimit:
                    mail_.noteWarning(index);
                    fail(index, listIsDone);
                    break;
            }
            return true;
        }
        if (destination.reach == Reach::firstServer) {
            mail_.noteBackedUp(index);
            if (destination.converted) mail_.readdress(index, joinAddress(destination.user, destination.domainName));
        }
        Reception answer = receptionAt(destination.reach);
        if (destination.reach == Reach::switchedOff && mail_.getRecipient(index).isMember &&
            platform::now() - mail_.getEnvelope().writtenAt > patienceForMembers)
            answer.obstacle = Obstacle::final;
        if (!answer) fail(index, answer);
        return !answer;
    }

    void deliverToUser(std::size_t index, const Registry::Destination& to) {
        const std::string &user = to.localUser->name, &domain = (*to.domain)->name;
        Mailbox& mailbox = mailboxOf(index, joinAddress(user, domain), to);
        if (mailbox.whyNot) failures_.emplace_back(index, *mailbox.whyNot);
        if (mailbox.hasIt || mailbox.whyNot) return;
        const auto account = state_.openAccounts.open(user, domain, OpenAccounts::Purpose::mail);
        if (hurry_) hurry_->metBusyAccount = false;
        if (mailbox.isForMany && !mailbox.own) mailbox.own = copyNaming(mailbox.names, mail_);
        const Email* const text = mailbox.isForMany ? mailbox.own.get() : &mail_;
        const MailDelivery delivered = account && text ? account->deliverEmail(client_, *text, {}, &newMails_, hurry_,
                                                                               Recipient(mail_.getRecipient(index)))
                                                       : MailDelivery{MessageId::accountAccessFailed};
        if (!delivered.onward.empty()) sendOn(delivered, account->getEmailAddress());
        if (delivered) {
            mailbox.hasIt = true;
            if (!delivered.isOnlyRedirected) mail_.setLearned({});
            return;
        }
        const MessageId code = delivered.error();
        if (code == MessageId::deletedByAccountFilter) return;
        Reception why = refusalOf(code);
        bool isNoticeWanted = true;
        if (code == MessageId::accountAccessFailed) {
            if (hurry_ && hurry_->metBusyAccount)
                why.obstacle = Obstacle::busy;
            else  // its own log may be shut too
                state_.log.logError("Deliver Email", joinAddress(user, domain), delivered.status);
        } else if (code == MessageId::accountFull) {
            if (mail_.getRecipient(index).hasRoom) why.obstacle = Obstacle::passing;
            isNoticeWanted = account->getGroup().sendFailureOnAccountFull;
        } else if (code == MessageId::emailExceedsMaxSize) {
            isNoticeWanted = account->getGroup().sendFailureOnMailTooBig;
        }
        fail(index, why, isNoticeWanted);
        mailbox.whyNot = failures_.back().second;
    }

    // With the message itself, or with a copy where that would name too many.
    void sendOn(const MailDelivery& delivered, const EmailAddress& redirector) {
        const bool isFull = mail_.getRecipientCount() + delivered.onward.size() > EmailEnvelope::mostRecipients;
        EmailPtr copy = isFull ? copyEmail(mail_) : nullptr;
        if (copy) copy->clearRecipients();
        Email& carrier = copy ? *copy : mail_;
        if (delivered.isOnlyRedirected || !delivered) {  // its own copy may come again, but goes no further
            EmailEnvelope envelope = carrier.getEnvelope();
            envelope.passedAccounts.add(redirector.getAddress());
            carrier.setEnvelope(std::move(envelope));
        }
        for (const EmailAddress& address : delivered.onward) {
            Recipient next(address);
            next.broughtBy = redirector.getAddress();
            next.isNamed = !delivered.isOnlyRedirected;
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
    std::size_t expected_ = 0;                                // so many recipients were there at first
    std::vector<std::pair<std::size_t, Unserved>> failures_;  // by their places on the envelope
    std::vector<std::size_t> notTaken_;                       // lists that did not
    std::vector<Unserved> unserved_;
};

std::vector<Unserved> Accounts::deliverLocal(std::string_view client, Email& mail, std::vector<EmailPtr>& newMails,
                                             Hurry* hurry) {
    return LocalDelivery(*this, *state_, client, mail, newMails, hurry).run();
}

}  // namespace ovx
