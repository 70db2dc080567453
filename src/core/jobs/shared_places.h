#pragma once
#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

#include "core/ip_address.h"
namespace ovx {

// Whatever many share and there is only so much of: connections, sessions, captchas, room for files. Nobody shuts
// others out by holding much of it, since whoever holds the most gives way:
//
//  - When all is taken, the holder with the most gives up what has idled longest.
//  - Who has reached a limit of his own gives up his own.
//  - What is at work stays, unless its holder has by far more than the newcomer: then even that goes, the oldest first.
//    The strangers of one place are many people, so against them a newcomer counts for himself.
//  - Nobody gives way to one who would then hold more than he; and to one who would hold as much, only what has idled
//    for a moment. Of those who hold the same, strangers go first.
//  - Who administers a domain can make any number of accounts. So one whose accounts together have the most, and more
//    than a quarter of all, gives up even what is at work before others' accounts go or a newcomer is refused. The
//    people of the only domain are colleagues, and no stranger ends their work.
//  - When that leaves nothing, and only then, a newcomer is refused.
//
// It belongs to whoever holds the lock of its owner.
class SharedPlaces {
public:
    using Time = std::chrono::milliseconds;  // of the steady clock
    static constexpr Time aMoment = std::chrono::seconds(1);
    static constexpr std::uint64_t byFar = 3;  // times as much, or all that there is
    // In place of the time since when it idles. Whoever is amid an upload would have to send all of it again, so he
    // goes last; some things never go, and some have gone but for their last words.
    static constexpr Time hasGone{-1};
    static constexpr Time cannotGo = Time::max(), amidUpload = cannotGo - Time(1), atWork = amidUpload - Time(1);

    // What has a place. It stays where it is in memory until it has left.
    class Guest {
    public:
        virtual Time idleSince() const = 0;  // it may lie ahead; or why it does not idle
        // It has left, and its place is somebody else's. Ask for no place here, and do not wait.
        virtual void giveWay() = 0;

    protected:
        ~Guest() = default;
    };

    static constexpr std::uint64_t unlimited = UINT64_MAX;
    struct Limits {
        std::uint64_t all = unlimited;
        std::uint64_t each = unlimited;  // of one holder
        Time renewal{0};                 // and so long he keeps each, unless others need it: that slows him down
    };
    SharedPlaces() = default;
    explicit SharedPlaces(Limits limits) : limits_(limits) {}
    void setLimits(Limits limits);  // what is more than all gives way at once, what is at work last
    void setForSeveralDomains(bool are) { hasSeveralDomains_ = are; }  // or for the people of one

    // Who holds a place: somebody who has logged in, by the address of his account, or all strangers of one place.
    static std::string strangersAt(const IPAddress& address);
    static bool isAccount(std::string_view holder) { return holder.find('@') != holder.npos; }

    struct Answer {
        bool isAdmitted = false;
        // For the log: how many had to give way or were refused. Empty for a minute after it was told.
        std::string news;
        explicit operator bool() const { return isAdmitted; }
    };
    // A place of that size; who holds nothing else gets any. For a guest who is there it is his new size, and a refusal
    // leaves him the old one.
    [[nodiscard]] Answer enter(Guest& guest, const std::string& holder, std::uint64_t size = 1);
    void moveTo(Guest& guest, const std::string& holder);  // he has logged in
    void leave(Guest& guest);                              // whether he is still there or not
    // Of what a holder has beyond `most` the oldest goes, once it has been there for `duration`. Uploads may finish,
    // the first `most` of them. Answers news for the log.
    [[nodiscard]] std::string reduce(const std::string& holder, std::uint64_t most, Time duration);

    std::uint64_t held() const { return held_; }
    std::uint64_t heldBy(const std::string& holder) const;
    bool isFull() const { return held_ >= limits_.all; }

private:
    using Shares = std::unordered_map<std::string, std::uint64_t>;
    using Share = Shares::value_type;  // a holder and what he holds
    struct Place {
        Share* share = nullptr;
        std::uint64_t size = 0;
        Time since{0};
    };
    void resize(Place& place, std::uint64_t size);
    Guest* findLeaving(Guest& newcomer, const Share& his, bool onlyHisOwn) const;
    std::string_view findCrowd() const;  // the domain that has too much for one; may be empty
    Guest* findLeavingOf(std::string_view domain, const Guest& newcomer) const;
    Guest* findSpare() const;
    void sendAway(Guest& guest);
    std::string takeNews();

    Limits limits_;
    bool hasSeveralDomains_ = true;
    Shares shares_;
    std::unordered_map<Guest*, Place> places_;
    std::uint64_t held_ = 0;
    unsigned gaveWay_ = 0, refused_ = 0;  // since the last news
    Time nextNews_{0};
};

}  // namespace ovx
