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

// A stored entry that somebody has opened, in the list as it was shown.
struct OpenedRetrieval {
    POP3RetrUser list;
    std::size_t index = 0;

    bool operator==(const OpenedRetrieval&) const = default;
    const POP3RetrConnection& entry() const { return list.connections()[index]; }
};

using Opened = std::shared_ptr<const OpenedRetrieval>;

// What a form is about: its token tells, or else the address by the entry's name, for who has logged in anew. Null for
// a new one.
Result<Opened> findOpened(WebMailApiSession& api) {
    const std::string token = tokenOf<OpenedRetrieval>(api), name = api.query("displayName");
    if (auto opened = api.shown().find<OpenedRetrieval>(token)) return opened;
    if (name.empty() && (token.empty() || token == ShownForms::ofNew)) return Opened();
    const auto stored = api.account().load<POP3RetrUser>();
    if (!stored) return stored.status();
    for (std::size_t index = 0; index < stored->connections().size(); ++index)
        if (stored->connections()[index].describe(false) == name)
            return Opened(std::make_shared<const OpenedRetrieval>(*stored, index));
    return MessageId::pop3RetrDoesNotExist;
}

JsonValue listItem(const POP3RetrConnection& retrieval, const RetrievalTrigger::Condition& condition) {
    return JsonValue::Object{{"displayName", retrieval.describe(false)},
                             {"enabled", retrieval.enabled},
                             {"failure", condition.failure},
                             {"folder", retrieval.destinationFolder.str()},
                             {"isBeingFetched", condition.isBeingFetched},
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
        page["pop3Retrievals"] = jsonListOf(list->connections(), [&](const POP3RetrConnection& one) {
            return listItem(one, api.context().retrievals.conditionOf(api.account().getEmailAddress(), one));
        });
    }
    return dataResponse(std::move(page));
}

BaseVM postPop3RetrievalsDelete(WebMailApiSession& api) {
    const std::vector<std::size_t> indexes = readIndexes(api.field("indexes"));
    if (!api.account().canEditPop3Retrievals() || indexes.empty()) return {};
    const std::optional<POP3RetrUser> shown = findShownList(api, tokenOf<POP3RetrUser>(api));
    POP3RetrUser left = shown.value_or(POP3RetrUser());
    for (const std::size_t index : indexes) left.removeConnection(index);
    const Status saved = !shown ? MessageId::pop3RetrDoesNotExist : saveChange(api.account(), *shown, left);
    if (saved) api.shown().show(std::move(left));
    const std::string details = saved ? uintToString(indexes.size()) + " deleted." : "";
    return api.logOutcome("Delete POP3 Retrievals", details, saved) ? BaseVM() : errorResponse("errorDelete");
}

BaseVM getPop3Retrieval(WebMailApiSession& api) {
    if (!api.account().canEditPop3Retrievals())
        return dataResponse(toBlankJson<POP3RetrConnection>(retrievalKeys, formWith(false, "")));
    POP3RetrConnection entry;
    api.shown().showNew<OpenedRetrieval>();
    if (const std::string wanted = api.query("index"); !wanted.empty()) {
        const auto list =
            findShownList(api, api.findQuery(ShownForms::key).value_or(api.shown().lastToken<POP3RetrUser>()));
        const std::size_t index = textToULong(wanted);
        if (list && index < list->connections().size()) {
            entry = list->connections()[index];
            api.shown().show(OpenedRetrieval{*list, index});
        }
    }
    return dataResponse(toJson(retrievalKeys, entry, formWith(true, entry.password.str())));
}

BaseVM postPop3Retrieval(WebMailApiSession& api) {
    if (!api.account().canEditPop3Retrievals()) return errorResponse("cannotEditPOP3Retrievals");
    if (api.field("password") != api.field("confirmPassword")) return errorResponse("errorPasswordsDoNotMatch");
    const auto save = [&]() -> Status {
        const auto opened = findOpened(api);
        if (!opened) return opened.status();
        const bool isNew = !*opened;
        POP3RetrConnection entry = isNew ? POP3RetrConnection() : (*opened)->entry();
        if (ShownForms::isToldBy(api.posted(), "password"))
            entry.password = unmaskPassword(api.field("password"), entry.password.str());
        readForm(retrievalKeys, api, entry);
        if (isNew) {
            OpenedRetrieval made;
            const Status added = api.account().change<POP3RetrUser>([&](POP3RetrUser& list) {
                const Status outcome = list.addConnection(entry);
                made = {list, list.connections().size() - 1};
                return outcome;
            });
            if (added) api.shown().goOn(api.posted(), std::move(made));
            return added;
        }
        OpenedRetrieval made = **opened;
        if (const Status valid = made.list.updateConnection(entry, made.index); !valid) return valid;
        const Status saved = saveChange(api.account(), (*opened)->list, made.list);
        if (saved) api.shown().goOn(api.posted(), std::move(made));
        return saved;
    };
    const Status saved = save();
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
