#include "store/mailbox/file_store.h"

#include "store/mailbox/account_data_file.h"
#include "store/mailbox_files.h"
namespace ovx {
namespace {
constexpr std::size_t mostFiles = 1000;
constexpr int highestCopyNumber = 1000;
}  // namespace

Result<FileStoreDirState> FileStore::list() const {
    auto files = FileStoreDirState::read(folder_);
    if (!files) return accessFailed(files.cause());
    return std::move(*files);
}
std::uint64_t FileStore::getBytes() {
    if (counted_.isUntouched(folder_)) return bytes_;
    (void)counted_.set(folder_);
    const auto files = platform::listFolder(folder_, platform::Entries::files);
    if (!files && !files.isAbsent()) {
        counted_ = {};
        return bytes_;
    }
    bytes_ = 0;
    for (const auto& file : files.value_or({})) bytes_ += file.size;
    return bytes_;
}

Result<std::string> FileStore::findFreeName(const std::string& name) const {
    const auto files = list();
    if (!files) return files.status();
    if (files->getCount() >= mostFiles) return MessageId::tooManyFiles;
    if (!files->contains(name)) return name;
    for (int number = 2; number <= highestCopyNumber; ++number)
        if (std::string numbered = std::to_string(number) + "_" + name; !files->contains(numbered)) return numbered;
    return MessageId::accountFileAlreadyExists;
}
Status FileStore::add(std::string_view source, const std::string& freeName) {
    platform::Done done = makeMailboxFolder(folder_);
    if (done) done = platform::copyFile(source, folder_ + freeName);
    if (!done) return accessStatus(done);
    done = platform::flushFolder(folder_);  // its owner hears that it is stored
    if (!done) (void)platform::removeFile(folder_ + freeName);
    return accessStatus(done);
}
Status FileStore::remove(std::string_view name) {
    const auto files = list();
    if (!files) return files.status();
    const auto at = files->findFile(name);
    return at ? statusOf(platform::removeFile(files->getFilePath(*at)), MessageId::fileNotDeleted) : Status();
}

}  // namespace ovx
