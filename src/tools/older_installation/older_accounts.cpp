#include "tools/older_installation/older_accounts.h"

#include <algorithm>
#include <filesystem>
#include <functional>
#include <set>

#include "accounts/odbc/odbc_access.h"
#include "accounts/registry/registry_files.h"
#include "accounts/users_file.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/joint_replacement.h"
#include "tools/older_installation/former_imports.h"
namespace ovx {
namespace {

bool isFull(std::string_view path) {
    return path.starts_with('\\') || path.starts_with('/') || (path.size() > 1 && path[1] == ':');
}
// What tells the records of a file apart.
std::string keyOf(const SettingsFileIni& record, RecordKind kind) {
    const auto join = [&](std::string_view one, std::string_view other) {
        return toLowerCase(std::string(record.getValue(one).value_or("")) + "\n" +
                           std::string(record.getValue(other).value_or("")));
    };
    switch (kind) {
        case RecordKind::domains: return join("domain", "");
        case RecordKind::groups: return join("group", "");
        case RecordKind::sharedAddressBooks: return join("name", "");
        case RecordKind::users:
        case RecordKind::mailingLists: return join("domain", "user");
        case RecordKind::aliases: return join("address", "");
    }
    return {};
}
bool leadsOut(std::string_view path) {
    return (std::filesystem::path(platform::nativePath(path)) / "").lexically_normal().string().starts_with("../");
}
constexpr std::string_view pathKeys[] = {"dir", "file", "backupallowusersfile"};
std::vector<std::string> pathsIn(std::string_view value) {  // a domain has several folders
    std::vector<std::string> paths = ExtensionList(value).items();
    for (std::string& path : paths) replaceChar(path, '/', '\\');
    return paths;
}

Status withTable(const MailServerSettings& settings, bool forReading, const std::function<Status(ODBCAccess&)>& work) {
    ODBCAccess table(settings);
    if (std::string error = table.open(); !error.empty()) return {MessageId::odbcConnectFailed, std::move(error)};
    if (std::string error = table.openTable(forReading); !error.empty())
        return {MessageId::odbcTableNotOpened, std::move(error)};
    return work(table);
}
Status readTable(const MailServerSettings& settings, SettingsFileIni& users) {
    return withTable(settings, true, [&](ODBCAccess& table) -> Status {
        for (ODBCUserRow row; !table.isEndOfUsers(); putUserRow(*users.addSection("-"), row, settings.encryptPasswords))
            if (std::string error = table.readNextUser(row); !error.empty())
                return {MessageId::odbcRecordNotRead, std::move(error)};
        return {};
    });
}
Status addToTable(const MailServerSettings& settings, const SettingsFileIni& users) {
    return withTable(settings, false, [&](ODBCAccess& table) -> Status {
        std::string error = table.beginTransaction();
        for (std::size_t i = 0; i < users.getSectionCount() && error.empty(); ++i)
            error = table.writeUser(toUserRow(users.getSectionAt(i), settings.encryptPasswords));
        if (error.empty()) error = table.commit();
        return error.empty() ? Status() : Status(MessageId::odbcRecordNotUpdated, std::move(error));
    });
}

}  // namespace

OlderAccounts::OlderAccounts(const std::string& folder) : folder_(folder) {
    SettingsFileIni general;
    (void)general.load(platform::findAnyCase(folder_ + "config\\mailserver.ini"));
    general_ = SettingsStoreIni<MailServerSettings>::read(general);
    const std::string stored = normalizeFolderPath(general.getValue("accountpath").value_or(""));
    if (!stored.empty()) {
        findFormerFolder(stored);
        root_ = convert(stored);
        look("Accounts", stored);
    }
    for (std::size_t i = 0; i < recordKinds; ++i) {
        SettingsFileIni& file = files_.emplace_back();
        if (RecordKind(i) == RecordKind::users && general_.useODBC)
            status_ = readTable(general_, file);
        else
            (void)file.load(platform::findAnyCase(folder_ + root_ + std::string(textsOf(RecordKind(i)).file)));
    }
    const auto eachPath = [this](auto&& take) {
        for (std::size_t i = 0; i < recordKinds; ++i)
            for (std::size_t at = 0; at < files_[i].getSectionCount(); ++at) {
                const SettingsFileIni& record = files_[i].getSectionAt(at);
                for (const std::string_view key : pathKeys)
                    for (const std::string& path : pathsIn(record.getValue(key).value_or("")))
                        take(RecordKind(i), record, path);
            }
    };
    eachPath([this](RecordKind, const SettingsFileIni&, const std::string& path) { findFormerFolder(path); });
    eachPath([this](RecordKind kind, const SettingsFileIni& record, const std::string& path) {
        const std::string domain(record.getValue("domain").value_or("")), name(record.getValue("user").value_or(""));
        look(kind == RecordKind::domains
                 ? "Domain " + domain
                 : (kind == RecordKind::users ? "User " : "Mailing List ") + name + "@" + domain,
             path);
    });
}

// The first full path with an end that is there tells where the beginning of all others was.
void OlderAccounts::findFormerFolder(const std::string& path) {
    if (!formerFolder_.empty() || !isFull(path)) return;
    for (std::size_t at = path.find('\\'); at != path.npos && at + 1 < path.size(); at = path.find('\\', at + 1)) {
        const std::string there = platform::findAnyCase(folder_ + path.substr(at + 1));
        if (platform::folderExists(there) || platform::fileExists(there))
            return void(formerFolder_ = path.substr(0, at + 1));
    }
}
void OlderAccounts::look(const std::string& what, std::string_view path) {
    const std::string here = convert(path);
    if (isFull(here) || leadsOut(here)) foreign_.push_back({what, std::string(path)});
    const std::string_view place = std::string_view(here).substr(here.starts_with(".\\") ? 2 : 0);
    if (!place.empty() && !startsWithNoCase(place, root_)) otherPlaces_.emplace_back(place);
}
bool OlderAccounts::holds(std::string_view file) const {
    return startsWithNoCase(file, root_) || std::ranges::any_of(otherPlaces_, [&](const std::string& place) {
               return equalsNoCase(file, place) || startsWithNoCase(file, ensureTrailingBackslash(place));
           });
}

void OlderAccounts::comeTo(const Registry& here, const std::string& accountRoot) {
    placesHere_ = {{root_, accountRoot}};
    const SettingsFileIni& users = files_[std::size_t(RecordKind::users)];
    for (std::size_t at = 0; at < users.getSectionCount(); ++at) {
        const SettingsFileIni& record = users.getSectionAt(at);
        const User* user = here.findUser(record.getValue("user").value_or(""), record.getValue("domain").value_or(""));
        const std::string mailbox = convert(normalizeFolderPath(record.getValue("dir").value_or("")));
        if (user && !user->dir.empty() && !mailbox.empty()) placesHere_.insert_or_assign(mailbox, user->dir);
    }
}
std::string OlderAccounts::placeHere(const std::string& path) const {
    for (std::size_t end = path.size(); end != path.npos && end > 0; end = path.rfind('\\', end - 1)) {
        const auto place = placesHere_.find(ensureTrailingBackslash(path.substr(0, end)));
        if (place == placesHere_.end()) continue;
        const std::string& here = place->second;
        return end >= path.size() ? here.substr(0, here.size() - !path.ends_with('\\')) : here + path.substr(end + 1);
    }
    return path;
}

std::string OlderAccounts::convert(std::string_view path) const {
    const bool isBelow = !formerFolder_.empty() && startsWithNoCase(path, formerFolder_);
    return std::string(isBelow ? path.substr(formerFolder_.size()) : path);
}
SettingsFileIni OlderAccounts::convertRecord(const SettingsFileIni& record) const {
    SettingsFileIni converted;
    converted.parse(record.text());
    for (const std::string_view key : pathKeys) {
        const auto stored = record.getValue(key);
        if (!stored || stored->empty()) continue;
        ExtensionList paths;
        for (const std::string& path : pathsIn(*stored)) paths.add(platform::findAnyCase(placeHere(convert(path))));
        converted.replaceValue(key, paths.join());
    }
    return converted;
}

Status OlderAccounts::bringRegistry(const Registry& here, const MailServerSettings& source, FormerImports& former,
                                    const TellLeftOut& tellLeftOut) const {
    const std::string& target = source.accountPath.str();
    LockFileGateway lock;
    const platform::Done made = createFolderPath(target);
    if (const auto held = made ? lockRegistryFiles(lock, target) : made; !held)
        return statusOf(held, MessageId::accountsDirectoryAccessFailed);
    platform::JointReplacement change(target);
    std::vector<std::string> brought;
    for (std::size_t i = 0; i < recordKinds; ++i) {
        const auto kind = RecordKind(i);
        const std::string name(textsOf(kind).file);
        const bool isInDatabase = kind == RecordKind::users && source.useODBC;
        const bool staysHere = kind != RecordKind::groups || here.countUsers() > 0;
        SettingsFileIni merged;
        if (const auto read = staysHere && !isInDatabase ? merged.load(target + name) : platform::Done();
            !read && !read.isAbsent())
            return statusOf(read, textsOf(kind).notLoaded);
        std::set<std::string> known;
        for (std::size_t at = 0; at < merged.getSectionCount(); ++at)
            known.insert(keyOf(merged.getSectionAt(at), kind));
        const auto isKnown = [&](const SettingsFileIni& record, const std::string& key) {
            return isInDatabase ? here.findUser(record.getValue("user").value_or(""),
                                                record.getValue("domain").value_or("")) != nullptr
                                : known.contains(key);
        };
        for (std::size_t at = 0; at < files_[i].getSectionCount(); ++at) {
            const SettingsFileIni& record = files_[i].getSectionAt(at);
            const std::string key = keyOf(record, kind), identity = name + "\n" + key;
            const bool isNew = !isKnown(record, key) && !(staysHere && former.brought(identity));
            const std::string domain(record.getValue("domain").value_or(""));
            if (isNew && (kind == RecordKind::users || kind == RecordKind::mailingLists) &&
                !here.mayTakeAccounts(domain)) {
                tellLeftOut(joinAddress(record.getValue("user").value_or(""), domain));
                continue;
            }
            brought.push_back(identity);
            if (isNew) merged.addSection("-")->parse(convertRecord(record).text());
        }
        if (merged.getSectionCount() == 0) continue;
        if (const Status added = isInDatabase
                                     ? addToTable(source, merged)
                                     : statusOf(change.add(name, merged.text()).cause(), textsOf(kind).notSaved);
            !added)
            return added;
    }
    const platform::Done saved = change.takePlace();
    if (saved) std::ranges::for_each(brought, [&](const std::string& identity) { former.note(identity); });
    return statusOf(saved, MessageId::usersNotSaved);
}

}  // namespace ovx
