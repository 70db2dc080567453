#include "accounts/state/mailbox_folders.h"

#include <set>

#include "accounts/state/account_root.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
namespace ovx {
std::string folderAbove(std::string_view path) {
    while (path.ends_with('\\') || path.ends_with('/')) path.remove_suffix(1);
    return std::string(getFolderPart(path)) + "\\";
}

namespace {
// An empty folder on the way there may be one on which a disk is to be mounted, and "C:" is no folder here.
bool mayHoldNewFolders(const Registry& registry, const std::string& given) {
    if (given.size() > 1 && given[1] == ':') return false;
    const std::string folder = platform::absolutePath(given);
    if (startsWithNoCase(folder, platform::absolutePath(registry.accountRoot))) return true;
    std::string above = folderAbove(folder);
    while (above.size() > 1 && platform::folderIsAbsent(above)) above = folderAbove(above);
    const auto names = platform::listNames(above);
    return names && !names->empty();
}

// The folders that hold what is new or lies elsewhere now.
class NewPlaces {
public:
    NewPlaces(const Registry& before, const Registry& after) {
        using Domains = NamedList<RegistryDomain>;
        Domains::eachDifference(before.domains, after.domains,
                                [&](const RegistryDomain* old, const RegistryDomain* now) {
                                    if (now) add(old ? *old : RegistryDomain(), *now);
                                });
    }
    std::set<std::string> folders;

private:
    void add(const RegistryDomain& old, const RegistryDomain& now) {
        const auto take = [&](const std::string& folder) {
            if (!folder.empty()) folders.insert(folder);
        };
        NamedList<User>::eachDifference(old.users, now.users, [&](const User* was, const User* is) {
            if (is && !(was && was->dir == is->dir)) take(folderAbove(is->dir));
        });
        using List = MailingListSettings;
        NamedList<List>::eachDifference(old.mailingLists, now.mailingLists, [&](const List* was, const List* is) {
            if (is && !(was && was->file == is->file)) take(folderAbove(is->file.str()));
        });
    }
};
}  // namespace

std::vector<std::string> provideMailboxFolders(const Registry& before, const Registry& after, const AccountRoot& root,
                                               const Logging& log) {
    std::vector<std::string> made;
    for (const std::string& folder : NewPlaces(before, after).folders) {
        if (!platform::folderIsAbsent(folder) || root.hasHeld(folder) || !mayHoldNewFolders(after, folder)) continue;
        platform::Done done = createFolderPath(folder);
        if (done) done = platform::flushFolder(folderAbove(folder));
        if (done)
            made.push_back(folder);
        else
            log.logResult("Create Account Directory", folder, done);
    }
    return made;
}

}  // namespace ovx
