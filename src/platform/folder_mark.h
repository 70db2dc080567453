#pragma once
#include <cstdint>
#include <string_view>

#include "platform/file_time.h"
#include "platform/outcome.h"
namespace ovx::platform {

// Tells, for the price of one look, whether a name came, went or changed in a folder. Set it before reading the folder,
// and after changing it.
class FolderMark {
public:
    // A folder that is not there is marked as that. The time of one that has just changed is put back by some seconds,
    // or the next change could get the same.
    Done set(std::string_view folder);
    bool isUntouched(std::string_view folder) const;  // false when it cannot be looked at, or was never marked

private:
    enum class Found { unknown, nothing, folder } found_ = Found::unknown;
    std::uint64_t inode_ = 0;
    FileTime time_ = 0;
};

}  // namespace ovx::platform
