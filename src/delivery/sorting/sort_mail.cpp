#include "delivery/sorting/sort_mail.h"

#include <algorithm>
#include <utility>

#include "accounts/accounts.h"
#include "core/catalogue/countries.h"
#include "core/text/strings.h"
#include "delivery/out_mail.h"
#include "delivery/sorting/mail_loop_protection.h"
#include "message/compose/undeliverable_notice.h"
#include "records/store/personal_data.h"
#include "store/account_control.h"
namespace ovx {
namespace {

constexpr unsigned deepest = 200, mostGenerated = 20'000;
constexpr unsigned mostBrokenRoutings = 5;

bool hasRecipients(const Email& mail) {
    return mail.getRecipientCount() > 0 || !mail.getRecipientDomains().empty() || !mail.getRecipientGroups().empty();
}
std::string describe(const Email& mail) { return "From=" + mail.getEnvelopeSender().getAddress(); }

}  // namespace

SortMail::SortMail(const Surroundings& around, AcceptedMail mail)
    : SingleThreadByPool(around.systems.pool), around_(around), generated_(mail.record.generated) {
    open_.push_back(std::move(mail));
}

void SortMail::run() {
    struct End {
        const std::function<void()>& ended;
        ~End() { ended(); }
    } end{around_.ended};
    while (!open_.empty()) {
        AcceptedMail next = std::move(open_.back());
        open_.pop_back();
        if (!shouldStop())
            route(std::move(next));
        else if (next.hasBegun)
            around_.spool.endRouting(next.place);
    }
}

void SortMail::route(AcceptedMail item) {
    if (!around_.systems.accounts->areUsersLoaded()) return tryLater(std::move(item));  // nobody knows who is local
    Turn turn(around_.suspectsTurn, std::defer_lock);
    if (!item.hasBegun && !begin(item, turn)) return;
    if (item.isServed) return settle(std::move(item));
    if (!item.mail && !load(item)) return;
    if (item.record.depth > deepest) {
        around_.log.logResult("Route Email", describe(*item.mail) + ": Too many messages caused each other.", false);
        return around_.spool.remove(std::move(item.place));
    }
    if (!item.record.isFiltered) {
        if (!std::exchange(item.isCounted, true) && !passesLoopProtection(item))
            return around_.spool.remove(std::move(item.place));
        addSenderData(*item.mail, item.record.source);
        if (item.record.filter && item.record.depth == 0) {
            EmailEnvelope before = item.mail->getEnvelope();
            std::vector<EmailPtr> caused;
            if (applyFilters(item.mail, caused) == FilterResult::notNow) {
                item.mail.reset();  // perhaps changed: it begins anew with the one in the file
                item.envelope = std::move(before);
                return tryLater(std::move(item));
            }
            std::ranges::move(caused, std::back_inserter(item.caused));
        }
        item.record.isFiltered = true;
        item.isSaved = false;
    }
    if (item.mail) deliver(item);
    settle(std::move(item));
}

bool SortMail::begin(AcceptedMail& item, Turn& turn) {
    const unsigned broken = around_.spool.countRoutings(item.place);
    if (broken >= mostBrokenRoutings) {
        around_.log.logResult("Set Aside Email", item.place.name() + ": Its routing never ended.", false);
        around_.spool.setAside(std::move(item.place));
        return false;
    }
    if (broken > 1) turn.lock();
    if (shouldStop()) return false;
    around_.spool.beginRouting(item.place);
    return item.hasBegun = true;
}

bool SortMail::load(AcceptedMail& item) {
    auto loaded = around_.spool.load(item.place);
    switch (loaded.outcome) {
        case AcceptedMailSpool::Loaded::Outcome::notNow: tryLater(std::move(item)); return false;
        case AcceptedMailSpool::Loaded::Outcome::damaged:
            around_.log.logResult("Set Aside Email", item.place.name() + ": Its file is damaged.", false);
            around_.spool.setAside(std::move(item.place));
            return false;
        case AcceptedMailSpool::Loaded::Outcome::yes: break;
    }
    item.mail = std::move(loaded.mail);
    item.record = std::move(loaded.record);
    item.isSaved = !item.envelope;
    if (item.envelope) item.mail->setEnvelope(std::move(*item.envelope));
    item.envelope.reset();
    generated_ = std::max(generated_, item.record.generated);
    return true;
}

// --- Before it is delivered ---

bool SortMail::passesLoopProtection(AcceptedMail& item) {
    const auto hits = around_.loops.checkEmail(*item.mail);
    for (const MailLoopHit& hit : hits)
        around_.reportLoop({"From=" + hit.from.getAddress() + ", To=" + hit.to.getAddress(), hit.code});
    return hits.empty() || hasRecipients(*item.mail);
}

void SortMail::addSenderData(Email& mail, const std::string& source) const {
    const EmailAddress& sender = mail.getEnvelopeSender();
    if (sender.empty()) return;
    const auto account = around_.systems.accounts->openAccount(source, sender.getLocalPart(), sender.getDomain(), true);
    if (!account) return;
    const auto data = (*account)->loadPersonalData();
    if (!data) return;
    const AddressBookEntry& card = data->card;
    const auto country = findCountryCode(card.countryCode.str());
    mail.fromPersonalData() = {
        .displayName = card.commonName.str(),
        .emailAddress = card.getEmailAddress().getAddress(),
        .firstName = card.givenName.str(),
        .surname = card.surname.str(),
        .organisation = card.organization.str(),
        .department = card.organizationalUnit.str(),
        .street = card.street.str(),
        .city = card.locality.str(),
        .state = card.state.str(),
        .postcode = card.postalCode.str(),
        .country = country ? std::string(getCountryName(*country)) : "",
        .telephone = card.telephoneNumber.str(),
        .description = card.description.str(),
    };
}

FilterResult SortMail::applyFilters(EmailPtr& mail, std::vector<EmailPtr>& caused) const {
    const Accounts& accounts = *around_.systems.accounts;
    const bool noLocalRecipient =
        mail->getRecipientDomains().empty() && mail->getRecipientGroups().empty() &&
        std::ranges::none_of(mail->getRecipients(), [&](const EmailAddress& r) { return accounts.lookupRecipient(r); });
    const auto scan = [&] { return around_.antivirus.scanEmail(mail, caused, noLocalRecipient); };
    const auto filter = [&] { return around_.content.filterEmail(mail, caused); };
    const bool scanFirst = around_.systems.general.get()->performAntivirusFilterFirst;
    const FilterResult first = scanFirst ? scan() : filter();
    if (first != FilterResult::passed) return first;
    return scanFirst ? filter() : scan();
}

// --- Delivery ---

// Leaves those on the envelope who are to be tried again.
void SortMail::deliver(AcceptedMail& item) {
    Email& mail = *item.mail;
    const std::vector<EmailAddress> before = mail.getRecipients();
    std::vector<EmailAddress> again = around_.systems.accounts->deliverLocal(item.record.source, mail, item.caused);
    std::ranges::move(deliverRemote(mail, item.caused), std::back_inserter(again));
    EmailEnvelope envelope = mail.getEnvelope();
    envelope.recipients = std::move(again);
    mail.setEnvelope(std::move(envelope));
    if (mail.getRecipients() != before) item.isSaved = false;
    if (hasRecipients(mail)) giveUpWhenTooOld(item);
}

std::vector<EmailAddress> SortMail::deliverRemote(Email& mail, std::vector<EmailPtr>& caused) const {
    if (mail.getRecipientCount() == 0) return {};
    std::string reason;
    switch (around_.outMail.addToQueue(mail)) {
        case OutMail::Queued::yes: return {};
        case OutMail::Queued::notNow: return mail.getRecipients();
        case OutMail::Queued::disabled: reason = "The Outgoing Email service is not enabled."; break;
        case OutMail::Queued::full: reason = around_.systems.messages.getText(MessageId::tooBusy); break;
    }
    if (!mail.getEnvelopeSender().isValid()) return {};
    std::string list;
    for (const EmailAddress& recipient : mail.getRecipients()) list += recipient.getAddress() + " - " + reason + "\r\n";
    EmailPtr notice =
        composeUndeliverableNotice(mail, list, *around_.systems.general.get(), around_.systems.messages, true);
    if (!notice) return mail.getRecipients();
    caused.push_back(std::move(notice));
    return {};
}

void SortMail::giveUpWhenTooOld(AcceptedMail& item) const {
    constexpr std::int64_t minute = 60'000'000'000;
    const std::int64_t now = platform::now();
    if (item.record.failingSince == 0) {
        item.record.failingSince = now;
        item.isSaved = false;
    }
    const std::int64_t life = around_.outMail.settings().get()->queueLifeMins;
    if ((now - item.record.failingSince) / minute < life) return;
    std::vector<RecipientFailure> failures;
    for (const EmailAddress& recipient : item.mail->getRecipients())
        failures.push_back({recipient, MessageId::accountAccessFailed});
    if (item.mail->getEnvelopeSender().isValid()) {
        EmailPtr notice = around_.systems.accounts->buildFailureNotice(*item.mail, failures);
        if (!notice) return;
        item.caused.push_back(std::move(notice));
    }
    around_.log.logResult("Route Email", describe(*item.mail) + ": Given up after many tries.", false);
    item.mail->resetEnvelope(false, item.mail->getRemoteIp());
}

// --- What becomes of it ---

// What a message causes is safe before the message itself leaves the spool.
void SortMail::settle(AcceptedMail item) {
    item.isServed = !item.mail || !hasRecipients(*item.mail);
    if (item.isServed) item.mail.reset();
    if (!saveCaused(item) || !item.isServed) return tryLater(std::move(item));
    around_.spool.remove(std::move(item.place));
}

bool SortMail::saveCaused(AcceptedMail& item) {
    if (item.caused.empty()) return true;
    if (generated_ + item.caused.size() > mostGenerated) {
        around_.log.logResult("Route Email", "One message caused more than " + uintToString(mostGenerated) + " others.",
                              false);
        item.caused.resize(mostGenerated - std::min(generated_, mostGenerated));
    }
    SortingRecord record;
    record.source = item.record.source;
    record.depth = item.record.depth + 1;
    record.generated = generated_ + unsigned(item.caused.size());
    std::vector<AcceptedMailSpool::Item> items;
    for (const EmailPtr& mail : item.caused) items.push_back({mail.get(), &record});
    auto places = around_.spool.add(items);
    if (places.size() != items.size()) return false;
    generated_ = record.generated;
    for (std::size_t i = places.size(); i-- > 0;) {
        AcceptedMail next;
        next.place = std::move(places[i]);
        next.mail = std::move(item.caused[i]);
        next.record = record;
        next.isSaved = true;
        open_.push_back(std::move(next));
    }
    item.caused.clear();
    return true;
}

// Updates its file, so that nobody who has the message gets it again. While the disk refuses that, or what the message
// caused, the message stays in memory.
void SortMail::tryLater(AcceptedMail item) {
    if (item.mail && !item.mail->isReadable()) item.mail.reset();
    if (item.mail && !item.isSaved && item.caused.empty())
        item.isSaved = around_.spool.replace(item.place, *item.mail, item.record);
    if (item.isSaved) item.mail.reset();
    if (item.hasBegun) around_.spool.endRouting(item.place);
    item.hasBegun = false;
    around_.tryLater(std::move(item));
}

}  // namespace ovx
