#include "message/compose/rewritten_text.h"

#include <algorithm>

#include "core/text/charsets.h"
#include "core/text/line_ends.h"
#include "message/compose/mime_writing.h"
#include "message/html/html_text.h"
namespace ovx {
namespace {

constexpr std::string_view utf8Parameter = ";\r\n\tcharset=\"utf-8\"";
constexpr std::string_view encodingField = "Content-Transfer-Encoding: quoted-printable";
constexpr std::uint64_t longestText = 2'000'000;
constexpr std::string_view knownEncodings[] = {"", "7bit", "8bit", "binary", "quoted-printable", "base64"};
constexpr std::string_view wideCharsets[] = {"utf-16", "utf-32", "ucs-", "iso-10646"};

std::string_view charsetOf(const MailHeader& header) {
    const std::string* charset = header.findContentTypeParameter("charset");
    return charset && !charset->empty() ? std::string_view(*charset) : "us-ascii";
}

}  // namespace

bool RewrittenText::canBeContinued(const MailReader& reader, int part) {
    const MailHeader& header = reader.getPartHeader(part);
    const auto isEncoding = [&](std::string_view name) {
        return equalsNoCase(header.getContentTransferEncoding(), name);
    };
    const auto isCharset = [&](std::string_view start) { return startsWithNoCase(charsetOf(header), start); };
    return std::ranges::any_of(knownEncodings, isEncoding) && std::ranges::none_of(wideCharsets, isCharset);
}
bool RewrittenText::canBeRewritten(const MailReader& reader, int part) {
    return canBeContinued(reader, part) && isKnownCharset(charsetOf(reader.getPartHeader(part))) &&
           reader.getPartBodySize(part) <= longestText;
}

bool RewrittenText::writeFields(Email& to) const {
    if (!htmlBoundary_.empty())
        return to.appendLine("Content-Type: multipart/alternative;\r\n\t" + quotedParameter("boundary", htmlBoundary_));
    const MailHeader& header = reader_.getPartHeader(part_);
    std::string field = "Content-Type: text/" + (header.isType("text") && !header.getMediaSubtype().empty()
                                                     ? withoutLineBreaks(header.getMediaSubtype())
                                                     : "plain");
    field += utf8Parameter;
    for (const HeaderParameter& parameter : header.getContentTypeParameters())
        if (!equalsNoCase(parameter.name, "charset"))
            field += ";\r\n\t" + quotedParameter(withoutLineBreaks(parameter.name), parameter.value);
    return to.appendLine(field) && to.appendLine(encodingField);
}

bool RewrittenText::writeBody(Email& to) const {
    std::string text;
    const auto append = [&](std::string_view bytes) {
        text += bytes;
        return true;
    };
    if (!reader_.writePartContent(part_, append)) return false;
    (void)convertCharsetToUtf8(text, charsetOf(reader_.getPartHeader(part_)));
    text = withLineEnds(toUtf8(text));
    if (!signature_.empty() && !text.empty() && !text.ends_with('\n')) text += "\r\n";
    text += signature_;
    if (htmlBoundary_.empty()) return writeQuotedPrintable(text, to);
    return writeForm("text/plain", text, to) && writeForm("text/html", textToHtml(text), to) &&
           to.appendLine("--" + htmlBoundary_ + "--") && to.appendLine({});
}
bool RewrittenText::writeForm(std::string_view type, std::string_view text, Email& to) const {
    return to.appendLine("--" + htmlBoundary_) &&
           to.appendLine("Content-Type: " + std::string(type) + std::string(utf8Parameter)) &&
           to.appendLine(encodingField) && to.appendLine({}) && writeQuotedPrintable(text, to);
}

}  // namespace ovx
