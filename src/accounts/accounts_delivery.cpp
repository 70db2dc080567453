#include <algorithm>

#include "accounts/accounts.h"
#include "accounts/accounts_state.h"
#include "accounts/lists/mailing_list.h"
#include "message/compose/undeliverable_notice.h"
#include "store/without_waiting.h"

// How a message enters the mailboxes and mailing lists of this server.
namespace ovx {
namespace {

EmailAddress addressOf(const RegistryDomain& domain, const std::string& name) {
    return EmailAddress(joinAddress(name, domain->name.str()));
}

std::string_view reasonOf(MessageId code) {
    switch (code) {
        case MessageId::userDoesNotExist: return "Account is not local, relaying disallowed.";
        case MessageId::accountFull: return "Account has reached the allocation limit.";
        case MessageId::emailExceedsMaxSize: return "The mail is larger than the accounts maximum mail size.";
        default: return "General account error.";
    }
}

// All accounts and lists that the whole domains and groups among the recipients stand for.
std::vector<EmailAddress> expandRecipients(const Registry& registry, const Email& mail) {
    std::vector<EmailAddress> found;
    for (const RegistryDomain& domain : registry.domains) {
        if (!domain->enabled) continue;
        const bool wholeDomain = mail.hasRecipientDomain(domain->name.str());
        for (const User& user : domain.users)
            if (registry.isUsable(user, domain) &&
                (wholeDomain || mail.hasRecipientGroup(registry.groupOf(user).name.str())))
                found.push_back(addressOf(domain, user.name));
        if (!wholeDomain) continue;
        for (const MailingListSettings& list : domain.mailingLists)
            if (Registry::isUsable(list, domain)) found.push_back(addressOf(domain, list.name));
    }
    return found;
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
        const std::vector<EmailAddress> found = expandRecipients(*state_.get(), mail_);
        EmailEnvelope envelope = mail_.getEnvelope();
        envelope.recipientDomains = {};
        envelope.recipientGroups = {};
        mail_.setEnvelope(envelope);
        std::size_t next = 0;
        while (next < found.size() && mail_.addRecipient(found[next], EmailEnvelope::mostRecipients, false)) ++next;
        // What one message cannot name goes out with further copies.
        while (next < found.size()) {
            const std::size_t end = std::min(found.size(), next + EmailEnvelope::mostRecipients);
            envelope.recipients.assign(found.begin() + std::ptrdiff_t(next), found.begin() + std::ptrdiff_t(end));
            if (EmailPtr copy = copyEmail(mail_)) {
                copy->setEnvelope(envelope);
                newMails_.push_back(std::move(copy));
            } else {
                again_.insert(again_.end(), envelope.recipients.begin(), envelope.recipients.end());
            }
            next = end;
        }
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
            if (!deliverToList(*destination.mailingList, addressOf(*destination.domain, destination.mailingList->name)))
                again_.push_back(recipient);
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
        const Status delivered =
            account ? account->deliverEmail(client_, mail_, {}, &newMails_) : Status(MessageId::accountAccessFailed);
        if (delivered) return;
        const auto failIf = [&](bool wanted) {
            if (wanted) failures_.push_back({recipient, delivered.error()});
        };
        switch (delivered.error()) {
            case MessageId::accountAccessFailed:
                if (hurry && hurry->metBusyAccount()) return busy_->push_back(recipient);
                state_.log.logError("Deliver Email", joinAddress(user, domain),
                                    delivered);  // its own log may be shut too
                again_.push_back(recipient);
                break;
            case MessageId::deletedByAccountFilter: break;
            case MessageId::accountFull: failIf(account->getGroup().sendFailureOnAccountFull); break;
            case MessageId::emailExceedsMaxSize: failIf(account->getGroup().sendFailureOnMailTooBig); break;
            default: failIf(true); break;
        }
    }

    // False when the list's members cannot be read or saved now. What it made for others is then dropped, since it will
    // make it again.
    bool deliverToList(const MailingListSettings& settings, const EmailAddress& listAddress) {
        const ListLocks::Hold hold(state_.listLocks, settings.file.str());
        MailingList list(settings);
        const auto worked = [&](platform::Done done, MessageId otherwise) {
            if (!done) state_.log.logError("Deliver Email", listAddress.getAddress(), statusOf(done, otherwise));
            return bool(done);
        };
        if (!worked(list.loadState(), MessageId::mailingListsNotLoaded)) return false;
        std::vector<EmailPtr> made;
        if (!list.handleMessage(mail_, listAddress, describeSender(), state_.systems.general.get()->adminEmail, made))
            return false;
        if (list.isStateChanged() && !worked(list.saveState(), MessageId::mailingListsNotSaved)) return false;
        std::move(made.begin(), made.end(), std::back_inserter(newMails_));
        return true;
    }
    // Anybody can write any name on an envelope. Users of this server prove theirs by logging in.
    MailingList::Sender describeSender() const {
        const EmailAddress& address = mail_.getEnvelopeSender();
        MailingList::Sender sender;
        sender.isLocal = accounts_.lookupRecipient(address, &sender.group);
        const auto registry = state_.get();
        const RegistryDomain* domain = registry->findDomain(address.getDomain());
        // (The users of a domain that is backed up log in elsewhere.)
        if (sender.isLocal || (domain && (*domain)->mode != DomainMode::backup)) {
            sender.isGenuine = mail_.isSenderTrusted();
        } else {
            sender.isGenuine = mail_.getSPFResult() != SPFResult::fail &&
                               mail_.getDKIMResult().getOutcome() != DKIMResult::Outcome::fail;
        }
        return sender;
    }

    void reportFailures() {
        if (failures_.empty() || !mail_.getEnvelopeSender().isValid()) return;
        if (EmailPtr notice = accounts_.buildFailureNotice(mail_, failures_)) {
            newMails_.push_back(std::move(notice));
        } else {
            for (const RecipientFailure& failure : failures_) again_.push_back(failure.recipient);
        }
    }

    Accounts& accounts_;
    Accounts::State& state_;
    const std::string client_;
    Email& mail_;
    std::vector<EmailPtr>& newMails_;
    std::vector<EmailAddress>* const busy_;  // null: it waits for them
    std::vector<RecipientFailure> failures_;
    std::vector<EmailAddress> again_;
};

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
