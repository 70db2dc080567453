#pragma once
#include <span>
#include <string>
#include <string_view>

#include "core/text/json.h"
#include "http/http_body.h"
#include "records/store/address_book_entry.h"
namespace ovx {

// One field of a contact's card in every form that shows one: address book, personal information, sign-up and the
// domain administrator's user.
struct ContactField {
    std::string_view key;  // in forms and in replies
    std::string (*get)(const AddressBookEntry& card);
    void (*set)(AddressBookEntry& card, std::string_view text);
    MessageId refusal;  // what the card's check says of a bad value
    std::string_view error, errorInGB = {};

    std::string_view errorFor(const AddressBookEntry& card) const;  // some names depend on the card's country
};
std::span<const ContactField> contactFields();
const ContactField* findContactField(std::string_view key);  // in any letter case; null when there is none

JsonValue::Object contactToJson(const AddressBookEntry& card);
// Every one, also what is absent and so empty, unless the form was shown the card.
void readContactFields(const POSTReader& posted, AddressBookEntry& card);
// The key for a card that was refused; `otherwise` when no field is to blame.
std::string_view contactErrorKey(MessageId refusal, const AddressBookEntry& card, std::string_view otherwise);

}  // namespace ovx
