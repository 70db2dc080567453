#include "delivery/out_mail_returns.h"

#include <algorithm>
namespace ovx {

class OutMailReturns::Thread : public SingleThreadByPool {
public:
    Thread(ThreadPool& pool, MessageIntake& sorter, OutMail& outMail, std::string_view name)
        : SingleThreadByPool(pool), sorter_(sorter), outMail_(outMail), name_(name) {}

private:
    void run() override {
        while (!shouldStop()) {
            platform::waitForAny({&stopSignal(), &outMail_.returnsSignal()});
            if (shouldStop()) return;
            for (OutMailReturn& next : outMail_.takeReturns()) {
                const bool isSafe = std::ranges::all_of(next.mails, [this](EmailPtr& mail) {
                    return !shouldStop() && sorter_.addEmail(name_, false, std::move(mail));
                });
                outMail_.finishReturn(std::move(next), isSafe);
            }
        }
    }
    MessageIntake& sorter_;
    OutMail& outMail_;
    const std::string name_;
};

OutMailReturns::OutMailReturns(GenSystems& systems, MessageIntake& sorter, OutMail& outMail)
    : Service({"OutMailReturns", "Outgoing Email Returns", MessageId::outMailReturnsSettingsNotLoaded,
               MessageId::outMailReturnsSettingsNotSaved},
              systems),
      sorter_(sorter),
      outMail_(outMail) {}
OutMailReturns::~OutMailReturns() { deinit(); }

Status OutMailReturns::init() {
    const std::scoped_lock hold(lock_);
    if (thread_ && thread_->isRunning()) thread_->stop(std::chrono::hours(1));  // perhaps one that was asked to end
    thread_ = makePoolJob<Thread>(systems().pool, sorter_, outMail_, getDisplayName());
    return thread_->start() ? Status() : Status(MessageId::notEnoughResources);
}
void OutMailReturns::requestStop() {
    const std::scoped_lock hold(lock_);
    if (thread_) thread_->requestStop();
}
void OutMailReturns::deinit() {
    const std::scoped_lock hold(lock_);
    if (thread_) thread_->stop(std::chrono::hours(1));
    thread_ = {};
}
bool OutMailReturns::isInitialised() const {
    const std::scoped_lock hold(lock_);
    return thread_ && thread_->isRunning();
}

}  // namespace ovx
