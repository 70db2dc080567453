#include <algorithm>
#include <filesystem>

#include "platform/ascii.h"
#include "platform/descriptor.h"
namespace ovx::platform {

std::string nativePath(std::string_view path) {
    std::string native(path);
    for (char& c : native) {
        if (c == '\\') c = '/';
        if (c == '\0') c = '?';  // the system would take the path to end here, and open another file
    }
    return native;
}
std::string absolutePath(std::string_view path) {
    std::error_code failed;
    const auto absolute = std::filesystem::absolute(nativePath(path.empty() ? "." : path), failed);
    std::string text = failed ? std::string(path) : absolute.lexically_normal().string();
    if (path.empty() && text.size() > 1 && text.ends_with('/')) text.pop_back();
    std::replace(text.begin(), text.end(), '/', '\\');
    return text;
}
std::string realPath(std::string_view path) {
    std::error_code failed;
    const auto absolute = std::filesystem::absolute(nativePath(path.empty() ? "." : path), failed);
    std::string text = std::filesystem::weakly_canonical(absolute, failed).string();
    if (failed) return absolutePath(path);
    std::replace(text.begin(), text.end(), '/', '\\');
    return text;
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
