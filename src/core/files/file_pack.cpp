/*
 * Drives one archive at a time through a writer or a reader, and turns calls that lack the one
 * they need into failures or empty answers. Writing runs from `begin` through the add and part
 * calls to `finish`, which uses up the writer whether it succeeds or not. Reading starts with
 * `open`, which checks length and version before it makes the reader that the getters and
 * `openPart` ask. `begin` and `open` first drop whatever the object held.
 */
#include "core/files/file_pack.h"

#include <algorithm>

#include "core/crypto/random_text.h"
#include "core/files/folders.h"
#include "core/files/pack/pack_format.h"
#include "core/files/paths.h"
#include "core/time/mail_dates.h"
namespace ovx {
using namespace pack_format;
using platform::Cause, platform::Done, platform::File;

FilePack::FilePack(std::string_view workFolder) : workFolder_(workFolder) {}
// Defaulted here because the header only declares `Writer` and `Reader`, and the unique_ptr
// members need the whole types to destroy them.
FilePack::~FilePack() = default;
FilePack::FilePack(FilePack&&) noexcept = default;
FilePack& FilePack::operator=(FilePack&&) noexcept = default;

void FilePack::reset() {
    writer_.reset();
    reader_.reset();
}

// --- writing

Done FilePack::begin(std::string_view title, std::string_view info) {
    reset();
    writer_ = std::make_unique<Writer>();
    return unlessBroken(writer_->begin(workFolder_, title, info));
}
// Drops a writer that can't go on, so that `isBuilding` turns false and later adds fail; a file
// that merely could not be added leaves it in place. Callers check `writer_` first.
Done FilePack::unlessBroken(Done done) {
    if (writer_->isBroken()) reset();
    return done;
}
bool FilePack::isBuilding() const { return writer_ != nullptr; }

Done FilePack::addFile(std::string_view path) {
    return writer_ ? unlessBroken(writer_->addFile(path)) : Cause::malformed();
}
bool FilePack::addFolder(std::string_view path, bool recursive, const std::vector<std::string>& exclude) {
    const std::string folder = normalizeFolderPath(path);
    bool good = isBuilding();
    const auto add = [&](const std::string& file) {
        // An excluded name must match exactly and counts as success. A file that fails only clears
        // `good`, and the walk goes on.
        if (std::ranges::count(exclude, getFileNamePart(file)) == 0 && !addFile(folder + file)) good = false;
        return isBuilding();
    };
    // The walk stands left of `&&` because `good` has its final value only after it.
    return walkFolder(folder, add, [&](const std::string&) { return recursive; }) && good;
}
bool FilePack::addPart(std::string_view archive) { return writer_ && unlessBroken(writer_->addPart(archive)); }
Done FilePack::beginPart(std::string_view title, std::string_view info, std::uint32_t most) {
    return writer_ ? unlessBroken(writer_->beginPart(title, info, most)) : Cause::malformed();
}
Done FilePack::endPart() { return writer_ ? unlessBroken(writer_->endPart()) : Cause::malformed(); }

Done FilePack::finish(std::string_view target, bool overwrite) {
    const auto writer = std::move(writer_);  // whatever comes, nothing of it stays
    return writer ? writer->finish(target, overwrite) : Cause::malformed();
}
std::optional<std::string> FilePack::finishToTempFile() {
    const std::string path = ensureTrailingBackslash(workFolder_) + currentTimeStamp() + "_" + randomAlnum(15) + ".tmp";
    // Without overwriting, a name that is already in use makes this fail instead of replacing that
    // file.
    if (!finish(path, false)) return {};
    return path;
}

// --- reading

bool FilePack::open(std::string_view path) {
    reset();
    if (platform::getFileSize(path).value_or(0) < headerSize) return false;  // to open a pipe would wait for its writer
    auto file = std::make_shared<File>(path, File::Open::read);
    const auto header = file->isOpen() ? readRecord(*file, 0, headerSize) : std::nullopt;
    if (!header || numberAt(*header, 0) != formatVersion) return false;
    // Read before the next call, whose arguments move `file` away.
    const std::uint64_t size = file->size();
    reader_ = Reader::open(std::move(file), headerSize, size);
    return reader_ != nullptr;
}
std::string FilePack::getTitle() const { return reader_ ? reader_->block.title : std::string(); }
std::string FilePack::getInfo() const { return reader_ ? reader_->block.info : std::string(); }
std::string FilePack::getTimeStamp() const { return reader_ ? reader_->block.timeStamp : std::string(); }
std::uint32_t FilePack::getFileCount() const { return reader_ ? reader_->block.files : 0; }
std::uint32_t FilePack::getPartCount() const { return reader_ ? reader_->block.parts : 0; }

std::optional<FilePack> FilePack::openPart(std::uint32_t index) {
    auto part = reader_ ? reader_->openPart(index) : nullptr;
    if (!part) return {};
    FilePack pack(workFolder_);
    pack.reader_ = std::move(part);
    return pack;
}
std::optional<std::string> FilePack::getPartTitle(std::uint32_t index) {
    // Opens the part anew for this one answer; for several values, keep the result of `openPart`.
    const auto part = openPart(index);
    if (!part) return {};
    return part->getTitle();
}
std::optional<std::uint32_t> FilePack::getPartFileCount(std::uint32_t index) {
    const auto part = openPart(index);
    if (!part) return {};
    return part->getFileCount();
}
std::optional<std::uint32_t> FilePack::getPartLength(std::uint32_t index) {
    const auto at = reader_ ? reader_->findPart(index) : std::nullopt;
    const auto header = at ? readRecord(*reader_->file, *at, headerSize) : std::nullopt;
    if (!header) return {};
    // In a part's header this number is its length, where the header of the whole file has the
    // format version.
    return numberAt(*header, 0);
}

}  // namespace ovx
