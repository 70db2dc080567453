#include "remoteadmin/accounts/contacts.h"
#include "remoteadmin/accounts/registry_edit.h"
namespace ovx {
namespace {

// clang-format off
constexpr ErrorKey bookErrors[] = {
    {MessageId::sharedAddressBookAlreadyExists, "errorSharedAddressBookAlreadyExists"},
    {MessageId::invalidSharedAddressBookName,   "errorSharedAddressBookInvalidName"},
    {MessageId::invalidAddressBookEmail,        "errorSharedAddressBookInvalidEmail"},
    {MessageId::invalidContactDisplayName,      "errorSharedAddressBookInvalidCommonName"},
};
// clang-format on

Result<SharedAddressBook> bookOrNew(const Accounts& accounts, std::string_view name) {
    return name.empty() ? SharedAddressBook() : accounts.getSharedAddressBook(name);
}

// A user's card as a contact with his address. It has no name when the form asks to leave him out.
AddressBookEntry makeCandidate(const AddressBookEntry& card, const std::string& user, const std::string& domain,
                               bool useAllDetails, std::string_view whenNameless) {
    AddressBookEntry entry = useAllDetails ? card : AddressBookEntry();
    entry.commonName = card.commonName;
    entry.givenName = card.givenName;
    entry.surname = card.surname;
    entry.userId = user;
    entry.domainComponent = domain;
    if (entry.commonName.empty() && !equalsNoCase(whenNameless, "skip"))
        entry.commonName = equalsNoCase(whenNameless, "givenName") ? card.givenName.str()
                           : equalsNoCase(whenNameless, "surname") ? card.surname.str()
                                                                   : user;
    return entry;
}

}  // namespace

BaseVM getSharedAddressBook(RAApi& api) {
    const std::string name = api.query("name");
    Result<SharedAddressBook> book = bookOrNew(api.accounts(), name);
    if (!book) return makeErrorResponse(RegistryEdit::loadFailed);
    if (!name.empty()) api.shown().show(*book, name);
    return makeResponseWith(fieldsToJson(std::move(*book), sharedBookFields));
}

BaseVM postSharedAddressBook(RAApi& api) {
    RegistryEdit edit(api);
    if (!edit.begin("Save Shared Address Book")) return edit.refusal();
    const std::string original = api.form().getField("originalName");
    Result<SharedAddressBook> book = bookOrNew(api.accounts(), original);
    if (!edit.acceptLoaded(book.status(), "Update Shared Address Book", original)) return edit.refusal();
    const Status read = edit.takeChanges(*book, original, [&](SharedAddressBook& made) {
        return fieldsFromForm(api.form(), made, sharedBookFields, Absent::clears);
    });
    return edit.finishSave(read ? edit.session().saveSharedAddressBook(original, *book) : AccountChange::refuse(read),
                           "Shared Address Book", original.empty(), book->name, bookErrors);
}

BaseVM postSharedAddressBooksDelete(RAApi& api) {
    constexpr std::string_view action = "Delete Shared Address Books";
    RegistryEdit edit(api);
    std::vector<std::string> names;
    if (!edit.begin(action) || !edit.takeNames(action, RecordKind::sharedAddressBooks, names)) return edit.refusal();
    for (const std::string& name : names)
        if (!edit.accept(edit.session().deleteSharedAddressBook(name), action, name)) return edit.refusal();
    return edit.end(action) ? edit.succeed(action) : edit.refusal();
}

BaseVM postSharedAddressBookAddUsers(RAApi& api) {
    const Accounts& accounts = api.accounts();
    const POSTReader form = api.form();
    const std::string onlyDomain = form.getField("domain"), group = form.getField("group"),
                      whenNameless = form.getField("noCommonNameAction");
    const bool useAllDetails = form.isFieldTrue("useAllDetails");

    std::vector<AddressBookEntry> candidates;
    for (const std::string& domain : onlyDomain.empty() ? accounts.getDomainNames() : std::vector{onlyDomain})
        for (const std::string& user :
             group.empty() ? accounts.getUserNames(domain) : accounts.getGroupUserNames(domain, group)) {
            const Result<AddressBookEntry> card = accounts.getUserCard(user, domain);
            if (!card) continue;
            AddressBookEntry entry = makeCandidate(*card, user, domain, useAllDetails, whenNameless);
            if (!entry.commonName.empty()) candidates.push_back(std::move(entry));
        }
    const std::string among =
        (onlyDomain.empty() ? "all domains" : onlyDomain) + "/" + (group.empty() ? "all groups" : group);
    api.log().logResult("Add Users To Shared Address Book", withCount(among, candidates.size(), "candidates"), true);
    return makeResponseOf("entries", contactsToJsonText(candidates, sharedContacts));
}

}  // namespace ovx
