#include "delivery/sorter.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "accounts/accounts.h"
#include "accounts/registry/registry.h"
#include "core/text/strings.h"
#include "platform/clock.h"
#include "platform/random.h"
#include "store/account_control.h"
#include "store/hurry.h"
namespace ovx {
namespace {
constexpr unsigned mostJobs = 100, mostRepeatingJobs = 50;  // the rest is for what comes in
constexpr unsigned mostScans = 40, mostScansOfOne = 10;     // the rest is for what needs none
constexpr unsigned oftenCutShort = 9;
constexpr std::chrono::milliseconds sortingStopLimit = std::chrono::hours(1);
using End = SortMail::Pause::End;
}  // namespace

class Sorter::Thread : public SingleThreadByPool {
public:
    Thread(ThreadPool& pool, Sorter& sorter) : SingleThreadByPool(pool), sorter_(sorter) {}

private:
    void run() override { sorter_.work(); }
    Sorter& sorter_;
};

// What mailboxes and the outgoing queue ring when they have room, which may be after the sorter has gone.
struct Sorter::Bell {
    explicit Bell(Sorter& owner) : sorter(&owner) {}
    platform::Mutex lock;  // taken before the sorter's
    Sorter* sorter GUARDED_BY(lock);
    std::atomic<bool> isRoomAwaited{false};  // in the queue, which rings for each mail: most often nobody waits
};

Sorter::Sorter(GenSystems& systems, OutMail& outMail, EmailScanning& antivirus, EmailFiltering& content)
    : Service({"sorter", "Email Sorter", MessageId::anErrorOccurred, MessageId::anErrorOccurred}, systems),
      loops_(systems),
      bell_(std::make_shared<Bell>(*this)),
      around_{.systems = systems,
              .outMail = outMail,
              .antivirus = antivirus,
              .content = content,
              .loops = loops_,
              .spool = spool_,
              .log = log(),
              .reportLoop =
                  [this](MailLoopEvent event) {
                      const Lock hold(lock_);
                      loopEvents_.push_back(std::move(event));
                  },
              .tryLater = [this](AcceptedMail mail, SortMail::Pause pause) { tryLater(std::move(mail), pause); },
              .mailboxIsFree =
                  [bell = bell_] {
                      const Lock hold(bell->lock);
                      if (bell->sorter) bell->sorter->mailboxIsFree();
                  },
              .countMailboxesFreed =
                  [this] {
                      const Lock hold(lock_);
                      return mailboxesFreed_;
                  },
              .takeScanPlace = [this](const std::string& holder) -> AcceptedMail::ScanPlace {
                  const Lock hold(lock_);
                  return hasScanPlace(holder) ? takeScanPlace(holder) : nullptr;
              },
              .isStopping =
                  [this] {
                      const Lock hold(lock_);
                      return isStopping_ || !isInitialised_;
                  },
              .ended = [this] { jobEnded(); }} {
    outMail.setRoomBell([bell = bell_] {
        if (!bell->isRoomAwaited) return;
        const Lock hold(bell->lock);
        if (bell->sorter) bell->sorter->queueHasRoom();
    });
}
Sorter::~Sorter() {
    deinit();
    const Lock hold(bell_->lock);
    bell_->sorter = nullptr;
}

bool Sorter::addEmail(std::string_view source, bool filter, EmailPtr mail) {
    if (!mail) return false;
    {
        Lock hold(lock_);
        while (running_ >= mostJobs && isInitialised_ && !isStopping_) jobEnds_.wait(hold);
        if (running_ >= mostJobs) return false;
        ++running_;
    }
    SortingRecord record{.source = std::string(source), .filter = filter};
    auto places = spool_.add({{mail.get(), &record}});
    const platform::Done noted = places ? mail->getNoteOnceSafe().write() : places.cause();
    if (!noted) {
        around_.log.logError("Accept Email", "From=" + mail->getEnvelopeSender().getAddress(),
                             Status(MessageId::accessFailed, noted.cause()));
        if (places) spool_.remove(std::move(places->front()));
        jobEnded();
        return false;
    }
    AcceptedMail accepted{std::move(places->front()), std::move(mail), std::move(record)};
    accepted.notedIn = accepted.mail->getNoteOnceSafe().path;
    accepted.mail->setNoteOnceSafe({});
    start(std::move(accepted));
    return true;
}

bool Sorter::isTooBusyFor(const Email& mail, const EmailAddress& recipient) {
    const auto registry = around_.systems.accounts->getRegistry();
    const auto to = registry->resolveRecipient(recipient.getLocalPart(), recipient.getDomain());
    Recipient next(recipient);
    if (to.reach == Reach::mailbox && !mail.isSenderTrusted())
        next.broughtBy = joinAddress(to.localUser->name.str(), (*to.domain)->name.str());
    else if (to.reach != Reach::elsewhere && to.reach != Reach::firstServer)
        return false;  // it arrives or waits here, and the others on its envelope go on
    if (around_.outMail.hasRoomFor(mail, next)) return false;
    if (next.broughtBy.empty()) return true;
    // Who keeps a copy has his mail in any case.
    const auto account =
        around_.systems.accounts->openAccount("Sorter", recipient.getLocalPart(), recipient.getDomain(), true);
    Hurry hurry;
    const auto isElsewhere = [&](const EmailAddress& one) { return !around_.systems.accounts->belongsHere(one); };
    return account && std::ranges::any_of((*account)->getOnwardAddresses(&hurry), isElsewhere);
}

std::vector<MailLoopEvent> Sorter::takeLoopEvents() {
    const Lock hold(lock_);
    return std::exchange(loopEvents_, {});
}

// The caller has counted the job.
void Sorter::start(AcceptedMail mail) {
    auto job = makePoolJob<SortMail>(around_, std::move(mail));
    if (!job->start()) {
        tryLater(job->takeBack(), {SortMail::retryDelay});
        return jobEnded();
    }
    const Lock hold(lock_);
    std::erase_if(jobs_, [](const PoolJob<SortMail>& one) { return !one->isRunning(); });
    jobs_.push_back(std::move(job));
}
void Sorter::jobEnded() {
    const Lock hold(lock_);
    --running_;
    jobEnds_.notify_all();
    due_.notify_all();
}

// --- What waits ---

void Sorter::tryLater(AcceptedMail mail, SortMail::Pause pause) {
    mail.scanPlace.reset();
    const Lock hold(lock_);
    if (pause.end == End::scanPlace && hasScanPlace(mail.holder)) pause = {};
    if (pause.end == End::mailbox && pause.mailboxesFreed != mailboxesFreed_) pause = {};
    // Nobody rang while nobody waited, and his place may have come free since he asked: he asks once more.
    if (pause.end == End::room && !bell_->isRoomAwaited.exchange(true)) pause = {};
    waitingFor(pause.end).emplace(platform::steadyNow() + pause.length, std::move(mail));
    due_.notify_all();
}
void Sorter::comeNow(End end, Waiting::iterator mail) {
    auto taken = waitingFor(end).extract(mail);
    taken.key() = platform::steadyNow();
    waitingFor(End::time).insert(std::move(taken));
    due_.notify_all();
}
void Sorter::mailboxIsFree() {
    const Lock hold(lock_);
    ++mailboxesFreed_;
    while (!waitingFor(End::mailbox).empty()) comeNow(End::mailbox, waitingFor(End::mailbox).begin());
}
// One comes for each place. If there is still room when he has his own, the queue says so, and the next one comes.
void Sorter::queueHasRoom() {
    const Lock hold(lock_);
    bell_->isRoomAwaited = !waitingFor(End::room).empty();
    if (bell_->isRoomAwaited) comeNow(End::room, waitingFor(End::room).begin());
}

bool Sorter::hasScanPlace(const std::string& holder) const {
    return scanPlaces_.size() < mostScans && scanPlaces_.count(holder) < mostScansOfOne;
}
AcceptedMail::ScanPlace Sorter::takeScanPlace(const std::string& holder) {
    scanPlaces_.insert(holder);
    return {this, [holder](Sorter* sorter) { sorter->passOnScanPlace(holder); }};
}
void Sorter::passOnScanPlace(const std::string& holder) {
    const Lock hold(lock_);
    scanPlaces_.erase(scanPlaces_.find(holder));
    Waiting& waiting = waitingFor(End::scanPlace);
    const auto next = std::ranges::find_if(
        waiting, [this](const auto& one) NEEDS_LOCK(lock_) { return hasScanPlace(one.second.holder); });
    if (next == waiting.end()) return;
    next->second.scanPlace = takeScanPlace(next->second.holder);
    comeNow(End::scanPlace, next);
}

// A message that was under way at many ends of the process is most likely innocent, but may be why the system kills it.
// Such ones begin at some moment of the next minute, so that the others get through.
void Sorter::readSpool() {
    auto places = spool_.takeAll();
    if (!places) {
        around_.log.logError("Load Accepted Emails", {}, Status(MessageId::accessFailed, places.cause()));
        const Lock hold(lock_);
        spoolIsDue_ = platform::steadyNow() + SortMail::retryDelay;
        return;
    }
    for (AcceptedMailSpool::Place& place : *places) {
        const bool isSuspect = spool_.readHistory(place).cutShort >= oftenCutShort;
        if (isSuspect)
            around_.log.logResult("Route Email", place.name() + ": Often cut short, it begins later.", false);
        AcceptedMail mail{std::move(place)};
        const FileNote note = spool_.readNoteOnceSafe(mail.place);
        if (note.write()) mail.notedIn = note.path;
        if (const auto envelope = spool_.readEnvelope(mail.place))
            mail.room = systems().accounts->keepPromisedRoom(envelope->recipients, spool_.getSizeKb(mail.place));
        tryLater(std::move(mail), {Time(isSuspect ? platform::randomBelow(60'000) : 0)});
    }
}

void Sorter::work() {
    const auto timeOf = [](const Waiting& mails) { return mails.empty() ? Time::max() : mails.begin()->first; };
    Lock hold(lock_);
    while (!isEnding_) {
        Waiting& first = *std::ranges::min_element(waiting_, {}, timeOf);
        const Time due = std::min(timeOf(first), spoolIsDue_.value_or(Time::max()));
        if (due == Time::max() || isStopping_ || running_ >= mostRepeatingJobs) {
            due_.wait(hold);
        } else if (const Time left = due - platform::steadyNow(); left > Time::zero()) {
            due_.wait_for(hold, left);
        } else if (due == spoolIsDue_) {
            spoolIsDue_.reset();
            hold.unlock();
            readSpool();
            hold.lock();
        } else {
            AcceptedMail next = std::move(first.extract(first.begin()).mapped());
            ++running_;
            hold.unlock();
            start(std::move(next));
            hold.lock();
        }
    }
}

// --- The service ---

Status Sorter::init() {
    const std::scoped_lock service(serviceLock_);
    {
        const Lock hold(lock_);
        isInitialised_ = true;
        isStopping_ = false;
        due_.notify_all();
        if (thread_ && thread_->isRunning()) return {};
    }
    readSpool();
    thread_ = makePoolJob<Thread>(systems().pool, *this);
    return thread_->start() ? Status() : Status(MessageId::notEnoughResources);
}
void Sorter::requestStop() {
    const Lock hold(lock_);
    isStopping_ = true;
    jobEnds_.notify_all();
}
void Sorter::deinit() {
    const std::scoped_lock service(serviceLock_);
    {
        const Lock hold(lock_);
        isInitialised_ = false;
        isEnding_ = true;
        jobEnds_.notify_all();
        due_.notify_all();
    }
    if (thread_) thread_->stop(sortingStopLimit);
    thread_ = {};
    std::list<PoolJob<SortMail>> open;
    {
        const Lock hold(lock_);
        open.swap(jobs_);
    }
    for (PoolJob<SortMail>& job : open) job->requestStop();
    for (PoolJob<SortMail>& job : open) job->stop(sortingStopLimit);
    std::array<Waiting, 4> unfinished;  // they are in the spool
    const Lock hold(lock_);
    unfinished.swap(waiting_);
    spoolIsDue_.reset();
    isEnding_ = isStopping_ = false;
}
bool Sorter::isInitialised() const {
    const Lock hold(lock_);
    return isInitialised_;
}

}  // namespace ovx
