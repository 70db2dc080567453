#pragma once
#include <string>
#include <string_view>

#include "accounts/odbc/odbc_access.h"
#include "accounts/registry/waiting_users.h"
namespace ovx {

// What a file among the accounts says of the users in the database: that there were any, so that an empty table is none
// of a new installation; and who waits since the database was silent. So whoever was disabled meanwhile stays so, also
// after a restart, and keeps what has changed there besides.
class DatabaseNote : public WaitingUsers {
public:
    explicit DatabaseNote(std::string_view accountRoot);

    bool saysUsers() const;
    void setUsers(bool hasUsers) const;  // without users nothing waits

    // To a table that is open for changes. Who is there no more stays away. Answers the last error; what met one waits
    // on.
    std::string bringTo(ODBCAccess& table, bool scramble);

private:
    const std::string file_;
};

}  // namespace ovx
