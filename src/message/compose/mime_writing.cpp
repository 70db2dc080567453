#include "message/compose/mime_writing.h"

#include "core/crypto/random_text.h"
#include "core/text/hex.h"
#include "core/text/strings.h"
#include "core/text/word_wrapping.h"
namespace ovx {
namespace {

constexpr std::size_t lineWidth = 76;
constexpr std::size_t cutColumn = 512;  // of a word without end

}  // namespace

std::string quotedParameter(std::string_view name, std::string_view value) {
    std::string text = withoutLineBreaks(value);
    replaceAll(text, "\\", "\\\\");
    replaceAll(text, "\"", "\\\"");
    return std::string(name) + "=\"" + text + '"';
}

std::string makeBoundary() { return randomAlnum(45) + "====="; }

bool writeQuotedPrintable(std::string_view text, Email& to) {
    std::string line;
    const auto endLine = [&] {
        const bool written = to.appendLine(line);
        line.clear();
        return written;
    };
    while (!text.empty()) {
        if (text.starts_with("\r\n")) {
            if (!endLine()) return false;
            text.remove_prefix(2);
            continue;
        }
        const auto byte = static_cast<unsigned char>(text.front());
        text.remove_prefix(1);
        if (byte >= 0x20 && byte < 0x80 && byte != '=')
            line += char(byte);
        else
            line.append("=").append(byteToHex(byte));
        if (line.size() < lineWidth || text.empty()) continue;
        line += '=';  // the line goes on
        if (!endLine()) return false;
    }
    return (line.empty() || endLine()) && to.appendLine({});
}

bool writeWrapped(std::string_view text, Email& to) {
    WordWrapping lines(lineWidth, cutColumn);
    lines.addText(text);
    while (const auto line = lines.getLine(true))
        if (!to.appendLine(*line)) return false;
    return true;
}

}  // namespace ovx
