#pragma once
#include <cstdint>
#include <deque>
#include <functional>
#include <list>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/ip_address.h"
#include "core/result.h"
#include "net/ip_gate.h"
#include "platform/mutex.h"
#include "service/known_logins.h"
#include "service/sasl.h"
namespace ovx {
class DNSResolver;
class LoginPasswords;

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
    struct Entry {
        Culprit culprit;
        std::int64_t time = 0;  // steady, in milliseconds: of the latest failure, or of the blocking
        unsigned count = 0;
        std::vector<std::int64_t> circles = {};  // who can make up for a client's failures, one for each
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
    bool countFailure(const Culprit& culprit, std::int64_t now, std::string_view circle = {}) NEEDS_LOCK(lock_);
    // Takes back so many failures of these circles at most; a block that they have caused ends.
    void forgive(const Culprit& culprit, unsigned most, const std::vector<std::string_view>& circles, std::int64_t now)
        NEEDS_LOCK(lock_);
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

// Where a login comes from.
struct LoginPlace {
    IPAddress remote, local;
    bool isGuarded = true;  // else nobody is refused there; failures count, since other services may be guarded
    // Who makes the client ask, when it is not whoever sits there: "other sites". He counts for himself alone, and from
    // everywhere when `remote` is "::". An account into which he got before counts apart: others cannot shut it out.
    std::string agent = {};
};

// Guards the logins of the whole server. Every login runs through `tryLogin`.
//
// Whoever has logged in from an address within a month is known there. His wrong passwords count for him and shut out
// him alone, from there; and his right one opens also while others have shut out the address. All other wrong logins
// count for their address. Names count by the accounts that they mean, else as they are.
//
// Who gets in there for the first time in a month makes up for two slips of his domain's people, whosoever: a new
// server knows nobody. A mail program that logs in all day does so once. And who made but one slip may try once more at
// an address that is blocked.
//
// Whoever guesses tries another login each time. A mail program that nobody has told the new password repeats its own,
// for days: so the same one, refused for whatever reason, counts once a day. Where a challenge hides the password, a
// few wrong answers for an account count as one.
class AntiHammering : public AntiHammer {
public:
    static constexpr std::size_t mostStrangers = 20'000;  // told apart by name: a client can make up any number
    static constexpr std::size_t mostRefusedLogins = 262144;
    static constexpr unsigned mostHiddenRepeats = 20;  // while a failure is remembered
    static constexpr unsigned mostForgiven = 2;

    explicit AntiHammering(DNSResolver& dns) : AntiHammer(dns, {}) {}
    void setAccounts(const LoginPasswords& accounts) { accounts_ = &accounts; }  // before any login

    // Has the login tried, unless there were too many wrong ones: then the answer is `ipTemporarilyBlocked`, and the
    // password is not looked at. What the attempt answers counts: the password is right, is wrong, or is right but does
    // not let anybody in. A login without a password hides it.
    Status tryLogin(const LoginPlace& place, const SaslLogin& login, const std::function<Status()>& attempt);
    // What to tell a client that was refused. Where others have shut out the address it is true for everybody: nobody
    // is to learn who is known there.
    bool isShutOut(const LoginPlace& place, std::string_view name);
    const KnownLogins& known() const { return known_; }

    // The two halves of `tryLogin`, for what is no login but opens an account like one.
    enum class Outcome { right, notAllowed, wrong };
    bool mayTry(const LoginPlace& place, std::string_view name);
    void record(const LoginPlace& place, const SaslLogin& login, Outcome outcome);

    [[nodiscard]] bool exportBlockedList(std::string_view file) const;  // one address a line; nobody who is known there

    // With who is known, in a file beside it.
    Loaded load(std::string_view path);
    platform::Done saveIfChanged();

private:
    using Names = std::vector<std::string>;
    Names whoIs(const IPAddress& client, std::string_view name) const;
    bool isKnown(const IPAddress& client, const Names& who) const;
    std::string agentFor(const LoginPlace& place, const Names& who) const;  // for whom his logins count
    bool wasRefusedBefore(const std::string& who, const std::string& password, std::int64_t now) NEEDS_LOCK(lock_);
    unsigned countSlips(const IPAddress& client, const Names& who) NEEDS_LOCK(lock_);

    const LoginPasswords* accounts_ = nullptr;
    KnownLogins known_;

    // The refused logins of the last day, each with its address, as numbers that tell nothing of them.
    struct Refused {
        std::int64_t time = 0;
        unsigned repeats = 0;
    };
    const std::string refusedKey_ = newKey();
    std::unordered_map<std::uint64_t, Refused> refused_ GUARDED_BY(lock_);
    std::deque<std::pair<std::int64_t, std::uint64_t>> refusedTimes_ GUARDED_BY(lock_);  // the oldest first
    static std::string newKey();
};

}  // namespace ovx
