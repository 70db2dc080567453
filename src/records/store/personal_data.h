#pragma once
#include <string_view>
#include <vector>

#include "records/store/address_book_entry.h"
namespace ovx {

// What an account says of its owner; the file "personal.ini".
// clang-format off
struct PersonalData {
    struct SignUpField {
        CutText<100> name;  // never empty, unique without regard to letter case
        CutText<255> value;
        bool operator==(const SignUpField&) const = default;

        template <class Record, class Field>
        static void eachField(Record& r, Field&& field) {
            field("name",  r.name);
            field("value", r.value);
        }
    };
    static constexpr std::size_t mostSignUpFields = 200;

    AddressBookEntry card;                  // its address is the account's own
    // What he has entered himself, and so knows when he has forgotten his password. The card may hold what others know.
    CutText<255> ownPostalCode, ownTelephone;
    std::vector<SignUpField> signUpFields;  // what else was asked when the account was made; change it with `set...`

    bool operator==(const PersonalData&) const = default;
    // A known name gets the new value and moves to the end. False for an empty name and when there are too many.
    bool setSignUpField(std::string_view name, std::string_view value);
    void removeSignUpField(std::string_view name);
    void noteOwn(const AddressBookEntry& before);  // he has just changed the card
    Status validate() const;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        AddressBookEntry::eachField(r.card, field);
        field("ownpostalcode", r.ownPostalCode);
        field("owntelephone", r.ownTelephone);
        field("othersignupfields", r.signUpFields);
    }
    void readValues(const SettingsFileIni& file);
};
// clang-format on

}  // namespace ovx
