// What the thread of the outgoing queue does, one thing after the other: it takes back a delivery that has ended, reads
// the folder when that has failed, or carries out what is due. Whoever decides about a message has a claim on it, which
// ends when the message is put back or removed.
#include <algorithm>
#include <map>
#include <tuple>

#include "core/jobs/shared_places.h"
#include "delivery/out_mail.h"
namespace ovx {
namespace {
// The clock of the day may be set or the machine may sleep: look now and then.
constexpr std::chrono::minutes longestWait(10);

// How long others wait for the place of a delivery that waits for its host. One that has not said a word is likely
// never to say one. With less patience newcomers would soon have all connections, and cut off hosts that take seconds.
constexpr std::chrono::milliseconds patienceWithHost(3000), patienceWithSilence(1000);
constexpr unsigned mostAside = 200;

std::string describe(const QueuedMail& mail) {
    const OutMailStatus status = mail.getStatus();
    std::string to;
    for (const OutMailStatus::Waiting& waiting : status.notSentTo)
        to.append(to.empty() ? "" : ";").append(waiting.address.getAddress());
    return "From=" + status.from.getAddress() + ", To=" + to;
}
}  // namespace

void OutMail::work() {
    Lock hold(lock_);
    while (!isStopping_) {
        if (std::list<Transfer> ended = takeEnded(); !ended.empty()) {
            hold.unlock();
            takeBack(ended.front());
            hold.lock();
            continue;
        }
        if (loadIsDue_ && *loadIsDue_ <= platform::now()) {
            hold.unlock();
            loadQueue();
            hold.lock();
            continue;
        }
        const auto settings = this->settings().get();
        std::optional<platform::FileTime> due = loadIsDue_;
        std::chrono::nanoseconds pause = longestWait;
        if (!due && settings->enabled && !isPaused_) {
            const bool mayStart = placesTaken() < settings->mostConnections();
            queue_.keepHeldUp(transfers_.size() >= mostConnected());
            if (const auto choice = queue_.selectNext(platform::now(), mayStart)) {
                hold.unlock();
                carryOut(*choice);
                hold.lock();
                continue;
            }
            due = queue_.nextDue();
            if (queue_.isPlaceMissing()) pause = makeRoom();
        }
        if (due) pause = std::min(pause, std::chrono::nanoseconds(*due - platform::now()));
        wake_.wait_for(hold, pause);
    }
}

unsigned OutMail::placesTaken() const {
    return unsigned(std::ranges::count(transfers_, Stage::hasPlace, &Transfer::stage));
}
unsigned OutMail::mostConnected() const { return mostAside + settings().get()->mostConnections(); }

// Deliveries that have waited long enough for their hosts let others use their places. Answers when the next one will.
std::chrono::milliseconds OutMail::makeRoom() {
    const unsigned aside = unsigned(transfers_.size()) - placesTaken();
    if (aside >= mostConnected()) return endSlowestLookUp();
    std::chrono::milliseconds soonest = longestWait;
    for (Transfer& transfer : transfers_) {
        if (transfer.stage != Stage::hasPlace) continue;
        const bool hasHeard = transfer.job->getBytesReceived() > 0;
        const auto left = (hasHeard ? patienceWithHost : patienceWithSilence) - transfer.job->getWaitingTime();
        soonest = std::min(soonest, std::max(left, std::chrono::milliseconds(0)));
        if (left > left.zero()) continue;
        transfer.stage = Stage::isAside;
        queue_.stepAside(transfer.start);
        break;
    }
    return soonest;
}
// There are more than can have connections, so the others wait for name servers.
std::chrono::milliseconds OutMail::endSlowestLookUp() {
    const auto waits = [](const Transfer& one) {
        return one.host ? std::chrono::milliseconds(0) : one.job->getWaitingTime();
    };
    Transfer& slowest = *std::ranges::max_element(transfers_, {}, waits);
    if (const auto left = patienceWithHost - waits(slowest); left > left.zero()) return left;
    slowest.job->requestCancel();
    return longestWait;  // it ends at any moment
}

// When even those who wait for their hosts are too many, one gives up whose host, by whatever names, or whose customer
// has by far more connections than the newcomer's: one of a customer with more than a third of all if there is such a
// one, and where host and customer together have the most the one that has waited longest. Not for one more of its own,
// or none would come to its end: that one waits until there is room. And nobody takes from a customer who has less than
// he, however many silent hosts he finds.
bool OutMail::mayConnect(Transfer& transfer, const IPAddress& host) {
    const Lock hold(lock_);
    const auto connected = std::ranges::count_if(transfers_, [](const Transfer& one) { return one.host.has_value(); });
    if (transfer.host || unsigned(connected) < mostConnected()) {
        transfer.host = host;
        return true;
    }
    ByClient<unsigned> connections;
    std::map<std::string, unsigned> ofParty;
    for (const Transfer& one : transfers_)
        if (one.host) ++connections[*one.host], ++ofParty[one.party];
    const unsigned ownHost = connections[host], own = ofParty[transfer.party];
    const auto claim = [&](const Transfer& one) {
        const bool mayEnd = one.host && one.stage == Stage::isAside && !one.job->awaitsVerdict() &&
                            ofParty[one.party] >= own &&
                            (connections[*one.host] >= SharedPlaces::byFar * ownHost ||
                             ofParty[one.party] >= SharedPlaces::byFar * own);
        const unsigned held = mayEnd ? ofParty[one.party] : 0, atHost = mayEnd ? connections[*one.host] : 0;
        return std::tuple(mayEnd, held * 3 > connected ? held : 0, atHost + held, one.job->getWaitingTime());
    };
    Transfer& leaving = *std::ranges::max_element(transfers_, {}, claim);
    if (!std::get<0>(claim(leaving))) {
        holdUp(transfer);
        return false;
    }
    if (connections[*leaving.host] > 1)
        holdUp(leaving);
    else
        leaving.job->requestCancel();  // it has had its turn
    leaving.host.reset();
    transfer.host = host;
    return true;
}
void OutMail::holdUp(Transfer& transfer) {
    queue_.holdUp(transfer.start);
    interrupt(transfer);
}

std::list<OutMail::Transfer> OutMail::takeEnded() {
    std::list<Transfer> taken;
    const auto ended =
        std::ranges::find_if(transfers_, [](const Transfer& one) { return one.stage >= Stage::hasEnded; });
    if (ended != transfers_.end()) taken.splice(taken.end(), transfers_, ended);
    return taken;
}
void OutMail::takeBack(Transfer& ended) {
    const QueuedMail::Left left = endTransfer(ended);
    const OutMailQueue::Number number = ended.start.first;
    const bool isCutShort = ended.stage != Stage::hasEnded;
    {
        const Lock hold(lock_);
        queue_.end(ended.start, left, isCutShort, platform::now());
    }
    if (!isCutShort || !left.waiting) settleIfQuiet(number, ended.mail);
    Lock hold(lock_);
    if (!queue_.mayClose(number)) return;
    hold.unlock();
    (void)ended.mail->save();
    hold.lock();
    queue_.close(number);
}

void OutMail::carryOut(const OutMailQueue::Choice& choice) {
    using Action = OutMailQueue::Action;
    const QueuedMailPtr mail = open(choice);
    if (!mail) return;
    ClaimedOutMail claimed{choice.number, mail, choice.limits};
    switch (choice.action) {
        case Action::start: return startTransfer(choice, mail);
        case Action::warn: return tellSender(OutMailNotice::delay, std::move(claimed));
        case Action::fail: return giveUp(QueuedMail::GivenUp::everybody, std::move(claimed));
        case Action::read: return putBack(claimed);
        case Action::tell:
        case Action::finish: return settle(std::move(claimed));
    }
}

// Null when it must wait, is damaged or was taken away.
QueuedMailPtr OutMail::open(const OutMailQueue::Choice& choice) {
    using Loaded = QueuedMail::Loaded;
    QueuedMailPtr mail = choice.mail;
    Loaded loaded = Loaded::yes;
    if (!mail)
        loaded = load(*(mail = std::make_shared<QueuedMail>(queueFolder())), choice.fileName, choice.isLate);
    else if (mail->isRemoved())  // its sender keeps it
        loaded = Loaded::gone;
    const Lock hold(lock_);
    if (loaded == Loaded::yes) {
        queue_.keepOpen(choice.number, mail);
        return mail;
    }
    queue_.undo(choice);
    if (loaded == Loaded::notNow)
        queue_.delay(choice.number, platform::now() + retryDelay);
    else
        queue_.remove(choice.number);
    return nullptr;
}
QueuedMail::Loaded OutMail::load(QueuedMail& mail, const std::string& fileName, bool isKnown) const {
    const QueuedMail::Loaded loaded = mail.load(fileName);
    if (loaded == QueuedMail::Loaded::notNow && !isKnown) logTrouble("Load Email", fileName, mail.whyNotLoaded());
    if (loaded == QueuedMail::Loaded::damaged) {
        mail.setAside();
        log().logResult("Set Aside Damaged Email", fileName + ", " + describe(mail), false);
    }
    return loaded;
}

void OutMail::startTransfer(const OutMailQueue::Choice& choice, const QueuedMailPtr& mail) {
    std::list<Transfer> made(1);
    Transfer& transfer = made.front();
    transfer.mail = mail;
    transfer.start = choice.start;
    transfer.party = choice.party;
    transfer.attempt = mail->beginAttempt(choice.domains);
    const auto ended = [this, &transfer] {
        const Lock hold(lock_);
        transfer.stage = transfer.stage == Stage::isLeaving ? Stage::wasCutShort : Stage::hasEnded;
        wake_.notify_all();
    };
    const bool hasWork = !transfer.attempt.recipients.empty();
    if (hasWork) {
        logStep(*mail, "Start transfer.");
        transfer.job = PoolJob(makeTransfer_(
            {.systems = systems(),
             .settings = choice.settings,
             .heloName = systems().general.get()->primaryDomain,
             .log = log(),
             .failureLog = Logging(failureLog_, systems().messages),
             .mail = mail,
             .recipients = transfer.attempt.recipients,
             .isRepeated = transfer.attempt.isRepeated,
             .mostTogether = transfer.attempt.mostTogether,
             .ended = ended,
             .mayConnect = [this, &transfer](const IPAddress& host) { return mayConnect(transfer, host); }}));
        const Lock hold(lock_);
        if (transfer.job->start()) return transfers_.splice(transfers_.end(), made);
    }
    const QueuedMail::Left left = mail->endAttempt(transfer.attempt, true);
    {
        const Lock hold(lock_);
        queue_.end(choice.start, left, true, platform::now());
        if (hasWork) return queue_.delay(choice.number, platform::now() + retryDelay);
    }
    settleIfQuiet(choice.number, mail);
}

void OutMail::settleIfQuiet(OutMailQueue::Number number, const QueuedMailPtr& mail) {
    Lock hold(lock_);
    const auto limits = queue_.claim(number);
    hold.unlock();
    if (limits) settle({number, mail, *limits});
}
// Who was refused is not asked for again and again until the others have the mail.
void OutMail::settle(ClaimedOutMail claimed) {
    claimed.mail->isServed() ? finish(claimed) : giveUp(QueuedMail::GivenUp::refused, std::move(claimed));
}

// --- Where it goes from here ---

void OutMail::finish(const ClaimedOutMail& done) {
    if (settings().get()->useSendTransmissionConfirmation && !done.mail->getStatus().sentTo.empty())
        tellSender(OutMailNotice::success, done);
    else
        remove(done);
}
void OutMail::remove(const ClaimedOutMail& done) {
    const platform::Done removed = done.mail->remove();
    if (!removed) {
        logTrouble("Remove Email", done.mail->getFileName(), removed.cause());
        done.mail->forgetServed();  // it has been confirmed
        return putBackForLater(done, OutMailQueue::Action::finish);
    }
    Lock hold(lock_);
    queue_.remove(done.number);
    hold.unlock();
    roomBell_();
}

void OutMail::putBack(const ClaimedOutMail& waiting, platform::FileTime notBefore) {
    const auto& [number, mail, limits] = waiting;
    Lock hold(lock_);
    const bool isQuiet = queue_.isQuiet(number);
    hold.unlock();
    const platform::Done saved = mail->save();
    if (!saved) logTrouble("Save Email", mail->getFileName(), saved.cause());
    if (isQuiet) {
        OutMailQueueEntry entry(*mail);
        if (!saved) entry.mail = mail;
        if (notBefore != 0) entry.hasRefused = false;  // they are tried again with the others
        entry.notBefore = notBefore;
        hold.lock();
        mail->isRemoved() ? queue_.remove(number) : queue_.renew(number, std::move(entry));
        return wake_.notify_all();
    }
    hold.lock();
    queue_.release(number);
    wake_.notify_all();
    hold.unlock();
    settleIfQuiet(number, mail);
}
void OutMail::putBackForLater(const ClaimedOutMail& waiting, OutMailQueue::Action undone) {
    const Lock hold(lock_);
    queue_.release(waiting.number, undone);
    queue_.delay(waiting.number, platform::now() + retryDelay);
    wake_.notify_all();
}

}  // namespace ovx
