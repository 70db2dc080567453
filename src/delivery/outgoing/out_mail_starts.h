#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "platform/ascii.h"
#include "platform/clock.h"
namespace ovx {

// When deliveries are due. A destination that has all the connections that one may have keeps only its own mail
// waiting. Each operation costs the same whether ten wait or a hundred thousand.
class OutMailStarts {
public:
    using Item = std::pair<platform::FileTime, std::uint64_t>;  // when, and the number of the message

    struct Shares {
        unsigned ofOne = 1;  // connections that one destination may have
        std::string relay;   // the way to many destinations
        unsigned ofRelay = 1;
    };
    void setShares(Shares shares);
    void add(const std::string& destination, Item item);
    void remove(const std::string& destination, Item item);
    void clear();  // what waits; the connections stay
    std::optional<Item> first() const;

    void connect(const std::string& destination);
    void disconnect(const std::string& destination);

private:
    struct Destination {
        std::set<Item> waiting;
        unsigned connections = 0;
    };
    template <class Change>
    void change(const std::string& name, Change&& change);
    void show(const std::string& name, const Destination& destination);

    Shares shares_;
    std::map<std::string, Destination, LessNoCase> destinations_;
    std::set<Item> first_;  // of each destination that has room
};

}  // namespace ovx
