#pragma once
#include <string_view>
#include <vector>

#include "records/retrieval/pop3_retr_connection.h"
namespace ovx {

// Lets the download histories below `stateRoot` follow a list of retrievals that was just saved. A history belongs to a
// remote mailbox, which is a user at a host, and stays for as long as any retrieval names that: a new password takes it
// along. What nobody names any more is deleted.
void followRetrievals(std::string_view stateRoot, const std::vector<POP3RetrConnection>& before,
                      const std::vector<POP3RetrConnection>& after);

}  // namespace ovx
