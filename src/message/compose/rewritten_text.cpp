#include "message/compose/rewritten_text.h"

#include "core/text/charsets.h"
#include "core/text/strings.h"
#include "message/compose/html_text.h"
#include "message/compose/mime_writing.h"
namespace ovx {
namespace {

constexpr std::string_view utf8Parameter = ";\r\n\tcharset=\"utf-8\"";
constexpr std::string_view encodingField = "Content-Transfer-Encoding: quoted-printable";

}  // namespace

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
    const std::string* charset = reader_.getPartHeader(part_).findContentTypeParameter("charset");
    if (charset) (void)convertCharsetToUtf8(text, *charset);
    text = stripCarriageReturns(toUtf8(text));
    replaceAll(text, "\n", "\r\n");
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
