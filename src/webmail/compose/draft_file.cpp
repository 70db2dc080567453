#include "webmail/compose/draft_file.h"

#include "core/files/little_endian.h"
#include "webmail/html/html_filter.h"
#include "webmail/session/picture_links.h"
namespace ovx {
namespace {

constexpr std::size_t reservedBytes = 1024;
constexpr std::uint32_t useCopyToFlag = 1, htmlFlag = 2;

// Behind the header, each with its length in front.
constexpr std::string ComposeFields::*texts[] = {
    &ComposeFields::from,    &ComposeFields::to,        &ComposeFields::cc,   &ComposeFields::bcc,
    &ComposeFields::subject, &ComposeFields::inReplyTo, &ComposeFields::body, &ComposeFields::copyToFolder};

// Of what only a session can show, a draft keeps its own attachments.
std::optional<std::string> linkForDraft(std::string_view address) {
    if (!isSessionPicture(address)) return {};
    const auto picture = findAttachmentPicture(address);
    return picture ? linkInDraft(picture->name) : std::string();
}

bool takeText(std::string_view& file, std::string& text) {
    std::uint32_t length = 0;
    if (!takeNumber(file, length) || length > file.size()) return false;
    text = file.substr(0, length);
    file.remove_prefix(length);
    return true;
}

}  // namespace

std::string saveDraftState(ComposeFields fields) {
    if (fields.html) fields.body = replacePictures(fields.body, linkForDraft);

    std::string file;
    const std::uint32_t flags = (fields.useCopyTo ? useCopyToFlag : 0) | (fields.html ? htmlFlag : 0);
    for (const std::uint32_t number : {draftVersion, flags, 0u, std::uint32_t(fields.importance)})
        appendNumber(file, number);
    file.append(reservedBytes, '\0');
    for (const auto text : texts) {
        appendNumber(file, std::uint32_t((fields.*text).size()));
        file += fields.*text;
    }
    return file;
}

std::optional<ComposeFields> loadDraftState(std::string_view file) {
    std::uint32_t version = 0, flags = 0, unused = 0, importance = 0;
    for (std::uint32_t* number : {&version, &flags, &unused, &importance})
        if (!takeNumber(file, *number)) return {};
    if (version != draftVersion || file.size() < reservedBytes) return {};
    file.remove_prefix(reservedBytes);

    ComposeFields fields;
    fields.useCopyTo = flags & useCopyToFlag;
    fields.html = flags & htmlFlag;
    fields.setImportance(importance);
    for (const auto text : texts)
        if (!takeText(file, fields.*text)) return {};

    if (fields.html) fields.body = filterHtml(fields.body, {.isQuote = true, .linkOwnPicture = linkForDraft});
    return fields;
}

}  // namespace ovx
