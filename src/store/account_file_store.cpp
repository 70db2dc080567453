// The files that a user keeps in the account, apart from mail.
#include "core/text/strings.h"
#include "store/account_access.h"
namespace ovx {
namespace {
constexpr std::size_t mostFiles = 1000;
constexpr int highestCopyNumber = 1000;

std::string storeFolder(std::string_view accountFolder) { return std::string(accountFolder) + "@@@filestore\\"; }

// "report.pdf", then "2_report.pdf" and so on.
Result<std::string> findFreeName(const FileStoreDirState& files, const std::string& name) {
    if (!files.contains(name)) return name;
    for (int number = 2; number <= highestCopyNumber; ++number)
        if (std::string numbered = std::to_string(number) + "_" + name; !files.contains(numbered)) return numbered;
    return MessageId::accountFileAlreadyExists;
}
}  // namespace

Result<std::string> AccountControl::addFileStoreFile(std::string_view client, std::string_view source,
                                                     std::string_view name) {
    std::string stored(name);
    return perform({client, "Add File to File Store"}, stored, [&](Access& account) -> Result<std::string> {
        const std::string folder = storeFolder(account.accountFolder());
        const auto files = FileStoreDirState::read(folder);
        const auto clean = cleanStoreName(name);
        if (!clean || clean->empty()) return MessageId::illegalFileName;
        stored = *clean;
        if (files.getCount() >= mostFiles) return MessageId::tooManyFiles;
        const auto free = findFreeName(files, *clean);
        if (!free) return free.error();
        stored = *free;
        const std::uint64_t size = platform::getFileSize(source).value_or(0);
        if (const Status room = account.checkLimits(size, 0); !room) return room.error();
        if (!platform::copyFile(source, folder + stored)) return MessageId::accountAccessFailed;
        account.addToFileStore(std::int64_t(size));
        if (account.save()) return stored;
        if (platform::removeFile(folder + stored)) account.addToFileStore(-std::int64_t(size));
        return MessageId::accountAccessFailed;
    });
}

Status AccountControl::deleteFileStoreFile(std::string_view client, std::string_view name) {
    std::string stored(name);
    return perform({client, "Delete File From File Store"}, stored, [&](Access& account) -> Status {
        const auto clean = cleanStoreName(name);
        if (!clean || clean->empty()) return MessageId::illegalFileName;
        stored = *clean;
        const auto files = FileStoreDirState::read(storeFolder(account.accountFolder()));
        if (const auto at = files.findFile(stored)) {
            const std::string path = files.getFilePath(*at);
            const std::uint64_t size = platform::getFileSize(path).value_or(0);
            if (!platform::removeFile(path)) return MessageId::fileNotDeleted;
            account.addToFileStore(-std::int64_t(size));
        }
        return account.save() ? Status() : Status(MessageId::accountAccessFailed);
    });
}

Result<FileStoreDirState> AccountControl::viewFileStore(std::string_view client) {
    return perform({client, "View File Store", Access::reading}, "", [](Access& account) {
        return Result(FileStoreDirState::read(storeFolder(account.accountFolder())));
    });
}

}  // namespace ovx
