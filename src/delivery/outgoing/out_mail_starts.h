#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "platform/ascii.h"
namespace ovx {

// Whose turn it is among the deliveries that are due. A first try goes before repeated ones, and the server's own
// notices after people's mail. Those who send take turns, however much each of them has waiting, and so do the accounts
// of each. No sender and no destination may have all connections. Each operation costs the same whether ten wait or a
// hundred thousand.
class OutMailStarts {
public:
    struct Shares {
        unsigned ofOne = 1;  // connections that one destination may have
        std::string relay;   // the way to many destinations
        unsigned ofRelay = 1;
        unsigned ofSender = 1;
    };
    void setShares(Shares shares);

    // Those who are held up go to hosts that have many connections already. They start when there is room for more, and
    // now and then to see whether there is.
    enum class Rank { first, repeated, heldUp, ofServer };
    struct Start {
        Rank rank = Rank::first;
        std::string destination, sender, account;  // the sender is a customer with his accounts
    };
    using Number = std::pair<std::uint64_t, std::size_t>;  // of a message, and of its ways out
    void add(Number number, const Start& start);
    void keepHeldUp(bool isKept) { areHeldUpKept_ = isKept; }
    std::optional<Number> first() const;  // of those who wait and may have a connection
    bool isPlaceMissing() const;          // somebody waits whose destination has room for him

    void connect(Number number);    // it waits no longer
    void stepAside(Number number);  // it has to wait for its host, and others of its sender may use the place
    void remove(Number number);     // it has ended, or waits no longer

private:
    template <class Record>
    using ByName = std::map<std::string, Record, LessNoCase>;
    using Item = std::pair<std::uint64_t, Number>;  // the lower round goes first
    struct Account {
        unsigned starts = 0;
        std::map<Rank, std::uint64_t> rounds = {};  // of what came last: each has one in a round
    };
    struct Sender {
        unsigned starts = 0, connections = 0;
        std::map<Rank, std::uint64_t> turns = {}, rounds = {};  // the latest round of which something went
        ByName<Account> accounts = {};
    };
    // Who waits, by sender, and these in the order of their turns.
    class Line {
    public:
        void add(const Sender* sender, std::uint64_t turn, const Item& item);  // the turn of one who comes anew
        void remove(const Sender* sender, const Item& item);
        void setTurn(const Sender* sender, std::uint64_t turn);
        const std::map<std::uint64_t, const Sender*>& senders() const { return senders_; }
        const Item& firstOf(const Sender* sender) const { return *waiting_.at(sender).second.begin(); }

    private:
        std::map<const Sender*, std::pair<std::uint64_t, std::set<Item>>> waiting_;
        std::map<std::uint64_t, const Sender*> senders_;
    };
    struct Destination {
        unsigned starts = 0, connections = 0;
        std::map<Rank, Line> lines = {};
        bool isOpen = false;  // it has room for one more connection
    };
    enum class Stage { waits, connected, aside };
    struct Known {
        Rank rank;
        ByName<Destination>::iterator destination;
        ByName<Sender>::iterator sender;
        ByName<Account>::iterator account;
        std::uint64_t round;
        Stage stage = Stage::waits;
    };

    std::optional<Number> first(Rank rank) const;
    template <class Change>
    void change(ByName<Destination>::iterator destination, Change&& change);
    void open(ByName<Destination>::iterator destination);
    void close(Destination& destination);
    template <class Visit>
    void visitFirsts(const Destination& destination, Visit&& visit);

    Shares shares_;
    std::map<Number, Known> starts_;
    ByName<Destination> destinations_;
    ByName<Sender> senders_;
    std::map<Rank, Line> open_;  // who may start: of each open destination the first of two senders
    std::uint64_t clock_ = 0;    // counts whatever happens here
    // How many others have started since one of these.
    std::map<Rank, unsigned> startsSince_{{Rank::repeated, 0}, {Rank::heldUp, 0}, {Rank::ofServer, 0}};
    bool areHeldUpKept_ = false;
};

}  // namespace ovx
