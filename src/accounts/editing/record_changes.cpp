#include "accounts/accounts_state.h"
#include "accounts/edit_session.h"
#include "accounts/lists/mailing_list.h"
#include "accounts/registry/record_files.h"
#include "accounts/user_edit.h"

// How administrators make domains, groups, shared address books and mailing lists, and change them.
namespace ovx {
namespace {
constexpr auto refuse = AccountChange::refuse;

std::optional<NameChange> renamingOf(RecordKind kind, std::string_view oldName, const std::string& name) {
    if (oldName.empty() || equalsNoCase(oldName, name)) return {};
    return NameChange{kind, {}, std::string(oldName), {}, name};
}

// What is offered before a domain has a name does not fit it.
void chooseDomainFolder(const Registry& registry, Domain& domain) {
    const std::string& root = registry.accountRoot;
    const std::string folder = getDomainFolder(registry, domain.name.str());
    if (domain.dirs.empty() || equalsNoCase(domain.dirs.join(), root)) domain.setDirs(ExtensionList(folder));
    if (domain.backupAllowUsersFile.empty() || equalsNoCase(domain.backupAllowUsersFile, root + "backupuserlist.txt"))
        domain.backupAllowUsersFile = folder + "backupuserlist.txt";
}

void takeBackMembers(const Registry& registry, const MailingList& former, bool hadFile,
                     const MailingListMembers& saved) {
    const std::string& file = former.settings.file;
    MailingList now(former.settings);
    if (!hadFile && findListOfFile(registry, file).empty()) {
        (void)platform::removeFile(file);
    } else if (now.loadState()) {
        now.applyMemberChanges(saved, former.getMembers());
        (void)now.saveEditedState();
    }
}
}  // namespace

Status canAddUser(const Accounts& accounts, std::string_view domain) {
    return accounts.getRegistry()->canAddUser(domain);
}
Status canAddMailingList(const Accounts& accounts, std::string_view domain) {
    return accounts.getRegistry()->canAddMailingList(domain);
}
std::vector<MessageId> getDomainWarnings(const Accounts& accounts, const Domain& domain) {
    const auto registry = accounts.getRegistry();
    const std::string &name = domain.name, &catchAll = domain.catchAllUser;
    if (!domain.enabled || !domain.isStandard() || !domain.useCatchAllUser || registry->findUser(catchAll, name) ||
        registry->findMailingList(catchAll, name))
        return {};
    return {MessageId::catchAllUserDoesNotExist};
}

Domain initNewDomain(const Accounts& accounts, std::string_view name) {
    Domain domain;
    domain.enabled = true;
    domain.name = name;
    if (!name.empty()) chooseDomainFolder(*accounts.getRegistry(), domain);
    return domain;
}
MailingList initNewMailingList(const Accounts& accounts, std::string_view name, std::string_view domain) {
    MailingListSettings list;
    list.enabled = true;
    list.name = name;
    list.triggerText = "";      // it takes all mail, until somebody wants less
    list.useSMTPSender = true;  // strict servers take no mail without a sender for several people
    const auto registry = accounts.getRegistry();
    if (const RegistryDomain* found = registry->findDomain(domain))
        list.file = allocateListFileName(*registry, *found->settings, name);
    return MailingList(std::move(list));
}

AccountChange EditSession::saveDomain(std::string_view oldName, const Domain& given) {
    Domain domain = given;
    const std::string& name = domain.name;
    const auto renaming = renamingOf(RecordKind::domains, oldName, name);
    const UserSource::Turn turn(state_.userSource);
    AccountChange made = state_.writer.change(*changes_, renaming, [&](Registry& next) {
        if (oldName.empty()) chooseDomainFolder(next, domain);
        AccountChange entered = next.validateDomain(oldName, domain);
        if (const auto read = entered ? next.loadAllowedUsers(name) : platform::Done(); !read)
            state_.log.logResult("Update Domain", name + ": Unable to load backup allowed user list.", read);
        return entered;
    });
    if (renaming)
        turn.follow(made, "Update Domain", "Update records",
                    [&](ODBCAccess& access) { return access.renameDomain(oldName, name); });
    if (made && renaming) followElsewhere(*renaming);
    return state_.reportSave("Domain", std::string(oldName), name, std::move(made));
}

AccountChange EditSession::saveGroup(std::string_view oldName, const Group& group) {
    const std::string& name = group.name;
    const auto renaming = renamingOf(RecordKind::groups, oldName, name);
    const UserSource::Turn turn(state_.userSource);
    AccountChange made =
        state_.writer.change(*changes_, renaming, [&](Registry& next) { return next.validateGroup(oldName, group); });
    if (renaming)
        turn.follow(made, "Update Group", "Update records",
                    [&](ODBCAccess& access) { return access.moveGroupUsers(oldName, name); });
    if (made && renaming) followElsewhere(*renaming);
    return state_.reportSave("Group", std::string(oldName), name, std::move(made));
}

AccountChange EditSession::moveUsersToGroup(std::string_view fromGroup, std::string_view toGroup) {
    const std::string action = "Update Users To Group",
                      details = "From=" + std::string(fromGroup) + ", To=" + std::string(toGroup);
    const UserSource::Turn turn(state_.userSource);
    AccountChange made = state_.writer.change(*changes_, {}, [&](Registry& next) {
        if (!toGroup.empty() && !next.findGroup(toGroup)) return refuse(MessageId::groupDoesNotExist, {});
        next.moveGroupUsers(fromGroup, toGroup);
        return AccountChange();
    });
    if (fromGroup != toGroup)
        turn.follow(made, action, "Update records",
                    [&](ODBCAccess& access) { return access.moveGroupUsers(fromGroup, toGroup); });
    return state_.report(action, details, std::move(made));
}

AccountChange EditSession::saveSharedAddressBook(std::string_view oldName, const SharedAddressBook& book) {
    const auto renaming = renamingOf(RecordKind::sharedAddressBooks, oldName, book.name);
    AccountChange made = state_.writer.change(
        *changes_, renaming, [&](Registry& next) { return next.validateSharedAddressBook(oldName, book); });
    if (made && renaming) followElsewhere(*renaming);
    return state_.reportSave("Shared Address Book", std::string(oldName), book.name, std::move(made));
}

AccountChange EditSession::addMailingList(std::string_view domain, MailingList& list) {
    if (list.settings.file.empty())
        list.settings.file = initNewMailingList(accounts_, list.settings.name.str(), domain).settings.file;
    return saveMailingList({}, {}, domain, list);
}
AccountChange EditSession::saveMailingList(std::string_view oldName, std::string_view oldDomain,
                                           std::string_view domain, MailingList& list) {
    const MailingListSettings& settings = list.settings;
    const std::string &name = settings.name, &file = settings.file;
    const bool isNew = oldName.empty() && oldDomain.empty();
    std::optional<NameChange> renaming;
    if (!isNew && (!equalsNoCase(oldName, name) || !equalsNoCase(oldDomain, domain)))
        renaming = NameChange{RecordKind::mailingLists, std::string(oldDomain), std::string(oldName),
                              std::string(domain), name};

    std::optional<NamedTurns::Hold> hold(std::in_place, state_.listTurns, file);  // mail for the list waits
    MailingList former(settings);
    const bool hadFile = !platform::fileIsAbsent(file);
    const bool isServers = accounts_.getServerPlaces().kindOf(file) == ServerPlaces::Kind::own;
    std::vector<std::string> taken;
    AccountChange made = state_.writer.change(*changes_, renaming, [&](Registry& next) {
        if (!next.findDomain(domain)) return refuse(MessageId::domainDoesNotExist, {});
        if (file.empty()) return refuse(settings.validate().error(), {});  // perhaps for want of a proper name
        if (isServers) return refuse(MessageId::noMailingListFile, {});
        const auto* before = next.findMailingList(oldName, oldDomain);
        const std::string other = findListOfFile(next, file, {isNew ? domain : oldDomain, isNew ? name : oldName});
        if (!other.empty() && !(before && before->file == settings.file))
            return refuse(MessageId::noMailingListFile, "In mailing list: " + other);
        taken = next.takeAliasesFromOthers(domain, {EmailAddress(joinAddress(name, domain))});
        AccountChange entered = next.validateMailingList(oldName, oldDomain, domain, settings);
        if (!entered) return entered;
        const platform::Done read = former.loadState();
        entered.status = statusOf(read ? list.saveEditedState() : read, MessageId::mailingListsNotSaved);
        return entered;
    });
    if (made) {
        state_.reportTaken(taken);
        changes_->takeBackOthers.push_back([this, former, hadFile, saved = list.getMembers()] {
            const NamedTurns::Hold again(state_.listTurns, former.settings.file.str());
            takeBackMembers(*state_.get(), former, hadFile, saved);
        });
    }
    hold.reset();
    if (made && renaming) followElsewhere(*renaming);
    return state_.reportSave("Mailing List", isNew ? std::string() : joinAddress(oldName, oldDomain),
                             joinAddress(name, domain), std::move(made));
}

}  // namespace ovx
