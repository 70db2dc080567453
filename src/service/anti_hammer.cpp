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

AntiHammer::AntiHammer(DNSResolver& dns, AntiHammerLimits limits) : dns_(dns) { applySettings(std::move(limits)); }

std::int64_t AntiHammer::now() { return platform::steadyNow().count(); }

void AntiHammer::applySettings(AntiHammerLimits limits) {
    auto next = std::make_shared<const AntiHammerLimits>(std::move(limits));
    std::scoped_lock hold(lock_);
    limits_.swap(next);
}

void AntiHammer::setOnBlocked(std::function<void(const IPAddress&)> onBlocked) { onBlocked_ = std::move(onBlocked); }

bool AntiHammer::isOver(const Entry& entry) const {
    return now() - entry.time > (entry.isBlocked ? limits_->blockSeconds : limits_->storeSeconds) * second;
}

AntiHammer::Entry AntiHammer::find(const Culprit& culprit) const {
    const auto found = entries_.find(culprit);
    return found == entries_.end() || isOver(found->second) ? Entry() : found->second;
}

bool AntiHammer::countFailure(const Culprit& culprit) {
    changed_ = true;
    if (now() - cleaned_ > 60 * second) {
        std::erase_if(entries_, [this](const auto& one) NEEDS_LOCK(lock_) { return isOver(one.second); });
        cleaned_ = now();
    }
    const Entry known = find(culprit);
    if (known.isBlocked || (known.count == 0 && entries_.size() >= mostEntries)) return false;
    const bool isTooMuch = known.count + 1 >= limits_->maxFailedAttempts;
    entries_[culprit] = {now(), known.count + 1, isTooMuch};
    return isTooMuch;
}

bool AntiHammer::recordFailure(const IPAddress& remote) {
    {
        std::scoped_lock hold(lock_);
        const Culprit client{remote, {}};
        if (!countFailure(client)) return find(client).isBlocked;
    }
    if (onBlocked_) onBlocked_(remote);
    return true;
}

bool AntiHammer::isBlocked(const Culprit& culprit, const IPAddress& local) {
    {
        std::scoped_lock hold(lock_);
        if (!find(culprit).isBlocked) return false;
    }
    if (!isSafe(culprit.address, local)) return true;
    std::scoped_lock hold(lock_);
    entries_.erase(culprit);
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
    std::vector<std::pair<std::int64_t, std::string>> blocked;
    for (const auto& [culprit, entry] : entries_) {
        if (!entry.isBlocked || isOver(entry)) continue;
        const bool isSaidAlready = !culprit.name.empty() && find({culprit.address, {}}).isBlocked;
        if (!isSaidAlready) blocked.emplace_back(entry.time, culprit.toText());
    }
    std::ranges::sort(blocked);
    std::vector<Blocked> out;
    for (auto& [time, who] : blocked)
        out.push_back({std::move(who), unsigned((limits_->blockSeconds - (now() - time) / second) / 60)});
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
        std::erase_if(entries_, [&](const auto& one) {
            const bool goes = isNamed(one.first);
            any |= goes && one.second.isBlocked;
            return goes;
        });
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
    for (std::size_t i = 0; i < file.getSectionCount() && entries_.size() < mostEntries; ++i) {
        const SettingsFileIni& section = file.getSectionAt(i);
        Culprit culprit{{}, std::string(section.getValue("login").value_or(""))};
        if (!culprit.address.parse(section.getValue("ip").value_or(""))) continue;
        const std::int64_t since =
            std::clamp<std::int64_t>(textToInt64(section.getValue("startutc").value_or("")), 0, utc);
        const Entry entry{now() - (utc - since) * second, section.getUInt("count").value_or(0),
                          section.getBool("blocked").value_or(false)};
        if (isOver(entry) || entry.count == 0) continue;  // all strangers of an address: they begin anew
        entries_.try_emplace(std::move(culprit), entry);
        ++(entry.isBlocked ? out.blocked : out.failed);
    }
    return out;
}

// The settings file of these entries, written one by one: a tree of them all would take many times its size.
std::string AntiHammer::asText(const Entries& entries) {
    SettingsFileIni top;
    const std::size_t mark = top.text().size();  // in front of every text, wanted once
    top.setUInt("version", 1);
    std::string out = top.text();
    for (const auto& [culprit, entry] : entries) {
        SettingsFileIni one;
        SettingsFileIni& section = *one.addSection("-");
        section.setValue("ip", culprit.address.toString());
        if (!culprit.name.empty()) section.setValue("login", culprit.name);
        section.setInt("startutc", utcSeconds() - (now() - entry.time) / second);
        section.setUInt("count", entry.count);
        section.setBool("blocked", entry.isBlocked);
        out += std::string_view(one.text()).substr(mark);
    }
    return out;
}

platform::Done AntiHammer::save() {
    std::scoped_lock holdFile(fileLock_);
    std::string path;
    Entries entries;
    {
        std::scoped_lock hold(lock_);
        if (path_.empty()) return {};
        path = path_;
        changed_ = false;
        entries = entries_;
    }
    const auto written = platform::replaceFile(path, asText(entries));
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
