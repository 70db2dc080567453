#pragma once
#include <string_view>
#include <vector>

#include "records/store/address_book.h"
namespace ovx {

// Whom a field of the form means: valid addresses, and contacts and groups of the book by their names, divided by ","
// or ";". Each comes once, with the name that the book has for it. All else is dropped, and so is what stands in
// quotes.
std::vector<EmailAddress> splitRecipients(std::string_view text, const AddressBook& book);

}  // namespace ovx
