#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/folder_mark.h"
#include "store/mailbox/folder_tree.h"
namespace ovx {

// What one folder held when it was read, with what its account did there since: its totals, and its listing for as
// long as that is worth its memory. For `MailFiles` alone.
class FolderContent {
public:
    // A missing folder is empty. Of several messages with one number the oldest is listed; `repeated` gets the others.
    static platform::Outcome<FolderContent> read(const MailFolder& folder, std::vector<MailState>& repeated);

    bool isUntouched() const { return mark_.isUntouched(path_); }  // by others
    const DirListExEntry& totals() const { return totals_; }
    const std::shared_ptr<const AccountSubDirState>& listing() const { return listing_; }  // never changes
    void dropListing() { listing_.reset(); }

    // The account itself has just changed the folder. A message with other flags stands in both, at the same place.
    void follow(const std::vector<MailState>& gone, const std::vector<MailState>& come);

private:
    void count(const MailState& mail, int sign);

    std::string path_;
    platform::FolderMark mark_;
    DirListExEntry totals_;
    std::shared_ptr<const AccountSubDirState> listing_;
};

}  // namespace ovx
