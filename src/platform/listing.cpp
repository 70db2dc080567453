#include <dirent.h>
#include <fcntl.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <memory>
#include <thread>

#include "platform/ascii.h"
#include "platform/descriptor.h"
#include "platform/files.h"
namespace ovx::platform {
namespace {

// Letter case decides only between names that are otherwise the same, so that the order is always one.
bool comesBefore(const std::string& a, const std::string& b) { return equalsNoCase(a, b) ? a < b : lessNoCase(a, b); }

// Calls `take(descriptor of the folder, entry)` for everything in it.
template <class Take>
Done readFolder(std::string_view path, Take&& take) {
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(::opendir(path.empty() ? "." : nativePath(path).c_str()),
                                                     ::closedir);
    if (!folder) return Cause::last();
    for (;;) {
        errno = 0;
        const dirent* entry = ::readdir(folder.get());
        if (!entry) return Cause(errno);
        const std::string_view name = entry->d_name;
        // A name with "\" in it would be taken for a path: whoever joined it to its folder would reach another file.
        if (name != "." && name != ".." && name.find('\\') == name.npos) take(::dirfd(folder.get()), *entry);
    }
}

// Absent when it is gone meanwhile.
Done lookAt(int folder, FolderEntry& entry) {
    struct stat s {};
    if (::fstatat(folder, entry.name.c_str(), &s, 0) != 0 &&
        ::fstatat(folder, entry.name.c_str(), &s, AT_SYMLINK_NOFOLLOW) != 0)  // a link that leads nowhere
        return Cause::last();
    entry.isFolder = S_ISDIR(s.st_mode);
    entry.size = entry.isFolder ? 0 : std::uint64_t(s.st_size);
    entry.lastWrite = toFileTime(s.st_mtim);
    return {};
}
}  // namespace

Outcome<std::vector<std::string>> listNames(std::string_view path) {
    std::vector<std::string> names;
    const Done read = readFolder(path, [&](int, const dirent& entry) { names.emplace_back(entry.d_name); });
    if (!read) return read.cause();
    std::sort(names.begin(), names.end(), comesBefore);
    return names;
}

Outcome<std::vector<KindOfEntry>> listKinds(std::string_view path) {
    std::vector<KindOfEntry> found;
    const Done read = readFolder(path, [&](int folder, const dirent& entry) {
        const auto typeOf = [&](int flags) -> int {
            struct stat s {};
            return ::fstatat(folder, entry.d_name, &s, flags) == 0 ? IFTODT(s.st_mode) : int(DT_UNKNOWN);
        };
        int type = entry.d_type == DT_UNKNOWN ? typeOf(AT_SYMLINK_NOFOLLOW) : entry.d_type;
        const bool isLink = type == DT_LNK;
        if (isLink) type = typeOf(0);
        using Kind = KindOfEntry::Kind;
        found.push_back({entry.d_name,
                         type == DT_DIR   ? Kind::folder
                         : type == DT_REG ? Kind::file
                                          : Kind::other,
                         isLink});
    });
    if (!read) return read.cause();
    return found;
}

Outcome<std::vector<FolderEntry>> listFolder(std::string_view path, Entries wanted) {
    std::vector<FolderEntry> found;
    Cause unseen;
    const Done read = readFolder(path, [&](int folder, const dirent& entry) {
        if (wanted == Entries::files && entry.d_type == DT_DIR) return;
        if (wanted == Entries::folders && entry.d_type == DT_REG) return;
        FolderEntry e{entry.d_name};
        if (const Done seen = lookAt(folder, e); !seen) {
            if (!seen.isAbsent()) unseen = seen.cause();
            return;
        }
        if (wanted == Entries::all || e.isFolder == (wanted == Entries::folders)) found.push_back(std::move(e));
    });
    if (!read) return read.cause();
    if (unseen) return unseen;
    std::sort(found.begin(), found.end(),
              [](const FolderEntry& a, const FolderEntry& b) { return comesBefore(a.name, b.name); });
    return found;
}

Outcome<std::vector<FolderEntry>> listManyFiles(std::string_view path) {
    constexpr std::size_t worthAThread = 4096, mostThreads = 8;
    std::vector<FolderEntry> found;
    const Done read = readFolder(path, [&](int, const dirent& entry) {
        if (entry.d_type != DT_DIR) found.push_back({entry.d_name});
    });
    if (!read) return read.cause();
    const Descriptor folder(::open(path.empty() ? "." : nativePath(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!folder) return Cause::last();

    std::atomic<Cause> unseen;
    const auto look = [&](std::size_t from, std::size_t to) {
        for (; from < to; ++from) {
            const Done seen = lookAt(folder.get(), found[from]);
            if (!seen && !seen.isAbsent()) unseen = seen.cause();
            if (!seen || found[from].isFolder) found[from].name.clear();
        }
    };
    const std::size_t threads = std::min(found.size() / worthAThread + 1, mostThreads);
    const std::size_t share = found.size() / threads;
    {
        std::vector<std::jthread> others;
        for (std::size_t i = 1; i < threads; ++i) others.emplace_back(look, (i - 1) * share, i * share);
        look((threads - 1) * share, found.size());
    }
    if (unseen.load()) return unseen.load();
    std::erase_if(found, [](const FolderEntry& e) { return e.name.empty(); });
    return found;
}

// Spellings differ in letter case alone, so each name found is written over the one given.
std::string findAnyCase(std::string_view path) {
    std::string found(path);
    if (look(path)) return found;
    const auto isSeparator = [](char c) { return c == '\\' || c == '/'; };
    for (auto name = found.begin(); name != found.end();) {
        name = std::find_if_not(name, found.end(), isSeparator);
        const auto end = std::find_if(name, found.end(), isSeparator);
        if (name != end && !look({found.begin(), end})) {
            const auto names = listNames({found.begin(), name});
            if (!names) return found;
            const auto match = std::find_if(names->begin(), names->end(), [&](const std::string& n) {
                return equalsNoCase(n, {name, end});
            });
            if (match == names->end()) return found;
            std::copy(match->begin(), match->end(), name);
        }
        name = end;
    }
    return found;
}

}  // namespace ovx::platform
