#pragma once
#include <cstdint>
#include <string>
#include <unordered_map>

#include "core/ip_address.h"
#include "core/result.h"
#include "records/retrieval/pop3_retr_settings.h"
namespace ovx {

// Counts the retrievals that clients have asked for today: in all, by their address, and by whose their accounts are. A
// customer leaves half of the day to the others, since he may come from any number of addresses. Its owner locks it.
class POP3RetrTriggers {
public:
    // `customer` is empty where there is but one.
    Status canTrigger(const IPAddress& client, const std::string& customer, const POP3RetrSettings& limits);
    void recordTrigger(const IPAddress& client, const std::string& customer);

private:
    void refresh();

    std::int64_t day_ = 0;  // of the local calendar
    unsigned total_ = 0;
    ByClient<unsigned> perClient_;
    std::unordered_map<std::string, unsigned> perCustomer_;
};

}  // namespace ovx
