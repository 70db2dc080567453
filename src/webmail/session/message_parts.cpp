#include "webmail/session/message_parts.h"

#include "core/files/paths.h"
#include "http/http_api.h"
#include "http/url_text.h"
#include "message/part_file_names.h"

namespace ovx {

JsonValue attachmentsToJson(const std::vector<AttachmentEntry>& attachments) {
    return jsonListOf(attachments, [](const AttachmentEntry& entry) {
        return JsonValue::Object{{"name", entry.name},
                                 {"index", entry.index},
                                 {"sizeBytes", entry.sizeBytes},
                                 {"isAttachedMail", entry.isAttachedMail},
                                 {"fileExtension", entry.fileExtension}};
    });
}

namespace {

// Nothing for a container, and for the texts that are shown as the message.
std::optional<std::string> nameOfFile(const MailReader& message, int part) {
    const MailHeader& header = message.getPartHeader(part);
    if (auto given = findReadableFileName(header)) return given;
    // A report about another message, as a bounce has one: "delivery-status.txt".
    if (header.isType("message")) return toReadableFileName(header.getMediaSubtype() + ".txt");
    return message.getPartFileName(part, PartNames::attachments);
}

}  // namespace

std::vector<AttachmentEntry> listAttachments(const MailReader& message) {
    std::vector<AttachmentEntry> entries;
    for (int part = 0; part < message.getPartCount(); ++part) {
        if (message.isPartOfNestedMessage(part)) continue;
        if (const MailReader* attached = message.getPartNestedMessage(part))
            entries.push_back({.name = nameOfMessage(*attached), .index = part, .isAttachedMail = true});
        else if (const auto name = nameOfFile(message, part))
            entries.push_back({.name = *name, .index = part, .fileExtension = std::string(getFileExtension(*name))});
    }
    return entries;
}

std::string nameOfMessage(const MailReader& message) {
    return isBlank(message.getDecodedSubject()) ? "No Subject" : message.getDecodedSubject();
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
