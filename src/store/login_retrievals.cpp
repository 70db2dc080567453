#include "store/login_retrievals.h"

#include "records/retrieval/pop3_retr_user.h"
namespace ovx {

void triggerRetrievalsOfLogin(RetrievalTrigger& retrievals, const IPAddress& client, AccountControl& account,
                              const Logging& log) {
    const auto list = account.load<POP3RetrUser>();
    if (!list || list->enabledConnectionCount() == 0) return;
    const Status status = retrievals.triggerUserRetrievals(client, account.getEmailAddress(), *list);
    if (status)
        log.logResult("Trigger POP3 Retrieval", {}, true);
    else
        log.logError("Trigger POP3 Retrieval", {}, status.error());
}

}  // namespace ovx
