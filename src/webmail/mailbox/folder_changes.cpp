#include <ranges>

#include "webmail/mailbox/mailbox_endpoints.h"
namespace ovx {
namespace {

// Each is true, with a line in the log, for a name that will not do.
bool isMissing(const WebMailApi& api, std::string_view action, std::string_view name) {
    if (name.empty()) api.log().logResult(action, "Please provide a directory name.", false);
    return name.empty();
}
bool isBadLevel(const WebMailApi& api, std::string_view action, std::string_view name) {
    if (!containsText(name, ".")) return isMissing(api, action, name);
    api.log().logResult(action, "Invalid directory name.", false);
    return true;
}

std::string below(const std::string& parent, const std::string& name) {
    return parent.empty() ? name : parent + "." + name;
}

// Mail programs show what WebMail has made. Where that fails, the folder is there all the same.
void changeSubscriptions(const WebMailApiSession& api, const std::function<bool(SubscribedDirsList&)>& change) {
    (void)api.account().changeSubscribedDirectories(webMailClient, change);
}

// A name that no folder has is no error, so "could not look" must be told from it.
Result<DirList> listFolders(const WebMailApiSession& api, std::string_view action, std::string_view name) {
    auto folders = api.account().viewDirectoryListing(webMailClient);
    if (!folders) api.log().logError(action, name, folders.status());
    return folders;
}

bool emptyFolder(const WebMailApiSession& api, const std::string& name) {
    return api.logOutcome("Empty Directory", name, api.account().deleteEmails(webMailClient, name, false).status);
}

}  // namespace

BaseVM postFoldersNew(WebMailApiSession& api) {
    constexpr std::string_view action = "Create Directory";
    if (isBadLevel(api, action, api.field("newFolder"))) return errorResponse("errorNewFolderInvalidName");
    const std::string name = below(api.field("parentFolder"), api.field("newFolder"));
    const DirChange made = api.account().createDirectory(webMailClient, name);
    if (!api.logOutcome(action, name, made.status))
        return errorResponse(made.error() == MessageId::illegalDirectory ? "errorNewFolderInvalidName"
                                                                         : "errorNewFolder");
    changeSubscriptions(api, [&](SubscribedDirsList& list) { return list.add(cleanStoreName(name).value_or(name)); });
    return {};
}

BaseVM postFoldersRename(WebMailApiSession& api) {
    constexpr std::string_view action = "Rename Directory";
    if (isMissing(api, action, api.field("originalFolder")) || isBadLevel(api, action, api.field("newFolder")))
        return errorResponse("errorRenameFolderInvalidName");
    const std::string from = below(api.field("originalParentFolder"), api.field("originalFolder"));
    const std::string to = below(api.field("parentFolder"), api.field("newFolder"));
    const DirChange renamed = api.account().renameDirectory(webMailClient, from, to);
    if (!api.logOutcome(action, "From=" + from + ", To=" + to, renamed.status))
        return errorResponse("errorRenameFolder");
    const std::string stored = cleanStoreName(to).value_or(to);
    changeSubscriptions(api, [&](SubscribedDirsList& list) { return list.renameHierarchy(from, stored); });
    return dataResponse({{"originalFolder", from}, {"newFolder", stored}});
}

BaseVM postFoldersDelete(WebMailApiSession& api) {
    constexpr std::string_view action = "Delete Directory";
    const std::string top = api.field("folder");
    if (isMissing(api, action, top)) return errorResponse("errorDeleteFolderInvalidName");

    const auto folders = listFolders(api, action, top);
    if (!folders) return errorResponse("errorDeleteFolder");
    std::vector<std::string> names;
    for (const DirListEntry& folder : *folders)
        if (equalsNoCase(folder.name, top) || isBelowDir(folder.name, top)) names.push_back(folder.name);

    // All of them or none: what was emptied on the way to a refusal would be gone.
    AccountControl& account = api.account();
    const bool keepsPermanent = account.getGroup().usePermanentDirs;
    for (const std::string& name : names) {
        if (!equalsNoCase(name, inboxName) && !(keepsPermanent && account.isPermanentDirectory(name))) continue;
        api.log().logError(action, name, MessageId::permanentDirectoryNotDeleted);
        return errorResponse("errorDeleteFolder");
    }
    for (const std::string& name : std::views::reverse(names)) {
        const Status deleted = account.emptyAndDeleteDirectory(webMailClient, name);
        if (deleted) api.log().logResult("Empty Directory", name, true);
        if (!api.logOutcome(action, name, deleted)) return errorResponse("errorDeleteFolder");
        changeSubscriptions(api, [&](SubscribedDirsList& list) { return list.remove(name); });
    }
    return {};
}

BaseVM postFoldersEmpty(WebMailApiSession& api) {
    const std::string name = api.field("folder");
    if (isMissing(api, "Empty Directory", name)) return errorResponse("errorEmptyFolderInvalidName");
    const auto folders = listFolders(api, "Empty Directory", name);
    if (!folders) return errorResponse("errorEmptyFolder");
    const DirListEntry* folder = folders->find(name);
    return !folder || emptyFolder(api, folder->name) ? BaseVM() : errorResponse("errorEmptyFolder");
}

BaseVM postFoldersRead(WebMailApiSession& api) {
    const std::string name = api.field("folder");
    if (isMissing(api, "Read Directory", name)) return errorResponse("errorMarkAllAsReadInvalidName");
    const auto folders = listFolders(api, "Mark Read", name);
    if (!folders) return errorResponse("errorMarkAllAsRead");
    const DirListEntry* folder = folders->find(name);
    if (!folder) return {};
    const MailChange marked = api.account().markEmailsRead(webMailClient, folder->name);
    return api.logOutcome("Mark Read", folder->name, marked.status) ? BaseVM() : errorResponse("errorMarkAllAsRead");
}

}  // namespace ovx
