#pragma once
#include <string_view>
#include <vector>

#include "address/email_address.h"
namespace ovx {

// Adds the addresses of a header value to a list that holds `most` of them. Groups give their members. Names stay
// encoded; an entry without an address is a name alone.
constexpr std::size_t mostListedAddresses = 1000;
void parseAddressList(std::string_view text, std::vector<EmailAddress>& out, std::size_t most = mostListedAddresses);
EmailAddress parseFirstAddress(std::string_view text);  // empty when there is none

}  // namespace ovx
