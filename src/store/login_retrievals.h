#pragma once
#include "core/logs/logging.h"
#include "message/service_neighbours.h"
#include "store/account_control.h"
namespace ovx {

// Has the remote mailboxes of somebody who has just logged in fetched, when any is switched on. Whether it works is
// logged and does not concern the login.
void triggerRetrievalsOfLogin(RetrievalTrigger& retrievals, const IPAddress& client, AccountControl& account,
                              const Logging& log);

}  // namespace ovx
