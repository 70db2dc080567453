#include "core/files/file_pack.h"

#include <algorithm>
#include <array>

#include "core/crypto/random_text.h"
#include "core/files/folders.h"
#include "core/files/little_endian.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "core/time/mail_dates.h"
namespace ovx {
namespace {
using platform::File;

// An archive is a header, a block, the file entries, then the parts. A part has a header of its own, which begins with
// its length, and is an archive without the first one. Numbers are little-endian, texts end at a zero byte.
constexpr std::uint32_t formatVersion = 3;
constexpr std::size_t headerSize = 68, blockSize = 1308, entrySize = 392;
constexpr std::size_t titleWidth = 256, stampWidth = 20, infoWidth = 512, pathWidth = 257;
constexpr unsigned deepestPart = 199;

struct Block {
    std::string title, timeStamp, info;
    std::uint32_t parts = 0, files = 0;
};
struct Entry {
    std::uint32_t size = 0;
    std::string path, lastWrite;
};

class RecordWriter {
public:
    explicit RecordWriter(std::size_t size) : size_(size) {}
    RecordWriter& number(std::uint32_t value) {
        appendNumber(bytes_, value);
        return *this;
    }
    RecordWriter& text(std::string_view value, std::size_t width) {
        const std::size_t end = bytes_.size() + width;
        bytes_ += truncateString(value, width - 1);
        return skipTo(end);
    }
    RecordWriter& skipTo(std::size_t offset) {
        bytes_.resize(offset, '\0');
        return *this;
    }
    std::string done() { return std::move(skipTo(size_).bytes_); }

private:
    std::size_t size_;
    std::string bytes_;
};
std::uint32_t numberAt(std::string_view record, std::size_t offset) {
    std::uint32_t value = 0;
    record.remove_prefix(offset);
    (void)takeNumber(record, value);
    return value;
}
std::string textAt(std::string_view record, std::size_t offset, std::size_t width) {
    const std::string_view field = record.substr(offset, width);
    return std::string(field.substr(0, field.find('\0')));
}

std::string encode(const Block& block) {
    return RecordWriter(blockSize)
        .text(block.title, titleWidth)
        .text(block.timeStamp, stampWidth)
        .number(block.parts)
        .number(block.files)
        .text(block.info, infoWidth)
        .done();
}
Block decodeBlock(std::string_view record) {
    return {textAt(record, 0, titleWidth), textAt(record, 256, stampWidth), textAt(record, 284, infoWidth),
            numberAt(record, 276), numberAt(record, 280)};
}
std::string encode(const Entry& entry) {
    return RecordWriter(entrySize)
        .number(entry.size)
        .text(entry.path, pathWidth)
        .skipTo(268)
        .text(entry.lastWrite, stampWidth)  // creation, which this system's disks do not offer
        .text(entry.lastWrite, stampWidth)
        .text(entry.lastWrite, stampWidth)  // last access
        .done();
}
Entry decodeEntry(std::string_view record) {
    return {numberAt(record, 0), textAt(record, 4, pathWidth), textAt(record, 288, stampWidth)};
}

enum class Copied { all, sourceFailed, targetFailed };
Copied copyBytes(File& from, File& to, std::uint64_t count) {
    std::string piece(std::size_t(std::clamp<std::uint64_t>(count, 1, 65536)), '\0');
    while (count > 0) {
        const auto n = from.read(piece.data(), std::size_t(std::min<std::uint64_t>(count, piece.size())));
        if (!n || *n == 0) return Copied::sourceFailed;
        if (!to.write(std::string_view(piece).substr(0, *n))) return Copied::targetFailed;
        count -= *n;
    }
    return Copied::all;
}
std::optional<std::string> readRecord(File& file, std::uint64_t at, std::size_t size) {
    std::string record(size, '\0');
    if (!file.seek(at)) return {};
    for (std::size_t done = 0; done < size;) {
        const auto n = file.read(record.data() + done, size - done);
        if (!n || *n == 0) return {};
        done += *n;
    }
    return record;
}

// Whether one folder is the other or lies in it, wherever links lead.
bool isBelow(std::string_view folder, std::string_view root) {
    return ensureTrailingBackslash(platform::realPath(folder))
        .starts_with(ensureTrailingBackslash(platform::realPath(root)));
}

// A file of the writer's own, gone with it unless it was handed on.
struct TemporaryFile {
    std::string path;
    File file;
    explicit TemporaryFile(const std::string& folder) {
        const auto made = platform::makeTemporaryFile(folder, "pack_");
        if (made && !file.open(path = *made, File::Open::write)) remove();
    }
    ~TemporaryFile() { remove(); }
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;
    void remove() {
        file.close();
        if (!path.empty()) (void)platform::removeFile(path);
        path.clear();
    }
};
}  // namespace

struct FilePack::Writer {
    explicit Writer(const std::string& folder) : entries(folder), parts(folder) {}
    TemporaryFile entries, parts;  // the first begins with room for the header and the block
    Block block;
};

struct FilePack::Reader {
    std::shared_ptr<File> file;  // parts read from the same one
    std::uint64_t end = 0;       // of the archive within it
    Block block;
    std::vector<std::uint64_t> entries, parts;  // where those that were seen begin, and the one after them

    // Where an item begins; those in front of it are walked over once.
    template <class Length>
    std::optional<std::uint64_t> find(std::vector<std::uint64_t>& starts, std::uint32_t index, std::size_t size,
                                      Length&& length) {
        while (starts.size() <= index) {
            const auto record = readRecord(*file, starts.back(), size);
            if (!record) return {};
            const std::uint64_t next = starts.back() + size + length(*record);
            if (next > end) return {};
            starts.push_back(next);
        }
        return starts[index];
    }
    std::optional<std::uint64_t> findEntry(std::uint32_t index) {
        if (index > block.files) return {};
        return find(entries, index, entrySize, [](std::string_view record) { return numberAt(record, 0); });
    }
    std::optional<std::uint64_t> findPart(std::uint32_t index) {
        if (index >= block.parts) return {};
        if (parts.empty()) {
            const auto first = findEntry(block.files);
            if (!first) return {};
            parts.push_back(*first);
        }
        return find(parts, index, headerSize, [](std::string_view record) { return numberAt(record, 0); });
    }
    static std::unique_ptr<Reader> open(std::shared_ptr<File> file, std::uint64_t at, std::uint64_t end) {
        const auto record = end >= at + blockSize ? readRecord(*file, at, blockSize) : std::nullopt;
        if (!record) return nullptr;
        auto reader = std::make_unique<Reader>();
        reader->file = std::move(file);
        reader->end = end;
        reader->block = decodeBlock(*record);
        reader->entries.push_back(at + blockSize);
        return reader;
    }
    std::unique_ptr<Reader> openPart(std::uint32_t index) {
        const auto at = findPart(index);
        const auto header = at ? readRecord(*file, *at, headerSize) : std::nullopt;
        if (!header) return nullptr;
        const std::uint64_t begin = *at + headerSize, partEnd = begin + numberAt(*header, 0);
        return partEnd > end ? nullptr : open(file, begin, partEnd);
    }
};

FilePack::FilePack(std::string_view workFolder) : workFolder_(workFolder) {}
FilePack::~FilePack() = default;
FilePack::FilePack(FilePack&&) noexcept = default;
FilePack& FilePack::operator=(FilePack&&) noexcept = default;
void FilePack::reset() {
    writer_.reset();
    reader_.reset();
}

// --- writing

bool FilePack::begin(std::string_view title, std::string_view info) {
    reset();
    auto writer = std::make_unique<Writer>(workFolder_);
    writer->block.title = title;
    writer->block.info = info;
    const std::string room(headerSize + blockSize, '\0');
    if (!writer->parts.file.isOpen() || !writer->entries.file.write(room)) return false;
    writer_ = std::move(writer);
    return true;
}
bool FilePack::isBuilding() const { return writer_ != nullptr; }

bool FilePack::addFile(std::string_view path) {
    if (!writer_ || path.size() >= pathWidth) return false;
    File source(path, File::Open::read);
    const std::uint64_t size = source.size();
    const auto time = source.lastWriteTime();
    if (!time || size > UINT32_MAX) return false;
    Entry entry{std::uint32_t(size), std::string(path), fileTimeToTimeStamp(*time, true)};
    replaceChar(entry.path, '/', '\\');

    File& target = writer_->entries.file;
    const std::uint64_t begin = target.position();
    const Copied copied = target.write(encode(entry)) ? copyBytes(source, target, size) : Copied::targetFailed;
    if (copied == Copied::all) {
        ++writer_->block.files;
        return true;
    }
    // A source that got shorter meanwhile leaves no trace; a full disk is the end of the archive.
    if (copied == Copied::targetFailed || !target.truncate(begin) || !target.seek(begin)) reset();
    return false;
}

bool FilePack::addFolder(std::string_view path, bool recursive, const std::vector<std::string>& exclude) {
    const std::string folder = normalizeFolderPath(path);
    const auto content = platform::listFolder(folder);
    if (!writer_ || !content) return false;
    bool good = true;
    for (const auto& item : *content) {
        const std::string inside = folder + item.name;
        if (!item.isFolder) {
            const bool wanted = std::find(exclude.begin(), exclude.end(), item.name) == exclude.end();
            if (wanted && !addFile(inside)) good = false;
        } else if (recursive) {
            const bool leadsUp = platform::isLink(inside) && isBelow(folder, inside);
            if (!leadsUp && !addFolder(inside, true, exclude)) good = false;
        }
        if (!writer_) return false;
    }
    return good;
}

bool FilePack::addPart(std::string_view archive) {
    if (!writer_) return false;
    File source(archive, File::Open::read);
    const std::uint64_t size = source.size();
    const auto header = source.isOpen() ? readRecord(source, 0, headerSize) : std::nullopt;
    if (!header || numberAt(*header, 0) != formatVersion || size < headerSize + blockSize || size > UINT32_MAX)
        return false;
    const std::uint64_t length = size - headerSize;
    File& target = writer_->parts.file;
    const bool done = target.write(RecordWriter(headerSize).number(std::uint32_t(length)).done()) &&
                      copyBytes(source, target, length) == Copied::all;
    if (done)
        ++writer_->block.parts;
    else
        reset();
    return done;
}

bool FilePack::finish(std::string_view target, bool overwrite) {
    const auto writer = std::move(writer_);  // whatever comes, nothing of it stays
    if (!writer) return false;
    File &entries = writer->entries.file, &parts = writer->parts.file;
    writer->block.timeStamp = currentTimeStamp();
    const std::uint64_t partBytes = parts.position();
    const bool whole = parts.seek(0) && copyBytes(parts, entries, partBytes) == Copied::all && entries.seek(0) &&
                       entries.write(RecordWriter(headerSize).number(formatVersion).done() + encode(writer->block)) &&
                       entries.flush();
    if (!whole) return false;
    entries.close();
    const bool moved = overwrite ? platform::renameOver(writer->entries.path, target)
                                 : platform::moveFile(writer->entries.path, target);
    if (moved) writer->entries.path.clear();
    return moved;
}
std::optional<std::string> FilePack::finishToTempFile() {
    if (!writer_) return {};
    const std::string path = ensureTrailingBackslash(workFolder_) + currentTimeStamp() + "_" + randomAlnum(15) + ".tmp";
    if (!finish(path, false)) return {};
    return path;
}

// --- reading

bool FilePack::open(std::string_view path) {
    reset();
    auto file = std::make_shared<File>(path, File::Open::read);
    const auto header = file->isOpen() ? readRecord(*file, 0, headerSize) : std::nullopt;
    if (!header || numberAt(*header, 0) != formatVersion) return false;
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
    return numberAt(*header, 0);
}

namespace {
// Where an entry may go; nothing when it would leave the folders that it is meant for, be it through a link.
std::optional<std::string> findPlace(std::string_view stored, const FilePack::Destination& to) {
    std::string path = ensureTrailingBackslash(to.folder);
    if (path.empty() && (stored.starts_with('\\') || stored.starts_with('/'))) path = "\\";
    const std::size_t begin = path.size();
    for (std::string& name : splitString(normalizeFolderPath(stored), '\\'))
        if (name != "." && name != "..") path.append(path.size() > begin ? "\\" : "").append(name);
    if (path.size() == begin) return {};
    path = platform::absolutePath(path);
    const std::string_view folder = getFolderPart(path);
    const bool allowed = to.folder.empty() ? std::any_of(to.allowedRoots.begin(), to.allowedRoots.end(),
                                                         [&](const std::string& root) { return isBelow(folder, root); })
                                           : isBelow(folder, to.folder);
    if (!allowed) return {};
    return path;
}
}  // namespace

bool FilePack::extractEntry(std::uint32_t index, bool overwrite, const Destination& to) {
    if (!reader_ || index >= reader_->block.files) return false;
    const auto at = reader_->findEntry(index + 1) ? reader_->findEntry(index) : std::nullopt;  // it is there to its end
    const auto record = at ? readRecord(*reader_->file, *at, entrySize) : std::nullopt;
    if (!record) return false;
    const Entry entry = decodeEntry(*record);
    const auto target = findPlace(entry.path, to);
    if (!target || (!overwrite && platform::fileExists(*target))) return false;

    // Written beside its place, so that a full disk spoils nothing.
    const std::string folder(getFolderPart(*target));
    if (!createFolderPath(folder)) return false;
    TemporaryFile fresh(folder);
    if (!fresh.file.isOpen() || copyBytes(*reader_->file, fresh.file, entry.size) != Copied::all) return false;
    if (const auto time = timeStampToFileTime(entry.lastWrite, true)) (void)fresh.file.setLastWriteTime(*time);
    if (!fresh.file.flush()) return false;
    fresh.file.close();
    const bool placed = overwrite ? platform::renameOver(fresh.path, *target) : platform::moveFile(fresh.path, *target);
    if (placed) fresh.path.clear();
    return placed;
}

bool FilePack::extractAll(bool overwrite, bool recursive, const Destination& to) {
    return extractLevel(overwrite, recursive, to, 0);
}
bool FilePack::extractLevel(bool overwrite, bool recursive, const Destination& to, unsigned depth) {
    if (!reader_ || depth > deepestPart) return false;
    bool good = true;
    // An entry whose end is missing ends the walk: nothing can be found behind it.
    for (std::uint32_t i = 0; i < getFileCount(); ++i) {
        if (!extractEntry(i, overwrite, to)) good = false;
        if (!reader_->findEntry(i + 1)) return false;
    }
    for (std::uint32_t i = 0; recursive && i < getPartCount(); ++i) {
        auto part = openPart(i);
        if (!part) return false;
        if (!part->extractLevel(overwrite, true, to, depth + 1)) good = false;
    }
    return good;
}

}  // namespace ovx
