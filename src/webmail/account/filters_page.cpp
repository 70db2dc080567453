#include "records/store/account_filter.h"
#include "webmail/account/account_endpoints.h"
#include "webmail/account/form_fields.h"
namespace ovx {
namespace {

// clang-format off
constexpr auto filterKeys = [](auto& r, auto&& key) {
    key("useSpamDetection",       r.useFlaggedAsSpam);
    key("useSpamDetectionFolder", r.useFlaggedAsSpamIntoDir);
    key("spamDetectionFolder",    r.flaggedAsSpamIntoDir);
    key("useBlockList",           r.useBlockList);
    key("useBlockListFolder",     r.useBlockListIntoDir);
    key("blockListFolder",        r.blockListIntoDir);
    key("useExclusiveList",       r.useOnlyIfInAddressBook);
    key("useExclusiveListFolder", r.useOnlyIfInAddressBookIntoDir);
    key("exclusiveListFolder",    r.onlyIfInAddressBookIntoDir);
};
constexpr auto customFilterKeys = [](auto& r, auto&& key) {
    key("useSubject", r.ifSubjectContains);
    key("subject",    r.subjectContains);
    key("from",       r.fromAddress);
    key("useFolder",  r.useIntoDir);
    key("folder",     r.intoDir);
};
// clang-format on

// A filter as a page has it by now: all POSTs but the last change only this. Each answers the token of the next.
using Draft = EditedRecord<AccountFilter>;

Result<Draft> startDraft(WebMailApiSession& api) {
    const auto stored = api.account().load<AccountFilter>();
    return stored ? Result(Draft(*stored)) : stored.status();
}

BaseVM edit(WebMailApiSession& api, const std::function<BaseVM(Draft& draft)>& change) {
    if (!api.account().canEditFilters()) return errorResponse("cannotEditFilters");
    const std::string token = tokenOf<Draft>(api);
    const auto known = api.shown().find<Draft>(token);
    const bool hasPlace = !api.field("index").empty() || !api.field("indexes").empty();
    Result<Draft> draft = known                        ? Result(*known)
                          : hasPlace && !token.empty() ? MessageId::anErrorOccurred  // in a list that nobody knows
                                                       : startDraft(api);
    if (!draft) {
        api.log().logError("Update Filters", {}, draft.status());
        return errorResponse("errorUpdate");
    }
    BaseVM reply = change(*draft);
    if (reply.errors.empty()) api.shown().show(std::move(*draft));
    return reply;
}

std::optional<std::size_t> postedIndex(const WebMailApi& api, const AccountFilter& filter) {
    const std::string text = api.field("index");
    if (text.empty() || textToULong(text) >= filter.customFilters.size()) return {};
    return textToULong(text);
}

JsonValue::Object blankPage() {
    return toBlankJson<AccountFilter>(filterKeys, {{"canEditFilters", false},
                                                   {"canEditSpam", false},
                                                   {"canAddCustomFilter", false},
                                                   {"customFilters", JsonValue()},
                                                   {"canAddBlockListAddress", false},
                                                   {"blockListAddresses", JsonValue()}});
}

JsonValue::Object withCustomFilters(const AccountFilter& filter, JsonValue::Object json = {}) {
    std::size_t index = 0;
    json["canEditFilters"] = true;
    json["canAddCustomFilter"] = bool(filter.canAddCustomFilter());
    json["customFilters"] = jsonListOf(filter.customFilters, [&](const AccountCustomFilter& custom) {
        return toJson(customFilterKeys, custom, {{"index", index++}});
    });
    return json;
}

JsonValue::Object withBlockList(const AccountFilter& filter, JsonValue::Object json = {}) {
    json["canEditFilters"] = true;
    json["canAddBlockListAddress"] = bool(filter.canAddBlockListAddress());
    json["blockListAddresses"] = jsonList({filter.blockList.begin(), filter.blockList.end()});
    return json;
}

BaseVM move(WebMailApiSession& api, std::size_t (AccountFilter::*direction)(std::size_t)) {
    return edit(api, [&](Draft& draft) {
        AccountFilter& filter = draft.made;
        const auto index = postedIndex(api, filter);
        return dataResponse({{"canEditFilters", true}, {"moveIndex", index ? (filter.*direction)(*index) : 0}});
    });
}

}  // namespace

BaseVM getFilters(WebMailApiSession& api) {
    if (!api.account().canEditFilters()) return dataResponse(blankPage());
    const auto draft = startDraft(api);
    if (draft)
        api.shown().show(*draft);
    else
        api.shown().forgetLast<Draft>();
    const AccountFilter filter = draft ? draft->made : AccountFilter();
    return dataResponse(
        withBlockList(filter, withCustomFilters(filter, toJson(filterKeys, filter, {{"canEditSpam", true}}))));
}

BaseVM postFilters(WebMailApiSession& api) {
    return edit(api, [&](Draft& draft) {
        readForm(filterKeys, api, draft.made);
        const Status outcome = saveChange(api.account(), draft.shown(), draft.made);
        if (outcome) draft.restart(AccountFilter(draft.made));  // the page's numbers go by what it shows
        return api.logOutcome("Update Filters", {}, outcome) ? BaseVM() : errorResponse("errorUpdate");
    });
}

BaseVM getFiltersCustomFilter(WebMailApiSession& api) {
    if (!api.account().canEditFilters())
        return dataResponse(toBlankJson<AccountCustomFilter>(
            customFilterKeys, {{"canEditFilters", false}, {"canAddCustomFilter", false}}));
    const auto known = api.shown().find<Draft>(api.shown().lastToken<Draft>());
    const auto draft = known ? Result(*known) : startDraft(api);
    const bool canAdd = draft && draft->made.canAddCustomFilter();
    return dataResponse(
        toJson(customFilterKeys, AccountCustomFilter(), {{"canEditFilters", true}, {"canAddCustomFilter", canAdd}}));
}

BaseVM postFiltersCustomFilter(WebMailApiSession& api) {
    return edit(api, [&](Draft& draft) {
        AccountFilter& filter = draft.made;
        const auto index = postedIndex(api, filter);
        AccountCustomFilter custom = index ? filter.customFilters[*index] : AccountCustomFilter();
        readForm(customFilterKeys, api, custom);
        if (index)
            filter.customFilters[*index] = custom;
        else if (!filter.addCustomFilter(custom))
            return errorResponse("errorMaxReached");
        return dataResponse(withCustomFilters(filter, blankPage()));
    });
}

BaseVM postFiltersCustomFilterMoveUp(WebMailApiSession& api) { return move(api, &AccountFilter::moveCustomFilterUp); }
BaseVM postFiltersCustomFilterMoveDown(WebMailApiSession& api) {
    return move(api, &AccountFilter::moveCustomFilterDown);
}

BaseVM postFiltersCustomFiltersDelete(WebMailApiSession& api) {
    return edit(api, [&](Draft& draft) {
        AccountFilter& filter = draft.made;
        for (const std::size_t index : readIndexes(api.field("indexes")))
            if (index < filter.customFilters.size()) filter.removeCustomFilter(index);
        return dataResponse(withCustomFilters(filter));
    });
}

BaseVM postFiltersBlockListAddress(WebMailApiSession& api) {
    return edit(api, [&](Draft& draft) {
        AccountFilter& filter = draft.made;
        const Status added = filter.addBlockListAddress(api.field("address"));
        if (added) return dataResponse(withBlockList(filter));
        const bool isFull = added.error() == MessageId::maxBlockAddressesReached;
        return errorResponse(isFull ? "errorBlockListAddressMaxReached" : "errorBlockListAddress");
    });
}

BaseVM postFiltersBlockListAddressesDelete(WebMailApiSession& api) {
    return edit(api, [&](Draft& draft) {
        AccountFilter& filter = draft.made;
        for (const std::string& pattern : splitString(api.field("addresses"), ','))
            filter.removeBlockListAddress(pattern);
        return dataResponse(withBlockList(filter));
    });
}

}  // namespace ovx
