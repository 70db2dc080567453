#include "records/store/auto_responses.h"

#include "platform/files.h"
namespace ovx {

void AutoResponses::setDefaultTexts(const MessageStore& texts) {
    subject = texts.getText(MessageId::defaultAutoResponseSubject);
    body = texts.getText(MessageId::defaultAutoResponseBody);
}
Status AutoResponses::validate() const {
    constexpr std::size_t longestBody = 10240;
    if (body.str().size() > longestBody) return MessageId::autoResponseBodyTooLarge;
    if (!enabled) return {};
    if (subject.str().find_first_of("\r\n") != std::string::npos) return MessageId::invalidAutoResponseSubject;
    if (useReplyTo && !replyTo.isValid()) return MessageId::invalidAutoResponseReplyTo;
    if (bodyIsFilePath && !platform::fileExists(platform::findAnyCase(bodyFilePath.str())))
        return MessageId::invalidAutoResponseFile;
    return {};
}

}  // namespace ovx
