#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/ascii.h"
#include "store/account_sub_dir_state.h"
#include "store/dir_list.h"
namespace ovx {

// What an open account knows of its folders on disk, so that it need not look again: the listings of those used last
// and the totals of all. Whoever changes a message file says so here. The account's lock guards it.
class MailFolders {
public:
    // Reads the folder unless it is known. Nothing when the disk refuses; a missing folder is empty.
    std::optional<AccountSubDirState> getListing(const DirListEntry& dir, const std::string& path);
    std::optional<DirListExEntry> getTotals(const DirListEntry& dir, const std::string& path);

    // Messages that were found under another one's number; they are not in the listing. Each is told once.
    std::vector<MailState> takeRepeated(std::string_view dir);
    std::uint32_t getHighestUid(std::string_view dir) const;  // as found when it was read

    void add(std::string_view dir, const std::vector<MailState>& mails);
    void remove(std::string_view dir, const std::vector<MailState>& mails);
    void change(std::string_view dir, const std::vector<MailState>& before, const std::vector<MailState>& after);
    void forget(std::string_view dir);
    void clear();

    std::size_t getKnownCount() const { return folders_.size(); }
    std::uint64_t getKnownBytes() const { return knownBytes_; }

private:
    struct Folder {
        DirListExEntry totals;
        std::optional<AccountSubDirState> listing;
        std::vector<MailState> repeated;
        std::uint32_t highestUid = 0;
        std::uint64_t lastUse = 0;
    };
    Folder* load(const DirListEntry& dir, const std::string& path, bool withListing);
    Folder* find(std::string_view dir);
    void count(Folder& folder, const MailState& mail, int sign);
    void dropUnused(const Folder& keep);

    std::map<std::string, Folder, LessNoCase> folders_;
    std::uint64_t uses_ = 0, knownBytes_ = 0;
};

}  // namespace ovx
