#include "tools/user_csv_settings.h"

#include <algorithm>
#include <initializer_list>

#include "core/files/csv_file.h"
namespace ovx {

bool UserCSVExportSettings::isValid() const {
    const std::pair<bool, std::string_view> columns[] = {{useEnabled, enabledField},
                                                         {useDomain, domainField},
                                                         {useUser, userField},
                                                         {useEmailAddress, emailAddressField},
                                                         {usePassword, passwordField},
                                                         {useGroup, groupField},
                                                         {useDir, dirField}};
    if (useEnabled && (enabledTrue.empty() || enabledFalse.empty())) return false;
    return std::ranges::any_of(columns, [](const auto& column) { return column.first; }) &&
           std::ranges::none_of(columns, [](const auto& column) { return column.first && column.second.empty(); });
}

bool UserCSVImportSettings::isValid() const {
    if (useEnabled && (enabledField.empty() || enabledTrue.empty() || enabledFalse.empty())) return false;
    return !userField.empty() && !passField.empty() && !(useDomain ? domainField : domainSet).empty() &&
           !(useGroup ? groupField : groupSet).empty() && !(useDir && dirField.empty());
}

UserCSVImportSettings guessUserCsvMapping(const SettingsFileCSV& csv) {
    UserCSVImportSettings map;
    const auto propose = [&](std::string& field, std::initializer_list<std::string_view> aliases) {
        std::size_t index = 0;
        const auto isThere = [&](std::string_view name) { return csv.findColumn(name, index); };
        field = std::ranges::any_of(aliases, isThere) ? csv.getColumnName(index) : "";
    };
    propose(map.dirField, {"dir", "directory", "accountdir", "account dir", "accountdirectory", "account directory"});
    propose(map.domainField, {"domain", "emailaddress", "email address", "e-mailaddress", "e-mail address"});
    propose(map.userField,
            {"user", "userid", "user id", "emailaddress", "email address", "e-mailaddress", "e-mail address"});
    propose(map.enabledField, {"enabled", "enable", "active", "available"});
    propose(map.groupField,
            {"group", "ingroup", "in group", "workgroup", "work group", "organizationalunit", "organizational unit"});
    propose(map.passField, {"pass", "password", "loginpassword", "login password"});
    // What every import needs is named there: only a title beside it is missing.
    map.indexes = csv.hasBadHeader() && (map.userField.empty() || map.passField.empty());
    if (map.indexes)
        for (std::string* field :
             {&map.dirField, &map.domainField, &map.userField, &map.enabledField, &map.groupField, &map.passField})
            field->clear();
    return map;
}

Result<UserCSVImportSettings> mapUserCSVColumns(std::string_view path, SettingsFileCSV& csv) {
    if (!csv.openRead(path)) return MessageId::csvFileNotOpened;
    if (csv.isUtf16()) return Status(MessageId::csvFileNotOpened, "it is saved as UTF-16; save it as UTF-8");
    using Map = UserCSVImportSettings;
    const Map standard;  // the titles of an export come first
    Map map = guessUserCsvMapping(csv);
    for (const auto field :
         {&Map::dirField, &Map::domainField, &Map::userField, &Map::enabledField, &Map::groupField, &Map::passField})
        if (std::size_t index = 0; !map.indexes && csv.findColumn(standard.*field, index)) map.*field = standard.*field;
    return map;
}

}  // namespace ovx
