#include "delivery/outgoing/out_mail_starts.h"

#include <utility>
namespace ovx {

void OutMailStarts::show(const std::string& name, const Destination& destination) {
    const unsigned most = equalsNoCase(name, shares_.relay) ? shares_.ofRelay : shares_.ofOne;
    if (!destination.waiting.empty() && destination.connections < most) first_.insert(*destination.waiting.begin());
}
template <class Change>
void OutMailStarts::change(const std::string& name, Change&& change) {
    const auto found = destinations_.try_emplace(name).first;
    Destination& destination = found->second;
    if (!destination.waiting.empty()) first_.erase(*destination.waiting.begin());
    change(destination);
    show(name, destination);
    if (destination.waiting.empty() && destination.connections == 0) destinations_.erase(found);
}

void OutMailStarts::setShares(Shares shares) {
    shares_ = std::move(shares);
    first_.clear();
    for (const auto& [name, destination] : destinations_) show(name, destination);
}
void OutMailStarts::add(const std::string& destination, Item item) {
    change(destination, [&](Destination& d) { d.waiting.insert(item); });
}
void OutMailStarts::remove(const std::string& destination, Item item) {
    change(destination, [&](Destination& d) { d.waiting.erase(item); });
}
void OutMailStarts::clear() {
    first_.clear();
    for (auto& [name, destination] : destinations_) destination.waiting.clear();
    std::erase_if(destinations_, [](const auto& one) { return one.second.connections == 0; });
}
std::optional<OutMailStarts::Item> OutMailStarts::first() const {
    return first_.empty() ? std::nullopt : std::optional(*first_.begin());
}

void OutMailStarts::connect(const std::string& destination) {
    change(destination, [](Destination& d) { ++d.connections; });
}
void OutMailStarts::disconnect(const std::string& destination) {
    change(destination, [](Destination& d) { d.connections -= d.connections > 0; });
}

}  // namespace ovx
