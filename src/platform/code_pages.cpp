#include "platform/code_pages.h"

#include <iconv.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <map>
#include <memory>
#include <utility>

#include "platform/mutex.h"
namespace ovx::platform {
namespace {
constexpr std::string_view unknownCharacter = "\xEF\xBF\xBD";  // U+FFFD

// windows-1252 from 0x80 to 0x9F; the five bytes without a character stand for themselves, as they do on Windows.
// clang-format off
constexpr std::array<char16_t, 32> windows1252 = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x008D, 0x017D, 0x008F,
    0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};
// clang-format on

void appendUtf8(std::string& out, char16_t c) {
    if (c < 0x80) {
        out += char(c);
    } else if (c < 0x800) {
        out += char(0xC0 | c >> 6);
        out += char(0x80 | (c & 0x3F));
    } else {
        out += char(0xE0 | c >> 12);
        out += char(0x80 | (c >> 6 & 0x3F));
        out += char(0x80 | (c & 0x3F));
    }
}
std::string decodeWindows1252(std::string_view bytes) {
    std::string text;
    text.reserve(bytes.size() + bytes.size() / 8);
    for (const char byte : bytes) {
        const auto c = static_cast<unsigned char>(byte);
        appendUtf8(text, c >= 0x80 && c < 0xA0 ? windows1252[c - 0x80] : char16_t(c));
    }
    return text;
}

// Japanese of mails, in which escapes switch between sets of characters, as EUC-JP, in which the eighth bit does. The
// conversion library reads it by itself, but without the characters that Windows has beyond the standard.
std::string iso2022JpToEuc(std::string_view bytes) {
    struct Set {
        std::string_view escape, prefix;  // of each character
        std::size_t width;                // 0: ASCII
    };
    static constexpr Set sets[] = {{"\x1B(B", "", 0}, {"\x1B(J", "", 0},     {"\x1B$@", "", 2},
                                   {"\x1B$B", "", 2}, {"\x1B(I", "\x8E", 1}, {"\x1B$(D", "\x8F", 2}};
    std::string out;
    const Set* set = sets;
    while (!bytes.empty()) {
        const Set* next = nullptr;
        if (bytes[0] == '\x1B')
            for (const Set& known : sets)
                if (bytes.starts_with(known.escape)) next = &known;
        if (next) {
            set = next;
            bytes.remove_prefix(set->escape.size());
            continue;
        }
        if (bytes[0] == '\n') set = sets;  // each line begins anew
        const bool isPlain = set->width == 0 || bytes[0] <= ' ' || bytes.size() < set->width;
        const std::size_t length = isPlain ? 1 : set->width;
        if (!isPlain) out += set->prefix;
        for (const char c : bytes.substr(0, length)) out += isPlain ? c : char(c | 0x80);
        bytes.remove_prefix(length);
    }
    return out;
}

// The conversion library's name for a Windows number.
std::string nameOf(unsigned codePage) {
    switch (codePage) {
        case 936: return "GBK";
        case 951: return "BIG5-HKSCS";
        case 20866: return "KOI8-R";
        case 20932: return "EUC-JP";
        case 21866: return "KOI8-U";
        case 50220: return "EUC-JP-MS";  // once it is no longer in seven bits
        case 51932: return "EUC-JP";
        case 54936: return "GB18030";
    }
    if (codePage > 28590 && codePage <= 28606) return "ISO-8859-" + std::to_string(codePage - 28590);
    return "CP" + std::to_string(codePage);
}

struct CloseConverter {
    void operator()(iconv_t converter) const { ::iconv_close(converter); }
};
using Converter = std::unique_ptr<void, CloseConverter>;

// To open a converter loads a library, and to close the last of its kind unloads it: one of each is kept.
class IdleConverters {
public:
    Converter take(unsigned codePage) {  // null when the code page is not known
        {
            const std::scoped_lock lock(mutex_);
            const auto kept = idle_.find(codePage);
            if (kept != idle_.end() && kept->second) return std::move(kept->second);
        }
        const iconv_t opened = ::iconv_open("UTF-8", nameOf(codePage).c_str());
        return Converter(opened == iconv_t(-1) ? nullptr : opened);
    }
    void giveBack(unsigned codePage, Converter converter) {
        const std::scoped_lock lock(mutex_);
        std::swap(idle_[codePage], converter);
    }

private:
    Mutex mutex_;
    std::map<unsigned, Converter> idle_ GUARDED_BY(mutex_);
};
}  // namespace

bool decodeCodePage(unsigned codePage, std::string_view bytes, std::string& out) {
    if (codePage == 1252) {
        out = decodeWindows1252(bytes);
        return true;
    }
    std::string eightBit;
    if (codePage == 50220) bytes = eightBit = iso2022JpToEuc(bytes);
    static IdleConverters converters;
    Converter converter = converters.take(codePage);
    if (!converter) return false;
    std::string text;
    char piece[4096];
    char* in = const_cast<char*>(bytes.data());  // the call's type; it only reads
    std::size_t left = bytes.size();
    for (bool more = true; more;) {
        char* to = piece;
        std::size_t room = sizeof piece;
        const bool atEnd = left == 0;  // then the last call hands out what the conversion still holds back
        const std::size_t result = ::iconv(converter.get(), atEnd ? nullptr : &in, atEnd ? nullptr : &left, &to, &room);
        const int error = result == std::size_t(-1) ? errno : 0;
        text.append(piece, std::size_t(to - piece));
        more = !atEnd || error == E2BIG;
        if (atEnd || error == 0 || error == E2BIG) continue;
        // One byte, all that is left where the text ends within a character, or none: some converters have passed it.
        std::size_t bad = error == EILSEQ ? std::min<std::size_t>(left, 1) : left;
        std::string character;  // of Hong Kong, which Taiwan's table lacks
        if (codePage == 950 && left > 1 && decodeCodePage(951, {in, 2}, character) &&
            !character.starts_with(unknownCharacter))
            bad = 2;
        else
            character = unknownCharacter;
        text += character;
        in += bad;
        left -= bad;
    }
    converters.giveBack(codePage, std::move(converter));  // the last call has put it back to its start
    out = std::move(text);
    return true;
}

}  // namespace ovx::platform
