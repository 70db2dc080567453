#include "store/login_retrievals.h"

#include "records/retrieval/pop3_retr_user.h"
namespace ovx {

void triggerRetrievalsOfLogin(RetrievalTrigger& retrievals, const IPAddress& client, AccountControl& account,
                              const Logging& log) {
    auto list = account.load<POP3RetrUser>();
    if (!list) return;
    // Mail programs log in all day long, and a server that has to refuse them each time soon refuses the whole office.
    for (std::size_t i = list->connections().size(); i-- > 0;)
        if (retrievals.conditionOf(account.getEmailAddress(), list->connections()[i]).isToRest)
            list->removeConnection(i);
    if (list->enabledConnectionCount() == 0) return;
    const Status status = retrievals.triggerUserRetrievals(client, account.getEmailAddress(), *list);
    if (status)
        log.logResult("Trigger POP3 Retrieval", {}, true);
    else
        log.logError("Trigger POP3 Retrieval", {}, status.error());
}

}  // namespace ovx
