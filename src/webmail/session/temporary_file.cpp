#include "webmail/session/temporary_file.h"

#include "http/http_request.h"
#include "platform/files.h"
namespace ovx {

platform::Outcome<TemporaryFile> TemporaryFile::create() {
    auto path = platform::makeTemporaryFile(httpTempFolder, "webmail");
    if (!path) return path.cause();
    return TemporaryFile(*std::move(path));
}

platform::Outcome<TemporaryFile> TemporaryFile::createOnlyOne(std::string_view user) {
    const std::string prefix = "webmail" + std::to_string(std::hash<std::string_view>()(user)) + "_";
    const auto files = platform::listFolder(httpTempFolder, platform::Entries::files);
    if (!files) return files.cause();
    for (const platform::FolderEntry& file : *files)
        if (file.name.starts_with(prefix)) (void)platform::removeFile(std::string(httpTempFolder) + file.name);
    auto path = platform::makeTemporaryFile(httpTempFolder, prefix);
    if (!path) return path.cause();
    return TemporaryFile(*std::move(path));
}

platform::Outcome<TemporaryFile> TemporaryFile::create(const std::function<bool(const Sink&)>& write) {
    auto made = create();
    if (!made) return made;
    platform::File file;
    platform::Done done = file.open(made->path(), platform::File::Open::write);
    if (done && write([&](std::string_view bytes) { return bool(done = file.write(bytes)); })) return made;
    return done ? platform::Cause::malformed() : done.cause();
}

TemporaryFile::~TemporaryFile() {
    if (!path_.empty()) (void)platform::removeFile(path_);
}

std::uint64_t TemporaryFile::size() const { return platform::getFileSize(path_).value_or(0); }

}  // namespace ovx
