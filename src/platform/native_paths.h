#pragma once
#include <string>
#include <string_view>
namespace ovx::platform {

// Paths are written with "\" everywhere above this folder; every function in it translates them once, at the moment of
// opening. A path that begins with "\" or "/" is absolute.

// The native form, for paths that are handed to libraries and programs.
std::string nativePath(std::string_view path);
// The absolute form, still with "\".
std::string absolutePath(std::string_view path);
// The same with every link on the way resolved: where the path really leads.
std::string realPath(std::string_view path);

// For this folder alone: where every program of the same user finds what processes share by a name.
std::string namedObjectPath(std::string_view name, std::string_view kind);

}  // namespace ovx::platform
