#include <unordered_set>

#include "core/text/strings.h"
#include "remoteadmin/state/state_api.h"
#include "server/mail_server.h"
namespace ovx {
namespace {

AntiHammering& antiHammering(RAApi& api) { return api.server().getContext().antiHammering; }

}  // namespace

BaseVM getLoggedInUsers(RAApi& api) {
    JsonValue::List rows;
    for (const OpenAccountEntry& open : api.accounts().getOpenAccounts())
        rows.push_back(JsonValue::Object{{"user", open.user}, {"domain", open.domain}, {"logins", open.refCount}});
    return makeResponseOf("users", std::move(rows));
}

BaseVM getBlockedIPs(RAApi& api) {
    JsonValue::List rows;
    for (const auto& blocked : antiHammering(api).getBlockedList())
        rows.push_back(JsonValue::Object{{"ip", blocked.address}, {"blockedTimeMins", blocked.minutesLeft}});
    return makeResponseOf("ips", std::move(rows));
}

BaseVM postBlockedIPsDelete(RAApi& api) {
    const std::vector<std::string> addresses = splitString(api.form().getField("ips"), ',');
    const std::unordered_set<std::string> requested(addresses.begin(), addresses.end());
    std::unordered_set<std::string> released;
    for (const auto& blocked : antiHammering(api).getBlockedList())
        if (requested.contains(blocked.address)) released.insert(blocked.address);
    antiHammering(api).unblock(addresses);
    for (const auto& blocked : antiHammering(api).getBlockedList()) released.erase(blocked.address);

    api.log().logResult("Release Blocked IPs", uintToString(released.size()) + " released.", true);
    return makeResponseOf("releasedCount", released.size());
}

BaseVM postBlockedIPsDownload(RAApi& api) {
    return api.handOutFile("Download Blocked IPs", "errorBlockedIPsDownloadFailed",
                           [&](std::string_view file) { return antiHammering(api).exportBlockedList(file); });
}

BaseVM postClearQueue(RAApi& api) {
    const auto [messages, status] = api.server().deleteOutgoingQueue();
    api.logOutcome("Clear Outgoing Email Queue", status ? uintToString(messages) + " emails." : "", status);
    BaseVM reply = makeResponseOf("deleteCount", messages);
    if (!status) reply.errors.emplace_back("errorClearQueueFailed");
    return reply;
}

}  // namespace ovx
