#include "core/files/paths.h"
#include "platform/random.h"
#include "records/store/address_book.h"
#include "webmail/account/account_endpoints.h"
#include "webmail/session/contact_form.h"
namespace ovx {
namespace {

// How far an import has come. No step asks which came before it: the page keeps the order.
struct AddressBookImportState {
    enum Stage { nothingChosen, formatChosen, mapToBeChecked, ready, done } stage = nothingChosen;
    unsigned format = 0;
    std::uint32_t number = 0;  // of the upload
    std::string fileName;
    std::optional<TemporaryFile> file;
    std::vector<std::string> firstRow;
    CsvColumnMap map;  // in the order of a contact's fields

    JsonValue::Object toJson(bool canEdit, const AddressBook::CsvImport& counted = {}) const {
        return {{"canEditAddressBook", canEdit},
                {"stage", int(stage)},
                {"format", format},
                {"number", number},
                {"filename", fileName},
                {"imported", counted.imported},
                {"notImported", counted.failed},
                {"total", counted.imported + counted.failed}};
    }

    // With the columns that each field can be fed from, and the one that it is.
    JsonValue::Object toJsonWithMap() const {
        JsonValue::Object json = toJson(true);
        if (!file) return json;
        json["hasTitles"] = !map.positional;
        for (std::size_t i = 0; i < map.columns.size(); ++i) json["map"][contactFields()[i].key] = map.columns[i];
        const auto offer = [&](const std::string& key, const std::string& description) {
            json["fields"].append(JsonValue::Object{{"key", key}, {"description", description}});
        };
        offer("", "");
        for (std::size_t i = 0; i < firstRow.size(); ++i) {
            if (map.positional)
                offer(uintToString(i), "#" + uintToString(i + 1) + " (" + firstRow[i] + ")");
            else
                offer(firstRow[i], firstRow[i]);
        }
        return json;
    }
};
using State = AddressBookImportState;

constexpr std::uint64_t largestFile = 10'485'760;  // it lies outside the account, and a book has a few hundred entries

State& stateOf(WebMailApiSession& api) { return api.session().workingCopy<State>(); }
BaseVM withoutRight() { return dataResponse(State().toJson(false)); }

// Another tab of the session may have begun an import of its own, and their files are mostly called the same.
bool isAboutOtherFile(const WebMailApiSession& api, const State& state) {
    const std::string number = api.field("number");
    return !number.empty() && number != uintToString(state.number);
}

bool chooseFormat(State& state, std::string_view format) {
    const unsigned chosen = textToULong(format);
    if (chosen >= getCsvLayoutCount()) return false;
    state.format = chosen;
    return true;
}

}  // namespace

BaseVM getAddressBookImport(WebMailApiSession& api) {
    stateOf(api) = {};
    return dataResponse(stateOf(api).toJson(api.account().canEditAddressBook()));
}

BaseVM postAddressBookImportFormat(WebMailApiSession& api) {
    if (!api.account().canEditAddressBook()) return withoutRight();
    State& state = stateOf(api);
    if (!chooseFormat(state, api.field("format"))) return errorResponse("errorFormat");
    buildAddressBookCsvLayout(state.format, state.map);
    state.stage = State::formatChosen;
    return dataResponse(state.toJson(true));
}

BaseVM postAddressBookImportFile(WebMailApiSession& api) {
    if (!api.account().canEditAddressBook()) return withoutRight();
    const HTTPBody& body = api.posted().body();
    if (body.getKind() != HTTPBodyKind::multipart) return errorResponse("errorFileUpload");
    const auto upload = body.findUpload("file");
    const std::string name = upload ? body.getUpload(*upload).fileName : "";
    if (name.empty()) return errorResponse("errorFileInvalid");
    if (!equalsNoCase(getFileExtension(name), "csv")) return errorResponse("errorFile");
    if (body.getUpload(*upload).size > largestFile) return errorResponse("errorTooLarge");
    auto file = TemporaryFile::createOnlyOne(api.account().getEmailAddress().getAddress());
    if (!file || !body.saveUpload(*upload, file->path())) return errorResponse("errorFileUpload");
    SettingsFileCSV csv;
    if (!csv.openRead(file->path())) return errorResponse("errorUploadFile");

    State& state = stateOf(api);
    // Whoever says it with the file needs no other step before this one.
    if (const auto format = api.findQuery("format"); format && !chooseFormat(state, *format))
        return errorResponse("errorFormat");
    state.file = std::move(*file);
    state.number = platform::randomBelow(UINT32_MAX) + 1;
    state.fileName = name;
    state.firstRow.clear();
    for (std::size_t i = 0; i < csv.getColumnCount(); ++i) state.firstRow.push_back(csv.getColumnName(i));
    buildAddressBookCsvLayout(state.format, state.map);  // not what an earlier file has made of it
    const bool fits = matchAddressBookCsvHeader(state.format, state.map, csv);
    state.stage = fits ? State::ready : State::mapToBeChecked;
    return dataResponse(fits ? state.toJson(true) : state.toJsonWithMap());
}

BaseVM postAddressBookImportMap(WebMailApiSession& api) {
    if (!api.account().canEditAddressBook()) return withoutRight();
    State& state = stateOf(api);
    if (isAboutOtherFile(api, state)) return errorResponse("errorFileInvalid");
    for (std::size_t i = 0; i < state.map.columns.size(); ++i) {
        std::string& column = state.map.columns[i] = api.field(contactFields()[i].key);
        if (state.map.positional && textToULong(column) >= state.firstRow.size()) column.clear();
    }
    if (state.map.columns[CsvColumnMap::emailAddress].empty()) return errorResponse("errorMapEmailAddress");
    state.stage = State::ready;
    return dataResponse(state.toJsonWithMap());
}

BaseVM postAddressBookImportOverwrite(WebMailApiSession& api) {
    if (!api.account().canEditAddressBook()) return withoutRight();
    State& state = stateOf(api);
    if (isAboutOtherFile(api, state)) return errorResponse("errorFileInvalid");
    state.stage = State::done;
    SettingsFileCSV csv;
    if (!state.file || !csv.openRead(state.file->path()) || csv.getColumnCount() != state.firstRow.size())
        return errorResponse("errorFileInvalid");

    const bool overwrite = api.posted().isFieldTrue("overwrite");
    AddressBook::CsvImport counts;
    const Status saved = api.account().change<AddressBook>([&](AddressBook& book) {
        const auto imported = book.importCsv(csv, state.map, overwrite);
        if (!imported) return imported.status();
        counts = *imported;
        return statusOf(csv.whyReadingEnded(), MessageId::fileAccessError);
    });
    if (!saved) return errorResponse("errorImport");
    JsonValue::Object done = state.toJson(true, counts);
    for (const std::string& refusal : counts.tellRefusals(api.systems().messages)) done["errors"].append(refusal);
    return dataResponse(std::move(done));
}

}  // namespace ovx
