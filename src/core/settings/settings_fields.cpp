#include "core/settings/settings_fields.h"

#include "core/text/line_ends.h"
namespace ovx {

void readValue(const SettingsFileIni& file, std::string_view key, bool& value) {
    value = file.getBool(key).value_or(value);
}
void readValue(const SettingsFileIni& file, std::string_view key, int& value) {
    value = file.getInt(key).value_or(value);
}
void readValue(const SettingsFileIni& file, std::string_view key, unsigned& value) {
    value = file.getUInt(key).value_or(value);
}
void readValue(const SettingsFileIni& file, std::string_view key, std::string& value) {
    if (const auto text = file.getValue(key)) value = *text;
}
void readValue(const SettingsFileIni& file, std::string_view key, std::int64_t& value) {
    if (const auto text = file.getValue(key)) value = textToInt64(*text);
}
void readValue(const SettingsFileIni& file, std::string_view key, MultiLineText& value) {
    if (const auto text = file.getMultiLineValue(key)) value.text = withLineEnds(*text);
}
void readValue(const SettingsFileIni& file, std::string_view key, DateTime& value) {
    if (const auto text = file.getValue(key)) value = DateTime::fromText(*text);
}
void readValue(const SettingsFileIni& file, std::string_view key, ExtensionList& value) {
    if (const auto text = file.getValue(key)) value = ExtensionList(*text);
}
void readValue(const SettingsFileIni& file, std::string_view key, Password& value) {
    // One that was pasted may have been kept with its line end, which nobody can type.
    if (const auto text = file.getValue(key)) value.text = withoutLineBreaks(decodePassword(*text));
}
void readValue(const SettingsFileIni& file, std::string_view key, std::vector<std::string>& list) {
    const SettingsFileIni* section = file.getSection(key);
    if (!section) return;
    list.clear();
    for (std::size_t i = 0; i < section->getValueCount(); ++i) list.push_back(section->getValueAt(i));
}

void writeValue(SettingsFileIni& file, std::string_view key, bool value, const WriteOptions&) {
    file.setBool(key, value);
}
void writeValue(SettingsFileIni& file, std::string_view key, int value, const WriteOptions&) {
    file.setInt(key, value);
}
void writeValue(SettingsFileIni& file, std::string_view key, unsigned value, const WriteOptions&) {
    file.setUInt(key, value);
}
void writeValue(SettingsFileIni& file, std::string_view key, const std::string& value, const WriteOptions&) {
    file.setValue(key, value);
}
void writeValue(SettingsFileIni& file, std::string_view key, std::int64_t value, const WriteOptions&) {
    file.setInt(key, value);
}
void writeValue(SettingsFileIni& file, std::string_view key, const MultiLineText& value, const WriteOptions&) {
    file.setMultiLineValue(key, value.text);
}
void writeValue(SettingsFileIni& file, std::string_view key, const DateTime& value, const WriteOptions&) {
    file.setValue(key, value.isZero() ? std::string() : value.toText());
}
void writeValue(SettingsFileIni& file, std::string_view key, const ExtensionList& value, const WriteOptions&) {
    file.setValue(key, value.join(';'));
}
void writeValue(SettingsFileIni& file, std::string_view key, const Password& value, const WriteOptions& options) {
    file.setValue(key, storedPassword(value.text, options.encryptPasswords));
}
void writeValue(SettingsFileIni& file, std::string_view key, const GuardedPassword& value, const WriteOptions&) {
    file.setValue(key, encodePassword(value.text));
}
void writeValue(SettingsFileIni& file, std::string_view key, const std::vector<std::string>& list,
                const WriteOptions&) {
    if (SettingsFileIni* section = file.addSection(key))
        for (const std::string& item : list) section->setValue("-", item);
}

}  // namespace ovx
