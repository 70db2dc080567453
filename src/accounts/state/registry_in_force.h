#pragma once
#include <map>
#include <memory>
#include <string>

#include "accounts/registry/registry.h"
#include "core/text/strings.h"
#include "platform/mutex.h"
namespace ovx {

// The state of the registry that look-ups see. Any thread may ask, and waits for no change.
class RegistryInForce {
public:
    std::shared_ptr<const Registry> get() const {
        const std::scoped_lock hold(lock_);
        return current_;
    }
    // As the registry says, and remembered until it changes: with thousands of domains each mail would take longer.
    std::string customerOf(const std::string& domain) const {
        const auto state = get();
        {
            const std::scoped_lock hold(lock_);
            if (const auto known = customers_.find(domain); known != customers_.end()) return known->second;
        }
        std::string customer = state->customerOf(domain);
        const std::scoped_lock hold(lock_);
        if (state == current_) customers_.emplace(domain, customer);
        return customer;
    }

private:
    friend class RegistryWriter;
    std::shared_ptr<const Registry> publish(Registry next) {
        auto state = std::make_shared<const Registry>(std::move(next));
        std::shared_ptr<const Registry> former = state;  // goes after the lock
        const std::scoped_lock hold(lock_);
        current_.swap(former);
        customers_.clear();
        return state;
    }

    mutable platform::Mutex lock_;
    std::shared_ptr<const Registry> current_ GUARDED_BY(lock_) = std::make_shared<const Registry>();
    mutable std::map<std::string, std::string, LessNoCase> customers_ GUARDED_BY(lock_);
};

}  // namespace ovx
