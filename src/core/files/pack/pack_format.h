#pragma once
#include "core/files/file_pack.h"
#include "core/files/little_endian.h"
#include "core/text/strings.h"
#include "platform/files.h"
namespace ovx {

// The inside of `FilePack`.
namespace pack_format {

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
inline std::uint32_t numberAt(std::string_view record, std::size_t offset) {
    std::uint32_t value = 0;
    record.remove_prefix(offset);
    (void)takeNumber(record, value);
    return value;
}
inline std::string textAt(std::string_view record, std::size_t offset, std::size_t width) {
    const std::string_view field = record.substr(offset, width);
    return std::string(field.substr(0, field.find('\0')));
}

inline std::string encode(const Block& block) {
    return RecordWriter(blockSize)
        .text(block.title, titleWidth)
        .text(block.timeStamp, stampWidth)
        .number(block.parts)
        .number(block.files)
        .text(block.info, infoWidth)
        .done();
}
inline Block decodeBlock(std::string_view record) {
    return {textAt(record, 0, titleWidth), textAt(record, 256, stampWidth), textAt(record, 284, infoWidth),
            numberAt(record, 276), numberAt(record, 280)};
}
inline std::string encode(const Entry& entry) {
    return RecordWriter(entrySize)
        .number(entry.size)
        .text(entry.path, pathWidth)
        .skipTo(268)
        .text(entry.lastWrite, stampWidth)  // creation, which this system's disks do not offer
        .text(entry.lastWrite, stampWidth)
        .text(entry.lastWrite, stampWidth)  // last access
        .done();
}
inline Entry decodeEntry(std::string_view record) {
    return {numberAt(record, 0), textAt(record, 4, pathWidth), textAt(record, 288, stampWidth)};
}

inline std::optional<std::string> readRecord(platform::File& file, std::uint64_t at, std::size_t size) {
    std::string record(size, '\0');
    if (!file.seek(at)) return {};
    for (std::size_t done = 0; done < size;) {
        const auto n = file.read(record.data() + done, size - done);
        if (!n || *n == 0) return {};
        done += *n;
    }
    return record;
}

}  // namespace pack_format

// The archive that grows: one file, written from its start to its end but for the headers.
class FilePack::Writer {
public:
    ~Writer();
    platform::Done begin(const std::string& folder, std::string_view title, std::string_view info);
    platform::Done addFile(std::string_view path);
    platform::Done addPart(std::string_view archive);
    platform::Done beginPart(std::string_view title, std::string_view info, std::uint32_t most);
    platform::Done endPart();
    platform::Done finish(std::string_view target, bool overwrite);
    bool isBroken() const { return bool(failure_); }

private:
    struct Part {
        pack_format::Block block;
        std::uint64_t at = 0;  // of its header
        std::uint32_t most = 0;
    };
    std::uint64_t position() const { return written_ + pending_.size(); }
    platform::Done makeRoom(std::uint64_t bytes);
    platform::Done append(std::string_view record, platform::File& source, std::uint64_t bytes);
    platform::Done overwriteAt(std::uint64_t at, std::string_view bytes);
    platform::Done drain();
    platform::Done note(platform::Done done);

    std::string path_;
    platform::File file_;
    std::uint64_t written_ = 0;
    std::string pending_;
    platform::Cause failure_;  // of the archive itself
    pack_format::Block block_;
    std::optional<Part> part_;
};

struct FilePack::Reader {
    std::shared_ptr<platform::File> file;  // parts read from the same one
    std::uint64_t end = 0;                 // of the archive within it
    pack_format::Block block;
    std::vector<std::uint64_t> entries, parts;  // where those that were seen begin, and the one after them

    // Where an item begins; those in front of it are walked over once.
    template <class Length>
    std::optional<std::uint64_t> find(std::vector<std::uint64_t>& starts, std::uint32_t index, std::size_t size,
                                      Length&& length) {
        while (starts.size() <= index) {
            const auto record = pack_format::readRecord(*file, starts.back(), size);
            if (!record) return {};
            const std::uint64_t next = starts.back() + size + length(*record);
            if (next > end) return {};
            starts.push_back(next);
        }
        return starts[index];
    }
    std::optional<std::uint64_t> findEntry(std::uint32_t index) {
        if (index > block.files) return {};
        return find(entries, index, pack_format::entrySize,
                    [](std::string_view record) { return pack_format::numberAt(record, 0); });
    }
    std::optional<std::uint64_t> findPart(std::uint32_t index) {
        if (index >= block.parts) return {};
        if (parts.empty()) {
            const auto first = findEntry(block.files);
            if (!first) return {};
            parts.push_back(*first);
        }
        return find(parts, index, pack_format::headerSize,
                    [](std::string_view record) { return pack_format::numberAt(record, 0); });
    }
    static std::unique_ptr<Reader> open(std::shared_ptr<platform::File> file, std::uint64_t at, std::uint64_t end) {
        const auto record = end >= at + pack_format::blockSize
                                ? pack_format::readRecord(*file, at, pack_format::blockSize)
                                : std::nullopt;
        if (!record) return nullptr;
        auto reader = std::make_unique<Reader>();
        reader->file = std::move(file);
        reader->end = end;
        reader->block = pack_format::decodeBlock(*record);
        reader->entries.push_back(at + pack_format::blockSize);
        return reader;
    }
    std::unique_ptr<Reader> openPart(std::uint32_t index) {
        const auto at = findPart(index);
        const auto header = at ? pack_format::readRecord(*file, *at, pack_format::headerSize) : std::nullopt;
        if (!header) return nullptr;
        const std::uint64_t begin = *at + pack_format::headerSize, partEnd = begin + pack_format::numberAt(*header, 0);
        return partEnd > end ? nullptr : open(file, begin, partEnd);
    }
};

}  // namespace ovx
