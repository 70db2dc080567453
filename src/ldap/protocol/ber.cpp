#include "ldap/protocol/ber.h"

#include <climits>

namespace ovx {
namespace {

constexpr int deepestLevel = 64;
constexpr int mostElements = 5000;  // each takes thirty times the memory of its two bytes

// Identifier and length; the element's value is then its content.
BerParsed takeFrame(std::string_view& bytes, BerElement& element) {
    std::string_view rest = bytes;
    unsigned byte = 0;
    const auto takeByte = [&] {
        if (rest.empty()) return false;
        byte = static_cast<unsigned char>(rest.front());
        rest.remove_prefix(1);
        return true;
    };

    if (!takeByte()) return BerParsed::incomplete;
    element.tagClass = BerElement::Class(byte >> 6);
    element.constructed = (byte & 0x20) != 0;
    element.tag = int(byte & 0x1F);
    if (element.tag == 0x1F) {
        element.tag = 0;
        do {
            if (element.tag > INT_MAX >> 7) return BerParsed::malformed;
            if (!takeByte()) return BerParsed::incomplete;
            element.tag = element.tag << 7 | int(byte & 0x7F);
        } while (byte & 0x80);
    }

    if (!takeByte()) return BerParsed::incomplete;
    std::size_t length = byte;
    if (byte >= 0x80) {
        unsigned more = byte & 0x7F;
        if (more > 4) return BerParsed::malformed;
        for (length = 0; more > 0; --more) {
            if (!takeByte()) return BerParsed::incomplete;
            length = length << 8 | byte;
        }
    }
    if (length > rest.size()) return BerParsed::incomplete;
    element.value = rest.substr(0, length);
    bytes = rest.substr(length);
    return BerParsed::element;
}

}  // namespace

BerParsed takeBerElement(std::string_view& bytes, BerElement& element) {
    element = {};
    if (const BerParsed frame = takeFrame(bytes, element); frame != BerParsed::element) return frame;

    struct Open {
        BerElement* element;
        std::string_view rest;  // of its content
    };
    std::vector<Open> path;
    int count = 0;
    if (element.constructed) path.push_back({&element, element.value});
    while (!path.empty()) {
        if (path.back().rest.empty()) {
            path.pop_back();
            continue;
        }
        BerElement& child = path.back().element->children.emplace_back();
        if (path.size() == deepestLevel || ++count > mostElements || takeFrame(path.back().rest, child) != BerParsed::element)
            return BerParsed::malformed;
        if (child.constructed) path.push_back({&child, child.value});
    }
    return BerParsed::element;
}

std::optional<std::int32_t> BerElement::readNumber(int universalTag) const {
    if (!isPrimitive(universalTag) || value.empty() || value.size() > 4) return {};
    std::uint32_t number = value.front() & 0x80 ? UINT32_MAX : 0;
    for (const char c : value) number = number << 8 | static_cast<unsigned char>(c);
    return std::int32_t(number);
}
std::optional<bool> BerElement::readBoolean() const {
    if (!isPrimitive(1) || value.size() != 1) return {};
    return value.front() != 0;
}
std::optional<std::string_view> BerElement::readOctetString() const {
    return isPrimitive(4) ? std::optional(value) : std::nullopt;
}
std::optional<std::string_view> BerElement::readContextString() const {
    return isContextPrimitive() ? std::optional(value) : std::nullopt;
}

}  // namespace ovx
