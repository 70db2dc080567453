#include "delivery/sorter.h"

#include <algorithm>
#include <utility>

#include "platform/clock.h"
namespace ovx {
namespace {
constexpr unsigned mostJobs = 100, mostRepeatingJobs = 50;  // the rest is for what comes in
constexpr std::chrono::minutes retryDelay{1};
constexpr std::chrono::milliseconds stopLimit = std::chrono::hours(1);
}  // namespace

class Sorter::Thread : public SingleThreadByPool {
public:
    Thread(ThreadPool& pool, Sorter& sorter) : SingleThreadByPool(pool), sorter_(sorter) {}

private:
    void run() override { sorter_.work(); }
    Sorter& sorter_;
};

Sorter::Sorter(GenSystems& systems, OutMail& outMail, EmailScanning& antivirus, EmailFiltering& content)
    : Service({"sorter", "Email Sorter", MessageId::anErrorOccurred, MessageId::anErrorOccurred}, systems),
      loops_(systems),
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
              .tryLater =
                  [this](AcceptedMail mail) {
                      const Lock hold(lock_);
                      waiting_.emplace(platform::steadyNow() + retryDelay, std::move(mail));
                      due_.notify_all();
                  },
              .ended = [this] { jobEnded(); },
              .suspectsTurn = suspectsTurn_} {}
Sorter::~Sorter() { deinit(); }

bool Sorter::addEmail(std::string_view source, bool filter, EmailPtr mail) {
    if (!mail) return false;
    {
        Lock hold(lock_);
        jobEnds_.wait(hold, [&] { return running_ < mostJobs || !isInitialised_ || isStopping_; });
        if (running_ >= mostJobs) return false;
        ++running_;
    }
    AcceptedMail accepted;
    accepted.record.source = source;
    accepted.record.filter = filter;
    auto places = spool_.add({{mail.get(), &accepted.record, true}});
    if (places.empty()) {
        log().logError("Accept Email", "From=" + mail->getEnvelopeSender().getAddress(), MessageId::accessFailed);
        jobEnded();
        return false;
    }
    accepted.place = std::move(places.front());
    accepted.mail = std::move(mail);
    accepted.hasBegun = accepted.isSaved = true;
    start(std::move(accepted));
    return true;
}

std::vector<MailLoopEvent> Sorter::takeLoopEvents() {
    const Lock hold(lock_);
    return std::exchange(loopEvents_, {});
}

// The caller has counted the job.
void Sorter::start(AcceptedMail mail) {
    auto job = makePoolJob<SortMail>(around_, std::move(mail));
    if (!job->start()) {
        around_.tryLater(job->takeBack());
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

void Sorter::work() {
    Lock hold(lock_);
    while (!isEnding_) {
        if (waiting_.empty() || isStopping_ || running_ >= mostRepeatingJobs) {
            due_.wait(hold);
            continue;
        }
        const Time left = waiting_.begin()->first - platform::steadyNow();
        if (left > Time::zero()) {
            due_.wait_for(hold, left);
            continue;
        }
        AcceptedMail next = std::move(waiting_.extract(waiting_.begin()).mapped());
        ++running_;
        hold.unlock();
        start(std::move(next));
        hold.lock();
    }
}

Status Sorter::init() {
    const std::scoped_lock service(serviceLock_);
    {
        const Lock hold(lock_);
        isInitialised_ = true;
        isStopping_ = false;
        due_.notify_all();
        if (thread_ && thread_->isRunning()) return {};
    }
    for (AcceptedMailSpool::Place& place : spool_.takeAll()) {
        AcceptedMail mail;
        mail.place = std::move(place);
        const Lock hold(lock_);
        waiting_.emplace(Time::zero(), std::move(mail));
    }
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
    if (thread_) thread_->stop(stopLimit);
    thread_ = {};
    std::list<PoolJob<SortMail>> open;
    {
        const Lock hold(lock_);
        open.swap(jobs_);
    }
    for (PoolJob<SortMail>& job : open) job->requestStop();
    for (PoolJob<SortMail>& job : open) job->stop(stopLimit);
    std::multimap<Time, AcceptedMail> unfinished;  // they are in the spool
    const Lock hold(lock_);
    unfinished.swap(waiting_);
    isEnding_ = isStopping_ = false;
}
bool Sorter::isInitialised() const {
    const Lock hold(lock_);
    return isInitialised_;
}

}  // namespace ovx
