#pragma once
#include <optional>

#include "message/email.h"
#include "records/retrieval/pop3_retr_auto.h"
namespace ovx {
class Accounts;

// Whom a finished message of a domain-wide retrieval is for: the fixed addresses, and those of its header that the
// retrieval's rules accept. Nothing when that cannot be said just now, which is not the same as nobody.
std::optional<AddressesInOrder> collectRecipients(const Email& mail, const POP3RetrAuto& retrieval,
                                                  const Accounts& accounts);

}  // namespace ovx
