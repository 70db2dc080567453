#include "webmail/compose/mails_being_written.h"

#include <algorithm>

#include "webmail/compose/finished_mails.h"
namespace ovx {
namespace {

constexpr std::size_t mostMails = 20;  // more tabs than anybody writes in

bool isPost(const WebMailApiSession& api) { return api.call().request.getMethod() == HTTPMethod::post; }

// Of an upload it stands in the address.
std::string numberIn(const WebMailApiSession& api) {
    const std::string posted = isPost(api) ? api.field("number") : "";
    return posted.empty() ? api.query("number") : posted;
}

}  // namespace

WebMailCompose& MailsBeingWritten::begin(WebMailApiSession& api) {
    if (const auto former = find(numberIn(api)); former != mails_.end()) mails_.erase(former);
    if (mails_.size() >= mostMails) mails_.pop_front();
    WebMailCompose& mail = mails_.emplace_back(api, api.context().finishedMails.newNumber());
    last_ = uintToString(mail.number);
    mail.keepFilesFor(api);
    return mail;
}

WebMailCompose* MailsBeingWritten::find(WebMailApiSession& api) {
    const std::string number = numberIn(api);
    const auto found = find(number.empty() ? last_ : number);
    if (found == mails_.end()) return number.empty() ? &begin(api) : nullptr;
    mails_.splice(mails_.end(), mails_, found);
    found->keepFilesFor(api);
    if (const auto shown = shownFiles(api)) found->keepOnly(*shown);
    return &*found;
}

// A list with an item for each file, which begins with its name.
std::optional<std::vector<std::string>> MailsBeingWritten::shownFiles(const WebMailApiSession& api) {
    const auto files = isPost(api) ? parseJson(api.field("files")) : std::nullopt;
    if (!files || !files->isList()) return {};
    std::vector<std::string> names;
    for (std::size_t i = 0; i < files->size(); ++i) names.push_back(files->at(i).at(0).asText());
    return names;
}

void MailsBeingWritten::end(const WebMailCompose& mail) { mails_.erase(find(uintToString(mail.number))); }

std::list<WebMailCompose>::iterator MailsBeingWritten::find(std::string_view number) {
    return std::ranges::find_if(mails_, [&](const auto& mail) { return uintToString(mail.number) == number; });
}

const ComposeAttachmentFile* MailsBeingWritten::findLinked(WebMailApiSession& api, const std::string& name,
                                                           const std::string& fingerprint) {
    for (WebMailCompose& mail : mails_) {
        const ComposeAttachmentFile* file = mail.findAttachment(name);
        if (!file || file->fingerprint() != fingerprint) continue;
        mail.keepFilesFor(api);
        return file;
    }
    return nullptr;
}

}  // namespace ovx
