// One user with all that his account holds, and the short form of the first steps.
#include <algorithm>

#include "accounts/user_edit.h"
#include "core/settings/password_mask.h"
#include "remoteadmin/accounts/account_fields.h"
#include "remoteadmin/accounts/contacts.h"
#include "remoteadmin/accounts/registry_edit.h"
namespace ovx {
namespace {

void customFilterFields(Fields& field, AccountCustomFilter& f) {
    field("ifSubjectContains", f.ifSubjectContains);
    field("subjectContains", f.subjectContains);
    field("fromAddress", f.fromAddress);
    field("useIntoDir", f.useIntoDir);
    field("intoDir", f.intoDir);
}

// Those that are stored stay whatever the limit is, and one that was changed has the place of what it was.
void customFilters(Fields& field, std::string_view key, AccountFilter& filter) {
    field.shownRecords(key, filter.customFilters, customFilterFields, ListForm::jsonText);
    field.posted(key, [&](const PostedValue& value) {
        std::vector<AccountCustomFilter> stored = std::exchange(filter.customFilters, {});
        std::size_t room = std::max<std::size_t>(filter.maxCustomFilters, stored.size());
        std::vector<std::pair<AccountCustomFilter, bool>> posted;
        for (const JsonValue* element : value.objects()) {
            const auto read = recordFromJson<AccountCustomFilter>(*element, customFilterFields);
            const auto known = std::ranges::find(stored, read);
            posted.emplace_back(read, known != stored.end());
            if (known == stored.end()) continue;
            stored.erase(known);
            --room;
        }
        for (const auto& [one, isStored] : posted) {
            if (!isStored && room == 0)
                return refuseExcess(key,
                                    one.ifSubjectContains ? one.subjectContains.str() : one.fromAddress.getAddress());
            if (!isStored) --room;
            filter.customFilters.push_back(one);
        }
        return Status();
    });
}

void signUpFields(Fields& field, std::string_view key, PersonalData& data) {
    const auto table = [](Fields& row, PersonalData::SignUpField& f) {
        row("name", f.name);
        row("value", f.value);
    };
    const auto take = [&](const JsonValue& element, const auto&) {
        const auto read = recordFromJson<PersonalData::SignUpField>(element, table, Strictness::loose);
        data.setSignUpField(read.name.str(), read.value.str());
        return Status();
    };
    field.records(key, data.signUpFields, table, take, ListForm::jsonText);
}

void readReceiptMode(Fields& field, AccountOptions& o) {
    field.shown("sendReadReceiptMode", [&] { return o.sendReadReceiptMode.value; });
    field.posted("sendReadReceiptMode", [&](const PostedValue& mode) { o.setSendReadReceiptMode(mode.number()); });
    field.shown("sendReadReceiptModes", [] {
        return jsonArray({"sendReadReceiptModeAsk", "sendReadReceiptModeNever", "sendReadReceiptModeAlways"});
    });
}

// clang-format off
constexpr ErrorKey errorsOfUsers[] = {
    {MessageId::maxUsersReached,                "errorUserMaxReachedForDomain"},
    {MessageId::maxAliasesReached,              "errorUserMaxAliasesReached"},
    {MessageId::userAlreadyExists,              "errorUserAlreadyExists"},
    {MessageId::userExistsAsMailingList,        "errorUserAlreadyExistsAsMailingList"},
    {MessageId::userExistsAsAlias,              "errorUserAlreadyExistsAsAlias"},
    {MessageId::aliasExistsAsUser,              "errorUserAliasAlreadyExistsAsUser"},
    {MessageId::aliasExistsAsMailingList,       "errorUserAliasAlreadyExistsAsMailingList"},
    {MessageId::aliasExistsForAnotherUser,      "errorUserAliasOfAnother"},
    {MessageId::domainDoesNotExist,             "errorUserNoneExistsDomain"},
    {MessageId::domainModeAllowsNoUsers,        "errorUserNoneExistsDomain"},
    {MessageId::groupDoesNotExist,              "errorUserNoneExistsGroup"},
    {MessageId::invalidUserName,                "errorUserInvalidName"},
    {MessageId::invalidPassword,                "errorUserInvalidPass"},
    {MessageId::invalidAccountDirectory,        "errorUserInvalidDir"},
    {MessageId::webmailFromMustBeAlias,         "errorUserInvalidWebMailDefaultFrom"},
};
constexpr ErrorKey wizardUserErrors[] = {
    {MessageId::maxUsersReached,                "errorWizardUserMaxUsersForDomain"},
    {MessageId::maxAliasesReached,              "errorWizardUserMaxAliasesForUser"},
    {MessageId::userAlreadyExists,              "errorWizardUserAlreadyExists"},
    {MessageId::userExistsAsMailingList,        "errorWizardUserAlreadyExistsAsMailingList"},
    {MessageId::userExistsAsAlias,              "errorWizardUserAlreadyExistsAsAlias"},
    {MessageId::aliasExistsAsUser,              "errorWizardUserAliasAlreadyExistsAsUser"},
    {MessageId::aliasExistsAsMailingList,       "errorWizardUserAliasAlreadyExistsAsMailingList"},
    {MessageId::aliasExistsForAnotherUser,      "errorWizardUserAliasOfAnother"},
    {MessageId::domainDoesNotExist,             "errorWizardUserDomainNotExist"},
    {MessageId::domainModeAllowsNoUsers,        "errorWizardUserDomainNotExist"},
    {MessageId::groupDoesNotExist,              "errorWizardUserGroupNotExist"},
    {MessageId::invalidUserName,                "errorWizardUserInvalidUser"},
    {MessageId::invalidPassword,                "errorWizardUserInvalidPass"},
    {MessageId::invalidAccountDirectory,        "errorWizardUserInvalidDir"},
};

void redirectionFields(Fields& field, Redirection& r) {
    field("useRedirections",    r.enabled);
    field("stillDeliverToUser", r.stillDeliver);
    field("cycleAddresses",     r.cycleMode);
    addressesField(field, "redirectionAddresses", r.addresses, r.maxAddresses);
}

void optionFields(Fields& field, AccountOptions& o) {
    field("useSaveSentItems",         o.useSaveCopiesOfSentToDir);
    field("saveSentItemsDir",         o.saveCopiesOfSentToDir);
    field("useSaveDeletedItems",      o.usePutDeletedIntoDir);
    field("saveDeletedItemsDir",      o.putDeletedIntoDir);
    field("useSaveDrafts",            o.useSaveDraftsIntoDir);
    field("saveDraftsDir",            o.saveDraftsIntoDir);
    field("useAutoDelete",            o.useAutoDeleteMailsAfterDays);
    field("autoDeleteDays",           o.autoDeleteMailsAfterDays);
    field("enablePasswordReset",      o.usePasswordReset);
    field("passwordResetQuestion",    o.passwordResetQuestion);
    field("passwordResetAnswer",      o.passwordResetAnswer.text);
    field.text("language", o.language.empty() ? "en" : o.language, [&](const auto& l) { o.setLanguageOrDefault(l); });
    field("useWebMailReplyTo",        o.useWebMailReplyTo);
    field("webMailReplyTo",           o.webMailReplyTo);
    field("useWebMailDefaultFrom",    o.useWebMailDefaultFromAddress);
    field("webMailDefaultFrom",       o.webMailDefaultFromAddress);
    field("composeInHtml",            o.webMailComposeHTMLDefault);
    field("alwaysRequestReadReceipt", o.useRequestReadReceipt);
    readReceiptMode(field, o);
}

void autoResponseFields(Fields& field, AutoResponses& a) {
    field("enableAutoResponse",        a.enabled);
    field("useAutoResponseReplyTo",    a.useReplyTo);
    field("autoResponseReplyTo",       a.replyTo);
    field("autoResponseSubject",       a.subject);
    field("autoResponseMessageIsFile", a.bodyIsFilePath);
    field("autoResponseMessageFile",   a.bodyFilePath);
    field("autoResponseMessageText", a.body);
}

void signatureFields(Fields& field, Signatures& s) {
    field("useNewEmailSignature",     s.enabled);
    field("useReplyForwardSignature", s.enableReplyForward);
    field("newEmailSignature", s.signature.text);
    field("replyForwardSignature", s.signatureReplyForward.text);
}

void filterFields(Fields& field, AccountFilter& f) {
    field("spamFilterEnabled",           f.useFlaggedAsSpam);
    field("spamPlaceInDirectory",        f.useFlaggedAsSpamIntoDir);
    field("spamDirectory",               f.flaggedAsSpamIntoDir);
    field("blockListEnabled",            f.useBlockList);
    field("blockListPlaceInDirectory",   f.useBlockListIntoDir);
    field("blockListDirectory",          f.blockListIntoDir);
    field("addressBookFilterEnabled",    f.useOnlyIfInAddressBook);
    field("addressBookPlaceInDirectory", f.useOnlyIfInAddressBookIntoDir);
    field("addressBookDirectory",        f.onlyIfInAddressBookIntoDir);
    customFilters(field, "customFilters", f);
    field.shown("maxCustomFilters", [&] { return f.maxCustomFilters.value; });
}

void cardFields(Fields& field, AddressBookEntry& c) {
    field("commonName",      c.commonName);
    field("firstName",       c.givenName);
    field("surname",         c.surname);
    field("organization",    c.organization);
    field("department",      c.organizationalUnit);
    field("streetAddress",   c.street);
    field("townCity",        c.locality);
    field("stateProvince",   c.state);
    field("country",         c.countryCode);
    field("zipPostalCode",   c.postalCode);
    field("telephoneNumber", c.telephoneNumber);
    field("description",     c.description);
}
// clang-format on

void identityFields(Fields& field, UserEdit& e) {
    User& user = e.user;
    originalKeys(field, {"originalUser", "originalDomain"});
    field("isEnabled", user.enabled);
    field("user", user.name);
    field("domain", e.domain);
    field("inGroup", user.group);
    pathField(field, "userDirectory", user.dir, MessageId::invalidAccountDirectory,
              [&](const std::string& folder) { user.setDir(folder); });
    field.shown("password", [&] { return maskPassword(user.password.str()); });
    field.posted("password", [&](const PostedValue& value) {
        return user.setPassword(unmaskPassword(value.text(), user.password.str()));
    });
    addressesField(field, "aliasAddresses", e.aliases);
}

// To what the table shows and adds.
void applyGroupLimits(AccountSettings& s, const Result<Group>& found) {
    const Group group = found ? *found : Group();
    s.redirection.applyGroupLimit(group);
    s.filter.applyGroupLimits(group);
    s.addressBook.applyGroupLimit(group);
}

std::string addressOf(const UserEdit& e) { return joinAddress(e.user.name.str(), e.domain.str()); }

}  // namespace

void userFields(Fields& field, UserEdit& e) {
    AccountSettings& s = e.settings;
    identityFields(field, e);
    redirectionFields(field, s.redirection);
    optionFields(field, s.options);
    autoResponseFields(field, s.autoResponses);
    signatureFields(field, s.signatures);
    filterFields(field, s.filter);
    cardFields(field, s.personalData.card);
    // An account writes its own address on its card, whatever is posted.
    field.shown("personalEmail", [&] { return s.personalData.card.getEmailAddress().getAddress(); });
    signUpFields(field, "signupOptions", s.personalData);
    addressBookFields(field, s.addressBook, personalContacts);
    // These two are their owner's alone.
    field.shown("blockListAddresses", [] { return "[]"; });
    field.shown("pop3Retrievals", [] { return "[]"; });
}

ErrorKeys userErrors() { return errorsOfUsers; }

BaseVM getUser(RAApi& api) {
    Accounts& accounts = api.accounts();
    const std::string name = api.query("user"), domain = api.query("domain");
    Result<UserEdit> user = name.empty() ? initNewUser(accounts, {}, domain) : accounts.getUser(name, domain);
    if (!user) return makeErrorResponse(RegistryEdit::loadFailed);
    user->asRead = {};
    if (!name.empty()) api.shown().show(*user, joinAddress(name, domain));
    applyGroupLimits(user->settings, accounts.getGroup(user->user.group.str()));
    return makeResponseWith(fieldsToJson(std::move(*user), userFields));
}

BaseVM postUser(RAApi& api) {
    RegistryEdit edit(api);
    if (!edit.begin("Save User")) return edit.refusal();
    Accounts& accounts = api.accounts();
    const POSTReader form = api.form();
    const std::string oldUser = form.getField("originalUser"), oldDomain = form.getField("originalDomain");
    const bool isNew = oldUser.empty() && oldDomain.empty();
    Result<UserEdit> user =
        isNew ? initNewUser(accounts, {}, form.getField("domain")) : accounts.getUser(oldUser, oldDomain);
    if (!edit.acceptLoaded(user.status(), "Update User", joinAddress(oldUser, oldDomain))) return edit.refusal();

    const Status read = edit.takeChanges(*user, joinAddress(oldUser, oldDomain), [&](UserEdit& made) {
        // Of the one that he is to be in.
        applyGroupLimits(made.settings, accounts.getGroup(form.hasField("inGroup") ? form.getField("inGroup")
                                                                                   : made.user.group.str()));
        return fieldsFromForm(form, made, userFields, Absent::clears);
    });
    const AccountChange saved = read ? edit.session().saveUser(oldUser, oldDomain, *user) : AccountChange::refuse(read);
    return edit.finishSave(saved, "User", isNew, addressOf(*user), userErrors());
}

BaseVM getWizardUser(RAApi&) { return makeSaveResponse({}); }

BaseVM postWizardUser(RAApi& api) {
    RegistryEdit edit(api);
    if (!edit.begin("Create Wizard User")) return edit.refusal();
    const POSTReader form = api.form();
    UserEdit user = initNewUser(api.accounts(), form.getField("user"), form.getField("domain"));
    user.user.group = groupOrDefault(form.getField("inGroup"));
    (void)fieldsFromForm(form, user.settings.personalData.card, cardFields, Absent::clears);

    const Status fits = user.user.setPassword(form.getField("password"));
    const AccountChange added = fits ? edit.session().addUser(user) : AccountChange::refuse(fits.error());
    return edit.finishSave(added, "Wizard User", true, addressOf(user), wizardUserErrors);
}

}  // namespace ovx
