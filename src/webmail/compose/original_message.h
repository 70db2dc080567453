#pragma once
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "webmail/compose/web_mail_compose.h"
#include "webmail/session/message_parts.h"
namespace ovx {

// Carries a stored message into the mail being written: one that is answered, forwarded, or a draft. What would make
// the mail too large for the account is left out.
class OriginalMessage {
public:
    OriginalMessage(WebMailApiSession& api, WebMailCompose& compose, const MailReader& original, bool html)
        : api_(api), compose_(compose), original_(original), html_(html), contentIds_(original) {}

    // Who wrote it and its text, as HTML or plain like the mail. Its pictures are attached. Nothing when it cannot be
    // read.
    std::optional<std::string> quote();

    // Each answers what it has attached.
    std::vector<AttachmentEntry> copyAttachments();  // but those that the quote has, and a draft's form
    std::vector<AttachmentEntry> attachWhole();

private:
    std::string quoteHeader() const;
    std::optional<std::string> quoteText(std::size_t most);
    std::string linkInlinePart(std::string_view reference);

    WebMailApiSession& api_;
    WebMailCompose& compose_;
    const MailReader& original_;
    const bool html_;  // the mail being written
    const ContentIds contentIds_;
    std::unordered_map<int, std::string> inlineLinks_;  // by part; empty for one that did not fit
};

}  // namespace ovx
