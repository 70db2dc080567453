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
        toJson(signatureKeys, ShownRecord<Signatures>::keep(api, orDefault(api.account().load<Signatures>()))));
}

BaseVM postSignatures(WebMailApiSession& api) {
    const Status saved =
        ShownRecord<Signatures>::saveForm(api, [&](Signatures& made) { readForm(signatureKeys, api, made); });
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
