#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>

// While a mail is being written, its HTML shows attached pictures through links to the session. No other address ever
// gets the session's id.
namespace ovx {

// "/ComposeAttachment?name=a.png&id=...&view=a.png"
std::string makePictureLink(std::string_view attachment, std::string_view sessionId);
// The attachment that such a link shows, whatever host an editor has put in front; nothing for any other address.
std::optional<std::string> attachmentOfPictureLink(std::string_view address);

// The HTML as it stands, with what `replace` answers in the place of each of these links.
std::string replacePictureLinks(std::string_view html,
                                const std::function<std::string(const std::string& attachment)>& replace);

}  // namespace ovx
