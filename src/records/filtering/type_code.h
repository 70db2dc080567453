#pragma once
#include <optional>
#include <string_view>

#include "core/settings/settings_file.h"
#include "core/text/strings.h"
namespace ovx {

// The stored code of a kind of condition or action. What is no number has none: taken for 0, as other settings do, it
// would mean every message, or delete it.
inline std::optional<unsigned> getTypeCode(const SettingsFileIni& file, std::string_view key) {
    const auto text = file.getValue(key);
    const std::string_view digits = trim(text.value_or(""));
    if (digits.empty() || !isAllDigits(digits)) return {};
    return textToULong(digits, true);
}

}  // namespace ovx
