#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/text/json.h"
#include "core/text/strings.h"
#include "message/part_text.h"
#include "webmail/session/temporary_file.h"

// What reading a message and answering it both take from it.
namespace ovx {

// The attachment in which a draft keeps its form.
constexpr std::string_view draftFileName = "qbwebmail_draft_v3.dft";
// Stands in a draft that has no recipient yet.
constexpr std::string_view noDraftRecipient = "unknown@unknown";

struct AttachmentEntry {
    std::string name;
    int index = 0;  // of the part, or in the mail being written
    std::uint64_t sizeBytes = 0;
    bool isAttachedMail = false;
    std::string fileExtension = {};
    std::string link = {};  // shows it in the text of the mail being written

    bool isDraftFile() const { return !isAttachedMail && equalsNoCase(name, draftFileName); }
};
JsonValue attachmentsToJson(const std::vector<AttachmentEntry>& attachments);

// The parts that are files or attached messages, not yet measured; what lies inside the latter is theirs.
std::vector<AttachmentEntry> listAttachments(const MailReader& message);
std::string nameOfMessage(const MailReader& message);  // its subject, or "No Subject"

// "image/png", whatever its sender calls a part that is shown as a picture; and "png" of that.
std::string getPictureType(const MailReader& message, int part);
// Macs send others within a text too. They are listed and forwarded as files.
bool isShownByBrowsers(const MailHeader& picture);
std::string getPictureExtension(std::string_view type);

platform::Outcome<TemporaryFile> extractPart(const MailReader& message, int part);

// Finds the parts that an HTML text names with "cid:".
class ContentIds {
public:
    explicit ContentIds(const MailReader& message);
    int findPart(std::string_view reference) const;  // as it stands in an address; `MailReader::none` when it is none

private:
    std::unordered_map<std::string, int> parts_;
};

}  // namespace ovx
