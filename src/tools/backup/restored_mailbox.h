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
    RestoredMailbox(std::string dir, std::string archivedDir, Group group);  // it may have been elsewhere

    // Where its files really lie: in its folder, and in those that an administrator has put elsewhere and linked.
    std::vector<std::string> findRoots() const;
    // The path of such a file below the mailbox's folder.
    std::string below(const std::string& path) const;

    // Of a message: whether its folder lacks it. With other flags or another number it is the same one.
    bool lacks(const std::string& path);
    // Messages that come into a mailbox in use get numbers above those that mail programs know: there they look for new
    // mail. To be told of each message in the archive before the first one comes, and after the account's data did.
    void expect(const std::string& path);
    platform::Done numberAnew(const std::set<std::string>& folders = {});  // these are there afterwards
    std::string withNewNumber(const std::string& path) const;

    // Where the file is the account's data: its numbers do not go back, folders that were made since stay, and whoever
    // has the account open looks at everything anew.
    platform::Done amend(const std::string& path, const std::string& extracted);
    // In place of an archive: mail that came to the same user's mailbox elsewhere, whose lock file is held as well.
    platform::Done takeMailOf(const std::string& mailbox);
    // For the end: deleted mail that came back is as good as deleted today, or it would be gone again tomorrow.
    platform::Done countAnew() const;

private:
    std::vector<std::pair<std::uint32_t, std::string>> findMailOfAnother() const;  // by number

    struct Linked {
        std::string real, below;  // with their closing "\"
    };
    platform::Done amendDelivery(const std::string& extracted) const;

    const std::string dir_, archivedDir_, folder_;  // the last is where it really is, and all have their closing "\"
    const Group group_;
    std::vector<Linked> linked_;
    const bool isInUse_;
    std::string listed_;           // the folder that was asked about last,
    std::set<std::string> mails_;  // and what tells its messages apart
    // Numbers as in the archive, or in the mailbox whose mail it takes.
    std::vector<std::uint32_t> coming_;
    std::uint32_t archivedNext_ = 0;
    std::uint32_t firstNew_ = 0;
    bool isAnother_ = true;  // than that one: it holds none of the same messages
};

}  // namespace ovx
