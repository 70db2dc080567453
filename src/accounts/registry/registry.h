#pragma once
#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/account_change.h"
#include "accounts/name_changes.h"
#include "accounts/reception.h"
#include "accounts/registry/aliases.h"
#include "accounts/registry/allowed_users.h"
#include "accounts/registry/former_names.h"
#include "accounts/registry/named_list.h"
#include "records/accounts/account_records.h"
#include "records/accounts/mailing_list_settings.h"
#include "records/store/address_book.h"
namespace ovx {
class FolderIndex;

// A domain with all that hangs off it.
struct RegistryDomain {
    std::shared_ptr<const Domain> settings = std::make_shared<const Domain>();
    NamedList<User> users;
    NamedList<MailingListSettings> mailingLists;
    std::shared_ptr<const AllowedUsers> allowedUsers;  // null for most domains

    const Domain* operator->() const { return settings.get(); }
    RecordKey key() const { return settings->name.str(); }
    bool lacksAllowedUsers() const {  // their list could never be read
        return settings->usesBackupAllowList() && settings->namesRecipients() && !allowedUsers;
    }
    // Nobody can say whom there is in it: that is not "nobody".
    bool hasUnknownRecipients() const {
        return settings->enabled && (!settings->namesRecipients() || lacksAllowedUsers());
    }
};

// Sections of a registry file that could not be taken over as they stand. Every save writes them back unchanged, until
// their domain or name is deleted, or the record that was made of them is changed.
struct KeptSections {
    std::string domain, name;
    std::vector<std::string> texts;
    bool standForRecord = false;  // the registry has the record, without what it could not use
    RecordKey key() const { return {domain, name}; }
    bool operator==(const KeptSections&) const = default;
};

// One state of the whole registry. The state in force never changes: whoever changes something makes a working copy,
// which costs next to nothing, and puts it in its place. Pointers that it hands out live as long as it does.
class Registry {
public:
    Registry();  // with the default group alone

    // As in force when the registry was loaded.
    std::string accountRoot;
    bool useOnlyEmailLogin = false;  // a login is an address, never a bare user name
    bool useODBC = false;            // users live in the database
    bool lacksUsers = false;         // which has lost some, perhaps for a moment: they are here still

    NamedList<RegistryDomain> domains;
    NamedList<Group> groups;  // the default group is always there
    NamedList<SharedAddressBook> sharedAddressBooks;
    Aliases aliases;
    FormerNames formerNames;

    // What could never be read is unknown, not empty, and its file is not written.
    bool isKnown(RecordKind kind) const { return known_[std::size_t(kind)]; }
    bool isWhollyKnown() const;
    void setKnown(RecordKind kind, bool known) { known_[std::size_t(kind)] = known; }
    const NamedList<KeptSections>& keptOf(RecordKind kind) const { return kept_[std::size_t(kind)]; }
    void keepSection(RecordKind kind, const RecordKey& key, const SettingsFileIni& section, bool standsForRecord);
    void forgetKept(RecordKind kind, const RecordKey& key) { kept_[std::size_t(kind)].remove(key); }
    void forgetAllKept(RecordKind kind) { kept_[std::size_t(kind)].clear(); }

    // --- Look-ups; null when there is none ---
    const RegistryDomain* findDomain(std::string_view name) const { return domains.find(name); }
    const User* findUser(std::string_view user, std::string_view domain) const;
    bool isNameFree(std::string_view name, std::string_view domain) const;  // no user, list or alias has it
    // Whether there is one to delete, or a section that could not be taken over.
    bool contains(RecordKind kind, const RecordKey& key) const;
    const MailingListSettings* findMailingList(std::string_view name, std::string_view domain) const;
    const Group* findGroup(std::string_view name) const { return groups.find(name); }
    const Group& groupOf(const User& user) const;  // the default group when its own does not exist
    // Whether new users and lists can come there: not into an alias or a backup, which has nobody here.
    bool mayTakeAccounts(std::string_view domain) const;
    Status canAddUser(std::string_view domain) const;  // also whether it has room for one more
    Status canAddMailingList(std::string_view domain) const;
    // A user, a list or an alias: whether a record of another kind has the address.
    AccountChange canHaveName(RecordKind kind, std::string_view name, std::string_view domain) const;
    std::size_t countUsers() const;
    std::size_t countMailingLists() const;
    FolderIndex& folderIndex() const { return *folderIndex_; }  // ask through accounts/registry/record_files.h
    // For walks by number, in sorted order.
    std::size_t indexedDomainCount() const { return domains.size(); }
    const RegistryDomain& indexedDomain(std::size_t i) const { return domains[i]; }
    const User& indexedUser(std::size_t domain, std::size_t i) const { return domains[domain].users[i]; }
    const MailingListSettings& indexedMailingList(std::size_t domain, std::size_t i) const {
        return domains[domain].mailingLists[i];
    }

    // --- Where an address leads ---
    bool isUsable(const User& user, const RegistryDomain& domain) const;
    static bool isUsable(const MailingListSettings& list, const RegistryDomain& domain);

    struct Destination {
        std::string user, domainName;  // the address, as domains converted it on the way
        bool converted = false;
        const RegistryDomain* domain = nullptr;  // null: nobody here. Without user and list: backed up
        const User* localUser = nullptr;
        const MailingListSettings* mailingList = nullptr;
        bool isCaught = false;           // it is nobody's: this is who catches the rest
        bool isGathered = false;         // that, or one address gets all mail of the domain, whoever it is for
        std::string gatheredFor = {};    // in the latter case, by his own domain
        bool isSwitchedOff = false;      // somebody on the way is known, but nobody may use him now
        Reach reach = Reach::elsewhere;  // for mail
        explicit operator bool() const { return domain != nullptr; }
        std::string isFor() const { return gatheredFor.empty() ? joinAddress(user, domainName) : gatheredFor; }
        std::string ownAddress() const {  // the account's or the list's, by whatever name it was found
            return joinAddress((localUser ? localUser->name : mailingList->name).str(), (*domain)->name.str());
        }
    };
    Destination resolveAddress(std::string_view user, std::string_view domain) const;
    // The same for mail: a user whose group receives none is switched off.
    Destination resolveRecipient(std::string_view user, std::string_view domain) const;
    // For a mail that was written at that time (UTC): whoever has another name since gets it, and `address` says so. Of
    // somebody who was deleted since it is as of a name that nobody has.
    Destination resolveWritten(EmailAddress& address, platform::FileTime writtenAt) const;
    bool namesAny(const NameChanges& changes) const;  // whether a record does
    bool isStandardLocalDomain(std::string_view name) const;
    std::vector<EmailAddress> collectAddressesOf(std::string_view user, std::string_view domain) const;
    bool speaksFor(const EmailAddress& account, const EmailAddress& address) const;
    bool isAdministrator(const EmailAddress& name) const;  // of its domain, whether somebody is called so or not
    // Whose a domain is, in one word: whoever administers a domain can make any number of accounts there, and in those
    // that are linked with it. So what many share counts by customers. Linked domains are one customer's; but whoever
    // administers everybody is the provider, and his are only those that nobody else administers. Empty where there is
    // but one customer: he shares with nobody.
    std::string customerOf(std::string_view domain) const;

    // --- Changes, for a working copy ---
    // Each checks the record and its name against all others and enters it, in the place of the old one when there are
    // old names. A refusal changes nothing.
    AccountChange validateDomain(std::string_view oldName, const Domain& domain);
    AccountChange validateGroup(std::string_view oldName, const Group& group);
    AccountChange validateSharedAddressBook(std::string_view oldName, const SharedAddressBook& book);
    AccountChange validateMailingList(std::string_view oldName, std::string_view oldDomain, std::string_view domain,
                                      const MailingListSettings& list);
    AccountChange validateUser(std::string_view oldUser, std::string_view oldDomain, std::string_view domain,
                               const User& user, const std::vector<EmailAddress>& aliases);
    // Before that: whoever administers the domain gives these names to his own people. Those that accounts of another
    // customer have as aliases there are free then; the answer is for the log.
    std::vector<std::string> takeAliasesFromOthers(std::string_view domain, const std::vector<EmailAddress>& names);

    // Whoever names a record that is renamed, moves or goes follows it: accounts/references.h says how.
    void rename(const NameChange& renaming);  // there is one of the old name and none of the new one
    // With all that hangs off them; never the default group.
    void remove(RecordKind kind, const std::vector<std::string>& names, std::string_view domain = {});
    void moveGroupUsers(std::string_view fromGroup, std::string_view toGroup);
    // Takes a change back that led from one state to another, and perhaps renamed a record. What others did to the same
    // records since then stays. Answers whether a record has its old name again.
    bool takeBack(const Registry& before, Registry after, const std::optional<NameChange>& renaming);

    // Enter a record without a question. The domain of a user or list exists.
    void putDomain(const Domain& domain);  // one that is there keeps its users and lists
    void putUser(std::string_view domain, const User& user);
    void putMailingList(std::string_view domain, const MailingListSettings& list);
    void forgetUsers();  // they are unknown from now on
    void provideDefaultGroup();
    // Reads the users that a backup domain accepts, when their file changed. When it cannot be read, the list
    // stays as it was.
    platform::Done loadAllowedUsers(std::string_view domain);

private:
    bool followAlias(Destination& address) const;
    bool lookUpStandard(Destination& address) const;
    Reach reachOf(const Destination& address) const;
    AccountChange checkUserAliases(std::string_view oldUser, std::string_view oldDomain, std::string_view domain,
                                   const User& user, const std::vector<EmailAddress>& aliases) const;
    AccountChange checkDomainRenaming(std::string_view oldName, std::string_view newName) const;
    bool canRename(const NameChange& renaming) const;
    void takeOut(RecordKind kind, const RecordKey& key);
    void follow(const NameChanges& changes);
    void takeBackDomain(const RegistryDomain* before, const RegistryDomain* after);
    void takeBackAliases(const Aliases& before, const Aliases& after);
    void takeBackKept(RecordKind kind, const Registry& before, const Registry& after);
    bool hasSameRecord(RecordKind kind, const RecordKey& key, const Registry& other) const;
    void forgetKeptOfDomain(std::string_view domain);
    void forgetKeptAliasesOf(std::string_view user, std::string_view domain);
    void moveKeptToDomain(std::string_view oldDomain, std::string_view newDomain);

    std::array<NamedList<KeptSections>, recordKinds> kept_;
    std::array<bool, recordKinds> known_{};
    std::shared_ptr<FolderIndex> folderIndex_;
};

// Calls `take(domain, was, is)` for each user whose record is another one; one of the two may be null. What both states
// share costs no look at it.
template <class Take>
void eachChangedUser(const Registry& before, const Registry& after, Take&& take) {
    NamedList<RegistryDomain>::eachDifference(
        before.domains, after.domains, [&](const RegistryDomain* b, const RegistryDomain* a) {
            static const RegistryDomain none;
            const std::string& domain = (a ? a : b)->settings->name;
            NamedList<User>::eachDifference((b ? b : &none)->users, (a ? a : &none)->users,
                                            [&](const User* was, const User* is) { take(domain, was, is); });
        });
}

}  // namespace ovx
