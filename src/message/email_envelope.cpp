#include "message/email_envelope.h"

#include <charconv>

#include "core/text/strings.h"
namespace ovx {

void EmailEnvelope::readValues(const SettingsFileIni& file) {
    NameList owners;
    readValue(file, "redirectedby", owners);
    for (Recipient& recipient : recipients) recipient.sentOnBy.addAll(owners);
    passedAccounts.addAll(owners);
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
