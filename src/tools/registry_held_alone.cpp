#include "tools/registry_held_alone.h"

#include "core/files/folders.h"
namespace ovx {

Status RegistryHeldAlone::take(std::string_view accountRoot) {
    if (accounts_.isEditLockHeld()) return MessageId::accountsDirectoryLocked;
    if (editLock_.isHeld() && root_ == accountRoot) return {};
    editLock_.release();
    // Passwords that wait to be saved belong to the files as they are now. Saving them takes the same lock file.
    Accounts::Errors logged;
    if (accounts_.hasChangedPasswords()) (void)accounts_.saveChangedPasswords(logged);
    root_ = accountRoot;
    editLock_.setPath(root_ + "editsync");
    if (const auto made = createFolderPath(root_); !made)
        return statusOf(made, MessageId::accountsDirectoryAccessFailed);
    if (const auto held = editLock_.acquire(std::chrono::seconds(1)); !held)
        return statusOf(held, MessageId::accountsDirectoryLocked);
    return {};
}

}  // namespace ovx
