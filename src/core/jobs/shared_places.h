#pragma once
#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

#include "core/ip_address.h"
namespace ovx {

// Whatever many share and there is only so much of: connections, sessions, captchas, room for files. Nobody has a limit
// while there is room. When all is taken, whoever holds the most gives way, with what has idled longest:
//
//  - What idles weighs 25 times as much. So uploads go on while others idle, and an office whose mail programs wait for
//    mail keeps them beside somebody who is always busy with hundreds.
//  - The accounts of a customer also weigh together, by a quarter: he can make any number of them. So do strangers at
//    work who share an address: they may be many people.
//  - What is at work ends only where its holder, or his customer, has three times the size that the newcomer asks for,
//    and there the newest: the others come to their end. Else the newcomer is refused, and nobody gives way to him.
//
// It belongs to whoever holds the lock of its owner.
class SharedPlaces {
public:
    using Time = std::chrono::milliseconds;    // of the steady clock
    static constexpr std::uint64_t byFar = 3;  // times as much
    // A client may take so long between two commands: until then it gives way like one at work.
    static constexpr Time aMoment = std::chrono::seconds(1);
    // In place of the time since when it idles. What cannot go is none that others could have.
    static constexpr Time cannotGo = Time::max(), atWork = cannotGo - Time(1);

    // What has a place. It stays where it is in memory until it has left.
    class Guest {
    public:
        virtual Time idleSince() const = 0;  // until then it is at work
        // It has left, and its place is somebody else's. Ask for no place here, and do not wait.
        virtual void giveWay() = 0;

    protected:
        ~Guest() = default;
    };
    // Whose a place is.
    struct Holder {
        std::string who;            // the address of an account, or all strangers of one place
        std::string customer = {};  // whose account it is: see `LoginPasswords::customerOf`
    };
    static std::string strangersAt(const IPAddress& address);
    static bool isAccount(std::string_view who) { return who.find('@') != who.npos; }

    static constexpr std::uint64_t unlimited = UINT64_MAX;
    struct Limits {
        std::uint64_t all = unlimited;
        std::uint64_t each = unlimited;  // of one holder: beyond it his own idle ones go
    };
    SharedPlaces() = default;
    explicit SharedPlaces(Limits limits) : limits_(limits) {}
    void setLimits(Limits limits);  // what is more than all gives way at once

    struct Answer {
        bool isAdmitted = false;
        // For the log: how many had to give way or were refused. Empty for a minute after it was told.
        std::string news;
        explicit operator bool() const { return isAdmitted; }
    };
    // A place of that size. It may be larger than `each` where its holder has no other, and than `all` where nobody
    // has. For a guest who is there it is his new size, and a refusal leaves him the old one.
    [[nodiscard]] Answer enter(Guest& guest, const Holder& holder, std::uint64_t size = 1);
    void moveTo(Guest& guest, const Holder& holder);  // he has logged in
    void leave(Guest& guest);                         // whether he is still there or not
    // A holder keeps `most`, beside those who have been there for less than `duration`. Answers news for the log.
    [[nodiscard]] std::string reduce(const std::string& who, std::uint64_t most, Time duration);

    std::uint64_t held() const { return held_; }
    std::uint64_t heldBy(const std::string& who) const;
    bool isFull() const { return held_ >= limits_.all; }

private:
    using Shares = std::unordered_map<std::string, std::uint64_t>;
    using Share = Shares::value_type;  // a name and what it holds
    struct Place {
        Share *own = nullptr, *customer = nullptr;
        bool isAccount = false;
        std::uint64_t size = 0;
        Time since{0};
        std::uint64_t together() const { return customer ? customer->second : own->second; }
    };
    Place placeFor(const Holder& holder, Time since);  // of no size yet
    void resize(Place& place, std::uint64_t size);
    // Who gives way to a newcomer who wants that size, among all or only those of one holder.
    Guest* findLeaving(const Guest* newcomer, std::uint64_t size, const Share* among = nullptr,
                       Time duration = {}) const;
    std::uint64_t weigh(const Place& place, bool idles) const;  // what its holder has, as it counts against it
    void sendAway(Guest& guest);
    std::string takeNews();

    Limits limits_;
    Shares shares_, customers_;
    std::unordered_map<Guest*, Place> places_;
    std::uint64_t held_ = 0;
    unsigned gaveWay_ = 0, refused_ = 0;  // since the last news
    Time nextNews_{0};
};

}  // namespace ovx
