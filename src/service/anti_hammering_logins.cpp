// Whose wrong logins count for whom.
#include <algorithm>
#include <cstring>
#include <ranges>

#include "address/email_address.h"
#include "core/crypto/digests.h"
#include "core/crypto/random_text.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"
#include "service/anti_hammering.h"
#include "service/login_passwords.h"
namespace ovx {
namespace {
constexpr std::int64_t aDay = 86'400'000;  // in the steady clock's unit
constexpr std::size_t longestName = 320;

// A comma separates those that are to be released.
std::string cleanName(std::string_view name) {
    std::string clean = toLowerCase(controlCharactersToBlanks(truncateString(name, longestName)));
    std::ranges::replace(clean, ',', ' ');
    return clean;
}

// Who can make up for a wrong login: people of the same domain. Where the name could be that of several, each of them.
// A user can be called like somebody else's domain.
std::string circleOf(const EmailAddress& address) { return "@" + std::string(address.getDomain()); }
std::string circleOf(const std::vector<std::string>& who, std::string_view name) {
    const EmailAddress address(who.size() == 1 ? who.front() : std::string());
    return address.isValid() ? circleOf(address) : cleanName(name);
}
}  // namespace

std::string AntiHammering::newKey() { return randomAlnum(32); }

AntiHammering::Names AntiHammering::whoIs(const IPAddress& client, std::string_view name) const {
    Names who;
    if (name.empty()) return who;
    if (accounts_) who = accounts_->getLoginAccounts(name, client);
    if (who.empty()) who.emplace_back(name);
    for (std::string& one : who) one = cleanName(one);
    return who;
}

// By his account; by the name that he uses only while it is nobody's: the account may be gone, or have another name.
bool AntiHammering::isKnown(const IPAddress& client, const Names& who) const {
    return std::ranges::any_of(who, [&](const std::string& one) { return known_.has(client, one); });
}

std::string AntiHammering::agentFor(const LoginPlace& place, const Names& who) const {
    const std::string apart = who.size() == 1 ? place.agent + " for " + who.front() : place.agent;
    return known_.has(place.remote, apart) ? apart : place.agent;
}

unsigned AntiHammering::countSlips(const IPAddress& client, const Names& who) {
    unsigned most = 0;
    for (const std::string& one : who)
        if (const Entry* const entry = failed_.find({client, one})) most = std::max(most, entry->count);
    return most;
}

bool AntiHammering::wasRefusedBefore(const std::string& who, const std::string& password, std::int64_t now) {
    while (!refusedTimes_.empty() &&
           (refusedTimes_.front().first < now - aDay || refusedTimes_.size() >= mostRefusedLogins)) {
        refused_.erase(refusedTimes_.front().second);
        refusedTimes_.pop_front();
    }
    const std::string bytes = hmac(DigestType::sha256, refusedKey_, who + "\n" + password);
    std::uint64_t number;
    std::memcpy(&number, bytes.data(), sizeof(number));
    const auto [known, isNew] = refused_.try_emplace(number, Refused{now});
    if (isNew) refusedTimes_.emplace_back(now, number);
    if (isNew || !password.empty()) return !isNew;
    Refused& hidden = known->second;
    if (now - hidden.time > limits_->storeSeconds * std::int64_t(1000)) {
        hidden = {now};
        return false;
    }
    return ++hidden.repeats < mostHiddenRepeats;
}

bool AntiHammering::mayTry(const LoginPlace& place, std::string_view name) {
    if (!place.isGuarded) return true;
    const auto isOut = [&](const std::string& who) { return isBlocked(Culprit{place.remote, who}, place.local); };
    const Names who = whoIs(place.remote, name);
    if (!place.agent.empty() && isOut(agentFor(place, who))) return false;
    if (std::ranges::any_of(who, isOut)) return false;
    if (!isOut({}) || isKnown(place.remote, who)) return true;
    std::scoped_lock hold(lock_);
    return limits_->maxFailedAttempts > 1 && countSlips(place.remote, who) == 1;
}

void AntiHammering::record(const LoginPlace& place, const SaslLogin& login, Outcome outcome) {
    const Names who = whoIs(place.remote, login.user),
                culprits = place.agent.empty() ? who : Names{agentFor(place, who)};
    const bool countsForHimself = !place.agent.empty() || isKnown(place.remote, who);
    const Culprit client{place.remote, {}};
    if (outcome != Outcome::right) {
        std::string everybody = place.remote.clientNetwork().toString() + "\n" + place.agent + "\n";
        for (const std::string& one : who) everybody += one + "\n";
        std::scoped_lock hold(lock_);
        const std::int64_t time = now();
        expire(time);
        if (wasRefusedBefore(everybody, login.password, time)) return;
        for (const std::string& one : culprits) {
            const Culprit culprit{place.remote, one};
            const bool hasRoom = failed_.size() + blocked_.size() < mostStrangers;
            if (countsForHimself || hasRoom || failed_.find(culprit)) countFailure(culprit, time);
        }
        if (outcome == Outcome::wrong && !countsForHimself) countFailure(client, time, circleOf(who, login.user));
    } else if (who.size() == 1) {
        const std::string& account = who.front();
        if (!place.agent.empty()) return known_.add(place.remote, account, place.agent + " for " + account);
        if (!countsForHimself) {
            const EmailAddress address(account);
            std::scoped_lock hold(lock_);
            expire(now());
            forgive(client, mostForgiven, {circleOf(address), address.getLocalPart()}, now());
        }
        known_.add(place.remote, account, cleanName(login.user));
        known_.add(place.remote, account, account);
    }
}

Status AntiHammering::tryLogin(const LoginPlace& place, const SaslLogin& login,
                               const std::function<Status()>& attempt) {
    if (!mayTry(place, login.user)) return MessageId::ipTemporarilyBlocked;
    const Names who = whoIs(place.remote, login.user);
    const Status result = attempt();
    if (result) {  // it says nothing of somebody who got the name at that moment
        if (who == whoIs(place.remote, login.user)) record(place, login, Outcome::right);
    } else if (result.error() == MessageId::incorrectPassword || result.error() == MessageId::userDoesNotExist) {
        record(place, login, Outcome::wrong);
    } else if (result.error() == MessageId::accountDisabled || result.error() == MessageId::secureLoginRequired) {
        record(place, login, Outcome::notAllowed);
    }  // else the server is at fault
    return result;
}

bool AntiHammering::isShutOut(const LoginPlace& place, std::string_view name) {
    return place.isGuarded && (isBlocked(place.remote, place.local) || !mayTry(place, name));
}

bool AntiHammering::exportBlockedList(std::string_view file) const {
    std::string text;
    for (const Blocked& one : getBlockedList())
        if (one.address.find(' ') == one.address.npos) text += one.address + "\r\n";
    return platform::replaceFile(file, text).has_value();
}

AntiHammering::Loaded AntiHammering::load(std::string_view path) {
    const platform::Done known = known_.load(std::string(getFolderPart(path)) + "\\known-logins.ini");
    Loaded loaded = AntiHammer::load(path);
    if (!known && loaded.error == Loaded::none)
        loaded = {Loaded::notRead, loaded.blocked, loaded.failed, known.cause()};
    return loaded;
}

platform::Done AntiHammering::saveIfChanged() {
    const platform::Done known = known_.saveIfChanged(), state = AntiHammer::saveIfChanged();
    return known ? state : known;
}

}  // namespace ovx
