#include <algorithm>

#include "webmail/mailbox/mailbox_endpoints.h"
#include "webmail/mailbox/special_folders.h"
namespace ovx {
namespace {

// In the order in which they are shown. A folder that has several has the first.
struct Role {
    std::string_view key;
    std::string SpecialFolders::*name;
};
constexpr Role roles[] = {{"isInbox", &SpecialFolders::inbox},     {"isDrafts", &SpecialFolders::drafts},
                          {"isSent", &SpecialFolders::sent},       {"isDeleted", &SpecialFolders::deleted},
                          {"isArchive", &SpecialFolders::archive}, {"isJunk", &SpecialFolders::junk}};
constexpr const Role* noRole = std::end(roles);

struct FolderEntry {
    const DirListExEntry* folder;
    const Role* role;
    const Role* shownUnder = noRole;  // that of the special folder at the top which it is, or is below
    const std::string& name() const { return folder->name; }
};

// The special folders at the top first, each followed by those below it, then all others; otherwise in byte order.
void orderFolderList(std::vector<FolderEntry>& entries) {
    std::vector<const FolderEntry*> tops;
    for (const FolderEntry& entry : entries) {
        const auto isAbove = [&](const FolderEntry& other) { return isBelowDir(entry.name(), other.name()); };
        if (entry.role != noRole && std::ranges::none_of(entries, isAbove)) tops.push_back(&entry);
    }
    for (FolderEntry& entry : entries) {
        const auto isAbove = [&](const FolderEntry* top) {
            return top == &entry || isBelowDir(entry.name(), top->name());
        };
        const auto top = std::ranges::find_if(tops, isAbove);
        if (top != tops.end()) entry.shownUnder = (*top)->role;
    }
    std::ranges::sort(entries, {}, [](const FolderEntry& entry) {
        const bool isTop = entry.shownUnder != noRole && entry.shownUnder == entry.role;
        return std::tuple(entry.shownUnder, !isTop, std::string_view(entry.name()));
    });
}

}  // namespace

BaseVM getFolders(WebMailApiSession& api) {
    const DirListEx& real = api.session().folderList();
    const DirListEx all = real.expandParents();
    const SpecialFolders special(api);
    const std::string& current = api.session().folderView().getName();

    std::vector<FolderEntry> entries;
    for (const DirListExEntry& folder : all) {
        if (folder.name.empty() || folder.name.ends_with('.')) continue;
        const auto isItsRole = [&](const Role& role) { return equalsNoCase(folder.name, special.*role.name); };
        entries.push_back({&folder, std::ranges::find_if(roles, isItsRole)});
    }
    orderFolderList(entries);

    const auto toJson = [&](const FolderEntry& entry) {
        const std::string& name = entry.name();
        const auto depth = std::ranges::count(name, '.');
        const bool hasChildren = all.hasChildren(name), isAboveCurrent = isBelowDir(current, name);
        JsonValue::Object json{
            {"name", name},
            {"displayName", name.substr(name.rfind('.') + 1)},
            {"tabCount", depth},
            {"real", real.contains(name)},
            {"hasChildren", hasChildren},
            {"expanded", hasChildren && isAboveCurrent},
            {"canExpand", !(hasChildren && isAboveCurrent)},
            {"canHide", depth > 0 && !isAboveCurrent && !equalsNoCase(current, name)},
            {"canDelete", entry.role == noRole && !api.account().isPermanentDirectory(name)},
            {"isSpecial", entry.role != noRole},
            {"unreadMailCount", entry.folder->unseenCount},
        };
        for (const Role& role : roles) json.emplace(role.key, &role == entry.role);
        return json;
    };
    return dataResponse({{"folders", jsonListOf(entries, toJson)}});
}

}  // namespace ovx
