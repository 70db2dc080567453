#include "store/mailbox/folder_tree.h"

#include <algorithm>

#include "core/files/folders.h"
#include "store/mailbox_files.h"
namespace ovx {

// With its name on the disk, or a power cut would take mail along that is safe in it.
platform::Done MailFolder::makeOnDisk() const {
    if (platform::folderExists(path)) return {};
    const platform::Done made = makeMailboxFolder(path);
    return made ? platform::flushFolder(path + "..\\") : made;
}

Result<MailFolder> FolderTree::find(std::string_view givenName) const {
    const auto name = cleanStoreName(givenName);
    if (!name || name->empty()) return MessageId::illegalDirectory;
    const DirListEntry* entry = data_->findDir(*name);
    if (!entry) return MessageId::accountDirectoryDoesNotExist;
    return folderOf(*entry);
}
DirList FolderTree::list() const {
    DirList list;
    for (const DirListEntry& dir : data_->choices.dirs) list.add(dir);
    return list;
}
bool FolderTree::isPermanent(std::string_view name) const {
    if (equalsNoCase(name, inboxName)) return true;
    const Group& group = data_.group();
    return group.usePermanentDirs && listContainsNoCase(getUsableDirNames(group.permanentDirs), name);
}

// --- Making and deleting ---

Status FolderTree::add(std::string_view name) {
    if (!data_->canAddDir()) return MessageId::maxDirectoriesReached;
    if (const auto made = folderOf({std::string(name)}).makeOnDisk(); !made)
        return {MessageId::directoryNotCreated, made.cause()};
    data_->addDir(name);
    return {};
}
Status FolderTree::addParents(std::string_view name) {
    for (auto dot = name.rfind('.'); dot != name.npos && dot > 0; dot = name.rfind('.', dot - 1)) {
        if (data_->findDir(name.substr(0, dot))) continue;
        if (Status added = add(name.substr(0, dot)); !added) return added;
    }
    return {};
}

DirChange FolderTree::create(const std::string& name) {
    if (data_->findDir(name)) return {MessageId::accountDirectoryAlreadyExists};
    const std::size_t listed = data_->choices.dirs.size();
    if (const Status added = add(name); !added) return {added};
    const Status parents = addParents(name);
    const std::vector<DirListEntry> made(data_->choices.dirs.begin() + std::ptrdiff_t(listed),
                                         data_->choices.dirs.end());
    const Status saved = data_.save();
    if (saved) return {parents, !parents, made.front().uid};
    for (const DirListEntry& dir : made) (void)platform::removeFolder(folderOf(dir).path);
    return {saved};
}

Status FolderTree::remove(const MailFolder& folder, bool recursive) {
    if (isPermanent(folder.entry.name)) return MessageId::permanentDirectoryNotDeleted;
    const bool isOnDisk = !platform::folderIsAbsent(folder.path);
    if (isOnDisk) {
        const auto gone = recursive ? deleteFolder(folder.path) : platform::removeFolder(folder.path);
        if (!gone) return {recursive ? MessageId::directoryNotDeleted : MessageId::directoryNotEmpty, gone.cause()};
    }
    data_->removeDir(folder.entry.name);
    const Status saved = data_.save();
    if (!saved && isOnDisk) (void)folder.makeOnDisk();
    return saved;
}

std::optional<MailFolder> FolderTree::provideTrash(std::string_view from) {
    const AccountOptions& options = data_->choices.options;
    const auto name = options.usePutDeletedIntoDir ? cleanStoreName(options.putDeletedIntoDir.str()) : std::nullopt;
    if (!name || name->empty() || equalsNoCase(*name, from)) return {};
    if (!data_->findDir(*name) && (takesOwnName(*name) || !create(*name))) return {};
    MailFolder trash = folderOf(*data_->findDir(*name));
    (void)trash.makeOnDisk();  // whoever moves something there will see
    return trash;
}

Status FolderTree::adoptUnlisted(const std::function<void(const std::string&, Status)>& tell) {
    const std::string& root = data_.accountFolder();
    if (searched_.isUntouched(root)) return {};
    platform::FolderMark mark;
    (void)mark.set(root);
    auto unlisted = platform::listFolder(root, platform::Entries::folders);
    if (!unlisted) return {};  // the list holds, and the next one looks again
    searched_ = mark;
    const DirList listed = list();
    std::erase_if(*unlisted, [&](const platform::FolderEntry& folder) {
        return folder.name.starts_with("@@@") || listed.contains(folder.name) ||
               cleanNewDirName(folder.name) != folder.name;
    });
    if (unlisted->empty()) return {};

    if (Status begun = data_.beginChange(); !begun) {
        searched_ = {};
        return begun;
    }
    const std::size_t before = data_->choices.dirs.size();
    for (const auto& folder : *unlisted) {
        if (data_->findDir(folder.name)) continue;
        const Status adopted = add(folder.name);
        if (adopted) (void)addParents(folder.name);
        tell(folder.name, adopted);
    }
    // On a full disk they stay unlisted for now, so that the others can be seen and emptied.
    if (data_->choices.dirs.size() != before && !data_.save()) searched_ = {};
    return {};
}

// --- Renaming ---

// One folder without those below it. `moved` gets what was done on disk.
Status FolderTree::renameOne(const std::string& oldName, const std::string& newName, Moves& moved) {
    const DirListEntry* old = data_->findDir(oldName);
    if (!old && !data_->hasSubDirs(oldName)) return MessageId::accountDirectoryDoesNotExist;
    if (data_->findDir(newName) && !equalsNoCase(oldName, newName)) return MessageId::accountDirectoryAlreadyExists;
    if (!old) return {};  // a mere step on the way to others
    if (!data_->canNumberDir()) return MessageId::maxDirectoriesReached;

    const std::string from = data_.accountFolder() + old->name, to = data_.accountFolder() + newName;
    const bool moves = from != to && !platform::folderIsAbsent(from);
    if (moves) (void)platform::removeFolder(to);  // an empty one that is in no list; anything else is in the way
    if (const auto done = moves ? platform::moveFile(from, to) : makeMailboxFolder(to); !done)
        return {MessageId::directoryNotRenamed, done.cause()};
    if (moves) moved.emplace_back(from, to);
    data_->removeDir(oldName);
    data_->addDir(newName);
    return {};
}

DirChange FolderTree::rename(const std::string& oldName, const std::string& newName) {
    if (isPermanent(oldName)) return {MessageId::permanentDirectoryNotRenamed};
    Moves below;
    for (const DirListEntry& dir : data_->choices.dirs)
        if (isBelowDir(dir.name, oldName)) below.emplace_back(dir.name, newName + dir.name.substr(oldName.size()));
    if (std::any_of(below.begin(), below.end(), [](const auto& names) { return takesOwnName(names.second); }))
        return {MessageId::illegalDirectory};

    Moves moved;
    DirChange change{renameOne(oldName, newName, moved)};
    if (!change) return change;
    for (const auto& [from, to] : below)
        if (change) change.status = renameOne(from, to, moved);
    if (change) change.status = addParents(newName);
    change.partial = !change;
    if (const DirListEntry* renamed = data_->findDir(newName)) change.dirUid = renamed->uid;
    const Status saved = data_.save();
    if (saved) return change;
    for (auto move = moved.rbegin(); move != moved.rend(); ++move) (void)platform::moveFile(move->second, move->first);
    return {saved};
}

}  // namespace ovx
