#include "accounts/lists/list_round.h"

#include <algorithm>

#include "accounts/accounts_state.h"
#include "core/jobs/shared_places.h"
namespace ovx {
namespace {

EmailAddress addressOf(const RegistryDomain& domain, const std::string& name) {
    return EmailAddress(joinAddress(name, domain->name.str()));
}

// The same for all addresses that lead to one mailbox or list. A mailbox that gathers the mail of many is not theirs.
std::string nameOf(const Registry& registry, const EmailAddress& address) {
    const auto to = registry.resolveRecipient(address.getLocalPart(), address.getDomain());
    const bool isTheirs = to.reach == Reach::mailingList || (to.reach == Reach::mailbox && !to.isGathered);
    return isTheirs ? to.ownAddress() : address.getAddress();
}

EmailEnvelope membersOf(const MailingList& list) {
    EmailEnvelope all;
    all.recipients.assign(list.getAddresses().begin(), list.getAddresses().end());
    for (const std::string& domain : list.getDomains()) all.recipientDomains.add(domain);
    for (const std::string& group : list.getGroups()) all.recipientGroups.add(group);
    return all;
}

// Whether `isWanted` says so of an account or list that these domains and groups stand for. It asks no further then.
template <class Names, class Ask>
bool findAmongAll(const Registry& registry, const Names& domains, const Names& groups, Ask&& isWanted) {
    if (domains.empty() && groups.empty()) return false;
    for (const RegistryDomain& domain : registry.domains) {
        if (!domain->enabled) continue;
        const bool wholeDomain = domains.contains(domain->name.str());
        for (const User& user : domain.users)
            if (registry.isUsable(user, domain) &&
                (wholeDomain || groups.contains(registry.groupOf(user).name.str())) &&
                isWanted(addressOf(domain, user.name)))
                return true;
        if (!wholeDomain) continue;
        for (const MailingListSettings& list : domain.mailingLists)
            if (Registry::isUsable(list, domain) && isWanted(addressOf(domain, list.name))) return true;
    }
    return false;
}

}  // namespace

void expandRecipients(const Registry& registry, EmailEnvelope& envelope) {
    const NameList domains = std::exchange(envelope.recipientDomains, {});
    const NameList groups = std::exchange(envelope.recipientGroups, {});
    (void)findAmongAll(registry, domains, groups, [&](const EmailAddress& one) {
        envelope.recipients.emplace_back(one);
        return false;
    });
}

bool addWithFurtherCopies(EmailPtr mail, std::vector<EmailPtr>& newMails) {
    const std::size_t before = newMails.size();
    constexpr auto most = std::ptrdiff_t(EmailEnvelope::mostRecipients);
    EmailEnvelope envelope = mail->getEnvelope();
    const std::vector<Recipient> all = std::move(envelope.recipients);
    for (auto next = all.begin(); next != all.end();) {
        const auto end = next + std::min(most, all.end() - next);
        envelope.recipients.assign(next, end);
        next = end;
        EmailPtr copy = next == all.end() ? std::move(mail) : copyEmail(*mail);
        if (!copy) {
            newMails.resize(before);
            return false;
        }
        if (mail) {
            copy->setUniqueId(mail->getUniqueId());
            copy->setMayHaveArrived(mail->mayHaveArrived());
        }
        copy->setEnvelope(envelope);
        newMails.push_back(std::move(copy));
    }
    return true;
}

// One message, and what one list makes of it.
struct ListRound::Handing {
    const Accounts& accounts;
    Accounts::State& state;
    const EmailAddress& listAddress;
    const Email& mail;
    bool isStrangers;  // the copies of other lists count as what they are copies of
    bool hasWaited;

    // For a copy of a list elsewhere two can answer: that list, and whoever has signed the post.
    MailingList::Handled to(MailingList& list, Mails* made) const {
        const bool reaches = reachesAnybody(state, list.getMembers());
        const auto handle = [&](MailingList::Sender sender) {
            sender.address = addressIn(list, sender.address);
            return list.handleMessage(mail, listAddress, sender, reaches, state.systems.general.get()->adminEmail,
                                      state.systems.automaticAnswers, made);
        };
        MailingList::Sender sender = describeSender();
        const MailingList::Handled handled = handle(sender);
        if (handled.taken != Taken::unwanted || sender.passedLists.empty()) return handled;
        sender.address = mail.getReader().getFromAddress();
        sender.isLocal = accounts.lookupRecipient(sender.address, &sender.group);
        const DKIMResult& signature = mail.getDKIMResult();
        sender.isGenuine = signature.getOutcome() == DKIMResult::Outcome::pass &&
                           equalsNoCase(signature.domain, sender.address.getDomain());
        return handle(sender);
    }

private:
    // Members write from any of their addresses. Answers the one that the list knows.
    EmailAddress addressIn(const MailingList& list, const EmailAddress& written) const {
        const EmailAddress account(nameOf(*state.get(), written));
        std::vector<EmailAddress> all{written, account};
        if (std::ranges::none_of(all, [&](const EmailAddress& one) { return list.hasAddress(one); }))
            std::ranges::move(accounts.getReceivingAddresses(account), std::back_inserter(all));  // perhaps thousands
        for (const bool byDomain : {false, true})
            for (const EmailAddress& one : all)
                if (byDomain ? list.hasDomain(one.getDomain()) : list.hasAddress(one)) return one;
        return written;
    }
    MailingList::Sender describeSender() const {
        const auto registry = state.get();
        const EmailAddress& address = mail.getEnvelopeSender();
        MailingList::Sender sender{.address = address,
                                   .isStranger = isStrangers,
                                   .hasWaited = hasWaited,
                                   .passedLists = MailingList::readPassedLists(mail)};
        for (const std::string& name : mail.getEnvelope().passedLists.items()) {
            const EmailAddress list(name);
            if (const auto* passed = registry->findMailingList(list.getLocalPart(), list.getDomain()))
                sender.formerTriggers.push_back(passed->triggerText.str());
        }
        sender.isLocal = accounts.lookupRecipient(address, &sender.group);
        sender.isGenuine = isGenuine(*registry, sender.isLocal);
        return sender;
    }
    // Anybody can write any name on an envelope. Users of this server prove theirs by logging in.
    bool isGenuine(const Registry& registry, bool isLocal) const {
        const EmailAddress& address = mail.getEnvelopeSender();
        if (const EmailAddress login(mail.getEnvelope().login); !login.empty()) {  // he is who he is, whomever he names
            const auto isHis = [&](const EmailAddress& one) { return one.isSameAddress(address); };
            return isHis(login) || std::ranges::any_of(accounts.getReceivingAddresses(login), isHis);
        }
        const RegistryDomain* domain = registry.findDomain(address.getDomain());
        // (The users of a domain that is backed up log in elsewhere.)
        if (isLocal || (domain && (*domain)->mode != DomainMode::backup)) return mail.isSenderTrusted();
        return mail.getSPFResult() != SPFResult::fail && mail.getDKIMResult().getOutcome() != DKIMResult::Outcome::fail;
    }
};

ListRound::Taken ListRound::handOn(const Registry::Destination& list, Recipient recipient, Mails& newMails) {
    if (!learnWhoHasIt()) return Taken::notNow;
    Mails made, ready;
    const Taken taken = handTo(list, original_, recipient.isWarned, made);
    if (taken == Taken::notNow) return taken;
    const auto isCopy = [](const EmailPtr& mail) { return mail->getEnvelope().isListCopy; };
    for (std::size_t i = 0; i < made.size(); ++i)  // more come while it goes on
        if (isCopy(made[i])) askMembers(*made[i], made);
    EmailEnvelope original = original_.getEnvelope();
    for (const EmailPtr& mail : made) original.passedLists.addAll(mail->getEnvelope().passedLists);
    const bool isForMembers = std::ranges::any_of(made, isCopy);
    for (EmailPtr& mail : made) {
        if (isCopy(mail)) finishCopy(*mail, original, recipient.sentOnBy);
        if (addWithFurtherCopies(std::move(mail), ready)) continue;
        reached_.clear();  // nobody has it from here
        return Taken::notNow;
    }
    original_.setEnvelope(std::move(original));
    const bool isForAnybody = !isForMembers || std::ranges::any_of(ready, isCopy);
    std::ranges::move(ready, std::back_inserter(newMails));
    return isForAnybody ? taken : Taken::no;
}

// Those on the original's envelope, and the members of all lists that it has passed.
bool ListRound::learnWhoHasIt() {
    if (!reached_.empty()) return true;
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
        const NamedTurns::Hold hold(state_.listTurns, settings->file.str());
        if (!worked(address, state_.loadMembers(list), MessageId::mailingListsNotLoaded)) return false;
        EmailEnvelope members = membersOf(list);
        expandRecipients(*registry, members);
        std::ranges::move(members.recipients, std::back_inserter(all));
    }
    for (const EmailAddress& address : all) reached_.insert(nameOf(*registry, address));
    return true;
}

// What a list that cannot be saved has made is dropped: it will make it again.
ListRound::Taken ListRound::handTo(const Registry::Destination& to, const Email& mail, bool hasWaited, Mails& made) {
    const EmailAddress listAddress(to.ownAddress());
    MailingList list(*to.mailingList);
    const NamedTurns::Hold hold(state_.listTurns, list.settings.file.str());
    if (!worked(listAddress, state_.loadMembers(list), MessageId::mailingListsNotLoaded)) return Taken::notNow;
    Mails own;
    const MailingList::Handled handled =
        Handing{accounts_, state_, listAddress, mail, isStranger(accounts_, listAddress, original_), hasWaited}.to(
            list, &own);
    if (handled.taken == Taken::notNow) return Taken::notNow;
    if (handled.taken != Taken::yes)
        state_.log.logResult("Deliver Email",
                             "From=" + mail.getEnvelopeSender().getAddress() + ", To=" + listAddress.getAddress() +
                                 ": Not taken by the mailing list. " + std::string(handled.whyNot),
                             false);
    if (list.isStateChanged() && !worked(listAddress, list.saveState(), MessageId::mailingListsNotSaved))
        return Taken::notNow;
    std::ranges::move(own, std::back_inserter(made));
    return handled.taken;
}

Reception ListRound::ask(const Accounts& accounts, Accounts::State& state, const Registry::Destination& to,
                         const Email& mail) {
    const EmailAddress listAddress(to.ownAddress());
    MailingList list(*to.mailingList);
    if (!list.loadState(std::chrono::milliseconds(0))) return {to.reach};  // the message waits for it
    const auto handled =
        Handing{accounts, state, listAddress, mail, isStranger(accounts, listAddress, mail), true}.to(list, nullptr);
    if (handled.taken == Taken::overLimit) return listIsDone;
    if (handled.taken == Taken::forNobody) return listReachesNobody;
    if (handled.taken == Taken::unwanted) return {to.reach, Obstacle::final, handled.whyNot};
    return {to.reach};
}

bool ListRound::isStranger(const Accounts& accounts, const EmailAddress& list, const Email& mail) {
    const std::string holder = mail.getHolder();
    return mail.isFromStranger() ||
           (SharedPlaces::isAccount(holder) && accounts.customerOf(holder) != accounts.customerOf(list.getAddress()));
}

bool ListRound::reachesAnybody(Accounts::State& state, const MailingListMembers& members) {
    const auto registry = state.get();
    if (!registry->isWhollyKnown()) return true;
    std::vector<const MailingListSettings*> lists;
    const auto isSomebody = [&](const EmailAddress& one) {
        const auto to = registry->resolveRecipient(one.getLocalPart(), one.getDomain());
        if (to.mailingList && std::ranges::find(lists, to.mailingList) == lists.end()) lists.push_back(to.mailingList);
        return to.reach != Reach::mailingList && to.reach != Reach::nobody;
    };
    const auto haveSomebody = [&](const MailingListMembers& all) {
        return std::ranges::any_of(all.addresses, isSomebody) ||
               findAmongAll(*registry, all.domains, all.groups, isSomebody);
    };
    if (haveSomebody(members)) return true;
    for (std::size_t i = 0; i < lists.size(); ++i) {  // more come while it goes on
        const auto inner = state.listDays.findMembers(*lists[i]);
        if (!inner || state.accountRoot.isMissing(lists[i]->file.str()) || haveSomebody(*inner)) return true;
    }
    return false;
}

bool ListRound::worked(const EmailAddress& listAddress, platform::Done done, MessageId otherwise) const {
    if (!done) state_.log.logError("Deliver Email", listAddress.getAddress(), statusOf(done, otherwise));
    return bool(done);
}

// Whoever has it already needs no copy. Members that are lists hand it on at once: later nobody would know who has it
// by then. One that cannot stays on the envelope, and is asked when the copy is delivered, on another day where it has
// had enough today.
void ListRound::askMembers(Email& copy, Mails& made) {
    const auto registry = state_.get();
    EmailEnvelope envelope = copy.getEnvelope();
    expandRecipients(*registry, envelope);
    std::erase_if(envelope.recipients,
                  [&](const EmailAddress& one) { return !reached_.insert(nameOf(*registry, one)).second; });
    copy.setEnvelope(envelope);
    std::erase_if(envelope.recipients, [&](const Recipient& one) {
        const auto to = registry->resolveRecipient(one.getLocalPart(), one.getDomain());
        if (!to.mailingList) return false;
        const Taken taken = handTo(to, copy, one.isWarned, made);
        return taken != Taken::notNow && taken != Taken::overLimit;
    });
    copy.setEnvelope(std::move(envelope));
}

// A copy counts as the original, so nobody gets both. If no member takes it, it goes back to these owners, who have
// sent the original on to the list.
void ListRound::finishCopy(Email& copy, const EmailEnvelope& original, const NameList& owners) const {
    EmailEnvelope envelope = copy.getEnvelope();
    envelope.passedLists = original.passedLists;
    envelope.originalRecipients = original.originalRecipients;
    for (Recipient& member : envelope.recipients) {
        member.isMember = true;
        member.sentOnBy.addAll(owners);
    }
    copy.setEnvelope(std::move(envelope));
    copy.setUniqueId(original_.getUniqueId());
    // The lists may have made the same copies before the process ended.
    copy.setMayHaveArrived(original_.mayHaveArrived());
}

}  // namespace ovx
