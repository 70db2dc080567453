#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/folder_mark.h"
#include "store/account_control.h"
#include "store/mailbox/account_data_file.h"
namespace ovx {

struct MailFolder {
    DirListEntry entry;                 // the name as it is stored
    std::string path;                   // with its trailing "\"
    platform::Done makeOnDisk() const;  // unless it is there
};

// The folders of an account: a place on disk for each, and an entry in the account's data with a number that changes
// whenever the folder is another one. Each change is made in both and saved, or taken back in both.
class FolderTree {
public:
    explicit FolderTree(AccountDataFile& data) : data_(data) {}

    Result<MailFolder> find(std::string_view givenName) const;
    MailFolder folderOf(const DirListEntry& entry) const { return {entry, data_.accountFolder() + entry.name + "\\"}; }
    DirList list() const;
    bool isPermanent(std::string_view name) const;  // the inbox and the group's permanent folders

    // The names are clean ones; the new ones are fit for a new folder.
    DirChange create(const std::string& name);  // with its parents
    Status remove(const MailFolder& folder, bool recursive);
    DirChange rename(const std::string& oldName, const std::string& newName);  // with all below it

    // Where messages go that are deleted from this folder; nothing when they are deleted for good.
    std::optional<MailFolder> provideTrash(std::string_view from);
    // Takes folders that somebody made on disk into the list, and tells of each.
    Status adoptUnlisted(const std::function<void(const std::string& name, Status)>& tell);

private:
    using Moves = std::vector<std::pair<std::string, std::string>>;  // from, to
    Status add(std::string_view name);
    Status addParents(std::string_view name);
    Status renameOne(const std::string& oldName, const std::string& newName, Moves& moved);

    AccountDataFile& data_;
    platform::FolderMark searched_;  // the account's folder, for unlisted ones
};

}  // namespace ovx
