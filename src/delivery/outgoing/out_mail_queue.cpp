#include "delivery/outgoing/out_mail_queue.h"

#include <algorithm>

#include "core/text/strings.h"
namespace ovx {
namespace {
constexpr platform::FileTime never = INT64_MAX, second = 1'000'000'000;
platform::FileTime minutes(unsigned count) {
    return std::min<platform::FileTime>(count, 50'000'000) * 60 * second;  // a century is as good as more
}

std::string nameOf(const OutgoingRoute& relay) { return relay.relayHost + ":" + intToString(relay.relayPort); }

// Recipients of the general relay come last in a delivery.
std::string firstDestination(const OutMailSettings& settings, const std::vector<std::string>& domains) {
    for (const std::string& domain : domains) {
        const OutgoingRoute* const own = settings.findStaticRoute(domain);
        if (own && own->isRelay()) return nameOf(*own);
        if (own || !settings.route.isRelay()) return domain;
    }
    return nameOf(settings.route);
}
}  // namespace

// Somebody may have set the clock back during a delivery.
OutMailQueueEntry::OutMailQueueEntry(const QueuedMail& mail)
    : fileName(mail.getFileName()),
      hasDeliverable(mail.hasDeliverable()),
      isDone(mail.isServed()),
      isOfServer(mail.getEnvelope().isOfServer) {
    const OutMailStatus status = mail.getStatus();
    queueEntryTime = std::min(status.queueEntryTime, platform::now());
    lastSendAttemptTime = std::min(status.lastSendAttemptTime, platform::now());
    warningSent = status.warningSent;
    domains = status.collectDomains();
    for (const OutMailStatus::Waiting& one : status.notSentTo)
        if (broughtBy.empty()) broughtBy = one.address.broughtBy;
}

void OutMailQueue::applySettings(std::shared_ptr<const OutMailSettings> settings) {
    settings_ = std::move(settings);
    const unsigned most = settings_->mostConnections(), share = std::max(most / 4, 1u);
    const bool usesRelay = settings_->route.isRelay();
    for (OutMailStarts* starts : {&starts_, &startsOfServer_})
        starts->setShares({share, usesRelay ? nameOf(settings_->route) : "", std::max(most - share, 1u)});
    scheduleAll();
}
OutMailQueue::Number OutMailQueue::add(OutMailQueueEntry entry) {
    const Number number = next_++;
    if (!entry.broughtBy.empty()) ++broughtBy_[entry.broughtBy];
    schedule(number, entries_[number] = {std::move(entry)});
    return number;
}
void OutMailQueue::forgetMail(Number number) {
    if (const auto found = entries_.find(number); found != entries_.end()) found->second.entry.mail.reset();
}
unsigned OutMailQueue::countBroughtBy(const std::string& account) const {
    const auto found = broughtBy_.find(account);
    return found == broughtBy_.end() ? 0 : found->second;
}
void OutMailQueue::connect(const std::string& destination) {
    for (OutMailStarts* starts : {&starts_, &startsOfServer_}) starts->connect(destination);
}
void OutMailQueue::disconnect(const std::string& destination) {
    for (OutMailStarts* starts : {&starts_, &startsOfServer_}) starts->disconnect(destination);
}
std::vector<OutMailQueueEntry> OutMailQueue::takeAll() {
    std::vector<OutMailQueueEntry> all;
    all.reserve(entries_.size());
    for (auto& [number, item] : entries_) all.push_back(std::move(item.entry));
    *this = {};
    return all;
}

// Nobody has looked for an hour when the server was off, the machine slept or somebody set the clock; or it was set
// back, and nothing may wait for what was the present.
void OutMailQueue::lookAtClock(platform::FileTime now) {
    const platform::FileTime last = std::exchange(lastLook_, now);
    if (now >= last && now - last <= minutes(60)) return;
    beganAt_ = now / second * second;  // as exact as the files
    for (auto& [number, item] : entries_)
        for (auto* time : {&item.entry.queueEntryTime, &item.entry.lastSendAttemptTime, &item.entry.notBefore})
            *time = std::min(*time, now);
    scheduleAll();
}

void OutMailQueue::scheduleAll() {
    starts_.clear();
    startsOfServer_.clear();
    decisions_.clear();
    for (auto& [number, item] : entries_) schedule(number, item);
}
void OutMailQueue::schedule(Number number, Scheduled& item) {
    const OutMailQueueEntry& entry = item.entry;
    item.start = item.decision = never;
    if (entry.isDone) {
        item.decision = entry.notBefore;
    } else {
        const Limits limits = computeLimits(*settings_, entry);
        const platform::FileTime next =
            entry.wasAttempted() ? entry.lastSendAttemptTime + minutes(limits.resendDelayMins) : entry.queueEntryTime;
        item.start = std::max(next, entry.notBefore);
        item.decision = giveUpTime(entry, limits);
        if (settings_->useSendWarningMails && entry.wasAttempted() && !entry.warningSent)
            item.decision =
                std::min(item.decision, entry.queueEntryTime + minutes(settings_->sendWarningMailsAfterMins));
        item.decision = std::max(item.decision, entry.notBefore);
        item.destination = firstDestination(*settings_, entry.domains);
    }
    if (item.start != never) startsOf(entry).add(item.destination, {item.start, number});
    if (item.decision != never) decisions_.emplace(item.decision, number);
}

std::optional<OutMailQueue::Choice> OutMailQueue::selectNext(platform::FileTime now, bool allowStart) {
    lookAtClock(now);
    std::optional<OutMailStarts::Item> next;
    if (!decisions_.empty()) next = *decisions_.begin();
    for (const OutMailStarts* starts : {&starts_, &startsOfServer_})
        if (allowStart && !(next && next->first <= now)) next = starts->first();
    if (!next || next->first > now) return {};
    const auto found = entries_.find(next->second);
    Scheduled item = std::move(found->second);
    entries_.erase(found);
    if (item.start != never) startsOf(item.entry).remove(item.destination, {item.start, next->second});
    decisions_.erase({item.decision, next->second});
    if (const auto account = broughtBy_.find(item.entry.broughtBy);
        account != broughtBy_.end() && --account->second == 0)
        broughtBy_.erase(account);
    const Limits limits = computeLimits(*settings_, item.entry);
    const Action action = decide(item.entry, limits, now);
    return Choice{action, std::move(item.entry), limits, std::move(item.destination)};
}

platform::FileTime OutMailQueue::giveUpTime(const OutMailQueueEntry& entry, const Limits& limits) const {
    if (!entry.hasDeliverable) return 0;
    const bool hadItsTurn = entry.lastSendAttemptTime >= beganAt_;
    return std::max(entry.queueEntryTime, hadItsTurn ? 0 : beganAt_) + minutes(limits.queueLifeMins);
}
OutMailQueue::Action OutMailQueue::decide(const OutMailQueueEntry& entry, const Limits& limits,
                                          platform::FileTime now) const {
    if (entry.isDone) return Action::finish;
    if (now >= giveUpTime(entry, limits)) return Action::fail;
    const bool isLate = now >= entry.queueEntryTime + minutes(settings_->sendWarningMailsAfterMins);
    return settings_->useSendWarningMails && entry.wasAttempted() && !entry.warningSent && isLate ? Action::warn
                                                                                                  : Action::start;
}

std::optional<platform::FileTime> OutMailQueue::nextDue(bool allowStart) const {
    std::optional<platform::FileTime> due;
    if (!decisions_.empty()) due = decisions_.begin()->first;
    for (const OutMailStarts* starts : {&starts_, &startsOfServer_})
        if (const auto start = starts->first(); allowStart && start && (!due || start->first < *due))
            due = start->first;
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
