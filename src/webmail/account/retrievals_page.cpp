#include "core/settings/edited_record.h"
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

// The list as the page shows it, and the entry that its form is about.
struct EditedRetrievals {
    std::optional<POP3RetrUser> list;  // empty until the stored one has been read
    std::optional<std::size_t> index;  // none for a new entry
    POP3RetrConnection entry;

    static EditedRetrievals& of(WebMailApiSession& api) { return api.session().workingCopy<EditedRetrievals>(); }

    Status load(AccountControl& account) {
        if (list) return {};
        auto stored = account.load<POP3RetrUser>();
        if (stored) list = std::move(*stored);
        return stored.status();
    }

    // The list changes only when it is saved.
    Status change(AccountControl& account, const std::function<Status(POP3RetrUser&)>& work) {
        if (Status loaded = load(account); !loaded) return loaded;
        POP3RetrUser changed = *list;
        Status status = work(changed);
        if (!status) return status;
        status = account.change<POP3RetrUser>([&](POP3RetrUser& now) {
            putChange(*list, changed, now);
            return Status();
        });
        if (status) list = std::move(changed);  // the page's numbers go by what it shows
        return status;
    }
};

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
    const bool canEdit = api.account().canEditPop3Retrievals();
    auto& edited = EditedRetrievals::of(api);
    edited.list.reset();
    const bool isShown = canEdit && edited.load(api.account());
    return dataResponse({{"canEditPop3Retrievals", canEdit},
                         {"canAddPop3Retrieval", isShown && edited.list->hasRoom()},
                         {"pop3Retrievals", isShown ? jsonListOf(edited.list->connections(), listItem) : JsonValue()}});
}

BaseVM postPop3RetrievalsDelete(WebMailApiSession& api) {
    const std::vector<std::size_t> indexes = readIndexes(api.field("indexes"));
    if (!api.account().canEditPop3Retrievals() || indexes.empty()) return {};
    const Status saved = EditedRetrievals::of(api).change(api.account(), [&](auto& list) {
        for (const std::size_t index : indexes) list.removeConnection(index);
        return Status();
    });
    const std::string details = saved ? uintToString(indexes.size()) + " deleted." : "";
    return api.logOutcome("Delete POP3 Retrievals", details, saved) ? BaseVM() : errorResponse("errorDelete");
}

BaseVM getPop3Retrieval(WebMailApiSession& api) {
    if (!api.account().canEditPop3Retrievals())
        return dataResponse(toBlankJson<POP3RetrConnection>(retrievalKeys, formWith(false, "")));
    auto& edited = EditedRetrievals::of(api);
    const std::string wanted = api.query("index");
    const std::size_t index = textToULong(wanted);
    const bool isStored = !wanted.empty() && edited.load(api.account()) && index < edited.list->connections().size();
    edited.index = isStored ? std::optional(index) : std::nullopt;
    edited.entry = isStored ? edited.list->connections()[index] : POP3RetrConnection();
    return dataResponse(toJson(retrievalKeys, edited.entry, formWith(true, edited.entry.password.str())));
}

BaseVM postPop3Retrieval(WebMailApiSession& api) {
    if (!api.account().canEditPop3Retrievals()) return errorResponse("cannotEditPOP3Retrievals");
    if (api.field("password") != api.field("confirmPassword")) return errorResponse("errorPasswordsDoNotMatch");
    auto& edited = EditedRetrievals::of(api);
    edited.entry.password = unmaskPassword(api.field("password"), edited.entry.password.str());
    readForm(retrievalKeys, api, edited.entry);

    const Status saved = edited.change(api.account(), [&](POP3RetrUser& list) {
        if (!edited.index || *edited.index >= list.connections().size()) return list.addConnection(edited.entry);
        return list.updateConnection(edited.entry, *edited.index);
    });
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
