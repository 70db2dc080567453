#include <dirent.h>
#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include "platform/ascii.h"
#include "platform/descriptor.h"
namespace ovx::platform {
namespace {

// Letter case decides only between names that are otherwise the same, so that the order is always one.
bool comesBefore(const std::string& a, const std::string& b) { return equalsNoCase(a, b) ? a < b : lessNoCase(a, b); }

// Calls `take(descriptor of the folder, entry)` for everything in it.
template <class Take>
bool readFolder(std::string_view path, Take&& take) {
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(::opendir(path.empty() ? "." : nativePath(path).c_str()),
                                                     ::closedir);
    if (!folder) return false;
    for (;;) {
        errno = 0;
        const dirent* entry = ::readdir(folder.get());
        if (!entry) return errno == 0;
        const std::string_view name = entry->d_name;
        // A name with "\" in it would be taken for a path: whoever joined it to its folder would reach another file.
        if (name != "." && name != ".." && name.find('\\') == name.npos) take(::dirfd(folder.get()), *entry);
    }
}
}  // namespace

std::optional<std::vector<std::string>> listNames(std::string_view path) {
    std::vector<std::string> names;
    if (!readFolder(path, [&](int, const dirent& entry) { names.emplace_back(entry.d_name); })) return {};
    std::sort(names.begin(), names.end(), comesBefore);
    return names;
}

std::optional<std::vector<FolderEntry>> listFolder(std::string_view path, Entries wanted) {
    std::vector<FolderEntry> found;
    const bool read = readFolder(path, [&](int folder, const dirent& entry) {
        if (wanted == Entries::files && entry.d_type == DT_DIR) return;
        if (wanted == Entries::folders && entry.d_type == DT_REG) return;
        struct stat s {};
        const bool there = ::fstatat(folder, entry.d_name, &s, 0) == 0 ||
                           ::fstatat(folder, entry.d_name, &s, AT_SYMLINK_NOFOLLOW) == 0;  // a link that leads nowhere
        if (!there) return;                                                                // gone meanwhile
        const bool isFolder = S_ISDIR(s.st_mode);
        if (wanted != Entries::all && isFolder != (wanted == Entries::folders)) return;
        found.push_back({entry.d_name, isFolder, isFolder ? 0 : std::uint64_t(s.st_size), toFileTime(s.st_mtim)});
    });
    if (!read) return {};
    std::sort(found.begin(), found.end(),
              [](const FolderEntry& a, const FolderEntry& b) { return comesBefore(a.name, b.name); });
    return found;
}

}  // namespace ovx::platform
