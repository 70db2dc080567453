#include "platform/letters.h"

#include <climits>
#include <clocale>
#include <cwchar>
#include <cwctype>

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

}  // namespace

std::string foldCase(std::string_view text) {
    std::string out;
    out.reserve(text.size());
    const UnicodeLetters letters;
    while (!text.empty()) {
        std::size_t length = 1;
        if (static_cast<unsigned char>(text.front()) < 0x80)
            out += lowerAscii(text.front());
        else
            length = letters.fold(text, out);
        text.remove_prefix(length);
    }
    return out;
}

}  // namespace ovx::platform
