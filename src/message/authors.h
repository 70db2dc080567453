#pragma once
#include <optional>
#include <vector>

#include "message/email.h"
namespace ovx {

// Every address that some program may show as the one whom a message is from: all of each "From" field, in groups, in
// names and in encoded words, too. Nothing when there is none, or where it can be read in two ways.
std::optional<std::vector<EmailAddress>> findAuthors(const Email& mail);

}  // namespace ovx
