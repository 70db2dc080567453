#include "store/mail_state.h"

#include "core/crypto/random_text.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "core/time/date_time.h"
#include "core/time/mail_dates.h"
namespace ovx {

std::optional<MessageFileName> MessageFileName::parse(std::string_view nameOrPath) {
    const std::string_view name = getFileNamePart(nameOrPath);
    const auto second = name.rfind('_');
    if (second == name.npos || second == 0) return {};
    const auto first = name.rfind('_', second - 1);
    if (first == name.npos || first == 0) return {};
    std::string_view suffix = name.substr(second + 1);
    suffix = suffix.substr(0, suffix.rfind('.'));
    return MessageFileName{textToULong(name.substr(0, first), true),
                           {textToULong(name.substr(first + 1, second - first - 1), true)},
                           std::string(suffix)};
}
std::string MessageFileName::text() const {
    return std::to_string(uid) + "_" + std::to_string(flags.bits) + "_" + suffix + ".txt";
}
std::string MessageFileName::makeSuffix(std::uint32_t uid) {
    return std::to_string(uid) + randomAlnum(10) + DateTime::now().toText();
}

std::optional<MailState> MailState::fromFile(std::string_view path) {
    const auto time = platform::lastWriteTime(path);
    auto name = MessageFileName::parse(path);
    if (!time || !name || name->suffix.empty()) return {};
    return MailState{name->uid,
                     name->flags,
                     std::move(name->suffix),
                     platform::getFileSize(path).value_or(0),
                     *time,
                     std::make_shared<const std::string>(ensureTrailingBackslash(getFolderPart(path)))};
}

std::string MailState::getPath() const {
    return (folder ? *folder : std::string()) + MessageFileName{uid, flags, suffix}.text();
}
std::string MailState::getFolderName() const {
    return folder ? std::string(getFileNamePart(getFolderPart(*folder))) : std::string();
}

std::string MailState::resolvePath() const {
    std::string path = getPath();
    if (!folder || platform::fileExists(path)) return path;
    const std::string start = std::to_string(uid) + "_";
    if (const auto names = platform::listNames(*folder))
        for (const std::string& name : *names)
            if (name.starts_with(start) && platform::fileExists(*folder + name)) return *folder + name;
    return path;
}
std::string MailState::formatDate(bool full, bool withZone) const {
    return formatFileTimeRfc822(time, full, true, withZone);
}

}  // namespace ovx
