#pragma once
#include <memory>
#include <optional>
#include <string>

#include "core/result.h"
namespace ovx {
class Accounts;

// The session in which an administrator changes the registry. All sessions work on the one live registry; each keeps
// the former state of what it changed. Whoever drops it without `Accounts::endEdit` cancels it: what nobody else has
// changed since is put back.
class EditSession {
public:
    struct Changes;                                                     // accounts/state/edit_changes.h
    EditSession(Accounts& accounts, std::unique_ptr<Changes> changes);  // through `Accounts::beginEdit` alone
    ~EditSession();
    EditSession(const EditSession&) = delete;
    EditSession& operator=(const EditSession&) = delete;

    // While one lives, users that are saved in the session share one connection to the database, and the session does
    // not remember every state between them.
    class ManyUsers {
    public:
        explicit ManyUsers(EditSession& session);
        ~ManyUsers();
        ManyUsers(const ManyUsers&) = delete;
        ManyUsers& operator=(const ManyUsers&) = delete;

    private:
        Changes& changes_;
    };

private:
    friend class Accounts;
    Accounts& accounts_;
    std::unique_ptr<Changes> changes_;
};
using EditHandle = std::unique_ptr<EditSession>;

// What a change of the registry came to. A change that was made can still have something to tell: a later step failed,
// such as the database, the account's own files or the copy of its contents.
struct AccountChange {
    Status status;
    std::optional<MessageId> warning;
    std::string detail;            // names the other account, or what the database said
    bool filesNotDeleted = false;  // some files of a deleted record remain
    // The refusal tells something about another account's password: count it as a failed login and keep `detail` to
    // yourself, unless an administrator asked.
    bool countAsFailedLogin = false;

    explicit operator bool() const { return bool(status); }
    MessageId error() const { return status.error(); }
    static AccountChange refuse(MessageId error, std::string detail = {}) {
        AccountChange refusal;
        refusal.status = error;
        refusal.detail = std::move(detail);
        return refusal;
    }
};

}  // namespace ovx
