#pragma once
#include <string_view>

#include "core/result.h"
#include "core/settings/settings_file.h"
namespace ovx {

// "users.ini" of any account root, for moving users between it and the database; nobody else edits meanwhile.
Status readUsersFile(std::string_view root, SettingsFileIni& tree);
Status writeUsersFile(std::string_view root, const SettingsFileIni& tree);

}  // namespace ovx
