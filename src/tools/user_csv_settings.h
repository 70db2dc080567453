#pragma once
#include <string>
#include <string_view>

#include "core/result.h"
namespace ovx {

class SettingsFileCSV;

// Which columns an export of users has, and their names.
// clang-format off
struct UserCSVExportSettings {
    bool        useEnabled        = true;
    std::string enabledField      = "Enabled";
    std::string enabledTrue       = "1";
    std::string enabledFalse      = "0";
    bool        useDomain         = true;
    std::string domainField       = "Domain";
    bool        useUser           = true;
    std::string userField         = "User";
    bool        useEmailAddress   = true;
    std::string emailAddressField = "Email Address";
    bool        usePassword       = true;
    std::string passwordField     = "Password";
    bool        useGroup          = true;
    std::string groupField        = "Group";
    bool        useDir            = true;
    std::string dirField          = "Directory";

    bool operator==(const UserCSVExportSettings&) const = default;
    bool isValid() const;  // there is a column, and each has its texts
};

// Which columns of a file say what about a user. A "...Set" holds for all users where no column is used.
struct UserCSVImportSettings {
    bool        indexes      = false;  // the fields are numbers of columns, from 0, and the first line is a record
    bool        useEnabled   = true;
    std::string enabledField = "Enabled";
    std::string enabledTrue  = "1";
    std::string enabledFalse = "0";
    bool        enabledSet   = true;
    bool        useDomain    = true;
    std::string domainField  = "Domain";  // this column and the next may hold whole addresses
    std::string domainSet;
    std::string userField    = "User";
    std::string passField    = "Password";
    bool        useGroup     = true;
    std::string groupField   = "Group";
    std::string groupSet;
    bool        useDir       = false;  // else the registry chooses a free folder
    std::string dirField     = "Directory";

    bool operator==(const UserCSVImportSettings&) const = default;
    bool isValid() const;  // all that is used is named
};
// clang-format on

// The columns whose titles fit the fields, as the file spells them. All are empty when it has no row of titles.
UserCSVImportSettings guessUserCsvMapping(const SettingsFileCSV& csv);
// Opens the file for an import and proposes its columns by their names; a field that none fits is empty.
Result<UserCSVImportSettings> mapUserCSVColumns(std::string_view path, SettingsFileCSV& csv);

}  // namespace ovx
