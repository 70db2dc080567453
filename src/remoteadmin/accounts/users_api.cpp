// What is done to users without their form: they are deleted, moved and cloned, and asked for their folders.
#include <algorithm>

#include "accounts/user_edit.h"
#include "core/text/strings.h"
#include "remoteadmin/accounts/registry_edit.h"
#include "remoteadmin/fields.h"
#include "store/account_control.h"
namespace ovx {
namespace {

std::vector<std::string> usualFolders() {
    std::vector<std::string> names{"Inbox"};
    for (unsigned kind = 0; kind < getSpecialFolderCount(); ++kind) names.emplace_back(getSpecialFolderName(kind));
    return names;
}

std::vector<std::string> foldersOfNewUser(const Accounts& accounts) {
    const Result<Group> group = accounts.getGroup(defaultGroupName);
    if (!group) return usualFolders();
    ExtensionList names("Inbox");
    if (group->useDefaultDirs)
        for (const std::string& name : group->defaultDirs.items()) names.add(name);
    if (group->usePermanentDirs)
        for (const std::string& name : group->permanentDirs.items()) names.add(name);
    return names.items();
}

std::vector<std::string> foldersOf(Accounts& accounts, std::string_view user, std::string_view domain) {
    constexpr std::string_view client = "Remote Admin";
    const auto account = accounts.openAccount(client, user, domain, false);
    if (!account) return usualFolders();
    const Result<DirList> folders = (*account)->forceViewDirectoryListing(client);
    if (!folders) return usualFolders();
    std::vector<std::string> names;
    for (const DirListEntry& folder : *folders) names.push_back(folder.name);
    return names;
}

}  // namespace

BaseVM getUserDirectories(RAApi& api) {
    const std::string user = api.query("user");
    return makeResponseOf("directories",
                          jsonArray(user.empty() ? foldersOfNewUser(api.accounts())
                                                 : foldersOf(api.accounts(), user, api.query("domain"))));
}

BaseVM postUsersDelete(RAApi& api) {
    return deleteFromDomain(api, "Delete Users", RecordKind::users, &EditSession::deleteUsers);
}

BaseVM postUsersMove(RAApi& api) {
    constexpr std::string_view action = "Move Users";
    const POSTReader form = api.form();
    const std::string posted = form.getField("names"), domain = form.getField("domain"), group = form.getField("group"),
                      targetDomain = form.getField("targetDomain"), targetGroup = form.getField("targetGroup");
    const std::string details = domain + "/" + group + " -> " + targetDomain + "/" + targetGroup;
    RegistryEdit edit(api);
    if (posted.empty() || domain.empty() || targetDomain.empty() || (domain == targetDomain && group == targetGroup))
        return edit.refuse(action, details, MessageId::invalidUserName);
    if (!edit.begin(action, details)) return edit.refusal();

    const auto names = splitString(posted, ',');
    std::string address;
    Status loaded;
    AccountChange moved;
    const auto move = [&](const std::string& name) {
        address = joinAddress(name, domain);
        Result<UserEdit> user = api.accounts().getUser(name, domain);
        loaded = user.status();
        if (!loaded) return false;
        user->domain = targetDomain;
        user->user.group = groupOrDefault(targetGroup);
        moved = edit.session().saveUser(name, domain, *user);
        return moved && !moved.warning;
    };
    {
        const EditSession::ManyUsers many(edit.session());
        (void)std::ranges::all_of(names, move);
    }
    if (!edit.acceptLoaded(loaded, action, address)) return edit.refusal();
    if (moved.warning) {
        api.log().logResult(action, details + " (minor update failure)", false);
        return edit.refusal();
    }
    if (!edit.accept(moved, action, address + " -> " + targetDomain, userErrors())) return edit.refusal();
    return edit.end(action, details) ? edit.succeed(action, withCount(details, names.size(), "moved")) : edit.refusal();
}

BaseVM postUserClone(RAApi& api) {
    constexpr std::string_view action = "Clone User";
    const POSTReader form = api.form();
    const std::string sourceUser = form.getField("sourceUser"), sourceDomain = form.getField("sourceDomain"),
                      user = form.getField("user"), domain = form.getField("domain"),
                      group = groupOrDefault(form.getField("group"));
    const std::string target = joinAddress(user, domain),
                      details = joinAddress(sourceUser, sourceDomain) + " -> " + target;
    RegistryEdit edit(api, RegistryEdit::Length::lasting);
    if (sourceUser.empty() || sourceDomain.empty() || user.empty() || domain.empty())
        return edit.refuse(action, details, MessageId::invalidUserName);
    if (!edit.begin(action, details)) return edit.refusal();

    const AccountChange cloned =
        edit.session().cloneUser(sourceUser, sourceDomain, {.newUser = user, .newDomain = domain, .newGroup = group});
    if (!edit.accept(cloned, action, cloned ? target : details, userErrors()) || !edit.end(action, target))
        return edit.refusal();
    return edit.succeed(action, details);
}

}  // namespace ovx
