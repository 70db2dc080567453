#include "delivery/outgoing/queued_mail.h"

#include <algorithm>
#include <numeric>
#include <random>
#include <ranges>

#include "core/files/shared_flush.h"
#include "core/text/strings.h"
#include "core/time/date_time.h"
#include "message/email_troubles.h"
#include "platform/files.h"
namespace ovx {
namespace {
std::string makeFileName(unsigned sequence, platform::FileTime time) {
    static thread_local std::minstd_rand random{std::random_device{}()};
    return uintToString(sequence) + "_" + DateTime::fromFileTime(time).toText() + "_" +
           uintToString(std::uniform_int_distribution<unsigned>(0, 999999)(random)) + ".ini";
}
platform::Done writeText(const Email& mail, std::string_view firstField, const std::string& path) {
    if (firstField.empty()) {
        const platform::Done linked = platform::linkOrCopy(mail.getTempFilePath(), path);
        return linked.isAbsent() ? whyUnreadable(mail) : linked;
    }
    platform::File file(path, platform::File::Open::createNew);
    if (!file.isOpen()) return file.whyNotOpen();
    platform::Done done = file.write(std::string(firstField) + "\r\n");
    if (done && !mail.readText([&](std::string_view piece) { return bool(done = file.write(piece)); }) && done)
        done = whyUnreadable(mail);
    if (!done) (void)platform::removeFile(path);
    return done;
}

// Two spellings of one mailbox are equal.
std::string_view nameOf(const EmailAddress& address) {
    return address.getDomain().empty() ? std::string_view(address.getAddress()) : address.getLocalPart();
}
bool isBefore(const EmailAddress& a, const EmailAddress& b) {
    if (!a.hasDomain(b.getDomain())) return lessNoCase(a.getDomain(), b.getDomain());
    return lessNoCase(nameOf(a), nameOf(b));
}
}  // namespace

// --- Where it comes from

void QueuedMail::take(OutMailStatus status) {
    envelope_ = status;
    warningSent_ = status.warningSent;
    sentTo_ = std::move(status.sentTo);
    givenUp_ = std::move(status.givenUp);
    places_.clear();
    places_.reserve(status.notSentTo.size());
    for (Waiting& one : status.notSentTo) {
        lastTurn_ = std::max(lastTurn_, one.turn);
        isSentOn_ |= !one.address.broughtBy.empty();
        places_.push_back(
            {std::move(one.address),
             {std::move(one.outcome), status.lastSendAttemptTime, status.sendAttemptCount, one.mostTogether, one.turn},
             Stage::waits,
             false,
             places_.size()});
    }
    byAddress_.resize(places_.size());
    std::iota(byAddress_.begin(), byAddress_.end(), 0);
    std::ranges::stable_sort(byAddress_, [this](std::size_t a, std::size_t b) NEEDS_LOCK(lock_) {
        return isBefore(places_[a].address, places_[b].address);
    });
    counts_[std::size_t(Stage::waits)] = places_.size();
}

platform::Done QueuedMail::create(const Email& mail, std::string_view firstField, unsigned sequence,
                                  OutMailHolder sender) {
    OutMailStatus status;
    static_cast<OutMailEnvelope&>(status) = OutMailEnvelope(mail, std::move(sender));
    for (const Recipient& recipient : mail.getRecipients()) status.notSentTo.push_back({recipient, {}});
    const std::string text = status.text();
    const std::scoped_lock hold(lock_);
    take(std::move(status));
    platform::Done done;
    int attempts = 0;
    do {
        fileName_ = makeFileName(sequence, envelope_.queueEntryTime);
        done = writeText(mail, firstField, getBodyPath());
    } while (done.cause().isTaken() && ++attempts < 5);
    if (!done) return done;
    done = platform::File(getSparePath(), platform::File::Open::createEmpty).write(text);
    if (!done) (void)removeFiles();
    return done;
}

QueuedMail::Loaded QueuedMail::load(std::string_view fileName) {
    fileName_ = fileName;
    const auto text = platform::readFile(getStatusPath());
    notLoaded_ = text.cause();
    if (!text) return text.isAbsent() ? Loaded::gone : Loaded::notNow;
    const std::scoped_lock hold(lock_);
    take(OutMailStatus::parse(*text));
    files_ = Files::found;
    notLoaded_ = platform::getFileSize(getBodyPath()).cause();
    if (notLoaded_.isAbsent() || (places_.empty() && sentTo_.empty())) return Loaded::damaged;
    return notLoaded_ ? Loaded::notNow : Loaded::yes;
}

unsigned QueuedMail::getBodySizeKB() const {
    return unsigned((platform::getFileSize(getBodyPath()).value_or(0) + 512) / 1024);
}

// --- An attempt

QueuedMail::Places QueuedMail::find(std::string_view domain) const {
    const auto domainOf = [this](std::size_t place) NEEDS_LOCK(lock_) { return places_[place].address.getDomain(); };
    Places found = whoWait(std::ranges::equal_range(byAddress_, domain, LessNoCase(), domainOf));
    std::ranges::sort(found);  // as the message names them
    return found;
}
QueuedMail::Places QueuedMail::find(const EmailAddress& recipient) const {
    const auto addressOf = [this](std::size_t place)
                               NEEDS_LOCK(lock_) -> const EmailAddress& { return places_[place].address; };
    return whoWait(std::ranges::equal_range(byAddress_, recipient, isBefore, addressOf));
}
QueuedMail::Places QueuedMail::whoWait(std::span<const std::size_t> places) const {
    Places found;
    for (const std::size_t place : places)
        if (places_[place].stage == Stage::waits) found.push_back(place);
    return found;
}
void QueuedMail::move(Place& place, Stage to) {
    --counts_[std::size_t(place.stage)];
    ++counts_[std::size_t(to)];
    place.stage = to;
}

QueuedMail::Attempt QueuedMail::beginAttempt(const std::vector<std::string>& domains) {
    Attempt attempt;
    const platform::FileTime now = platform::now();
    const std::scoped_lock hold(lock_);
    for (const std::string& domain : domains)
        for (const std::size_t place : find(domain)) {
            Known& known = places_[place].known;
            if (known.outcome.isRefusedForGood()) continue;
            attempt.isRepeated &= known.attempts > 0;
            attempt.mostTogether = std::min(attempt.mostTogether, known.mostTogether);
            attempt.before.emplace_back(place, known);
            places_[place].isAskedFor = true;
            known.outcome = RecipientOutcome::remembered(known.outcome.text.str());
            known.lastAttempt = now;
            ++known.attempts;
            isChanged_ = true;
        }
    std::ranges::stable_sort(attempt.before, Known::isAskedFirst, &std::pair<std::size_t, Known>::second);
    for (const auto& one : attempt.before) attempt.recipients.push_back(places_[one.first].address);
    return attempt;
}
QueuedMail::Left QueuedMail::endAttempt(const Attempt& attempt, bool isCutShort) {
    Left left;
    const std::scoped_lock hold(lock_);
    for (const auto& [number, before] : attempt.before) {
        Place& place = places_[number];
        place.isAskedFor = false;
        if (place.stage != Stage::waits) continue;
        if (isCutShort) {
            const unsigned turn = place.known.turn;
            place.known = before;
            place.known.turn = turn;
            isChanged_ = true;
        }
        (place.known.outcome.isRefusedForGood() ? left.refused : left.waiting) = true;
    }
    isChanged_ |= left.refused;  // the files say so only now, see `status`
    const auto isHere = [](const Place& place) { return place.stage != Stage::left; };
    if (isSentOn_)
        left.holders =
            holdersOf(places_ | std::views::filter(isHere) | std::views::transform(&Place::address), envelope_.sender);
    return left;
}

// Where an address stands twice a delivery serves one of them; what is said of it counts for both.
void QueuedMail::note(const EmailAddress& recipient, const RecipientOutcome& word) {
    const std::scoped_lock hold(lock_);
    for (const std::size_t place : find(recipient)) places_[place].known.outcome.merge(word);
    isChanged_ = true;
}
void QueuedMail::noteMostTogether(const std::vector<EmailAddress>& recipients, unsigned most) {
    const std::scoped_lock hold(lock_);
    for (const EmailAddress& recipient : recipients)
        for (const std::size_t place : find(recipient)) places_[place].known.mostTogether = most;
    isChanged_ = true;
}
void QueuedMail::noteAskedLast(const EmailAddress& recipient) {
    const std::scoped_lock hold(lock_);
    ++lastTurn_;
    for (const std::size_t place : find(recipient)) places_[place].known.turn = lastTurn_;
    isChanged_ = true;
}
void QueuedMail::noteServed(const std::vector<EmailAddress>& recipients, bool kept) {
    const std::scoped_lock hold(lock_);
    std::string lines;
    for (const EmailAddress& recipient : recipients) {
        const Places found = find(recipient);
        if (found.empty()) continue;
        Place& place = places_[found.front()];
        move(place, Stage::left);
        lines += OutMailStatus::servedLine(place.inFile);
        if (place.address.concernsSender) sentTo_.push_back(place.address);
        // Once one member of a mailing list has it, it goes back to nobody.
        if (!place.address.isMember || std::exchange(memberHasIt_, true)) continue;
        for (Place& other : places_)
            if (other.address.isMember) other.address.sentOnBy.clear();
    }
    // The queue does the same in the end, and looks whether it worked.
    if (count(Stage::left) == places_.size() && (!kept || sentTo_.empty()))
        (void)removeFiles();
    else if (files_ != Files::removed)
        (void)append(lines);
}

// --- Who is given up

std::vector<QueuedMail::Waiting> QueuedMail::giveUp(GivenUp who) {
    const std::scoped_lock hold(lock_);
    std::vector<Waiting> givenUp;
    for (Place& place : places_) {
        if (place.stage != Stage::waits) continue;
        if (who == GivenUp::refused && (place.isAskedFor || !place.known.outcome.isRefusedForGood())) continue;
        move(place, Stage::isGivenUp);
        givenUp.push_back({place.address, place.known.outcome});
    }
    return givenUp;
}
// Who has it back from one of them does not get it once more.
void QueuedMail::endGivingUp(bool isSafe) {
    const std::scoped_lock hold(lock_);
    NameList owners;
    for (Place& place : places_) {
        if (place.stage != Stage::isGivenUp) continue;
        move(place, isSafe ? Stage::left : Stage::waits);
        if (isSafe) owners.addAll(place.address.sentOnBy);
        isChanged_ = true;
    }
    if (owners.empty()) return;
    for (Place& place : places_)
        if (place.stage == Stage::waits) place.address.forgetOwners(owners);
}

void QueuedMail::noteGivenUp(const std::vector<Waiting>& who) {
    const std::scoped_lock hold(lock_);
    std::ranges::copy_if(who, std::back_inserter(givenUp_),
                         [](const Waiting& one) { return one.address.concernsSender; });
    isChanged_ = true;
}

OutMailStatus QueuedMail::getStatus() const {
    const std::scoped_lock hold(lock_);
    return status(Stage::waits);
}
std::vector<QueuedMail::Waiting> QueuedMail::getWaiting(const std::vector<EmailAddress>& recipients) const {
    const std::scoped_lock hold(lock_);
    std::vector<Waiting> waiting;
    for (const EmailAddress& recipient : recipients)
        if (const Places found = find(recipient); !found.empty())
            waiting.push_back({places_[found.front()].address, places_[found.front()].known.outcome});
    return waiting;
}
std::vector<QueuedMail::Waiting> QueuedMail::getPutOff() const {
    const std::scoped_lock hold(lock_);
    std::vector<Waiting> putOff;
    for (const Place& place : places_)
        if (place.stage == Stage::waits && !place.isAskedFor && place.known.lastAttempt != 0 &&
            place.address.concernsSender)
            putOff.push_back({place.address, place.known.outcome});
    return putOff;
}
bool QueuedMail::hasWaiting() const {
    const std::scoped_lock hold(lock_);
    return count(Stage::waits) > 0;
}
bool QueuedMail::isServed() const {
    const std::scoped_lock hold(lock_);
    return count(Stage::left) == places_.size();
}

// --- The files

platform::Done QueuedMail::makeSafe(SharedFlush& folderFlush, std::chrono::milliseconds patience) {
    std::unique_lock hold(lock_);
    settled_.wait_for(hold, patience, [this]() NEEDS_LOCK(lock_) { return files_ != Files::spare; });
    if (files_ == Files::removed) return {};
    platform::Done done = files_ == Files::spare ? useSpare() : platform::Done();
    hold.unlock();
    if (done) done = folderFlush.flush(folder_);
    if (!done) (void)remove();
    return done;
}
// The text first: nobody finds a status and half a message.
platform::Done QueuedMail::flushText() {
    if (files_ != Files::spare) return {};
    platform::File text(getBodyPath(), platform::File::Open::read);
    return text.isOpen() ? text.flush() : text.whyNotOpen();
}
platform::Done QueuedMail::useSpare() {
    if (const platform::Done flushed = flushText(); !flushed) return flushed;
    platform::File spare(getSparePath(), platform::File::Open::read);
    platform::Done done = spare.isOpen() ? spare.flush() : spare.whyNotOpen();
    spare.close();
    if (done) done = platform::renameOver(getSparePath(), getStatusPath());
    if (done) files_ = Files::own;
    return done;
}

void QueuedMail::noteWarning() {
    const std::scoped_lock hold(lock_);
    warningSent_ = isChanged_ = true;
}
void QueuedMail::forgetServed() {
    const std::scoped_lock hold(lock_);
    sentTo_.clear();
    isChanged_ = true;
}
platform::Done QueuedMail::save() {
    const std::scoped_lock hold(lock_);
    return saysAll() ? platform::Done() : write();
}
bool QueuedMail::isSaved() const {
    const std::scoped_lock hold(lock_);
    return saysAll();
}
platform::Done QueuedMail::write() {
    if (fileName_.empty()) return platform::Cause::absent();
    if (const platform::Done flushed = flushText(); !flushed) return flushed;
    const platform::Done saved = platform::replaceFile(getStatusPath(), status(Stage::isGivenUp).text()).cause();
    if (saved) {
        std::size_t next = 0;
        for (Place& place : places_)
            if (place.stage != Stage::left) place.inFile = next++;
        isChanged_ = false;
        if (std::exchange(files_, Files::own) == Files::spare) (void)platform::removeFile(getSparePath());
    }
    settled_.notify_all();
    return saved;
}
platform::Done QueuedMail::append(std::string_view lines) {
    if (files_ == Files::own) {
        platform::File file(getStatusPath(), platform::File::Open::write);
        if (file.isOpen() && file.write(lines) && file.flushData()) return {};
        files_ = Files::found;  // half a line may stand at its end
    }
    isChanged_ = true;
    const platform::Done saved = write();
    return saved ? platform::flushFolder(folder_) : saved;  // or a power cut would send it to them again
}
// With all who wait, and up to this stage.
OutMailStatus QueuedMail::status(Stage last) const {
    OutMailStatus status;
    static_cast<OutMailEnvelope&>(status) = envelope_;
    status.warningSent = warningSent_;
    status.sentTo = sentTo_;
    status.givenUp = givenUp_;
    bool isAnyUntried = false;
    for (const Place& place : places_) {
        if (place.stage > last) continue;
        const Known& known = place.known;
        const bool isFirst = status.notSentTo.empty();
        // Where he is still asked for, another host may take what this one has refused for good.
        const bool isOpen = last == Stage::isGivenUp && place.isAskedFor && known.outcome.isRefusedForGood();
        status.notSentTo.push_back(
            {place.address, isOpen ? RecipientOutcome() : known.outcome, known.mostTogether, known.turn});
        isAnyUntried |= known.lastAttempt == 0;
        status.lastSendAttemptTime = std::max(status.lastSendAttemptTime, known.lastAttempt);
        status.sendAttemptCount = isFirst ? known.attempts : std::min(status.sendAttemptCount, known.attempts);
    }
    if (isAnyUntried) status.lastSendAttemptTime = 0;
    return status;
}

// The status goes first: without it nobody takes the message up again.
platform::Done QueuedMail::removeFiles() {
    if (const auto removed = platform::removeFile(getStatusPath()); !removed && !removed.isAbsent()) return removed;
    if (std::exchange(files_, Files::removed) == Files::spare) (void)platform::removeFile(getSparePath());
    settled_.notify_all();
    (void)platform::removeFile(getBodyPath());
    return {};
}
platform::Done QueuedMail::remove() {
    const std::scoped_lock hold(lock_);
    return removeFiles();
}
bool QueuedMail::isRemoved() const {
    const std::scoped_lock hold(lock_);
    return files_ == Files::removed;
}
void QueuedMail::setAside() const {
    (void)platform::renameOver(getBodyPath(), getStatusPath() + ".damaged.txt");
    (void)platform::renameOver(getStatusPath(), getStatusPath() + ".damaged");
}

}  // namespace ovx
