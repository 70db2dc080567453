#include "records/store/account_filter.h"
#include "webmail/mailbox/mailbox_endpoints.h"
#include "webmail/session/open_message.h"
namespace ovx {
namespace {

// The list holds patterns: a sender who calls himself "*@example.org" would have everybody there blocked.
bool standsForOthers(const EmailAddress& sender) { return containsText(sender.getAddress(), "*"); }

}  // namespace

bool canBlockSender(AccountControl& account, const EmailAddress& sender) {
    if (!account.canEditFilters() || standsForOthers(sender)) return false;
    const auto filter = account.load<AccountFilter>();
    return filter && filter->canAddBlockListAddress() && !filter->blocks(sender);
}

BaseVM postEmailBlockSender(WebMailApiSession& api) {
    constexpr std::string_view action = "Block Email Address";
    const auto message = OpenMessage::find(api, api.field("uid"));
    if (!message) return errorResponse("errorUid");
    const EmailAddress sender = message->reader().getFromAddress();
    if (!api.account().canEditFilters() || standsForOthers(sender)) return errorResponse("errorBlockSender");

    bool switchesOn = false;
    const Status blocked = api.account().change<AccountFilter>([&](AccountFilter& filter) {
        const Status added = filter.addBlockListAddress(sender.getAddress());
        switchesOn = added && !std::exchange(filter.useBlockList, true);
        return added;
    });
    if (!blocked && switchesOn)
        api.log().logResult(action, sender.getAddress() + ": You have not yet enabled the block list.", false);
    else if (api.logOutcome(action, sender.getAddress(), blocked))
        return {};
    const bool isFull = blocked.error() == MessageId::maxBlockAddressesReached;
    return errorResponse(isFull ? "errorBlockSenderMaxReached" : "errorBlockSender");
}

}  // namespace ovx
