#pragma once
#include <array>
#include <bitset>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/files/little_endian.h"

// The format of a compiled directory: a header, an index section for each field, then the records in the order of their
// addresses. A section lists its field of every record, with the record's place, so that a search reads no more than
// the fields that it asks about. Backups hold these files, so the format stays as it is.
namespace ovx::directory {

// In the order of `AddressBookEntry::eachField`.
enum Field : std::size_t {
    commonName,
    userId,
    domainComponent,
    givenName,
    surname,
    organization,
    organizationalUnit,
    street,
    locality,
    state,
    postalCode,
    countryCode,
    telephoneNumber,
    description,
    fieldCount
};
using Fields = std::bitset<fieldCount>;
using Record = std::array<std::string_view, fieldCount>;  // it looks into bytes that somebody else keeps

constexpr std::size_t headerSize = 6274, longestText = 255, indexEntryStart = 8;
constexpr std::size_t longestRecord = fieldCount * (1 + longestText), longestIndexEntry = indexEntryStart + longestText;

struct Span {
    std::uint32_t offset = 0, size = 0;
    std::uint64_t end() const { return std::uint64_t(offset) + size; }
};
struct Header {
    std::uint32_t count = 0;
    std::array<Span, fieldCount> sections;
    Span records;

    std::string bytes() const;
    // Nothing when it is of another version, or names bytes beyond the end of the file.
    static std::optional<Header> parse(std::string_view bytes, std::uint64_t fileSize);
};

void appendRecord(std::string& out, const Record& record);
void appendIndexEntry(std::string& out, std::string_view text, std::uint32_t recordOffset);

// The three take what they read from the front of `bytes`, and are false when there are too few.
[[nodiscard]] inline bool takeText(std::string_view& bytes, std::size_t start, std::string_view& text) {
    if (bytes.empty()) return false;
    const std::size_t length = static_cast<unsigned char>(bytes.front());
    if (bytes.size() < start + length) return false;
    text = {bytes.data() + start, length};
    bytes.remove_prefix(start + length);
    return true;
}
[[nodiscard]] inline bool takeRecord(std::string_view& bytes, Record& record) {
    for (std::string_view& text : record)
        if (!takeText(bytes, 1, text)) return false;
    return true;
}
[[nodiscard]] inline bool takeIndexEntry(std::string_view& bytes, std::string_view& text, std::uint32_t& recordOffset) {
    if (!takeText(bytes, indexEntryStart, text)) return false;
    std::string_view offset(text.data() - sizeof recordOffset, sizeof recordOffset);
    return takeNumber(offset, recordOffset);
}

}  // namespace ovx::directory
