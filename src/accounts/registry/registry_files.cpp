#include "accounts/registry/registry_files.h"

#include <functional>
#include <map>

#include "core/files/lock_file.h"
#include "core/text/strings.h"
#include "platform/joint_replacement.h"

namespace ovx {
namespace {
// Writes records and kept sections in the order of their keys.
class SectionWriter {
public:
    SectionWriter(SettingsFileIni& tree, const NamedList<KeptSections>& kept)
        : tree_(tree), next_(kept.begin()), end_(kept.end()) {}
    ~SectionWriter() {
        while (next_ != end_) writeNext();
    }
    // The section of the next record; null when what was kept says the same.
    template <class Record>
    SettingsFileIni* add(const RecordKey& key, const Record& record) {
        while (next_ != end_ && next_->key() < key) writeNext();
        if (next_ != end_ && next_->key() == key) {
            const bool says = next_->standForRecord && isWhatTheyStart(record);
            if (says || !next_->standForRecord)
                writeNext();
            else
                ++next_;
            if (says) return nullptr;
        }
        return tree_.addSection("-");
    }

private:
    template <SettingsRecord Record>
    bool isWhatTheyStart(const Record& record) const {
        SettingsFileIni section;
        section.parse(next_->texts.back());
        return startWith<Record>(section).record == record;
    }
    bool isWhatTheyStart(const Alias&) const { return false; }
    void writeNext() {
        for (const std::string& text : next_->texts) tree_.addSection("-")->parse(text);
        ++next_;
    }
    SettingsFileIni& tree_;
    NamedList<KeptSections>::Iterator next_, end_;
};

void writeAlias(SettingsFileIni& section, const Alias& alias) {
    section.setValue("address", joinAddress(alias.localPart, alias.domain));
    section.setValue("foruser", alias.user);
    section.setValue("fordomain", alias.userDomain);
}

// All records of a kind as their file has them.
void writeRecords(SettingsFileIni& tree, const Registry& registry, RecordKind kind, const WriteOptions& options) {
    SectionWriter sections(tree, registry.keptOf(kind));
    const auto write = [&](const auto& record) {
        if (SettingsFileIni* section = sections.add(keyOf(record), record)) writeFields(*section, record, options);
    };
    const auto writeInDomain = [&](const RegistryDomain& domain, const auto& record) {
        SettingsFileIni* section = sections.add({domain->name.str(), record.name.str()}, record);
        if (!section) return;
        section->setValue("domain", domain->name.str());
        writeFields(*section, record, options);
    };
    switch (kind) {
        case RecordKind::domains:
            for (const RegistryDomain& domain : registry.domains) write(*domain.settings);
            break;
        case RecordKind::groups:
            for (const Group& group : registry.groups) write(group);
            break;
        case RecordKind::sharedAddressBooks:
            for (const SharedAddressBook& book : registry.sharedAddressBooks) write(book);
            break;
        case RecordKind::users:
            for (const RegistryDomain& domain : registry.domains)
                for (const User& user : domain.users) writeInDomain(domain, user);
            break;
        case RecordKind::mailingLists:
            for (const RegistryDomain& domain : registry.domains)
                for (const MailingListSettings& list : domain.mailingLists) writeInDomain(domain, list);
            break;
        case RecordKind::aliases:
            for (const Alias& alias : registry.aliases.all())
                if (SettingsFileIni* section = sections.add(alias.key(), alias)) writeAlias(*section, alias);
            break;
    }
}

// Whether somebody entered records of a kind whose file could never be read.
bool hasRecords(const Registry& registry, RecordKind kind) {
    switch (kind) {
        case RecordKind::domains: return !registry.domains.empty();
        case RecordKind::groups: return registry.groups.size() > 1;
        case RecordKind::sharedAddressBooks: return !registry.sharedAddressBooks.empty();
        case RecordKind::users: return registry.countUsers() > 0;
        case RecordKind::mailingLists: return registry.countMailingLists() > 0;
        case RecordKind::aliases: return !registry.aliases.all().empty();
    }
    return false;
}

// What two states share costs no look at it.
template <class Record, class AreAlike = std::equal_to<>>
bool areSame(const NamedList<Record>& one, const NamedList<Record>& other, AreAlike&& areAlike = {}) {
    bool same = one.size() == other.size();
    if (same)
        NamedList<Record>::eachDifference(
            one, other, [&](const Record* a, const Record* b) { same = same && a && b && areAlike(*a, *b); });
    return same;
}
template <class Record>
bool areSameInDomains(const Registry& one, const Registry& other, NamedList<Record> RegistryDomain::*records) {
    bool same = true;
    NamedList<RegistryDomain>::eachDifference(
        one.domains, other.domains, [&](const RegistryDomain* a, const RegistryDomain* b) {
            const bool hasOneName = a && b && (*a)->name == (*b)->name;
            same = same && (hasOneName ? areSame(a->*records, b->*records)
                                       : (!a || (a->*records).empty()) && (!b || (b->*records).empty()));
        });
    return same;
}

// Whether `writeRecords` gives the same for both.
bool haveSameFile(const Registry& one, const Registry& other, RecordKind kind) {
    if (!areSame(one.keptOf(kind), other.keptOf(kind))) return false;
    switch (kind) {
        case RecordKind::domains:
            return areSame(one.domains, other.domains,
                           [](const RegistryDomain& a, const RegistryDomain& b) { return *a.settings == *b.settings; });
        case RecordKind::groups: return areSame(one.groups, other.groups);
        case RecordKind::sharedAddressBooks: return areSame(one.sharedAddressBooks, other.sharedAddressBooks);
        case RecordKind::users: return areSameInDomains(one, other, &RegistryDomain::users);
        case RecordKind::mailingLists: return areSameInDomains(one, other, &RegistryDomain::mailingLists);
        case RecordKind::aliases: return areSame(one.aliases.all(), other.aliases.all());
    }
    return false;
}

std::string pathOf(const Registry& registry, RecordKind kind) {
    return registry.accountRoot + std::string(textsOf(kind).file);
}

// Puts the changed passwords in their places. Answers those whose users are not there.
std::vector<WaitingUsers::Change> putPasswords(const std::vector<WaitingUsers::Change>& changes, SettingsFileIni& users,
                                               bool encrypt) {
    std::map<std::string, const WaitingUsers::Change*, LessNoCase> left;
    for (const auto& change : changes) left[joinAddress(change.user.name.str(), change.domain)] = &change;
    for (std::size_t i = 0; i < users.getSectionCount() && !left.empty(); ++i) {
        SettingsFileIni& section = users.getSectionAt(i);
        const auto found =
            left.find(joinAddress(section.getValue("user").value_or(""), section.getValue("domain").value_or("")));
        if (found == left.end()) continue;
        const std::string text = storedPassword(found->second->user.password.str(), encrypt);
        if (!section.replaceValue("pass", text)) section.setValue("pass", text);
        left.erase(found);
    }
    std::vector<WaitingUsers::Change> others;
    for (const auto& [address, change] : left) others.push_back(*change);
    return others;
}

}  // namespace

const RecordKindTexts& textsOf(RecordKind kind) {
    // clang-format off
    static constexpr std::array<RecordKindTexts, recordKinds> all{{
        {"domains.ini",      "domains",              MessageId::domainsNotLoaded,            MessageId::domainsNotSaved, MessageId::domainDoesNotExist},
        {"groups.ini",       "groups",               MessageId::groupsNotLoaded,             MessageId::groupsNotSaved, MessageId::groupDoesNotExist},
        {"addressbooks.ini", "shared address books", MessageId::sharedAddressBooksNotLoaded, MessageId::sharedAddressBooksNotSaved, MessageId::sharedAddressBookDoesNotExist},
        {"users.ini",        "users",                MessageId::usersNotLoaded,              MessageId::usersNotSaved, MessageId::userDoesNotExist},
        {"mailinglists.ini", "mailing lists",        MessageId::mailingListsNotLoaded,       MessageId::mailingListsNotSaved, MessageId::mailingListDoesNotExist},
        {"aliases.ini",      "aliases",              MessageId::aliasesNotLoaded,            MessageId::aliasesNotSaved, MessageId::userDoesNotExist},
    }};
    // clang-format on
    return all[std::size_t(kind)];
}

platform::Done lockRegistryFiles(LockFileGateway& lock, const std::string& root) {
    lock.setPath(root + "sync");
    if (const auto held = lock.acquire(std::chrono::seconds(60)); !held) return held;
    const auto finished = platform::JointReplacement::finish(root);
    if (!finished) lock.release();
    return finished;
}

LockFileGateway RegistryFiles::lockRoot(const Registry& registry, std::string_view action, Errors& errors) const {
    LockFileGateway lock;
    if (const auto held = lockRegistryFiles(lock, registry.accountRoot); !held) {
        log_.logError(action, "sync", {MessageId::accountsDirectoryAccessFailed, held.cause()});
        errors.push_back(MessageId::accountsDirectoryAccessFailed);
    }
    return lock;
}

bool RegistryFiles::isUpToDate(const Registry& registry, RecordKind kind, bool encryptPasswords) const {
    const auto& stored = stored_[std::size_t(kind)];
    return stored && (kind != RecordKind::users || stored->encryptPasswords == encryptPasswords) &&
           haveSameFile(stored->registry, registry, kind) && platform::fileExists(pathOf(registry, kind));
}

bool RegistryFiles::hasLostAny(const Registry& registry) const {
    for (std::size_t i = 0; i < recordKinds; ++i) {
        const auto kind = RecordKind(i);
        const bool isInDatabase = kind == RecordKind::users && registry.useODBC;
        if (registry.isKnown(kind) && !isInDatabase && hasRecords(registry, kind) &&
            platform::fileIsAbsent(pathOf(registry, kind)))
            return true;
    }
    return false;
}
bool RegistryFiles::save(const Registry& registry, bool encryptPasswords, Errors& errors) {
    const std::size_t errorsBefore = errors.size();
    const auto lock = lockRoot(registry, "Save", errors);
    if (!lock.isHeld()) return false;
    const auto report = [&](RecordKind kind, std::string_view whyNot) {
        const std::string name(textsOf(kind).name);
        log_.logResult("Save",
                       whyNot.empty() ? "Saved " + name + "." : withCause("Unable to save " + name + ".", whyNot),
                       whyNot.empty());
        if (!whyNot.empty()) errors.push_back(textsOf(kind).notSaved);
    };
    platform::JointReplacement files(registry.accountRoot);
    std::vector<std::pair<RecordKind, platform::FileTime>> written;
    platform::Done saved;
    for (std::size_t i = 0; i < recordKinds && saved; ++i) {
        const auto kind = RecordKind(i);
        if (kind == RecordKind::users && registry.useODBC) continue;
        if (!registry.isKnown(kind)) {
            if (hasRecords(registry, kind)) report(kind, "their file could never be read");
            continue;
        }
        if (isUpToDate(registry, kind, encryptPasswords)) continue;
        SettingsFileIni tree;
        writeRecords(tree, registry, kind, {encryptPasswords});
        const auto time = files.add(textsOf(kind).file, tree.text());
        if (time)
            written.emplace_back(kind, *time);
        else
            report(kind, time.cause().text());
        saved = time.cause();
    }
    if (saved) saved = files.takePlace();
    for (const auto& [kind, time] : written) {
        stored_[std::size_t(kind)].reset();
        if (saved) {
            stamps_[std::size_t(kind)].keep(time);
            stored_[std::size_t(kind)] = {registry, encryptPasswords};
        }
        report(kind, saved.cause().text());
    }
    return errors.size() == errorsBefore;
}

bool RegistryFiles::savePasswords(const Registry& registry, bool encryptPasswords, Errors& errors) {
    const auto lock = lockRoot(registry, "Save Changed Passwords", errors);
    if (!lock.isHeld()) return false;
    const std::string path = pathOf(registry, RecordKind::users);
    stored_[std::size_t(RecordKind::users)].reset();
    FileStamp& stamp = stamps_[std::size_t(RecordKind::users)];
    SettingsFileIni tree;
    const FileStamp::Change change = stamp.loadIfChanged(path, tree);
    if (const auto read = change == FileStamp::Change::none ? tree.load(path) : stamp.whyUnreadable(); !read) {
        log_.logError("Save Changed Passwords", {}, {MessageId::usersNotLoaded, read.cause()});
        errors.push_back(MessageId::usersNotLoaded);
        return false;
    }
    log_.logResult("Save Changed Passwords", "Loaded users.", true);
    if (platform::fileIsAbsent(path)) writeRecords(tree, registry, RecordKind::users, {encryptPasswords});
    std::vector<WaitingUsers::Change> others = putPasswords(waiting_.all(), tree, encryptPasswords);
    const platform::Done saved = stamp.save(path, tree);
    if (saved) waiting_.forgetAllBut(std::move(others));
    // What somebody else wrote there is not in the registry yet.
    if (change == FileStamp::Change::changed) stamp.forget();
    log_.logResult("Save Changed Passwords", saved ? "Saved users." : "Unable to save users.", saved);
    if (!saved) errors.push_back(MessageId::usersNotSaved);
    return saved;
}

}  // namespace ovx
