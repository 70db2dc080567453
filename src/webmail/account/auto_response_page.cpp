#include "http/error_keys.h"
#include "records/store/auto_responses.h"
#include "webmail/account/account_endpoints.h"
#include "webmail/account/form_fields.h"
namespace ovx {
namespace {

// clang-format off
// Whether the text comes from a file of the server, and from which, is the administrator's business.
constexpr auto autoResponseKeys = [](auto& r, auto&& key) {
    key("useAutoResponse", r.enabled);
    key("useReplyTo",      r.useReplyTo);
    key("replyTo",         r.replyTo);
    key("subject",         r.subject);
    key("body",            r.body);
};
constexpr ErrorKey errors[] = {
    {MessageId::autoResponseBodyTooLarge,   "errorBodyTooLarge"},
    {MessageId::invalidAutoResponseSubject, "errorSubject"},
    {MessageId::invalidAutoResponseReplyTo, "errorReplyTo"},
};
// clang-format on

BaseVM show(const AutoResponses& response, bool canEdit) {
    return dataResponse(toJson(autoResponseKeys, response,
                               {{"canEditAutoResponse", canEdit}, {"bodyIsFile", response.bodyIsFilePath}}));
}

}  // namespace

BaseVM getAutoResponse(WebMailApiSession& api) {
    if (!api.account().canEditAutoResponses()) return show({}, false);
    const auto response = orDefault(api.account().load<AutoResponses>());
    api.shown().show(response);
    return show(response, true);
}

BaseVM getAutoResponseDefault(WebMailApiSession& api) {
    if (!api.account().canEditAutoResponses()) return show({}, false);
    AutoResponses texts;
    texts.bodyIsFilePath = orDefault(api.account().load<AutoResponses>()).bodyIsFilePath;
    if (!texts.bodyIsFilePath) texts.setDefaultTexts(api.systems().messages);
    return show(texts, true);
}

BaseVM postAutoResponse(WebMailApiSession& api) {
    if (!api.account().canEditAutoResponses()) return errorResponse("cannotEditAutoResponse");
    const Status saved =
        saveForm<AutoResponses>(api, [&](AutoResponses& made) { readForm(autoResponseKeys, api, made); });
    if (api.logOutcome("Update Auto-Response", {}, saved)) return {};
    return errorResponse(errorKeyOf(saved.error(), errors, "errorUpdate"));
}

}  // namespace ovx
