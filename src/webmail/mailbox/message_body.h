#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "message/mail_reader.h"
#include "webmail/session/message_parts.h"
namespace ovx {

enum class BodyView { html, text, source };

// Makes the page in which a browser shows the text of a message: filtered HTML in UTF-8, whatever the message holds.
class MessageBody {
public:
    explicit MessageBody(const MailReader& message);

    // The parts that its HTML shows as pictures are no attachments.
    std::vector<bool> findInlineParts() const;

    struct Links {
        std::function<std::string(std::string_view contentId)> picture;
        std::function<std::string(std::string_view address)> webPicture;
        std::string compose;  // stands in front of a mail address
    };
    // A view for which the message has no part gives an empty page.
    [[nodiscard]] bool write(BodyView view, const Links& links, const MailReader::Sink& sink) const;

private:
    bool writeHtml(const Links& links, const MailReader::Sink& sink) const;

    const MailReader& message_;
    const ContentIds contentIds_;
    const std::optional<std::vector<std::string>> html_;  // nothing when it cannot be read
};

}  // namespace ovx
