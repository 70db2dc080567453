#include "delivery/sorting/sort_mail.h"

#include <algorithm>
#include <array>
#include <exception>
#include <utility>

#include "accounts/accounts.h"
#include "core/catalogue/countries.h"
#include "core/jobs/shared_places.h"
#include "core/text/strings.h"
#include "delivery/out_mail.h"
#include "delivery/sorting/mail_loop_protection.h"
#include "records/store/address_book_entry.h"
#include "store/hurry.h"
namespace ovx {
namespace {
using std::chrono::milliseconds, std::chrono::seconds;
using Stage = SortingStage;

constexpr unsigned deepest = 200, mostGenerated = 20'000;
constexpr unsigned mostCrashes = 3;
constexpr milliseconds shortDelay = seconds(3), longDelay = std::chrono::minutes(30);

const std::string generalError = "General account error.";

bool hasRecipients(const Email& mail) {
    return mail.getRecipientCount() > 0 || !mail.getRecipientDomains().empty() || !mail.getRecipientGroups().empty();
}
std::string describe(const EmailEnvelope& envelope) {
    std::string to;
    const auto add = [&](std::string_view name) { to.append(to.empty() ? "" : ";").append(name); };
    for (const EmailAddress& recipient : envelope.recipients) add(recipient.getAddress());
    for (const std::string& domain : envelope.recipientDomains.items()) add("*@" + domain);
    for (const std::string& group : envelope.recipientGroups.items()) add(group);
    return "From=" + envelope.sender.getAddress() + ", To=" + to;
}
SenderPersonalData describe(const AddressBookEntry& card) {
    const auto country = findCountryCode(card.countryCode.str());
    return {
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
    while (!open_.empty() && !shouldStop()) {
        AcceptedMail next = std::move(open_.back());
        open_.pop_back();
        try {
            route(next);
        } catch (const std::exception& failure) {  // as bad as a crash for this message, and nothing to the others
            if (!next.place) continue;
            around_.spool.countCrash(next.place);
            tellTrouble(next, "Route Email", failure.what());
            around_.tryLater({std::move(next.place)}, {retryDelay});
        }
    }
}

// Brings it as far as it gets now. What it causes is safe before the message itself leaves the spool or moves on there.
void SortMail::route(AcceptedMail& item) {
    if (!around_.systems.accounts->areUsersLoaded()) {  // nobody knows who is local
        if (item.caused.empty()) save(item, {});
        return around_.tryLater(std::move(item), {shortDelay});
    }
    const unsigned mailboxesFreed = around_.countMailboxesFreed();
    Next next = Next::goOn;
    std::optional<Progress> inFile;
    if (!item.mail && item.record.stage != Stage::served) {
        next = load(item);
        if (item.mail) inFile = {item.record, item.mail->getEnvelope()};
    }
    if (item.mail) item.holder = item.mail->getHolder();
    while (next == Next::goOn && item.record.stage != Stage::served) next = takeStep(item);
    if (next == Next::nothing) return;
    if (next == Next::goOnInParts) {
        if (saveCaused(item) && saveParts(item)) return;
        if (inFile) around_.spool.putBack(item.place);
        return around_.tryLater(std::move(item), {retryDelay});  // the whole message is still in its file
    }

    if (item.record.stage == Stage::served) item.mail.reset();
    if (saveCaused(item)) {
        if (item.record.stage == Stage::served) {
            item.room.clear();
            makeNoteSafe(item);
            return around_.spool.remove(std::move(item.place));
        }
        save(item, inFile);
    }
    if (inFile) around_.spool.putBack(item.place);
    const Pause pause = pauseFor(next, item, mailboxesFreed);
    around_.tryLater(std::move(item), pause);
}

// --- Out of the spool ---

SortMail::Next SortMail::load(AcceptedMail& item) {
    using Outcome = AcceptedMailSpool::Loaded::Outcome;
    if (around_.spool.readHistory(item.place).crashes >= mostCrashes)
        return setAside(item, "Its routing has crashed again and again.");
    const auto watch = around_.spool.watchForCrash(item.place);
    auto loaded = around_.spool.load(item.place);
    switch (loaded.outcome) {
        case Outcome::notNow: tellTrouble(item, "Load Accepted Email", loaded.trouble); return Next::later;
        case Outcome::gone: return Next::nothing;
        case Outcome::damaged: return setAside(item, "Its file is damaged.");
        case Outcome::yes: break;
    }
    item.mail = std::move(loaded.mail);
    item.record = std::move(loaded.record);
    generated_ = std::max(generated_, item.record.generated);
    return Next::goOn;
}

SortMail::Next SortMail::setAside(AcceptedMail& item, std::string_view why) {
    const auto envelope = around_.spool.readEnvelope(item.place);
    const platform::Done moved = around_.spool.setAside(item.place);
    const std::string details = item.place.name() + (envelope ? ", " + describe(*envelope) : "") + ": ";
    around_.log.logResult("Set Aside Email", withCause(details + std::string(why), moved.cause()), false);
    return Next::nothing;
}

void SortMail::tellTrouble(AcceptedMail& item, std::string_view action, const std::string& cause) const {
    if (std::exchange(item.toldTrouble, cause) != cause)
        around_.log.logError(action, item.place.name(), Status(MessageId::accessFailed, cause));
}

// --- From stage to stage ---

SortMail::Next SortMail::takeStep(AcceptedMail& item) {
    if (!item.parts.empty()) return Next::goOnInParts;
    const auto watch = around_.spool.watchForCrash(item.place);
    switch (item.record.stage) {
        case Stage::accepted: return count(item);
        case Stage::counted: return addSenderData(item);
        case Stage::described:
        case Stage::contentChecked:
        case Stage::scanned: return applyFilters(item);
        case Stage::filtered: return deliver(item);
        case Stage::served: break;
    }
    return Next::goOn;
}

SortMail::Next SortMail::count(AcceptedMail& item) {
    if (item.record.depth > deepest) {
        around_.log.logResult("Route Email",
                              describe(item.mail->getEnvelope()) + ": Too many messages caused each other.", false);
        item.record.stage = Stage::served;
        return Next::goOn;
    }
    // What has piled up in a mailbox elsewhere is no loop, however alike it is. There the hop count ends one. Nor are
    // the mails that nobody but the administrator gets.
    const bool isCollected =
        item.mail->getEnvelope().customEvents.contains(originEventName(EmailOrigin::pop3Retrieval));
    const bool isCounted = !isCollected && std::ranges::none_of(item.mail->getRecipients(), &Recipient::isLastReader);
    const auto hits = isCounted ? around_.loops.checkEmail(*item.mail) : std::vector<MailLoopHit>();
    for (const MailLoopHit& hit : hits)
        around_.reportLoop({"From=" + hit.from.getAddress() + ", To=" + hit.to.getAddress(), hit.code});
    item.record.stage = hits.empty() || hasRecipients(*item.mail) ? Stage::counted : Stage::served;
    return Next::goOn;
}

// Where the card cannot be had the message goes without it.
SortMail::Next SortMail::addSenderData(AcceptedMail& item) {
    if (const EmailAddress& sender = item.mail->getEnvelopeSender(); !sender.empty()) {
        const auto card = around_.systems.accounts->getUserCard(sender.getLocalPart(), sender.getDomain());
        if (card) item.mail->fromPersonalData() = describe(*card);
    }
    item.record.stage = Stage::described;
    item.record.failingSince = 0;
    return Next::goOn;
}

// A filter that has passed the message is not asked again, so that its actions are not repeated.
SortMail::Next SortMail::applyFilters(AcceptedMail& item) {
    if (!item.record.filter) {
        item.record.stage = Stage::filtered;
        return Next::goOn;
    }
    const bool isLastTry = item.record.failingSince != 0 && isTooOld(item);
    const Progress before{item.record, item.mail->getEnvelope()};
    const SenderPersonalData card = item.mail->fromPersonalData();
    const auto isLocal = [&](const EmailAddress& to) { return around_.systems.accounts->belongsHere(to); };
    const bool noLocalRecipient = before.envelope.recipientDomains.empty() && before.envelope.recipientGroups.empty() &&
                                  std::ranges::none_of(before.envelope.recipients, isLocal);
    std::array order{Stage::contentChecked, Stage::scanned};
    if (around_.systems.general.get()->performAntivirusFilterFirst) std::ranges::reverse(order);

    for (const Stage passed : order) {
        if (passed == before.record.stage) continue;
        if (passed == Stage::scanned && !mayScan(item)) return Next::whenScansEnd;
        EmailEnvelope envelope = item.mail->getEnvelope();
        const std::string text = item.mail->getTempFilePath();
        std::vector<EmailPtr> made, parts;
        const FilterResult result =
            passed == Stage::scanned
                ? around_.antivirus.scanEmail(item.mail, made, {noLocalRecipient, isLastTry, &item.waitsForScanner})
                : around_.content.filterEmail(item.mail, made, parts);
        item.scanPlace.reset();
        if (result == FilterResult::notNow) {
            if (item.mail && item.mail->getTempFilePath() == text)
                item.mail->setEnvelope(std::move(envelope));
            else if (const Next next = restoreText(item, before, card); next != Next::goOn)
                return next;
            return waitForFilters(item, isLastTry);
        }
        std::ranges::move(made, std::back_inserter(item.caused));
        if (!item.mail) {
            item.record.stage = Stage::served;
            return Next::goOn;
        }
        item.record.stage = item.record.stage == Stage::described ? passed : Stage::filtered;
        if (parts.empty()) continue;
        item.record.failingSince = 0;
        item.parts = std::move(parts);
        return Next::goOnInParts;
    }
    item.record.failingSince = 0;
    return Next::goOn;
}

bool SortMail::mayScan(AcceptedMail& item) const {
    if (!item.scanPlace && around_.antivirus.hasScanners()) item.scanPlace = around_.takeScanPlace(item.holder);
    return item.scanPlace || !around_.antivirus.hasScanners();
}

// A filter that did not come to its end has changed the text. Only the file has one to begin anew with.
SortMail::Next SortMail::restoreText(AcceptedMail& item, const Progress& before, const SenderPersonalData& card) {
    item.mail.reset();
    item.caused.clear();
    if (const Next next = load(item); next != Next::goOn) return next;
    if (std::max(item.record.stage, Stage::described) == before.record.stage) {
        item.record = before.record;
        item.mail->setEnvelope(before.envelope);
        item.mail->fromPersonalData() = card;
    }
    return Next::goOn;
}
// When its time is over they are asked once more, and know it.
SortMail::Next SortMail::waitForFilters(AcceptedMail& item, bool wasLastTry) const {
    if (!isTooOld(item) || !wasLastTry) return Next::whenFiltersWork;
    std::vector<Unserved> unserved;
    for (const Recipient& one : item.mail->getRecipients()) unserved.push_back({one, Obstacle::passing, generalError});
    return waitFor(item, settle(item, std::move(unserved), Obstacle::overdue), Next::whenFiltersWork);
}

// Leaves those on the envelope who are to be tried again.
SortMail::Next SortMail::deliver(AcceptedMail& item) {
    Email& mail = *item.mail;
    Hurry hurry{around_.mailboxIsFree};
    std::vector<Unserved> unserved =
        around_.systems.accounts->deliverLocal(item.record.source, mail, item.caused, &hurry);
    for (const Unserved& one : unserved)
        if (fateOf(one.recipient, one.obstacle, false).isSetAside) return setAside(item, one.reason);
    const bool isBusy = std::ranges::count(unserved, Obstacle::busy, &Unserved::obstacle) > 0;
    // A mailbox here can wait for as long as it takes; mail for others would pile up.
    std::vector<Recipient> waiting = settle(item, std::move(unserved), Obstacle::overdue);
    std::vector<Unserved> notQueued = deliverRemote(mail);
    // A full queue has room again one day: nothing goes back that was never tried.
    const bool isQueueFull = std::ranges::count(notQueued, Obstacle::busy, &Unserved::obstacle) > 0;
    std::ranges::move(settle(item, std::move(notQueued), isQueueFull ? Obstacle::busy : Obstacle::final),
                      std::back_inserter(waiting));
    return waitFor(item, std::move(waiting),
                   isBusy        ? Next::whenMailboxIsFree
                   : isQueueFull ? Next::whenRoom
                                 : Next::later);
}

std::vector<Unserved> SortMail::deliverRemote(Email& mail) const {
    if (mail.getRecipientCount() == 0) return {};
    const EmailPtr wrapped = mail.hasLongLines() ? copyEmail(mail, LongLines::wrapped) : nullptr;
    Email& queued = wrapped ? *wrapped : mail;
    const auto left = [&](Obstacle obstacle, std::string_view reason) {
        std::vector<Unserved> all;
        for (const Recipient& one : queued.getRecipients()) all.push_back({one, obstacle, std::string(reason)});
        return all;
    };
    if (mail.hasLongLines() && !wrapped) return left(Obstacle::passing, generalError);
    switch (around_.outMail.addToQueue(queued)) {
        case OutMail::Queued::yes: break;
        case OutMail::Queued::notNow: return left(Obstacle::passing, generalError);
        case OutMail::Queued::disabled: return left(Obstacle::lasting, "The Outgoing Email service is not enabled.");
        case OutMail::Queued::noRoomYet:
            return left(Obstacle::busy, around_.systems.messages.getText(MessageId::tooBusy));
    }
    return {};
}

// --- When it gets no further ---

milliseconds SortMail::timeHeldUp(AcceptedMail& item) const {
    const platform::FileTime now = platform::now();
    if (item.record.failingSince == 0 || item.record.failingSince > now) item.record.failingSince = now;
    return std::chrono::duration_cast<milliseconds>(std::chrono::nanoseconds(now - item.record.failingSince));
}
// That the server stops is not the message's fault.
bool SortMail::isTooOld(AcceptedMail& item) const {
    const std::chrono::minutes life(around_.outMail.settings().get()->queueLifeMins);
    return !around_.isStopping() && timeHeldUp(item) >= life;
}

// What holds a filter up for minutes each time may be the message itself.
SortMail::Pause SortMail::pauseFor(Next next, AcceptedMail& item, unsigned mailboxesFreed) const {
    switch (next) {
        case Next::whenFiltersWork: return {std::clamp<milliseconds>(timeHeldUp(item) / 2, retryDelay, longDelay)};
        case Next::whenMailboxIsFree:
            return {std::clamp<milliseconds>(timeHeldUp(item) / 2, shortDelay, retryDelay), Pause::End::mailbox,
                    mailboxesFreed};
        case Next::whenScansEnd: return {longDelay, Pause::End::scanPlace};
        default:
            return {std::clamp<milliseconds>(timeHeldUp(item) / 8, retryDelay, longDelay),
                    next == Next::whenRoom ? Pause::End::room : Pause::End::time};
    }
}

std::vector<Recipient> SortMail::settle(AcceptedMail& item, std::vector<Unserved> unserved, Obstacle whenTooOld) const {
    const bool isFirstTry = item.record.failingSince == 0;
    for (Unserved& one : unserved)
        if (one.obstacle != Obstacle::final && isTooOld(item)) one.obstacle = whenTooOld;
    return ovx::settle(*item.mail, unserved, around_.systems, around_.log, item.caused, isFirstTry);
}
SortMail::Next SortMail::waitFor(AcceptedMail& item, std::vector<Recipient> waiting, Next wait) {
    EmailEnvelope envelope = item.mail->getEnvelope();
    envelope.recipients = std::move(waiting);
    item.mail->setEnvelope(std::move(envelope));
    if (hasRecipients(*item.mail)) return wait;
    item.record.stage = Stage::served;
    return Next::goOn;
}

// --- Into the spool ---

void SortMail::makeNoteSafe(AcceptedMail& item) const {
    if (const std::string file = std::exchange(item.notedIn, {}); !file.empty())
        (void)around_.spool.makeNotesSafe(file).cause();  // without it the worst is that the message comes twice
}

bool SortMail::saveCaused(AcceptedMail& item) {
    if (item.caused.empty()) return true;
    if (SharedPlaces::isAccount(item.holder))
        for (const EmailPtr& mail : item.caused) mail->setHolder(item.holder);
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
    if (!places) {
        tellTrouble(item, "Save Accepted Email", places.cause().text());
        return false;
    }
    generated_ = record.generated;
    for (std::size_t i = places->size(); i-- > 0;)
        open_.push_back({std::move((*places)[i]), std::move(item.caused[i]), record});
    item.caused.clear();
    return true;
}

// From here on each part has a life of its own. To mailing lists all are one message, which nobody is to get twice.
bool SortMail::saveParts(AcceptedMail& item) {
    std::vector<EmailPtr> all = std::move(item.parts);
    all.push_back(std::move(item.mail));
    std::vector<EmailAddress> originalRecipients;
    for (const EmailPtr& part : all)
        originalRecipients.insert(originalRecipients.end(), part->getRecipients().begin(), part->getRecipients().end());
    std::vector<AcceptedMailSpool::Item> items;
    for (const EmailPtr& part : all) {
        EmailEnvelope envelope = part->getEnvelope();
        envelope.originalRecipients = originalRecipients;
        part->setEnvelope(std::move(envelope));
        items.push_back({part.get(), &item.record});
    }
    makeNoteSafe(item);
    auto places = around_.spool.divide(item.place, items);
    if (!places) {
        tellTrouble(item, "Save Accepted Email", places.cause().text());
        item.mail = std::move(all.back());
        all.pop_back();
        item.parts = std::move(all);
        return false;
    }
    for (std::size_t i = 0; i < all.size(); ++i)
        open_.push_back(
            {.place = std::move((*places)[i]), .mail = std::move(all[i]), .record = item.record, .room = item.room});
    return true;
}

// Updates its file, so that nothing is done twice. While the disk refuses that, the message stays in memory.
void SortMail::save(AcceptedMail& item, const std::optional<Progress>& inFile) {
    if (item.mail && item.mail->isReadable() && inFile != Progress{item.record, item.mail->getEnvelope()}) {
        makeNoteSafe(item);
        if (const auto saved = around_.spool.replace(item.place, *item.mail, item.record); !saved)
            return tellTrouble(item, "Save Accepted Email", saved.cause().text());
    }
    if (item.mail)
        item.room = around_.systems.accounts->keepPromisedRoom(item.mail->getRecipients(),
                                                               std::int64_t(item.mail->getSizeKB()));
    item.mail.reset();
}

}  // namespace ovx
