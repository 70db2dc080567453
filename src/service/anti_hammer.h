#pragma once
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/ip_address.h"
#include "net/ip_gate.h"
#include "platform/mutex.h"
#include "platform/outcome.h"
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
class AntiHammer {
public:
    static constexpr std::size_t mostEntries = 1747626;

    AntiHammer(DNSResolver& dns, AntiHammerLimits limits);
    void applySettings(AntiHammerLimits limits);
    // Called, without a lock, for each address at the moment when `recordFailure` blocks it: its connections want to
    // know.
    void setOnBlocked(std::function<void(const IPAddress&)> onBlocked);  // before anybody counts failures

    bool recordFailure(const IPAddress& remote);  // true when it is blocked now
    bool isBlocked(const IPAddress& remote, const IPAddress& local) { return isBlocked(Culprit{remote, {}}, local); }
    // Never blocked, such as a proxy: what is counted for each address would count for all who come through it.
    bool isSafe(const IPAddress& remote, const IPAddress& local) const;

    struct Blocked {
        // "10.0.0.1", "10.0.0.1 (ann@example.org)" where she alone is blocked, or "retrievals of example.org"
        std::string address;
        unsigned minutesLeft = 0;
        bool operator==(const Blocked&) const = default;
    };
    std::vector<Blocked> getBlockedList() const;  // the longest blocked first
    // Each as the list has it; an address also releases everybody there. True when at least one was blocked; the state
    // is saved in any case.
    bool unblock(const std::vector<std::string>& blocked);

    struct Loaded {
        enum Error { none, notRead, otherVersion } error = none;
        unsigned blocked = 0, failed = 0;
        platform::Cause cause = {};  // when it was not read
    };
    Loaded load(std::string_view path);  // adds what the file holds; later saves go there, also after an error
    platform::Done save();               // without a path there is nothing to do
    platform::Done saveIfChanged();      // after a failure the next call tries again

protected:
    struct Culprit {  // a client; with a name, only who uses that there
        IPAddress address;
        std::string name;
        bool operator==(const Culprit& other) const {
            return address.isSameClient(other.address) && name == other.name;
        }
        std::string toText() const {
            if (address.isZero()) return name;
            return address.toString() + (name.empty() ? "" : " (" + name + ")");
        }
        struct Hash {
            std::size_t operator()(const Culprit& one) const;
        };
    };
    // Whose password was wrong, as numbers of his name and his domain. That is 0 where several have the name.
    struct Slip {
        std::uint32_t name = 0, domain = 0;
    };
    struct Entry {
        Culprit culprit;
        std::int64_t time = 0;  // steady, in milliseconds: of the latest failure, or of the blocking
        unsigned count = 0;
        std::vector<Slip> slips = {};  // those failures that were strangers' logins
    };
    // The oldest first, found by culprit.
    struct Entries {
        std::list<Entry> list;
        std::unordered_map<Culprit, std::list<Entry>::iterator, Culprit::Hash> byCulprit;
        Entry* find(const Culprit& culprit);
        void add(const Entry& entry);
        bool remove(const Culprit& culprit);
        template <class Condition>
        std::size_t removeIf(const Condition& condition);
        void dropOlderThan(std::int64_t time);
        void sort();
        std::size_t size() const { return byCulprit.size(); }
    };
    static std::int64_t now();
    void expire(std::int64_t now) NEEDS_LOCK(lock_);
    // True when that blocks it.
    bool countFailure(const Culprit& culprit, std::int64_t now, std::optional<Slip> slip = {}) NEEDS_LOCK(lock_);
    // Takes back the failures that were slips in that domain, and one under that name which may have been. A block that
    // they have caused ends.
    void forgive(const Culprit& culprit, Slip by, std::int64_t now) NEEDS_LOCK(lock_);
    bool isBlocked(const Culprit& culprit, const IPAddress& local);

    mutable platform::Mutex lock_;
    std::shared_ptr<const AntiHammerLimits> limits_ GUARDED_BY(lock_);
    Entries failed_ GUARDED_BY(lock_);
    Entries blocked_ GUARDED_BY(lock_);
    bool changed_ GUARDED_BY(lock_) = false;

private:
    static std::string asText(const std::vector<Entry>& entries, std::size_t blocked);

    DNSResolver& dns_;
    std::function<void(const IPAddress&)> onBlocked_;
    std::string path_ GUARDED_BY(lock_);
    platform::Mutex fileLock_;  // held while the state is written; taken before lock_
};

}  // namespace ovx
