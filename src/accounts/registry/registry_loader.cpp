#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "accounts/odbc/database_note.h"
#include "accounts/registry/record_files.h"
#include "accounts/registry/registry_files.h"
#include "core/files/lock_file.h"
#include "core/text/strings.h"
#include "platform/clock.h"

// How the registry takes over what its files and the database hold.
namespace ovx {

// One load. Each kind of record is replaced once its source was read whole, and otherwise stays as it was.
class RegistryLoader {
public:
    RegistryLoader(RegistryFiles& files, Registry& registry, const MailServerSettings& settings,
                   RegistryFiles::Errors& errors, RegistryLoad what)
        : files_(files),
          log_(files.log_),
          registry_(registry),
          settings_(settings),
          errors_(errors),
          readsDatabase_(what == RegistryLoad::changed || !files.isDatabaseRead_) {}

    void run() {
        loadAll();
        for (const RecordKind kind : asStored_)
            files_.stored_[std::size_t(kind)] = {registry_, settings_.encryptPasswords};
    }

private:
    using UsersByDomain = std::map<std::string, NamedList<User>, LessNoCase>;

    void loadAll() {
        const bool loginChanged = registry_.useOnlyEmailLogin != settings_.useOnlyEmailLogin;
        registry_.useOnlyEmailLogin = settings_.useOnlyEmailLogin;
        const bool domainsRead = loadDomains();
        const bool groupsRead = loadGroups();
        loadSharedAddressBooks();
        if (!registry_.isKnown(RecordKind::domains)) return;  // users and lists hang off them
        const bool usersRead =
            registry_.useODBC ? loadUsersFromDatabase() : loadUsers(domainsRead || groupsRead || loginChanged);
        if (registry_.isKnown(RecordKind::users)) {
            const bool listsRead = loadMailingLists(domainsRead || usersRead);
            loadAliases(usersRead || listsRead);
            findLostPlaces();
        }
        dropEmptyDomains();
    }

    // True when there is new content. A file that was never there has none.
    bool readFile(RecordKind kind, bool force, SettingsFileIni& tree) {
        const RecordKindTexts& texts = textsOf(kind);
        const std::string path = registry_.accountRoot + std::string(texts.file);
        if (registry_.isKnown(kind) && platform::fileIsAbsent(path)) return false;
        FileStamp& stamp = files_.stamps_[std::size_t(kind)];
        if (force) stamp.forget();
        const platform::Cause told = stamp.whyUnreadable();
        switch (stamp.loadIfChanged(path, tree)) {
            case FileStamp::Change::none: return false;
            case FileStamp::Change::unreadable:
                if (stamp.whyUnreadable() != told)
                    log_.logError("Load", texts.file, {texts.notLoaded, stamp.whyUnreadable()});
                errors_.push_back(texts.notLoaded);
                return false;
            case FileStamp::Change::changed: break;
        }
        log_.logResult("Load", "Loaded " + std::string(texts.name) + ".", true);
        registry_.setKnown(kind, true);
        registry_.forgetAllKept(kind);
        files_.stored_[std::size_t(kind)].reset();
        asStored_.insert(kind);
        return true;
    }

    // A record works on without what it cannot use, and the log names that; its section stays in the file as it is.
    // False when it lacks a proper name, and with that everything. `section` is null for a row of the database.
    bool accept(RecordKind kind, const RecordKey& key, const Faults& faults, std::string_view action,
                std::string_view title, const SettingsFileIni* section) {
        logFaults(log_, action, title, faults);
        const bool isUsable = !isAnyFatal(faults);
        const bool saysMore = std::ranges::any_of(faults, [](const Fault& f) { return f.error && f.hasConsequence(); });
        if (!section) return isUsable;
        if (!isUsable || saysMore)
            registry_.keepSection(kind, key, *section, isUsable);
        else
            registry_.forgetKept(kind, key);
        return isUsable;
    }

    bool loadDomains() {
        SettingsFileIni tree;
        if (!readFile(RecordKind::domains, false, tree)) {
            std::vector<std::string> names;
            for (const RegistryDomain& domain : registry_.domains)
                if (domain->usesBackupAllowList()) names.push_back(domain->name);
            for (const std::string& name : names) loadAllowedUsers(name);
            return false;
        }
        const NamedList<RegistryDomain> former = std::exchange(registry_.domains, {});
        for (std::size_t i = 0; i < tree.getSectionCount(); ++i) {
            const SettingsFileIni& section = tree.getSectionAt(i);
            auto [domain, faults] = startWith<Domain>(section);
            const std::string name = domain.name;
            if (!accept(RecordKind::domains, name, faults, "Update Domain", name, &section)) continue;
            if (domain.isStandard() && domain.dirs.empty()) domain.setDirs(usualFolderOf(name));
            registry_.putDomain(domain);
        }
        // Users and lists stay until their own files were read.
        for (const RegistryDomain& old : former) {
            const std::string& name = old->name;
            const bool hasRecords = !old.users.empty() || !old.mailingLists.empty();
            if (!registry_.findDomain(name) && !(hasRecords && provideDomain(name))) continue;
            RegistryDomain next = *registry_.findDomain(name);
            next.users = old.users;
            next.mailingLists = old.mailingLists;
            next.allowedUsers = old.allowedUsers;
            registry_.domains.put(std::move(next));
        }
        std::vector<std::string> names;
        for (const RegistryDomain& domain : registry_.domains) names.push_back(domain->name);
        for (const std::string& name : names) loadAllowedUsers(name);
        return true;
    }
    void loadAllowedUsers(const std::string& domain) {
        if (const auto loaded = registry_.loadAllowedUsers(domain); !loaded)
            log_.logResult("Update Domain", domain + ": Unable to load backup allowed user list.", loaded);
    }

    ExtensionList usualFolderOf(std::string_view domain) const {
        return ExtensionList(getDomainFolder(registry_, domain));
    }

    // A user or list may name a domain that "domains.ini" does not have: it gets a folder below the root.
    bool provideDomain(std::string_view name) {
        if (registry_.findDomain(name)) return true;
        Domain domain;
        domain.enabled = true;
        domain.name = name;
        domain.setDirs(usualFolderOf(name));
        if (domain.name.str() != name || !domain.validate()) return false;
        registry_.putDomain(domain);
        provided_.emplace_back(name);
        asStored_.erase(RecordKind::domains);
        return true;
    }
    void dropEmptyDomains() {
        for (const std::string& name : provided_)
            if (const RegistryDomain* domain = registry_.findDomain(name);
                domain && domain->users.empty() && domain->mailingLists.empty())
                registry_.domains.remove(name);
    }

    bool loadGroups() {
        SettingsFileIni tree;
        if (!readFile(RecordKind::groups, false, tree)) return false;
        registry_.groups.clear();
        for (std::size_t i = 0; i < tree.getSectionCount(); ++i) {
            const SettingsFileIni& section = tree.getSectionAt(i);
            auto [group, faults] = startWith<Group>(section);
            const std::string name = group.name;
            if (accept(RecordKind::groups, name, faults, "Update Group", name, &section))
                registry_.groups.put(std::move(group));
        }
        registry_.provideDefaultGroup();
        return true;
    }

    void loadSharedAddressBooks() {
        SettingsFileIni tree;
        if (!readFile(RecordKind::sharedAddressBooks, false, tree)) return;
        registry_.sharedAddressBooks.clear();
        for (std::size_t i = 0; i < tree.getSectionCount(); ++i) {
            const SettingsFileIni& section = tree.getSectionAt(i);
            SharedAddressBook book = SettingsStoreIni<SharedAddressBook>::read(section);
            const std::string name = book.name;
            if (const Status valid = book.validate(); valid) {
                registry_.sharedAddressBooks.put(std::move(book));
            } else {
                log_.logError("Update Shared Address", name, valid.error());
                registry_.keepSection(RecordKind::sharedAddressBooks, name, section, false);
            }
        }
    }

    bool loadUsers(bool force) {
        SettingsFileIni tree;
        if (!readFile(RecordKind::users, force, tree)) return false;
        UsersByDomain users;
        for (std::size_t i = 0; i < tree.getSectionCount(); ++i) {
            const SettingsFileIni& section = tree.getSectionAt(i);
            auto [user, faults] = startWith<User>(section);
            if (section.getValue("pass").value_or("") !=
                storedPassword(user.password.str(), settings_.encryptPasswords))
                asStored_.erase(RecordKind::users);
            takeUser(users, section.getValue("domain").value_or(""), std::move(user), faults, &section);
        }
        WaitingUsers& waiting = files_.waiting_;
        const platform::Cause told = waiting.whyUnreadable();
        if (const platform::Done read = waiting.read(); !read) {
            if (read.cause() != told)
                log_.logError("Load", changedPasswords, {MessageId::usersNotLoaded, read.cause()});
            errors_.push_back(MessageId::usersNotLoaded);
            files_.stamps_[std::size_t(RecordKind::users)].forget();
        }
        if (!waiting.all().empty()) asStored_.erase(RecordKind::users);
        takeWaiting(users, waiting);
        replaceUsers(users);
        return true;
    }
    // What is in force here stays so. Who is there no more stays away.
    void takeWaiting(UsersByDomain& users, WaitingUsers& waiting) {
        for (const WaitingUsers::Change& one : std::vector(waiting.all())) {
            const auto found = users.find(one.domain);
            const User* there = found == users.end() ? nullptr : found->second.find(one.user.name.str());
            if (!there) continue;
            if (User user = *there; one.putInto(user))
                takeUser(users, one.domain, std::move(user), {}, nullptr);
            else
                waiting.forget(one.domain, one.user.name.str());  // somebody has done the same there
        }
    }

    bool takeUser(UsersByDomain& users, std::string_view domainName, User user, const Faults& faults,
                  const SettingsFileIni* section) {
        const std::string domain(domainName), name = user.name, address = joinAddress(name, domain);
        const RecordKey key{domain, name};
        if (domain.empty() || !provideDomain(domain)) {
            if (domain.empty())
                log_.logResult("Update User", address, false);
            else
                log_.logError("Update User", address, MessageId::domainDoesNotExist);
            if (section) registry_.keepSection(RecordKind::users, key, *section, false);
            return false;
        }
        if (registry_.isKnown(RecordKind::groups) && !registry_.findGroup(user.group.str())) {
            user.group = defaultGroupName;
            asStored_.erase(RecordKind::users);
            log_.logResult("Update User", address + ": Group does not exist, moved to default.", false);
        }
        if (!accept(RecordKind::users, key, faults, "Update User", address, section)) return false;
        users[domain].put(std::move(user));
        return true;
    }
    void replaceUsers(const UsersByDomain& users) {
        const NamedList<RegistryDomain> former = registry_.domains;
        for (const RegistryDomain& domain : former) {
            const auto found = users.find(domain->name.str());
            if (found == users.end() && domain.users.empty()) continue;
            RegistryDomain next = domain;
            next.users = found == users.end() ? NamedList<User>() : found->second;
            registry_.domains.put(std::move(next));
        }
    }

    bool loadUsersFromDatabase() {
        if (!readsDatabase_) return false;
        files_.isDatabaseRead_ = false;
        ODBCAccess database(settings_);
        if (const std::string error = database.open(ODBCAccess::Ask::unlessSilent); !error.empty()) {
            log_.logResult("Load", "Load users. Open ODBC connection (" + error + ").", false);
            errors_.push_back(MessageId::odbcConnectFailed);
            return false;
        }
        log_.logResult("Load", "Load users. Open ODBC connection.", true);
        DatabaseNote note(registry_.accountRoot);
        if (!note.all().empty()) bringWaiting(note, database);
        const bool read = readUserTable(database, note);
        log_.logResult("Load", "Load users. ODBC connection closed.", true);
        return read;
    }
    void bringWaiting(DatabaseNote& note, ODBCAccess& database) {
        std::string error = database.openTable(false);
        if (error.empty()) error = note.bringTo(database, settings_.encryptPasswords);
        log_.logResult("Load", withCause("Update records that waited for the database.", error), error.empty());
    }
    bool readUserTable(ODBCAccess& database, DatabaseNote& note) {
        if (const std::string error = database.openTable(true); !error.empty()) {
            log_.logResult("Load", "Load users. Open user table (" + error + ").", false);
            errors_.push_back(database.wasSilent() ? MessageId::odbcConnectFailed : MessageId::odbcTableNotOpened);
            return false;
        }
        log_.logResult("Load", "Load users. Open user table.", true);
        UsersByDomain users;
        unsigned good = 0, bad = 0;
        while (!database.isEndOfUsers()) {
            ODBCUserRow row;
            if (const std::string error = database.readNextUser(row); !error.empty()) {
                // Half a table would take the other half's users away.
                log_.logResult("Load", "Load users. Read record (" + error + ")", false);
                errors_.push_back(MessageId::odbcRecordNotRead);
                return false;
            }
            User user = User::fromOdbcRow(row);
            const Faults faults = ChecksOf<User>(user).faults();
            const bool isUsable = takeUser(users, row.domain, std::move(user), faults, nullptr);
            good += isUsable && faults.empty();
            bad += !isUsable;
        }
        log_.logResult("Load",
                       "Load users. Successfully read " + std::to_string(good) + " records, " + std::to_string(bad) +
                           " bad records found.",
                       true);
        keepMissing(users, note);
        if (!files_.missingSince_.empty() && !registry_.isKnown(RecordKind::users)) {
            errors_.push_back(MessageId::usersNotLoaded);
            return false;
        }
        note.setUsers(!users.empty());
        takeWaiting(users, note);
        registry_.setKnown(RecordKind::users, true);
        replaceUsers(users);
        files_.isDatabaseRead_ = !registry_.lacksUsers;
        return true;
    }
    // A table that is being filled anew lacks people for a while, and nobody's mail is refused for that: whoever is
    // missing stays until he has been so for ten minutes, and longer while others come back. At a start nobody knows
    // yet who he is, but only that there was somebody.
    void keepMissing(UsersByDomain& users, const DatabaseNote& note) {
        const auto now = platform::steadyNow();
        const auto former = std::exchange(files_.missingSince_, {});
        std::vector<std::pair<std::string, const User*>> missing;
        bool isBeingFilled = false;
        for (const RegistryDomain& domain : registry_.domains) {
            const auto there = users.find(domain->name.str());
            for (const User& user : domain.users)
                if (there == users.end() || !there->second.contains(user.name.str()))
                    missing.emplace_back(domain->name.str(), &user);
                else if (!former.empty() && former.contains(joinAddress(user.name.str(), domain->name.str())))
                    isBeingFilled = true;
        }
        const auto isGone = [&](const std::string& address) {
            const auto known = former.find(address);
            const auto since = known == former.end() || isBeingFilled ? now : known->second;
            const bool isForGood = now - since >= std::chrono::minutes(10);
            if (!isForGood) files_.missingSince_.emplace(address, since);
            return isForGood;
        };
        if (!registry_.isKnown(RecordKind::users) && users.empty() && note.saysUsers()) (void)isGone({});
        for (const auto& [domain, user] : missing)
            if (!isGone(joinAddress(user->name.str(), domain))) users[domain].put(*user);
        registry_.lacksUsers = !files_.missingSince_.empty();
        if (registry_.lacksUsers && files_.missingSince_.size() != former.size())
            log_.logResult("Load",
                           "Load users. " + std::to_string(files_.missingSince_.size()) +
                               " who were in the table are missing. They stay until it is certain that they are gone.",
                           false);
    }

    bool loadMailingLists(bool force) {
        SettingsFileIni tree;
        if (!readFile(RecordKind::mailingLists, force, tree)) return false;
        const NamedList<RegistryDomain> former = registry_.domains;
        for (const RegistryDomain& domain : former) {
            if (domain.mailingLists.empty()) continue;
            RegistryDomain next = domain;
            next.mailingLists.clear();
            registry_.domains.put(std::move(next));
        }
        for (std::size_t i = 0; i < tree.getSectionCount(); ++i) takeMailingList(tree.getSectionAt(i));
        return true;
    }
    void takeMailingList(const SettingsFileIni& section) {
        const auto [list, faults] = startWith<MailingListSettings>(section);
        const std::string domain(section.getValue("domain").value_or("")), name = list.name,
                                                                           address = joinAddress(name, domain);
        const RecordKey key{domain, name};
        const auto refuse = [&](MessageId error) {
            log_.logError("Update Mailing List", address, error);
            registry_.keepSection(RecordKind::mailingLists, key, section, false);
        };
        if (domain.empty()) {
            log_.logResult("Update Mailing List", address, false);
            registry_.keepSection(RecordKind::mailingLists, key, section, false);
        } else if (!provideDomain(domain)) {
            refuse(MessageId::domainDoesNotExist);
        } else if (registry_.findUser(name, domain)) {
            refuse(MessageId::mailingListExistsAsUser);
        } else if (accept(RecordKind::mailingLists, key, faults, "Update Mailing List", address, &section)) {
            registry_.putMailingList(domain, list);
        }
    }

    // Of users and lists whose records do not name them any more. Only now it is known what belongs to others.
    void findLostPlaces() {
        const NamedList<RegistryDomain> all = registry_.domains;
        for (const RegistryDomain& domain : all) {
            const std::string& domainName = domain->name;
            const auto tell = [&](std::string_view action, const std::string& name, const std::string& place) {
                log_.logResult(action, joinAddress(name, domainName) + ": Found at \"" + place + "\".", true);
            };
            for (const User& user : domain.users) {
                if (!user.dir.empty()) continue;
                User found = user;
                found.dir = findUserFolder(registry_, *domain.settings, user.name.str());
                if (found.dir.empty()) continue;
                registry_.putUser(domainName, found);
                tell("Update User", user.name, found.dir);
            }
            for (const MailingListSettings& list : domain.mailingLists) {
                if (!list.file.empty()) continue;
                MailingListSettings found = list;
                found.file = findListFile(registry_, *domain.settings, list.name.str());
                if (found.file.empty()) continue;
                registry_.putMailingList(domainName, found);
                tell("Update Mailing List", list.name, found.file);
            }
        }
    }

    void loadAliases(bool force) {
        SettingsFileIni tree;
        if (!readFile(RecordKind::aliases, force, tree)) return;
        registry_.aliases.clear();
        for (std::size_t i = 0; i < tree.getSectionCount(); ++i) {
            const SettingsFileIni& section = tree.getSectionAt(i);
            const EmailAddress address(section.getValue("address").value_or(""));
            const std::string_view local = address.getLocalPart(), domain = address.getDomain();
            const std::string user(section.getValue("foruser").value_or("")),
                userDomain(section.getValue("fordomain").value_or(""));
            const bool free = !registry_.findUser(local, domain) && !registry_.findMailingList(local, domain);
            if (address.isValid() && registry_.findUser(user, userDomain) && free &&
                registry_.aliases.add({std::string(local), std::string(domain), user, userDomain}))
                continue;
            log_.logResult("Update Alias", address.getAddress(), false);
            registry_.keepSection(RecordKind::aliases, {domain, local}, section, false);
        }
    }

    RegistryFiles& files_;
    const Logging& log_;
    Registry& registry_;
    const MailServerSettings& settings_;
    RegistryFiles::Errors& errors_;
    const bool readsDatabase_;
    std::vector<std::string> provided_;  // domains that no file names
    std::set<RecordKind> asStored_;      // read now, and nothing in them calls for a save
};

void RegistryFiles::adoptSettings(Registry& registry, const MailServerSettings& settings) {
    const std::string source =
        settings.useODBC ? settings.odbcConnectString.str() + "\n" + settings.odbcTable.str() : std::string();
    if (!equalsNoCase(registry.accountRoot, settings.accountPath.str())) {
        registry = Registry();
        registry.accountRoot = settings.accountPath.str();
    } else if (equalsNoCase(odbcSource_, source)) {
        return;
    } else {
        registry.forgetUsers();  // they were another source's
        DatabaseNote(registry.accountRoot).setUsers(false);
    }
    registry.useODBC = settings.useODBC;
    waiting_ = settings.useODBC ? WaitingUsers() : WaitingUsers(registry.accountRoot + std::string(changedPasswords));
    registry.lacksUsers = false;
    odbcSource_ = source;
    for (FileStamp& stamp : stamps_) stamp.forget();
    isDatabaseRead_ = false;
    missingSince_.clear();
    stored_.fill(std::nullopt);
}

bool RegistryFiles::load(Registry& registry, const MailServerSettings& settings, Errors& errors, RegistryLoad what) {
    const std::size_t errorsBefore = errors.size();
    adoptSettings(registry, settings);
    const auto lock = lockRoot(registry, "Load", errors);
    if (!lock.isHeld()) return false;
    RegistryLoader(*this, registry, settings, errors, what).run();
    return errors.size() == errorsBefore;
}

}  // namespace ovx
