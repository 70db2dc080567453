#include "webmail/session/open_message.h"

#include <algorithm>
#include <map>
#include <utility>

#include "webmail/session/picture_links.h"
namespace ovx {

std::optional<OpenMessage> OpenMessage::find(WebMailApiSession& api, std::string_view uid) {
    return findIn(api, api.folder().listing(), uid);
}

std::optional<OpenMessage> OpenMessage::findIn(WebMailApiSession& api, const AccountSubDirState& listing,
                                               std::string_view uid) {
    const auto state = listing.findByUid(textToULong(uid));
    if (!state) return {};
    OpenMessage message(*state, listing.getName());
    if (!api.account().readAndParseMail(webMailClient, *state, *message.whole_)) return {};
    return message;
}

std::optional<OpenMessage> OpenMessage::find(WebMailApiSession& api, const QueryParams& params) {
    const std::string *folder = findParam(params, "folder"), *uid = findParam(params, "uid"),
                      *path = findParam(params, "attachmentIndex");
    if (!uid) return {};
    std::optional<OpenMessage> message;
    if (!folder || equalsNoCase(*folder, api.folder().getName()))
        message = find(api, *uid);
    else if (const auto listing = api.account().viewDirectory(webMailClient, *folder))
        message = findIn(api, *listing, *uid);
    if (!message || (path && !path->empty() && !message->openAttachedMessage(*path))) return {};
    return message;
}

bool OpenMessage::openAttachedMessage(std::string_view path) {
    const std::vector<std::string> steps = splitString(path, ',');
    for (const std::string& step : steps) {
        const int part = textToInt(step);
        if (part < 0 || part >= reader_->getPartCount() || !reader_->isPartNestedMessage(part)) return false;
        reader_ = reader_->getPartNestedMessage(part);
        attachedPath_ += (attachedPath_.empty() ? "" : ",") + intToString(part);
    }
    return !steps.empty();
}

void OpenMessage::beginText(WebMailApiSession& api, std::uint64_t size) {
    if (!api.beginText(size)) return;
    const std::string attached = std::exchange(attachedPath_, {});
    whole_->reset();
    reader_ = whole_.get();
    (void)api.account().readAndParseMail(webMailClient, state_, *whole_);
    openAttachedMessage(attached);
}

MailChange OpenMessage::changeFlags(WebMailApiSession& api, FlagChange change) const {
    return api.account().changeFlags(webMailClient, folder_, {state_.uid}, change);
}

int findPart(const MailReader& message, const QueryParams& params) {
    const std::string *index = findParam(params, "index"), *contentId = findParam(params, "cid");
    const int part = index ? textToInt(*index) : contentId ? message.findPartByContentId(*contentId) : MailReader::none;
    return part >= 0 && part < message.getPartCount() ? part : MailReader::none;
}

void readLinkedPictures(
    WebMailApiSession& api, std::string_view html,
    const std::function<bool(const std::string& address, const MailReader& message, int part)>& use) {
    std::map<QueryParams, std::map<std::string, QueryParams>> pictures;  // by mail, then by address
    (void)replacePictures(html, [&](const std::string& address) -> std::optional<std::string> {
        auto params = api.links().read(partPicturePath, address);
        if (!params) return {};
        QueryParams mail;
        for (const char* name : {"folder", "uid", "attachmentIndex"})
            if (const std::string* value = findParam(*params, name)) mail.emplace_back(name, *value);
        pictures[std::move(mail)].emplace(address, std::move(*params));
        return {};
    });
    for (const auto& [mail, parts] : pictures) {
        const auto message = OpenMessage::find(api, mail);
        if (!message) continue;
        for (const auto& [address, params] : parts)
            if (const int part = findPart(message->reader(), params);
                part != MailReader::none && !use(address, message->reader(), part))
                return;
    }
}

std::string describeMessages(std::string_view folder, std::string_view uids) {
    return "From=" + std::string(folder) + ", UID=" + std::string(uids);
}

}  // namespace ovx
