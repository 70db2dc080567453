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
    const auto signatures = orDefault(api.account().load<Signatures>());
    api.shown().show(signatures);
    return dataResponse(toJson(signatureKeys, signatures));
}

BaseVM postSignatures(WebMailApiSession& api) {
    const Status saved = saveForm<Signatures>(api, [&](Signatures& made) { readForm(signatureKeys, api, made); });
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
