#include "platform/letters.h"

#include <climits>
#include <clocale>
#include <cwchar>
#include <cwctype>
#include <vector>

#include "platform/ascii.h"
namespace ovx::platform {
namespace {

// The C library knows all letters, but asks the thread's locale for their bytes.
class UnicodeLetters {
public:
    UnicodeLetters() {
        if (letters()) before_ = ::uselocale(letters());
    }
    ~UnicodeLetters() {
        if (before_) ::uselocale(before_);
    }
    UnicodeLetters(const UnicodeLetters&) = delete;
    UnicodeLetters& operator=(const UnicodeLetters&) = delete;

    // Appends the folded character at the start of the text; answers its length there.
    static std::size_t fold(std::string_view text, std::string& out) {
        std::mbstate_t state{};
        wchar_t c = 0;
        const std::size_t length = std::mbrtowc(&c, text.data(), text.size(), &state);
        char bytes[MB_LEN_MAX];
        const std::size_t folded = length == 0 || length > text.size()
                                       ? std::size_t(-1)
                                       : std::wcrtomb(bytes, wchar_t(std::towlower(std::towupper(wint_t(c)))), &state);
        if (folded == std::size_t(-1)) return out += text.front(), 1;
        out.append(bytes, folded);
        return length;
    }

private:
    static locale_t letters() {
        static const locale_t utf8 = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
        return utf8;
    }
    locale_t before_ = nullptr;
};

bool isTwoBytes(std::string_view text) {
    return text.size() > 1 && (text[0] & 0xE0) == 0xC0 && (text[1] & 0xC0) == 0x80;
}
// Nearly all letters that have capitals take two bytes. To ask the C library for each takes ten times as long.
const std::string& foldTwoBytes(std::string_view text) {
    static const auto folded = [] {
        const UnicodeLetters letters;
        std::vector<std::string> all(1 << 11);
        for (std::size_t i = 0; i < all.size(); ++i) {
            const std::string letter{char(0xC0 | i >> 6), char(0x80 | (i & 0x3F))};
            if (letters.fold(letter, all[i]) == 1) all[i] = letter;  // it is none
        }
        return all;
    }();
    return folded[std::size_t(text[0] & 0x1F) << 6 | std::size_t(text[1] & 0x3F)];
}

}  // namespace

std::string foldCase(std::string_view text) {
    std::string out;
    out.reserve(text.size());
    const UnicodeLetters letters;
    while (!text.empty()) {
        std::size_t length = 1;
        const auto byte = static_cast<unsigned char>(text.front());
        if (byte < 0xC0 || (byte >= 0xE3 && byte <= 0xE9))  // the latter begin Chinese and Japanese, without capitals
            out += lowerAscii(text.front());
        else if (isTwoBytes(text))
            out += foldTwoBytes(text), length = 2;
        else
            length = letters.fold(text, out);
        text.remove_prefix(length);
    }
    return out;
}
bool containsInAnyCase(std::string_view text, std::string_view part) {
    return !part.empty() && foldCase(text).find(foldCase(part)) != std::string::npos;
}

}  // namespace ovx::platform
