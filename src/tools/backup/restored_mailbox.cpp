#include "tools/backup/restored_mailbox.h"

#include <algorithm>

#include "accounts/registry/record_places.h"
#include "core/files/paths.h"
#include "platform/files.h"
#include "store/account_data.h"
#include "store/mail_state.h"
#include "store/mailbox_files.h"
namespace ovx {
namespace {

constexpr std::uint64_t largestData = 16 << 20;
constexpr std::uint32_t enoughNumbers = 1u << 31;  // the other half is for new mail

void keepWhatGrew(AccountData& restored, const AccountData& live) {
    const AccountData::Counters archived = std::exchange(restored.counters, live.counters);
    restored.counters.nextMailUid = std::max(archived.nextMailUid, live.counters.nextMailUid);
    restored.counters.mailUidsReserved = std::max(archived.mailUidsReserved, live.counters.mailUidsReserved);
    restored.counters.nextDirUid = std::max(archived.nextDirUid, live.counters.nextDirUid);
    for (const DirListEntry& dir : live.choices.dirs) {
        const DirListEntry* known = restored.findDir(dir.name);
        if (!known && live.choices.subscribedDirs.contains(dir.name))
            (void)restored.choices.subscribedDirs.add(dir.name);
        restored.setDir(dir.name, std::max(dir.uid, known ? known->uid : 0));
    }
}

std::string identityOf(const MessageFileName& mail) {
    return mail.hasOwnSuffix() ? mail.suffix : std::to_string(mail.uid) + "_" + mail.suffix;
}

}  // namespace

RestoredMailbox::RestoredMailbox(std::string dir, std::string archivedDir, Group group)
    : dir_(std::move(dir)),
      archivedDir_(std::move(archivedDir)),
      folder_(realPathOf(dir_) + "\\"),
      group_(std::move(group)),
      isInUse_(platform::fileExists(folder_ + "config.ini")) {
    for (const platform::KindOfEntry& entry : platform::listKinds(folder_).value_or({})) {
        if (!entry.isLink || entry.kind != entry.folder) continue;
        std::string real = realPathOf(folder_ + entry.name) + "\\";
        if (!folder_.starts_with(real)) linked_.push_back({std::move(real), entry.name + "\\"});
    }
}

std::vector<std::string> RestoredMailbox::findRoots() const {
    std::vector<std::string> roots{folder_};
    for (const Linked& linked : linked_) roots.push_back(linked.real);
    return roots;
}
std::string RestoredMailbox::below(const std::string& path) const {
    if (path.starts_with(folder_)) return path.substr(folder_.size());
    for (const Linked& linked : linked_)
        if (path.starts_with(linked.real)) return linked.below + path.substr(linked.real.size());
    return path;
}

bool RestoredMailbox::lacks(const std::string& path) {
    const std::string_view folder = getFolderPart(path);
    if (folder != listed_) {
        listed_ = folder;
        mails_.clear();
        for (const std::string& name : platform::listNames(folder).value_or({}))
            if (const auto there = MessageFileName::parse(name)) mails_.insert(identityOf(*there));
    }
    return !mails_.contains(identityOf(MessageFileName::parse(path).value_or(MessageFileName())));
}

void RestoredMailbox::expect(const std::string& path) {
    const auto mail = MessageFileName::parse(path);
    if (!mail || !mail->hasOwnSuffix()) return;
    archivedNext_ = std::max(archivedNext_, mail->uid + 1);
    if (lacks(path))
        coming_.push_back(mail->uid);
    else
        isAnother_ = false;
}

platform::Done RestoredMailbox::numberAnew(const std::set<std::string>& folders) {
    const auto others =
        isInUse_ && isAnother_ ? findMailOfAnother() : std::vector<std::pair<std::uint32_t, std::string>>();
    if (!isInUse_ || (coming_.empty() && others.empty())) return {};
    std::ranges::sort(coming_);
    const std::string path = folder_ + "config.ini";
    SettingsFileIni file;
    if (const auto loaded = file.load(path); !loaded) return loaded;
    AccountData data = AccountData::read(file, group_);
    AccountData::Counters& counters = data.counters;
    const std::uint32_t first = std::max({counters.nextMailUid, counters.mailUidsReserved, archivedNext_});
    const std::size_t count = coming_.size() + others.size();
    if (count > enoughNumbers - std::min(first, enoughNumbers)) return {};
    counters.nextMailUid = first + std::uint32_t(count);
    counters.updaterId = 0;
    ++counters.updateVal;
    for (const std::string& folder : folders) {
        if (data.findDir(folder)) continue;
        data.addDir(folder);
        (void)data.choices.subscribedDirs.add(folder);
    }
    file.clear();
    data.write(file);
    if (const auto saved = file.save(path); !saved) return saved;
    firstNew_ = first;
    std::uint32_t next = first + std::uint32_t(coming_.size());
    for (const auto& [uid, mail] : others) {
        auto name = *MessageFileName::parse(mail);
        name.uid = next++;
        (void)platform::moveFile(mail, std::string(getFolderPart(mail)) + "\\" + name.text());
    }
    return {};
}
platform::Done RestoredMailbox::takeMailOf(const std::string& mailbox) {
    SettingsFileIni file;
    const auto loaded = file.load(mailbox + "config.ini");
    if (!loaded && !loaded.isAbsent()) return loaded;
    archivedNext_ = AccountData::read(file, group_).counters.nextMailUid;
    std::set<std::string> folders;
    std::vector<std::pair<std::string, std::string>> mails;  // with their places here
    for (const platform::KindOfEntry& entry : platform::listKinds(mailbox).value_or({})) {
        if (entry.kind != entry.folder || entry.name.starts_with("@@@")) continue;
        const std::string from = mailbox + entry.name + "\\", to = platform::findAnyCase(folder_ + entry.name) + "\\";
        for (const std::string& name : platform::listNames(from).value_or({})) {
            if (const auto mail = MessageFileName::parse(name); !mail || !mail->hasOwnSuffix()) continue;
            expect(to + name);
            if (!lacks(to + name)) continue;
            folders.insert(entry.name);
            mails.emplace_back(from + name, to + name);
        }
    }
    if (const auto numbered = numberAnew(folders); !numbered) return numbered;
    platform::Done all;
    for (const auto& [from, to] : mails) {
        const auto made = makeMailboxFolder(getFolderPart(to));
        if (const auto moved = made ? platform::moveFile(from, withNewNumber(to)) : made; !moved) all = moved;
    }
    return all;
}

// Whoever lost a mailbox and has used another one since knows its numbers for other messages.
std::vector<std::pair<std::uint32_t, std::string>> RestoredMailbox::findMailOfAnother() const {
    std::vector<std::pair<std::uint32_t, std::string>> found;
    for (const platform::KindOfEntry& entry : platform::listKinds(folder_).value_or({})) {
        if (entry.kind != entry.folder || entry.name.starts_with("@@@")) continue;
        const std::string folder = folder_ + entry.name + "\\";
        (void)platform::eachName(folder, [&](std::string_view name) {
            if (const auto mail = MessageFileName::parse(name); mail && mail->hasOwnSuffix())
                found.emplace_back(mail->uid, folder + std::string(name));
        });
    }
    std::ranges::sort(found);
    if (found.empty() || found.front().first >= archivedNext_) found.clear();
    return found;
}
std::string RestoredMailbox::withNewNumber(const std::string& path) const {
    auto mail = MessageFileName::parse(path);
    if (firstNew_ == 0 || !mail || !mail->hasOwnSuffix() || below(path).starts_with("@@@")) return path;
    const auto place = std::ranges::lower_bound(coming_, mail->uid);
    if (place == coming_.end() || *place != mail->uid) return path;
    mail->uid = firstNew_ + std::uint32_t(place - coming_.begin());
    return std::string(getFolderPart(path)) + "\\" + mail->text();
}

platform::Done RestoredMailbox::amend(const std::string& path, const std::string& extracted) {
    if (path == folder_ + "delivery.ini") return amendDelivery(extracted);
    if (path != folder_ + "config.ini") return {};
    SettingsFileIni file;
    if (platform::getFileSize(extracted).value_or(0) > largestData) return platform::Cause::malformed();
    if (const auto archived = file.load(extracted); !archived) return archived;
    AccountData data = AccountData::read(file, group_);
    std::uint32_t highest = 0;
    const std::uint32_t archived = data.counters.nextMailUid;
    archivedNext_ = std::max(archivedNext_, archived);
    if (const auto loaded = file.load(path)) {
        const AccountData live = AccountData::read(file, group_);
        highest = live.counters.nextMailUid;
        keepWhatGrew(data, live);
    } else if (!loaded.isAbsent()) {
        return loaded;
    }
    if (archived > highest) data.counters.diskRun.clear();  // the mailbox was lost, and clients know higher numbers
    data.counters.updaterId = 0;
    ++data.counters.updateVal;
    file.clear();
    data.write(file);
    return platform::File(extracted, platform::File::Open::createEmpty).write(file.text());
}

// The text of the automatic answers comes with the mailbox.
platform::Done RestoredMailbox::amendDelivery(const std::string& extracted) const {
    constexpr std::string_view key = "bodyfilepath";
    if (archivedDir_.empty() || archivedDir_ == dir_ || platform::getFileSize(extracted).value_or(0) > largestData)
        return {};
    SettingsFileIni file;
    if (const auto loaded = file.load(extracted); !loaded) return loaded;
    SettingsFileIni* answers = file.getSection("autoresponses");
    const std::string text(answers ? answers->getValue(key).value_or("") : "");
    if (!text.starts_with(archivedDir_)) return {};
    (void)answers->replaceValue(key, dir_ + text.substr(archivedDir_.size()));
    return platform::File(extracted, platform::File::Open::createEmpty).write(file.text());
}

platform::Done RestoredMailbox::countAnew() const {
    SettingsFileIni file;
    const auto data = file.load(folder_ + "config.ini");
    if (!data || !file.remove("arrivals")) return data.isAbsent() ? platform::Done() : data;
    return file.save(folder_ + "config.ini");
}

}  // namespace ovx
