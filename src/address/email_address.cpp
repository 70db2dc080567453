#include "address/email_address.h"

#include "core/text/base64.h"
#include "core/text/strings.h"

namespace ovx {
namespace {
constexpr std::size_t mostName = 100;
}

void EmailAddress::setAddress(std::string_view address) { address_ = truncateString(address, longestAddress); }
void EmailAddress::setPersonalName(std::string_view name) { personalName_ = truncateString(name, mostName); }

std::string_view EmailAddress::getLocalPart() const {
    const auto at = address_.rfind('@');
    if (at == address_.npos) return {};
    const std::string_view name = std::string_view(address_).substr(0, at);
    const bool isQuoted = name.size() > 2 && name.front() == '"' && name.back() == '"';
    return isQuoted && isValidLocalPart(name.substr(1, at - 2)) ? name.substr(1, at - 2) : name;
}
std::string_view EmailAddress::getDomain() const {
    const auto at = address_.rfind('@');
    if (at == address_.npos) return {};
    const std::string_view domain = std::string_view(address_).substr(at + 1);
    const auto last = domain.find_last_not_of('.');
    return last == domain.npos ? domain : domain.substr(0, last + 1);
}
void EmailAddress::setDomain(std::string_view domain) {
    setAddress(address_.substr(0, address_.rfind('@')) + '@' + std::string(domain));
}

bool EmailAddress::isSameAddress(const EmailAddress& other) const {
    if (equalsNoCase(address_, other.address_)) return true;
    return !getDomain().empty() && hasDomain(other.getDomain()) && equalsNoCase(getLocalPart(), other.getLocalPart());
}

std::string EmailAddress::formatForHeader(bool encodeName, std::string_view charset) const {
    std::string address = withoutLineBreaks(address_);
    std::erase_if(address, [](char c) { return c == '<' || c == '>'; });
    if (personalName_.empty()) return address.empty() ? address : '<' + address + '>';

    std::string name = withoutLineBreaks(personalName_);
    replaceAll(name, "\\", "\\\\");
    replaceAll(name, "\"", "\\\"");
    if (encodeName && containsNonAscii(name)) name = "=?" + std::string(charset) + "?B?" + base64Encode(name) + "?=";
    return '"' + name + "\" <" + address + '>';
}

void EmailAddress::load(const SettingsFileIni& section) {
    loadAddress(section, "address");
    if (const auto name = section.getValue("personalname")) setPersonalName(*name);
}
void EmailAddress::save(SettingsFileIni& section) const {
    saveAddress(section, "address");
    section.setValue("personalname", personalName_);
}
bool EmailAddress::loadAddress(const SettingsFileIni& section, std::string_view key) {
    const auto text = section.getValue(key);
    if (text) setAddress(*text);
    return text.has_value();
}
void EmailAddress::loadAddressAt(const SettingsFileIni& section, std::size_t index) {
    setAddress(section.getValueAt(index));
}
void EmailAddress::saveAddress(SettingsFileIni& section, std::string_view key) const {
    section.setValue(key, address_);
}

void readValue(const SettingsFileIni& file, std::string_view key, EmailAddress& value) { value.loadAddress(file, key); }
void writeValue(SettingsFileIni& file, std::string_view key, const EmailAddress& value, const WriteOptions&) {
    value.saveAddress(file, key);
}
void readValue(const SettingsFileIni& file, std::string_view key, std::vector<EmailAddress>& list) {
    const SettingsFileIni* section = file.getSection(key);
    if (!section) return;
    list.clear();
    for (std::size_t i = 0; i < section->getSectionCount(); ++i) list.emplace_back().load(section->getSectionAt(i));
}
void writeValue(SettingsFileIni& file, std::string_view key, const std::vector<EmailAddress>& list,
                const WriteOptions&) {
    if (SettingsFileIni* section = file.addSection(key))
        for (const EmailAddress& address : list) address.save(*section->addSection("-"));
}

}  // namespace ovx
