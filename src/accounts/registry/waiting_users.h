#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "accounts/name_changes.h"
#include "platform/outcome.h"
#include "records/accounts/user.h"
namespace ovx {

// Changes of users that are in force here, but that "users.ini" or the database does not have yet. A file among the
// accounts holds them, so that what somebody was told to be saved outlives the server. For whoever has the turn at the
// users' source.
class WaitingUsers {
public:
    struct Change {
        std::string domain;
        User before, user;  // as they have him there, and as he is here
        bool isOf(std::string_view ofDomain, std::string_view name) const;
        // Into the record that they have by now, where a password that somebody has set there meanwhile stays. False
        // when it says the same already.
        bool putInto(User& now) const;
    };

    WaitingUsers() = default;  // for whoever has no such file
    explicit WaitingUsers(std::string path) : path_(std::move(path)) {}
    platform::Done read();
    // At the last try. Until a later one works nothing more is kept, since it would write over the file.
    platform::Cause whyUnreadable() const { return unreadable_; }

    const std::vector<Change>& all() const { return changes_; }
    // One for each user. It is on the disk when this succeeds; else nothing has changed.
    platform::Done keep(std::string_view domain, const User& before, const User& user);
    void forget(std::string_view domain, std::string_view user);
    void forgetAllBut(std::vector<Change> left);  // they have the rest
    // He is called otherwise here. The file knows him by his name there until something else waits.
    void follow(const NameChange& renaming);

private:
    platform::Done save() const;

    std::string path_;
    std::vector<Change> changes_;
    platform::Cause unreadable_;
};

}  // namespace ovx
