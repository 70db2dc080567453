#include "webmail/compose/mails_being_written.h"

#include <algorithm>

#include "webmail/compose/compositions.h"
namespace ovx {
namespace {

constexpr std::size_t mostMails = 20;  // more tabs than anybody writes in

// Of an upload it stands in the address.
std::string numberIn(const WebMailApiSession& api) {
    const bool isPost = api.call().request.getMethod() == HTTPMethod::post;
    const std::string posted = isPost ? api.field("number") : "";
    return posted.empty() ? api.query("number") : posted;
}

}  // namespace

WebMailCompose& MailsBeingWritten::begin(WebMailApiSession& api) {
    if (const auto former = find(numberIn(api)); former != mails_.end()) mails_.erase(former);
    if (mails_.size() >= mostMails) mails_.pop_front();
    WebMailCompose& mail = mails_.emplace_back(api, api.context().compositions.begin());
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
    return &*found;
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
