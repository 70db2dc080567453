#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "accounts/edit_session.h"
#include "accounts/odbc/user_table.h"
#include "accounts/registry/registry.h"
namespace ovx {

// What one session did, so that it can be taken back.
struct EditSession::Changes {
    struct Step {
        std::shared_ptr<const Registry> before, after;
        std::optional<NameChange> renaming;
        unsigned saveCount = 0;  // the tries to save the registry until then
    };
    // Steps that follow each other become one, so that a long import does not keep every state on its way.
    void add(Step step) {
        if (!steps.empty() && !steps.back().renaming && !step.renaming && steps.back().after == step.before)
            steps.back().after = std::move(step.after);
        else
            steps.push_back(std::move(step));
    }
    std::vector<Step> steps;
    // The same for what was written elsewhere at once: members of lists, settings of accounts.
    std::vector<std::function<void()>> takeBackOthers;
    // Mailboxes that were made and not flushed yet. They are together, before the registry is saved.
    std::vector<std::string> newMailboxes;

    struct Series {  // of saved users
        std::unique_ptr<UserTable> table;
        std::size_t stepsAtLastUser = 0;
        NameChanges notFollowed;
    };
    std::optional<Series> series;
    // The last step saved a user; so did the one before it, if nothing came between, and they become one.
    void joinUserSteps() {
        const std::size_t last = steps.size() - 1;
        if (last > 0 && series->stepsAtLastUser == last && steps[last - 1].after == steps[last].before) {
            steps[last - 1].after = steps[last].after;
            steps.pop_back();
        }
        series->stepsAtLastUser = steps.size();
    }
};

}  // namespace ovx
