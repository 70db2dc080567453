#pragma once
#include <string>
#include <string_view>

#include "address/email_address.h"
#include "core/result.h"
#include "core/text/sorted_by_name.h"
namespace ovx {

// The name that a contact is known by: cut first, then without the blanks around it.
class ContactName : public CutText<255> {
public:
    ContactName() = default;
    template <class T>
    requires std::convertible_to<T, std::string_view> ContactName(const T& text)
        : CutText(trim(truncateString(text, 255))) {}
    bool operator==(const ContactName&) const = default;
};
void readValue(const SettingsFileIni& file, std::string_view key, ContactName& value);

// One contact. The keys are the attributes of a directory server, which publishes them in this order.
// clang-format off
struct AddressBookEntry {
    ContactName  commonName;  // unique in its book
    CutText<255> userId;      // "userId@domainComponent" is the contact's address
    CutText<255> domainComponent;
    CutText<255> givenName;
    CutText<255> surname;
    CutText<255> organization;
    CutText<255> organizationalUnit;
    CutText<255> street;
    CutText<255> locality;
    CutText<255> state;
    CutText<255> postalCode;
    CutText<255> countryCode = "US";
    CutText<255> telephoneNumber;
    CutText<255> description;

    bool operator==(const AddressBookEntry&) const = default;

    void setEmailAddress(const EmailAddress& address);  // its two sides; the personal name is not taken
    EmailAddress getEmailAddress() const;               // with the name; no address unless both sides are there
    bool hasEmailAddress(const EmailAddress& address) const;
    std::string getFullName() const;

    Status validate() const;
    Status validateText() const;  // all but the address

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("commonname",         r.commonName);
        field("userid",             r.userId);
        field("domaincomponent",    r.domainComponent);
        field("givenname",          r.givenName);
        field("surname",            r.surname);
        field("organization",       r.organization);
        field("organizationalunit", r.organizationalUnit);
        field("street",             r.street);
        field("locality",           r.locality);
        field("state",              r.state);
        field("postalcode",         r.postalCode);
        field("countrycode",        r.countryCode);
        field("telephonenumber",    r.telephoneNumber);
        field("description",        r.description);
    }
    void readValues(const SettingsFileIni&);  // "UK" of older files is "GB"
};

// A name for several contacts of the same book.
struct AddressBookGroup {
    CutText<255> commonName;
    CutText<255> description;
    SortedNames  members;  // names of contacts

    bool operator==(const AddressBookGroup&) const = default;
    void renameMember(std::string_view oldName, std::string_view newName);  // nothing happens without the old one
    Status validate() const;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("commonname",  r.commonName);
        field("description", r.description);
        field("entries",     r.members);
    }
};
// clang-format on

}  // namespace ovx
