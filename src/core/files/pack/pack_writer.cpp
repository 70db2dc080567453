#include <algorithm>
#include <cerrno>

#include "core/files/pack/pack_format.h"
#include "core/files/paths.h"
#include "core/time/mail_dates.h"
namespace ovx {
using namespace pack_format;
using platform::Cause, platform::Done, platform::File;
namespace {

constexpr std::string_view growingPrefix = "ovxpack_";
constexpr std::size_t pieceSize = 256 * 1024;

// An archive that nobody holds is what a killed process left, and it can fill a disk.
void removeAbandoned(const std::string& folder) {
    for (const std::string& name : platform::listNames(folder).value_or({})) {
        if (!name.starts_with(growingPrefix) || !name.ends_with(".tmp")) continue;
        const File abandoned(folder + name, File::Open::write);
        if (abandoned.isOpen() && abandoned.size() > 0) (void)platform::removeFile(folder + name);
    }
}

}  // namespace

FilePack::Writer::~Writer() {
    if (!path_.empty()) (void)platform::removeFile(path_);
}

Done FilePack::Writer::begin(const std::string& folder, std::string_view title, std::string_view info) {
    removeAbandoned(ensureTrailingBackslash(folder));
    const auto made = platform::makeTemporaryFile(folder, growingPrefix);
    if (!made) return note(made.cause());
    path_ = *made;
    block_.title = title;
    block_.info = info;
    pending_.assign(headerSize + blockSize, '\0');
    return note(file_.open(path_, File::Open::write));
}

Done FilePack::Writer::addFile(std::string_view path) {
    if (path.size() >= pathWidth) return Cause(ENAMETOOLONG);
    if (!part_ && block_.parts > 0) return Cause::malformed();  // files stand in front of parts
    File source(path, File::Open::read);
    if (!source.isOpen()) return file_.isStillAt(path) ? Done() : source.whyNotOpen();  // it does not hold itself
    const std::uint64_t size = source.size();
    const auto time = source.lastWriteTime();
    if (!time) return time.cause();
    if (size > UINT32_MAX) return Cause(EFBIG);
    if (const Done room = makeRoom(entrySize + size); !room) return room;

    Entry entry{std::uint32_t(size), std::string(path), fileTimeToTimeStamp(*time, true)};
    replaceChar(entry.path, '/', '\\');
    const Done added = append(encode(entry), source, size);
    if (added) ++(part_ ? part_->block : block_).files;
    return added;
}

Done FilePack::Writer::makeRoom(std::uint64_t bytes) {
    if (!part_ || position() - part_->at + bytes <= part_->most) return {};
    if (headerSize + blockSize + bytes > part_->most) return Cause(EFBIG);
    const Part full = *part_;
    return beginPart(full.block.title, full.block.info, full.most);
}

Done FilePack::Writer::addPart(std::string_view archive) {
    File source(archive, File::Open::read);
    if (!source.isOpen()) return source.whyNotOpen();
    const std::uint64_t size = source.size();
    const auto header = readRecord(source, 0, headerSize);
    if (part_ || !header || numberAt(*header, 0) != formatVersion || size < headerSize + blockSize || size > UINT32_MAX)
        return Cause::malformed();
    const std::uint64_t length = size - headerSize;
    const Done added = append(RecordWriter(headerSize).number(std::uint32_t(length)).done(), source, length);
    if (added) ++block_.parts;
    return added;
}

Done FilePack::Writer::beginPart(std::string_view title, std::string_view info, std::uint32_t most) {
    if (const Done ended = endPart(); !ended) return ended;
    part_ = Part{.block = {std::string(title), {}, std::string(info)}, .at = position(), .most = most};
    pending_.append(headerSize + blockSize, '\0');
    return {};
}

Done FilePack::Writer::endPart() {
    if (!part_) return {};
    Part part = *std::exchange(part_, std::nullopt);
    part.block.timeStamp = currentTimeStamp();
    ++block_.parts;
    const auto length = std::uint32_t(position() - part.at - headerSize);
    return overwriteAt(part.at, RecordWriter(headerSize).number(length).done() + encode(part.block));
}

Done FilePack::Writer::finish(std::string_view target, bool overwrite) {
    block_.timeStamp = currentTimeStamp();
    Done done = endPart();
    if (done) done = overwriteAt(0, RecordWriter(headerSize).number(formatVersion).done() + encode(block_));
    if (done) done = file_.flush();
    if (done) done = overwrite ? platform::renameOver(path_, target) : platform::moveFile(path_, target);
    if (!done) return done;
    path_.clear();
    file_.close();
    (void)platform::flushFolder(target.substr(0, target.size() - getFileNamePart(target).size()));
    return {};
}

// A source that ends early leaves no trace.
Done FilePack::Writer::append(std::string_view record, File& source, std::uint64_t bytes) {
    const std::uint64_t begin = position();
    pending_ += record;
    for (;;) {
        if (pending_.size() >= pieceSize && !drain()) return failure_;
        if (bytes == 0) return {};
        const std::size_t filled = pending_.size();
        pending_.resize(filled + std::size_t(std::min<std::uint64_t>(bytes, pieceSize)));
        const auto got = source.read(pending_.data() + filled, pending_.size() - filled);
        pending_.resize(filled + got.value_or(0));
        if (got.value_or(0) == 0) {
            if (drain() && note(file_.truncate(begin)) && note(file_.seek(begin))) written_ = begin;
            return got ? Cause::malformed() : got.cause();
        }
        bytes -= *got;
    }
}

Done FilePack::Writer::overwriteAt(std::uint64_t at, std::string_view bytes) {
    (void)(drain() && note(file_.seek(at)) && note(file_.write(bytes)) && note(file_.seek(written_)));
    return failure_;
}

Done FilePack::Writer::drain() {
    const Done done = note(file_.write(pending_));
    written_ += pending_.size();
    pending_.clear();
    return done;
}

Done FilePack::Writer::note(Done done) {
    if (!done) failure_ = done.cause();
    return done;
}

}  // namespace ovx
