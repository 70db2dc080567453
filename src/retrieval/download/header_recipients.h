#pragma once
#include <optional>

#include "message/email.h"
#include "records/retrieval/pop3_retr_auto.h"
namespace ovx {
class Accounts;

// Whom a finished message of a domain-wide retrieval is for: the fixed addresses, and those of its header that the
// retrieval's rules accept. Where a server on its way has noted for whom it came, that alone counts: a blind copy or a
// mailing list's mail names him nowhere else, and "To" names all who got one of their own. But "Delivered-To" can be
// the mailbox that everybody's mail lies in, or one that only that server knows: then "To" and "Cc" count while they
// name people here. Nothing when that cannot be said just now, which is not the same as nobody.
std::optional<AddressesInOrder> collectRecipients(const Email& mail, const POP3RetrAuto& retrieval,
                                                  const Accounts& accounts);

}  // namespace ovx
