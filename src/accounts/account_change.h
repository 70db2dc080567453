#pragma once
#include <optional>
#include <string>

#include "core/result.h"
namespace ovx {

// What a change of the registry came to. A change that was made can still have something to tell: a later step failed,
// such as the database, the account's own files or the copy of its contents.
struct AccountChange {
    Status status;
    std::optional<MessageId> warning;
    std::string detail;            // names the other account, or what the database said
    bool filesNotDeleted = false;  // some files of a deleted record remain

    explicit operator bool() const { return bool(status); }
    MessageId error() const { return status.error(); }
    static AccountChange refuse(Status why, std::string detail = {}) {
        AccountChange refusal;
        refusal.status = std::move(why);
        refusal.detail = std::move(detail);
        return refusal;
    }
};

}  // namespace ovx
