#pragma once
#include <cstdint>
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

// Deletes a folder with all that is in it; links go, never what they lead to. Refuses the empty path, the root and the
// program's own folder. Stops at the first thing that stays; `deleted` counts what went until then.
platform::Done deleteFolder(std::string_view path, FolderContents* deleted = nullptr);

}  // namespace ovx
