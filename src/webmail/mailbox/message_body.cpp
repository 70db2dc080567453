#include "webmail/mailbox/message_body.h"

#include <algorithm>

#include "core/text/caseless_search.h"
#include "core/text/escapes.h"
#include "http/url_text.h"
#include "webmail/html/html_filter.h"
namespace ovx {
namespace {

using Sink = MailReader::Sink;

bool writePlain(const Sink& sink, const std::function<bool(const Sink& text)>& writeText) {
    const Sink escaped = [&](std::string_view text) {
        constexpr std::size_t pieceSize = 65536;
        for (; !text.empty(); text.remove_prefix(std::min(pieceSize, text.size())))
            if (!sink(htmlEscape(text.substr(0, pieceSize)))) return false;
        return true;
    };
    // A browser drops the first line end.
    return sink("<pre style=\"white-space: pre-wrap; overflow-wrap: anywhere\">\n") && writeText(escaped) &&
           sink("</pre>");
}

// "ann@example.org?subject=Hello" as the rest of a query. It cannot bring a parameter that is the page's own.
std::string mailtoQuery(std::string_view mailto) {
    static const std::vector<std::string> fields{"subject", "body", "to", "cc", "bcc"};
    const std::size_t end = std::min(mailto.find('?'), mailto.size());
    std::string query = urlEscape(decodePathText(mailto.substr(0, end))), rest(mailto.substr(end));
    replaceChar(rest, '?', '&');
    for (const std::string& field : splitString(rest, '&')) {
        const std::size_t equals = field.find('=');
        if (equals == field.npos || !listContainsNoCase(fields, field.substr(0, equals))) continue;
        std::string value = field.substr(equals + 1);
        replaceAll(value, "+", "%2B");  // no blank here, but in a query
        query += "&" + toLowerCase(field.substr(0, equals)) + "=" + value;
    }
    return query;
}

}  // namespace

MessageBody::MessageBody(const MailReader& message)
    : message_(message),
      contentIds_(message),
      html_(message.hasHtmlPart() ? readTexts(message, TextForm::html) : std::vector<std::string>()) {}

// Only what passes the filter is seen there; a picture that a style sheet names stays an attachment.
std::vector<bool> MessageBody::findInlineParts() const {
    std::vector<bool> isInline(std::size_t(message_.getPartCount()));
    const CaselessSearch search("cid:");
    if (!html_ || std::ranges::none_of(*html_, [&](const std::string& text) { return search.isIn(text); }))
        return isInline;
    const auto note = [&](std::string_view reference) {
        if (const int part = contentIds_.findPart(reference); part != MailReader::none)
            isInline[std::size_t(part)] = isShownByBrowsers(message_.getPartHeader(part));
        return std::string();
    };
    (void)filterHtml(*html_, {.linkContentId = note}, [](std::string_view) { return true; });
    return isInline;
}

bool MessageBody::write(BodyView view, const Links& links, const Sink& sink) const {
    if (view == BodyView::html) return writeHtml(links, sink);
    if (view == BodyView::source) return writePlain(sink, [&](const Sink& to) { return message_.writeSource(to); });
    if (!message_.hasTextPart()) return true;
    const auto texts = readTexts(message_, TextForm::plain);
    return texts && writePlain(sink, [&](const Sink& to) { return std::ranges::all_of(*texts, to); });
}

bool MessageBody::writeHtml(const Links& links, const Sink& sink) const {
    const auto linkPicture = [&](std::string_view reference) {
        const int part = contentIds_.findPart(reference);
        return links.picture(part == MailReader::none ? reference : message_.getPartHeader(part).getContentId());
    };
    const auto linkMailto = [&](std::string_view mailto) { return links.compose + mailtoQuery(mailto); };
    return html_ &&
           filterHtml(*html_,
                      {.linkContentId = linkPicture, .linkWebPicture = links.webPicture, .linkMailto = linkMailto},
                      sink);
}

}  // namespace ovx
