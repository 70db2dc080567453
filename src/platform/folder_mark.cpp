#include "platform/folder_mark.h"

#include <cstdlib>
#include <ctime>

#include "platform/descriptor.h"
#include "platform/files.h"
namespace ovx::platform {

Done FolderMark::set(std::string_view folder) {
    constexpr std::time_t recent = 5;  // seconds; more than the coarsest file system rounds off
    found_ = Found::unknown;
    auto seen = look(folder);
    if (seen && std::abs(seen->st_mtim.tv_sec - std::time(nullptr)) <= recent) {
        seen->st_mtim.tv_sec -= 2 * recent + 2;
        (void)setLastWriteTime(folder, toFileTime(seen->st_mtim));
        seen = look(folder);  // as the file system keeps it
    }
    if (!seen && !seen.isAbsent()) return seen.cause();
    found_ = seen ? Found::folder : Found::nothing;
    inode_ = seen ? seen->st_ino : 0;
    time_ = seen ? toFileTime(seen->st_mtim) : 0;
    return {};
}

bool FolderMark::isUntouched(std::string_view folder) const {
    const auto seen = look(folder);
    if (!seen) return seen.isAbsent() && found_ == Found::nothing;
    return found_ == Found::folder && seen->st_ino == inode_ && toFileTime(seen->st_mtim) == time_;
}

}  // namespace ovx::platform
