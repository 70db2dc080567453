#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "accounts/edit_session.h"
#include "accounts/registry/registry.h"
namespace ovx {

// What one session did, so that it can be taken back.
struct EditSession::Changes {
    struct Step {
        std::shared_ptr<const Registry> before, after;
        std::optional<Registry::Renaming> renaming;
        unsigned saveCount = 0;  // the tries to save the registry until then
    };
    std::vector<Step> steps;
    // The same for what was written elsewhere at once: members of lists, settings of accounts.
    std::vector<std::function<void()>> takeBackOthers;
};

}  // namespace ovx
