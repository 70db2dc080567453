#include "message/compose/mime_writing.h"

#include <vector>

#include "core/crypto/random_text.h"
#include "core/text/charsets.h"
#include "core/text/hex.h"
#include "core/text/strings.h"
#include "core/text/word_wrapping.h"
#include "core/time/mail_dates.h"
#include "message/compose/header_field.h"
#include "platform/random.h"
namespace ovx {
namespace {

constexpr std::size_t lineWidth = 76;
constexpr std::size_t cutColumn = 512;  // of a word without end

// name*=utf-8''%C3%9Cber, and a long one in sections: name*0*=utf-8''%C3%9Cber; name*1*=sicht
std::string extendedParameter(std::string_view name, std::string_view value) {
    constexpr std::size_t longestSection = 50;
    std::vector<std::string> sections{"utf-8''"};
    for (const char c : value) {
        if (sections.back().size() > longestSection) sections.emplace_back();
        if (isMadeOf({&c, 1}, "-._"))
            sections.back() += c;
        else
            sections.back().append("%").append(byteToHex(static_cast<unsigned char>(c)));
    }
    std::string out;
    for (std::size_t i = 0; i < sections.size(); ++i)
        out.append(i == 0 ? "" : ";\r\n\t")
            .append(name)
            .append(sections.size() == 1 ? "" : "*" + uintToString(i))
            .append("*=")
            .append(sections[i]);
    return out;
}

}  // namespace

std::string quotedParameter(std::string_view name, std::string_view value) {
    std::string text = withoutLineBreaks(value);
    replaceAll(text, "\\", "\\\\");
    replaceAll(text, "\"", "\\\"");
    return std::string(name) + "=\"" + text + '"';
}

std::string fileNameParameter(std::string_view name, std::string_view fileName) {
    if (!containsNonAscii(fileName)) return quotedParameter(name, fileName);
    if (!equalsNoCase(name, "name")) return extendedParameter(name, toUtf8(fileName));
    std::string words = encodeHeaderValue(name, std::string(fileName));
    replaceAll(words, " ", "\r\n\t");
    return std::string(name) + "=\"" + words + '"';
}

std::string makeMessageId(std::string_view host) {
    std::string id = "<";
    for (int i = 0; i < 10; ++i) id += char('0' + platform::randomBelow(10));
    return id.append(".").append(currentTimeStamp()).append("@").append(host.empty() ? "DOMAIN" : host) + ">";
}
std::string makeBoundary() { return randomAlnum(45) + "====="; }

bool writeQuotedPrintable(std::string_view text, Email& to) {
    std::string line;
    const auto endLine = [&] {
        if (line.ends_with(' ')) line.replace(line.size() - 1, 1, "=20");  // else many programs drop it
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
        const bool beginsPart = line.empty() && byte == '-' && text.starts_with('-');  // as a line "--boundary" does
        if (byte >= 0x20 && byte < 0x80 && byte != '=' && !beginsPart)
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
    while (auto line = lines.getLine(true)) {
        if (to.getReader().isDelimiter(*line)) line->insert(0, " ");  // a stranger's subject can stand in a footer
        if (!to.appendLine(*line)) return false;
    }
    return true;
}

}  // namespace ovx
