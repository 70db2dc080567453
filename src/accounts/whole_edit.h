#pragma once
#include <functional>

#include "accounts/edit_session.h"
namespace ovx {

// One request's change of the registry: whole and saved, or not at all. What is not ended is taken back.
class WholeEdit {
public:
    WholeEdit(Accounts& accounts, EditSession::Editor editor) : accounts_(accounts), editor_(editor) {}
    ~WholeEdit() { cancel(); }
    WholeEdit(const WholeEdit&) = delete;
    WholeEdit& operator=(const WholeEdit&) = delete;

    Status begin();  // `accountsDirectoryLocked` while another process edits
    EditSession& session() const { return *session_; }
    Status end();
    void cancel();

    // Ends with what `change` has come to. One that was refused, or was made only in part, is taken back and says why.
    AccountChange end(AccountChange change);
    // The same for a user who has just been `entered`, after a last step. When he is taken back, his new folder goes
    // too.
    AccountChange endNewUser(const UserEdit& user, AccountChange entered,
                             const std::function<AccountChange(EditSession&)>& complete = {});

private:
    Accounts& accounts_;
    const EditSession::Editor editor_;
    EditHandle session_;
};

}  // namespace ovx
