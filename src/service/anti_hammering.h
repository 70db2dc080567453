#pragma once
#include <cstdint>
#include <deque>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/result.h"
#include "service/anti_hammer.h"
#include "service/known_logins.h"
#include "service/sasl.h"
namespace ovx {
class LoginPasswords;

// Where a login comes from.
struct LoginPlace {
    IPAddress remote, local;
    bool isGuarded = true;  // else nobody is refused there; failures count, since other services may be guarded
    // Who makes the client ask, when it is not whoever sits there: "pages of other sites". He is a client of his own,
    // and the same one everywhere when `remote` is "::".
    std::string agent = {};
};

// Guards the logins of the whole server. Every login runs through `tryLogin`.
//
// Who has logged in from an address within a month is known there: his wrong passwords shut out him alone, from there.
// Everybody else is a stranger there, and what strangers do wrong shuts out the strangers. A name that several accounts
// have is a try at each of them: it counts for the strangers, and for those who are known in turn.
//
// On an office's first day all are strangers. So who gets in for the first time makes up for a slip of his own and for
// all of his domain's people, and who was wrong but once may try again.
//
// Who guesses tries another password each time. A mail program that nobody has told the new one repeats its own, for
// days: so the same login counts once a day. Where a challenge hides the password, a few for an account count as one.
class AntiHammering : public AntiHammer {
public:
    static constexpr std::size_t mostRefusedLogins = 262144;
    static constexpr unsigned mostHiddenRepeats = 20;  // while a failure is remembered

    explicit AntiHammering(DNSResolver& dns) : AntiHammer(dns, {}) {}
    void setAccounts(const LoginPasswords& accounts) { accounts_ = &accounts; }  // before any login

    // Has the login tried, unless nobody whom it can mean may log in there: then the answer is `ipTemporarilyBlocked`.
    // The attempt answers which account it opens; it asks `mayOpen` for each that it could. Only an unknown name and a
    // wrong password count against anybody. A login without a password hides it.
    Status tryLogin(const LoginPlace& place, const SaslLogin& login,
                    const std::function<Result<std::string>()>& attempt);
    bool mayOpen(const LoginPlace& place, std::string_view account);
    // What to tell a client that was refused. Where strangers are shut out it is true for everybody: nobody is to learn
    // who is known there.
    bool isShutOut(const LoginPlace& place, std::string_view name);
    void countWrong(const LoginPlace& place, const SaslLogin& login);  // also of what opens an account like a login

    [[nodiscard]] bool exportBlockedList(std::string_view file) const;  // one address a line; nobody who is known there

    // With who is known, in a file beside it.
    Loaded load(std::string_view path);
    platform::Done saveIfChanged();

private:
    using Names = std::vector<std::string>;
    Names whoIs(std::string_view name) const;
    static Culprit at(const LoginPlace& place, const std::string& who);
    bool isKnown(const Culprit& who) const { return known_.has(who.address, who.name); }
    bool isOut(const LoginPlace& place, const std::string& who);
    bool wasRefusedBefore(const LoginPlace& place, const SaslLogin& login, std::int64_t now) NEEDS_LOCK(lock_);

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
