#pragma once
#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

#include "core/ip_address.h"
namespace ovx {

// Whatever many share and there is only so much of: connections, sessions, captchas, room for files. Nobody has a limit
// while there is room. When all is taken, a newcomer gets the place of
//
//  1. whoever holds more than a third of everything;
//  2. else somebody who idles;
//  3. else somebody at work.
//
// Where several fit, it is whoever holds the most; of his, what has idled longest, or if all are at work what came
// last. Who is at work gives way only if he holds three times what the newcomer asks for. The newcomer is refused if
// nobody does.
//
// A holder is an account, or all strangers at one address. For "a third" and "three times" all accounts of a customer
// are one holder, since he can make any number of them.
//
// An example with 1000 places: a company's 300 mail programs wait for mail, and a script has 700 connections at work.
// Each newcomer gets one of the script's, until that is down to a third. From then on whoever idles makes room.
//
// It belongs to whoever holds the lock of its owner.
class SharedPlaces {
public:
    using Time = std::chrono::milliseconds;    // of the steady clock
    static constexpr std::uint64_t byFar = 3;  // times as much
    // A client may take so long between two commands: until then it is at work.
    static constexpr Time aMoment = std::chrono::seconds(1);
    // What a guest answers who does not idle. One who cannot go keeps his place, whoever comes.
    static constexpr Time cannotGo = Time::max(), atWork = cannotGo - Time(1);

    // What has a place. It stays where it is in memory until it has left.
    class Guest {
    public:
        virtual Time idleSince() const = 0;  // a time to come: until then it is at work
        // It has left, and its place is somebody else's. Ask for no place here, and do not wait.
        virtual void giveWay() = 0;

    protected:
        ~Guest() = default;
    };
    // Whose a place is.
    struct Holder {
        std::string who;            // the address of an account, or all strangers of one place
        std::string customer = {};  // whose account it is: see `LoginPasswords::customerOf`. Empty for none
    };
    static std::string strangersAt(const IPAddress& address);
    static bool isAccount(std::string_view who) { return who.find('@') != who.npos; }

    static constexpr std::uint64_t unlimited = UINT64_MAX;
    explicit SharedPlaces(std::uint64_t all = unlimited) : all_(all) {}
    void setSize(std::uint64_t all);  // what is too much gives way at once

    struct Answer {
        bool isAdmitted = false;
        // For the log: how many had to give way or were refused. Empty for a minute after it was told.
        std::string news;
        explicit operator bool() const { return isAdmitted; }
    };
    // A place of that size. It may be larger than all there is while nobody else has one. For a guest who is there it
    // is his new size, and a refusal leaves him the old one.
    [[nodiscard]] Answer enter(Guest& guest, const Holder& holder, std::uint64_t size = 1);
    void moveTo(Guest& guest, const Holder& holder);  // he has logged in
    void leave(Guest& guest);                         // whether he is still there or not
    // Sends away what a holder has beyond `most`, but nobody who came less than `duration` ago. Answers news for the
    // log.
    [[nodiscard]] std::string reduce(const std::string& who, std::uint64_t most, Time duration);

    std::uint64_t held() const { return held_; }
    std::uint64_t heldBy(const std::string& who) const;
    bool isFull() const { return held_ >= all_; }

private:
    using Shares = std::unordered_map<std::string, std::uint64_t>;
    using Share = Shares::value_type;  // a name and what it holds
    struct Place {
        Share *own = nullptr, *customer = nullptr;
        std::uint64_t size = 0;
        Time since{0};
        std::uint64_t together() const { return customer ? customer->second : own->second; }
    };
    Place placeFor(const Holder& holder, Time since);  // of no size yet
    void resize(Place& place, std::uint64_t size);
    // Who gives way to a newcomer who wants that size, among all or only those of one holder who came so long ago.
    Guest* findLeaving(const Guest* newcomer, std::uint64_t size, const Share* among = nullptr,
                       Time duration = {}) const;
    void sendAway(Guest& guest);
    std::string takeNews();

    std::uint64_t all_;
    Shares shares_, customers_;
    std::unordered_map<Guest*, Place> places_;
    std::uint64_t held_ = 0;
    unsigned gaveWay_ = 0, refused_ = 0;  // since the last news
    Time nextNews_{0};
};

}  // namespace ovx
