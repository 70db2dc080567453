// Contacts from a CSV file into a form, and from a form into such a file. No stored book is touched.
#include <algorithm>

#include "core/text/strings.h"
#include "remoteadmin/accounts/contacts.h"
#include "remoteadmin/accounts/posted_csv.h"
#include "remoteadmin/accounts/registry_edit.h"
#include "server/mail_server.h"
namespace ovx {
namespace {

constexpr std::string_view mapKeys[CsvColumnMap::count] = {
    "displayName", "emailAddress", "firstName", "surname", "company",   "department", "street",
    "city",        "state",        "postcode",  "country", "telephone", "description"};
constexpr unsigned freeLayout = getCsvLayoutCount() - 1;

unsigned layoutOf(std::string_view format) {
    const std::int64_t number = textToInt64(format);
    return number < 0 || number > freeLayout ? freeLayout : unsigned(number);
}

class BookImport {
public:
    BookImport(RAApi& api, std::string_view action) : api_(api), action_(action) {}

    BaseVM run() {
        if (const std::string_view error = csv_.openUpload(); !error.empty()) return makeErrorResponse(error);
        buildAddressBookCsvLayout(layout_, map_);
        const bool fits = matchAddressBookCsvHeader(layout_, map_, *csv_.file());
        return isCommitPhase(api_) ? commit() : preview(fits);
    }

private:
    BaseVM preview(bool fits) const {
        api_.log().logResult(action_, csv_.name() + " (parse)", true);
        if (fits) return reply(columnsFit);
        BaseVM choice = reply(chooseColumns);
        for (unsigned i = 0; i < CsvColumnMap::count; ++i) choice.data["map"][mapKeys[i]] = map_.columns[i];
        choice.data["fields"] = csv_.listColumns(map_.positional);
        choice.data["hasTitles"] = !map_.positional;
        return choice;
    }

    BaseVM commit() {
        if (equalsNoCase(api_.query("mapped"), "true"))
            for (unsigned i = 0; i < CsvColumnMap::count; ++i) map_.columns[i] = api_.query(mapKeys[i]);
        const auto counts = book_.importCsv(*csv_.file(), map_, false);
        if (!counts) {
            api_.log().logError(action_, csv_.name(), counts.status());
            return makeErrorResponse("errorImport");
        }
        api_.log().logResult(action_, withCount(csv_.name(), book_.entries().size(), "entries"), true);
        return reply(rowsTaken, *counts);
    }

    BaseVM reply(int stage, const AddressBook::CsvImport& counts = {}) const {
        BaseVM reply = makeResponse({{"stage", stage},
                                     {"format", layout_},
                                     {"filename", csv_.name()},
                                     {"imported", counts.imported},
                                     {"notImported", counts.failed},
                                     {"total", counts.imported + counts.failed},
                                     {"entries", contactsToJsonText(book_.entries(), personalContacts)}});
        for (const std::string& refusal : counts.tellRefusals(api_.server().getContext().messages))
            reply.data["errors"].append(refusal);
        return reply;
    }

    RAApi& api_;
    const std::string_view action_;
    const unsigned layout_ = layoutOf(api_.query("format"));
    PostedCsv csv_{api_};
    CsvColumnMap map_;
    AddressBook book_{AddressBook::noLimit};
};

BaseVM exportBook(RAApi& api, std::string_view action, const SharedAddressBook& shared) {
    HandedFiles& files = api.session().files;
    const auto file = files.create(api.path(), HandedFiles::Life::once, "csv");
    if (file && shared.book.exportCsv(*file)) {
        api.log().logResult(action, withCount(shared.name, shared.book.entries().size(), "entries"), true);
        return makeResponseOf("filePath", *file);
    }
    if (file) files.drop(*file);
    api.log().logResult(action, withCause(shared.name, file.cause()), false);
    return makeErrorResponse("errorExport");
}

}  // namespace

BaseVM postSharedAddressBookImport(RAApi& api) { return BookImport(api, "Import Shared Address Book").run(); }
BaseVM postUserAddressBookImport(RAApi& api) { return BookImport(api, "Import User Address Book").run(); }

BaseVM postSharedAddressBookExport(RAApi& api) {
    SharedAddressBook shared;
    (void)fieldsFromForm(api.form(), shared, sharedBookFields, Absent::clears);
    return exportBook(api, "Export Shared Address Book", shared);
}

BaseVM postUserAddressBookExport(RAApi& api) {
    auto entries = readContacts(PostedValue(api.form().getField("entries")), personalContacts);
    // Of two with one name the first counts; in this order the book moves none of them.
    std::ranges::stable_sort(entries, lessNoCase, AddressBook::Entries::nameOf);
    SharedAddressBook nameless;
    for (const AddressBookEntry& entry : entries) (void)nameless.book.addEntry(entry);
    return exportBook(api, "Export User Address Book", nameless);
}

}  // namespace ovx
