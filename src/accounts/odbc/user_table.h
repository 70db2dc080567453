#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "accounts/account_change.h"
#include "accounts/odbc/database_note.h"
#include "accounts/odbc/odbc_access.h"
#include "accounts/registry/registry.h"
#include "core/logs/logging.h"
namespace ovx {

// The table of users in the database, opened for one change of the registry. Each step has a line in the registry's
// log. After a failure the further steps are left out.
class UserTable {
public:
    UserTable(const MailServerSettings& settings, const Logging& log, std::string_view action);
    ~UserTable();
    UserTable(const UserTable&) = delete;
    UserTable& operator=(const UserTable&) = delete;

    // `work` answers what the database said, which is nothing when all went well. `what` names the step in the log;
    // `whenDone` is said instead when it worked.
    using Work = std::function<std::string(ODBCAccess& table)>;
    bool run(std::string_view what, const Work& work, std::string_view whenDone = {});
    std::string write(ODBCAccess& table, const User& user, std::string_view domain);
    // After a failure: whether the database has not answered and gets this change of a user once it does.
    bool keepForLater(const User& before, const User& user, std::string_view domain);
    bool hasWaiting() const { return !note_.all().empty(); }
    // Whatever became another user on the way from one state to the other.
    void follow(const Registry& before, const Registry& after);

    Status status() const { return error_ ? Status(*error_) : Status(); }
    void warn(AccountChange& change) const;  // of a failure, unless there is a warning

private:
    void bringWaiting();
    void fail(MessageId error, std::string_view what, std::string said);

    const Logging& log_;
    const std::string action_;
    const bool scramble_;
    ODBCAccess database_;
    DatabaseNote note_;
    bool isConnected_ = false;
    std::optional<MessageId> error_;
    std::string detail_;
};

}  // namespace ovx
