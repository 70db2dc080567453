#include "accounts/mailing_list.h"

namespace ovx {

// Until lists know their members, mail for them waits.
bool MailingList::loadState() { return false; }
bool MailingList::saveState() { return false; }
void MailingList::handleMessage(Email&, const EmailAddress&, const Sender&, const EmailAddress&, const MessageStore&,
                                std::vector<EmailPtr>&) {}

}  // namespace ovx
