#include "webmail/session/picture_links.h"

#include <algorithm>

#include "core/text/escapes.h"
#include "core/text/strings.h"
#include "message/html/html_entities.h"
#include "message/html/html_scanner.h"
namespace ovx {
namespace {

constexpr std::size_t mostParams = 20;

// "/api/emailattachment/logo.png" leads there too, and browsers take "\" for "/".
bool leadsTo(std::string_view path, std::string_view where) {
    std::string plain = decodePathText(path);
    replaceChar(plain, '\\', '/');
    const std::vector<std::string> steps = splitString(plain, '/');
    return std::ranges::any_of(steps, [&](const std::string& step) { return equalsNoCase(step, where.substr(1)); });
}

}  // namespace

bool isSessionPicture(std::string_view address) {
    const AddressPieces pieces = takeAddressApart(address);
    return !pieces.query.empty() &&
           (leadsTo(pieces.path, partPicturePath) || leadsTo(pieces.path, attachmentPicturePath));
}

std::string linkTo(const AttachmentPicture& picture, const SessionLinks& links) {
    return links.make(attachmentPicturePath,
                      {{"name", picture.name}, {"file", picture.fingerprint}, {"view", picture.name}});
}

// As drafts have always had it.
std::string linkInDraft(std::string_view attachment) {
    const std::string name = urlEscape(attachment);
    return std::string(attachmentPicturePath) + "?name=" + name +
           "&id={{@{QBWEBMAIL_COMPOSE_IMAGE_333819}@}}&view=" + name;
}

std::optional<AttachmentPicture> findAttachmentPicture(std::string_view address) {
    const AddressPieces pieces = takeAddressApart(address);
    if (!leadsTo(pieces.path, attachmentPicturePath)) return {};
    const QueryParams params = readQuery(pieces.query, mostParams);
    const std::string *name = findParam(params, "view"), *fingerprint = findParam(params, "file");
    if (!name || name->empty()) return {};
    return AttachmentPicture{*name, fingerprint ? *fingerprint : ""};
}

std::string replacePictures(std::string_view html,
                            const std::function<std::optional<std::string>(const std::string&)>& replace) {
    std::string out;
    out.reserve(html.size());
    const char* copied = html.data();
    const auto put = [&](std::string_view text, std::string_view inPlaceOf) {
        out.append(copied, inPlaceOf.data()).append(text);
        copied = inPlaceOf.data() + inPlaceOf.size();
    };
    HtmlScanner scanner(html);
    while (const HtmlScanner::Token* token = scanner.next()) {
        if (token->kind != HtmlScanner::Token::openingTag) continue;
        const bool isPicture = token->name == "img";
        for (const auto& [name, value] : token->attributes) {
            if (!equalsNoCase(name, isPicture ? "src" : "background")) continue;
            const auto address = replace(decodeHtmlEntities(value));
            if (!address) continue;
            const bool goes = isPicture && address->empty();
            put(htmlEscape(*address), goes ? token->content : value);
            if (goes) break;
        }
    }
    out.append(copied, html.data() + html.size());
    return out;
}

}  // namespace ovx
