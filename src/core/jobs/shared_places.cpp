#include "core/jobs/shared_places.h"

#include <algorithm>
#include <tuple>
#include <utility>
#include <vector>

#include "core/text/strings.h"
#include "platform/clock.h"
namespace ovx {

std::string SharedPlaces::strangersAt(const IPAddress& address) {
    constexpr std::size_t siteBytes = 6;  // of an IPv6 address
    const IPAddress site = address.clientNetwork(siteBytes);
    return site == address ? address.toString() : site.toString() + "/48";
}

SharedPlaces::Answer SharedPlaces::enter(Guest& guest, const Holder& holder, std::uint64_t size) {
    if (size == 0) {
        leave(guest);
        return {true, {}};
    }
    const auto [known, isNew] = places_.try_emplace(&guest);
    Place& place = known->second;
    if (isNew) place = placeFor(holder, platform::steadyNow());
    const std::uint64_t before = place.size;
    resize(place, size);
    const auto isTooMuch = [&] { return held_ > all_ && held_ > size; };
    std::vector<std::pair<Guest*, std::uint64_t>> leaving;  // with what they hold: they go only if that makes room
    while (isTooMuch()) {
        Guest* const next = findLeaving(&guest, size);
        if (!next) break;
        Place& its = places_.at(next);
        leaving.emplace_back(next, its.size);
        resize(its, 0);
    }
    const bool isAdmitted = !isTooMuch();
    for (const auto& [one, its] : leaving) resize(places_.at(one), its);
    if (isAdmitted) {
        for (const auto& [one, its] : leaving) sendAway(*one);
        return {true, takeNews()};
    }
    ++refused_;
    std::string news = takeNews();
    resize(place, before);
    if (isNew) leave(guest);
    return {false, std::move(news)};
}

void SharedPlaces::setSize(std::uint64_t all) {
    all_ = all;
    while (held_ > all_ && places_.size() > 1) {
        Guest* leaving = findLeaving(nullptr, 0);
        if (!leaving) break;
        sendAway(*leaving);
    }
}

std::string SharedPlaces::reduce(const std::string& who, std::uint64_t most, Time duration) {
    while (heldBy(who) > most) {
        Guest* leaving = findLeaving(nullptr, 0, &*shares_.find(who), duration);
        if (!leaving) break;
        sendAway(*leaving);
    }
    return takeNews();
}

SharedPlaces::Guest* SharedPlaces::findLeaving(const Guest* newcomer, std::uint64_t size, const Share* among,
                                               Time duration) const {
    const Time now = platform::steadyNow();
    Guest* first = nullptr;
    std::tuple<std::uint64_t, bool, std::uint64_t, Time> most;
    for (const auto& [guest, place] : places_) {
        const Time since = guest->idleSince(), age = now - place.since;
        const bool isGoing = place.size == 0;  // somebody counts on it already
        if (guest == newcomer || isGoing || since == cannotGo || (among && place.own != among) || age < duration)
            continue;
        const bool isIdle = now - since >= (among ? Time(0) : aMoment);
        const std::uint64_t together = place.together();
        if (!isIdle && together / byFar < size) continue;
        const std::tuple rank(together > all_ / byFar ? together : 0, isIdle, place.own->second,
                              isIdle ? now - since : -age);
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

SharedPlaces::Place SharedPlaces::placeFor(const Holder& holder, Time since) {
    const bool isCustomers = !holder.customer.empty();
    return {.own = &*shares_.try_emplace(holder.who).first,
            .customer = isCustomers ? &*customers_.try_emplace(holder.customer).first : nullptr,
            .since = since};
}

void SharedPlaces::resize(Place& place, std::uint64_t size) {
    const std::uint64_t more = size - place.size;  // below 0 it comes round
    place.own->second += more;
    if (place.customer) place.customer->second += more;
    held_ += more;
    place.size = size;
}

void SharedPlaces::moveTo(Guest& guest, const Holder& holder) {
    const auto found = places_.find(&guest);
    if (found == places_.end() || found->second.own->first == holder.who) return;
    const Place before = found->second;
    leave(guest);
    resize(places_[&guest] = placeFor(holder, before.since), before.size);
}

void SharedPlaces::leave(Guest& guest) {
    const auto found = places_.find(&guest);
    if (found == places_.end()) return;
    resize(found->second, 0);
    Share *const own = found->second.own, *const customer = found->second.customer;
    if (own->second == 0) shares_.erase(own->first);
    if (customer && customer->second == 0) customers_.erase(customer->first);
    places_.erase(found);
}

std::uint64_t SharedPlaces::heldBy(const std::string& who) const {
    const auto found = shares_.find(who);
    return found == shares_.end() ? 0 : found->second;
}

std::string SharedPlaces::takeNews() {
    const Time now = platform::steadyNow();
    if (gaveWay_ + refused_ == 0 || now < nextNews_) return {};
    nextNews_ = now + std::chrono::minutes(1);
    const auto most = [](const Shares& shares) { return std::ranges::max_element(shares, {}, &Share::second); };
    std::string text = "Too many at once: " + uintToString(std::exchange(gaveWay_, 0)) + " gave way, " +
                       uintToString(std::exchange(refused_, 0)) + " were refused. " + most(shares_)->first + " holds " +
                       uintToString(most(shares_)->second) + " of " + uintToString(held_);
    if (!customers_.empty())
        text += ", all of " + most(customers_)->first + " " + uintToString(most(customers_)->second);
    return text + ".";
}

}  // namespace ovx
