#include <dirent.h>
#include <fcntl.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <memory>
#include <thread>

#include "platform/ascii.h"
#include "platform/descriptor.h"
#include "platform/files.h"
#include "platform/large_list.h"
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
Done lookAt(int folder, const char* name, FolderEntry& entry) {
    struct stat s {};
    if (::fstatat(folder, name, &s, 0) != 0 &&
        ::fstatat(folder, name, &s, AT_SYMLINK_NOFOLLOW) != 0)  // a link that leads nowhere
        return Cause::last();
    entry.isFolder = S_ISDIR(s.st_mode);
    entry.size = entry.isFolder ? 0 : std::uint64_t(s.st_size);
    entry.lastWrite = toFileTime(s.st_mtim);
    return {};
}
}  // namespace

Done eachName(std::string_view path, const std::function<void(std::string_view)>& take) {
    return readFolder(path, [&](int, const dirent& entry) { take(entry.d_name); });
}
Outcome<std::vector<std::string>> listNames(std::string_view path) {
    std::vector<std::string> names;
    const Done read = eachName(path, [&](std::string_view name) { names.emplace_back(name); });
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
        if (const Done seen = lookAt(folder, entry.d_name, e); !seen) {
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

namespace {
constexpr std::size_t worthAThread = 4096, mostThreads = 8;

// Calls `work(from, to)` for all of so many things, in several threads when they are many.
template <class Work>
void shareOut(std::size_t count, const Work& work) {
    const std::size_t threads = std::min(count / worthAThread + 1, mostThreads), share = count / threads;
    std::vector<std::jthread> others;
    for (std::size_t i = 1; i < threads; ++i) others.emplace_back(work, (i - 1) * share, i * share);
    work((threads - 1) * share, count);
}
}  // namespace

// A piece of the folder at a time.
Done eachFile(std::string_view path, const std::function<void(const FolderEntry&)>& take) {
    const Descriptor folder(::open(path.empty() ? "." : nativePath(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!folder) return Cause::last();

    struct File {
        std::size_t name;
        bool isThere = false;
        FolderEntry seen = {};  // without its name
    };
    std::vector<char> names;  // each with a zero byte
    std::vector<File> files;
    std::atomic<Cause> unseen;
    const auto look = [&](std::size_t from, std::size_t to) {
        for (; from < to; ++from) {
            File& file = files[from];
            const Done seen = lookAt(folder.get(), names.data() + file.name, file.seen);
            if (!seen && !seen.isAbsent()) unseen = seen.cause();
            file.isThere = seen && !file.seen.isFolder;
        }
    };
    FolderEntry entry;
    const auto handOver = [&] {
        shareOut(files.size(), look);
        for (const File& file : files) {
            if (!file.isThere) continue;
            entry.name = names.data() + file.name;
            entry.size = file.seen.size;
            entry.lastWrite = file.seen.lastWrite;
            take(entry);
        }
        files.clear();
        names.clear();
    };
    const Done read = readFolder(path, [&](int, const dirent& found) {
        if (found.d_type == DT_DIR) return;
        prepareForMany(files);
        files.push_back({names.size()});
        prepareForMany(names);
        names.insert(names.end(), found.d_name, found.d_name + std::strlen(found.d_name) + 1);
        if (files.size() == worthAThread * mostThreads) handOver();
    });
    if (!read) return read;
    handOver();
    return unseen.load() ? Done(unseen.load()) : Done();
}

Outcome<std::vector<FolderEntry>> listManyFiles(std::string_view path) {
    std::vector<FolderEntry> found;
    const Done read = eachFile(path, [&](const FolderEntry& file) { found.push_back(file); });
    if (!read) return read.cause();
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
