#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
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
// Whoever was wrong five times at an address is shut out there for half an hour: he alone. A name without its domain is
// a try at everybody who has it.
//
// Who has not logged in there within a month is a stranger. When all together were wrong 20 times within half an hour,
// somebody tries one name after another: then no further stranger gets in, and those who were wrong have five more
// tries together.
//
// An office on its first day is full of strangers. Whoever gets in for the first time makes up for what his domain's
// people had wrong, and for one try at his name.
//
// Who guesses tries another password each time. A mail program that nobody has told the new one repeats its own, for
// days: so the same login counts once a day. Where a challenge hides the password, a few for an account count as one.
class AntiHammering : public AntiHammer {
public:
    static constexpr std::size_t mostRefusedLogins = 262144;
    static constexpr unsigned mostHiddenRepeats = 20;  // while a failure is remembered
    static constexpr unsigned mostStrangers = 4;       // all together may be wrong as often as so many people

    explicit AntiHammering(DNSResolver& dns) : AntiHammer(dns, {}) {}
    void setAccounts(const LoginPasswords& accounts) { accounts_ = &accounts; }  // before any login

    // Has the login tried, unless nobody whom it can mean may log in there: then the answer is `ipTemporarilyBlocked`.
    // The attempt answers which account it opens; it asks `mayOpen` for each that it could. Only an unknown name and a
    // wrong password count against anybody. A login without a password hides it.
    Status tryLogin(const LoginPlace& place, const SaslLogin& login,
                    const std::function<Result<std::string>()>& attempt);
    bool mayOpen(const LoginPlace& place, std::string_view account) const;
    // What to tell a client that was refused. Where strangers are shut out it is true for everybody: nobody is to learn
    // who is known there.
    bool isShutOut(const LoginPlace& place, std::string_view name);
    void countWrong(const LoginPlace& place, const SaslLogin& login);  // also of what opens an account like a login

    [[nodiscard]] bool exportBlockedList(std::string_view file) const;  // strangers' addresses, one a line

    // With who is known, in a file beside it.
    Loaded load(std::string_view path);
    platform::Done saveIfChanged();

private:
    using Names = std::vector<std::string>;
    Names whoIs(std::string_view name) const;
    static Culprit at(const LoginPlace& place, const std::string& who);
    bool isKnown(const Culprit& who) const { return known_.has(who.address, who.name); }
    bool isOut(const LoginPlace& place, const std::string& account) const;
    void countStranger(const Culprit& strangers, std::string who) NEEDS_LOCK(lock_);
    void makeUpFor(const LoginPlace& place, const std::string& account);
    bool wasRefusedBefore(const LoginPlace& place, const SaslLogin& login) NEEDS_LOCK(lock_);

    const LoginPasswords* accounts_ = nullptr;
    KnownLogins known_;

    // Whose passwords strangers had wrong at an address, from one half hour to the next. It is "NAME@" where it was a
    // try at several of that name: a domain makes up for it for itself alone, or whoever makes accounts as he goes
    // could guess at all others.
    struct Strangers {
        Names wrong = {};
        std::unordered_map<std::string, std::size_t> madeUp = {};  // how many of these, for which domain
        std::size_t countFor(const std::string& domain) const;
    };
    std::unordered_map<Culprit, Strangers, Culprit::Hash> strangers_ GUARDED_BY(lock_);
    std::int64_t strangersSince_ GUARDED_BY(lock_) = now();

    // How often each login was refused from one day to the next, as numbers that tell nothing of them.
    const std::string refusedKey_ = newKey();
    std::unordered_map<std::uint64_t, unsigned> refused_ GUARDED_BY(lock_);
    std::int64_t refusedSince_ GUARDED_BY(lock_) = now();
    static std::string newKey();
};

}  // namespace ovx
