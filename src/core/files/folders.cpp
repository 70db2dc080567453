/*
 * Creates, walks, counts and deletes whole folder trees with the platform's one-level calls.
 * `walkFolder` runs a `Walk`, whose two methods call each other down the tree and share the first
 * failure and a stack that stops links from going in circles. `deleteFolder` sorts out links and
 * protected folders before `deleteTree` starts. Counting and deleting do not go through links they
 * find inside a tree; the walk does.
 */
#include "core/files/folders.h"

#include <algorithm>

#include <string>

#include "core/files/paths.h"
#include "platform/files.h"
#include "platform/system.h"
namespace ovx {
namespace {

// Also refuses every folder that the program's own lies in.
bool isProtected(std::string_view path) {
    // The closing backslash makes the prefix test compare whole names: without it, `\opt\ov` would
    // seem to hold `\opt\ovx`.
    const std::string real = ensureTrailingBackslash(platform::realPath(path));
    return real == "\\" || platform::programFolder().starts_with(real);
}
// Empties a folder before removing it. `deleted` grows with each step, so after a failure it tells
// what is already gone.
platform::Done deleteTree(const std::string& path, FolderContents& deleted) {
    const auto entries = platform::listFolder(path);
    if (!entries) return entries.cause();
    for (const auto& entry : *entries) {
        const std::string inside = path + "\\" + entry.name;
        // A link to a folder is removed like a file, which leaves the folder it leads to
        // untouched.
        const bool isTree = entry.isFolder && !platform::isLink(inside);
        if (const auto gone = isTree ? deleteTree(inside, deleted) : platform::removeFile(inside); !gone) return gone;
        // A subfolder has counted itself in its own call.
        if (isTree) continue;
        ++deleted.files;
        deleted.bytes += entry.size;
    }
    const auto gone = platform::removeFolder(path);
    if (gone) ++deleted.folders;
    return gone;
}
// One walk. The `below` paths are relative to `root` and, for folders, empty or closed by a
// backslash, so names can be appended directly. `visit` and `enter` are references and must
// outlive it.
struct Walk {
    const std::string root;
    const WalkStep &visit, &enter;
    std::vector<std::string> linkHolders = {};  // the real folders of the links on the way here
    platform::Cause failure = {};

    // False means that `visit` asked to stop, and it ends every level above. An unreadable folder
    // answers true, so its neighbours still get their turn.
    bool through(const std::string& below) {
        auto entries = platform::listKinds(root + below);
        if (!entries) {
            if (!failure && (below.empty() || !entries.isAbsent())) failure = entries.cause();
            return true;
        }
        std::ranges::sort(*entries, {}, &platform::KindOfEntry::name);
        return std::ranges::all_of(*entries, [&](const platform::KindOfEntry& entry) {
            const std::string path = below + entry.name;
            // Entries that are neither file nor folder are passed over.
            if (entry.kind != entry.folder) return entry.kind != entry.file || visit(path);
            return entry.isLink ? throughLink(below, path) : !enter(path) || through(path + "\\");
        });
    }
    // Follows a link unless its target holds one of the folders on the stack. With `a\x` leading
    // to `b` and `b\y` to `a`, the walk enters `x`, then finds `a` on the stack at `y` and passes
    // over it. The holder of `y` alone would not show that circle.
    bool throughLink(const std::string& holder, const std::string& link) {
        const auto real = [&](const std::string& path) {
            return ensureTrailingBackslash(platform::realPath(root + path));
        };
        const std::string target = real(link);
        linkHolders.push_back(real(holder));
        const bool leadsBack =
            std::ranges::any_of(linkHolders, [&](const auto& folder) { return folder.starts_with(target); });
        const bool goesOn = leadsBack || !enter(link) || through(link + "\\");
        // Links further on are judged only by the links that led to them.
        linkHolders.pop_back();
        return goesOn;
    }
};

}  // namespace

platform::Done walkFolder(std::string_view path, const WalkStep& visit, const WalkStep& enter) {
    Walk walk{ensureTrailingBackslash(path), visit, enter};
    walk.through({});
    return walk.failure;
}

platform::Done createFolderPath(std::string_view path) {
    if (platform::folderExists(path)) return {};
    // A level that cannot be made does not stop the walk: it may exist without being readable, or be made by somebody
    // else this very moment. The first such level tells best why the last is missing.
    platform::Cause cause;
    // Starts at 1, so a leading separator makes no empty name; the end of the path closes the last
    // level. `\a\b` gives `\a`, then `\a\b`.
    for (std::size_t i = 1; i <= path.size(); ++i) {
        if (i < path.size() && path[i] != '\\' && path[i] != '/') continue;
        const auto made = platform::makeFolder(path.substr(0, i));
        // A cause that only says the name is taken gives way to a later one.
        if (!made && (!cause || cause.isTaken())) cause = made.cause();
    }
    // What counts is whether the folder is there now, not how the attempts went.
    if (platform::folderExists(path)) return {};
    return cause ? cause : platform::Cause::absent();
}
platform::Done createFilePath(std::string_view file) {
    if (platform::fileExists(file)) return {};
    if (const auto made = createFolderPath(getFolderPart(file)); !made) return made;
    return platform::File().open(file, platform::File::Open::create);
}

FolderContents countFolderContents(std::string_view path, bool recursive) {
    FolderContents sum;
    const auto entries = platform::listFolder(path);
    // A folder that cannot be listed counts as empty, so the sums can be too low.
    if (!entries) return sum;
    for (const auto& entry : *entries) {
        if (!entry.isFolder) {
            ++sum.files;
            sum.bytes += entry.size;
            continue;
        }
        // Direct subfolders count even when their contents are not asked for.
        ++sum.folders;
        const std::string inside = ensureTrailingBackslash(path) + entry.name;
        if (!recursive || platform::isLink(inside)) continue;  // a link can lead back to where it stands
        const FolderContents below = countFolderContents(inside, true);
        sum.files += below.files;
        sum.folders += below.folders;
        sum.bytes += below.bytes;
    }
    return sum;
}
std::uint64_t getFolderSize(std::string_view path, bool recursive) {
    return countFolderContents(path, recursive).bytes;
}

platform::Done deleteFolder(std::string_view path, FolderContents* deleted) {
    FolderContents gone;
    // Without this, a separator at the end could make a link look like its target. A path of
    // separators only becomes empty, because npos + 1 is 0, and is refused below.
    const std::string folder(path.substr(0, path.find_last_not_of("\\/") + 1));
    platform::Done done = platform::Cause::forbidden();
    // Asked before the protection, since only the link itself goes; the counts then stay 0.
    if (platform::isLink(folder)) {
        done = platform::removeFile(folder);
    } else if (!folder.empty() && !isProtected(folder)) {
        done = deleteTree(folder, gone);
        if (done) --gone.folders;  // what was in it, not itself
    }
    if (deleted) *deleted = gone;
    return done;
}

}  // namespace ovx
