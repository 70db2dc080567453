#include "records/store/personal_data.h"

#include <algorithm>
namespace ovx {

bool PersonalData::setSignUpField(std::string_view name, std::string_view value) {
    const SignUpField field{name, value};
    removeSignUpField(field.name.str());
    if (signUpFields.size() >= mostSignUpFields || field.name.empty()) return false;
    signUpFields.push_back(field);
    return true;
}
void PersonalData::removeSignUpField(std::string_view name) {
    const auto found = std::find_if(signUpFields.begin(), signUpFields.end(),
                                    [&](const SignUpField& field) { return equalsNoCase(field.name.str(), name); });
    if (found != signUpFields.end()) signUpFields.erase(found);
}

void PersonalData::noteOwn(const AddressBookEntry& before) {
    if (card.postalCode != before.postalCode) ownPostalCode = card.postalCode;
    if (card.telephoneNumber != before.telephoneNumber) ownTelephone = card.telephoneNumber;
}

Status PersonalData::validate() const {
    if (const Status valid = card.validateText(); !valid) return valid;
    const auto hasLineEnd = [](const std::string& text) { return text.find_first_of("\r\n") != text.npos; };
    for (const auto& [name, value] : signUpFields)
        if (name.empty() || hasLineEnd(name) || hasLineEnd(value)) return MessageId::invalidPersonalOptions;
    return {};
}

void PersonalData::readValues(const SettingsFileIni& file) {
    card.readValues(file);
    signUpFields.clear();
    const SettingsFileIni* fields = file.getSection("othersignupfields");
    for (std::size_t i = 0; fields && i < fields->getSectionCount(); ++i) {
        const auto name = fields->getSectionAt(i).getValue("name"), value = fields->getSectionAt(i).getValue("value");
        if (name && value) setSignUpField(*name, *value);
    }
}

}  // namespace ovx
