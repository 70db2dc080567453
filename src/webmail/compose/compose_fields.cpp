#include "webmail/compose/compose_fields.h"

#include "core/text/line_ends.h"
#include "message/html/html_text.h"
namespace ovx {
namespace {

// Also where taking one away puts another together.
void removeAll(std::string& text, std::string_view part) {
    if (part.empty() || text.find(part) == text.npos) return;
    std::string rest;
    for (const char c : text)
        if ((rest += c).ends_with(part)) rest.resize(rest.size() - part.size());
    text = std::move(rest);
}

}  // namespace

void ComposeFields::convertBodyToHtml() {
    body = textToHtml(withLineEnds(body));
    html = true;
}

void ComposeFields::convertBodyToText() {
    body = htmlToText(body);
    html = false;
}

void ComposeFields::setImportance(std::uint32_t number) {
    importance = number > 2 ? MailHeaderEnvelope::normalPriority : MailHeaderEnvelope::Priority(number);
}

void ComposeFields::removeSecret(std::string_view secret) {
    for (std::string* text : {&from, &to, &cc, &bcc, &subject, &inReplyTo, &body, &copyToFolder})
        removeAll(*text, secret);
}

}  // namespace ovx
