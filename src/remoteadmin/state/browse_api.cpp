#include <algorithm>

#include "core/text/strings.h"
#include "platform/files.h"
#include "platform/system.h"
#include "remoteadmin/state/state_api.h"
namespace ovx {
namespace {

constexpr std::string_view root = "/";

// As the machine writes it, and without a separator at its end unless it is the root.
std::string fullNativePath(std::string_view path) {
    std::string full = platform::nativePath(platform::absolutePath(path));
    if (full != root && full.ends_with('/')) full.pop_back();
    return full;
}

void addEntries(const std::vector<platform::FolderEntry>& entries, JsonValue& data) {
    constexpr platform::FileTime second = 1'000'000'000;
    for (const auto& entry : entries) {
        if (entry.name.starts_with('.')) continue;
        if (entry.isFolder)
            data["folders"].append(entry.name);
        else
            data["files"].append(
                JsonValue::Object{{"name", entry.name},
                                  {"size", entry.size},
                                  {"modified", std::max<platform::FileTime>(entry.lastWrite / second, 0)}});
    }
}

}  // namespace

BaseVM getBrowse(RAApi& api) {
    const bool withFiles = equalsNoCase(api.query("type"), "file");
    const std::string requested = api.query("path"), installDir = platform::nativePath(platform::programFolder());
    const std::string path = fullNativePath(isBlank(requested) ? installDir : trim(requested));
    BaseVM reply = makeResponse({{"path", ""},
                                 {"parent", ""},
                                 {"installDir", installDir},
                                 {"drives", JsonValue::List{root}},
                                 {"folders", JsonValue::List()},
                                 {"files", JsonValue::List()}});

    const auto entries = platform::listFolder(path, withFiles ? platform::Entries::all : platform::Entries::folders);
    if (entries) {
        reply.data["path"] = path;
        if (path != root) reply.data["parent"] = fullNativePath(path + "/..");
        addEntries(*entries, reply.data);
    } else {
        reply.errors.emplace_back(entries.cause().isForbidden() ? "Access denied" : "Path not found");
    }
    api.log().logDebugResult("Browse", (withFiles ? "file: " : "folder: ") + (entries ? path : requested),
                             bool(entries));
    return reply;
}

}  // namespace ovx
