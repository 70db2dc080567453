#include "accounts/registry/folder_index.h"

#include <algorithm>

#include "core/files/paths.h"
#include "platform/native_paths.h"
namespace ovx {

std::string CanonicalPaths::operator()(std::string_view path) {
    const bool isPlain = !path.starts_with('.') && path.find("\\.") == path.npos && path.find("\\\\") == path.npos &&
                         path.find('/') == path.npos;
    if (!isPlain) return platform::absolutePath(path);
    if (path.empty() || path.starts_with('\\')) return std::string(path);
    if (currentFolder_.empty()) currentFolder_ = ensureTrailingBackslash(platform::absolutePath({}));
    return currentFolder_ + std::string(path);
}

bool FolderIndex::hasAccount(const Registry& registry, Where where, std::string_view folder, const RecordKey& except) {
    const std::string path = ensureTrailingBackslash(CanonicalPaths()(folder));
    const auto counts = [&](const auto& entry) { return !(entry.second.key() == except); };
    const std::scoped_lock hold(lock_);
    follow(registry.domains);
    for (auto in = byFolder_.lower_bound(path); in != byFolder_.end() && startsWithNoCase(in->first, path); ++in)
        if (counts(*in)) return true;
    if (where == Where::within) return false;
    for (auto end = path.find('\\'); end != path.npos; end = path.find('\\', end + 1)) {
        const auto [first, last] = byFolder_.equal_range(path.substr(0, end + 1));
        if (std::any_of(first, last, counts)) return true;
    }
    return false;
}

void FolderIndex::follow(const NamedList<RegistryDomain>& domains) {
    static const NamedList<User> nobody;
    CanonicalPaths canonical;
    const auto followDomain = [&](const RegistryDomain* was, const RegistryDomain* is) {
        const std::string& domain = (is ? *is : *was)->name;
        NamedList<User>::eachDifference(
            was ? was->users : nobody, is ? is->users : nobody, [&](const User* before, const User* after) {
                if (before && after && before->dir == after->dir) return;
                if (before) remove(ensureTrailingBackslash(canonical(before->dir)), {domain, before->name.str()});
                if (after && !after->dir.empty())
                    byFolder_.emplace(ensureTrailingBackslash(canonical(after->dir)), Account{domain, after->name});
            });
    };
    NamedList<RegistryDomain>::eachDifference(followed_, domains, followDomain);
    followed_ = domains;
}
void FolderIndex::remove(const std::string& folder, const RecordKey& account) {
    const auto [first, last] = byFolder_.equal_range(folder);
    const auto found = std::find_if(first, last, [&](const auto& entry) { return entry.second.key() == account; });
    if (found != last) byFolder_.erase(found);
}

}  // namespace ovx
