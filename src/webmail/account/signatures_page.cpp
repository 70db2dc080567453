#include "core/crypto/session_ids.h"
#include "core/text/base64.h"
#include "records/store/signatures.h"
#include "webmail/account/account_endpoints.h"
#include "webmail/account/form_fields.h"
#include "webmail/session/message_parts.h"
#include "webmail/session/open_message.h"
#include "webmail/session/picture_links.h"
namespace ovx {
namespace {

// clang-format off
constexpr auto signatureKeys = [](auto& r, auto&& key) {
    key("useSignatureNew",   r.enabled);
    key("signatureNew",      r.signature);
    key("useSignatureReply", r.enableReplyForward);
    key("signatureReply",    r.signatureReplyForward);
};
// clang-format on

constexpr std::size_t mostPictureBytes = 1'048'576;  // of a signature, in Base64

// "image/png" and the rest of "data:image/png;base64,..."
std::optional<SignatureText::Picture> readDataAddress(std::string_view address) {
    constexpr std::string_view start = "data:", encoding = ";base64,";
    const auto comma = address.find(',');
    if (!startsWithNoCase(address, "data:image/") || comma == address.npos ||
        !endsWithNoCase(address.substr(0, comma + 1), encoding))
        return {};
    const std::string_view type = address.substr(start.size(), address.find(';') - start.size());
    SignatureText::Picture picture{{}, toLowerCase(type), std::string(address.substr(comma + 1))};
    if (!base64DecodeBytes(picture.content)) return {};
    return picture;
}

// Those of received mail, by their addresses; all that one signature has room for, and the one that is too much.
std::unordered_map<std::string, SignatureText::Picture> copyLinkedPictures(WebMailApiSession& api,
                                                                           std::string_view html) {
    std::unordered_map<std::string, SignatureText::Picture> pictures;
    std::size_t size = 0;
    readLinkedPictures(api, html, [&](const std::string& address, const MailReader& message, int part) {
        std::string content;
        const auto take = [&](std::string_view bytes) { return (content += bytes).size() <= mostPictureBytes; };
        if (!message.writePartContent(part, take) && content.size() <= mostPictureBytes) return true;
        size += content.size();
        pictures[address] = {{}, getPictureType(message, part), base64Encode(content)};
        return size <= mostPictureBytes;
    });
    return pictures;
}

// A signature outlives the session and the mail that its pictures come from, so it keeps them itself. Pages get and
// send them within the text.
std::string show(const SignatureText& signature) {
    std::string text = signature.str();
    removeSessionIds(text);  // older versions stored them, and links to pictures
    return replacePictures(text, [&](const std::string& address) -> std::optional<std::string> {
        if (isSessionPicture(address)) return std::string();
        if (!startsWithNoCase(address, "cid:")) return {};
        const auto* picture = signature.findPicture(std::string_view(address).substr(4));
        return picture ? "data:" + picture->type + ";base64," + picture->content : std::string();
    });
}

// Nothing when its pictures are too large.
std::optional<SignatureText> read(WebMailApiSession& api, const std::string& html) {
    SignatureText signature;
    std::size_t size = 0;
    const auto linked = copyLinkedPictures(api, html);
    const auto keep = [&](const std::string& address) -> std::optional<std::string> {
        auto picture = readDataAddress(address);
        if (!picture && !isSessionPicture(address)) return {};
        if (const auto found = linked.find(address); found != linked.end()) picture = found->second;
        if (!picture) return std::string();
        size += picture->content.size();
        if (size > mostPictureBytes) return std::string();
        picture->id = "picture" + uintToString(signature.pictures.size() + 1);
        return "cid:" + signature.pictures.emplace_back(std::move(*picture)).id;
    };
    signature.text = withLineEnds(replacePictures(html, keep));
    if (size > mostPictureBytes) return {};
    return signature;
}

}  // namespace

BaseVM getSignatures(WebMailApiSession& api) {
    const auto signatures = orDefault(api.account().load<Signatures>());
    api.shown().show(signatures);
    JsonValue::Object form = toJson(signatureKeys, signatures);
    form["signatureNew"] = show(signatures.signature);
    form["signatureReply"] = show(signatures.signatureReplyForward);
    return dataResponse(std::move(form));
}

BaseVM postSignatures(WebMailApiSession& api) {
    const auto forNew = read(api, api.field("signatureNew")), forReply = read(api, api.field("signatureReply"));
    if (!forNew) return errorResponse("errorSignatureTooLargeNew");
    if (!forReply) return errorResponse("errorSignatureTooLargeReply");
    const Status saved = saveForm<Signatures>(api, [&](Signatures& made) {
        const ReadField flag{api.posted()};
        flag("useSignatureNew", made.enabled);
        flag("useSignatureReply", made.enableReplyForward);
        if (ShownForms::isToldBy(api.posted(), "signatureNew")) made.signature = *forNew;
        if (ShownForms::isToldBy(api.posted(), "signatureReply")) made.signatureReplyForward = *forReply;
    });
    return api.logOutcome("Update Signatures", {}, saved) ? BaseVM() : errorResponse("errorUpdate");
}

BaseVM getSignaturesDefaultNew(WebMailApiSession& api) {
    Signatures signatures;
    signatures.setDefaultSignature(api.systems().messages);
    return dataResponse(toJson(signatureKeys, signatures));
}

BaseVM getSignaturesDefaultReply(WebMailApiSession& api) {
    Signatures signatures;
    signatures.setDefaultReplyForwardSignature(api.systems().messages);
    return dataResponse(toJson(signatureKeys, signatures));
}

}  // namespace ovx
