#pragma once
#include <string>
#include <vector>

#include "message/service_neighbours.h"
#include "records/retrieval/pop3_retr_user.h"
#include "store/account_control.h"
namespace ovx {

// For tests: notes what other services are told of logins.
class Neighbours : public LoginWitness, public RetrievalTrigger {
public:
    void registerPOPBeforeSMTP(const IPAddress& client, const SaslLogin& login) override {
        seen.push_back(client.toString() + " " + login.user);
    }
    bool isRetrievalEnabled() const override { return true; }
    Status triggerUserRetrievals(const IPAddress&, const EmailAddress& account, const POP3RetrUser& list) override {
        fetched.push_back(list.connections().at(0).host.str() + " for " + account.getAddress());
        return {};
    }
    std::vector<std::string> seen, fetched;

    static void addRemoteMailbox(AccountControl& account, std::string_view host, bool enabled = true) {
        POP3RetrUser list;
        POP3RetrConnection remote;
        remote.host = host;
        remote.enabled = enabled;
        (void)list.addConnection(remote);
        (void)account.save(list);
    }
};

}  // namespace ovx
