#include "store/subscribed_dirs_list.h"

#include <algorithm>

#include "core/text/strings.h"
#include "store/dir_list.h"
namespace ovx {

bool SubscribedDirsList::contains(std::string_view name) const { return listContainsNoCase(names_, name); }
bool SubscribedDirsList::hasChildren(std::size_t index) const {
    return std::any_of(names_.begin(), names_.end(),
                       [&](const std::string& name) { return isBelowDir(name, names_[index]); });
}

bool SubscribedDirsList::add(std::string_view name) {
    name = truncateString(name, longestName);
    if (contains(name)) return true;
    if (names_.size() >= most) return false;
    if (name.find_first_not_of(' ') != name.npos) names_.emplace_back(name);
    return true;
}
bool SubscribedDirsList::remove(std::string_view name) {
    const auto found =
        std::find_if(names_.begin(), names_.end(), [&](const std::string& known) { return equalsNoCase(known, name); });
    if (found == names_.end()) return false;
    names_.erase(found);
    return true;
}

bool SubscribedDirsList::renameHierarchy(std::string_view oldName, std::string_view newName) {
    if (newName.empty()) return false;
    std::vector<std::string> renamed;
    std::erase_if(names_, [&](const std::string& name) {
        if (!equalsNoCase(name, oldName) && !isBelowDir(name, oldName)) return false;
        renamed.push_back(std::string(newName) + name.substr(oldName.size()));
        return true;
    });
    for (const std::string& name : renamed) (void)add(name);
    return !renamed.empty();
}

}  // namespace ovx
