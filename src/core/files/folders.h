#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "platform/outcome.h"
namespace ovx {

// Whole trees of folders, where platform/files.h works on one at a time.
platform::Done createFolderPath(std::string_view path);  // every missing level
platform::Done createFilePath(std::string_view file);    // an empty file with its folders; true when it exists

struct FolderContents {
    std::uint64_t files = 0, folders = 0, bytes = 0;
};
FolderContents countFolderContents(std::string_view path, bool recursive);
std::uint64_t getFolderSize(std::string_view path, bool recursive);

// Shows each plain file of a tree, in the order of names, until `visit` answers false. `enter` is asked about each
// folder in it. Both get paths below `path`, without a "\" at either end. Links are followed unless they lead back to
// where they stand. The walk goes on behind a folder that cannot be read and tells the first such cause; one that has
// gone meanwhile is no failure, unless it is `path` itself.
using WalkStep = std::function<bool(const std::string& below)>;
platform::Done walkFolder(std::string_view path, const WalkStep& visit, const WalkStep& enter);

// Deletes a folder with all that is in it; links go, never what they lead to. Refuses the empty path, the root and the
// program's own folder. Stops at the first thing that stays; `deleted` counts what went until then.
platform::Done deleteFolder(std::string_view path, FolderContents* deleted = nullptr);

}  // namespace ovx
