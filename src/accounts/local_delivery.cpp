#include <algorithm>

#include "accounts/accounts.h"
#include "accounts/accounts_state.h"
#include "accounts/lists/list_round.h"
#include "message/compose/undeliverable_notice.h"
#include "message/server_mails.h"
#include "store/without_waiting.h"

// How a message enters the mailboxes and mailing lists of this server.
namespace ovx {
namespace {

std::string_view reasonOf(MessageId code) {
    switch (code) {
        case MessageId::userDoesNotExist: return "Account is not local, relaying disallowed.";
        case MessageId::accountFull: return "Account has reached the allocation limit.";
        case MessageId::emailExceedsMaxSize: return "The mail is larger than the accounts maximum mail size.";
        default: return "General account error.";
    }
}
}  // namespace

// One message on its way to its local recipients.
class LocalDelivery {
public:
    LocalDelivery(Accounts& accounts, Accounts::State& state, std::string_view client, Email& mail,
                  std::vector<EmailPtr>& newMails, std::vector<EmailAddress>* busy)
        : accounts_(accounts), state_(state), client_(client), mail_(mail), newMails_(newMails), busy_(busy) {}

    std::vector<EmailAddress> run() {
        if (!mail_.isReadable() || !accounts_.areUsersLoaded()) {
            // Nobody can say yet who is local.
            again_ = mail_.getRecipients();
            mail_.clearRecipients();
            return again_;
        }
        addExpandedRecipients();
        // Redirections add recipients on the way, but nobody twice: all stay in the message until the end.
        std::vector<bool> handled;
        for (std::size_t i = 0; i < mail_.getRecipientCount(); ++i)
            handled.push_back(deliverTo(i, EmailAddress(mail_.getRecipient(i))));
        reportFailures();
        EmailEnvelope envelope = mail_.getEnvelope();
        std::size_t next = 0;
        std::erase_if(envelope.recipients, [&](const EmailAddress&) { return handled[next++]; });
        mail_.setEnvelope(std::move(envelope));
        return std::move(again_);
    }

private:
    void addExpandedRecipients() {
        if (mail_.getRecipientDomains().empty() && mail_.getRecipientGroups().empty()) return;
        EmailEnvelope envelope = mail_.getEnvelope();
        expandRecipients(*state_.get(), envelope);
        std::vector<EmailAddress>& all = envelope.recipients;
        const auto most = all.begin() + std::ptrdiff_t(std::min(all.size(), EmailEnvelope::mostRecipients));
        const std::vector<EmailAddress> others(most, all.end());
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
            again_.insert(again_.end(), others.begin(), others.end());
    }

    // True when the recipient is served, refused or to be tried again; false when the recipient is another server's.
    bool deliverTo(std::size_t index, const EmailAddress& recipient) {
        const auto registry = state_.get();
        const auto destination = registry->resolveRecipient(recipient.getLocalPart(), recipient.getDomain());
        if (destination.localUser) {
            deliverToUser(recipient, destination.localUser->name, (*destination.domain)->name);
            return true;
        }
        if (destination.mailingList) {
            const EmailAddress list(
                joinAddress(destination.mailingList->name.str(), (*destination.domain)->name.str()));
            if (!lists_.handOn(*destination.mailingList, list, newMails_)) again_.push_back(recipient);
            return true;
        }
        if (destination) {  // a domain that is backed up
            if (destination.converted)
                mail_.setRecipient(index, EmailAddress(joinAddress(destination.user, destination.domainName)));
            return false;
        }
        const RegistryDomain* domain = registry->findDomain(destination.domainName);
        if (!domain || !(*domain)->enabled || !(*domain)->isStandard() || (*domain)->relayMails) return false;
        failures_.push_back({recipient, MessageId::userDoesNotExist});
        return true;
    }

    void deliverToUser(const EmailAddress& recipient, const std::string& user, const std::string& domain) {
        const auto account = state_.openAccounts.open(user, domain, OpenAccounts::Purpose::mail);
        std::optional<WithoutWaiting> hurry;
        if (busy_) hurry.emplace();
        const MailDelivery delivered = account ? account->deliverEmail(client_, mail_, {}, &newMails_)
                                               : MailDelivery{MessageId::accountAccessFailed};
        if (!delivered.onward.empty()) sendOn(delivered, account->getEmailAddress());
        if (delivered) return;
        const auto failIf = [&](bool wanted) {
            if (wanted) failures_.push_back({recipient, delivered.error()});
        };
        switch (delivered.error()) {
            case MessageId::accountAccessFailed:
                if (hurry && hurry->metBusyAccount()) return busy_->push_back(recipient);
                state_.log.logError("Deliver Email", joinAddress(user, domain),
                                    delivered.status);  // its own log may be shut too
                again_.push_back(recipient);
                break;
            case MessageId::deletedByAccountFilter: break;
            case MessageId::accountFull: failIf(account->getGroup().sendFailureOnAccountFull); break;
            case MessageId::emailExceedsMaxSize: failIf(account->getGroup().sendFailureOnMailTooBig); break;
            default: failIf(true); break;
        }
    }

    // With the message itself, or with a copy where that would name too many.
    void sendOn(const MailDelivery& delivered, const EmailAddress& redirector) {
        const bool isFull = mail_.getRecipientCount() + delivered.onward.size() > EmailEnvelope::mostRecipients;
        EmailPtr copy = isFull ? copyEmail(mail_) : nullptr;
        if (copy) copy->clearRecipients();
        Email& carrier = copy ? *copy : mail_;
        if (delivered.isOnlyRedirected) {
            EmailEnvelope envelope = carrier.getEnvelope();
            envelope.redirectedBy.add(redirector.getAddress());
            carrier.setEnvelope(std::move(envelope));
        }
        // One too many is better than one who never gets it.
        for (const EmailAddress& address : delivered.onward) (void)carrier.addRecipient(address, SIZE_MAX, true);
        if (copy) newMails_.push_back(std::move(copy));
    }

    void reportFailures() {
        if (failures_.empty()) return;
        if (!maySenderBeTold(mail_)) {
            logFailures();
            return bringBack();
        }
        if (EmailPtr notice = accounts_.buildFailureNotice(mail_, failures_)) {
            newMails_.push_back(std::move(notice));
        } else {
            for (const RecipientFailure& failure : failures_) again_.push_back(failure.recipient);
        }
    }

    // To whoever has redirected it, for nobody else would know.
    void bringBack() {
        EmailEnvelope envelope = mail_.getEnvelope();
        envelope.recipients.clear();
        for (const RecipientFailure& failure : failures_) envelope.recipients.push_back(failure.recipient);
        if (!returnToRedirectors(envelope)) return;
        if (EmailPtr copy = copyEmail(mail_)) {
            copy->setEnvelope(std::move(envelope));
            newMails_.push_back(std::move(copy));
        } else {
            for (const RecipientFailure& failure : failures_) again_.push_back(failure.recipient);
        }
    }

    void logFailures() const {
        const std::string from = "From=" + mail_.getEnvelopeSender().getAddress() + ", To=";
        for (const RecipientFailure& failure : failures_)
            state_.log.logError("Deliver Email", from + failure.recipient.getAddress(), failure.code);
    }

    Accounts& accounts_;
    Accounts::State& state_;
    const std::string client_;
    Email& mail_;
    ListRound lists_{accounts_, state_, mail_};
    std::vector<EmailPtr>& newMails_;
    std::vector<EmailAddress>* const busy_;  // null: it waits for them
    std::vector<RecipientFailure> failures_;
    std::vector<EmailAddress> again_;
};

Accounts::OpenAccount Accounts::openMailboxOf(const EmailAddress& recipient) const {
    const auto registry = state_->get();
    const auto destination = registry->resolveRecipient(recipient.getLocalPart(), recipient.getDomain());
    if (!destination.localUser) return nullptr;
    return state_->openAccounts.open(destination.localUser->name.str(), (*destination.domain)->name.str(),
                                     OpenAccounts::Purpose::mail);
}
std::int64_t Accounts::getFreeKb(const EmailAddress& recipient, std::int64_t wanted) const {
    const OpenAccount account = openMailboxOf(recipient);
    const WithoutWaiting hurry;
    return account ? account->getFreeKb(wanted) : AccountControl::unlimited;
}
bool Accounts::keepRoomFor(Email& mail, const EmailAddress& recipient) const {
    const OpenAccount account = openMailboxOf(recipient);
    if (!account) return true;
    // First: of two at once, both must not find the last room.
    auto promise = account->promiseRoom(std::int64_t(mail.getSizeKB()));
    const WithoutWaiting hurry;
    if (account->getFreeKb(0) < 0) return false;
    mail.keepWhileItLives(std::move(promise));
    return true;
}

EmailPtr Accounts::buildFailureNotice(const Email& mail, const std::vector<RecipientFailure>& failures) const {
    std::string recipients;
    for (const RecipientFailure& failure : failures)
        recipients += failure.recipient.getAddress() + " - " + std::string(reasonOf(failure.code)) + "\r\n";
    return composeUndeliverableNotice(mail, recipients, *state_->systems.general.get(), state_->systems.messages);
}

std::vector<EmailAddress> Accounts::deliverLocal(std::string_view client, Email& mail, std::vector<EmailPtr>& newMails,
                                                 std::vector<EmailAddress>* busy) {
    return LocalDelivery(*this, *state_, client, mail, newMails, busy).run();
}

}  // namespace ovx
