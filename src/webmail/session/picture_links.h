#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "http/session_links.h"

// What somebody writes shows pictures through links to his session: the attachments of the mail being written, and
// parts of those that he reads. Nobody else can fetch them, so none may leave the server or be stored: each becomes a
// part of the text that shows it, or goes.
namespace ovx {

constexpr std::string_view partPicturePath = "/EmailAttachment", attachmentPicturePath = "/ComposeAttachment";

// Whether it is such a link, of whatever session, host and version.
bool isSessionPicture(std::string_view address);

// The attachment that one of these shows. Its fingerprint tells it from others that had its name; drafts have none.
struct AttachmentPicture {
    std::string name, fingerprint = {};
};
std::string linkTo(const AttachmentPicture& picture, const SessionLinks& links);
std::string linkInDraft(std::string_view attachment);
std::optional<AttachmentPicture> findAttachmentPicture(std::string_view address);

// The HTML as it stands but for its pictures: `replace` answers another address for one, an empty one to take the
// picture out, or nothing to leave it alone.
std::string replacePictures(std::string_view html,
                            const std::function<std::optional<std::string>(const std::string& address)>& replace);

}  // namespace ovx
