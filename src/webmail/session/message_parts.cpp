#include "webmail/session/message_parts.h"

#include <set>

#include "core/files/paths.h"
#include "http/http_api.h"
#include "http/url_text.h"
#include "message/part_file_names.h"

namespace ovx {

JsonValue attachmentsToJson(const std::vector<AttachmentEntry>& attachments) {
    return jsonListOf(attachments, [](const AttachmentEntry& entry) {
        JsonValue::Object json{{"name", entry.name},
                               {"index", entry.index},
                               {"sizeBytes", entry.sizeBytes},
                               {"isAttachedMail", entry.isAttachedMail},
                               {"fileExtension", entry.fileExtension}};
        if (!entry.link.empty()) json["link"] = entry.link;
        return json;
    });
}

namespace {

// Nothing for a container, and for a text that is shown as the message.
std::optional<std::string> nameOfFile(const MailReader& message, int part, bool isText) {
    const MailHeader& header = message.getPartHeader(part);
    if (auto given = findReadableFileName(header)) return given;
    // An invitation is for the calendar, also where there is nothing else to be read.
    if (isText && !header.isType("text", "calendar")) return {};
    // Some HTML is for single programs, and stands beside that for all others: "x-amp-html", "watch-html".
    if (header.isType("text") && endsWithNoCase(header.getMediaSubtype(), "-html")) return {};
    // A report about another message, as a bounce has one: "delivery-status.txt".
    if (header.isType("message")) return toReadableFileName(header.getMediaSubtype() + ".txt");
    return message.getPartFileName(part, PartNames::attachmentsAndTexts);
}

}  // namespace

std::vector<AttachmentEntry> listAttachments(const MailReader& message) {
    std::vector<AttachmentEntry> entries;
    std::set<int> texts;
    for (const TextForm form : {TextForm::plain, TextForm::html})
        for (const int part : findTexts(message, form)) texts.insert(part);
    for (int part = 0; part < message.getPartCount(); ++part) {
        if (message.isPartOfNestedMessage(part)) continue;
        if (const MailReader* attached = message.getPartNestedMessage(part))
            entries.push_back({.name = nameOfMessage(*attached), .index = part, .isAttachedMail = true});
        else if (const auto name = nameOfFile(message, part, texts.contains(part)))
            entries.push_back({.name = *name, .index = part, .fileExtension = std::string(getFileExtension(*name))});
    }
    return entries;
}

std::string nameOfMessage(const MailReader& message) {
    return isBlank(message.getDecodedSubject()) ? "No Subject" : message.getDecodedSubject();
}

std::string getPictureType(const MailReader& message, int part) {
    const MailHeader& header = message.getPartHeader(part);
    if (header.isType("image")) return "image/" + toLowerCase(header.getMediaSubtype());
    const std::string name = message.getPartFileName(part, PartNames::given).value_or("");
    const std::string_view type = getMimeTypeForExtension(getFileExtension(name));
    return std::string(type.starts_with("image/") ? type : "image/png");
}

bool isShownByBrowsers(const MailHeader& picture) {
    return !picture.isType("image", "tiff") && !picture.isType("image", "heic") &&
           !picture.isType("application", "pdf");
}

std::string getPictureExtension(std::string_view type) {
    const std::string_view subtype = type.substr(type.find('/') + 1);
    if (subtype == "jpeg") return "jpg";
    if (subtype == "svg+xml") return "svg";
    return std::string(isMadeOf(subtype, "") ? subtype : "img");
}

platform::Outcome<TemporaryFile> extractPart(const MailReader& message, int part) {
    return TemporaryFile::create([&](const TemporaryFile::Sink& sink) { return message.writePartContent(part, sink); });
}

ContentIds::ContentIds(const MailReader& message) {
    for (int part = 0; part < message.getPartCount(); ++part)
        if (const std::string& id = message.getPartHeader(part).getContentId(); !id.empty())
            parts_.emplace(toLowerCase(id), part);
}

// Some programs encode an id as addresses want it, and some do not.
int ContentIds::findPart(std::string_view reference) const {
    auto found = parts_.find(toLowerCase(reference));
    if (found == parts_.end()) found = parts_.find(toLowerCase(decodePathText(reference)));
    return found == parts_.end() ? MailReader::none : found->second;
}

}  // namespace ovx
