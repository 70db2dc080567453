#include "message/email_envelope.h"

#include <charconv>

#include "core/text/strings.h"
namespace ovx {

// A list is a section with a value for each name: a name may hold any character.
void readValue(const SettingsFileIni& file, std::string_view key, NameList& value) {
    const SettingsFileIni* section = file.getSection(key);
    if (!section) return;
    value.clear();
    for (std::size_t i = 0; i < section->getValueCount(); ++i) value.add(section->getValueAt(i));
}
void writeValue(SettingsFileIni& file, std::string_view key, const NameList& value, const WriteOptions&) {
    if (value.empty()) return;
    if (SettingsFileIni* section = file.addSection(key))
        for (const std::string& name : value.items()) section->setValue("-", name);
}

std::string_view spfResultName(SPFResult result) {
    switch (result) {
        case SPFResult::neutral: return "NEUTRAL";
        case SPFResult::pass: return "PASS";
        case SPFResult::fail: return "FAIL";
        case SPFResult::softFail: return "SOFTFAIL";
        case SPFResult::none: return "NONE";
        case SPFResult::tempError: return "TEMPERROR";
        case SPFResult::permError: return "PERMERROR";
    }
    return {};
}

void readValue(const SettingsFileIni& file, std::string_view key, SPFResult& value) {
    const auto number = file.getUInt(key);
    if (number && *number <= unsigned(SPFResult::permError)) value = SPFResult(*number);
}
void writeValue(SettingsFileIni& file, std::string_view key, SPFResult value, const WriteOptions&) {
    file.setUInt(key, unsigned(value));
}

void readValue(const SettingsFileIni& file, std::string_view key, float& value) {
    const auto text = file.getValue(key);
    if (text && std::from_chars(text->data(), text->data() + text->size(), value).ec != std::errc()) value = 0;
}
void writeValue(SettingsFileIni& file, std::string_view key, float value, const WriteOptions&) {
    file.setValue(key, floatToString(value));
}

}  // namespace ovx
