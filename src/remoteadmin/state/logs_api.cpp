#include <algorithm>
#include <optional>
#include <set>

#include "accounts/accounts.h"
#include "core/files/paths.h"
#include "core/text/charsets.h"
#include "core/text/strings.h"
#include "core/time/date_time.h"
#include "core/time/mail_dates.h"
#include "remoteadmin/state/state_api.h"
namespace ovx {
namespace {

// Nothing for an account that is not known.
using LogFolder = std::optional<std::string>;
const LogFolder serverLogs = "config\\logs\\";

std::vector<platform::FolderEntry> listLogFiles(const LogFolder& folder) {
    if (!folder) return {};
    auto files = platform::listFolder(*folder, platform::Entries::files).value_or({});
    std::erase_if(files, [](const auto& file) { return !endsWithNoCase(file.name, ".txt"); });
    return files;
}

// No other name from outside is ever joined to the folder.
std::set<std::string> listedNames(const LogFolder& folder) {
    std::set<std::string> names;
    for (auto& file : listLogFiles(folder))
        if (!containsText(file.name, "..")) names.insert(std::move(file.name));
    return names;
}

BaseVM replyFor(const LogFolder& folder) {
    return folder ? BaseVM() : makeErrorResponse("errorAccountLogsUnknownAccount");
}

BaseVM listLogs(const LogFolder& folder) {
    auto files = listLogFiles(folder);
    std::ranges::stable_sort(files, std::greater(), &platform::FolderEntry::lastWrite);
    BaseVM reply = replyFor(folder);
    JsonValue& rows = reply.data["files"] = JsonValue::List();
    for (const auto& file : files)
        rows.append(JsonValue::Object{{"name", file.name},
                                      {"modified", DateTime::fromFileTime(file.lastWrite).toRfc822Text(true, false)},
                                      {"unixTime", toUnixTime(file.lastWrite)},
                                      {"sizeKB", (file.size + 512) / 1024}});
    return reply;
}

// A stranger's line in another character set must not garble all the others.
std::string eachLineAsUtf8(std::string log) {
    if (isValidUtf8(log)) return log;
    std::string converted;
    for (std::size_t begin = 0, end = 0; begin < log.size(); begin = end) {
        end = std::min(log.find('\n', begin), log.size() - 1) + 1;
        converted += toUtf8(std::string_view(log).substr(begin, end - begin));
    }
    return converted;
}

BaseVM readLog(const LogFolder& folder, const std::string& name) {
    BaseVM reply = replyFor(folder);
    reply.data["filename"] = name;
    reply.data["content"] = "";
    if (!folder) return reply;
    if (listedNames(folder).contains(name)) {
        if (auto content = platform::readFile(ensureTrailingBackslash(*folder) + name)) {
            reply.data["content"] = eachLineAsUtf8(std::move(*content));
            return reply;
        }
    }
    reply.errors.emplace_back("errorLogFileUnavailable");
    return reply;
}

BaseVM deleteLogs(RAApi& api, const LogFolder& folder, std::string_view action) {
    auto listed = listedNames(folder);
    unsigned deleted = 0, failed = 0;
    for (const std::string& name : splitString(api.form().getField("filenames"), ','))
        if (listed.erase(name) > 0)
            ++(platform::removeFile(ensureTrailingBackslash(*folder) + name) ? deleted : failed);

    api.log().logResult(action, uintToString(deleted) + " deleted, " + uintToString(failed) + " failed.", true);
    BaseVM reply = replyFor(folder);
    reply.data = JsonValue::Object{{"deletedCount", deleted}, {"failedCount", failed}};
    return reply;
}

LogFolder queriedAccountLogs(RAApi& api) {
    return api.accounts().getAccountLogFolder(api.query("user"), api.query("domain"));
}

}  // namespace

BaseVM getServerLogs(RAApi&) { return listLogs(serverLogs); }
BaseVM getServerLogContent(RAApi& api) { return readLog(serverLogs, api.query("filename")); }
BaseVM postServerLogsDelete(RAApi& api) { return deleteLogs(api, serverLogs, "Delete Server Logs"); }

BaseVM getAccountLogs(RAApi& api) { return listLogs(queriedAccountLogs(api)); }
BaseVM getAccountLogContent(RAApi& api) { return readLog(queriedAccountLogs(api), api.query("filename")); }
BaseVM postAccountLogsDelete(RAApi& api) {
    const LogFolder folder =
        api.accounts().getAccountLogFolder(api.form().getField("user"), api.form().getField("domain"));
    return deleteLogs(api, folder, "Delete Account Logs");
}

}  // namespace ovx
