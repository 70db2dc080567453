#include <algorithm>

#include "accounts/lists/mailing_list.h"
#include "accounts/server_places.h"
#include "core/text/strings.h"
#include "remoteadmin/accounts/account_fields.h"
#include "remoteadmin/accounts/registry_edit.h"
namespace ovx {
namespace {

void memberNames(Fields& field, std::string_view key, SortedNames& names) {
    field.texts(key, names, ListForm::jsonText, [&](const std::vector<std::string>& posted) {
        names.clear();
        for (const std::string& name : posted)
            if (!name.empty()) names.put(std::string(truncateString(name, 100)));
    });
}

// A form may have a single one in place of the list. No more are added than the list may have members.
void notifyAddresses(Fields& field, MailingListSettings& s) {
    std::string single;
    field.posted("notifyAddress", [&](const PostedValue& address) { single = address.text(); });
    field.texts("notifyAddresses", s.notifyAddresses.items, ListForm::jsonText, [&](std::vector<std::string> posted) {
        if (posted.empty()) posted.push_back(single);
        const std::vector<EmailAddress> stored = std::exchange(s.notifyAddresses.items, {});
        for (const std::string& address : posted) {
            const bool isStored = address.empty() || std::ranges::count(stored, EmailAddress(address)) > 0;
            if (!isStored &&
                s.notifyAddresses.items.size() >= std::min<std::size_t>(s.maxAddresses, s.notifyAddresses.most))
                return refuseExcess("notifyAddresses", address);
            if (!s.notifyAddresses.add(address) && !isStored) return refuseEntry("notifyAddresses", address);
        }
        return Status();
    });
}

// clang-format off
constexpr ErrorKey listErrors[] = {
    {MessageId::maxMailingListsReached,     "errorMailingListMaxReachedForDomain"},
    {MessageId::mailingListAlreadyExists,   "errorMailingListAlreadyExists"},
    {MessageId::mailingListExistsAsUser,    "errorMailingListAlreadyExistsAsUser"},
    {MessageId::mailingListExistsAsAlias,   "errorMailingListAlreadyExistsAsAlias"},
    {MessageId::domainDoesNotExist,         "errorMailingListNoneExistsDomain"},
    {MessageId::domainModeAllowsNoUsers,    "errorMailingListNoneExistsDomain"},
    {MessageId::invalidMailingListUserName, "errorMailingListInvalidName"},
    {MessageId::noMailingListFile,          "errorMailingListInvalidFile"},
    {MessageId::noTriggerText,              "errorMailingListNoTrigger"},
    {MessageId::maxTriggersPerDayIsZero,    "errorMailingListMaxTriggersPerDay"},
    {MessageId::noAutoRemoveSubject,        "errorMailingListNoRemoveSubject"},
    {MessageId::invalidAutoNotifyAddress,   "errorMailingListInvalidNotifyAddress"},
    {MessageId::invalidTriggerReplyTo,      "errorMailingListInvalidTriggerReplyTo"},
    {MessageId::invalidTriggerFrom,         "errorMailingListInvalidTriggerFrom"},
};
// clang-format on

Result<MailingList> listOrNew(const Accounts& accounts, std::string_view name, std::string_view domain) {
    return name.empty() ? initNewMailingList(accounts, {}, domain) : accounts.getMailingList(name, domain);
}

}  // namespace

// clang-format off
void mailingListFields(Fields& field, MailingList& list) {
    MailingListSettings& s = list.settings;
    originalKeys(field, {"originalUser", "originalDomain"});
    field.shown("domain", [] { return ""; });  // the endpoint knows it
    field("isEnabled",                    s.enabled);
    field("user",                         s.name);
    field("triggerText",                  s.triggerText);
    field("useOnlyMembersCanTrigger",     s.useOnlyMembersCanTrigger);
    field("maxTriggersPerDay",            s.maxTriggersPerDay);
    field("useTriggeredReplyTo",          s.useTriggeredReplyTo);
    field("triggeredReplyTo",             s.triggeredReplyTo);
    field("useTriggeredFrom",             s.useTriggeredFrom);
    field("triggeredFrom",                s.triggeredFrom);
    field("useSMTPSender",                s.useSMTPSender);
    pathField(field, "filePath", s.file, MessageId::noMailingListFile, [&](const std::string& file) { s.file = file; });
    addressesField(field, "addresses",    list.editMembers().addresses);
    memberNames(field, "groups",          list.editMembers().groups);
    memberNames(field, "domains",         list.editMembers().domains);

    field("allowAutoAdd",                 s.allowAutoAdd);
    field("useAutoAddSubject",            s.useAutoAddSubject);
    field("autoAddSubject",               s.autoAddSubject);
    field("maxAddresses",                 s.maxAddresses);
    field("maxAddressesPerIPPerDay",      s.maxAddressesPerIPPerDay);
    field("maxAddressesPerDay",           s.maxAddressesPerDay);
    field("sendAddedMessage",             s.sendAddedMessage);
    field("addedMessageSubject",          s.addedMessageSubject);
    field("addedMessageBodyIsFilePath",   s.addedMessageBodyIsFilePath);
    field("addedMessageBodyFilePath",     s.addedMessageBodyFilePath);
    field("addedMessageBody", s.addedMessageBody);

    field("allowAutoRemove",              s.allowAutoRemove);
    field("autoRemoveSubject",            s.autoRemoveSubject);
    field("sendRemovedMessage",           s.sendRemovedMessage);
    field("removedMessageSubject",        s.removedMessageSubject);
    field("removedMessageBodyIsFilePath", s.removedMessageBodyIsFilePath);
    field("removedMessageBodyFilePath",   s.removedMessageBodyFilePath);
    field("removedMessageBody", s.removedMessageBody);

    field("useNotifyAddress",             s.useNotifyAddress);
    field("notifyOnAdd",                  s.notifyOnAdd);
    field("notifyOnAddFail",              s.notifyOnAddFail);
    field("notifyOnRemove",               s.notifyOnRemove);
    field("notifyOnTrigger",              s.notifyOnTrigger);
    field("notifyOnTriggerFail",          s.notifyOnTriggerFail);
    field("notifySubject",                s.notifySubject);
    field("notifyBodyIsFilePath",         s.notifyBodyIsFilePath);
    field("notifyBodyFilePath",           s.notifyBodyFilePath);
    field("notifyBody", s.notifyBody);
    notifyAddresses(field, s);
}
// clang-format on

BaseVM getMailingList(RAApi& api) {
    const std::string domain = api.query("domain"), name = api.query("mailinglist");
    Result<MailingList> list = listOrNew(api.accounts(), name, domain);
    if (!list) return makeErrorResponse(RegistryEdit::loadFailed);
    if (!name.empty()) {
        MailingList shown(list->settings);  // it keeps the members once
        shown.editMembers() = list->getMembers();
        api.shown().show(std::move(shown), joinAddress(name, domain));
    }
    BaseVM reply = makeResponseWith(fieldsToJson(std::move(*list), mailingListFields));
    reply.data["domain"] = domain;
    return reply;
}

BaseVM postMailingList(RAApi& api) {
    RegistryEdit edit(api);
    if (!edit.begin("Save Mailing List")) return edit.refusal();
    Accounts& accounts = api.accounts();
    const POSTReader form = api.form();
    const std::string domain = form.getField("domain"), original = form.getField("originalUser"),
                      originalDomain = form.getField("originalDomain");
    // A form moves no list: this one would take the place of its namesake in the other domain.
    const bool isOfOtherDomain = !originalDomain.empty() && !equalsNoCase(originalDomain, domain);
    Result<MailingList> list =
        isOfOtherDomain ? MessageId::mailingListDoesNotExist : listOrNew(accounts, original, domain);
    if (!edit.acceptLoaded(list.status(), "Update Mailing List", joinAddress(original, domain))) return edit.refusal();

    const std::string formerFile = list->settings.file;
    const Status read = edit.takeChanges(*list, joinAddress(original, domain), [&](MailingList& made) {
        const Status taken = fieldsFromForm(form, made, mailingListFields, Absent::clears);
        if (original.empty() && !form.hasField("useSMTPSender")) made.settings.useSMTPSender = true;
        return taken;
    });
    const auto save = [&] {
        if (!read) return AccountChange::refuse(read);
        const std::string& file = list->settings.file;
        if (!file.empty() && (formerFile.empty() || realPathOf(file) != realPathOf(formerFile)) &&
            accounts.getServerPlaces().include(file))
            return AccountChange::refuse(MessageId::noMailingListFile);
        return original.empty() ? edit.session().addMailingList(domain, *list)
                                : edit.session().saveMailingList(original, domain, domain, *list);
    };
    const AccountChange saved = save();
    const std::string address = joinAddress(list->settings.name.str(), domain);
    return edit.finishSave(saved, "Mailing List", original.empty(), address, listErrors);
}

BaseVM postMailingListsDelete(RAApi& api) {
    return deleteFromDomain(api, "Delete Mailing Lists", RecordKind::mailingLists, &EditSession::deleteMailingLists);
}

BaseVM postMailingListsMove(RAApi& api) {
    constexpr std::string_view action = "Move Mailing Lists";
    const POSTReader form = api.form();
    const std::string posted = form.getField("names"), domain = form.getField("domain"),
                      target = form.getField("targetDomain"), details = domain + " -> " + target;
    RegistryEdit edit(api);
    if (posted.empty() || domain.empty() || target.empty() || domain == target)
        return edit.refuse(action, details, MessageId::invalidUserName);
    if (!edit.begin(action, details)) return edit.refusal();

    const auto names = splitString(posted, ',');
    for (const std::string& name : names) {
        const std::string address = joinAddress(name, domain);
        Result<MailingList> list = api.accounts().getMailingList(name, domain);
        if (!edit.acceptLoaded(list.status(), action, address) ||
            !edit.accept(edit.session().saveMailingList(name, domain, target, *list), action,
                         address + " -> " + target))
            return edit.refusal();
    }
    return edit.end(action, details) ? edit.succeed(action, withCount(details, names.size(), "moved")) : edit.refusal();
}

}  // namespace ovx
