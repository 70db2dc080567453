#include <algorithm>

#include "http/error_keys.h"
#include "records/store/address_book.h"
#include "webmail/account/account_endpoints.h"
#include "webmail/session/contact_form.h"
#include "webmail/session/posted_names.h"
namespace ovx {
namespace {

// The stored names of what the two forms show; empty for something new.
struct Edited {
    std::string contact, group;
};

constexpr std::size_t longestName = 255;  // of a contact

// For looking at: empty without the right, and when it cannot be read.
AddressBook shownBook(WebMailApiSession& api) {
    if (!api.account().canEditAddressBook()) return AddressBook(0);
    auto book = api.loadWholeAddressBook();
    return book ? std::move(*book) : AddressBook(0);
}

JsonValue::Object contactItem(const AddressBookEntry& contact) {
    return {{"displayName", contact.commonName.str()},
            {"fullName", contact.getFullName()},
            {"emailAddress", contact.getEmailAddress().getAddress()}};
}

template <class Item>
BaseVM deleteItems(WebMailApiSession& api, const Item* (AddressBook::*find)(std::string_view) const,
                   bool (AddressBook::*remove)(std::string_view), std::string_view action, std::string_view errorOfOne,
                   std::string_view errorOfSeveral) {
    if (!api.account().canEditAddressBook()) return {};
    std::vector<std::string> names;
    std::optional<std::size_t> count;  // once the book has been read
    const Status saved = api.account().change<AddressBook>([&](AddressBook& book) {
        names = postedNames(api.field("names"), [&](std::string_view name) { return (book.*find)(name) != nullptr; });
        count = 0;
        for (const std::string& name : names) *count += (book.*remove)(name);
        return count == 0u ? Status(MessageId::anErrorOccurred) : Status();  // there is nothing to save
    });
    if (count == 0u || (count && api.logOutcome(action, uintToString(*count) + " deleted.", saved))) return {};
    return errorResponse(names.size() == 1 ? errorOfOne : errorOfSeveral);
}

}  // namespace

BaseVM getAddressBook(WebMailApiSession& api) {
    const AddressBook book = shownBook(api);
    const auto own = api.account().load<AddressBook>();
    const bool hasRoom = api.account().canEditAddressBook() && own && own->hasRoom();
    const auto groupItem = [](const AddressBookGroup& group) {
        return JsonValue::Object{{"displayName", group.commonName.str()},
                                 {"description", group.description.str()},
                                 {"contacts", jsonList({group.members.begin(), group.members.end()})}};
    };
    return dataResponse({
        {"canEditAddressBook", api.account().canEditAddressBook()},
        {"canAddContact", hasRoom},
        {"canAddGroup", hasRoom},
        {"contacts", jsonListOf(book.entries(), contactItem)},
        {"groups", jsonListOf(book.groups(), groupItem)},
    });
}

BaseVM getAddressBookContact(WebMailApiSession& api) {
    const AddressBook book = shownBook(api);
    const AddressBookEntry* stored = book.findEntry(api.query("displayName"));
    const AddressBookEntry contact = stored ? *stored : AddressBookEntry();
    api.session().workingCopy<Edited>().contact = contact.commonName;

    JsonValue::Object form = contactToJson(contact);
    form["canEditAddressBook"] = api.account().canEditAddressBook();
    if (!api.account().canEditAddressBook()) form["country"] = "";
    return dataResponse(std::move(form));
}

BaseVM postAddressBookContact(WebMailApiSession& api) {
    constexpr ErrorKey errors[] = {{MessageId::displayNameAlreadyExists, "errorDisplayNameAlreadyExists"},
                                   {MessageId::maxContactsReached, "errorContactMaxReached"}};
    if (!api.account().canEditAddressBook()) return errorResponse("cannotEditAddressBook");
    AddressBookEntry contact;
    readContactFields(api.posted(), contact);
    const std::string& oldName = api.session().workingCopy<Edited>().contact;
    const bool isNew = oldName.empty();
    const Status saved =
        api.account().change<AddressBook>([&](AddressBook& book) { return book.updateEntry(oldName, contact); });
    if (api.logOutcome(isNew ? "Add Address Book Contact" : "Update Address Book Contact", contact.commonName.str(),
                       saved))
        return {};
    const std::string_view otherwise =
        errorKeyOf(saved.error(), errors, isNew ? "errorNewContact" : "errorUpdateContact");
    return errorResponse(contactErrorKey(saved.error(), contact, otherwise));
}

BaseVM getAddressBookGroup(WebMailApiSession& api) {
    const AddressBook book = shownBook(api);
    const AddressBookGroup* stored = book.findGroup(api.query("displayName"));
    const AddressBookGroup group = stored ? *stored : AddressBookGroup();
    api.session().workingCopy<Edited>().group = group.commonName;

    const auto choice = [&](const AddressBookEntry& contact) {
        JsonValue::Object item = contactItem(contact);
        item["selected"] = group.members.contains(contact.commonName.str());
        return item;
    };
    return dataResponse({
        {"canEditAddressBook", api.account().canEditAddressBook()},
        {"displayName", group.commonName.str()},
        {"description", group.description.str()},
        {"contacts", jsonListOf(book.entries(), choice)},
    });
}

BaseVM postAddressBookGroup(WebMailApiSession& api) {
    constexpr ErrorKey errors[] = {{MessageId::displayNameAlreadyExists, "errorDisplayNameAlreadyExists"},
                                   {MessageId::maxContactsReached, "errorGroupMaxReached"},
                                   {MessageId::invalidContactDisplayName, "errorDisplayName"},
                                   {MessageId::invalidContactDescription, "errorDescription"}};
    if (!api.account().canEditAddressBook()) return errorResponse("cannotEditAddressBook");
    AddressBookGroup group;
    group.commonName = api.field("displayName");
    group.description = api.field("description");
    const std::string posted = api.field("names");
    // They need not be there yet, but are no more than he can ever have.
    const AddressBook book = shownBook(api);
    const std::size_t most = book.entries().size() + api.account().getGroup().maxAddressBookEntries;
    if (posted.size() > most * longestName) return errorResponse("errorGroupMaxReached");
    std::vector<std::string> names =
        postedNames(posted, [&](std::string_view name) { return book.findEntry(name) != nullptr; });
    if (names.size() > most) return errorResponse("errorGroupMaxReached");
    std::ranges::stable_sort(names, lessNoCase);  // so that each is added at the end
    for (const std::string& name : names) group.members.add(withoutLineBreaks(truncateString(name, longestName)));

    const std::string& oldName = api.session().workingCopy<Edited>().group;
    const bool isNew = oldName.empty();
    const Status saved =
        api.account().change<AddressBook>([&](AddressBook& book) { return book.updateGroup(oldName, group); });
    if (api.logOutcome(isNew ? "Add Address Book Group" : "Update Address Book Group", group.commonName.str(), saved))
        return {};
    return errorResponse(errorKeyOf(saved.error(), errors, isNew ? "errorNewGroup" : "errorUpdateGroup"));
}

BaseVM postAddressBookDeleteContacts(WebMailApiSession& api) {
    return deleteItems(api, &AddressBook::findEntry, &AddressBook::deleteEntry, "Delete Address Book Contacts",
                       "errorDeleteContact", "errorDeleteContacts");
}
BaseVM postAddressBookDeleteGroups(WebMailApiSession& api) {
    return deleteItems(api, &AddressBook::findGroup, &AddressBook::deleteGroup, "Delete Address Book Groups",
                       "errorDeleteGroup", "errorDeleteGroups");
}

BaseVM postAddressBookExport(WebMailApiSession& api) {
    if (!api.account().canEditAddressBook()) return dataResponse({{"canEditAddressBook", false}, {"filePath", ""}});
    const auto book = api.loadWholeAddressBook();
    const auto path = api.session().createHandedFile("csv");
    if (book && path && book->exportCsv(*path))
        return dataResponse({{"canEditAddressBook", true}, {"filePath", *path}});
    if (path) api.session().handedFiles().drop(*path);
    return errorResponse("errorExport");
}

}  // namespace ovx
