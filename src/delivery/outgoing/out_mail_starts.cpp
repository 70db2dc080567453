/*
 * Decides which waiting start may connect next, so that no destination, sender or account takes
 * more than its turn. A start is added to the line of its destination and rank, and destinations
 * with a free connection show the front of their lines in open_. Picking the first reads only
 * open_ and changes nothing, so the caller reports the choice through connect. A start holds its
 * connection at the destination until it is removed, but may give back its sender's share earlier
 * by stepping aside.
 */
#include "delivery/outgoing/out_mail_starts.h"

#include <algorithm>
namespace ovx {
namespace {
// Then one of those who go later has his turn: whoever sends without end does not keep the mail of others here. While
// he writes to silent hosts there is never room for more, so that holds for who is held up, too.
constexpr unsigned mostBeforeRepeated = 4, mostBeforeOthers = 10;
}  // namespace

// A sender who already waits here keeps his turn, and the one passed in is ignored. So adding more
// mail neither improves nor worsens his place.
void OutMailStarts::Line::add(const Sender* sender, std::uint64_t turn, const Item& item) {
    const auto [found, isNew] = waiting_.try_emplace(sender);
    if (isNew) {
        found->second.first = turn;
        senders_.emplace(turn, sender);
    }
    found->second.second.insert(item);
}
// The sender must be waiting here. With his last item his turn goes too, so a later add places him
// anew.
void OutMailStarts::Line::remove(const Sender* sender, const Item& item) {
    const auto found = waiting_.find(sender);
    found->second.second.erase(item);
    if (!found->second.second.empty()) return;
    senders_.erase(found->second.first);
    waiting_.erase(found);
}
void OutMailStarts::Line::setTurn(const Sender* sender, std::uint64_t turn) {
    const auto found = waiting_.find(sender);
    if (found == waiting_.end()) return;
    senders_.erase(std::exchange(found->second.first, turn));
    senders_.emplace(turn, sender);
}

// Not more than one sender can have his whole share while there is a free connection. So two of each destination are
// enough to find whoever may start.
template <class Visit>
void OutMailStarts::visitFirsts(const Destination& destination, Visit&& visit) {
    // Closing must visit the same items as opening did, so the lines may not change between the
    // two.
    for (const auto& [rank, line] : destination.lines) {
        auto next = line.senders().begin();
        for (int i = 0; i < 2 && next != line.senders().end(); ++i, ++next)
            visit(rank, next->second, line.firstOf(next->second));
    }
}
void OutMailStarts::open(ByName<Destination>::iterator destination) {
    auto& [name, record] = *destination;
    // With a share of 3, a destination with 2 connections is open and one with 3 is not. The
    // result is stored, because close has to know what was entered even after the shares have
    // changed.
    record.isOpen = record.connections < (equalsNoCase(name, shares_.relay) ? shares_.ofRelay : shares_.ofOne);
    if (record.isOpen)
        visitFirsts(record, [this](Rank rank, const Sender* sender, const Item& item) {
            open_[rank].add(sender, sender->turns.at(rank), item);
        });
}
void OutMailStarts::close(Destination& destination) {
    if (destination.isOpen)
        visitFirsts(destination,
                    [this](Rank rank, const Sender* sender, const Item& item) { open_[rank].remove(sender, item); });
}
// Lines and connection counts change only between close and open, or open_ would keep entries that
// no longer match them.
template <class Change>
void OutMailStarts::change(ByName<Destination>::iterator destination, Change&& change) {
    close(destination->second);
    change(destination->second);
    open(destination);
}

void OutMailStarts::setShares(Shares shares) {
    for (auto& [name, destination] : destinations_) close(destination);
    shares_ = std::move(shares);
    for (auto one = destinations_.begin(); one != destinations_.end(); ++one) open(one);
}

void OutMailStarts::add(Number number, const Start& start) {
    const auto destination = destinations_.try_emplace(start.destination).first;
    const auto sender = senders_.try_emplace(start.sender).first;
    const auto account = sender->second.accounts.try_emplace(start.account).first;
    ++destination->second.starts;
    ++sender->second.starts;
    ++account->second.starts;
    // An existing turn stays, even while the sender has nothing in open_.
    sender->second.turns.try_emplace(start.rank, ++clock_);
    std::uint64_t& round = account->second.rounds[start.rank];
    // Rounds let the accounts of a sender alternate. If one account adds three starts they get
    // rounds 1, 2 and 3, and another account's first start then gets 1 as well. Once round 2 has
    // connected, a new account begins at 3.
    round = std::max(round, sender->second.rounds[start.rank]) + 1;
    starts_.emplace(number, Known{start.rank, destination, sender, account, round});
    change(destination, [&](Destination& d) { d.lines[start.rank].add(&sender->second, ++clock_, {round, number}); });
}

// Senders are tried in order of their turns, passing over those whose share is used up.
std::optional<OutMailStarts::Number> OutMailStarts::first(Rank rank) const {
    const auto line = open_.find(rank);
    if (line == open_.end()) return {};
    for (const auto& [turn, sender] : line->second.senders())
        if (sender->connections < shares_.ofSender) return line->second.firstOf(sender).second;
    return {};
}
std::optional<OutMailStarts::Number> OutMailStarts::first() const {
    // After four connects of other ranks a repeated start goes ahead of first ones. If none can
    // start, the count stays and the rank remains overdue. Held up starts get this turn even while
    // they are kept back below.
    for (const auto& [rank, starts] : startsSince_)
        if (starts >= (rank == Rank::repeated ? mostBeforeRepeated : mostBeforeOthers))
            if (const auto late = first(rank)) return late;
    for (const Rank rank : {Rank::first, Rank::repeated, Rank::heldUp, Rank::ofServer})
        if (rank != Rank::heldUp || !areHeldUpKept_)
            if (const auto next = first(rank)) return next;
    return {};
}

// Sender shares are not considered here, unlike in the choice of the first.
bool OutMailStarts::isPlaceMissing() const {
    return std::ranges::any_of(open_, [this](const auto& one) {
        return !one.second.senders().empty() && !(areHeldUpKept_ && one.first == Rank::heldUp);
    });
}

// Its sender's next turn comes after that of all others, here and at this destination.
void OutMailStarts::connect(Number number) {
    Known& known = starts_.at(number);
    Sender& sender = known.sender->second;
    std::uint64_t& round = sender.rounds[known.rank];
    // Accounts that join later start from here instead of overtaking with low rounds.
    round = std::max(round, known.round);
    known.stage = Stage::connected;
    ++sender.connections;
    change(known.destination, [&](Destination& d) {
        ++d.connections;
        Line& line = d.lines[known.rank];
        line.remove(&sender, {known.round, number});
        line.setTurn(&sender, ++clock_);
    });
    sender.turns[known.rank] = ++clock_;
    // This moves him for the other destinations too, and does nothing if he has no entry left.
    open_[known.rank].setTurn(&sender, clock_);
    for (auto& [rank, starts] : startsSince_) starts = rank == known.rank ? 0 : starts + 1;
}
void OutMailStarts::stepAside(Number number) {
    Known& known = starts_.at(number);
    // The destination's connection stays counted until remove. Sender shares are checked only when
    // picking, so open_ needs no update, and a second call changes no count.
    if (std::exchange(known.stage, Stage::aside) == Stage::connected) --known.sender->second.connections;
}
void OutMailStarts::remove(Number number) {
    const auto found = starts_.find(number);
    if (found == starts_.end()) return;
    // A copy, since erasing destroys the record.
    const Known known = found->second;
    starts_.erase(found);
    change(known.destination, [&](Destination& d) {
        if (known.stage == Stage::waits)
            d.lines[known.rank].remove(&known.sender->second, {known.round, number});
        else
            --d.connections;
    });
    if (known.stage == Stage::connected) --known.sender->second.connections;
    // The account lives inside its sender's record, so it goes first. Starts count from add to
    // remove, so at zero no line or open_ still points to the sender.
    if (--known.account->second.starts == 0) known.sender->second.accounts.erase(known.account);
    if (--known.sender->second.starts == 0) senders_.erase(known.sender);
    if (--known.destination->second.starts == 0) destinations_.erase(known.destination);
}

}  // namespace ovx
