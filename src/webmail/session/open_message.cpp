#include "webmail/session/open_message.h"
namespace ovx {

std::optional<OpenMessage> OpenMessage::find(WebMailApiSession& api, std::string_view uid) {
    const AccountSubDirState& listing = api.session().folderView().listing();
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

std::string describeMessages(std::string_view folder, std::string_view uids) {
    return "From=" + std::string(folder) + ", UID=" + std::string(uids);
}

}  // namespace ovx
