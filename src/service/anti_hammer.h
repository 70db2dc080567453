#pragma once
#include <cstdint>
#include <functional>
#include <memory>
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
        // "10.0.0.1"; "10.0.0.1 (ann@example.org)" where she alone is blocked, "10.0.0.1 (ann@)" while nobody knows
        // which ann it is; or "retrievals of example.org"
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
    struct Entry {
        std::int64_t time = 0;  // steady, in milliseconds: of the latest failure, or of the blocking
        unsigned count = 0;
        bool isBlocked = false;
    };
    using Entries = std::unordered_map<Culprit, Entry, Culprit::Hash>;
    static std::int64_t now();
    Entry find(const Culprit& culprit) const NEEDS_LOCK(lock_);   // without a failure when there is none, or it is over
    bool countFailure(const Culprit& culprit) NEEDS_LOCK(lock_);  // true when that blocks it
    bool isBlocked(const Culprit& culprit, const IPAddress& local);

    mutable platform::Mutex lock_;
    std::shared_ptr<const AntiHammerLimits> limits_ GUARDED_BY(lock_);
    Entries entries_ GUARDED_BY(lock_);
    bool changed_ GUARDED_BY(lock_) = false;

private:
    bool isOver(const Entry& entry) const NEEDS_LOCK(lock_);
    static std::string asText(const Entries& entries);

    DNSResolver& dns_;
    std::function<void(const IPAddress&)> onBlocked_;
    std::int64_t cleaned_ GUARDED_BY(lock_) = 0;  // of those that are over
    std::string path_ GUARDED_BY(lock_);
    platform::Mutex fileLock_;  // held while the state is written; taken before lock_
};

}  // namespace ovx
