#include "delivery/outgoing/out_mail_queue.h"

#include <algorithm>

namespace ovx {
namespace {
constexpr platform::FileTime never = INT64_MAX;
platform::FileTime minutes(unsigned count) {
    return std::min<platform::FileTime>(count, 50'000'000) * 60 * 1'000'000'000;  // a century is as good as more
}
}  // namespace

OutMailQueueEntry::OutMailQueueEntry(const OutMailStatus& status)
    : fileName(status.getFileName()),
      queueEntryTime(status.queueEntryTime),
      lastSendAttemptTime(status.lastSendAttemptTime),
      warningSent(status.warningSent),
      hasDeliverable(status.hasDeliverable()),
      isDone(status.isServed()),
      domains(status.collectDomains()) {}

void OutMailQueue::applySettings(std::shared_ptr<const OutMailSettings> settings) {
    settings_ = std::move(settings);
    starts_.clear();
    decisions_.clear();
    for (auto& [number, item] : entries_) schedule(number, item);
}
void OutMailQueue::add(OutMailQueueEntry entry) {
    const Number number = next_++;
    schedule(number, entries_[number] = {std::move(entry)});
}
std::vector<OutMailQueueEntry> OutMailQueue::takeAll() {
    std::vector<OutMailQueueEntry> all;
    all.reserve(entries_.size());
    for (auto& [number, item] : entries_) all.push_back(std::move(item.entry));
    entries_.clear();
    starts_.clear();
    decisions_.clear();
    return all;
}

void OutMailQueue::schedule(Number number, Scheduled& item) {
    const OutMailQueueEntry& entry = item.entry;
    item.start = item.decision = never;
    if (entry.isDone) {
        item.decision = entry.notBefore;
    } else if (!entry.wasAttempted()) {
        item.start = std::max(entry.queueEntryTime, entry.notBefore);
    } else {
        const Limits limits = computeLimits(*settings_, entry);
        item.start = std::max(entry.lastSendAttemptTime + minutes(limits.resendDelayMins), entry.notBefore);
        item.decision = entry.hasDeliverable ? entry.queueEntryTime + minutes(limits.queueLifeMins) : 0;
        if (settings_->useSendWarningMails && !entry.warningSent)
            item.decision =
                std::min(item.decision, entry.queueEntryTime + minutes(settings_->sendWarningMailsAfterMins));
        item.decision = std::max(item.decision, entry.notBefore);
    }
    if (item.start != never) starts_.emplace(item.start, number);
    if (item.decision != never) decisions_.emplace(item.decision, number);
}

std::optional<OutMailQueue::Choice> OutMailQueue::selectNext(platform::FileTime now, bool allowStart) {
    const auto isDue = [&](const Times& times) { return !times.empty() && times.begin()->first <= now; };
    if (!isDue(decisions_) && !(allowStart && isDue(starts_))) return {};
    const Number number = (isDue(decisions_) ? decisions_ : starts_).begin()->second;
    const auto found = entries_.find(number);
    starts_.erase({found->second.start, number});
    decisions_.erase({found->second.decision, number});
    OutMailQueueEntry entry = std::move(found->second.entry);
    entries_.erase(found);
    const Limits limits = entry.wasAttempted() ? computeLimits(*settings_, entry) : Limits();
    const Action action = decide(entry, limits, now);
    return Choice{action, std::move(entry), limits};
}
OutMailQueue::Action OutMailQueue::decide(const OutMailQueueEntry& entry, const Limits& limits,
                                          platform::FileTime now) const {
    if (entry.isDone) return Action::finish;
    if (!entry.wasAttempted()) return Action::start;
    const platform::FileTime age = now - entry.queueEntryTime;
    if (!entry.hasDeliverable || age >= minutes(limits.queueLifeMins))
        return settings_->useSendFailureMails ? Action::fail : Action::remove;
    if (settings_->useSendWarningMails && !entry.warningSent && age >= minutes(settings_->sendWarningMailsAfterMins))
        return Action::warn;
    return Action::start;
}

std::optional<platform::FileTime> OutMailQueue::nextDue(bool allowStart) const {
    std::optional<platform::FileTime> due;
    if (!decisions_.empty()) due = decisions_.begin()->first;
    if (allowStart && !starts_.empty() && (!due || starts_.begin()->first < *due)) due = starts_.begin()->first;
    return due;
}

// Where the routes to several domains disagree, what helps the message most counts: the longest life, the shortest
// delay. A shorter life or a longer delay than the general one counts when no route says the opposite.
OutMailQueue::Limits OutMailQueue::computeLimits(const OutMailSettings& settings, const OutMailQueueEntry& entry) {
    const Limits general{settings.queueLifeMins, settings.resendDelayMins};
    Limits most = general, least = general;
    if (settings.useStaticRoutes)
        for (const std::string& domain : entry.domains) {
            const StaticRoute* route = settings.staticRoutes.find(domain);
            if (!route || !route->enabled) continue;
            if (route->useQueueLifeMins) {
                most.queueLifeMins = std::max(most.queueLifeMins, route->queueLifeMins);
                least.queueLifeMins = std::min(least.queueLifeMins, route->queueLifeMins);
            }
            if (route->useResendDelayMins) {
                most.resendDelayMins = std::max(most.resendDelayMins, route->resendDelayMins);
                least.resendDelayMins = std::min(least.resendDelayMins, route->resendDelayMins);
            }
        }
    Limits limits;
    limits.queueLifeMins = most.queueLifeMins > general.queueLifeMins ? most.queueLifeMins : least.queueLifeMins;
    limits.resendDelayMins =
        least.resendDelayMins < general.resendDelayMins ? least.resendDelayMins : most.resendDelayMins;
    if (limits.resendDelayMins == 0) limits.resendDelayMins = 1;
    return limits;
}

}  // namespace ovx
