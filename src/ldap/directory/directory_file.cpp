#include "ldap/directory/directory_file.h"

namespace ovx::directory {
namespace {

constexpr std::uint16_t version = 1;
constexpr std::size_t smallGap = 256, largeGap = 1024;  // of zero bytes

// The header from its first byte to its last: `number` is called for each that it holds, `gap` for what lies between.
template <class SomeHeader, class Number, class Gap>
void walk(SomeHeader& header, std::uint16_t& itsVersion, Number&& number, Gap&& gap) {
    const auto span = [&](auto& s) { number(s.offset), number(s.size), gap(smallGap); };
    std::uint32_t sectionCount = fieldCount;
    number(itsVersion), gap(smallGap);
    number(sectionCount), number(header.count), gap(largeGap);
    for (auto& section : header.sections) span(section);
    span(header.records), gap(largeGap);
}

}  // namespace

std::string Header::bytes() const {
    std::string out;
    std::uint16_t itsVersion = version;
    walk(
        *this, itsVersion, [&](auto value) { appendNumber(out, value); },
        [&](std::size_t size) { out.append(size, '\0'); });
    return out;
}

std::optional<Header> Header::parse(std::string_view bytes, std::uint64_t fileSize) {
    if (bytes.size() < headerSize) return {};
    Header header;
    std::uint16_t itsVersion = 0;
    walk(
        header, itsVersion, [&](auto& value) { (void)takeNumber(bytes, value); },
        [&](std::size_t size) { bytes.remove_prefix(size); });
    if (itsVersion != version || header.records.end() > fileSize) return {};
    for (const Span& section : header.sections)
        if (section.end() > fileSize) return {};
    return header;
}

void appendRecord(std::string& out, const Record& record) {
    for (const std::string_view text : record) out.append(1, char(text.size())).append(text);
}

void appendIndexEntry(std::string& out, std::string_view text, std::uint32_t recordOffset) {
    appendNumber(out, std::uint32_t(text.size()));
    appendNumber(out, recordOffset);
    out.append(text);
}

}  // namespace ovx::directory
