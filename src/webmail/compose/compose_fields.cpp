#include "webmail/compose/compose_fields.h"

#include "core/text/line_ends.h"
#include "message/html/html_text.h"
namespace ovx {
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

}  // namespace ovx
