// Whose wrong logins count for whom.
#include "service/anti_hammering.h"

#include <algorithm>
#include <cstring>

#include "core/crypto/digests.h"
#include "core/crypto/random_text.h"
#include "core/files/paths.h"
#include "core/text/strings.h"
#include "platform/files.h"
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

std::uint32_t numberOf(std::string_view text) { return std::uint32_t(std::hash<std::string_view>()(text)); }
std::uint32_t nameIn(std::string_view account) { return numberOf(account.substr(0, account.rfind('@'))); }
std::uint32_t domainIn(std::string_view account) {
    const auto at = account.rfind('@');
    return at == account.npos ? 0 : numberOf(account.substr(at));
}
}  // namespace

std::string AntiHammering::newKey() { return randomAlnum(32); }

// Whom a login can mean: accounts, or the name itself where it is nobody's. Somebody may have had it until yesterday.
AntiHammering::Names AntiHammering::whoIs(std::string_view name) const {
    Names who;
    if (accounts_ && !name.empty()) who = accounts_->getLoginAccounts(name);
    if (who.empty()) who.emplace_back(name);
    for (std::string& one : who) one = cleanName(one);
    return who;
}

// Somebody there, or, without a name, the strangers.
AntiHammer::Culprit AntiHammering::at(const LoginPlace& place, const std::string& who) {
    if (place.agent.empty()) return {place.remote, who};
    return {place.remote, place.agent + (who.empty() ? "" : " for " + who)};
}

bool AntiHammering::isOut(const LoginPlace& place, const std::string& who) {
    const Culprit he = at(place, who), strangers = at(place, {});
    if (isKnown(he)) return isBlocked(he, place.local);
    if (!isBlocked(strangers, place.local)) return false;
    std::scoped_lock hold(lock_);
    const Entry* const entry = blocked_.find(strangers);
    return entry &&
           (limits_->maxFailedAttempts == 1 || std::ranges::count(entry->slips, nameIn(who), &Slip::name) != 1);
}

bool AntiHammering::mayOpen(const LoginPlace& place, std::string_view account) {
    return !place.isGuarded || !isOut(place, cleanName(account));
}

bool AntiHammering::isShutOut(const LoginPlace& place, std::string_view name) {
    return place.isGuarded && (isBlocked(at(place, {}), place.local) ||
                               std::ranges::all_of(whoIs(name), [&](auto& one) { return isOut(place, one); }));
}

Status AntiHammering::tryLogin(const LoginPlace& place, const SaslLogin& login,
                               const std::function<Result<std::string>()>& attempt) {
    if (std::ranges::none_of(whoIs(login.user), [&](auto& one) { return mayOpen(place, one); }))
        return MessageId::ipTemporarilyBlocked;
    const Result<std::string> opened = attempt();
    if (opened) {
        const std::string account = cleanName(*opened);
        const Culprit he = at(place, account);
        if (!isKnown(he)) {
            std::scoped_lock hold(lock_);
            expire(now());
            forgive(at(place, {}), {nameIn(account), domainIn(account)}, now());
        }
        known_.add(he.address, he.name);
    } else if (opened.error() == MessageId::incorrectPassword || opened.error() == MessageId::userDoesNotExist) {
        countWrong(place, login);
    }
    return opened.status();
}

bool AntiHammering::wasRefusedBefore(const LoginPlace& place, const SaslLogin& login, std::int64_t now) {
    while (!refusedTimes_.empty() &&
           (refusedTimes_.front().first < now - aDay || refusedTimes_.size() >= mostRefusedLogins)) {
        refused_.erase(refusedTimes_.front().second);
        refusedTimes_.pop_front();
    }
    const std::string who = at(place, cleanName(login.user)).name + "\n" + place.remote.clientNetwork().toString();
    const std::string bytes = hmac(DigestType::sha256, refusedKey_, who + "\n" + login.password);
    std::uint64_t number;
    std::memcpy(&number, bytes.data(), sizeof(number));
    const auto [known, isNew] = refused_.try_emplace(number, Refused{now});
    if (isNew) refusedTimes_.emplace_back(now, number);
    if (isNew || !login.password.empty()) return !isNew;
    Refused& hidden = known->second;
    if (now - hidden.time > limits_->storeSeconds * std::int64_t(1000)) {
        hidden = {now};
        return false;
    }
    return ++hidden.repeats < mostHiddenRepeats;
}

void AntiHammering::countWrong(const LoginPlace& place, const SaslLogin& login) {
    const Names who = whoIs(login.user);
    std::vector<Culprit> known;
    bool isAnyStranger = false;
    for (const std::string& one : who) {
        if (isOut(place, one)) continue;  // nobody has looked at his password
        const Culprit he = at(place, one);
        if (isKnown(he))
            known.push_back(he);
        else
            isAnyStranger = true;
    }
    std::scoped_lock hold(lock_);
    const std::int64_t time = now();
    expire(time);
    if (wasRefusedBefore(place, login, time)) return;
    if (isAnyStranger) {
        const std::uint32_t domain = who.size() == 1 ? domainIn(who.front()) : 0;  // else nobody can say whose he is
        countFailure(at(place, {}), time, Slip{nameIn(who.front()), domain});
    }
    const auto countOf = [&](const Culprit& one) NEEDS_LOCK(lock_) {
        const Entry* const entry = failed_.find(one);
        return entry ? entry->count : 0;
    };
    if (!known.empty()) countFailure(*std::ranges::min_element(known, {}, countOf), time);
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
