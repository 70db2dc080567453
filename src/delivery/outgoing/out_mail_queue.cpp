#include "delivery/outgoing/out_mail_queue.h"

#include <algorithm>
#include <numeric>

#include "core/text/strings.h"
namespace ovx {
namespace {
constexpr std::size_t mostWaysOfLetter = 20;
constexpr platform::FileTime never = INT64_MAX, second = 1'000'000'000;
platform::FileTime minutes(unsigned count) {
    return std::min<platform::FileTime>(count, 50'000'000) * 60 * second;  // a century is as good as more
}
// So long those who were refused wait for others, whom the same notice may tell of.
constexpr platform::FileTime patienceWithRefused = 60 * second;
constexpr int mostLooksAtOnce = 100;  // between two starts
constexpr unsigned mostBegun = 200;

std::string nameOf(const OutgoingRoute& relay) { return relay.relayHost + ":" + intToString(relay.relayPort); }
}  // namespace

// Somebody may have set the clock back during a delivery.
OutMailQueueEntry::OutMailQueueEntry(const QueuedMail& mail) : fileName(mail.getFileName()) {
    const OutMailStatus status = mail.getStatus();
    queueEntryTime = std::min(status.queueEntryTime, platform::now());
    lastSendAttemptTime = std::min(status.lastSendAttemptTime, platform::now());
    warningSent = status.warningSent;
    hasRefused = status.hasRefused();
    isDone = status.isServed();
    domains = status.collectDomains();
    for (const OutMailStatus::Waiting& one : status.notSentTo)
        if (!one.address.concernsSender) unnamed.emplace(one.address.getDomain());
    for (const OutMailStatus::Waiting& one : status.notSentTo)
        if (one.address.concernsSender) unnamed.erase(std::string(one.address.getDomain()));
    holders = status.collectHolders();
    isOfServer = status.isOfServer;
}

std::set<OutMailHolder> withCustomers(const std::vector<OutMailHolder>& holders) {
    std::set<OutMailHolder> all(holders.begin(), holders.end());
    for (const OutMailHolder& holder : holders) {
        all.insert({"", holder.customer});
        if (holder.isAnswer()) all.insert(OutMailHolder::allAnswers());
        if (holder.isCausedByStrangers()) all.insert(OutMailHolder::allOfStrangers());
    }
    return all;
}

// --- What waits

void OutMailQueue::applySettings(std::shared_ptr<const OutMailSettings> settings) {
    settings_ = std::move(settings);
    const unsigned most = settings_->mostConnections(), share = std::max(most / 4, 1u);
    const unsigned leavesOthersOne = std::max(most - share, 1u);
    starts_.setShares(
        {share, settings_->route.isRelay() ? nameOf(settings_->route) : "", leavesOthersOne, leavesOthersOne});
    for (auto& [number, waiting] : mails_) {
        leaveLine(number, waiting);
        findWays(waiting);
        schedule(number, waiting);
    }
}

OutMailQueue::Number OutMailQueue::add(OutMailQueueEntry entry) {
    const Number number = next_++;
    mails_[number].event = never;
    renew(number, std::move(entry));
    return number;
}
void OutMailQueue::renew(Number number, OutMailQueueEntry entry) {
    const auto found = mails_.find(number);
    if (found == mails_.end()) return;
    Waiting& waiting = found->second;
    noteHeldBy(waiting.entry, -1);
    noteHeldBy(entry, 1);
    noteBegun(waiting, false);
    const platform::FileTime event = waiting.event;
    waiting = {.entry = std::move(entry), .event = event};
    findWays(waiting);
    schedule(number, waiting);
}
void OutMailQueue::remove(Number number) {
    const auto found = mails_.find(number);
    if (found == mails_.end()) return;
    leaveLine(number, found->second);
    noteHeldBy(found->second.entry, -1);
    noteBegun(found->second, false);
    events_.erase({found->second.event, number});
    mails_.erase(found);
}
std::vector<OutMailQueueEntry> OutMailQueue::takeAll() {
    std::vector<OutMailQueueEntry> all;
    all.reserve(mails_.size());
    for (auto& [number, waiting] : mails_) all.push_back(std::move(waiting.entry));
    *this = {};
    return all;
}

void OutMailQueue::noteHeldBy(const OutMailQueueEntry& entry, int change) {
    for (const OutMailHolder& holder : withCustomers(entry.holders)) {
        const auto found = heldBy_.try_emplace(holder).first;
        if ((found->second += unsigned(change)) == 0) heldBy_.erase(found);
    }
}
unsigned OutMailQueue::countHeldBy(const OutMailHolder& holder) const {
    const auto found = heldBy_.find(holder);
    return found == heldBy_.end() ? 0 : found->second;
}

// Those that are under way stay as they are.
void OutMailQueue::findWays(Waiting& waiting) const {
    std::vector<std::string> domains;
    platform::FileTime lastTry = waiting.entry.lastSendAttemptTime;
    if (waiting.ways.empty()) domains = waiting.entry.domains;
    for (Way& way : waiting.ways) {
        way.isOutdated = true;
        if (way.state != Way::State::waits) continue;
        way.state = Way::State::isOver;
        lastTry = domains.empty() ? way.lastTry : way.lastTry && lastTry ? std::max(lastTry, way.lastTry) : 0;
        std::ranges::move(way.domains, std::back_inserter(domains));
    }
    if (waiting.underWay == 0) waiting.ways.clear();
    waiting.limits = computeLimits(*settings_, waiting.entry.domains);
    std::map<std::pair<std::string, bool>, std::size_t> relays;  // by name, and whether it is the general one
    for (std::string& domain : domains) {
        const OutgoingRoute* const own = domain.empty() ? nullptr : settings_->findStaticRoute(domain);
        const OutgoingRoute& route = own ? *own : settings_->route;
        std::string destination = domain;
        if (!domain.empty() && route.isRelay()) {
            destination = nameOf(route);
            const auto [known, isNew] = relays.try_emplace({destination, !own}, waiting.ways.size());
            Way* const way = isNew ? nullptr : &waiting.ways[known->second];
            if (way && (!own || *settings_->findStaticRoute(way->domains.front()) == *own)) {
                way->domains.push_back(std::move(domain));
                continue;
            }
        }
        waiting.ways.push_back({std::move(destination), {std::move(domain)}, lastTry});
    }
}

void OutMailQueue::keepOpen(Number number, QueuedMailPtr mail) {
    if (const auto found = mails_.find(number); found != mails_.end()) found->second.entry.mail = std::move(mail);
}
bool OutMailQueue::mayClose(Number number) {
    const auto found = mails_.find(number);
    if (found == mails_.end() || found->second.isClaimed || found->second.underWay > 0 || begun_ <= mostBegun)
        return false;
    noteBegun(found->second, false);
    return true;
}
void OutMailQueue::close(Number number) {
    const auto found = mails_.find(number);
    if (found == mails_.end() || found->second.isBegun) return;
    if (QueuedMailPtr& mail = found->second.entry.mail; mail && mail->isSaved()) mail.reset();
}
void OutMailQueue::noteBegun(Waiting& waiting, bool isBegun) {
    if (std::exchange(waiting.isBegun, isBegun) != isBegun) begun_ += isBegun ? 1 : -1;
}

// --- What is due

// Nobody has looked for an hour when the server was off, the machine slept or somebody set the clock; or it was set
// back, and nothing may wait for what was the present.
void OutMailQueue::lookAtClock(platform::FileTime now) {
    const platform::FileTime last = std::exchange(lastLook_, now);
    if (now >= last && now - last <= minutes(60)) return;
    beganAt_ = now / second * second;  // as exact as the files
    for (auto& [number, waiting] : mails_) {
        for (auto* time : {&waiting.entry.queueEntryTime, &waiting.entry.notBefore, &waiting.refusedSince})
            *time = std::min(*time, now);
        for (Way& way : waiting.ways) way.lastTry = std::min(way.lastTry, now);
        schedule(number, waiting);
    }
}

platform::FileTime OutMailQueue::failTime(const Waiting& waiting) const {
    const bool hadItsTurn = std::ranges::all_of(
        waiting.ways, [this](const Way& way) { return way.state == Way::State::isOver || way.lastTry >= beganAt_; });
    return std::max(waiting.entry.queueEntryTime, hadItsTurn ? 0 : beganAt_) + minutes(waiting.limits.queueLifeMins);
}
platform::FileTime OutMailQueue::tellTime(const Waiting& waiting) const {
    if (!waiting.entry.hasRefused) return never;
    return waiting.isQuiet() ? 0 : waiting.refusedSince + patienceWithRefused;
}
platform::FileTime OutMailQueue::warnTime(const Waiting& waiting) const {
    const auto isNamed = [&](const std::string& domain) { return !waiting.entry.unnamed.contains(domain); };
    const auto isPutOff = [&](const Way& way) {
        return way.lastTry != 0 && way.isWaiting() && std::ranges::any_of(way.domains, isNamed);
    };
    const bool isLate = std::ranges::any_of(waiting.ways, isPutOff);
    if (!settings_->useSendWarningMails || waiting.entry.warningSent || !isLate) return never;
    return waiting.entry.queueEntryTime + minutes(settings_->sendWarningMailsAfterMins);
}
platform::FileTime OutMailQueue::startTime(const Waiting& waiting, const Way& way) const {
    if (way.state != Way::State::waits) return never;
    return way.lastTry == 0 ? waiting.entry.queueEntryTime : way.lastTry + minutes(waiting.limits.resendDelayMins);
}
platform::FileTime OutMailQueue::nextEvent(const Waiting& waiting) const {
    if (waiting.isClaimed) return never;
    platform::FileTime next = 0;
    if (!waiting.entry.isDone && !waiting.entry.isUnread) {
        next = std::min({failTime(waiting), tellTime(waiting), warnTime(waiting)});
        for (const Way& way : waiting.ways) next = std::min(next, startTime(waiting, way));
    }
    return std::max(next, waiting.entry.notBefore);
}
void OutMailQueue::schedule(Number number, Waiting& waiting, platform::FileTime event) {
    if (waiting.event != never) events_.erase({waiting.event, number});
    waiting.event = event;
    if (event != never) events_.emplace(event, number);
}

std::optional<OutMailQueue::Choice> OutMailQueue::selectNext(platform::FileTime now, bool allowStart) {
    lookAtClock(now);
    for (int looks = 0; looks < mostLooksAtOnce && !events_.empty() && events_.begin()->first <= now; ++looks) {
        const Number number = events_.begin()->second;
        if (auto choice = look(number, mails_.at(number), now)) return choice;
    }
    const auto first = allowStart ? starts_.first() : std::nullopt;
    return first ? start(*first, now) : std::nullopt;
}
std::optional<platform::FileTime> OutMailQueue::nextDue() const {
    return events_.empty() ? std::nullopt : std::optional(events_.begin()->first);
}

std::optional<OutMailQueue::Choice> OutMailQueue::look(Number number, Waiting& waiting, platform::FileTime now) {
    std::optional<Action> action;
    if (waiting.entry.isUnread) {
        action = Action::read;
    } else if (waiting.entry.isDone) {
        action = Action::finish;
    } else if (now >= failTime(waiting)) {
        leaveLine(number, waiting);
        if (waiting.isQuiet()) action = Action::fail;
    } else if (now >= tellTime(waiting)) {
        action = Action::tell;
        waiting.entry.hasRefused = false;
    } else if (now >= warnTime(waiting)) {
        action = Action::warn;
        waiting.entry.warningSent = true;
    } else {
        const OutMailHolder holder = waiting.entry.firstHolder();
        // Whoever has sent a newsletter also writes to people, and that takes turns with it.
        const std::string account = holder.name + (waiting.ways.size() > mostWaysOfLetter ? " " : "");
        for (std::size_t i = 0; i < waiting.ways.size(); ++i) {
            Way& way = waiting.ways[i];
            if (startTime(waiting, way) > now) continue;
            using Rank = OutMailStarts::Rank;
            const Rank rank = heldUp_.contains(way.destination) ? Rank::heldUp
                              : waiting.entry.isOfServer        ? Rank::ofServer
                              : way.lastTry                     ? Rank::repeated
                                                                : Rank::first;
            starts_.add({number, i}, {rank, way.destination, holder.party(), account});
            way.state = Way::State::isDue;
            ++waiting.due;
        }
        schedule(number, waiting);
        return {};
    }
    schedule(number, waiting, never);  // until somebody has done it, or the last delivery ends
    if (!action) return {};
    waiting.isClaimed = true;
    return choose(*action, number, waiting);
}
OutMailQueue::Choice OutMailQueue::choose(Action action, Number number, const Waiting& waiting) {
    return {action, number, waiting.entry.fileName, waiting.entry.mail, waiting.limits, waiting.entry.notBefore != 0};
}
void OutMailQueue::leaveLine(Number number, Waiting& waiting) {
    for (std::size_t i = 0; waiting.due > 0; ++i) {
        if (waiting.ways[i].state != Way::State::isDue) continue;
        waiting.ways[i].state = Way::State::waits;
        starts_.remove({number, i});
        --waiting.due;
    }
}

std::optional<OutMailQueue::Choice> OutMailQueue::start(OutMailStarts::Number start, platform::FileTime now) {
    Waiting& waiting = mails_.at(start.first);
    Way& way = waiting.ways[start.second];
    starts_.connect(start);
    heldUp_.erase(way.destination);
    way.state = Way::State::isUnderWay;
    way.tryBefore = std::exchange(way.lastTry, now);
    --waiting.due;
    ++waiting.underWay;
    noteBegun(waiting, true);
    Choice choice = choose(Action::start, start.first, waiting);
    choice.start = start;
    choice.domains = way.domains;
    choice.party = waiting.entry.firstHolder().party();
    choice.settings = settings_;
    return choice;
}
void OutMailQueue::holdUp(OutMailStarts::Number start) {
    if (const auto found = mails_.find(start.first); found != mails_.end())
        heldUp_.insert(found->second.ways[start.second].destination);
}
void OutMailQueue::end(OutMailStarts::Number start, QueuedMail::Left left, bool isCutShort, platform::FileTime now) {
    starts_.remove(start);
    const auto found = mails_.find(start.first);
    if (found == mails_.end()) return;
    Waiting& waiting = found->second;
    Way& way = waiting.ways[start.second];
    --waiting.underWay;
    way.state = left.waiting ? Way::State::waits : Way::State::isOver;
    if (isCutShort) way.lastTry = way.tryBefore;
    if (left.refused && !std::exchange(waiting.entry.hasRefused, true)) waiting.refusedSince = now;
    if (!left.holders.empty()) {
        noteHeldBy(waiting.entry, -1);
        waiting.entry.holders = std::move(left.holders);
        noteHeldBy(waiting.entry, 1);
    }
    const bool isOutdated = left.waiting && way.isOutdated;
    if (isOutdated) {
        leaveLine(start.first, waiting);
        findWays(waiting);
    }
    if (waiting.isQuiet() || isOutdated)
        schedule(start.first, waiting);
    else if (!waiting.isClaimed)  // the others are as they were
        schedule(start.first, waiting,
                 std::min({waiting.event, tellTime(waiting), warnTime(waiting), startTime(waiting, way)}));
}

// --- Who decides

std::optional<OutMailQueue::Limits> OutMailQueue::claim(Number number) {
    const auto found = mails_.find(number);
    if (found == mails_.end() || found->second.isClaimed || !found->second.isQuiet()) return {};
    found->second.isClaimed = true;
    schedule(number, found->second, never);
    return found->second.limits;
}
bool OutMailQueue::isQuiet(Number number) const {
    const auto found = mails_.find(number);
    return found == mails_.end() || found->second.isQuiet();
}
void OutMailQueue::release(Number number, std::optional<Action> undone) {
    const auto found = mails_.find(number);
    if (found == mails_.end()) return;  // somebody has taken its files away
    Waiting& waiting = found->second;
    waiting.isClaimed = false;
    if (undone == Action::tell) waiting.entry.hasRefused = true;
    if (undone == Action::warn) waiting.entry.warningSent = false;
    if (undone == Action::finish) waiting.entry.isDone = true;
    schedule(number, waiting);
}
void OutMailQueue::undo(const Choice& choice) {
    if (choice.action == Action::start)
        end(choice.start, {.waiting = true}, true, lastLook_);
    else
        release(choice.number, choice.action);
}
void OutMailQueue::delay(Number number, platform::FileTime until) {
    const auto found = mails_.find(number);
    if (found == mails_.end()) return;
    leaveLine(number, found->second);
    found->second.entry.notBefore = until;
    schedule(number, found->second);
}

// Where the routes to several domains disagree, what helps the message most counts: the longest life, the shortest
// delay. A shorter life or a longer delay than the general one counts when no route says the opposite.
OutMailQueue::Limits OutMailQueue::computeLimits(const OutMailSettings& settings,
                                                 const std::vector<std::string>& domains) {
    std::set<unsigned> lives{settings.queueLifeMins}, delays{settings.resendDelayMins};
    if (settings.useStaticRoutes)
        for (const std::string& domain : domains) {
            const StaticRoute* route = settings.staticRoutes.find(domain);
            if (!route || !route->enabled) continue;
            if (route->useQueueLifeMins) lives.insert(route->queueLifeMins);
            if (route->useResendDelayMins) delays.insert(route->resendDelayMins);
        }
    const bool isAnyLonger = *lives.rbegin() > settings.queueLifeMins;
    const bool isAnySooner = *delays.begin() < settings.resendDelayMins;
    return {isAnyLonger ? *lives.rbegin() : *lives.begin(),
            std::max(isAnySooner ? *delays.begin() : *delays.rbegin(), 1u)};
}

}  // namespace ovx
