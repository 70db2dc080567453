#include "store/mail_state.h"

#include "core/crypto/digests.h"
#include "core/crypto/random_text.h"
#include "core/files/paths.h"
#include "core/text/base64.h"
#include "core/text/strings.h"
#include "core/time/date_time.h"
#include "core/time/mail_dates.h"
namespace ovx {
namespace {
// Whether a name is the very text of what was read from it. It is asked for each file of a folder, so it makes none.
bool isWrittenAsUsual(std::string_view name, const MessageFileName& read) {
    for (const std::uint32_t number : {read.uid, read.flags.bits}) {
        const std::string digits = std::to_string(number);
        if (!name.starts_with(digits) || name[digits.size()] != '_') return false;
        name.remove_prefix(digits.size() + 1);
    }
    return name.starts_with(read.suffix) && name.substr(read.suffix.size()) == ".txt";
}

constexpr std::size_t markLength = 10, behindNumber = markLength + 14;
std::string markOf(std::string_view messageId) {
    std::string mark = base64Encode(digest(DigestType::sha256, messageId));
    std::erase_if(mark, [](char c) { return c == '+' || c == '/'; });
    return mark.substr(0, markLength);
}
}  // namespace

FlagChange FlagChange::to(const LearnedMark& learned) {
    constexpr std::uint32_t kinds = MailFlags::learnedAsSpam | MailFlags::learnedAsNonSpam;
    return {(learned.asSpam ? MailFlags::learnedAsSpam : 0u) | (learned.asNonSpam ? MailFlags::learnedAsNonSpam : 0u) |
                learned.chapter * MailFlags::firstChapterBit,
            kinds | ~(MailFlags::firstChapterBit - 1)};
}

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
std::string MessageFileName::makeSuffix(std::uint32_t uid, std::string_view messageId) {
    return std::to_string(uid) + (messageId.empty() ? randomAlnum(markLength) : markOf(messageId)) +
           DateTime::now().toText();
}
bool MessageFileName::isOf(std::string_view messageId) const {
    return !messageId.empty() && suffix.size() > behindNumber &&
           suffix.compare(suffix.size() - behindNumber, markLength, markOf(messageId)) == 0;
}
bool MessageFileName::hasOwnSuffix() const {
    return suffix.size() > behindNumber && isAllDigits(suffix.substr(suffix.size() - 14));
}

platform::Outcome<MailState> MailState::fromFile(std::string_view path) {
    const auto time = platform::lastWriteTime(path);
    const auto size = platform::getFileSize(path);
    if (!time || !size) return time ? size.cause() : time.cause();
    auto mail = fromEntry(std::make_shared<const std::string>(ensureTrailingBackslash(getFolderPart(path))),
                          {std::string(getFileNamePart(path)), false, *size, *time});
    if (!mail) return platform::Cause::malformed();
    return std::move(*mail);
}
std::optional<MailState> MailState::fromEntry(const std::shared_ptr<const std::string>& folder,
                                              const platform::FolderEntry& file) {
    const auto name = MessageFileName::parse(file.name);
    if (!name || name->uid == 0 || name->suffix.empty()) return {};
    MailState mail;
    mail.size = file.size;
    mail.time = file.lastWrite;
    mail.folder = folder;
    mail.setName(*name);
    if (!isWrittenAsUsual(file.name, *name)) mail.oddName = std::make_shared<const std::string>(file.name);
    return mail;
}
void MailState::setName(const MessageFileName& name) {
    uid = name.uid;
    flags = name.flags;
    const auto packed = ShortText::pack(name.suffix);
    suffix = packed.value_or(ShortText());
    oddName = packed ? nullptr : std::make_shared<const std::string>(name.text());
}

std::string MailState::getSuffix() const {
    if (!suffix.isEmpty() || !oddName) return suffix.text();
    const auto name = MessageFileName::parse(*oddName);
    return name ? name->suffix : std::string();
}
std::string MailState::getPath() const {
    return (folder ? *folder : std::string()) +
           (oddName ? *oddName : MessageFileName{uid, flags, suffix.text()}.text());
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
