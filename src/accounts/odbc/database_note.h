#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "accounts/odbc/odbc_access.h"
#include "records/accounts/user.h"
namespace ovx {

// What a file among the accounts says of the users in the database: that there were any, so that an empty table is none
// of a new installation; and the changes that are in force here, but did not get there since the database was silent.
// So whoever was disabled meanwhile stays so, also after a restart, and keeps what has changed there besides. For
// whoever has the turn at the users' source.
class DatabaseNote {
public:
    explicit DatabaseNote(std::string_view accountRoot);

    bool saysUsers() const;
    void setUsers(bool hasUsers) const;  // without users nothing waits

    struct Waiting {
        std::string domain;
        User before, user;  // as the database had him, and as he is here
        // Into the record that the database has by now; false when it says the same already.
        bool putInto(User& now) const;
    };
    const std::vector<Waiting>& waiting() const { return waiting_; }
    // A change of a user; false: the disk refuses it.
    bool keep(std::string_view domain, const User& before, const User& user);
    void forget(std::string_view domain, std::string_view user);
    // To a table that is open for changes. Who is there no more stays away. Answers the last error; what met one waits
    // on.
    std::string bringTo(ODBCAccess& table, bool scramble);

private:
    void remove(std::string_view domain, std::string_view user);
    bool save() const;

    const std::string path_;
    std::vector<Waiting> waiting_;
};

}  // namespace ovx
