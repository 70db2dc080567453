#pragma once
#include <string_view>
namespace ovx {

// What counts as an address, a user name and a domain name everywhere in the system. Only the characters are looked at,
// with one exception: "." and ".." are no names, since folders are called after users and domains. An address elsewhere
// may have a name in quotes, "a b"@example.org.
// `furtherAllowed` are characters that count too, except inside a literal like [1.2.3.4].
bool isValidEmailAddress(std::string_view address, std::string_view furtherAllowed = {});
bool isValidLocalPart(std::string_view name, std::string_view furtherAllowed = {});
bool isValidMailDomain(std::string_view domain, std::string_view furtherAllowed = {});

}  // namespace ovx
