#include "store/account_data.h"

#include <algorithm>

#include "core/files/paths.h"
#include "core/settings/settings_store.h"
namespace ovx {
namespace {
constexpr std::size_t mostDirs = 5000;               // that may be there when another one is added
constexpr std::uint32_t highestDirUid = 0xFFFFFFEB;  // that is still given

bool isControlCharacter(char c) { return static_cast<unsigned char>(c) < 32 || c == 127; }
bool isReserved(std::string_view name) {
    return equalsNoCase(name, logsFolderName) || equalsNoCase(name, fileStoreFolderName) ||
           equalsNoCase(name, retrievalsFolderName);
}
}  // namespace

bool isAccountFileName(std::string_view name) {
    constexpr std::string_view all[] = {"sync",         "config.ini",   "delivery.ini", "addrbook.ini",
                                        "pop3retr.ini", "personal.ini", "signtr.ini"};
    return std::any_of(std::begin(all), std::end(all), [&](std::string_view own) { return equalsNoCase(name, own); });
}
std::optional<std::string> cleanStoreName(std::string_view given) {
    if (std::any_of(given.begin(), given.end(), isControlCharacter)) return {};
    const std::string safe = sanitizeRelativePath(given);
    std::string_view name = truncateString(safe, 256);
    if (name.find_first_of("\\/") != name.npos) return {};
    name = trim(name.substr(0, name.find_last_not_of(". ") + 1));
    if (name.find("..") != name.npos || isReserved(name)) return {};
    return std::string(name);
}
bool takesOwnName(std::string_view name) {
    for (std::size_t end = name.size(); end != name.npos && end > 0; end = name.rfind('.', end - 1))
        if (const std::string_view step = trim(name.substr(0, end)); isReserved(step) || isAccountFileName(step))
            return true;
    return false;
}
std::optional<std::string> cleanNewDirName(std::string_view given) {
    auto name = cleanStoreName(given);
    if (name && (name->empty() || containsNonAscii(*name) || takesOwnName(*name))) name.reset();
    return name;
}
std::vector<std::string> getUsableDirNames(const ExtensionList& names) {
    std::vector<std::string> usable;
    for (const std::string& given : names.items())
        if (const auto name = cleanNewDirName(given)) usable.push_back(*name);
    return usable;
}

AccountData AccountData::forNewAccount(const Group& group) {
    AccountData data;
    data.counters.lastLoginTime = DateTime::now().toText();
    data.setDir(inboxName, 1);
    (void)data.choices.subscribedDirs.add(inboxName);
    if (group.useDefaultDirs) data.addGroupDirs(group.defaultDirs, true);
    if (group.usePermanentDirs) data.addGroupDirs(group.permanentDirs, false);
    return data;
}
void AccountData::addGroupDirs(const ExtensionList& names, bool renewKnown) {
    for (const std::string& name : getUsableDirNames(names)) {
        if (!renewKnown && findDir(name)) continue;
        setDir(name, counters.nextDirUid++);
        (void)choices.subscribedDirs.add(name);
    }
}

AccountData AccountData::read(const SettingsFileIni& file, const Group& group) {
    AccountData data = forNewAccount(group);
    readFields(file, data.counters);
    data.counters.nextMailUid = std::max(data.counters.nextMailUid, 1u);
    auto& [options, subscribed, dirs] = data.choices;
    const auto permanent = group.usePermanentDirs ? getUsableDirNames(group.permanentDirs) : std::vector<std::string>();

    if (const auto* section = file.getSection("options")) options = SettingsStoreIni<AccountOptions>::read(*section);
    if (const auto* section = file.getSection("subscribeddirs")) {
        subscribed.clear();
        for (std::size_t i = 0; i < section->getValueCount(); ++i) (void)subscribed.add(section->getValueAt(i));
        (void)subscribed.add(inboxName);
        for (const std::string& name : permanent) (void)subscribed.add(name);
    }
    if (const auto* section = file.getSection("diruids")) {
        dirs.clear();
        for (std::size_t i = 0; i < section->getSectionCount(); ++i) {
            const auto name = section->getSectionAt(i).getValue("dir");
            const auto uid = section->getSectionAt(i).getUInt("uid");
            if (name && uid && !isReserved(*name)) data.setDir(*name, *uid);
        }
        data.setDir(inboxName, 1);
        for (auto& dir : dirs)
            if (equalsNoCase(dir.name, inboxName)) dir.name = inboxName;
    }
    readValue(file, "arrivals", data.arrivals);
    // A number that is in use is never given again, even if the counter was lost.
    for (const auto& dir : dirs)
        if (dir.uid >= data.counters.nextDirUid && dir.uid <= highestDirUid) data.counters.nextDirUid = dir.uid + 1;
    for (const std::string& name : permanent)
        if (!data.findDir(name)) data.setDir(name, data.counters.nextDirUid++);
    return data;
}

void AccountData::write(SettingsFileIni& file) const {
    writeFields(file, counters, {});
    writeValue(file, "options", choices.options, {});
    auto* subscribed = file.addSection("subscribeddirs");
    for (const std::string& name : choices.subscribedDirs.items()) subscribed->setValue("-", name);
    auto* dirs = file.addSection("diruids");
    for (const auto& dir : choices.dirs) {
        auto* entry = dirs->addSection("-");
        entry->setValue("dir", dir.name);
        entry->setUInt("uid", dir.uid);
    }
    writeValue(file, "arrivals", arrivals, {});
}

const DirListEntry* AccountData::findDir(std::string_view name) const {
    for (const auto& dir : choices.dirs)
        if (equalsNoCase(dir.name, name)) return &dir;
    return nullptr;
}
bool AccountData::hasSubDirs(std::string_view name) const {
    return std::any_of(choices.dirs.begin(), choices.dirs.end(),
                       [&](const DirListEntry& dir) { return isBelowDir(dir.name, name); });
}
bool AccountData::canNumberDir() const { return counters.nextDirUid <= highestDirUid; }
bool AccountData::canAddDir() const { return choices.dirs.size() <= mostDirs && canNumberDir(); }
void AccountData::addDir(std::string_view name) { setDir(name, counters.nextDirUid++); }
void AccountData::setDir(std::string_view name, std::uint32_t uid) {
    for (auto& dir : choices.dirs) {
        if (!equalsNoCase(dir.name, name)) continue;
        dir.uid = uid;
        return;
    }
    choices.dirs.push_back({std::string(name), uid});
}
void AccountData::removeDir(std::string_view name) {
    std::erase_if(choices.dirs, [&](const DirListEntry& dir) { return equalsNoCase(dir.name, name); });
}

}  // namespace ovx
