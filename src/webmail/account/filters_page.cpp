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

// Empty until the stored filter has been read.
using EditedFilter = std::optional<EditedRecord<AccountFilter>>;

Status load(WebMailApiSession& api, EditedFilter& edited) {
    const auto stored = api.account().load<AccountFilter>();
    edited.reset();
    if (stored) edited.emplace(*stored);
    return stored.status();
}

// Every POST works on the copy.
BaseVM edit(WebMailApiSession& api, const std::function<BaseVM(AccountFilter& filter)>& change) {
    if (!api.account().canEditFilters()) return errorResponse("cannotEditFilters");
    auto& edited = api.session().workingCopy<EditedFilter>();
    if (const Status loaded = edited ? Status() : load(api, edited); !loaded) {
        api.log().logError("Update Filters", {}, loaded);
        return errorResponse("errorUpdate");
    }
    return change(edited->made);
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
    return edit(api, [&](AccountFilter& filter) {
        const auto index = postedIndex(api, filter);
        return dataResponse({{"canEditFilters", true}, {"moveIndex", index ? (filter.*direction)(*index) : 0}});
    });
}

}  // namespace

BaseVM getFilters(WebMailApiSession& api) {
    if (!api.account().canEditFilters()) return dataResponse(blankPage());
    auto& edited = api.session().workingCopy<EditedFilter>();
    (void)load(api, edited);
    const AccountFilter filter = edited ? edited->made : AccountFilter();
    return dataResponse(
        withBlockList(filter, withCustomFilters(filter, toJson(filterKeys, filter, {{"canEditSpam", true}}))));
}

BaseVM postFilters(WebMailApiSession& api) {
    return edit(api, [&](AccountFilter& filter) {
        readForm(filterKeys, api, filter);
        auto& edited = *api.session().workingCopy<EditedFilter>();
        const Status outcome = api.account().change<AccountFilter>([&](AccountFilter& now) {
            edited.putInto(now);
            return Status();
        });
        if (outcome) edited.restart(AccountFilter(edited.made));  // the page's numbers go by what it shows
        return api.logOutcome("Update Filters", {}, outcome) ? BaseVM() : errorResponse("errorUpdate");
    });
}

BaseVM getFiltersCustomFilter(WebMailApiSession& api) {
    if (!api.account().canEditFilters())
        return dataResponse(toBlankJson<AccountCustomFilter>(
            customFilterKeys, {{"canEditFilters", false}, {"canAddCustomFilter", false}}));
    auto& edited = api.session().workingCopy<EditedFilter>();
    if (!edited) (void)load(api, edited);
    const bool canAdd = edited && edited->made.canAddCustomFilter();
    return dataResponse(
        toJson(customFilterKeys, AccountCustomFilter(), {{"canEditFilters", true}, {"canAddCustomFilter", canAdd}}));
}

BaseVM postFiltersCustomFilter(WebMailApiSession& api) {
    return edit(api, [&](AccountFilter& filter) {
        AccountCustomFilter custom;
        readForm(customFilterKeys, api, custom);
        if (const auto index = postedIndex(api, filter))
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
    return edit(api, [&](AccountFilter& filter) {
        for (const std::size_t index : readIndexes(api.field("indexes")))
            if (index < filter.customFilters.size()) filter.removeCustomFilter(index);
        return dataResponse(withCustomFilters(filter));
    });
}

BaseVM postFiltersBlockListAddress(WebMailApiSession& api) {
    return edit(api, [&](AccountFilter& filter) {
        const Status added = filter.addBlockListAddress(api.field("address"));
        if (added) return dataResponse(withBlockList(filter));
        const bool isFull = added.error() == MessageId::maxBlockAddressesReached;
        return errorResponse(isFull ? "errorBlockListAddressMaxReached" : "errorBlockListAddress");
    });
}

BaseVM postFiltersBlockListAddressesDelete(WebMailApiSession& api) {
    return edit(api, [&](AccountFilter& filter) {
        for (const std::string& pattern : splitString(api.field("addresses"), ','))
            filter.removeBlockListAddress(pattern);
        return dataResponse(withBlockList(filter));
    });
}

}  // namespace ovx
