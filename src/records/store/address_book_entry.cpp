#include "records/store/address_book_entry.h"

#include "address/address_rules.h"
#include "core/text/strings.h"
namespace ovx {
namespace {
bool isOneLine(const std::string& text) { return text.find_first_of("\r\n") == text.npos; }
bool isNameFit(const std::string& name) {
    return isOneLine(name) && (name.empty() || name.find_first_not_of(' ') != name.npos);
}
}  // namespace

void readValue(const SettingsFileIni& file, std::string_view key, ContactName& value) {
    if (const auto text = file.getValue(key)) value = *text;
}

void AddressBookEntry::readValues(const SettingsFileIni&) {
    if (countryCode.str() == "UK") countryCode = "GB";
}

void AddressBookEntry::setEmailAddress(const EmailAddress& address) {
    userId = address.getLocalPart();
    domainComponent = address.getDomain();
}
EmailAddress AddressBookEntry::getEmailAddress() const {
    EmailAddress address;
    address.setPersonalName(surname.empty() ? givenName.str() : givenName.str() + " " + surname.str());
    if (!userId.empty() && !domainComponent.empty()) address.setAddress(userId.str() + "@" + domainComponent.str());
    return address;
}
// Asked of every contact for each message that comes in, so no address is built.
bool AddressBookEntry::hasEmailAddress(const EmailAddress& address) const {
    if (userId.empty() || domainComponent.empty()) return address.empty();
    return equalsNoCase(address.getLocalPart(), userId.str()) && address.hasDomain(domainComponent.str());
}
std::string AddressBookEntry::getFullName() const { return std::string(trim(givenName.str() + " " + surname.str())); }

Status AddressBookEntry::validate() const {
    // A single character was always let through.
    if (userId.str().size() > 1 && !isValidLocalPart(userId.str())) return MessageId::invalidContactEmailUser;
    if (domainComponent.str().size() > 1 && !isValidMailDomain(domainComponent.str()))
        return MessageId::invalidContactEmailDomain;
    return validateText();
}
Status AddressBookEntry::validateText() const {
    if (!isNameFit(commonName)) return MessageId::invalidContactDisplayName;
    const std::pair<const std::string&, MessageId> lines[] = {
        {givenName, MessageId::invalidContactFirstName},     {surname, MessageId::invalidContactSurname},
        {organization, MessageId::invalidContactCompany},    {organizationalUnit, MessageId::invalidContactDepartment},
        {street, MessageId::invalidContactStreet},           {state, MessageId::invalidContactRegion},
        {locality, MessageId::invalidContactCity},           {postalCode, MessageId::invalidContactPostalCode},
        {countryCode, MessageId::invalidContactCountry},     {telephoneNumber, MessageId::invalidContactTelephone},
        {description, MessageId::invalidContactDescription},
    };
    for (const auto& [text, error] : lines)
        if (!isOneLine(text)) return error;
    return {};
}

void AddressBookGroup::renameMember(std::string_view oldName, std::string_view newName) {
    if (members.remove(oldName)) members.add(std::string(newName));
}
Status AddressBookGroup::validate() const {
    if (!isNameFit(commonName)) return MessageId::invalidContactDisplayName;
    if (!isOneLine(description)) return MessageId::invalidContactDescription;
    return {};
}

}  // namespace ovx
