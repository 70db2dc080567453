#include <algorithm>
#include <array>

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

using Texts = std::array<std::string, std::size(messageTextIds)>;

Texts textsOf(const MessageStore& messages) {
    Texts texts;
    for (std::size_t number = 0; number < texts.size(); ++number) texts[number] = messages.getText(MessageId(number));
    return texts;
}

void takeMessage(const JsonValue& posted, Texts& texts) {
    const auto* id = std::ranges::find(messageTextIds, posted.get("id").viewText());
    const JsonValue& text = posted.get("text");
    if (id == std::end(messageTextIds) || text.isList() || text.isObject()) return;
    const bool isPlain = text.isText() || text.isNull();
    texts[std::size_t(id - messageTextIds)] = isPlain ? text.asText() : writeCompactJson(text);
}

}  // namespace

BaseVM getMessages(RAApi& api) {
    const Texts texts = textsOf(api.server().getContext().messages);
    JsonValue rows;
    for (std::size_t number = 0; number < texts.size(); ++number)
        rows.append(JsonValue::Object{{"id", messageTextIds[number]},
                                      {"text", texts[number]},
                                      {"default", MessageStore::getDefaultText(MessageId(number))}});
    api.shown().show(texts);
    return makeResponseOf("messages", std::move(rows));
}

BaseVM postMessages(RAApi& api) {
    MessageStore workingCopy(true);
    api.server().getMessages(workingCopy);
    EditedRecord<Texts> edited = api.shown().edit(api.form(), textsOf(workingCopy));
    const PostedValue posted(api.form().getField("messages"));
    for (const JsonValue* message : posted.items()) takeMessage(*message, edited.made);
    if (posted.getFault()) return answerSave(api, "Update Messages", refuseEntry("messages", *posted.getFault()));
    if (api.shown().isOutdated(api.form(), edited)) return answerSave(api, "Update Messages", refuseOutdatedList());
    for (std::size_t number = 0; number < edited.made.size(); ++number)
        if (edited.made[number] != edited.shown()[number])
            (void)workingCopy.setText(MessageId(number), edited.made[number]);

    const Status saved = api.server().updateMessages(workingCopy);
    api.logOutcome("Update Messages", {}, saved);
    if (saved) api.shown().goOn(api.form(), std::move(edited.made));
    return saved ? makeResponseOf("reinitRequired", true) : makeErrorResponse("errorSaveFailed");
}

}  // namespace ovx
