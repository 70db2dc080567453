#pragma once
#include <string>
#include <string_view>

// Paths as texts: "\" or "/" between names, written with "\". What the disk makes of them is platform/files.h.
namespace ovx {

// What comes from outside, made fit to be joined to a folder: no step leads out of it and no name is hidden. A prefix
// ("\\server", "C:\", a leading "\") stays in front; whoever wants a single name refuses separators.
std::string sanitizeRelativePath(std::string_view path);

// Each is empty when the path has no such part.
std::string_view getFileExtension(std::string_view path);  // without its dot
std::string_view getFileNamePart(std::string_view path);
std::string_view getFolderPart(std::string_view path);  // without the separator

std::string ensureTrailingBackslash(std::string_view path);  // the empty path stays empty
std::string normalizeFolderPath(std::string_view path, bool backslashes = true);

std::string_view getMimeTypeForExtension(std::string_view extension);

}  // namespace ovx
