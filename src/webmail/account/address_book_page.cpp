#include <algorithm>

#include "http/error_keys.h"
#include "records/store/address_book.h"
#include "webmail/account/account_endpoints.h"
#include "webmail/account/form_fields.h"
#include "webmail/session/contact_form.h"
#include "webmail/session/posted_names.h"
namespace ovx {
namespace {

constexpr std::size_t longestName = 255;  // of a contact

// For looking at: empty without the right, and when it cannot be read.
AddressBook shownBook(WebMailApiSession& api) {
    if (!api.account().canEditAddressBook()) return AddressBook(0);
    auto book = api.loadWholeAddressBook();
    return book ? std::move(*book) : AddressBook(0);
}

template <class Item>
void showItem(WebMailApiSession& api, const Item& item) {
    if (!api.account().canEditAddressBook()) return;
    item.commonName.empty() ? api.shown().showNew<Item>() : api.shown().show(item);
}

// The stored name of the item that a form is about; empty for a new one. When the session does not know the token, the
// address tells, as in a GET.
template <class Item>
std::string nameOfEdited(const WebMailApiSession& api) {
    const std::string token = tokenOf<Item>(api);
    if (const auto shown = api.shown().find<Item>(token)) return shown->commonName;
    return token == ShownForms::ofNew ? "" : api.query("displayName");
}

// What the book has of it by now; null when that is nothing. Where another window has given it another name, all else
// tells.
template <class Item>
const Item* findEdited(const WebMailApiSession& api, const auto& items, const std::string& name) {
    const Item* stored = items.find(name);
    const auto shown = api.shown().find<Item>(tokenOf<Item>(api));
    if (stored || !shown) return stored;
    const auto renamed = std::ranges::find_if(items, [&](Item item) {
        item.commonName = shown->commonName;
        return item == *shown;
    });
    return renamed == items.end() ? nullptr : &*renamed;
}

struct SavedItem {
    bool isNew;
    Status status;
};

// Takes a form over into the book, by the name of what it is about. `item` becomes what stands there, or was refused.
template <class Item, class Items, class Read>
SavedItem saveItem(WebMailApiSession& api, std::string_view kind, const Items& (AddressBook::*items)() const,
                   Status (AddressBook::*update)(std::string_view, const Item&), Item& item, Read&& read) {
    const std::string oldName = nameOfEdited<Item>(api);
    EditedRecord<Item> edited;
    const Status saved = api.account().change<AddressBook>([&](AddressBook& book) {
        const Item* stored = findEdited<Item>(api, (book.*items)(), oldName);
        const std::string name = stored ? stored->commonName.str() : oldName;
        edited = api.shown().edit(api.posted(), stored ? *stored : Item());
        read(edited.made);
        item = stored ? *stored : edited.made;  // when it is gone, what he saw of it counts
        edited.putInto(item);
        return (book.*update)(name, item);
    });
    if (saved) api.shown().goOn(api.posted(), std::move(edited.made));
    const std::string action = (oldName.empty() ? "Add Address Book " : "Update Address Book ") + std::string(kind);
    api.logOutcome(action, item.commonName.str(), saved);
    return {oldName.empty(), saved};
}

JsonValue::Object contactItem(const AddressBookEntry& contact) {
    return {{"displayName", contact.commonName.str()},
            {"fullName", contact.getFullName()},
            {"emailAddress", contact.getEmailAddress().getAddress()}};
}

// All of them or none: one of a shared address book can only be looked at here.
template <class Item>
BaseVM deleteItems(WebMailApiSession& api, const Item* (AddressBook::*find)(std::string_view) const,
                   bool (AddressBook::*remove)(std::string_view), std::string_view action, std::string_view errorOfOne,
                   std::string_view errorOfSeveral) {
    if (!api.account().canEditAddressBook()) return errorResponse("cannotEditAddressBook");
    const AddressBook shown = shownBook(api);
    std::vector<std::string> names;
    std::string shared;
    std::optional<std::size_t> count;  // once the book has been read
    const Status saved = api.account().change<AddressBook>([&](AddressBook& book) -> Status {
        names = postedNames(api.field("names"), [&](std::string_view name) {
            return (book.*find)(name) != nullptr || (shown.*find)(name) != nullptr;
        });
        for (const std::string& name : names)
            if (!(book.*find)(name) && (shown.*find)(name)) shared = name;
        if (!shared.empty()) return MessageId::anErrorOccurred;
        count = 0;
        for (const std::string& name : names) *count += (book.*remove)(name);
        return count == 0u ? Status(MessageId::anErrorOccurred) : Status();  // there is nothing to save
    });
    if (!shared.empty()) {
        api.log().logResult(action, shared + " is in a shared address book.", false);
        BaseVM refusal = errorResponse("errorDeleteShared");
        refusal.data = JsonValue::Object{{"name", shared}};
        return refusal;
    }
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

    JsonValue::Object form = contactToJson(contact);
    form["canEditAddressBook"] = api.account().canEditAddressBook();
    if (!api.account().canEditAddressBook()) form["country"] = "";
    showItem(api, contact);
    return dataResponse(std::move(form));
}

BaseVM postAddressBookContact(WebMailApiSession& api) {
    constexpr ErrorKey errors[] = {{MessageId::displayNameAlreadyExists, "errorDisplayNameAlreadyExists"},
                                   {MessageId::maxContactsReached, "errorContactMaxReached"}};
    if (!api.account().canEditAddressBook()) return errorResponse("cannotEditAddressBook");
    AddressBookEntry contact;
    const SavedItem saved = saveItem(api, "Contact", &AddressBook::entries, &AddressBook::updateEntry, contact,
                                     [&](AddressBookEntry& made) { readContactFields(api.posted(), made); });
    if (saved.status) return {};
    const std::string_view otherwise =
        errorKeyOf(saved.status.error(), errors, saved.isNew ? "errorNewContact" : "errorUpdateContact");
    return errorResponse(contactErrorKey(saved.status.error(), contact, otherwise));
}

BaseVM getAddressBookGroup(WebMailApiSession& api) {
    const AddressBook book = shownBook(api);
    const AddressBookGroup* stored = book.findGroup(api.query("displayName"));
    const AddressBookGroup group = stored ? *stored : AddressBookGroup();
    showItem(api, group);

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
    const std::string posted = api.field("names");
    // They need not be there yet, but are no more than he can ever have.
    const AddressBook book = shownBook(api);
    const std::size_t most = book.entries().size() + api.account().getGroup().maxAddressBookEntries;
    if (posted.size() > most * longestName) return errorResponse("errorGroupMaxReached");
    std::vector<std::string> names =
        postedNames(posted, [&](std::string_view name) { return book.findEntry(name) != nullptr; });
    if (names.size() > most) return errorResponse("errorGroupMaxReached");
    std::ranges::stable_sort(names, lessNoCase);  // so that each is added at the end

    AddressBookGroup group;
    const auto read = [&](AddressBookGroup& made) {
        const ReadField field{api.posted()};
        field("displayName", made.commonName);
        field("description", made.description);
        if (!ShownForms::isToldBy(api.posted(), "names")) return;
        made.members.clear();
        for (const std::string& name : names) made.members.add(withoutLineBreaks(truncateString(name, longestName)));
    };
    const SavedItem saved = saveItem(api, "Group", &AddressBook::groups, &AddressBook::updateGroup, group, read);
    if (saved.status) return {};
    return errorResponse(errorKeyOf(saved.status.error(), errors, saved.isNew ? "errorNewGroup" : "errorUpdateGroup"));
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
