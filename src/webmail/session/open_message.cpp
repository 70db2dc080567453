#include "webmail/session/open_message.h"

#include <algorithm>

#include "webmail/session/picture_links.h"
namespace ovx {

std::optional<OpenMessage> OpenMessage::find(WebMailApiSession& api, std::string_view uid) {
    return findIn(api, api.session().folderView().listing(), uid);
}

std::optional<OpenMessage> OpenMessage::findIn(WebMailApiSession& api, std::string_view folder, std::string_view uid) {
    if (equalsNoCase(folder, api.session().folderView().getName())) return find(api, uid);
    const auto listing = api.account().viewDirectory(webMailClient, folder);
    return listing ? findIn(api, *listing, uid) : std::nullopt;
}

std::optional<OpenMessage> OpenMessage::findIn(WebMailApiSession& api, const AccountSubDirState& listing,
                                               std::string_view uid) {
    const auto state = listing.findByUid(textToULong(uid));
    if (!state) return {};
    OpenMessage message(*state, listing.getName());
    if (!api.account().readAndParseMail(webMailClient, *state, *message.whole_)) return {};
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

Status OpenMessage::setFlag(WebMailApiSession& api, MailFlags::Bit flag) const {
    if (state_.flags.has(flag)) return {};
    return api.account().changeFlags(webMailClient, folder_, {state_.uid}, {.set = flag}).status;
}

std::optional<OpenPart> OpenPart::find(WebMailApiSession& api, const QueryParams& params) {
    const auto valueOf = [&](std::string_view name) -> const std::string* {
        const auto found = std::ranges::find_if(params, [&](const auto& p) { return equalsNoCase(p.first, name); });
        return found == params.end() ? nullptr : &found->second;
    };
    const std::string *folder = valueOf("folder"), *uid = valueOf("uid"), *path = valueOf("attachmentIndex"),
                      *index = valueOf("index"), *contentId = valueOf("cid");
    if (!uid) return {};
    auto message = folder ? OpenMessage::findIn(api, *folder, *uid) : OpenMessage::find(api, *uid);
    if (!message || (path && !path->empty() && !message->openAttachedMessage(*path))) return {};
    const MailReader& reader = message->reader();
    const int part = index ? textToInt(*index) : contentId ? reader.findPartByContentId(*contentId) : MailReader::none;
    if (part < 0 || part >= reader.getPartCount()) return {};
    return OpenPart{std::move(*message), part};
}

std::optional<OpenPart> OpenPart::findLinked(WebMailApiSession& api, std::string_view address) {
    const auto params = api.links().read(partPicturePath, address);
    return params ? find(api, *params) : std::nullopt;
}

std::string describeMessages(std::string_view folder, std::string_view uids) {
    return "From=" + std::string(folder) + ", UID=" + std::string(uids);
}

}  // namespace ovx
