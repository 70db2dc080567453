#include "service/anti_hammering.h"

#include <cstring>

#include "core/crypto/random_text.h"
#include "core/settings/settings_file.h"
#include "core/text/strings.h"
#include "platform/clock.h"
#include "platform/files.h"
namespace ovx {
namespace {
constexpr std::int64_t second = 1000, day = 86400 * second;  // in the steady clock's unit
std::int64_t millisecondsNow() { return platform::steadyNow().count(); }
std::int64_t utcSeconds() { return platform::now() / 1'000'000'000; }
}  // namespace

AntiHammer::Entry* AntiHammer::Entries::find(const IPAddress& address) {
    const auto found = byAddress.find(address);
    return found == byAddress.end() ? nullptr : &*found->second;
}
void AntiHammer::Entries::add(const Entry& entry) {
    const auto [place, isNew] = byAddress.try_emplace(entry.address, list.end());
    if (isNew) place->second = list.insert(list.end(), entry);
}
bool AntiHammer::Entries::remove(const IPAddress& address) {
    const auto found = byAddress.find(address);
    if (found == byAddress.end()) return false;
    list.erase(found->second);
    byAddress.erase(found);
    return true;
}
void AntiHammer::Entries::dropOlderThan(std::int64_t time) {
    while (!list.empty() && list.front().time < time) {
        byAddress.erase(list.front().address);
        list.pop_front();
    }
}
void AntiHammer::Entries::sort() {
    list.sort([](const Entry& a, const Entry& b) { return a.time < b.time; });
}

AntiHammer::AntiHammer(DNSResolver& dns, AntiHammerLimits limits) : dns_(dns), refusedKey_(randomAlnum(32)) {
    applySettings(std::move(limits));
}

void AntiHammer::applySettings(AntiHammerLimits limits) {
    auto next = std::make_shared<const AntiHammerLimits>(std::move(limits));
    std::scoped_lock hold(lock_);
    limits_.swap(next);
}

void AntiHammer::setOnBlocked(std::function<void(const IPAddress&)> onBlocked) { onBlocked_ = std::move(onBlocked); }

// Entries stand in the order of their times, so only those that are over are looked at.
void AntiHammer::expire(std::int64_t now) {
    failed_.dropOlderThan(now - limits_->storeSeconds * second);
    blocked_.dropOlderThan(now - limits_->blockSeconds * second);
}

bool AntiHammer::wasRefusedBefore(const IPAddress& remote, const SaslLogin& login, std::int64_t now) {
    while (!refusedTimes_.empty() &&
           (refusedTimes_.front().first < now - day || refusedTimes_.size() >= mostRefusedLogins)) {
        refused_.erase(refusedTimes_.front().second);
        refusedTimes_.pop_front();
    }
    const std::string text = remote.clientNetwork().toString() + "\n" + toLowerCase(login.user) + "\n" + login.password;
    const std::string bytes = hmac(DigestType::sha256, refusedKey_, text);
    std::uint64_t number;
    std::memcpy(&number, bytes.data(), sizeof(number));
    const auto [known, isNew] = refused_.try_emplace(number, Refused{now});
    if (isNew) refusedTimes_.emplace_back(now, number);
    if (isNew || !login.password.empty()) return !isNew;
    Refused& hidden = known->second;
    if (now - hidden.time > limits_->storeSeconds * second) {
        hidden = {now};
        return false;
    }
    return ++hidden.repeats < mostHiddenRepeats;
}

bool AntiHammer::recordFailure(const IPAddress& remote, const std::optional<SaslLogin>& login) {
    {
        std::scoped_lock hold(lock_);
        const std::int64_t now = millisecondsNow();
        expire(now);
        changed_ = true;
        if (blocked_.find(remote)) return true;
        if (login && wasRefusedBefore(remote, *login, now)) return false;
        const Entry* const known = failed_.find(remote);
        if (!known && failed_.size() + blocked_.size() >= mostEntries) return false;
        const unsigned count = (known ? known->count : 0) + 1;
        failed_.remove(remote);
        if (count < limits_->maxFailedAttempts) {
            failed_.add({remote, now, count});
            return false;
        }
        blocked_.add({remote, now, 0});
    }
    if (onBlocked_) onBlocked_(remote);
    return true;
}

bool AntiHammer::isBlocked(const IPAddress& remote, const IPAddress& local) {
    std::shared_ptr<const AntiHammerLimits> limits;
    {
        std::scoped_lock hold(lock_);
        expire(millisecondsNow());
        if (!blocked_.find(remote)) return false;
        limits = limits_;
    }
    if (!limits->useSafeIPs || !limits->safeIPs.matchesIP(dns_, remote, local, GatePurpose::allows)) return true;
    std::scoped_lock hold(lock_);
    blocked_.remove(remote);
    return false;
}

std::vector<AntiHammer::Blocked> AntiHammer::getBlockedList() const {
    std::scoped_lock hold(lock_);
    const std::int64_t now = millisecondsNow();
    std::vector<Blocked> out;
    out.reserve(blocked_.size());
    for (const Entry& entry : blocked_.list) {
        const std::int64_t left = limits_->blockSeconds - (now - entry.time) / second;
        out.push_back({entry.address.toString(), unsigned(std::max<std::int64_t>(left, 0) / 60)});
    }
    return out;
}

bool AntiHammer::unblock(const std::vector<std::string>& addresses) {
    bool any = false;
    {
        std::scoped_lock hold(lock_);
        for (const auto& text : addresses)
            if (IPAddress address; address.parse(text)) any |= blocked_.remove(address);
    }
    (void)save();
    return any;
}

AntiHammer::Loaded AntiHammer::load(std::string_view path) {
    std::scoped_lock holdFile(fileLock_);
    SettingsFileIni file;
    const platform::Done read = file.load(path);
    std::scoped_lock hold(lock_);
    path_ = path;
    if (!read) return {.error = Loaded::notRead, .cause = read.cause()};
    if (file.getUInt("version") != 1u) return {Loaded::otherVersion};
    Loaded out;
    const std::int64_t now = millisecondsNow(), utc = utcSeconds();
    for (std::size_t i = 0; i < file.getSectionCount() && failed_.size() + blocked_.size() < mostEntries; ++i) {
        const SettingsFileIni& section = file.getSectionAt(i);
        Entry entry;
        if (!entry.address.parse(section.getValue("ip").value_or(""))) continue;
        const bool blocked = section.getBool("blocked").value_or(false);
        const std::int64_t age =
            std::max<std::int64_t>(utc - textToInt64(section.getValue("startutc").value_or("")), 0);
        if (age > (blocked ? limits_->blockSeconds : limits_->storeSeconds)) continue;
        entry.time = now - age * second;
        entry.count = section.getUInt("count").value_or(0);
        (blocked ? blocked_ : failed_).add(entry);
        ++(blocked ? out.blocked : out.failed);
    }
    failed_.sort();
    blocked_.sort();
    return out;
}

// The settings file of these entries, written one by one: a tree of them all would take many times its size.
std::string AntiHammer::asText(const std::vector<Entry>& entries, std::size_t blocked) {
    SettingsFileIni top;
    const std::size_t mark = top.text().size();  // in front of every text, wanted once
    top.setUInt("version", 1);
    std::string out = top.text();
    const std::int64_t now = millisecondsNow(), utc = utcSeconds();
    for (std::size_t i = 0; i < entries.size(); ++i) {
        SettingsFileIni one;
        SettingsFileIni& section = *one.addSection("-");
        section.setValue("ip", entries[i].address.toString());
        section.setInt("startutc", utc - (now - entries[i].time) / second);
        section.setUInt("count", entries[i].count);
        section.setBool("blocked", i < blocked);
        out += std::string_view(one.text()).substr(mark);
    }
    return out;
}

platform::Done AntiHammer::save() {
    std::scoped_lock holdFile(fileLock_);
    std::string path;
    std::vector<Entry> entries;
    std::size_t blocked;
    {
        std::scoped_lock hold(lock_);
        if (path_.empty()) return {};
        path = path_;
        changed_ = false;
        blocked = blocked_.size();
        entries.reserve(blocked + failed_.size());
        entries.insert(entries.end(), blocked_.list.begin(), blocked_.list.end());
        entries.insert(entries.end(), failed_.list.begin(), failed_.list.end());
    }
    const auto written = platform::replaceFile(path, asText(entries, blocked));
    std::scoped_lock hold(lock_);
    changed_ |= !written;
    return written.cause();
}

platform::Done AntiHammer::saveIfChanged() {
    {
        std::scoped_lock hold(lock_);
        if (!changed_) return {};
    }
    return save();
}

bool AntiHammering::exportBlockedList(std::string_view file) const {
    std::string text;
    for (const Blocked& one : getBlockedList()) text += one.address + "\r\n";
    return platform::replaceFile(file, text).has_value();
}

}  // namespace ovx
