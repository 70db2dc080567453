#pragma once
#include <string_view>
#include <vector>

#include "address/email_address.h"
namespace ovx {

// Adds the addresses of a header value to a list that holds 1000 at the most. Groups give their members. Names stay
// encoded; an entry without an address is a name alone.
void parseAddressList(std::string_view text, std::vector<EmailAddress>& out);
EmailAddress parseFirstAddress(std::string_view text);  // empty when there is none

}  // namespace ovx
