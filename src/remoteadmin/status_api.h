#pragma once
#include "remoteadmin/ra_api.h"
namespace ovx {

BaseVM getStatus(MailSystem& system);  // of the services, the filters, the accounts and the logs
BaseVM postReinitialise(RAApi& api);   // puts all that was saved in force, and answers when that is done

}  // namespace ovx
