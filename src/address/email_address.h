#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "address/address_rules.h"
#include "core/settings/settings_fields.h"
namespace ovx {

// An address with an optional personal name. It holds what it is given: whoever needs a valid address asks `isValid`.
class EmailAddress {
public:
    EmailAddress() = default;
    explicit EmailAddress(std::string_view address, std::string_view personalName = {})
        : address_(address), personalName_(personalName) {}

    const std::string& getAddress() const { return address_; }
    const std::string& getPersonalName() const { return personalName_; }
    static constexpr std::size_t longestAddress = 255;
    void setAddress(std::string_view address);    // cut to that
    void setPersonalName(std::string_view name);  // cut to 100 bytes
    void clear() { *this = {}; }
    bool empty() const { return address_.empty(); }

    // Both sides of the last "@"; empty when there is none. They look into this object. A name that needs no quotes has
    // none here, and a domain no dot at its end: they lead to the same mailbox.
    std::string_view getLocalPart() const;
    std::string_view getDomain() const;
    void setDomain(std::string_view domain);
    bool hasDomain(std::string_view domain) const { return equalsNoCase(getDomain(), domain); }

    bool isValid() const { return address_.size() <= longestAddress && isValidEmailAddress(address_); }
    // Whether both lead to the same mailbox: letter case and personal names do not count, nor quotes that change
    // nothing. `==` compares every byte.
    bool isSameAddress(const EmailAddress& other) const;
    bool operator==(const EmailAddress&) const = default;

    // As it stands in a header: "Name" <address>, or <address> alone. With `encodeName` a name beyond ASCII becomes an
    // encoded word of its `charset`.
    std::string formatForHeader(bool encodeName = false, std::string_view charset = "utf-8") const;

    // With the personal name, as the keys "address" and "personalname". What is missing stays as it is.
    void load(const SettingsFileIni& section);
    void save(SettingsFileIni& section) const;
    // The address alone. False when the key is missing.
    bool loadAddress(const SettingsFileIni& section, std::string_view key);
    void loadAddressAt(const SettingsFileIni& section, std::size_t index);  // whatever its key
    void saveAddress(SettingsFileIni& section, std::string_view key) const;

private:
    std::string address_, personalName_;
};

// "localPart@domain"
inline std::string joinAddress(std::string_view localPart, std::string_view domain) {
    return std::string(localPart).append("@").append(domain);
}

// A field of a record holds the address alone; a list is a section with a section "-" for each, names included.
void readValue(const SettingsFileIni& file, std::string_view key, EmailAddress& value);
void writeValue(SettingsFileIni& file, std::string_view key, const EmailAddress& value, const WriteOptions&);
void readValue(const SettingsFileIni& file, std::string_view key, std::vector<EmailAddress>& list);
void writeValue(SettingsFileIni& file, std::string_view key, const std::vector<EmailAddress>& list,
                const WriteOptions&);

}  // namespace ovx
