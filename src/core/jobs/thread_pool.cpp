#include "core/jobs/thread_pool.h"

#include <condition_variable>
#include <exception>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

#include "platform/mutex.h"
#include "platform/system.h"
namespace ovx {

struct ThreadPool::Worker {
    std::size_t index = 0;
    std::shared_ptr<SingleThreadByPool> job;  // handed over, not yet taken
    unsigned jobNumber = 0;                   // goes up with every job
    bool busy = false, quit = false, leftBehind = false;
    std::condition_variable comes, ends;  // a job has come; a job has ended
    std::thread thread;
};

struct ThreadPool::State {
    using WorkerPtr = std::shared_ptr<Worker>;
    mutable platform::Mutex lock;  // also guards what is in the workers
    std::vector<WorkerPtr> workers GUARDED_BY(lock);
    std::vector<WorkerPtr> idle GUARDED_BY(lock);
    unsigned leftBehind GUARDED_BY(lock) = 0;
    bool closed GUARDED_BY(lock) = false;
    std::function<void(std::string_view)> jobFailed;

    static void work(std::shared_ptr<State> state, WorkerPtr me) {
        std::unique_lock hold(state->lock);
        for (;;) {
            me->comes.wait(hold, [&] { return me->job || me->quit; });
            if (!me->job) return;
            auto job = std::move(me->job);
            hold.unlock();
            state->runJob(*job);
            // Given back before the end is told: the job's owner then knows that nobody else destroys it.
            job.reset();
            platform::giveBackFreeMemoryOfThread();
            hold.lock();
            me->busy = false;
            me->ends.notify_all();
            if (me->leftBehind) {
                --state->leftBehind;
                return;
            }
            state->idle.push_back(me);
        }
    }
    void runJob(SingleThreadByPool& job) {
        try {
            job.run();
        } catch (const std::exception& failure) {
            if (jobFailed) jobFailed(failure.what());
        } catch (...) {
            if (jobFailed) jobFailed("unknown exception");
        }
    }
    // A new thread at that index of `workers`; nothing when the system gives none.
    static WorkerPtr add(const std::shared_ptr<State>& self, std::size_t index) NEEDS_LOCK(self->lock) {
        auto w = std::make_shared<Worker>();
        w->index = index;
        try {
            if (index == self->workers.size()) self->workers.emplace_back();
            w->thread = std::thread(work, self, w);
        } catch (const std::system_error&) {
            if (!self->workers[index]) self->workers.pop_back();
            return nullptr;
        }
        return self->workers[index] = w;
    }
    // Ends idle or ending workers; the caller has taken them out of the lists.
    static void end(const std::vector<WorkerPtr>& all) {
        for (const WorkerPtr& w : all)
            if (w->thread.joinable()) w->thread.join();
    }
};

ThreadPool::ThreadPool(std::function<void(std::string_view)> jobFailed) : state_(std::make_shared<State>()) {
    state_->jobFailed = std::move(jobFailed);
}
ThreadPool::~ThreadPool() {
    std::vector<State::WorkerPtr> all;
    {
        std::scoped_lock hold(state_->lock);
        state_->closed = true;
        state_->idle.clear();
        all.swap(state_->workers);
        for (const auto& w : all) {
            w->quit = true;
            w->comes.notify_all();
        }
    }
    State::end(all);
}
bool ThreadPool::preGrow(unsigned count) {
    std::vector<State::WorkerPtr> added;
    {
        std::scoped_lock hold(state_->lock);
        const std::size_t before = state_->workers.size();
        while (state_->workers.size() < count) {
            auto w = State::add(state_, state_->workers.size());
            if (!w) break;
            added.push_back(std::move(w));
        }
        if (before + added.size() >= count) {
            state_->idle.insert(state_->idle.end(), added.begin(), added.end());
            return true;
        }
        state_->workers.resize(before);
        for (const auto& w : added) {
            w->quit = true;
            w->comes.notify_all();
        }
    }
    State::end(added);
    return false;
}
unsigned ThreadPool::workerCount() const {
    std::scoped_lock hold(state_->lock);
    return unsigned(state_->workers.size());
}
unsigned ThreadPool::leftBehindCount() const {
    std::scoped_lock hold(state_->lock);
    return state_->leftBehind;
}

SingleThreadByPool::SingleThreadByPool(ThreadPool& pool) : pool_(pool.state_) {}
SingleThreadByPool::~SingleThreadByPool() = default;

bool SingleThreadByPool::start() {
    if (stopSignal_.descriptor() < 0) return false;  // it could never be stopped
    std::shared_ptr<ThreadPool::Worker> w;
    {
        std::scoped_lock hold(pool_->lock);
        if (pool_->closed || (worker_ && worker_->busy && worker_->jobNumber == number_)) return false;
        if (!pool_->idle.empty()) {
            w = std::move(pool_->idle.back());
            pool_->idle.pop_back();
        } else if (!(w = ThreadPool::State::add(pool_, pool_->workers.size()))) {
            return false;
        }
        stopSignal_.clear();
        w->job = shared_from_this();
        w->busy = true;
        number_ = ++w->jobNumber;
        worker_ = w;
    }
    w->comes.notify_all();  // without the lock, or the worker would wake only to wait for it
    return true;
}
bool SingleThreadByPool::isRunning() const {
    std::scoped_lock hold(pool_->lock);
    return worker_ && worker_->busy && worker_->jobNumber == number_;
}
bool SingleThreadByPool::stop(std::chrono::milliseconds limit) {
    stopSignal_.set();
    std::unique_lock hold(pool_->lock);
    const auto w = worker_;
    const unsigned number = number_;
    const auto hasEnded = [&] { return !w->busy || w->jobNumber != number; };
    if (!w || hasEnded()) return true;
    if (w->leftBehind || w->thread.get_id() == std::this_thread::get_id()) return false;
    if (w->ends.wait_for(hold, limit, hasEnded)) return true;
    if (w->leftBehind) return false;  // by somebody else who waited as well
    w->leftBehind = true;
    ++pool_->leftBehind;
    w->thread.detach();
    if (auto fresh = ThreadPool::State::add(pool_, w->index)) pool_->idle.push_back(std::move(fresh));
    return false;
}

}  // namespace ovx
