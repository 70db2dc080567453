#pragma once
#include <memory>

#include "accounts/registry/registry.h"
#include "platform/mutex.h"
namespace ovx {

// The state of the registry that look-ups see. Any thread may ask, and waits for no change.
class RegistryInForce {
public:
    std::shared_ptr<const Registry> get() const {
        const std::scoped_lock hold(lock_);
        return current_;
    }

private:
    friend class RegistryWriter;
    std::shared_ptr<const Registry> publish(Registry next) {
        auto state = std::make_shared<const Registry>(std::move(next));
        std::shared_ptr<const Registry> former = state;  // goes after the lock
        const std::scoped_lock hold(lock_);
        current_.swap(former);
        return state;
    }

    mutable platform::Mutex lock_;
    std::shared_ptr<const Registry> current_ GUARDED_BY(lock_) = std::make_shared<const Registry>();
};

}  // namespace ovx
