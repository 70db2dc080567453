#include "tools/older_installation/older_accounts.h"

#include <algorithm>
#include <filesystem>
#include <functional>
#include <set>

#include "accounts/odbc/database_note.h"
#include "accounts/odbc/odbc_access.h"
#include "accounts/registry/record_files.h"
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
// What tells the records of a file apart: a name, or a domain and a name in it.
std::string keyOf(std::string_view name, std::string_view inside = {}) {
    return toLowerCase(std::string(name) + "\n" + std::string(inside));
}
std::string keyOf(const SettingsFileIni& record, RecordKind kind) {
    const auto value = [&](std::string_view key) { return record.getValue(key).value_or(""); };
    switch (kind) {
        case RecordKind::domains: return keyOf(value("domain"));
        case RecordKind::groups: return keyOf(value("group"));
        case RecordKind::sharedAddressBooks: return keyOf(value("name"));
        case RecordKind::users:
        case RecordKind::mailingLists: return keyOf(value("domain"), value("user"));
        case RecordKind::aliases: return keyOf(value("address"));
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

platform::Done readWhole(const std::string& path, SettingsFileIni& file) {
    FileStamp stamp;
    if (stamp.loadIfChanged(path, file) == FileStamp::Change::unreadable) return stamp.whyUnreadable();
    const auto text = platform::readFile(path);
    // Each line that a server writes has an end, and a new file is a byte order mark alone.
    if (!text || text->ends_with('\n') || *text == "\xEF\xBB\xBF") return text.cause();
    file.clear();
    return platform::Cause::malformed();
}

OlderAccounts::OlderAccounts(const std::string& folder) : folder_(folder) {
    SettingsFileIni general;
    const auto read = readWhole(platform::findAnyCase(folder_ + "config\\mailserver.ini"), general);
    if (!read) {
        status_ = {MessageId::importGeneralSettingsNotLoaded,
                   read.isAbsent() ? "this is no installation's program folder: it has no \"config/mailserver.ini\""
                                   : read.cause().text()};
        return;
    }
    general_ = SettingsStoreIni<MailServerSettings>::read(general);
    const std::string stored = normalizeFolderPath(general.getValue("accountpath").value_or(""));
    if (!stored.empty()) {
        findFormerFolder(stored);
        root_ = convert(stored);
        look("Accounts", stored);
        if (foreign_.empty() && !platform::folderExists(platform::findAnyCase(folder_ + root_)))
            foreign_.push_back({"Accounts: " + stored, MessageId::accountsDirectoryAccessFailed});
    }
    for (std::size_t i = 0; i < recordKinds; ++i) {
        SettingsFileIni& file = files_.emplace_back();
        const RecordKindTexts& texts = textsOf(RecordKind(i));
        if (RecordKind(i) == RecordKind::users && general_.useODBC)
            status_ = readTable(general_, file);
        else if (const auto whole = readWhole(platform::findAnyCase(folder_ + root_ + std::string(texts.file)), file);
                 !whole && (RecordKind(i) == RecordKind::users || !whole.isAbsent()))
            unreadable_.push_back({std::string(texts.file), {texts.notLoaded, whole.cause()}});
    }
    takeWaitingChanges();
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
    const SettingsFileIni& users = files_[std::size_t(RecordKind::users)];
    for (std::size_t at = 0; at < users.getSectionCount(); ++at)
        mailboxes_.insert(toLowerCase(realPathOf(folder_ + mailboxOf(users.getSectionAt(at)))));
}

// What its users were told to be saved counts, also where the copy was made before it was in its place.
void OlderAccounts::takeWaitingChanges() {
    const std::string root = platform::findAnyCase(folder_ + root_);
    SettingsFileIni& users = files_[std::size_t(RecordKind::users)];
    WaitingUsers passwords(root + std::string(changedPasswords));
    SettingsFileIni whole;
    if (const auto read = readWhole(root + std::string(changedPasswords), whole); !read && !read.isAbsent()) {
        unreadable_.push_back({std::string(changedPasswords), {MessageId::usersNotLoaded, read.cause()}});
        return users.clear();
    }
    (void)passwords.read();
    const DatabaseNote inDatabase(root);
    for (const WaitingUsers::Change& change : general_.useODBC ? inDatabase.all() : passwords.all())
        for (std::size_t at = 0; at < users.getSectionCount(); ++at) {
            SettingsFileIni& record = users.getSectionAt(at);
            if (!change.isOf(record.getValue("domain").value_or(""), record.getValue("user").value_or(""))) continue;
            User user = SettingsStoreIni<User>::read(record);
            if (!change.putInto(user)) continue;
            record.clear();
            record.setValue("domain", change.domain);
            writeFields(record, user, {general_.encryptPasswords});
        }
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
    if (isFull(here) || leadsOut(here))
        foreign_.push_back({what + ": " + std::string(path), MessageId::accountsDirectoryAccessFailed});
    const std::string_view place = std::string_view(here).substr(here.starts_with(".\\") ? 2 : 0);
    if (!place.empty() && !startsWithNoCase(place, root_)) otherPlaces_.emplace_back(place);
}
bool OlderAccounts::holds(std::string_view file) const {
    return startsWithNoCase(file, root_) || std::ranges::any_of(otherPlaces_, [&](const std::string& place) {
               return equalsNoCase(file, place) || startsWithNoCase(file, ensureTrailingBackslash(place));
           });
}

std::string OlderAccounts::mailboxOf(const SettingsFileIni& user) const {
    const std::string folder = normalizeFolderPath(user.getValue("dir").value_or(""));
    if (!folder.empty()) return convert(folder);
    return root_ + std::string(user.getValue("domain").value_or("")) + "\\" +
           std::string(user.getValue("user").value_or("")) + "\\";
}
bool OlderAccounts::isMailboxOfNobody(const std::string& folder) const {
    if (!holds(folder)) return false;
    const std::string real = toLowerCase(realPathOf(folder_ + folder));
    for (std::string_view around = real; !around.empty(); around = getFolderPart(around))
        if (mailboxes_.contains(around)) return false;  // users store what they like
    return platform::fileExists(platform::findAnyCase(folder_ + folder + "\\config.ini"));
}

void OlderAccounts::comeTo(const Registry& here, const std::string& accountRoot) {
    placesHere_ = {{root_, accountRoot}};
    const SettingsFileIni& users = files_[std::size_t(RecordKind::users)];
    std::set<std::string, LessNoCase> taken;
    for (std::size_t at = 0; at < users.getSectionCount(); ++at) taken.insert(mailboxOf(users.getSectionAt(at)));
    for (std::size_t at = 0; at < users.getSectionCount(); ++at) {
        const SettingsFileIni& record = users.getSectionAt(at);
        const User* user = here.findUser(record.getValue("user").value_or(""), record.getValue("domain").value_or(""));
        const std::string mailbox = mailboxOf(record);
        if (user) {
            if (!user->dir.empty()) placesHere_.insert_or_assign(mailbox, user->dir);
            continue;
        }
        std::string free = mailbox;
        for (unsigned n = 1; isAccountFolder(here, placeHere(free)) || (n > 1 && taken.contains(free)); ++n)
            free = mailbox.substr(0, mailbox.size() - 1) + "_" + uintToString(n) + "\\";
        if (free != mailbox) placesHere_.emplace(mailbox, placeHere(free));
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

// A list that came without them would stay empty: its file is here as soon as somebody writes to it.
Status OlderAccounts::findMembers(const SettingsFileIni& list) const {
    SettingsFileIni members;
    for (const std::string& file : pathsIn(list.getValue("file").value_or("")))
        if (const auto read = readWhole(platform::findAnyCase(folder_ + convert(file)), members); !read)
            return {MessageId::mailingListsNotLoaded, read.cause()};
    return {};
}

// Why a record that has never come stays away; nothing when it comes, or is here.
Status OlderAccounts::admit(const SettingsFileIni& record, RecordKind kind, const Registry& here,
                            const std::vector<Keys>& there) const {
    const auto value = [&](std::string_view key) { return record.getValue(key).value_or(""); };
    const auto isThere = [&](RecordKind other, const std::string& key) {
        return there[std::size_t(other)].contains(key);
    };
    const EmailAddress alias(value("address"));
    if (isThere(kind, keyOf(record, kind))) {
        const Alias* same =
            kind == RecordKind::aliases ? here.aliases.lookup(alias.getLocalPart(), alias.getDomain()) : nullptr;
        return same && !same->leadsTo(value("foruser"), value("fordomain")) ? MessageId::aliasExistsForAnotherUser
                                                                            : Status();
    }
    switch (kind) {
        case RecordKind::users:
            if (const auto group = value("ingroup");
                !group.empty() && !equalsNoCase(group, defaultGroupName) && !isThere(RecordKind::groups, keyOf(group)))
                return MessageId::groupDoesNotExist;
            [[fallthrough]];
        case RecordKind::mailingLists:
            if (!isThere(RecordKind::domains, keyOf(value("domain")))) return MessageId::domainDoesNotExist;
            if (!here.mayTakeAccounts(value("domain"))) return MessageId::domainModeAllowsNoUsers;
            if (const Status free = here.canHaveName(kind, value("user"), value("domain")).status; !free) return free;
            return kind == RecordKind::mailingLists ? findMembers(record) : Status();
        case RecordKind::aliases:
            if (!isThere(RecordKind::users, keyOf(value("fordomain"), value("foruser"))))
                return MessageId::userDoesNotExist;
            return here.canHaveName(kind, alias.getLocalPart(), alias.getDomain()).status;
        default: return {};
    }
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
    std::vector<Keys> there(recordKinds);  // whoever names others follows them in the order of the kinds
    for (std::size_t i = 0; i < recordKinds; ++i) {
        const auto kind = RecordKind(i);
        const std::string name(textsOf(kind).file);
        const bool isInDatabase = kind == RecordKind::users && source.useODBC;
        const bool staysHere = kind != RecordKind::groups || here.countUsers() > 0;
        SettingsFileIni merged;
        if (FileStamp stamp;
            staysHere && !isInDatabase && stamp.loadIfChanged(target + name, merged) == FileStamp::Change::unreadable)
            return {textsOf(kind).notLoaded, stamp.whyUnreadable()};
        for (std::size_t at = 0; at < merged.getSectionCount(); ++at)
            there[i].insert(keyOf(merged.getSectionAt(at), kind));
        if (isInDatabase)
            for (const RegistryDomain& domain : here.domains)
                for (const User& user : domain.users) there[i].insert(keyOf(domain->name.str(), user.name.str()));
        for (std::size_t at = 0; at < files_[i].getSectionCount(); ++at) {
            const SettingsFileIni& record = files_[i].getSectionAt(at);
            const std::string key = keyOf(record, kind), identity = name + "\n" + key;
            const bool wasHere = staysHere && former.brought(identity);
            const std::string what = kind == RecordKind::aliases
                                         ? "Alias " + std::string(record.getValue("address").value_or(""))
                                         : "Account " + joinAddress(record.getValue("user").value_or(""),
                                                                    record.getValue("domain").value_or(""));
            if (const Status can = wasHere ? Status() : admit(record, kind, here, there); !can) {
                tellLeftOut(what, can);
                continue;
            }
            brought.push_back(identity);
            if (!wasHere && there[i].insert(key).second) merged.addSection("-")->parse(convertRecord(record).text());
            if (kind == RecordKind::users && there[i].contains(key) &&
                platform::fileIsAbsent(platform::findAnyCase(folder_ + mailboxOf(record) + "config.ini")))
                tellLeftOut(what, {MessageId::importAccountInformationNotLoaded, platform::Cause::absent()});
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
