#pragma once
#include <cstdint>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "platform/outcome.h"
#include "records/accounts/group.h"
namespace ovx {

// A mailbox that gets files from an archive, and has lived on since that was made. Its lock file is held.
class RestoredMailbox {
public:
    RestoredMailbox(std::string realFolder, Group group);

    // Where its files really lie: in its folder, and in those that an administrator has put elsewhere and linked.
    std::vector<std::string> findRoots() const;
    // The path of such a file below the mailbox's folder.
    std::string below(const std::string& path) const;

    // Whether the file is a message that its folder holds already, be it with other flags.
    bool holds(const std::string& path);
    // Where the file is the account's data: its numbers do not go back, folders that were made since stay, and whoever
    // has the account open looks at everything anew.
    platform::Done amend(const std::string& path, const std::string& extracted) const;
    // For the end: deleted mail that came back is as good as deleted today, or it would be gone again tomorrow.
    platform::Done countAnew() const;

private:
    struct Linked {
        std::string real, below;  // with their closing "\"
    };
    const std::string folder_;  // with its closing "\"
    const Group group_;
    std::vector<Linked> linked_;
    std::string listed_;                                     // the folder that was asked about last,
    std::set<std::pair<std::uint32_t, std::string>> mails_;  // and its messages' numbers and suffixes
};

}  // namespace ovx
