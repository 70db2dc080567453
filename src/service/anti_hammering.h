#pragma once
#include <cstdint>
#include <deque>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/ip_address.h"
#include "net/ip_gate.h"
#include "platform/mutex.h"
#include "service/sasl.h"
namespace ovx {
class DNSResolver;

struct AntiHammerLimits {
    unsigned maxFailedAttempts = 5;  // that many failures block
    unsigned storeSeconds = 300;     // a failure is remembered that long after the latest one
    unsigned blockSeconds = 1800;
    bool useSafeIPs = false;
    IPGate safeIPs = {};  // never blocked
};

// Counts what clients do wrong, by their address, and blocks those that do it too often. There may be more than a
// million of them. Any thread may call it; no lock is held while a name server is asked or a file written.
//
// Whoever guesses tries another login each time. A mail program that nobody has told the new password repeats its own,
// for days: so the same one, refused for whatever reason, counts once a day for an address. Where a challenge hides the
// password, a few wrong answers for an account count as one.
class AntiHammer {
public:
    static constexpr std::size_t mostEntries = 1747626, mostRefusedLogins = 262144;
    static constexpr unsigned mostHiddenRepeats = 20;  // while a failure is remembered

    AntiHammer(DNSResolver& dns, AntiHammerLimits limits);
    void applySettings(AntiHammerLimits limits);
    // Called, without a lock, for each address at the moment when it is blocked: its connections want to know.
    void setOnBlocked(std::function<void(const IPAddress&)> onBlocked);  // before anybody counts failures

    // True when it is blocked now. Without a `login` the failure always counts; a login without a password hides it.
    bool recordFailure(const IPAddress& remote, const std::optional<SaslLogin>& login = {});
    bool isBlocked(const IPAddress& remote, const IPAddress& local);

    struct Blocked {
        std::string address;
        unsigned minutesLeft = 0;
        bool operator==(const Blocked&) const = default;
    };
    std::vector<Blocked> getBlockedList() const;  // the longest blocked first
    // Each address as text. True when at least one was blocked; the state is saved in any case.
    bool unblock(const std::vector<std::string>& addresses);

    struct Loaded {
        enum Error { none, notRead, otherVersion } error = none;
        unsigned blocked = 0, failed = 0;
        platform::Cause cause = {};  // when it was not read
    };
    Loaded load(std::string_view path);  // adds what the file holds; later saves go there, also after an error
    platform::Done save();               // without a path there is nothing to do
    platform::Done saveIfChanged();      // after a failure the next call tries again

private:
    struct Entry {
        IPAddress address;
        std::int64_t time = 0;  // steady, in milliseconds: of the latest failure, or of the blocking
        unsigned count = 0;
    };
    // The oldest first, found by address.
    struct Entries {
        std::list<Entry> list;
        ByClient<std::list<Entry>::iterator> byAddress;
        Entry* find(const IPAddress& address);
        void add(const Entry& entry);
        bool remove(const IPAddress& address);
        void dropOlderThan(std::int64_t time);
        void sort();
        std::size_t size() const { return byAddress.size(); }
    };
    void expire(std::int64_t now) NEEDS_LOCK(lock_);
    bool wasRefusedBefore(const IPAddress& remote, const SaslLogin& login, std::int64_t now) NEEDS_LOCK(lock_);
    static std::string asText(const std::vector<Entry>& entries, std::size_t blocked);

    DNSResolver& dns_;
    std::function<void(const IPAddress&)> onBlocked_;

    mutable platform::Mutex lock_;
    std::shared_ptr<const AntiHammerLimits> limits_ GUARDED_BY(lock_);
    Entries failed_ GUARDED_BY(lock_);
    Entries blocked_ GUARDED_BY(lock_);
    // The refused logins of the last day, each with its address, as numbers that tell nothing of them.
    struct Refused {
        std::int64_t time = 0;
        unsigned repeats = 0;
    };
    const std::string refusedKey_;
    std::unordered_map<std::uint64_t, Refused> refused_ GUARDED_BY(lock_);
    std::deque<std::pair<std::int64_t, std::uint64_t>> refusedTimes_ GUARDED_BY(lock_);  // the oldest first
    bool changed_ GUARDED_BY(lock_) = false;
    std::string path_ GUARDED_BY(lock_);

    platform::Mutex fileLock_;  // held while the state is written; taken before lock_
};

// The one that guards the logins of the whole server.
class AntiHammering : public AntiHammer {
public:
    explicit AntiHammering(DNSResolver& dns) : AntiHammer(dns, {}), otherSites(dns, {}) {}
    void applySettings(const AntiHammerLimits& limits) {
        AntiHammer::applySettings(limits);
        otherSites.applySettings(limits);
    }
    bool isAllowed(const IPAddress& remote, const IPAddress& local) { return !isBlocked(remote, local); }
    [[nodiscard]] bool exportBlockedList(std::string_view file) const;  // one address a line

    // What browsers send for the pages of other sites, which their readers know nothing of. It counts here, and shuts
    // out only its like.
    AntiHammer otherSites;
};

}  // namespace ovx
