#include "webmail/compose/original_message.h"

#include "core/text/escapes.h"
#include "webmail/html/html_filter.h"
#include "webmail/mailbox/special_folders.h"
#include "webmail/session/picture_links.h"
namespace ovx {
namespace {

using Kind = MailCreator::Attachment;

std::string formatQuotedAddresses(const std::vector<EmailAddress>& addresses) {
    std::string text;
    for (const EmailAddress& address : addresses) {
        if (!text.empty()) text += ", ";
        text += address.getPersonalName().empty() ? address.getAddress() : address.formatForHeader();
    }
    return text;
}

}  // namespace

std::optional<std::string> OriginalMessage::quote() {
    auto text = quoteText(std::size_t(api_.account().getMaxMailSizeBytes()));
    if (text) text->insert(0, quoteHeader());
    return text;
}

std::string OriginalMessage::quoteHeader() const {
    std::vector<EmailAddress> to, cc;
    original_.copyToAddresses(to);
    original_.copyCcAddresses(cc);

    const std::string_view lineEnd = html_ ? "<br />" : "\r\n";
    std::string header = html_ ? "<br /><hr />" : "\r\n\r\n\r\n------ Original Email ------\r\n\r\n";
    const auto add = [&](std::string_view label, const std::string& value) {
        header.append(label).append(html_ ? htmlEscape(value) : value).append(lineEnd);
    };
    add("From: ", formatQuotedAddresses({original_.getFromAddress()}));
    add("To: ", formatQuotedAddresses(to));
    if (!cc.empty()) add("Cc: ", formatQuotedAddresses(cc));
    add("Sent: ", original_.getEnvelope().getDate());
    add("Subject: ", original_.getDecodedSubject());
    return header.append(lineEnd);
}

std::optional<std::string> OriginalMessage::quoteText(std::size_t most) {
    const auto texts = readTexts(original_, html_ ? TextForm::html : TextForm::plain, most);
    if (!texts) return {};
    std::string quote;
    if (!html_) {
        for (const std::string& text : *texts) quote += text;
        return quote;
    }

    const bool takesWebPictures = showsWebPictures(api_);
    const HtmlFilterOptions options{
        .isQuote = true,
        .linkContentId = [&](std::string_view reference) { return linkInlinePart(reference); },
        .linkWebPicture = [&](std::string_view address) { return std::string(takesWebPictures ? address : ""); },
        .linkOwnPicture = [](std::string_view address) -> std::optional<std::string> {
            if (isSessionPicture(address)) return std::string();  // its session has long ended
            return {};
        }};
    (void)filterHtml(*texts, options, [&](std::string_view piece) { return (quote += piece).size() < most; });
    return quote;
}

// A picture that cannot be attached shows nothing.
std::string OriginalMessage::linkInlinePart(std::string_view reference) {
    const int part = contentIds_.findPart(reference);
    if (part == MailReader::none || !isShownByBrowsers(original_.getPartHeader(part))) return {};
    const auto [link, isNew] = inlineLinks_.try_emplace(part);
    if (isNew) {
        const std::string name =
            "inline_" + uintToString(inlineLinks_.size()) + "." + getPictureExtension(getPictureType(original_, part));
        if (auto file = extractPart(original_, part))
            if (const auto* added = compose_.attach(api_.account(), Kind::file, name, std::move(*file)))
                link->second = linkTo(*added, api_);
    }
    return link->second;
}

std::vector<AttachmentEntry> OriginalMessage::copyAttachments() {
    std::vector<AttachmentEntry> copied;
    for (AttachmentEntry& entry : listAttachments(original_)) {
        const auto shown = inlineLinks_.find(entry.index);
        if (entry.isDraftFile() || (shown != inlineLinks_.end() && !shown->second.empty())) continue;
        auto file = extractPart(original_, entry.index);
        if (!file) continue;
        entry.sizeBytes = file->size();
        const auto* added = compose_.attach(api_.account(), entry.isAttachedMail ? Kind::message : Kind::file,
                                            entry.name, std::move(*file));
        if (!added) break;
        entry.name = added->name;
        copied.push_back(std::move(entry));
    }
    return copied;
}

std::vector<AttachmentEntry> OriginalMessage::attachWhole() {
    auto file = TemporaryFile::create([&](const TemporaryFile::Sink& to) { return original_.writeSource(to); });
    if (!file) return {};
    const std::uint64_t size = file->size();
    const int index = int(compose_.attachments().size());
    const auto* added =
        compose_.attach(api_.account(), Kind::message, nameOfMessage(original_) + ".eml", std::move(*file));
    if (!added) return {};
    return {{.name = added->name, .index = index, .sizeBytes = size, .isAttachedMail = true}};
}

}  // namespace ovx
