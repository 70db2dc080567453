#include <algorithm>

#include "remoteadmin/settings/settings_endpoint.h"
namespace ovx {
namespace {

// The texts that can be edited, by their number in the catalogue.
// clang-format off
constexpr std::string_view messageTextIds[] = {
    "subjectDeliveryFailAccountFull",    "mailDeliveryFailAccountFull",
    "subjectDeliveryFailMailTooBig",     "mailDeliveryFailMailTooBig",
    "subjectDeliveryFailLoopProtection", "mailDeliveryFailLoopProtection",
    "subjectDeliveryFail",               "mailDeliveryFail",
    "subjectDeliveryWarning",            "mailDeliveryWarning",
    "subjectDeliveryFailTooManyHops",    "mailDeliveryFailTooManyHops",
    "subjectTransmissionSuccess",        "mailTransmissionSuccess",
    "subjectWebmailAdminEmail",          "mailWebmailAdminEmail",
    "subjectWebmailWelcome",             "mailWebmailWelcome",
    "subjectWebmailReadReceipt",         "mailWebmailReadReceipt",
    "subjectAutoResponseDefault",        "mailAutoResponseDefault",
    "signatureDefault",                  "strippedAttachments",
    "strippedBody",                      "appName",
    "appNameWithVersion",                "appCreator",
    "appSite",                           "appVersion",
};
// clang-format on

void takeMessage(const JsonValue& posted, MessageStore& messages) {
    const auto* id = std::ranges::find(messageTextIds, posted.get("id").viewText());
    const JsonValue& text = posted.get("text");
    if (id == std::end(messageTextIds) || text.isList() || text.isObject()) return;
    const bool isPlain = text.isText() || text.isNull();
    (void)messages.setText(MessageId(id - messageTextIds), isPlain ? text.asText() : writeCompactJson(text));
}

}  // namespace

BaseVM getMessages(RAApi& api) {
    const MessageStore& messages = api.server().getContext().messages;
    JsonValue rows;
    for (std::size_t number = 0; number < std::size(messageTextIds); ++number)
        rows.append(JsonValue::Object{{"id", messageTextIds[number]},
                                      {"text", messages.getText(MessageId(number))},
                                      {"default", MessageStore::getDefaultText(MessageId(number))}});
    return makeResponseOf("messages", std::move(rows));
}

BaseVM postMessages(RAApi& api) {
    MessageStore workingCopy(true);
    api.server().getMessages(workingCopy);
    const PostedValue posted(api.form().getField("messages"));
    for (const JsonValue* message : posted.items()) takeMessage(*message, workingCopy);

    const Status saved = api.server().updateMessages(workingCopy);
    api.logOutcome("Update Messages", {}, saved);
    return saved ? makeResponseOf("reinitRequired", true) : makeErrorResponse("errorSaveFailed");
}

}  // namespace ovx
