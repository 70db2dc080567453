#include "message/part_text.h"

#include <algorithm>

#include "core/text/charsets.h"
#include "core/text/line_ends.h"
#include "message/html/html_text.h"
namespace ovx {
namespace {

bool isInForm(const MailReader& message, int part, TextForm form) {
    return message.getPartHeader(part).isType("text", "html") == (form == TextForm::html);
}

int firstText(const MailReader& message) {
    const int plain = message.getTextPartIndex(), html = message.getHtmlPartIndex();
    return plain == MailReader::none || html == MailReader::none ? std::max(plain, html) : std::min(plain, html);
}

// What is said first can be of any type. Behind that others are files that came without a name.
bool belongsToText(const MailReader& message, int part) {
    if (part == firstText(message)) return true;
    const MailHeader& header = message.getPartHeader(part);
    const std::string &type = header.getMediaSubtype(), &disposition = header.getDisposition();
    return isTextPart(message, part) && !message.isPartOfNestedMessage(part) &&
           (type.empty() || equalsNoCase(type, "plain") || equalsNoCase(type, "html")) &&
           (disposition.empty() || equalsNoCase(disposition, "inline")) &&
           !message.partHasFileName(part, PartNames::given);
}

// Of the parts in a container that say the same, the first with a text in that form stays, or else the first. The texts
// are those behind its beginning, from the last to the first.
void keepOneForm(const MailReader& message, int container, TextForm form, std::vector<int>& texts) {
    const std::string& id = message.getPartId(container);
    const std::string start = container == 0 ? id.substr(0, id.size() - 1) : id + ".";
    const auto isOutside = [&](int text) { return !message.getPartId(text).starts_with(start); };
    const auto partOf = [&](int text) {
        const std::string& inside = message.getPartId(text);
        return std::string_view(inside).substr(0, inside.find('.', start.size()));
    };
    const auto end = std::find_if(texts.rbegin(), texts.rend(), isOutside);
    const auto fits = std::find_if(texts.rbegin(), end, [&](int text) { return isInForm(message, text, form); });
    if (end == texts.rbegin()) return;
    const std::string_view kept = partOf(fits == end ? texts.back() : *fits);
    texts.erase(std::remove_if(end.base(), texts.end(), [&](int text) { return partOf(text) != kept; }), texts.end());
}

}  // namespace

bool isTextPart(const MailReader& message, int part) {
    const MailHeader& header = message.getPartHeader(part);
    return (header.isType("text") || header.getMediaType().empty()) && !message.isPartNestedMessage(part);
}

std::optional<std::string> readPartText(const MailReader& message, int part, std::size_t most) {
    std::string text;
    text.reserve(std::size_t(std::min<std::uint64_t>(message.getPartBodySize(part), most)));
    const bool isWhole = message.writePartContent(part, [&](std::string_view bytes) {
        text += bytes;
        return text.size() <= most;
    });
    if (!isWhole && text.size() <= most) return {};

    const std::string* charset = message.getPartHeader(part).findContentTypeParameter("charset");
    makeUtf8(text, charset ? std::string_view(*charset) : "");
    text.resize(truncateString(text, most).size());
    return text;
}

std::vector<int> findTexts(const MailReader& message, TextForm form) {
    std::vector<int> texts;  // from the last to the first
    for (int part = message.getPartCount(); part-- > 0;) {
        if (belongsToText(message, part)) texts.push_back(part);
        if (message.getPartHeader(part).isType("multipart", "alternative")) keepOneForm(message, part, form, texts);
    }
    return {texts.rbegin(), texts.rend()};
}

std::optional<std::vector<std::string>> readTexts(const MailReader& message, TextForm form, std::size_t most) {
    std::vector<std::string> texts;
    for (const int part : findTexts(message, form)) {
        auto text = readPartText(message, part, most);
        if (!text) return {};
        most -= text->size();
        if (text->find_first_not_of(" \t\r\n") == text->npos) continue;  // telephones send these between pictures
        if (!isInForm(message, part, form))
            text = form == TextForm::html ? textToHtml(withLineEnds(*text)) : htmlToText(*text);
        if (form == TextForm::plain && !texts.empty() && !texts.back().ends_with('\n')) texts.back() += "\r\n";
        texts.push_back(std::move(*text));
    }
    return texts;
}

}  // namespace ovx
