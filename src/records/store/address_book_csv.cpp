// Contacts as other mail programs exchange them.
#include <iterator>
#include <optional>
#include <set>

#include "core/catalogue/countries.h"
#include "platform/files.h"
#include "records/store/address_book.h"
namespace ovx {
namespace {
struct Layout {
    std::string_view name;
    bool positional;
    std::string_view columns[CsvColumnMap::count];
};
// clang-format off
constexpr Layout layouts[] = {
    {"Orvex Mail Server", false,
     {"E-mail Display Name", "E-mail Address", "First Name", "Last Name", "Company", "Department",
      "Home Street", "Home City", "Home State", "Home Postal Code", "Home Country", "Home Phone", "Notes"}},
    {"Outlook (Home Details)", false,
     {"E-mail Display Name", "E-mail Address", "First Name", "Last Name", "Company", "Department",
      "Home Street", "Home City", "Home State", "Home Postal Code", "Home Country", "Home Phone", "Notes"}},
    {"Outlook (Business Details)", false,
     {"E-mail Display Name", "E-mail Address", "First Name", "Last Name", "Company", "Department",
      "Business Street", "Business City", "Business State", "Business Postal Code", "Business Country",
      "Business Phone", "Notes"}},
    {"Outlook Express (Home Details)", false,
     {"Nickname", "E-mail Address", "First Name", "Last Name", "Company", "Department",
      "Home Street", "Home City", "Home State", "Home Postal Code", "Home Country/Region", "Home Phone", "Notes"}},
    {"Outlook Express (Business Details)", false,
     {"Nickname", "E-mail Address", "First Name", "Last Name", "Company", "Department",
      "Business Street", "Business City", "Business State", "Business Postal Code", "Business Country/Region",
      "Business Phone", "Notes"}},
    //                                  name mail first last  comp  dept  street city state post  land  phone notes
    {"Eudora (Home Details)",     true, {"0", "1", "3", "4", "14", "",   "5",  "6",  "7",  "9",  "8",  "10", "28"}},
    {"Eudora (Business Details)", true, {"0", "1", "3", "4", "14", "",   "16", "17", "18", "20", "19", "21", "28"}},
    {"Mozilla (Home Details)",    true, {"3", "4", "0", "1", "25", "24", "11", "13", "14", "15", "16", "6",  "35"}},
    {"Mozilla (Business Details)", true, {"3", "4", "0", "1", "25", "24", "17", "19", "20", "21", "22", "7",  "35"}},
    {"Other", false, {}},
};
constexpr unsigned otherLayout = 9;

using Titles = std::initializer_list<std::string_view>;
const Titles otherTitles[CsvColumnMap::count] = {
    {"commonname", "common name", "nickname", "nick name", "displayname", "display name", "e-maildisplayname",
     "e-mail display name", "emaildisplayname", "email display name", "nick", "display"},
    {"emailaddress", "email address", "e-mailaddress", "e-mail address", "mailaddress", "mail address"},
    {"givenname", "given name", "firstname", "first name", "name"},
    {"surname", "sur name", "lastname", "last name", "familyname", "family name", "secondname", "second name"},
    {"organization", "company", "organisation", "employer", "business"},
    {"organizationalunit", "organizational unit", "organisationalunit", "organisational unit", "department",
     "subdivision", "sub division"},
    {"street", "street1", "street 1", "address", "address1", "address 1", "homestreet", "home street", "homeaddress",
     "home address", "businessstreet", "business street", "businessaddress", "business address"},
    {"locality", "city", "homelocality", "home locality", "homecity", "home city", "businesslocality",
     "business locality", "businesscity", "business city"},
    {"state", "county", "district", "area", "homestate", "home state", "businessstate", "business state"},
    {"postalcode", "postal code", "zip", "zipcode", "zip code", "homepostalcode", "home postal code",
     "businesspostalcode", "business postal code"},
    {"country", "homecountry", "home country", "business country", "province", "homeprovince", "home province",
     "business province", "region", "homeregion", "home region", "business region", "homecountry/region",
     "home country/region", "businesscountry/region", "business country/region"},
    {"telephonenumber", "telephone number", "telephoneno", "telephone no", "telephone", "teleno", "tele no", "tele",
     "phonenumber", "phone number", "phone", "homephone", "home phone", "hometelephone", "home telephone",
     "businessphone", "business phone", "businesstelephone", "business telephone", "contactnumber", "contact number"},
    {"description", "notes"},
};
// clang-format on

std::optional<std::size_t> findColumn(const CsvColumnMap& map, unsigned position, const SettingsFileCSV& csv) {
    const std::string& column = map.columns[position];
    std::size_t index = 0;
    if (!map.positional) return csv.findColumn(column, index) ? std::optional(index) : std::nullopt;
    index = textToULong(column);
    return !column.empty() && index < csv.getColumnCount() ? std::optional(index) : std::nullopt;
}

void setField(AddressBookEntry& entry, unsigned position, const std::string& cell) {
    using Map = CsvColumnMap;
    if (position == Map::country) {
        if (const auto known = findCountryName(cell)) entry.countryCode = getCountryCode(*known);
        return;
    }
    const std::string text = cleanCsvField(cell);
    switch (position) {
        case Map::displayName: entry.commonName = text; break;
        case Map::emailAddress: entry.setEmailAddress(EmailAddress(text)); break;
        case Map::firstName: entry.givenName = text; break;
        case Map::lastName: entry.surname = text; break;
        case Map::company: entry.organization = text; break;
        case Map::department: entry.organizationalUnit = text; break;
        case Map::street: entry.street = text; break;
        case Map::city: entry.locality = text; break;
        case Map::state: entry.state = text; break;
        case Map::postalCode: entry.postalCode = text; break;
        case Map::phone: entry.telephoneNumber = text; break;
        case Map::notes: entry.description = text; break;
    }
}

// Puts the rows of one file into a book. Where other programs call several people the same, each is kept, under the
// next name that fits him.
class RowsToContacts {
public:
    RowsToContacts(AddressBook& book, bool overwrite) : book_(book), overwrite_(overwrite) {}
    static std::string nameOf(const AddressBookEntry& entry) {
        if (!entry.commonName.empty()) return entry.commonName;
        const std::string fullName = entry.getFullName();
        return fullName.empty() ? entry.getEmailAddress().getAddress() : fullName;
    }
    void take(std::uint32_t row, AddressBookEntry entry) {
        const EmailAddress address = entry.getEmailAddress();
        const std::string given = nameOf(entry);
        const auto refuse = [&](const Status& why) {
            if (++result.failed <= result.mostRefusals) result.refusals.push_back({row, given, why});
        };
        for (const std::string& name : {nameOf(entry), entry.getFullName(), address.getAddress()}) {
            entry.commonName = name;
            const bool isGiven = given_.contains(entry.commonName.str());
            if (name.empty() || (isGiven && !book_.findEntry(entry.commonName.str())->hasEmailAddress(address)))
                continue;
            const Status added = overwrite_ ? book_.updateEntry(entry.commonName.str(), entry) : book_.addEntry(entry);
            if (added) given_.insert(entry.commonName.str());
            if (added && !isGiven)
                ++result.imported;
            else
                refuse(added ? Status(MessageId::displayNameAlreadyExists) : added);
            return;
        }
        refuse(given.empty() ? MessageId::invalidAddressBookEmail : MessageId::displayNameAlreadyExists);
    }
    AddressBook::CsvImport result;

private:
    AddressBook& book_;
    const bool overwrite_;
    std::set<std::string, LessNoCase> given_;  // the names of those that came from this file
};
}  // namespace

std::string_view getCsvLayoutName(unsigned layout) {
    return layout < std::size(layouts) ? layouts[layout].name : std::string_view();
}
void buildAddressBookCsvLayout(unsigned layout, CsvColumnMap& map) {
    if (layout >= std::size(layouts)) return;
    std::copy(std::begin(layouts[layout].columns), std::end(layouts[layout].columns), map.columns.begin());
    map.positional = layouts[layout].positional;
}

bool matchAddressBookCsvHeader(unsigned layout, CsvColumnMap& map, const SettingsFileCSV& csv) {
    if (!csv.isOpen()) return false;
    bool fits = layout != otherLayout;
    for (unsigned position = 0; position < CsvColumnMap::count; ++position) {
        std::string& column = map.columns[position];
        std::size_t index = 0;
        if (map.positional ? textToULong(column) < csv.getColumnCount()
                           : !column.empty() && csv.findColumn(column, index))
            continue;
        fits = false;
        column.clear();
        if (map.positional) continue;
        for (const std::string_view title : otherTitles[position]) {
            if (!csv.findColumn(title, index)) continue;
            column = csv.getColumnName(index);
            break;
        }
    }
    // Without a title for what every contact needs it may be a contact itself.
    if (!map.positional && map.columns[CsvColumnMap::emailAddress].empty() && csv.hasBadHeader()) {
        map.clear();
        map.positional = true;
    }
    return fits;
}

Result<AddressBook::CsvImport> AddressBook::importCsv(SettingsFileCSV& csv, const CsvColumnMap& map, bool overwrite) {
    if (!csv.isOpen()) return MessageId::addressBookCsvNotOpen;
    if (csv.getColumnCount() == 0) return MessageId::csvNotEnoughData;
    std::optional<std::size_t> columns[CsvColumnMap::count];
    for (unsigned position = 0; position < CsvColumnMap::count; ++position)
        columns[position] = findColumn(map, position, csv);
    if (!columns[CsvColumnMap::emailAddress]) return MessageId::csvMapIncomplete;

    RowsToContacts rows(*this, overwrite);
    for (bool more = map.positional ? csv.useHeaderAsRow() : csv.readNextRow(); more; more = csv.readNextRow()) {
        AddressBookEntry entry;
        for (unsigned position = 0; position < CsvColumnMap::count; ++position)
            if (columns[position]) setField(entry, position, csv.getField(*columns[position]));
        rows.take(csv.getRowCount() + !map.positional, std::move(entry));
    }
    return rows.result;
}

std::vector<std::string> AddressBook::CsvImport::tellRefusals(const MessageStore& texts) const {
    std::vector<std::string> told;
    for (const auto& [row, name, why] : refusals)
        told.push_back("Row " + uintToString(row) + (name.empty() ? "" : " (" + name + ")") + ": " +
                       texts.getAppText(why.error()));
    if (failed > refusals.size()) told.push_back("And " + uintToString(failed - refusals.size()) + " more.");
    return told;
}

bool AddressBook::exportCsv(std::string_view path) const {
    SettingsFileCSV csv;
    if (!csv.openWrite(path)) return false;
    const auto writeAll = [&] {
        for (const std::string_view title : layouts[0].columns)
            if (!csv.addHeaderField(title)) return false;
        for (const AddressBookEntry& entry : entries_) {
            const std::string address = entry.getEmailAddress().getAddress();
            const auto country = findCountryCode(entry.countryCode.str());
            if (!csv.endRow()) return false;
            for (const std::string_view cell :
                 {std::string_view(entry.commonName.str()), std::string_view(address),
                  std::string_view(entry.givenName.str()), std::string_view(entry.surname.str()),
                  std::string_view(entry.organization.str()), std::string_view(entry.organizationalUnit.str()),
                  std::string_view(entry.street.str()), std::string_view(entry.locality.str()),
                  std::string_view(entry.state.str()), std::string_view(entry.postalCode.str()),
                  getCountryName(country.value_or(defaultCountry)), std::string_view(entry.telephoneNumber.str()),
                  std::string_view(entry.description.str())})
                if (!csv.addField(cell)) return false;
        }
        return true;
    };
    const bool written = writeAll();
    if (csv.closeWrite() && written) return true;
    (void)platform::removeFile(path);
    return false;
}

}  // namespace ovx
