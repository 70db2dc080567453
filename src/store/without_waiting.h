#pragma once
#include <functional>
namespace ovx {

// For a job that has better things to do than to wait for one mailbox. While one of these lives, the operations of its
// thread do not wait for an account that is busy with something long, a large copy or a backup: they do nothing and
// answer `accountAccessFailed`. They still queue behind short operations, however many.
class WithoutWaiting {
public:
    // `whenFree` is called once for each refusal, as soon as what was in the way has ended: by that thread, with no
    // account held by it, perhaps before this object goes and perhaps long after. So it is quick and owns what it
    // touches. Nobody calls it for the holder of an account's lock file: try again after some seconds in any case.
    // Without one of its own it takes that of the object within whose life it is made.
    explicit WithoutWaiting(std::function<void()> whenFree = {});
    ~WithoutWaiting();
    WithoutWaiting(const WithoutWaiting&) = delete;
    WithoutWaiting& operator=(const WithoutWaiting&) = delete;

    bool metBusyAccount() const { return metBusyAccount_; }

private:
    friend class AccountLock;
    static WithoutWaiting* ofThisThread();  // null: it waits

    const std::function<void()> whenFree_;
    WithoutWaiting* const outer_;
    bool metBusyAccount_ = false;
};

}  // namespace ovx
