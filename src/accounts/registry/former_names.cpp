#include "accounts/registry/former_names.h"

#include "address/email_address.h"
#include "platform/files.h"
namespace ovx {
namespace {
constexpr std::int64_t year = 365 * 24 * 3600 * std::int64_t(1'000'000'000);
constexpr std::string_view fileName = "formernames.ini";
}  // namespace

void FormerNames::note(const NameChange& change) {
    const bool isDomain = change.kind == RecordKind::domains;
    if (change.isRemoval() || (!isDomain && change.oldDomain.empty())) return;  // groups and address books get no mail
    const std::int64_t now = platform::now();
    std::erase_if(file_.entries, [&](const Entry& one) { return one.time < now - year; });
    file_.entries.push_back({now, isDomain, isDomain ? change.oldName : joinAddress(change.oldName, change.oldDomain),
                             isDomain ? change.newName : joinAddress(change.newName, change.newDomain)});
}

std::string FormerNames::follow(std::string address, platform::FileTime writtenAt) const {
    for (const Entry& one : file_.entries) {
        if (one.time < writtenAt) continue;
        if (!one.isDomain && equalsNoCase(address, one.oldName)) address = one.newName;
        const EmailAddress now(address);
        if (one.isDomain && now.hasDomain(one.oldName)) address = joinAddress(now.getLocalPart(), one.newName);
    }
    return address;
}

void FormerNames::load(const std::string& folder) {
    SettingsFileIni file;
    if (file_.entries.empty() && file.load(folder + std::string(fileName))) readFields(file, file_);
}
platform::Done FormerNames::save(const std::string& folder) const {
    if (file_.entries.empty()) return {};
    SettingsFileIni file;
    writeFields(file, file_, {});
    return platform::replaceFile(folder + std::string(fileName), file.text()).cause();
}

}  // namespace ovx
