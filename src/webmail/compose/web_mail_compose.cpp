#include "webmail/compose/web_mail_compose.h"

#include <algorithm>

#include "core/crypto/digests.h"
#include "core/text/charsets.h"
#include "core/text/hex.h"
#include "platform/files.h"
#include "webmail/session/picture_links.h"
namespace ovx {

const std::string& ComposeAttachmentFile::fingerprint() const {
    constexpr std::size_t length = 16;
    if (!knownFingerprint.empty()) return knownFingerprint;
    Digest digest(DigestType::sha256);
    platform::File content(file.path(), platform::File::Open::read);
    std::string piece(65'536, '\0');
    while (const std::size_t count = content.read(piece.data(), piece.size()).value_or(0))
        digest.add(std::string_view(piece).substr(0, count));
    return knownFingerprint = bytesToHex(digest.finish()).substr(0, length);
}

std::string linkTo(const ComposeAttachmentFile& picture, const WebMailApiSession& api) {
    return linkTo(AttachmentPicture{picture.name, picture.fingerprint()}, api.links());
}

ComposeFields newComposeFields(WebMailApiSession& api) {
    ComposeFields fields;
    const AccountOptions& options = api.session().accountOptions();
    fields.html = options.webMailComposeHTMLDefault && api.settings().allowHTMLComposing;
    fields.useCopyTo = options.useSaveCopiesOfSentToDir;
    fields.copyToFolder = options.saveCopiesOfSentToDir;
    return fields;
}

WebMailCompose::WebMailCompose(const WebMailApiSession& api, std::uint64_t number)
    : number(number), files_(std::make_shared<UnsentFiles::OfMail>(api.context().unsentFiles, api.call().user)) {}

void WebMailCompose::keepFilesFor(WebMailApiSession& api) const { api.call().heldUntilSent.push_back(files_->use()); }

ComposeFields readComposeForm(const WebMailApiSession& api) {
    ComposeFields fields;
    const POSTReader& posted = api.posted();
    if (!posted.readField("from", fields.from)) fields.from = api.account().getEmailAddress().getAddress();
    fields.to = posted.getField("to");
    fields.cc = posted.getField("cc");
    fields.bcc = posted.getField("bcc");
    fields.subject = posted.getField("subject");
    fields.html = api.settings().allowHTMLComposing && posted.getField("view") == "html";
    fields.body = posted.getField("body");
    if (fields.html && posted.hasField("buttontextformatting"))
        fields.convertBodyToText();
    else if (!fields.html && posted.hasField("buttonhtmlformatting"))
        fields.convertBodyToHtml();
    fields.copyToFolder = AccountOptions().saveCopiesOfSentToDir;
    posted.readField("copytofolder", fields.copyToFolder);
    fields.useCopyTo = posted.hasField("usecopyto");
    fields.setImportance(textToULong(posted.getField("importance")));
    return fields;
}

void WebMailCompose::noteText(const ComposeFields& fields) {
    textBytes_ = 2 * (fields.to.size() + fields.cc.size() + fields.bcc.size()) + fields.body.size() +
                 fields.inReplyTo.size() + fields.subject.size();
}

const ComposeAttachmentFile& WebMailCompose::addAttachment(ComposeAttachmentFile attachment) {
    const std::string given = attachment.name = toUtf8(attachment.name);  // as its page names it
    for (unsigned n = 0; !names_.insert(attachment.name).second; ++n) attachment.name = uintToString(n) + "_" + given;
    return attachments_.emplace_back(std::move(attachment));
}

const ComposeAttachmentFile* WebMailCompose::findAttachment(std::string_view name) const {
    const auto found = std::ranges::find_if(attachments_, [&](const auto& a) { return equalsNoCase(a.name, name); });
    return found == attachments_.end() ? nullptr : &*found;
}

const ComposeAttachmentFile* WebMailCompose::findPicture(std::string_view address) const {
    const auto picture = findAttachmentPicture(address);
    const ComposeAttachmentFile* found = picture ? findAttachment(picture->name) : nullptr;
    const bool isIt = found && (picture->fingerprint.empty() || picture->fingerprint == found->fingerprint());
    return isIt ? found : nullptr;
}

const ComposeAttachmentFile* WebMailCompose::attach(const AccountControl& account, MailCreator::Attachment kind,
                                                    const std::string& name, TemporaryFile file) {
    const std::uint64_t kb = roundedKB(file.size());
    if (!hasRoomFor(kb, account)) return nullptr;
    auto place = takeRoom(file, kb);
    lacksRoom_ |= !place;
    return place ? &addAttachment({kind, name, std::move(file), std::move(place)}) : nullptr;
}

void WebMailCompose::removeAttachment(std::string_view name) {
    names_.erase(std::string(name));
    std::erase_if(attachments_, [&](const auto& a) { return equalsNoCase(a.name, name); });
}

void WebMailCompose::keepOnly(const std::vector<std::string>& names) {
    const decltype(names_) kept(names.begin(), names.end());
    std::erase_if(names_, [&](const auto& name) { return !kept.contains(name); });
    std::erase_if(attachments_, [&](const auto& a) { return !kept.contains(a.name); });
}

std::uint64_t WebMailCompose::estimateSizeKB(std::uint64_t extraKB) const {
    constexpr std::uint64_t headerBytes = 1536;
    for (const ComposeAttachmentFile& attachment : attachments_) extraKB += attachment.sizeKB + 1;
    return (textBytes_ + headerBytes) / 1024 + extraKB / 3 * 4;
}

bool WebMailCompose::hasLostFiles() const {
    return std::ranges::any_of(attachments_, [](const auto& a) { return platform::fileIsAbsent(a.file.path()); });
}

}  // namespace ovx
