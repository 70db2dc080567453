// Whose wrong logins count for whom.
#include "service/anti_hammering.h"

#include <algorithm>
#include <cstring>
#include <set>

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

std::string nameIn(const std::string& account) { return account.substr(0, account.rfind('@')) + "@"; }
std::string domainIn(const std::string& account) {
    return account.substr(std::min(account.rfind('@'), account.size()));
}
}  // namespace

std::string AntiHammering::newKey() { return randomAlnum(32); }

// Whom a login can mean: accounts, or the name itself where it is nobody's. Somebody may have had it until yesterday.
AntiHammering::Names AntiHammering::whoIs(std::string_view name) const {
    Names who;
    if (accounts_ && !name.empty()) who = accounts_->getLoginAccounts(name);
    if (who.empty()) who.emplace_back(name.empty() ? "?" : name);
    for (std::string& one : who) one = cleanName(one);
    return who;
}

// Somebody there, or, without a name, the strangers.
AntiHammer::Culprit AntiHammering::at(const LoginPlace& place, const std::string& who) {
    if (place.agent.empty()) return {place.remote, who};
    return {place.remote, place.agent + (who.empty() ? "" : " for " + who)};
}

bool AntiHammering::isOut(const LoginPlace& place, const std::string& account) const {
    const Culprit he = at(place, account), strangers = at(place, {});
    const std::string name = nameIn(account);
    const bool isStranger = !isKnown(he);
    std::scoped_lock hold(lock_);
    const std::size_t each = limits_->maxFailedAttempts, byName = isStranger ? find(at(place, name)).count : 0;
    if (find(he).count + byName >= each) return true;
    const auto found = strangers_.find(strangers);  // after a restart they begin anew
    if (!isStranger || found == strangers_.end() || !find(strangers).isBlocked) return false;
    const auto& wrong = found->second.wrong;
    const bool wasWrong = std::ranges::count(wrong, account) + std::ranges::count(wrong, name) > 0;
    return found->second.countFor(domainIn(account)) >= (mostStrangers + wasWrong) * each;
}

bool AntiHammering::mayOpen(const LoginPlace& place, std::string_view account) const {
    return !place.isGuarded || !isOut(place, cleanName(account)) || isSafe(place.remote, place.local);
}

bool AntiHammering::isShutOut(const LoginPlace& place, std::string_view name) {
    return place.isGuarded && (isBlocked(at(place, {}), place.local) ||
                               std::ranges::none_of(whoIs(name), [&](auto& one) { return mayOpen(place, one); }));
}

Status AntiHammering::tryLogin(const LoginPlace& place, const SaslLogin& login,
                               const std::function<Result<std::string>()>& attempt) {
    if (std::ranges::none_of(whoIs(login.user), [&](auto& one) { return mayOpen(place, one); }))
        return MessageId::ipTemporarilyBlocked;
    const Result<std::string> opened = attempt();
    if (opened) {
        const std::string account = cleanName(*opened);
        const Culprit he = at(place, account);
        forgive(place, account);
        known_.add(he.address, he.name);
    } else if (opened.error() == MessageId::incorrectPassword || opened.error() == MessageId::userDoesNotExist) {
        countWrong(place, login);
    }
    return opened.status();
}

unsigned& AntiHammering::refusedToday(const Culprit& who, const std::string& what) {
    if (now() - refusedSince_ > aDay || refused_.size() >= mostRefusedLogins) {
        refused_.clear();
        refusedSince_ = now();
    }
    const std::string text = who.name + "\n" + who.address.clientNetwork().toString() + "\n" + what;
    std::uint64_t number;
    std::memcpy(&number, hmac(DigestType::sha256, refusedKey_, text).data(), sizeof(number));
    return refused_[number];
}
bool AntiHammering::wasRefusedBefore(const LoginPlace& place, const SaslLogin& login) {
    // Twice as long as a failure is remembered: else those of a program that comes every minute would add up.
    const bool isHidden = login.password.empty();
    const std::string which = isHidden ? std::to_string(now() / 2000 / std::max(limits_->storeSeconds, 1u)) : "";
    const unsigned before = refusedToday(at(place, cleanName(login.user)), which + "\n" + login.password)++;
    return before > 0 && (!isHidden || before < mostHiddenRepeats);
}

void AntiHammering::countWrong(const LoginPlace& place, const SaslLogin& login) {
    if (isSafe(place.remote, place.local)) return;
    std::vector<Culprit> known;
    Names strangers;
    for (const std::string& one : whoIs(login.user)) {
        if (isOut(place, one)) continue;  // nobody has looked at his password
        if (const Culprit he = at(place, one); isKnown(he))
            known.push_back(he);
        else
            strangers.push_back(one);
    }
    const bool isNobodys = accounts_ && accounts_->getLoginAccounts(login.user).empty();
    std::scoped_lock hold(lock_);
    if (wasRefusedBefore(place, login)) return;
    if (!strangers.empty()) {
        const std::string who = strangers.size() == 1 ? strangers[0] : nameIn(strangers[0]);
        countFailure(at(place, who));
        countStranger(at(place, {}), isNobodys ? std::string() : who);
    }
    // It was a try at each of those who are known there, and counts for a quarter of them in turn. One at a time would
    // give whoever guesses five tries for each.
    std::ranges::sort(known, {}, [this](const Culprit& one) NEEDS_LOCK(lock_) { return find(one).count; });
    for (std::size_t i = 0; i * 4 < known.size(); ++i) countFailure(known[i]);
}

std::size_t AntiHammering::Strangers::countFor(const std::string& domain) const {
    const auto found = forgiven.find(domain);
    return wrong.size() - (found == forgiven.end() ? 0 : found->second);
}

void AntiHammering::countStranger(const Culprit& strangers, std::string who) {
    if (now() - strangersSince_ > limits_->blockSeconds * std::int64_t(1000) || strangers_.size() >= mostEntries) {
        strangers_.clear();
        strangersSince_ = now();
    }
    Strangers& there = strangers_[strangers];
    const auto areTooMany = [&]() NEEDS_LOCK(lock_) {
        return there.wrong.size() + there.guessesAtNobody >= mostStrangers * limits_->maxFailedAttempts;
    };
    if (areTooMany() && !find(strangers).isBlocked) there = {};  // somebody has released them
    if (who.empty())
        ++there.guessesAtNobody;
    else
        there.wrong.push_back(std::move(who));
    if (areTooMany()) entries_[strangers] = {.time = strangersSince_, .isBlocked = true};
}

void AntiHammering::forgive(const LoginPlace& place, const std::string& account) {
    const std::string domain = domainIn(account);
    const Culprit he = at(place, account), strangers = at(place, {});
    std::scoped_lock hold(lock_);
    const unsigned count = find(he).count;
    if (count > 0 && (refusedToday(he, {}) += count) <= mostTakenBack) changed_ |= entries_.erase(he) > 0;
    if (isKnown(he)) return;
    const auto sameName = entries_.find(at(place, nameIn(account)));
    if (sameName != entries_.end() && sameName->second.count > 0)
        sameName->second = {.time = sameName->second.time, .count = sameName->second.count - 1};
    const auto found = strangers_.find(strangers);
    if (found == strangers_.end()) return;
    auto& [wrong, guessesAtNobody, forgiven] = found->second;
    std::erase_if(wrong, [&](const std::string& one) { return domainIn(one) == domain; });
    forgiven[domain] = std::size_t(std::ranges::count(wrong, "@", domainIn));
    if (wrong.size() + guessesAtNobody < mostStrangers * limits_->maxFailedAttempts)
        changed_ |= entries_.erase(strangers) > 0;
}

bool AntiHammering::exportBlockedList(std::string_view file) const {
    std::set<std::string> addresses;
    {
        std::scoped_lock hold(lock_);
        for (const auto& [who, entry] : entries_)
            if (find(who).isBlocked && !isKnown(who) && !containsText(who.name, " "))  // see `at`
                addresses.insert(who.address.toString());
    }
    std::string text;
    for (const std::string& address : addresses) text += address + "\r\n";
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
