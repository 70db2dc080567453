#include "core/jobs/shared_places.h"

#include <algorithm>
#include <tuple>
#include <utility>
#include <vector>

#include "core/text/strings.h"
#include "platform/clock.h"
namespace ovx {

namespace {
// Below 0 for what is at work.
SharedPlaces::Time idleTime(SharedPlaces::Time since, SharedPlaces::Time now) {
    using Time = SharedPlaces::Time;
    return since == SharedPlaces::amidUpload ? Time(-2) : std::max(now - since, Time(-1));
}
// Of an account; empty for strangers, and for a domain that holds its places as one.
std::string_view domainOf(std::string_view holder) {
    const auto at = holder.rfind('@');
    return at == holder.npos || at == 0 ? std::string_view() : holder.substr(at + 1);
}
}  // namespace

std::string SharedPlaces::strangersAt(const IPAddress& address) {
    constexpr std::size_t siteBytes = 6;  // of an IPv6 address
    const IPAddress site = address.clientNetwork(siteBytes);
    return site == address ? address.toString() : site.toString() + "/48";
}

SharedPlaces::Answer SharedPlaces::enter(Guest& guest, const std::string& holder, std::uint64_t size) {
    if (size == 0) {
        leave(guest);
        return {true, {}};
    }
    const auto [known, isNew] = places_.try_emplace(&guest);
    Place& place = known->second;
    if (isNew) place = {.share = &*shares_.try_emplace(holder).first, .since = platform::steadyNow()};
    const std::uint64_t before = place.size;
    const std::uint64_t& own = place.share->second;
    resize(place, size);
    while (true) {
        const bool isTooMuchOfHis = own > limits_.each && own > size;
        if (!isTooMuchOfHis && (held_ <= limits_.all || held_ == size)) return {true, takeNews()};
        Guest* leaving = findLeaving(guest, *place.share, isTooMuchOfHis);
        if (!leaving) break;
        sendAway(*leaving);
    }
    ++refused_;
    std::string news = takeNews();
    resize(place, before);
    if (isNew) leave(guest);
    return {false, std::move(news)};
}

// Who has to give way to the newcomer, who counts already.
SharedPlaces::Guest* SharedPlaces::findLeaving(Guest& newcomer, const Share& his, bool onlyHisOwn) const {
    const Time now = platform::steadyNow();
    Guest* first = nullptr;
    std::tuple<std::uint64_t, bool, Time, Time> most;
    for (const auto& [guest, place] : places_) {
        const auto& [holder, holds] = *place.share;
        const bool isHisOwn = place.share == &his;
        const Time since = guest->idleSince();
        if (since == hasGone) return guest;
        if (since == cannotGo || guest == &newcomer || holds < std::max(his.second, std::get<0>(most)) ||
            (onlyHisOwn && !isHisOwn))
            continue;
        const std::uint64_t against = isHisOwn && !isAccount(holder) ? places_.at(&newcomer).size : his.second;
        const bool hasFarMore = !onlyHisOwn && holds > against && holds >= std::min(byFar * against, limits_.all);
        const Time least = onlyHisOwn ? limits_.renewal : !isHisOwn && holds == his.second ? aMoment : Time(0);
        const Time idles = idleTime(since, now);
        const std::tuple rank(holds, !isAccount(holder), idles, now - place.since);
        if ((!hasFarMore && idles < least) || (first && rank <= most)) continue;
        first = guest;
        most = rank;
    }
    if (onlyHisOwn || !hasSeveralDomains_ || (first && !isAccount(places_.at(first).share->first))) return first;
    const std::string_view crowd = findCrowd();
    // Its own newcomer ends no colleague's work.
    const std::string& asked = first ? places_.at(first).share->first : his.first;
    if (crowd.empty() || domainOf(asked) == crowd) return first;
    Guest* const ofCrowd = findLeavingOf(crowd, newcomer);
    return ofCrowd ? ofCrowd : first;
}

std::string_view SharedPlaces::findCrowd() const {
    std::unordered_map<std::string_view, std::uint64_t> domains;
    std::pair<std::uint64_t, std::string_view> most;
    for (const auto& [holder, holds] : shares_)
        if (const std::string_view domain = domainOf(holder); !domain.empty())
            most = std::max(most, std::pair(domains[domain] += holds, domain));
    return most.first > limits_.all / 4 ? most.second : std::string_view();
}
SharedPlaces::Guest* SharedPlaces::findLeavingOf(std::string_view domain, const Guest& newcomer) const {
    const Time now = platform::steadyNow();
    Guest* first = nullptr;
    std::tuple<std::uint64_t, Time, Time> most;
    for (const auto& [guest, place] : places_) {
        const auto& [holder, holds] = *place.share;
        const Time since = guest->idleSince();
        if (since == cannotGo || guest == &newcomer || domainOf(holder) != domain) continue;
        const std::tuple rank(holds, idleTime(since, now), now - place.since);
        if (first && rank <= most) continue;
        first = guest;
        most = rank;
    }
    return first;
}

void SharedPlaces::setLimits(Limits limits) {
    limits_ = limits;
    while (held_ > limits_.all && places_.size() > 1) {
        Guest* spare = findSpare();
        if (!spare) break;
        sendAway(*spare);
    }
}
SharedPlaces::Guest* SharedPlaces::findSpare() const {
    const Time now = platform::steadyNow();
    Guest* first = nullptr;
    std::tuple<bool, std::uint64_t, bool, Time, Time> most;
    for (const auto& [guest, place] : places_) {
        const Time since = guest->idleSince(), idles = idleTime(since, now);
        if (since == hasGone) return guest;
        if (since == cannotGo) continue;
        const auto& [holder, holds] = *place.share;
        const std::tuple rank(idles >= Time(0), holds, !isAccount(holder), idles, now - place.since);
        if (first && rank <= most) continue;
        first = guest;
        most = rank;
    }
    return first;
}

void SharedPlaces::sendAway(Guest& guest) {
    ++gaveWay_;
    leave(guest);
    guest.giveWay();
}

std::string SharedPlaces::reduce(const std::string& holder, std::uint64_t most, Time duration) {
    if (heldBy(holder) <= most) return {};
    const Time latest = platform::steadyNow() - duration;
    std::vector<std::pair<Time, Guest*>> old, uploads;
    for (const auto& [guest, place] : places_)
        if (place.share->first == holder && place.since <= latest)
            (guest->idleSince() < amidUpload ? old : uploads).emplace_back(place.since, guest);
    std::ranges::sort(old);
    std::ranges::sort(uploads);
    for (const auto& [since, guest] : old)
        if (heldBy(holder) > most) sendAway(*guest);
    for (; uploads.size() > most; uploads.pop_back()) sendAway(*uploads.back().second);
    return takeNews();
}

void SharedPlaces::resize(Place& place, std::uint64_t size) {
    place.share->second += size - place.size;
    held_ += size - place.size;
    place.size = size;
}

void SharedPlaces::moveTo(Guest& guest, const std::string& holder) {
    const auto found = places_.find(&guest);
    if (found == places_.end() || found->second.share->first == holder) return;
    const Place before = found->second;
    leave(guest);
    resize(places_[&guest] = {.share = &*shares_.try_emplace(holder).first, .since = before.since}, before.size);
}

void SharedPlaces::leave(Guest& guest) {
    const auto found = places_.find(&guest);
    if (found == places_.end()) return;
    resize(found->second, 0);
    if (Share& share = *found->second.share; share.second == 0) shares_.erase(share.first);
    places_.erase(found);
}

std::uint64_t SharedPlaces::heldBy(const std::string& holder) const {
    const auto found = shares_.find(holder);
    return found == shares_.end() ? 0 : found->second;
}

std::string SharedPlaces::takeNews() {
    const Time now = platform::steadyNow();
    if (gaveWay_ + refused_ == 0 || now < nextNews_) return {};
    nextNews_ = now + std::chrono::minutes(1);
    const auto most = std::ranges::max_element(shares_, {}, &Share::second);
    return "Too many at once: " + uintToString(std::exchange(gaveWay_, 0)) + " gave way, " +
           uintToString(std::exchange(refused_, 0)) + " were refused. " + most->first + " holds " +
           uintToString(most->second) + " of " + uintToString(held_) + ".";
}

}  // namespace ovx
