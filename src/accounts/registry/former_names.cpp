#include "accounts/registry/former_names.h"

#include <algorithm>

#include "address/email_address.h"
#include "platform/files.h"
namespace ovx {
namespace {
constexpr std::int64_t year = 365 * 24 * 3600 * std::int64_t(1'000'000'000);
constexpr std::string_view fileName = "formernames.ini";
}  // namespace

void FormerNames::note(const std::vector<NameChange>& changes) {
    const std::int64_t now = platform::now();
    Entries next = *entries_;
    for (const NameChange& change : changes) {
        const bool isDomain = change.kind == RecordKind::domains;
        if (!isDomain && change.oldDomain.empty()) continue;  // groups and address books get no mail
        const auto nameOf = [&](const std::string& name, const std::string& domain) {
            return isDomain || name.empty() ? name : joinAddress(name, domain);
        };
        next.push_back(std::make_shared<const Entry>(
            Entry{now, isDomain, nameOf(change.oldName, change.oldDomain), nameOf(change.newName, change.newDomain)}));
    }
    if (next.size() == entries_->size()) return;
    std::erase_if(next, [&](const auto& one) { return one->time < now - year; });
    entries_ = std::make_shared<const Entries>(std::move(next));
}

std::string FormerNames::follow(std::string address, platform::FileTime writtenAt) const {
    const Entries& all = *entries_;
    const std::int64_t now = platform::now();
    // What bears a time to come is from before the clock was set back, and so older than what is written now.
    const auto isLater = [&](const Entry& one) {
        return one.time >= writtenAt && (one.time <= now || writtenAt > now || writtenAt == 0);
    };
    auto next = all.end();
    while (next != all.begin() && isLater(**std::prev(next))) --next;
    for (; next != all.end() && !address.empty(); ++next) {
        const Entry& one = **next;
        if (!one.isDomain) {
            if (equalsNoCase(address, one.oldName)) address = one.newName;
        } else if (const EmailAddress now(address); now.hasDomain(one.oldName)) {
            address = one.newName.empty() ? "" : joinAddress(now.getLocalPart(), one.newName);
        }
    }
    return address;
}

void FormerNames::noteNew(const std::string& address) {
    if (addressNowOf(address) == address) return;
    Entries next = *entries_;
    next.push_back(std::make_shared<const Entry>(Entry{platform::now(), false, {}, address}));
    entries_ = std::make_shared<const Entries>(std::move(next));
}
std::string FormerNames::addressNowOf(const std::string& address) const {
    const Entries& all = *entries_;
    const auto made = std::find_if(all.rbegin(), all.rend(), [&](const auto& one) {
        return one->oldName.empty() && equalsNoCase(one->newName, address);
    });
    return follow(address, made == all.rend() ? 0 : (*made)->time);
}

void FormerNames::takeBackDeletions(const FormerNames& before, const FormerNames& after) {
    if (before == after) return;
    Entries next = *entries_;
    const auto isAmong = [](const FormerNames& names, const Entry& one) {
        return std::ranges::any_of(*names.entries_, [&](const auto& other) { return *other == one; });
    };
    const auto taken = std::erase_if(
        next, [&](const auto& one) { return one->newName.empty() && isAmong(after, *one) && !isAmong(before, *one); });
    if (taken > 0) entries_ = std::make_shared<const Entries>(std::move(next));
}

void FormerNames::load(const std::string& folder) {
    SettingsFileIni file;
    if (!file.load(folder + std::string(fileName))) return;
    File read;
    readFields(file, read);
    Entries all;
    for (Entry& one : read.entries) all.push_back(std::make_shared<const Entry>(std::move(one)));
    entries_ = std::make_shared<const Entries>(std::move(all));
}
platform::Done FormerNames::save(const std::string& folder) const {
    if (empty()) return {};
    File written;
    for (const auto& one : *entries_) written.entries.push_back(*one);
    SettingsFileIni file;
    writeFields(file, written, {});
    return platform::replaceFile(folder + std::string(fileName), file.text()).cause();
}

}  // namespace ovx
