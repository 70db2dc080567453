#pragma once
#include <cstdint>

#include "core/ip_address.h"
#include "records/retrieval/pop3_retr_settings.h"
namespace ovx {

// Counts the retrievals that clients have asked for today, in all and by their address. Its owner locks it.
class POP3RetrTriggers {
public:
    Status canTrigger(const IPAddress& client, const POP3RetrSettings& limits);
    void recordTrigger(const IPAddress& client);

private:
    void refresh();

    std::int64_t day_ = 0;  // of the local calendar
    unsigned total_ = 0;
    ByClient<unsigned> perClient_;
};

}  // namespace ovx
