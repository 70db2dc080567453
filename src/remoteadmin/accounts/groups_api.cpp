#include "remoteadmin/accounts/account_fields.h"
#include "remoteadmin/accounts/registry_edit.h"
namespace ovx {
namespace {

// clang-format off
constexpr ErrorKey groupErrors[] = {
    {MessageId::groupAlreadyExists,       "errorGroupAlreadyExists"},
    {MessageId::defaultGroupNotRenamed,   "errorGroupCannotRenameDefault"},
    {MessageId::invalidGroupName,         "errorGroupInvalidName"},
    {MessageId::invalidWebmailDomainName, "errorGroupInvalidWebmailDomain"},
};
// clang-format on

Result<Group> groupOrNew(const Accounts& accounts, std::string_view name) {
    return name.empty() ? Group() : accounts.getGroup(name);
}

}  // namespace

// clang-format off
void groupFields(Fields& field, Group& g) {
    originalKeys(field, {"originalGroup"});
    field.shown("isDefault", [&] { return g.hasName(defaultGroupName); });
    field("enableUsers",                       g.enableUsers);
    field("group",                             g.name);
    field("useMaxMailSizeKB",                  g.useMaxMailSizeKB);
    field("maxMailSizeKB",                     g.maxMailSizeKB);
    field("sendFailureOnMailTooBig",           g.sendFailureOnMailTooBig);
    field("useMaxAccountSizeKB",               g.useMaxAccountSizeKB);
    field("maxAccountSizeKB",                  g.maxAccountSizeKB);
    field("sendFailureOnAccountFull",          g.sendFailureOnAccountFull);
    field("useMaxMailSendsPerDay",             g.useMaxMailSendsPerDay);
    field("maxMailSendsPerDay",                g.maxMailSendsPerDay);
    field("useMaxMailSendsPerDayKB",           g.useMaxMailSendsPerDayKB);
    field("maxMailSendsPerDayKB",              g.maxMailSendsPerDayKB);
    field("useMaxRecipientsPerDay",            g.useMaxRecipientsPerDay);
    field("maxRecipientsPerDay",               g.maxRecipientsPerDay);
    field("maxAddressBookEntries",             g.maxAddressBookEntries);
    field("maxPOP3Retrs",                      g.maxPOP3Retrs);
    field("maxBlockListEntries",               g.maxBlockListEntries);
    field("maxCustomFilters",                  g.maxCustomFilters);
    field("maxRedirectionEntries",             g.maxRedirectionEntries);
    field("enableAccountLogs",                 g.enableAccountLogs);
    field("allowMailRecv",                     g.allowMailRecv);
    field("allowSMTPAuth",                     g.allowSMTPAuth);
    field("allowPOP3",                         g.allowPOP3);
    field("allowIMAP4",                        g.allowIMAP4);
    field("allowAutoResponses",                g.allowAutoResponses);
    field("allowOwnName",                      g.allowOwnName);
    field("allowWebmail",                      g.allowWebMail);
    field("useOnlySecureLogin",                g.useOnlySecureLogin);
    field("allowWebMailSendToExternal",        g.allowWebMailSendToExternal);
    field("allowPOP3RetrWebMailEdit",          g.allowPOP3RetrWebMailEdit);
    field("allowAutoResponseWebMailEdit",      g.allowAutoResponseWebMailEdit);
    field("allowAddressBookWebMailEdit",       g.allowAddressBookWebMailEdit);
    field("allowPasswordWebMailEdit",          g.allowPasswordWebMailEdit);
    field("allowFiltersWebMailEdit",           g.allowFiltersWebMailEdit);
    field("allowFromAddressWebMailEdit",       g.allowFromAddressWebMailEdit);
    field("allowRedirectionWebMailEdit",       g.allowRedirectionWebMailEdit);
    field("allowFileStoreWebMailEdit",         g.allowFileStoreWebMailEdit);
    field("allowPOP3RetrPOP3LoginTrigger",     g.allowPOP3RetrPOP3LoginTrigger);
    field("allowPOP3RetrIMAP4LoginTrigger",    g.allowPOP3RetrIMAP4LoginTrigger);
    field("allowPOP3RetrWebMailLoginTrigger",  g.allowPOP3RetrWebMailLoginTrigger);
    field("allowPOP3RetrWebMailManualTrigger", g.allowPOP3RetrWebMailManualTrigger);
    field("useDefaultDirs",                    g.useDefaultDirs);
    field("defaultDirs",                       g.defaultDirs);
    field("usePermanentDirs",                  g.usePermanentDirs);
    field("permanentDirs",                     g.permanentDirs);
    field("useSharedAddressBooks",             g.useSharedAddressBooks);
    field.texts("sharedAddressBooks",          g.sharedAddressBooks);
}
// clang-format on

BaseVM getGroup(RAApi& api) {
    const std::string name = api.query("group");
    const Result<Group> group = groupOrNew(api.accounts(), name);
    if (!group) return makeErrorResponse(RegistryEdit::loadFailed);
    if (!name.empty()) api.shown().show(*group, name);
    return makeResponseWith(fieldsToJson(*group, groupFields));
}

BaseVM postGroup(RAApi& api) {
    RegistryEdit edit(api);
    if (!edit.begin("Save Group")) return edit.refusal();
    const std::string original = api.form().getField("originalGroup");
    Result<Group> group = groupOrNew(api.accounts(), original);
    if (!edit.acceptLoaded(group.status(), "Update Group", original)) return edit.refusal();
    const Status read =
        edit.takeChanges(*group, original, [&](Group& made) { return fieldsFromForm(api.form(), made, groupFields); });
    return edit.finishSave(read ? edit.session().saveGroup(original, *group) : AccountChange::refuse(read), "Group",
                           original.empty(), group->name.str(), groupErrors);
}

BaseVM postGroupsDelete(RAApi& api) {
    constexpr std::string_view action = "Delete Groups", step = "Delete Group";
    RegistryEdit edit(api);
    std::vector<std::string> names;
    if (!edit.begin(action) || !edit.takeNames(action, RecordKind::groups, names)) return edit.refusal();
    const std::string target = groupOrDefault(api.form().getField("moveUsersToGroup"));
    std::erase_if(names, [](const std::string& name) { return equalsNoCase(name, defaultGroupName); });
    for (const std::string& name : names)
        if (equalsNoCase(name, target)) return edit.refuse(step, name, MessageId::groupDoesNotExist);
    for (const std::string& name : names) {
        if (!edit.accept(edit.session().moveUsersToGroup(name, target), step, name) ||
            !edit.accept(edit.session().deleteGroup(name), step, name))
            return edit.refusal();
    }
    return edit.end(action) ? edit.succeed(action) : edit.refusal();
}

}  // namespace ovx
