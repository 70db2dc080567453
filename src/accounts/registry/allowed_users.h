#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/settings/settings_store.h"
namespace ovx {

// The users that a backup domain accepts mail for, one a line in a file that its owner keeps.
class AllowedUsers {
public:
    // The list as the file has it now: `former` itself when nothing changed.
    static platform::Outcome<std::shared_ptr<const AllowedUsers>> load(std::string_view file,
                                                                       std::shared_ptr<const AllowedUsers> former);
    bool contains(std::string_view user) const;
    std::size_t size() const { return names_.size(); }

private:
    std::string file_;
    FileStamp stamp_;
    std::vector<std::string> names_;  // sorted, each once
};

}  // namespace ovx
