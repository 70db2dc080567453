#pragma once
#include <string>
#include <string_view>

#include "core/settings/checks.h"
#include "records/accounts/group.h"
#include "records/accounts/odbc_user_row.h"
namespace ovx {

// A user's password: plain in memory, at most 50 characters; plain or scrambled in its file.
class UserPassword : public CutText<50> {
public:
    using CutText::CutText;
    bool operator==(const UserPassword&) const = default;
};
void readValue(const SettingsFileIni& file, std::string_view key, UserPassword& value);
void writeValue(SettingsFileIni& file, std::string_view key, const UserPassword& value, const WriteOptions&);

// One user account. Its domain is not part of it: the registry keeps each user under its domain. A section of
// "users.ini", where "domain" stands in front, or a row of the database.
// clang-format off
struct User {
    bool         enabled = false;
    CutText<100> name;
    UserPassword password;
    CutText<100> group = defaultGroupName;
    std::string  dir;  // the account's folder, a full path that ends in a backslash; set it with `setDir`

    bool operator==(const User&) const = default;
    bool hasName(std::string_view text) const { return equalsNoCase(name.str(), text); }

    void setDir(std::string_view folder);  // at most 255 characters
    // Refuses one that would be cut: it could never be typed again.
    Status setPassword(const std::string& text);
    // An account without a password cannot be logged in to.
    bool checkPassword(std::string_view text) const;
    // The record alone: neither its group nor its folder need exist. What is as it was `before` passes.
    void check(Checks& checks, const User* before = nullptr);
    Status validate(const User* before = nullptr) const { return firstFault(*this, before); }

    static User fromOdbcRow(const ODBCUserRow& row);
    void toOdbcRow(ODBCUserRow& row, bool scramble) const;  // leaves the row's domain to its caller

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled", r.enabled);
        field("user",    r.name);
        field("pass",    r.password);
        field("ingroup", r.group);
        field("dir",     r.dir);
    }
    void readValues(const SettingsFileIni&) { tidyStored(); }

private:
    void tidyStored();
};
// clang-format on

}  // namespace ovx
