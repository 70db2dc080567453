#include "accounts/lists/list_round.h"

#include <algorithm>
#include <ranges>

#include "accounts/accounts_state.h"
namespace ovx {
namespace {

EmailAddress addressOf(const RegistryDomain& domain, const std::string& name) {
    return EmailAddress(joinAddress(name, domain->name.str()));
}

// The same for all addresses that lead to one mailbox or list.
std::string nameOf(const Registry& registry, const EmailAddress& address) {
    const auto destination = registry.resolveRecipient(address.getLocalPart(), address.getDomain());
    if (destination.localUser) return addressOf(*destination.domain, destination.localUser->name).getAddress();
    if (destination.mailingList) return addressOf(*destination.domain, destination.mailingList->name).getAddress();
    return address.getAddress();
}

EmailEnvelope membersOf(const MailingList& list) {
    EmailEnvelope all;
    all.recipients.assign(list.getAddresses().begin(), list.getAddresses().end());
    for (const std::string& domain : list.getDomains()) all.recipientDomains.add(domain);
    for (const std::string& group : list.getGroups()) all.recipientGroups.add(group);
    return all;
}

}  // namespace

void expandRecipients(const Registry& registry, EmailEnvelope& envelope) {
    const NameList domains = std::exchange(envelope.recipientDomains, {});
    const NameList groups = std::exchange(envelope.recipientGroups, {});
    if (domains.empty() && groups.empty()) return;
    for (const RegistryDomain& domain : registry.domains) {
        if (!domain->enabled) continue;
        const bool wholeDomain = domains.contains(domain->name.str());
        for (const User& user : domain.users)
            if (registry.isUsable(user, domain) && (wholeDomain || groups.contains(registry.groupOf(user).name.str())))
                envelope.recipients.push_back(addressOf(domain, user.name));
        if (!wholeDomain) continue;
        for (const MailingListSettings& list : domain.mailingLists)
            if (Registry::isUsable(list, domain)) envelope.recipients.push_back(addressOf(domain, list.name));
    }
}

bool addWithFurtherCopies(EmailPtr mail, std::vector<EmailPtr>& newMails) {
    constexpr auto most = std::ptrdiff_t(EmailEnvelope::mostRecipients);
    EmailEnvelope envelope = mail->getEnvelope();
    const std::vector<Recipient> all = std::move(envelope.recipients);
    for (auto next = all.begin(); next != all.end();) {
        const auto end = next + std::min(most, all.end() - next);
        envelope.recipients.assign(next, end);
        next = end;
        EmailPtr copy = next == all.end() ? std::move(mail) : copyEmail(*mail);
        if (!copy) return false;
        if (mail) copy->setUniqueId(mail->getUniqueId());
        copy->setEnvelope(envelope);
        newMails.push_back(std::move(copy));
    }
    return true;
}

ListRound::Taken ListRound::handOn(const MailingListSettings& list, const EmailAddress& listAddress, NameList sentOnBy,
                                   Mails& newMails) {
    Mails made;
    if (!learnWhoHasIt()) return Taken::notNow;
    const Taken taken = ask(list, listAddress, original_, made);
    if (taken == Taken::notNow) return taken;
    for (std::size_t i = 0; i < made.size(); ++i) {  // more come while it goes on
        Email& mail = *made[i];
        if (!mail.getEnvelope().isListCopy) continue;
        keepNewRecipients(mail);
        askMembers(mail, made);
    }
    notePassedLists(made);
    const auto isForMembers = [](const EmailPtr& mail) { return mail->getEnvelope().isListCopy; };
    const auto isForSomebody = [](const EmailPtr& mail) { return mail->getRecipientCount() > 0; };
    auto copies = made | std::views::filter(isForMembers);
    const bool isForAnybody = copies.empty() || std::ranges::any_of(copies, isForSomebody);
    Mails ready;
    for (EmailPtr& mail : made) {
        if (mail->getEnvelope().isListCopy) {
            EmailEnvelope envelope = mail->getEnvelope();
            for (Recipient& member : envelope.recipients) {
                member.isMember = true;
                member.sentOnBy.addAll(sentOnBy);
            }
            mail->setEnvelope(std::move(envelope));
        }
        if (!addWithFurtherCopies(std::move(mail), ready)) return Taken::notNow;
    }
    std::ranges::move(ready, std::back_inserter(newMails));
    return isForAnybody ? taken : Taken::no;
}

// Those on the original's envelope, and the members of all lists that it has passed.
bool ListRound::learnWhoHasIt() {
    if (isBegun_) return true;
    const auto registry = state_.get();
    EmailEnvelope envelope = original_.getEnvelope();
    if (envelope.originalRecipients.empty()) {
        envelope.originalRecipients.assign(envelope.recipients.begin(), envelope.recipients.end());
        original_.setEnvelope(envelope);
    }
    std::vector<EmailAddress> all(envelope.recipients.begin(), envelope.recipients.end());
    all.insert(all.end(), envelope.originalRecipients.begin(), envelope.originalRecipients.end());
    for (const std::string& name : envelope.passedLists.items()) {
        const EmailAddress address(name);
        const MailingListSettings* settings =
            registry->findMailingList(std::string(address.getLocalPart()), std::string(address.getDomain()));
        if (!settings) continue;
        MailingList list(*settings);
        const ListLocks::Hold hold(state_.listLocks, settings->file.str());
        if (!worked(address, list.loadState(), MessageId::mailingListsNotLoaded)) return false;
        EmailEnvelope members = membersOf(list);
        expandRecipients(*registry, members);
        std::ranges::move(members.recipients, std::back_inserter(all));
    }
    for (const EmailAddress& address : all) reached_.insert(nameOf(*registry, address));
    return isBegun_ = true;
}

// What a list that cannot be saved has made is dropped: it will make it again.
ListRound::Taken ListRound::ask(const MailingListSettings& settings, const EmailAddress& listAddress, const Email& mail,
                                Mails& made) {
    const ListLocks::Hold hold(state_.listLocks, settings.file.str());
    MailingList list(settings);
    if (!worked(listAddress, list.loadState(), MessageId::mailingListsNotLoaded)) return Taken::notNow;
    Mails own;
    const MailingList::Handled handled =
        list.handleMessage(mail, listAddress, describeSender(mail), state_.systems.general.get()->adminEmail,
                           state_.systems.automaticAnswers, own);
    if (handled.isPutOff) return Taken::notNow;
    if (!handled.whyNot.empty())
        state_.log.logResult("Deliver Email",
                             "From=" + mail.getEnvelopeSender().getAddress() + ", To=" + listAddress.getAddress() +
                                 ": Not taken by the mailing list. " + std::string(handled.whyNot),
                             false);
    if (list.isStateChanged() && !worked(listAddress, list.saveState(), MessageId::mailingListsNotSaved))
        return Taken::notNow;
    std::ranges::move(own, std::back_inserter(made));
    if (handled.isOverLimit) return Taken::overLimit;
    return handled.whyNot.empty() ? Taken::yes : Taken::no;
}
bool ListRound::worked(const EmailAddress& listAddress, platform::Done done, MessageId otherwise) const {
    if (!done) state_.log.logError("Deliver Email", listAddress.getAddress(), statusOf(done, otherwise));
    return bool(done);
}

// Anybody can write any name on an envelope. Users of this server prove theirs by logging in.
MailingList::Sender ListRound::describeSender(const Email& mail) const {
    const EmailAddress& address = mail.getEnvelopeSender();
    MailingList::Sender sender;
    sender.isStranger = !original_.isSenderTrusted();  // the copies of other lists count as what they are copies of
    sender.isLocal = accounts_.lookupRecipient(address, &sender.group);
    if (const EmailAddress login(mail.getEnvelope().login); !login.empty()) {  // he is who he is, whomever he names
        const auto isHis = [&](const EmailAddress& one) { return one.isSameAddress(address); };
        sender.isGenuine = isHis(login) || std::ranges::any_of(accounts_.getReceivingAddresses(login), isHis);
        return sender;
    }
    const auto registry = state_.get();
    const RegistryDomain* domain = registry->findDomain(address.getDomain());
    // (The users of a domain that is backed up log in elsewhere.)
    if (sender.isLocal || (domain && (*domain)->mode != DomainMode::backup)) {
        sender.isGenuine = mail.isSenderTrusted();
    } else {
        sender.isGenuine =
            mail.getSPFResult() != SPFResult::fail && mail.getDKIMResult().getOutcome() != DKIMResult::Outcome::fail;
    }
    return sender;
}

void ListRound::keepNewRecipients(Email& copy) {
    const auto registry = state_.get();
    EmailEnvelope envelope = copy.getEnvelope();
    expandRecipients(*registry, envelope);
    std::erase_if(envelope.recipients,
                  [&](const EmailAddress& one) { return !reached_.insert(nameOf(*registry, one)).second; });
    copy.setEnvelope(std::move(envelope));
}

// Members that are lists hand it on at once: later nobody would know who has it by then. One that cannot stays on the
// envelope, and is asked when the copy is delivered.
void ListRound::askMembers(Email& copy, Mails& made) {
    const auto registry = state_.get();
    EmailEnvelope envelope = copy.getEnvelope();
    std::erase_if(envelope.recipients, [&](const EmailAddress& one) {
        const auto destination = registry->resolveRecipient(one.getLocalPart(), one.getDomain());
        return destination.mailingList &&
               ask(*destination.mailingList, addressOf(*destination.domain, destination.mailingList->name), copy,
                   made) != Taken::notNow;
    });
    copy.setEnvelope(std::move(envelope));
}

void ListRound::notePassedLists(Mails& made) {
    EmailEnvelope envelope = original_.getEnvelope();
    for (const EmailPtr& mail : made)
        for (const std::string& list : mail->getEnvelope().passedLists.items()) envelope.passedLists.add(list);
    const NameList passed = envelope.passedLists;
    const std::vector<EmailAddress> originalRecipients = envelope.originalRecipients;
    original_.setEnvelope(std::move(envelope));
    for (const EmailPtr& mail : made) {
        if (!mail->getEnvelope().isListCopy) continue;
        EmailEnvelope own = mail->getEnvelope();
        own.passedLists = passed;
        own.originalRecipients = originalRecipients;
        mail->setEnvelope(std::move(own));
        mail->setUniqueId(original_.getUniqueId());
    }
}

}  // namespace ovx
