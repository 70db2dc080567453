#include "message/mime/encoded_words.h"

#include <algorithm>
#include <optional>
#include <string_view>
#include <utility>

#include "core/text/base64.h"
#include "core/text/charsets.h"
#include "core/text/hex.h"
#include "core/text/strings.h"
namespace ovx {
namespace {

constexpr auto notFound = std::string_view::npos;

// "=?charset?B?text?=", taken apart.
struct EncodedWord {
    std::string_view charset, text;
    bool isBase64 = false;
    std::size_t end = 0;  // behind the word, or behind what shows that it is none
    bool isValid = false;
};

// Reads the word that starts with the "=?" at `start`. Nothing when the text ends before it does.
std::optional<EncodedWord> readWord(std::string_view text, std::size_t start) {
    EncodedWord word;
    const auto charsetEnd = text.find('?', start + 2);
    if (charsetEnd == notFound) return {};
    const auto encodingEnd = text.find('?', charsetEnd + 1);
    if (encodingEnd == notFound) return {};
    word.end = encodingEnd + 1;
    const auto encoding = text.substr(charsetEnd + 1, encodingEnd - charsetEnd - 1);
    word.isBase64 = equalsNoCase(encoding, "B");
    if (!word.isBase64 && !equalsNoCase(encoding, "Q")) return word;

    const auto textEnd = text.find("?=", encodingEnd + 1);
    if (textEnd == notFound) return {};
    word.charset = text.substr(start + 2, charsetEnd - start - 2);
    word.text = text.substr(encodingEnd + 1, textEnd - encodingEnd - 1);
    word.end = textEnd + 2;
    word.isValid = true;
    return word;
}

std::string decode(const EncodedWord& word) {
    std::string bytes;
    if (word.isBase64) {
        bytes = base64DecodeText(word.text).value_or("");
        replaceChar(bytes, '\r', '#');
        replaceChar(bytes, '\n', '#');
    } else {
        bytes = word.text;
        replaceChar(bytes, '_', ' ');
        decodeEscapedHex(bytes, '=');
    }
    return bytes;
}

}  // namespace

bool decodeEncodedWords(std::string& text) {
    const std::string_view in = text;
    std::string out;
    std::string bytes;  // of neighbours in one charset: some programs cut words within a character
    std::string_view charset;
    bool found = false;
    for (std::size_t at = 0;;) {
        const auto start = in.find("=?", at);
        const auto word = start == notFound ? std::nullopt : readWord(in, start);
        const bool goesOn = word && start == at && word->isValid && equalsNoCase(word->charset, charset);
        if (!bytes.empty() && !goesOn) {
            (void)convertCharsetToUtf8(bytes, charset);
            out += std::exchange(bytes, {});
        }
        if (!word) {
            out += in.substr(std::min(at, in.size()));
            break;
        }
        out += in.substr(at, start - at);
        at = word->end;
        if (!word->isValid) {
            out += in.substr(start, at - start);
            continue;
        }
        found = true;
        charset = word->charset;
        bytes += decode(*word);
        // Blanks between two words only keep them apart.
        const auto next = std::min(in.find_first_not_of(" \t", at), in.size());
        if (next < in.size() && in[next] == '=') at = next;
    }
    text = std::move(out);
    return found;
}

std::string_view findUndecodableWord(std::string_view text) {
    for (std::size_t start = text.find("=?"); start != notFound;) {
        const auto word = readWord(text, start);
        if (!word) break;
        const std::string_view written = text.substr(start, word->end - start);
        if (word->isValid && !isKnownCharset(word->charset) && !containsNonAscii(written)) return written;
        start = text.find("=?", word->end);
    }
    return {};
}

}  // namespace ovx
