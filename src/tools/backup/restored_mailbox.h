#pragma once
#include <cstdint>
#include <set>
#include <string>
#include <utility>

#include "platform/outcome.h"
#include "records/accounts/group.h"
namespace ovx {

// A mailbox that gets files from an archive, and has lived on since that was made. Its lock file is held.
class RestoredMailbox {
public:
    RestoredMailbox(std::string realFolder, Group group) : folder_(std::move(realFolder)), group_(std::move(group)) {}

    // Whether the file is a message that its folder holds already, be it with other flags.
    bool holds(const std::string& path);
    // Where the file is the account's data: its numbers do not go back, folders that were made since stay, and whoever
    // has the account open looks at everything anew.
    platform::Done amend(const std::string& path, const std::string& extracted) const;
    // For the end: deleted mail that came back is as good as deleted today, or it would be gone again tomorrow.
    platform::Done countAnew() const;

private:
    const std::string folder_;  // with its closing "\"
    const Group group_;
    std::string listed_;                                     // the folder that was asked about last,
    std::set<std::pair<std::uint32_t, std::string>> mails_;  // and its messages' numbers and suffixes
};

}  // namespace ovx
