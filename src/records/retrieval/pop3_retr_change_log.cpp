#include "records/retrieval/pop3_retr_change_log.h"

#include "core/files/paths.h"
#include "platform/files.h"
#include "records/retrieval/pop3_retr_server_state.h"
namespace ovx {

void POP3RetrChangeLog::recordChanged(const POP3RetrConnection& before, const POP3RetrConnection& after) {
    if (changes_.size() < most) changes_.push_back({before, after, false});
}
void POP3RetrChangeLog::recordRemoved(const POP3RetrConnection& connection) {
    if (changes_.size() < most) changes_.push_back({connection, connection, true});
}

void POP3RetrChangeLog::applyToStateFiles(std::string_view stateRoot) {
    const std::string root = ensureTrailingBackslash(stateRoot);
    for (const Change& change : changes_) {
        const std::string folder = root + POP3RetrServerState::stateFolderName(change.before);
        const std::string file = POP3RetrServerState::statePath(root, change.before);
        if (change.removed) {
            (void)platform::removeFile(file);
        } else {
            const std::string newFile = POP3RetrServerState::statePath(root, change.after);
            if (newFile == file) continue;
            if (!platform::fileIsAbsent(file)) {
                (void)platform::makeFolder(root + POP3RetrServerState::stateFolderName(change.after));
                (void)platform::renameOver(file, newFile);
            }
        }
        (void)platform::removeFolder(folder);  // stays while it holds others
    }
    clear();
}

}  // namespace ovx
