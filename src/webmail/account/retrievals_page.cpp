#include <algorithm>

#include "core/settings/password_mask.h"
#include "http/error_keys.h"
#include "message/service_neighbours.h"
#include "records/retrieval/pop3_retr_user.h"
#include "webmail/account/account_endpoints.h"
#include "webmail/account/form_fields.h"
namespace ovx {
namespace {

// clang-format off
constexpr auto retrievalKeys = [](auto& r, auto&& key) {
    key("enabled",         r.enabled);
    key("host",            r.host);
    key("port",            r.port);
    key("useSsl",          r.useSSL);
    key("sslRequired",     r.requireSSL);
    key("user",            r.user);
    key("folder",          r.destinationFolder);
    key("leaveOnServer",   r.useLeaveCopyOnServer);
    key("useDeleteDays",   r.useDeleteAfterDays);
    key("deleteDays",      r.deleteAfterDays);
    key("useDeleteEmails", r.useDeleteAfterCount);
    key("deleteEmails",    r.deleteAfterCount);
};
constexpr ErrorKey retrievalErrors[] = {
    {MessageId::noHostAddress,              "errorHost"},
    {MessageId::invalidPort,                "errorPort"},
    {MessageId::maxPop3RetrReached,         "errorMaxReached"},
    {MessageId::deleteAfterDaysIsZero,      "errorDeleteAfterDays"},
    {MessageId::deleteIfExceedsCountIsZero, "errorDeleteIfNumberOfEmailsExceeds"},
    {MessageId::pop3RetrAlreadyExists,      "errorAlreadyExists"},
};
constexpr ErrorKey triggerErrors[] = {
    {MessageId::pop3RetrDisabled,            "errorPOP3RetrievalDisabled"},
    {MessageId::pop3RetrQueueFull,           "errorPOP3RetrievalQueueFull"},
    {MessageId::pop3RetrDailyLimitReached,   "errorPOP3RetrievalDailyLimit"},
    {MessageId::pop3RetrDailyIPLimitReached, "errorPOP3RetrievalDailyLimitIP"},
    {MessageId::pop3RetrBeingProcessed,      "errorPOP3RetrievalAlreadyTriggered"},
};
// clang-format on

// The list that the numbers of a request stand for: that of its token, or else the stored one. None when the session
// does not know the token any more.
std::optional<POP3RetrUser> findShownList(WebMailApiSession& api, const std::string& token) {
    if (const auto shown = api.shown().find<POP3RetrUser>(token)) return *shown;
    const auto stored = api.account().load<POP3RetrUser>();
    return token.empty() && stored ? std::optional(*stored) : std::nullopt;
}

// Where an entry is by now: as it was, or else as the same mailbox. Beyond the end when it is gone.
std::size_t placeOf(const POP3RetrConnection& shown, const POP3RetrUser& list) {
    const auto& all = list.connections();
    auto found = std::ranges::find(all, shown);
    if (found == all.end()) found = std::ranges::find(all, nameOfItem(shown), nameOfItem<POP3RetrConnection>);
    return std::size_t(found - all.begin());
}

JsonValue listItem(const POP3RetrConnection& retrieval) {
    return JsonValue::Object{{"displayName", retrieval.describe(false)},
                             {"enabled", retrieval.enabled},
                             {"folder", retrieval.destinationFolder.str()},
                             {"leaveOnServer", retrieval.useLeaveCopyOnServer},
                             {"useSsl", retrieval.useSSL}};
}

JsonValue::Object formWith(bool canEdit, std::string_view password) {
    return {{"canEditPop3Retrievals", canEdit},
            {"password", maskPassword(password)},
            {"confirmPassword", maskPassword(password)}};
}

}  // namespace

BaseVM getPop3Retrievals(WebMailApiSession& api) {
    JsonValue::Object page{{"canEditPop3Retrievals", api.account().canEditPop3Retrievals()},
                           {"canAddPop3Retrieval", false},
                           {"pop3Retrievals", JsonValue()}};
    if (!api.account().canEditPop3Retrievals()) return dataResponse(std::move(page));
    api.shown().forgetLast<POP3RetrUser>();
    if (const auto list = api.account().load<POP3RetrUser>()) {
        api.shown().show(*list);
        page["canAddPop3Retrieval"] = bool(list->hasRoom());
        page["pop3Retrievals"] = jsonListOf(list->connections(), listItem);
    }
    return dataResponse(std::move(page));
}

BaseVM postPop3RetrievalsDelete(WebMailApiSession& api) {
    const std::vector<std::size_t> indexes = readIndexes(api.field("indexes"));
    if (!api.account().canEditPop3Retrievals() || indexes.empty()) return {};
    std::optional<POP3RetrUser> shown = findShownList(api, tokenOf<POP3RetrUser>(api));
    Status saved = MessageId::pop3RetrDoesNotExist;
    if (shown) {
        saved = api.account().change<POP3RetrUser>([&](POP3RetrUser& list) {
            for (const std::size_t index : indexes)
                if (index < shown->connections().size())
                    list.removeConnection(placeOf(shown->connections()[index], list));
            return Status();
        });
        for (const std::size_t index : indexes) shown->removeConnection(index);
    }
    if (saved) api.shown().show(std::move(*shown));
    const std::string details = saved ? uintToString(indexes.size()) + " deleted." : "";
    return api.logOutcome("Delete POP3 Retrievals", details, saved) ? BaseVM() : errorResponse("errorDelete");
}

BaseVM getPop3Retrieval(WebMailApiSession& api) {
    if (!api.account().canEditPop3Retrievals())
        return dataResponse(toBlankJson<POP3RetrConnection>(retrievalKeys, formWith(false, "")));
    POP3RetrConnection entry;
    api.shown().showNew<POP3RetrConnection>();
    if (const std::string wanted = api.query("index"); !wanted.empty()) {
        const auto list =
            findShownList(api, api.findQuery(ShownForms::key).value_or(api.shown().lastToken<POP3RetrUser>()));
        const std::size_t index = textToULong(wanted);
        if (list && index < list->connections().size()) api.shown().show(entry = list->connections()[index]);
    }
    return dataResponse(toJson(retrievalKeys, entry, formWith(true, entry.password.str())));
}

BaseVM postPop3Retrieval(WebMailApiSession& api) {
    if (!api.account().canEditPop3Retrievals()) return errorResponse("cannotEditPOP3Retrievals");
    if (api.field("password") != api.field("confirmPassword")) return errorResponse("errorPasswordsDoNotMatch");
    const std::string token = tokenOf<POP3RetrConnection>(api);
    const auto shown = api.shown().find<POP3RetrConnection>(token);  // null for a new one
    if (!shown && !token.empty() && token != ShownForms::ofNew) return errorResponse("errorUpdate");

    EditedRecord<POP3RetrConnection> edited(shown ? *shown : POP3RetrConnection());
    if (ShownForms::isToldBy(api.posted(), "password"))
        edited.made.password = unmaskPassword(api.field("password"), edited.made.password.str());
    readForm(retrievalKeys, api, edited.made);
    const Status saved = api.account().change<POP3RetrUser>([&](POP3RetrUser& list) {
        const std::size_t place = shown ? placeOf(*shown, list) : list.connections().size();
        if (place == list.connections().size()) return list.addConnection(edited.made);
        POP3RetrConnection entry = list.connections()[place];
        edited.putInto(entry);
        return list.updateConnection(entry, place);
    });
    if (saved) api.shown().goOn(api.posted(), std::move(edited.made));
    if (api.logOutcome("Update POP3 Retrievals", {}, saved)) return {};
    return errorResponse(errorKeyOf(saved.error(), retrievalErrors, "errorUpdate"));
}

BaseVM postPop3RetrievalTrigger(WebMailApiSession& api) {
    AccountControl& account = api.account();
    if (!account.canTriggerPop3Retrieval()) return errorResponse("errorPOP3Retrieval");
    const auto list = account.load<POP3RetrUser>();
    if (!list || list->enabledConnectionCount() == 0) return errorResponse("errorPOP3Retrieval");
    if (account.getAccountSizeKb() + 5 >= account.getMaxAccountSizeKb())
        return errorResponse("errorPOP3RetrievalAccountFull");

    const Status queued =
        api.context().retrievals.triggerUserRetrievals(api.clientIp(), account.getEmailAddress(), *list);
    if (api.logOutcome("Manual POP3 Retrieval Trigger", {}, queued)) return {};
    return errorResponse(errorKeyOf(queued.error(), triggerErrors, "errorPOP3Retrieval"));
}

}  // namespace ovx
