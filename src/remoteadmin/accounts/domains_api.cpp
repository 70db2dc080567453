#include "remoteadmin/accounts/account_fields.h"
#include "remoteadmin/accounts/registry_edit.h"
namespace ovx {
namespace {

void domainFolders(Fields& field, std::string_view key, Domain& d) {
    pathField(field, key, d.dirs.join(), MessageId::noDomainDirectory, [&](const std::string& text) {
        ExtensionList folders;
        folders.addFromText(text, ';', true);
        d.setDirs(folders);
    });
}
void negated(Fields& field, std::string_view key, bool& flag) {
    bool opposite = !flag;
    field(key, opposite);
    flag = !opposite;
}

// clang-format off
constexpr ErrorKey domainErrors[] = {
    {MessageId::domainAlreadyExists,         "errorDomainAlreadyExists"},
    {MessageId::invalidDomainName,           "errorDomainInvalidName"},
    {MessageId::noDomainDirectory,           "errorDomainNoDir"},
    {MessageId::invalidConversionDomain,     "errorDomainInvalidConvertDomain"},
    {MessageId::invalidConversionAddress,    "errorDomainInvalidConvertAddress"},
    {MessageId::invalidCatchAllUser,         "errorDomainInvalidCatchallUser"},
    {MessageId::invalidDomainAdminUser,      "errorDomainInvalidDomainAdmins"},
    {MessageId::invalidMultiDomainAdminList, "errorDomainInvalidMultiDomainAdmin"},
    {MessageId::invalidDomainAdminGroup,     "errorDomainInvalidDomainAdminGroup"},
    {MessageId::invalidBackupUserListFile,   "errorDomainNoBackupUsersFile"},
    {MessageId::domainModeAllowsNoUsers,     "errorDomainHasAccounts"},
    {MessageId::userExistsAsAlias,           "errorDomainHasAliases"},
    {MessageId::mailingListExistsAsAlias,    "errorDomainHasAliases"},
    {MessageId::aliasExistsForAnotherUser,   "errorDomainHasAliases"},
};
// clang-format on

Result<Domain> domainOrNew(const Accounts& accounts, std::string_view name) {
    return name.empty() ? initNewDomain(accounts, {}) : accounts.getDomain(name);
}

}  // namespace

// clang-format off
void domainFields(Fields& field, Domain& d) {
    originalKeys(field, {"originalDomain"});
    field("isEnabled",                d.enabled);
    field("domain",                   d.name);
    field.choice("mode", d.mode, {"standard", "alias", "backup"});
    domainFolders(field, "domainDir", d);
    field("useMaxUsers",              d.useMaxUsers);
    field("maxUsers",                 d.maxUsers);
    field("useMaxMailingLists",       d.useMaxMailingLists);
    field("maxMailingLists",          d.maxMailingLists);
    field("useMaxAliasesPerUser",     d.useMaxAliasesPerUser);
    field("maxAliasesPerUser",        d.maxAliasesPerUser);
    field("useCatchallUser",          d.useCatchAllUser);
    field("catchallUser",             d.catchAllUser);
    negated(field, "doNotRelay", d.relayMails);
    field("useDomainAdmins",          d.useDomainAdmins);
    field.texts("domainAdmins",       d.domainAdmins, ListForm::jsonText);
    field("useMultiDomainAdmin",      d.useMultiDomainAdmin);
    field.texts("multiDomainAdmin",   d.multiDomainAdmin, ListForm::jsonText);
    field("useDomainAdminPutInGroup", d.useDomainAdminPutInGroup);
    field("domainAdminPutInGroup",    d.domainAdminPutInGroup);
    field("useConvertDomain",         d.useConvertDomain);
    field("convertAddress",           d.convertAddress);
    field("convertDomain",            d.convertDomain);
    field("useBackupAllowUsers",      d.useBackupAllowUsers);
    field("backupAllowUsersFile",     d.backupAllowUsersFile);
}
// clang-format on

BaseVM getDomain(RAApi& api) {
    const std::string name = api.query("domain");
    const Result<Domain> domain = domainOrNew(api.accounts(), name);
    if (domain) {
        if (!name.empty()) api.shown().show(*domain, name);
        return makeResponseWith(fieldsToJson(*domain, domainFields));
    }
    api.log().logError("Edit Domain", name, domain.status());
    return makeErrorResponse(RegistryEdit::loadFailed);
}

BaseVM postDomain(RAApi& api) {
    RegistryEdit edit(api);
    if (!edit.begin("Save Domain")) return edit.refusal();
    const std::string original = api.form().getField("originalDomain");
    Result<Domain> domain = domainOrNew(api.accounts(), original);
    if (!edit.acceptLoaded(domain.status(), "Update Domain", original)) return edit.refusal();
    const Status read = edit.takeChanges(*domain, original,
                                         [&](Domain& made) { return fieldsFromForm(api.form(), made, domainFields); });
    const AccountChange saved = read ? edit.session().saveDomain(original, *domain) : AccountChange::refuse(read);
    return edit.finishSave(saved, "Domain", original.empty(), domain->name.str(), domainErrors);
}

BaseVM postDomainsDelete(RAApi& api) {
    constexpr std::string_view action = "Delete Domains";
    RegistryEdit edit(api);
    std::vector<std::string> names;
    if (!edit.begin(action) || !edit.takeNames(action, RecordKind::domains, names)) return edit.refusal();
    const AccountChange deleted = edit.session().deleteDomains(names, api.form().isFieldTrue("deleteFiles"));
    if (deleted.warning) {
        for (const std::string& name : names) api.log().logError("Delete Domain", name, *deleted.warning);
        return edit.refusal();
    }
    return edit.accept(deleted, action, {}) && edit.end(action) ? edit.succeed(action) : edit.refusal();
}

}  // namespace ovx
