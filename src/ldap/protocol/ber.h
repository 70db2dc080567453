#pragma once
#include <cstdint>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The basic encoding rules of ASN.1, as far as LDAP uses them.
namespace ovx {

// One element of a request. It looks into the bytes that it was parsed from.
struct BerElement {
    enum class Class { universal, application, context, privateUse };
    Class tagClass = Class::universal;
    bool constructed = false;
    int tag = 0;
    std::string_view value;
    std::vector<BerElement> children;

    bool isSequence() const { return tagClass == Class::universal && constructed && tag == 16; }
    bool isInteger() const { return isPrimitive(2); }
    bool isContextPrimitive() const { return tagClass == Class::context && !constructed; }

    // Each answers nothing when the element is of another kind. Texts keep their bytes.
    std::optional<std::int32_t> readInteger() const { return readNumber(2); }
    std::optional<std::int32_t> readEnumerated() const { return readNumber(10); }
    std::optional<bool> readBoolean() const;
    std::optional<std::string_view> readOctetString() const;
    std::optional<std::string_view> readContextString() const;

private:
    bool isPrimitive(int universalTag) const {
        return tagClass == Class::universal && !constructed && tag == universalTag;
    }
    std::optional<std::int32_t> readNumber(int universalTag) const;
};

// Takes the first element from the front of `bytes`. Until its last byte is there only its length is looked at.
// Malformed is also what nests more than 64 levels deep or has more than 5000 elements, and a length or tag that no
// number here holds.
enum class BerParsed { element, incomplete, malformed };
[[nodiscard]] BerParsed takeBerElement(std::string_view& bytes, BerElement& element);

// Writes elements front to back, so whoever begins a constructed one knows the length of its content: see
// `encodedSize`.
class BerWriter {
public:
    enum Identifier : std::uint8_t { integer = 2, octetString = 4, enumerated = 10, sequence = 0x30, set = 0x31 };
    static constexpr Identifier application(int tag) { return Identifier(0x60 + tag); }  // constructed
    static constexpr Identifier context(int tag) { return Identifier(0x80 + tag); }      // primitive
    static constexpr std::size_t encodedSize(std::size_t length) { return 2 + lengthBytes(length) + length; }

    void begin(Identifier identifier, std::size_t length) { used_ += writeHead(room(6), identifier, length); }
    void add(Identifier identifier, std::string_view content) {
        char* const place = room(6 + content.size());
        const std::size_t head = writeHead(place, identifier, content.size());
        if (!content.empty()) std::memcpy(place + head, content.data(), content.size());
        used_ += head + content.size();
    }

    std::string_view bytes() const { return {buffer_.data(), used_}; }
    void clear() { used_ = 0; }

private:
    // Behind the first. The two upper bounds are powers of 255, as clients of this server have always had them.
    static constexpr std::size_t lengthBytes(std::size_t length) {
        return length < 128 ? 0 : length < 256 ? 1 : length <= 65025 ? 2 : length <= 16581375 ? 3 : 4;
    }
    static std::size_t writeHead(char* place, Identifier identifier, std::size_t length) {
        const std::size_t more = lengthBytes(length);
        place[0] = char(identifier);
        place[1] = char(more == 0 ? length : 0x80 + more);
        for (std::size_t i = 0; i < more; ++i) place[2 + i] = char(length >> 8 * (more - 1 - i));
        return 2 + more;
    }
    char* room(std::size_t size) {
        if (buffer_.size() - used_ < size) buffer_.resize(2 * (used_ + size));
        return buffer_.data() + used_;
    }

    std::string buffer_;
    std::size_t used_ = 0;
};

}  // namespace ovx
