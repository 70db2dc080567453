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
// Wrong passwords are counted at the client they come from: an IP address, or a /64 of IPv6. There they shut out for
// half an hour
//
//  - an account, after five of its own. Everybody else still gets in there, and its owner from anywhere else.
//  - strangers, after 20 of all of them together: somebody tries one name after another. A stranger is an account that
//    has not logged in there within a month. After that only those may still try that were wrong before, five times all
//    together: their programs may have come with old passwords.
//
// A name that nobody has is a guess at nobody: it shuts out no account, and only has the client listed as blocked.
//
// What honest people do counts less:
//
//  - Colleagues who share a mailbox mistype its new password one after another. So a right login takes back what that
//    account had wrong there. It does so for 100 a day: somebody may guess beside a program that logs in every minute.
//  - A mail program that nobody has told the new password repeats the old one for days. So the same login counts once a
//    day. Where a challenge hides the password, the first 100 of every ten minutes count as one.
//  - An office on its first day is full of strangers. So when one of them gets in, what his domain's people had wrong
//    is forgiven. After a restart all strangers begin anew.
//  - "info" without a domain is tried with everybody of that name. That is one of the 20, and one of the five of each
//    stranger of that name. Of those who are known there it counts for a quarter, in turn: else one who has forgotten
//    his password would shut out his namesakes.
class AntiHammering : public AntiHammer {
public:
    static constexpr std::size_t mostRefusedLogins = 262144;
    static constexpr unsigned mostHiddenRepeats = 100;  // within ten minutes
    static constexpr unsigned mostTakenBack = 100;      // within a day
    static constexpr unsigned mostStrangers = 4;        // all together may be wrong as often as so many people

    explicit AntiHammering(DNSResolver& dns) : AntiHammer(dns, {}) {}
    void setAccounts(const LoginPasswords& accounts) { accounts_ = &accounts; }  // before any login

    // Runs the attempt, which answers the account that it opens; it asks `mayOpen` for each that it could. Where all
    // whom the login can mean are shut out, it does not run, and the answer is `ipTemporarilyBlocked`. Only an unknown
    // name and a wrong password count. A login without a password answers a challenge.
    Status tryLogin(const LoginPlace& place, const SaslLogin& login,
                    const std::function<Result<std::string>()>& attempt);
    bool mayOpen(const LoginPlace& place, std::string_view account) const;
    // Whether to tell a client that was refused that it is shut out. Where strangers are, everybody hears so: nobody is
    // to learn who is known there.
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
    void forgive(const LoginPlace& place, const std::string& account);
    bool wasRefusedBefore(const LoginPlace& place, const SaslLogin& login) NEEDS_LOCK(lock_);
    unsigned& refusedToday(const Culprit& who, const std::string& what) NEEDS_LOCK(lock_);

    const LoginPasswords* accounts_ = nullptr;
    KnownLogins known_;

    // Whose passwords strangers had wrong at a client, from one half hour to the next; "NAME@" stands for all who have
    // that name. A domain is forgiven these for itself alone: else whoever
    // makes accounts as he goes could guess at the others.
    struct Strangers {
        Names wrong = {};
        std::size_t guessesAtNobody = 0;
        std::unordered_map<std::string, std::size_t> forgiven = {};  // how many "NAME@", by domain
        std::size_t countFor(const std::string& domain) const;
    };
    std::unordered_map<Culprit, Strangers, Culprit::Hash> strangers_ GUARDED_BY(lock_);
    std::int64_t strangersSince_ GUARDED_BY(lock_) = now();

    // How often each login was refused from one day to the next, as numbers that tell nothing of them; and how many of
    // an account's were taken back.
    const std::string refusedKey_ = newKey();
    std::unordered_map<std::uint64_t, unsigned> refused_ GUARDED_BY(lock_);
    std::int64_t refusedSince_ GUARDED_BY(lock_) = now();
    static std::string newKey();
};

}  // namespace ovx
