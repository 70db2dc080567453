#include <algorithm>

#include "remoteadmin/settings/settings_endpoint.h"
namespace ovx {
namespace {

// clang-format off
constexpr ErrorKey contentFilterErrors[] = {
    {MessageId::fileDoesNotExist,              "errorContentFilterFileNotExist"},
    {MessageId::directoryDoesNotExist,         "errorContentFilterDirNotExist"},
    {MessageId::applicationDoesNotExist,       "errorContentFilterApplicationNotExist"},
    {MessageId::noConditionSet,                "errorContentFilterConditionNotSet"},
    {MessageId::bracketsMismatch,              "errorContentFilterBracketsMismatch"},
    {MessageId::bracketsTooDeep,               "errorContentFilterBracketsTooNested"},
    {MessageId::invalidApplicationReturnValue, "errorContentFilterInvalidApplicationReturnValue"},
    {MessageId::noAddresses,                   "errorContentFilterNoAddresses"},
    {MessageId::invalidAddress,                "errorContentFilterAddressInvalid"},
    {MessageId::incorrectNumberOfAddresses,    "errorContentFilterIncorrectNumberOfAddresses"},
    {MessageId::invalidString,                 "errorContentFilterInvalidString"},
    {MessageId::noActions,                     "errorContentFilterRuleNoActions"},
    {MessageId::ruleAlreadyExists,             "errorContentFilterRuleAlreadyExists"},
    {MessageId::invalidRuleName,               "errorContentFilterInvalidName"},
    {MessageId::noConditions,                  "errorContentFilterRuleNoConditions"},
};
constexpr ErrorKey antivirusErrors[] = {
    {MessageId::fileDoesNotExist,                 "errorAntivirusFileNoExist"},
    {MessageId::directoryDoesNotExist,            "errorAntivirusDirNoExist"},
    {MessageId::invalidApplicationReturnValue,    "errorAntivirusInvalidReturnValue"},
    {MessageId::noAddresses,                      "errorAntivirusNoAddresses"},
    {MessageId::invalidAddress,                   "errorAntivirusAddressInvalid"},
    {MessageId::incorrectNumberOfAddresses,       "errorAntivirusIncorrectNumberOfAddresses"},
    {MessageId::invalidString,                    "errorAntivirusInvalidString"},
    {MessageId::invalidName,                      "errorAntivirusInvalidName"},
    {MessageId::antivirusApplicationDoesNotExist, "errorAntivirusApplicationNoExist"},
    {MessageId::noScannerActions,                 "errorAntivirusNoActions"},
    {MessageId::scannerAlreadyExists,             "errorAntivirusScannerAlreadyExists"},
    {MessageId::maxScansIsZero,                   "errorAntivirusMaxScansTooLow"},
};
constexpr ErrorKey scannerTestErrors[] = {
    {MessageId::notEnoughResources,               "errorAntivirusScannerNotEnoughResources"},
    {MessageId::accessFailed,                     "errorAntivirusScannerAccessFailed"},
    {MessageId::scannerMissedTestVirus,           "errorAntivirusScannerNoDetect"},
    {MessageId::antivirusApplicationDoesNotExist, "errorAntivirusScannerNoApplication"},
};
// clang-format on

Status validatePart(const ContentFilterConditionSettingsEx& part) { return part.condition.validate(); }
Status validatePart(const FilterActionRecord auto& part) { return part.validate(); }

// Conditions and actions that were posted must be valid, even those of a rule or scanner that is switched off.
template <class Part>
Status validateIfPosted(const JsonValue& posted, const std::vector<Part>& parts) {
    if (!posted.isList()) return {};
    for (const Part& part : parts)
        if (const Status valid = validatePart(part); !valid) return valid;
    return {};
}
Status validateParts(const JsonValue& element, const ContentFilterRuleSettings& rule) {
    const Status valid = validateIfPosted(element.get("conditions"), rule.conditions);
    return valid ? validateIfPosted(element.get("actions"), rule.actions) : valid;
}
Status validateParts(const JsonValue& element, const AntivirusScannerSettings& scanner) {
    return validateIfPosted(element.get("actions"), scanner.actions);
}

bool saysAllOf(const JsonValue& object, const JsonValue& shown) {
    return std::ranges::all_of(shown.members(),
                               [&](const auto& member) { return object.get(member.first) == member.second; });
}

// Rules or scanners. One that comes back as it was shown stays exactly as it is, also when a file that it needs has
// vanished since.
template <class Entry, MessageId taken>
void filters(Fields& field, std::string_view key, FilterList<Entry, taken>& list, void (*table)(Fields&, Entry&)) {
    field.records(key, list, table, [&](const JsonValue& element, const auto& stored) -> Status {
        const Entry* original = stored.find(element.get("originalName").viewText());
        Entry entry = original && !original->name.empty() ? *original : Entry();
        const Status read = fieldsFromJson(element, entry, table);

        if (const Entry* namesake = stored.find(entry.name)) {
            const JsonValue shown = fieldsToJson(*namesake, table);
            if (saysAllOf(element, shown) || (read && saysAllOf(fieldsToJson(entry, table), shown))) {
                if (list.has(entry.name)) return taken;
                list.items.push_back(*namesake);  // it is checked with the whole list
                return {};
            }
        }
        if (!read) return read;
        const Status valid = validateParts(element, entry);
        return valid ? list.add(entry) : valid;
    });
}

}  // namespace

void contentFilteringFields(Fields& field, ContentFilteringSettings& s) {
    field("isEnabled", s.enabled);
    filters(field, "rules", s.rules, ruleFields);
}

void antivirusFilteringFields(Fields& field, AntivirusFilteringSettings& s) {
    field("isEnabled", s.enabled);
    field("maxSimultaneousScans", s.maxSimultaneousScans);
    filters(field, "scanners", s.scanners, scannerFields);
}

BaseVM getContentFiltering(RAApi& api) { return showSettings<ContentFilteringSettings>(api, contentFilteringFields); }
BaseVM postContentFiltering(RAApi& api) {
    return answerSave(api, "Update Content Filtering Settings",
                      updateFromForm<ContentFilteringSettings>(api, contentFilteringFields), contentFilterErrors);
}

BaseVM getAntivirusFiltering(RAApi& api) {
    return showSettings<AntivirusFilteringSettings>(api, antivirusFilteringFields);
}
BaseVM postAntivirusFiltering(RAApi& api) {
    return answerSave(api, "Update Antivirus Filtering Settings",
                      updateFromForm<AntivirusFilteringSettings>(api, antivirusFilteringFields), antivirusErrors);
}

BaseVM postAntivirusScannerTest(RAApi& api) {
    AntivirusScannerSettings scanner;
    (void)fieldsFromForm(api.form(), scanner, scannerProgramFields, Absent::clears);
    const Status works = api.server().testAntivirusScanner(scanner);
    api.logOutcome("Test Antivirus Scanner", scanner.application, works);
    return makeTestResponse(works ? "" : errorKeyOf(works.error(), scannerTestErrors, "errorText"));
}

}  // namespace ovx
