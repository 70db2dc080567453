#pragma once
#include <condition_variable>
#include <mutex>
namespace ovx {

// A lock for what the server does one at a time. Stopping holds it while it waits for jobs to end, so a job asks with
// `unlessStopping` and is sent away, where both would otherwise wait for each other.
class OperationGate {
public:
    void lock() { (void)enter(false); }
    void unlock() {
        change([&] { isHeld_ = false; });
    }
    [[nodiscard]] std::unique_lock<OperationGate> unlessStopping() {  // true when it is held
        return enter(true) ? std::unique_lock(*this, std::adopt_lock) : std::unique_lock<OperationGate>();
    }

    // Holds it for a stop.
    class Stopping {
    public:
        explicit Stopping(OperationGate& gate) : gate_(gate) {
            gate_.change([&] { ++gate_.stops_; });
            gate_.lock();
        }
        ~Stopping() {
            gate_.change([&] {
                --gate_.stops_;
                gate_.isHeld_ = false;
            });
        }
        Stopping(const Stopping&) = delete;
        Stopping& operator=(const Stopping&) = delete;

    private:
        OperationGate& gate_;
    };

private:
    bool enter(bool yieldsToStop) {
        std::unique_lock hold(lock_);
        const auto mustYield = [&] { return yieldsToStop && stops_ > 0; };
        changed_.wait(hold, [&] { return !isHeld_ || mustYield(); });
        return !mustYield() && (isHeld_ = true);
    }
    template <class Change>
    void change(Change&& make) {
        const std::scoped_lock hold(lock_);
        make();
        changed_.notify_all();
    }

    std::mutex lock_;  // guards what follows
    std::condition_variable changed_;
    bool isHeld_ = false;
    unsigned stops_ = 0;
};

}  // namespace ovx
