#pragma once
#include <cstdint>
#include <map>
#include <string>

#include "accounts/registry/registry.h"
#include "core/ip_address.h"
#include "records/retrieval/pop3_retr_settings.h"
namespace ovx {

// Counts the retrievals that clients have asked for today: in all, by their address, and by the domain of their
// account. A domain leaves half of the day to the others, since its administrator may come from any number of
// addresses. Its owner locks it.
class POP3RetrTriggers {
public:
    Status canTrigger(const IPAddress& client, std::string_view domain, const Registry& registry,
                      const POP3RetrSettings& limits);
    void recordTrigger(const IPAddress& client, std::string_view domain);

private:
    void refresh();

    std::int64_t day_ = 0;  // of the local calendar
    unsigned total_ = 0;
    ByClient<unsigned> perClient_;
    std::map<std::string, unsigned, LessNoCase> perDomain_;
};

}  // namespace ovx
