// What the thread of the outgoing queue does.
#include <algorithm>
#include <map>
#include <tuple>

#include "accounts/accounts.h"
#include "core/text/strings.h"
#include "delivery/out_mail.h"
#include "delivery/outgoing/recipient_fail_application.h"
#include "message/mail_fate.h"
namespace ovx {
namespace {
// The clock of the day may be set or the machine may sleep: look now and then.
constexpr std::chrono::minutes longestWait(10);

// How long others wait for the place of a delivery that waits for its host. One that has not said a word is likely
// never to say one.
constexpr std::chrono::seconds patienceWithHost(3), patienceWithSilence(1);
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
            ++inProcess_;
            hold.unlock();
            takeBack(std::move(ended));
            hold.lock();
            --inProcess_;
            continue;
        }
        const auto settings = this->settings().get();
        const std::chrono::milliseconds untilRoom = timeUntilRoom(settings->mostConnections());
        const bool mayStart = untilRoom == untilRoom.zero();
        std::optional<platform::FileTime> due = loadIsDue_;
        if (due && *due <= platform::now()) {
            hold.unlock();
            loadQueue();
            hold.lock();
            continue;
        }
        if (!due && settings->enabled && !isPaused_) {
            if (auto choice = queue_.selectNext(platform::now(), mayStart)) {
                ++inProcess_;
                hold.unlock();
                carryOut(std::move(*choice));
                hold.lock();
                --inProcess_;
                continue;
            }
            due = queue_.nextDue(mayStart);
        }
        std::chrono::nanoseconds pause = longestWait;
        if (due) pause = std::min(pause, std::chrono::nanoseconds(*due - platform::now()));
        if (!mayStart) pause = std::min<std::chrono::nanoseconds>(pause, untilRoom);
        if (due || !mayStart)
            wake_.wait_for(hold, pause);
        else
            wake_.wait(hold);
    }
}

// Zero when one more delivery may start; else when one of them will have waited for its host long enough to make room.
std::chrono::milliseconds OutMail::timeUntilRoom(unsigned mostConnections) {
    auto aside = unsigned(std::ranges::count_if(transfers_, &Transfer::isAside));
    unsigned busy = unsigned(transfers_.size()) - aside;
    std::chrono::milliseconds soonest = longestWait;
    for (Transfer& transfer : transfers_) {
        if (busy < mostConnections) return {};
        if (transfer.isAside || aside >= mostAside) continue;
        const bool hasHeard = transfer.job->getBytesReceived() > 0;
        const auto left = (hasHeard ? patienceWithHost : patienceWithSilence) - transfer.job->getWaitingTime();
        soonest = std::min(soonest, std::max(left, std::chrono::milliseconds(1)));
        if (left > left.zero()) continue;
        transfer.isAside = true;
        ++aside;
        --busy;
    }
    if (busy < mostConnections) return {};
    const auto due = queue_.nextDue(true);
    if (aside >= mostAside && due && *due <= platform::now()) makeRoom();
    return soonest;
}
// When even those who wait for their hosts are too many: the host with the most connections, by whatever names, gives
// up the one that has waited longest. Its mail is tried again like any other.
void OutMail::makeRoom() {
    if (std::ranges::any_of(transfers_, &Transfer::givesWay)) return;  // it ends at any moment
    std::map<std::size_t, unsigned> connections;
    for (const Transfer& transfer : transfers_) ++connections[transfer.job->getHostNumber()];
    const auto claim = [&](const Transfer& transfer) {
        const bool mayEnd = transfer.isAside && !transfer.job->awaitsVerdict();
        return std::tuple(mayEnd, connections[transfer.job->getHostNumber()], transfer.job->getWaitingTime());
    };
    Transfer& leaving = *std::ranges::max_element(transfers_, {}, claim);
    leaving.givesWay = std::get<0>(claim(leaving));
    if (leaving.givesWay) leaving.job->requestCancel();
}

std::list<OutMail::Transfer> OutMail::takeEnded() {
    std::list<Transfer> taken;
    const auto ended = std::ranges::find_if(transfers_, &Transfer::hasEnded);
    if (ended == transfers_.end()) return taken;
    taken.splice(taken.end(), transfers_, ended);
    queue_.disconnect(taken.front().destination);
    return taken;
}
void OutMail::takeBack(std::list<Transfer> ended) {
    QueuedMailPtr mail = endTransfer(ended.front());
    if (!mail) return;
    if (mail->isServed()) return finish(std::move(mail));
    if (mail->isRemoved()) return;
    // Who was refused is not asked for again and again until the others have the mail.
    const auto limits = OutMailQueue::computeLimits(*settings().get(), OutMailQueueEntry(*mail));
    auto refused = mail->giveUp(QueuedMail::GivenUp::refused);
    if (refused.empty()) return putBack(std::move(mail));
    giveUp(std::move(mail), std::move(refused), limits);
}

void OutMail::carryOut(OutMailQueue::Choice choice) {
    using Action = OutMailQueue::Action;
    QueuedMailPtr mail = loadMail(std::move(choice.entry));
    if (!mail) return;
    switch (choice.action) {
        case Action::start: return startTransfer(std::move(mail), std::move(choice.destination));
        case Action::warn:
            if (mail->getEnvelope().tellsSender) logStep(*mail, "Send delivery failure warning.");
            return tellSender(OutMailNotice::delay, std::move(mail), choice.limits);
        case Action::fail: {
            auto all = mail->giveUp(QueuedMail::GivenUp::everybody);
            return giveUp(std::move(mail), std::move(all), choice.limits);
        }
        case Action::finish: return finish(std::move(mail));
    }
}

// Null when it must wait, is damaged or was taken away.
QueuedMailPtr OutMail::loadMail(OutMailQueueEntry entry) {
    if (entry.mail) return entry.mail->isRemoved() ? nullptr : entry.mail;  // its sender keeps it
    auto mail = std::make_shared<QueuedMail>(queueFolder());
    switch (mail->load(entry.fileName)) {
        case QueuedMail::Loaded::yes: return mail;
        case QueuedMail::Loaded::gone: break;
        case QueuedMail::Loaded::notNow:
            if (entry.notBefore == 0) logTrouble("Load Email", entry.fileName, mail->whyNotLoaded());
            entry.notBefore = platform::now() + retryDelay;
            add(std::move(entry));
            break;
        case QueuedMail::Loaded::damaged:
            mail->setAside();
            log().logResult("Set Aside Damaged Email", entry.fileName + ", " + describe(*mail), false);
            break;
    }
    return nullptr;
}

void OutMail::startTransfer(QueuedMailPtr mail, std::string destination) {
    std::list<Transfer> made(1);
    Transfer& transfer = made.front();
    transfer.mail = mail;
    transfer.attempt = mail->beginAttempt(mail->getStatus().collectDomains());
    transfer.destination = std::move(destination);
    logStep(*mail, "Start transfer.");
    const auto ended = [this, &transfer] {
        const Lock hold(lock_);
        transfer.hasEnded = true;
        wake_.notify_all();
    };
    transfer.job = PoolJob(makeTransfer_({systems(), settings(), systems().general.get()->primaryDomain, log(),
                                          Logging(failureLog_, systems().messages), mail, ended}));
    {
        const Lock hold(lock_);
        if (transfer.job->start()) {
            queue_.connect(transfer.destination);
            transfers_.splice(transfers_.end(), made);
            return;
        }
    }
    mail->undoAttempt(transfer.attempt);
    putBackForLater(std::move(mail));
}

// --- What others hear of it ---

EmailPtr OutMail::compose(OutMailNotice kind, const QueuedMail& mail, const std::vector<QueuedMail::Waiting>& failed,
                          const OutMailQueue::Limits& limits) const {
    const auto settings = this->settings().get();
    const bool attach = (kind == OutMailNotice::delay && settings->attachOriginalMailToWarningMail) ||
                        (kind == OutMailNotice::failure && settings->attachOriginalMailToFailureMail);
    const auto make = [&](bool attachOriginal) {
        return composeOutMailNotice(kind, mail, failed, limits, attachOriginal, *systems().general.get(),
                                    systems().messages);
    };
    if (kind == OutMailNotice::keepsake) return make(true);
    EmailPtr notice = make(attach);
    return notice || !attach ? std::move(notice) : make(false);
}

void OutMail::tellSender(OutMailNotice kind, QueuedMailPtr mail, const OutMailQueue::Limits& limits) {
    OutMailReturn done{kind, std::move(mail)};
    if (!done.mail->getEnvelope().tellsSender) return othersKnow(std::move(done));
    done.mails.push_back(compose(kind, *done.mail, done.mail->getStatus().notSentTo, limits));
    handOver(std::move(done));
}

void OutMail::giveUp(QueuedMailPtr mail, std::vector<QueuedMail::Waiting> recipients,
                     const OutMailQueue::Limits& limits) {
    const OutMailEnvelope& envelope = mail->getEnvelope();
    const bool mayTell = envelope.tellsSender && settings().get()->useSendFailureMails;
    std::vector<QueuedMail::Waiting> told, kept;
    std::vector<Recipient> returning;
    for (QueuedMail::Waiting& one : recipients) {
        one.address.isBackedUp |= systems().accounts->isBackupDomain(one.address.getDomain());  // older files lack it
        const Fate fate = fateOf(one.address, Obstacle::final, mayTell);
        if (fate.isSetAside) {
            (void)mail->save();
            mail->setAside();
            return log().logResult(
                "Set Aside Email",
                mail->getFileName() + ", To=" + one.address.getAddress() + ": " + one.outcome.text.str(), false);
        }
        if (fate.isKept) kept.push_back(one);
        if (fate.isTold) told.push_back(one);
        if (fate.goesBack) returning.push_back(one.address);
        log().logResult("Process Email",
                        describeFate(envelope.from, {one.address, Obstacle::final, one.outcome.text.str()}, fate),
                        false);
    }
    OutMailReturn done{OutMailNotice::failure, std::move(mail), std::move(recipients)};
    if (!told.empty()) done.mails.push_back(compose(done.kind, *done.mail, told, limits));
    if (!kept.empty()) done.mails.push_back(compose(OutMailNotice::keepsake, *done.mail, kept, limits));
    if (!returning.empty()) done.mails.push_back(composeReturnedMail(*done.mail, returning));
    const bool isLast = !done.mail->hasWaiting();
    logStep(*done.mail, !isLast              ? "Some recipients were refused."
                        : done.mails.empty() ? "Remove from queue."
                                             : "Send delivery failure and remove from queue.");
    handOver(std::move(done));
}

void OutMail::handOver(OutMailReturn mails) {
    if (mails.mails.empty()) return othersKnow(std::move(mails));
    if (!std::ranges::all_of(mails.mails, [](const EmailPtr& one) { return one != nullptr; }))
        return keepForLater(std::move(mails));
    const Lock hold(lock_);
    ++inProcess_;
    mails.run = run_;
    returns_.push_back(std::move(mails));
    returnsSignal_.set();
}
std::vector<OutMailReturn> OutMail::takeReturns() {
    const Lock hold(lock_);
    returnsSignal_.clear();
    return std::exchange(returns_, {});
}
void OutMail::finishReturn(OutMailReturn done, bool isSafe) {
    const std::scoped_lock service(serviceLock_);
    Lock hold(lock_);
    const bool isSameRun = done.run == run_;
    hold.unlock();
    if (isSameRun && isSafe)
        othersKnow(std::move(done));
    else if (isSameRun)
        keepForLater(std::move(done));
    else if (isSafe && done.kind != OutMailNotice::delay && !done.mail->hasWaiting())
        (void)done.mail->remove();  // the queue was read anew and will not find it
    hold.lock();
    --inProcess_;
}

void OutMail::othersKnow(OutMailReturn done) {
    const auto settings = this->settings().get();
    QueuedMailPtr& mail = done.mail;
    switch (done.kind) {
        case OutMailNotice::delay: mail->noteWarning(); return putBack(std::move(mail));
        case OutMailNotice::success: return remove(std::move(mail));
        case OutMailNotice::failure:
        case OutMailNotice::keepsake: break;
    }
    for (const QueuedMail::Waiting& one : done.givenUp) runRecipientFailApplication(*settings, one.address);
    mail->endGivingUp(true);
    mail->isServed() ? finish(std::move(mail)) : putBack(std::move(mail));
}
void OutMail::keepForLater(OutMailReturn undone) {
    undone.mail->endGivingUp(false);
    putBackForLater(std::move(undone.mail), undone.kind == OutMailNotice::success);
}

// --- Where it goes from here ---

void OutMail::finish(QueuedMailPtr mail) {
    if (settings().get()->useSendTransmissionConfirmation && !mail->getStatus().sentTo.empty())
        tellSender(OutMailNotice::success, std::move(mail));
    else
        remove(std::move(mail));
}
void OutMail::remove(QueuedMailPtr mail) {
    const platform::Done removed = mail->remove();
    if (removed) return;
    logTrouble("Remove Email", mail->getFileName(), removed.cause());
    mail->forgetServed();  // it has been confirmed
    putBackForLater(std::move(mail), true);
}

void OutMail::putBack(QueuedMailPtr mail) {
    OutMailQueueEntry entry(*mail);
    if (const platform::Done saved = mail->save(); !saved) {
        logTrouble("Save Email", mail->getFileName(), saved.cause());
        entry.mail = std::move(mail);
    }
    add(std::move(entry));
}
void OutMail::putBackForLater(QueuedMailPtr mail, bool isDone) {
    OutMailQueueEntry entry(*mail);
    entry.isDone |= isDone;
    entry.mail = std::move(mail);
    entry.notBefore = platform::now() + retryDelay;
    add(std::move(entry));
}
void OutMail::add(OutMailQueueEntry entry) {
    const Lock hold(lock_);
    queue_.add(std::move(entry));
    wake_.notify_all();
}

}  // namespace ovx
