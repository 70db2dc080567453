// The files that a user keeps in the account, apart from mail.
#include "store/account_access.h"
namespace ovx {

Result<std::string> AccountControl::addFileStoreFile(std::string_view client, std::string_view source,
                                                     std::string_view name) {
    std::string stored(name);
    return perform({client, "Add File to File Store"}, stored, [&](Access& account) -> Result<std::string> {
        const auto clean = cleanStoreName(name);
        if (!clean || clean->empty()) return MessageId::illegalFileName;
        stored = *clean;
        const auto free = account->files.findFreeName(*clean);
        if (!free) return free;
        stored = *free;
        const auto size = platform::getFileSize(source);
        if (!size) return accessFailed(size.cause());
        if (Status room = account.checkLimits(*size); !room) return room;
        if (Status added = account->files.add(source, stored); !added) return added;
        const Status saved = account->data.save();
        if (saved) return stored;
        (void)account->files.remove(stored);
        return saved;
    });
}

Status AccountControl::deleteFileStoreFile(std::string_view client, std::string_view name) {
    std::string stored(name);
    return perform({client, "Delete File From File Store"}, stored, [&](Access& account) -> Status {
        const auto clean = cleanStoreName(name);
        if (!clean || clean->empty()) return MessageId::illegalFileName;
        stored = *clean;
        const Status removed = account->files.remove(stored);
        return removed ? account->data.save() : removed;
    });
}

Result<FileStoreDirState> AccountControl::viewFileStore(std::string_view client) {
    return perform({client, "View File Store", Access::reading}, "",
                   [](Access& account) { return account->files.list(); });
}

}  // namespace ovx
