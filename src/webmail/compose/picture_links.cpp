#include "webmail/compose/picture_links.h"

#include "core/text/escapes.h"
#include "core/text/strings.h"
#include "http/url_text.h"
#include "message/html/html_entities.h"
#include "message/html/html_scanner.h"
namespace ovx {
namespace {

constexpr std::string_view linkStart = "/ComposeAttachment?";

std::string_view withoutHost(std::string_view address) {
    if (!startsWithNoCase(address, "http://") && !startsWithNoCase(address, "https://")) return address;
    return address.substr(std::min(address.find_first_of("/?#", address.find("//") + 2), address.size()));
}

}  // namespace

std::string makePictureLink(std::string_view attachment, std::string_view sessionId) {
    const std::string name = urlEscape(attachment);
    return std::string(linkStart) + "name=" + name + "&id=" + std::string(sessionId) + "&view=" + name;
}

std::optional<std::string> attachmentOfPictureLink(std::string_view address) {
    constexpr std::string_view view = "&view=";
    address = withoutHost(address);
    const std::size_t at = startsWithNoCase(address, linkStart) ? address.find(view) : address.npos;
    if (at == address.npos || at + view.size() == address.size()) return {};
    return decodeFormText(address.substr(at + view.size()));
}

std::string replacePictureLinks(std::string_view html, const std::function<std::string(const std::string&)>& replace) {
    std::string out;
    out.reserve(html.size());
    const char* copied = html.data();
    HtmlScanner scanner(html);
    while (const HtmlScanner::Token* token = scanner.next()) {
        if (token->kind != HtmlScanner::Token::openingTag) continue;
        for (const auto& [name, value] : token->attributes) {
            if (!equalsNoCase(name, token->name == "img" ? "src" : "background")) continue;
            const auto attachment = attachmentOfPictureLink(decodeHtmlEntities(value));
            if (!attachment) continue;
            out.append(copied, value.data()).append(replace(*attachment));
            copied = value.data() + value.size();
        }
    }
    out.append(copied, html.data() + html.size());
    return out;
}

}  // namespace ovx
