#pragma once
#include "core/jobs/thread_pool.h"
#include "delivery/out_mail.h"
#include "message/service_neighbours.h"
#include "service/service.h"
namespace ovx {

// Hands the notices of the outgoing queue to the sorter, on a thread of its own, so that neither waits for the other.
class OutMailReturns : public Service {
public:
    OutMailReturns(GenSystems& systems, MessageIntake& sorter, OutMail& outMail);
    ~OutMailReturns() override;

    Status init() override;
    void requestStop() override;  // the notices wait in the queue
    void deinit() override;
    bool isInitialised() const override;

private:
    class Thread;
    mutable platform::Mutex lock_;
    PoolJob<Thread> thread_ GUARDED_BY(lock_);
    MessageIntake& sorter_;
    OutMail& outMail_;
};

}  // namespace ovx
