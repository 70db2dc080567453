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
    File next = *file_;
    for (const NameChange& change : changes) {
        const bool isDomain = change.kind == RecordKind::domains;
        if (!isDomain && change.oldDomain.empty()) continue;  // groups and address books get no mail
        const auto nameOf = [&](const std::string& name, const std::string& domain) {
            return isDomain || name.empty() ? name : joinAddress(name, domain);
        };
        next.entries.push_back(
            {now, isDomain, nameOf(change.oldName, change.oldDomain), nameOf(change.newName, change.newDomain)});
    }
    if (next.entries.size() == file_->entries.size()) return;
    std::erase_if(next.entries, [&](const Entry& one) { return one.time < now - year; });
    file_ = std::make_shared<File>(std::move(next));
}

std::string FormerNames::follow(std::string address, platform::FileTime writtenAt) const {
    const std::vector<Entry>& all = file_->entries;
    auto next = all.end();
    while (next != all.begin() && std::prev(next)->time >= writtenAt) --next;
    for (; next != all.end() && !address.empty(); ++next) {
        if (!next->isDomain) {
            if (equalsNoCase(address, next->oldName)) address = next->newName;
        } else if (const EmailAddress now(address); now.hasDomain(next->oldName)) {
            address = next->newName.empty() ? "" : joinAddress(now.getLocalPart(), next->newName);
        }
    }
    return address;
}

void FormerNames::noteNew(const std::string& address) {
    if (addressNowOf(address) == address) return;
    if (file_.use_count() > 1) file_ = std::make_shared<File>(*file_);
    file_->entries.push_back({platform::now(), false, {}, address});
}
std::string FormerNames::addressNowOf(const std::string& address) const {
    const auto& all = file_->entries;
    const auto made = std::find_if(all.rbegin(), all.rend(), [&](const Entry& one) {
        return one.oldName.empty() && equalsNoCase(one.newName, address);
    });
    return follow(address, made == all.rend() ? 0 : made->time);
}

void FormerNames::takeBackDeletions(const FormerNames& before, const FormerNames& after) {
    if (before == after) return;
    File next = *file_;
    const auto isAmong = [](const FormerNames& names, const Entry& one) {
        return std::ranges::find(names.file_->entries, one) != names.file_->entries.end();
    };
    const auto taken = std::erase_if(next.entries, [&](const Entry& one) {
        return one.newName.empty() && isAmong(after, one) && !isAmong(before, one);
    });
    if (taken > 0) file_ = std::make_shared<File>(std::move(next));
}

void FormerNames::load(const std::string& folder) {
    SettingsFileIni file;
    if (!file.load(folder + std::string(fileName))) return;
    File read;
    readFields(file, read);
    file_ = std::make_shared<File>(std::move(read));
}
platform::Done FormerNames::save(const std::string& folder) const {
    if (empty()) return {};
    SettingsFileIni file;
    writeFields(file, *file_, {});
    return platform::replaceFile(folder + std::string(fileName), file.text()).cause();
}

}  // namespace ovx
