#pragma once
#include <string>
#include <string_view>

#include "core/settings/settings_store.h"
namespace ovx {

// For tests: records from and to the text of their file, with plain line ends and without its mark.
template <class Record>
Record recordFrom(std::string_view text) {
    SettingsFileIni file(true);
    file.parse(text);
    return SettingsStoreIni<Record>::read(file);
}
template <class Record>
std::string textOf(const Record& record, bool encryptPasswords = false) {
    SettingsFileIni file(true);
    writeFields(file, record, {encryptPasswords});
    return stripCarriageReturns(file.text()).substr(3);
}

}  // namespace ovx
