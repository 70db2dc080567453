#include "records/store/signatures.h"
#include "webmail/account/account_endpoints.h"
#include "webmail/account/form_fields.h"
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

}  // namespace

BaseVM getSignatures(WebMailApiSession& api) {
    return dataResponse(
        toJson(signatureKeys, ShownRecord<Signatures>::keep(api, orDefault(api.account().loadSignatures()))));
}

BaseVM postSignatures(WebMailApiSession& api) {
    auto signatures = api.account().loadSignatures();  // when that fails, the page has shown none
    const auto read = [&](Signatures& made) { readForm(signatureKeys, api, made); };
    if (signatures) ShownRecord<Signatures>::putForm(api, *signatures, read);
    const Status saved = signatures ? api.account().saveSignatures(*signatures) : signatures.status();
    if (saved) ShownRecord<Signatures>::noteSaved(api);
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
