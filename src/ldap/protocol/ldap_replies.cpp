#include "ldap/protocol/ldap_replies.h"

namespace ovx {
namespace {

constexpr std::size_t sendBlock = 65536;
constexpr int searchResultEntry = 4, extendedResponse = 24, responseName = 10;

constexpr std::size_t sizeOf(std::size_t length) { return BerWriter::encodedSize(length); }

std::size_t lengthOfValues(std::span<const std::string_view> values, bool typesOnly) {
    std::size_t length = 0;
    if (!typesOnly)
        for (const std::string_view value : values) length += sizeOf(value.size());
    return length;
}
std::size_t lengthOfAttribute(std::string_view name, std::size_t valuesLength) {
    return sizeOf(name.size()) + sizeOf(valuesLength);
}

}  // namespace

void LDAPReplies::sendResult(std::string_view id, int responseTag, LDAPResult result) {
    beginResult(id, responseTag, result, 0);
    flush();
}

void LDAPReplies::sendNoticeOfDisconnection(LDAPResult result) {
    constexpr std::string_view noMessage("\0", 1), name = "1.3.6.1.4.1.1466.20036";
    beginResult(noMessage, extendedResponse, result, sizeOf(name.size()));
    out_.add(BerWriter::context(responseName), name);
    flush();
}

void LDAPReplies::sendEntry(std::string_view id, LDAPEntry& entry, std::span<const RequestedAttribute> wanted,
                            bool typesOnly) {
    std::size_t attributesLength = 0;
    for (const auto& [name, attribute] : wanted)
        if (const auto values = entry.values(*attribute); !values.empty())
            attributesLength += sizeOf(lengthOfAttribute(name, lengthOfValues(values, typesOnly)));

    const std::string& entryName = entry.entryDN();
    beginMessage(id, searchResultEntry, sizeOf(entryName.size()) + sizeOf(attributesLength));
    out_.add(BerWriter::octetString, entryName);
    out_.begin(BerWriter::sequence, attributesLength);
    for (const auto& [name, attribute] : wanted) {
        const auto values = entry.values(*attribute);
        if (values.empty()) continue;
        const std::size_t valuesLength = lengthOfValues(values, typesOnly);
        out_.begin(BerWriter::sequence, lengthOfAttribute(name, valuesLength));
        out_.add(BerWriter::octetString, name);
        out_.begin(BerWriter::set, valuesLength);
        if (!typesOnly)
            for (const std::string_view value : values) out_.add(BerWriter::octetString, value);
        if (out_.bytes().size() >= sendBlock) flush();  // a client may ask for one attribute thousands of times
    }
    if (out_.bytes().size() >= sendBlock) flush();
}

void LDAPReplies::beginMessage(std::string_view id, int responseTag, std::size_t length) {
    out_.begin(BerWriter::sequence, sizeOf(id.size()) + sizeOf(length));
    out_.add(BerWriter::integer, id);
    out_.begin(BerWriter::application(responseTag), length);
}

// The code, and neither a matched name nor a diagnostic text.
void LDAPReplies::beginResult(std::string_view id, int responseTag, LDAPResult result, std::size_t lengthBehind) {
    const char code = char(result);
    beginMessage(id, responseTag, sizeOf(1) + 2 * sizeOf(0) + lengthBehind);
    out_.add(BerWriter::enumerated, {&code, 1});
    out_.add(BerWriter::octetString, {});
    out_.add(BerWriter::octetString, {});
}

void LDAPReplies::flush() {
    isHeard_ = isHeard_ && send_(out_.bytes());
    out_.clear();
}

}  // namespace ovx
