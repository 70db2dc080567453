#include "platform/native_paths.h"

#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "platform/ascii.h"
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

std::string namedObjectPath(std::string_view name, std::string_view kind) {
    constexpr char digits[] = "0123456789ABCDEF";
    std::string path = "/tmp";
    for (const char* folder : {"/run/lock", "/run"})
        if (::access(folder, W_OK) == 0) path = folder;
    path += "/ovx-";
    for (const char c : name) {
        const auto byte = static_cast<unsigned char>(c);
        const bool plain =
            (c >= '0' && c <= '9') || (lowerAscii(c) >= 'a' && lowerAscii(c) <= 'z') || c == '_' || c == '-';
        if (plain)
            path += c;
        else
            path.append({'%', digits[byte >> 4], digits[byte & 15]});
    }
    return path.append(".").append(kind);
}

}  // namespace ovx::platform
