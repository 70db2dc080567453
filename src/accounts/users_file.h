#pragma once
#include <string_view>

#include "core/result.h"
#include "core/settings/settings_file.h"
#include "records/accounts/odbc_user_row.h"
namespace ovx {

// "users.ini" of any account root, for moving users between it and the database; nobody else edits meanwhile.
Status readUsersFile(std::string_view root, SettingsFileIni& tree);
Status writeUsersFile(std::string_view root, const SettingsFileIni& tree);
// A section of that file as a row of the database's table, and the other way round.
ODBCUserRow toUserRow(const SettingsFileIni& section, bool scramble);
void putUserRow(SettingsFileIni& section, const ODBCUserRow& row, bool scramble);

}  // namespace ovx
