#include <algorithm>

#include "webmail/mailbox/mailbox_endpoints.h"
#include "webmail/session/open_message.h"
namespace ovx {
namespace {

std::vector<std::uint32_t> postedUids(const WebMailApi& api) {
    std::vector<std::uint32_t> uids;
    for (const std::string& piece : splitString(api.field("uids"), ',')) uids.push_back(textToULong(piece));
    return uids;
}

BaseVM answer(const WebMailApi& api, std::string_view action, std::string_view details, const MailChange& change,
              std::string_view error) {
    return api.logOutcome(action, details, change.status) ? BaseVM() : errorResponse(error);
}

BaseVM markSeen(WebMailApiSession& api, bool seen, std::string_view action, std::string_view error) {
    const AccountSubDirState& listing = api.folder().listing();
    if (listing.getName().empty() && api.findQuery("folder")) return errorResponse(error);
    std::vector<std::uint32_t> uids = postedUids(api);
    std::erase_if(uids, [&](std::uint32_t uid) {
        const auto mail = listing.findByUid(uid);
        return !mail || mail->flags.has(MailFlags::seen) == seen;
    });
    if (uids.empty()) return {};
    std::ranges::sort(uids);
    uids.erase(std::unique(uids.begin(), uids.end()), uids.end());
    const FlagChange change{.set = seen ? MailFlags::seen : 0u, .clear = MailFlags::seen};
    return answer(api, action, describeMessages(listing.getName(), api.field("uids")),
                  api.account().changeFlags(webMailClient, listing.getName(), uids, change), error);
}

}  // namespace

BaseVM postFolderRead(WebMailApiSession& api) { return markSeen(api, true, "Mark Read", "errorRead"); }
BaseVM postFolderUnread(WebMailApiSession& api) { return markSeen(api, false, "Mark Unread", "errorUnread"); }

BaseVM postFolderMove(WebMailApiSession& api) {
    const std::string &from = api.folder().getName(), to = api.field("folder");
    return answer(api, "Move Emails", "From=" + from + ", To=" + to + ", UID=" + api.field("uids"),
                  api.account().moveEmails(webMailClient, postedUids(api), from, to), "errorMove");
}

BaseVM postFolderDelete(WebMailApiSession& api) {
    const std::string& folder = api.folder().getName();
    return answer(api, "Delete Emails", describeMessages(folder, api.field("uids")),
                  api.account().deleteEmailsByUid(webMailClient, postedUids(api), folder, false), "errorDelete");
}

BaseVM postFolderMoveEmails(WebMailApiSession& api) {
    constexpr std::string_view action = "Move All Emails";
    const auto refuse = [&](std::string_view details) {
        api.log().logResult(action, details, false);
        return errorResponse("errorMoveAllEmailsInvalidName");
    };
    const std::string source = api.field("folder"), destination = api.field("destination");
    if (source.empty() || destination.empty() || equalsNoCase(source, destination))
        return refuse("Please provide distinct source and destination directory names.");

    const DirListEx folders = api.session().folderList().expandParents();
    const DirListExEntry *from = folders.find(source), *to = folders.find(destination);
    if (!from || !to) return refuse("From=" + source + ", To=" + destination);
    return answer(api, action, "From=" + from->name + ", To=" + to->name,
                  api.account().moveAllEmails(webMailClient, from->name, to->name), "errorMoveAllEmails");
}

}  // namespace ovx
