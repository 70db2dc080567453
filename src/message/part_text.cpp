#include "message/part_text.h"

#include <algorithm>

#include "core/text/charsets.h"
#include "core/text/strings.h"
namespace ovx {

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

}  // namespace ovx
