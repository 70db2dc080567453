#include "retrieval/pop3_retr_triggers.h"

#include <algorithm>

#include "core/time/date_time.h"
namespace ovx {

Status POP3RetrTriggers::canTrigger(const IPAddress& client, const std::string& customer,
                                    const POP3RetrSettings& limits) {
    refresh();
    const unsigned half = std::max(limits.maxTriggersPerDay / 2, 1u);
    if (total_ >= limits.maxTriggersPerDay || (!customer.empty() && perCustomer_[customer] >= half))
        return MessageId::pop3RetrDailyLimitReached;
    if (perClient_[client] >= limits.maxTriggersPerDayPerIP) return MessageId::pop3RetrDailyIPLimitReached;
    return {};
}

void POP3RetrTriggers::recordTrigger(const IPAddress& client, const std::string& customer) {
    refresh();
    ++total_;
    ++perClient_[client];
    ++perCustomer_[customer];
}

void POP3RetrTriggers::refresh() {
    const std::int64_t today = DateTime::now().diffDays({});
    if (today == day_) return;
    day_ = today;
    total_ = 0;
    perClient_.clear();
    perCustomer_.clear();
}

}  // namespace ovx
