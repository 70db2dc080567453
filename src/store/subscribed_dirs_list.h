#pragma once
#include <string>
#include <string_view>
#include <vector>
namespace ovx {

// The folders that an account's mail programs show, in the order of subscription; they need not exist.
class SubscribedDirsList {
public:
    static constexpr std::size_t most = 5000, longestName = 256;

    const std::vector<std::string>& items() const { return names_; }
    std::size_t getItemCount() const { return names_.size(); }
    const std::string& getItem(std::size_t index) const { return names_[index]; }
    bool contains(std::string_view name) const;
    bool hasChildren(std::size_t index) const;

    // False only when the list is full; a blank name and one that is there add nothing.
    bool add(std::string_view name);
    bool remove(std::string_view name);
    // Renames a folder and all below it; false when none was subscribed or the new name is empty.
    bool renameHierarchy(std::string_view oldName, std::string_view newName);
    void clear() { names_.clear(); }
    bool operator==(const SubscribedDirsList&) const = default;

private:
    std::vector<std::string> names_;
};

}  // namespace ovx
