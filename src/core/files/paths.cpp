#include "core/files/paths.h"

#include <algorithm>
#include <vector>

#include "core/text/strings.h"

namespace ovx {
namespace {

constexpr std::string_view separators = "\\/";

// How much of a path (with single backslashes) stands in front of its first name: a drive, a root, or both.
std::size_t rootLength(std::string_view path) {
    std::size_t length = path.size() > 3 && path[1] == ':' && path[2] == '\\' ? 3 : 0;
    if (path.size() >= length + 2 && path[length] == '\\') ++length;
    return length;
}

// The names that are left once each ".." took away the one before it; in reverse order.
std::vector<std::string_view> survivingNames(std::string_view path) {
    std::vector<std::string_view> names;
    int room = 1;  // below 1, that many names before this one are taken away
    for (std::size_t end = path.size();;) {
        const std::string_view front = path.substr(0, end);
        const auto separator = front.rfind('\\');
        const std::string_view name = separator == front.npos ? front : front.substr(separator + 1);
        if (name == "..") {
            --room;
        } else if (!name.empty() && !name.starts_with('.')) {
            if (room > 0) names.push_back(name);
            room = std::min(room + 1, 1);
        }
        if (separator == front.npos) return names;
        end = separator;
    }
}

}  // namespace

std::string sanitizeRelativePath(std::string_view given) {
    std::string path(given.substr(0, given.find('\0')));
    replaceChar(path, '/', '\\');
    std::string out;
    if (path.size() > 2 && path.starts_with("\\\\")) {
        out = "\\\\";
        path.erase(0, 2);
    }
    path.erase(std::unique(path.begin(), path.end(), [](char a, char b) { return a == '\\' && b == '\\'; }),
               path.end());

    const std::size_t root = rootLength(path);
    out.append(path, 0, root);
    const auto names = survivingNames(std::string_view(path).substr(root));
    for (auto name = names.rbegin(); name != names.rend(); ++name) {
        if (name != names.rbegin()) out += '\\';
        out += *name;
    }
    return out;
}

std::string_view getFileExtension(std::string_view path) {
    const auto at = path.find_last_of("./\\");
    return at == path.npos || path[at] != '.' ? std::string_view{} : path.substr(at + 1);
}
std::string_view getFileNamePart(std::string_view path) {
    const auto at = path.find_last_of(separators);
    return at == path.npos ? path : path.substr(at + 1);
}
std::string_view getFolderPart(std::string_view path) {
    const auto at = path.find_last_of(separators);
    return at == path.npos ? std::string_view{} : path.substr(0, at);
}

std::string ensureTrailingBackslash(std::string_view path) {
    std::string out(path);
    if (!out.empty() && separators.find(out.back()) == separators.npos) out += '\\';
    return out;
}
std::string normalizeFolderPath(std::string_view path, bool backslashes) {
    std::string out(path);
    replaceChar(out, backslashes ? '/' : '\\', backslashes ? '\\' : '/');
    if (!out.empty() && separators.find(out.back()) == separators.npos) out += backslashes ? '\\' : '/';
    return out;
}

}  // namespace ovx
