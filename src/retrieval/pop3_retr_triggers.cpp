#include "retrieval/pop3_retr_triggers.h"

#include <algorithm>

#include "core/time/date_time.h"
namespace ovx {

Status POP3RetrTriggers::canTrigger(const IPAddress& client, std::string_view domain, const Registry& registry,
                                    const POP3RetrSettings& limits) {
    refresh();
    if (total_ >= limits.maxTriggersPerDay) return MessageId::pop3RetrDailyLimitReached;
    const auto known = perClient_.find(client);
    if (known != perClient_.end() && known->second >= limits.maxTriggersPerDayPerIP)
        return MessageId::pop3RetrDailyIPLimitReached;
    const unsigned half = std::max(limits.maxTriggersPerDay / 2, 1u);
    if (total_ < half) return {};
    for (const Registry::DomainNames& hand : registry.domainsInOneHand(domain)) {
        unsigned own = 0;
        for (const std::string& one : hand)
            if (const auto used = perDomain_.find(one); used != perDomain_.end()) own += used->second;
        if (own >= (hand.size() == 1 ? half : half + half / 2)) return MessageId::pop3RetrDailyLimitReached;
    }
    return {};
}

void POP3RetrTriggers::recordTrigger(const IPAddress& client, std::string_view domain) {
    refresh();
    ++total_;
    ++perClient_[client];
    ++perDomain_[std::string(domain)];
}

void POP3RetrTriggers::refresh() {
    const std::int64_t today = DateTime::now().diffDays({});
    if (today == day_) return;
    day_ = today;
    total_ = 0;
    perClient_.clear();
    perDomain_.clear();
}

}  // namespace ovx
