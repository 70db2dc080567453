#include "retrieval/pop3_retr_triggers.h"

#include "core/time/date_time.h"
namespace ovx {

Status POP3RetrTriggers::canTrigger(const IPAddress& client, const POP3RetrSettings& limits) {
    refresh();
    if (total_ >= limits.maxTriggersPerDay) return MessageId::pop3RetrDailyLimitReached;
    const auto known = perClient_.find(client);
    if (known != perClient_.end() && known->second >= limits.maxTriggersPerDayPerIP)
        return MessageId::pop3RetrDailyIPLimitReached;
    return {};
}

void POP3RetrTriggers::recordTrigger(const IPAddress& client) {
    refresh();
    ++total_;
    ++perClient_[client];
}

void POP3RetrTriggers::refresh() {
    const std::int64_t today = DateTime::now().diffDays({});
    if (today == day_) return;
    day_ = today;
    total_ = 0;
    perClient_.clear();
}

}  // namespace ovx
