#pragma once
#include <string>
namespace ovx {

// A user as a row of the database table holds it; the password plain or scrambled, as it was stored.
struct ODBCUserRow {
    bool enabled = false;
    std::string domain, user, password, group, directory;
    bool operator==(const ODBCUserRow&) const = default;
};

}  // namespace ovx
