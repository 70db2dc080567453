#include "service/anti_hammer.h"

#include <algorithm>
#include <unordered_set>

#include "core/settings/settings_file.h"
#include "core/text/strings.h"
#include "platform/clock.h"
#include "platform/files.h"
namespace ovx {
namespace {
constexpr std::int64_t second = 1000;  // in the steady clock's unit
std::int64_t utcSeconds() { return platform::now() / 1'000'000'000; }
}  // namespace

std::size_t AntiHammer::Culprit::Hash::operator()(const Culprit& one) const {
    return IPAddress::ClientHash()(one.address) ^ std::hash<std::string>()(one.name);
}

AntiHammer::Entry* AntiHammer::Entries::find(const Culprit& culprit) {
    const auto found = byCulprit.find(culprit);
    return found == byCulprit.end() ? nullptr : &*found->second;
}
void AntiHammer::Entries::add(const Entry& entry) {
    const auto [place, isNew] = byCulprit.try_emplace(entry.culprit, list.end());
    if (isNew) place->second = list.insert(list.end(), entry);
}
bool AntiHammer::Entries::remove(const Culprit& culprit) {
    const auto found = byCulprit.find(culprit);
    if (found == byCulprit.end()) return false;
    list.erase(found->second);
    byCulprit.erase(found);
    return true;
}
template <class Condition>
std::size_t AntiHammer::Entries::removeIf(const Condition& condition) {
    return std::erase_if(list, [&](const Entry& entry) {
        const bool goes = condition(entry.culprit);
        if (goes) byCulprit.erase(entry.culprit);
        return goes;
    });
}
void AntiHammer::Entries::dropOlderThan(std::int64_t time) {
    while (!list.empty() && list.front().time < time) {
        byCulprit.erase(list.front().culprit);
        list.pop_front();
    }
}
void AntiHammer::Entries::sort() {
    list.sort([](const Entry& a, const Entry& b) { return a.time < b.time; });
}

AntiHammer::AntiHammer(DNSResolver& dns, AntiHammerLimits limits) : dns_(dns) { applySettings(std::move(limits)); }

std::int64_t AntiHammer::now() { return platform::steadyNow().count(); }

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

bool AntiHammer::countFailure(const Culprit& culprit, std::int64_t now, std::optional<Slip> slip) {
    changed_ = true;
    const auto count = [&](Entry& entry) {
        ++entry.count;
        if (slip) entry.slips.push_back(*slip);
    };
    if (Entry* const blocked = blocked_.find(culprit)) {
        count(*blocked);
        return false;
    }
    Entry* const known = failed_.find(culprit);
    if (!known && failed_.size() + blocked_.size() >= mostEntries) return false;
    Entry entry = known ? std::move(*known) : Entry{culprit};
    failed_.remove(culprit);
    entry.time = now;
    count(entry);
    const bool isTooMuch = entry.count >= limits_->maxFailedAttempts;
    (isTooMuch ? blocked_ : failed_).add(entry);
    return isTooMuch;
}

void AntiHammer::forgive(const Culprit& culprit, Slip by, std::int64_t now) {
    const bool isBlocked = blocked_.find(culprit);
    Entries& entries = isBlocked ? blocked_ : failed_;
    Entry* const entry = entries.find(culprit);
    if (!entry) return;
    auto forgiven = std::erase_if(entry->slips, [&](const Slip& one) { return one.domain == by.domain; });
    const auto isOwn = [&](const Slip& one) { return one.domain == 0 && one.name == by.name; };
    if (const auto own = std::ranges::find_if(entry->slips, isOwn); own != entry->slips.end()) {
        entry->slips.erase(own);
        ++forgiven;
    }
    if (forgiven == 0) return;
    changed_ = true;
    entry->count -= std::min(entry->count, unsigned(forgiven));
    if (isBlocked ? entry->count >= limits_->maxFailedAttempts : entry->count > 0) return;
    Entry left = std::move(*entry);
    left.time = now;
    entries.remove(culprit);
    if (left.count > 0) failed_.add(left);
}

bool AntiHammer::recordFailure(const IPAddress& remote) {
    {
        std::scoped_lock hold(lock_);
        expire(now());
        const Culprit client{remote, {}};
        if (!countFailure(client, now())) return blocked_.find(client);
    }
    if (onBlocked_) onBlocked_(remote);
    return true;
}

bool AntiHammer::isBlocked(const Culprit& culprit, const IPAddress& local) {
    {
        std::scoped_lock hold(lock_);
        expire(now());
        if (!blocked_.find(culprit)) return false;
    }
    if (!isSafe(culprit.address, local)) return true;
    std::scoped_lock hold(lock_);
    blocked_.remove(culprit);
    return false;
}

bool AntiHammer::isSafe(const IPAddress& remote, const IPAddress& local) const {
    std::shared_ptr<const AntiHammerLimits> limits;
    {
        std::scoped_lock hold(lock_);
        limits = limits_;
    }
    return limits->useSafeIPs && limits->safeIPs.matchesIP(dns_, remote, local, GatePurpose::allows);
}

std::vector<AntiHammer::Blocked> AntiHammer::getBlockedList() const {
    std::scoped_lock hold(lock_);
    std::vector<Blocked> out;
    out.reserve(blocked_.size());
    for (const Entry& entry : blocked_.list) {
        const auto& [address, name] = entry.culprit;
        if (!name.empty() && blocked_.byCulprit.contains({address, {}})) continue;  // that says it
        const std::int64_t left = limits_->blockSeconds - (now() - entry.time) / second;
        out.push_back({entry.culprit.toText(), unsigned(std::max<std::int64_t>(left, 0) / 60)});
    }
    return out;
}

bool AntiHammer::unblock(const std::vector<std::string>& blocked) {
    const std::unordered_set<std::string> texts(blocked.begin(), blocked.end());
    ByClient<bool> clients;
    for (const auto& text : texts)
        if (IPAddress address; address.parse(text)) clients[address] = true;
    const auto isNamed = [&](const Culprit& one) {
        return clients.contains(one.address) || (!one.name.empty() && texts.contains(one.toText()));
    };
    bool any = false;
    {
        std::scoped_lock hold(lock_);
        any = blocked_.removeIf(isNamed) > 0;
        if (any) failed_.removeIf(isNamed);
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
    const std::int64_t utc = utcSeconds();
    for (std::size_t i = 0; i < file.getSectionCount() && failed_.size() + blocked_.size() < mostEntries; ++i) {
        const SettingsFileIni& section = file.getSectionAt(i);
        Entry entry;
        if (!entry.culprit.address.parse(section.getValue("ip").value_or(""))) continue;
        entry.culprit.name = section.getValue("login").value_or("");
        const bool blocked = section.getBool("blocked").value_or(false);
        const std::int64_t age =
            std::max<std::int64_t>(utc - textToInt64(section.getValue("startutc").value_or("")), 0);
        if (age > (blocked ? limits_->blockSeconds : limits_->storeSeconds)) continue;
        entry.time = now() - age * second;
        entry.count = std::max(section.getUInt("count").value_or(0), blocked ? limits_->maxFailedAttempts : 0);
        const std::vector<std::string> slips = splitString(section.getValue("slips").value_or(""), ' ');
        for (std::size_t slip = 0; slip + 1 < slips.size(); slip += 2)
            entry.slips.push_back(
                {std::uint32_t(textToULong(slips[slip])), std::uint32_t(textToULong(slips[slip + 1]))});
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
    const std::int64_t utc = utcSeconds();
    for (std::size_t i = 0; i < entries.size(); ++i) {
        SettingsFileIni one;
        SettingsFileIni& section = *one.addSection("-");
        section.setValue("ip", entries[i].culprit.address.toString());
        if (!entries[i].culprit.name.empty()) section.setValue("login", entries[i].culprit.name);
        section.setInt("startutc", utc - (now() - entries[i].time) / second);
        section.setUInt("count", entries[i].count);
        section.setBool("blocked", i < blocked);
        std::string slips;
        for (const Slip& slip : entries[i].slips)
            slips += uintToString(slip.name) + " " + uintToString(slip.domain) + " ";
        if (!slips.empty()) section.setValue("slips", slips);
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

}  // namespace ovx
