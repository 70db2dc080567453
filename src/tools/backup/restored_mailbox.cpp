#include "tools/backup/restored_mailbox.h"

#include <algorithm>

#include "accounts/registry/record_places.h"
#include "core/files/paths.h"
#include "platform/files.h"
#include "store/account_data.h"
#include "store/mail_state.h"
namespace ovx {
namespace {

constexpr std::uint64_t largestData = 16 << 20;

void keepWhatGrew(AccountData& restored, const AccountData& live) {
    const AccountData::Counters archived = std::exchange(restored.counters, live.counters);
    restored.counters.nextMailUid = std::max(archived.nextMailUid, live.counters.nextMailUid);
    restored.counters.nextDirUid = std::max(archived.nextDirUid, live.counters.nextDirUid);
    for (const DirListEntry& dir : live.choices.dirs) {
        const DirListEntry* known = restored.findDir(dir.name);
        if (!known && live.choices.subscribedDirs.contains(dir.name))
            (void)restored.choices.subscribedDirs.add(dir.name);
        restored.setDir(dir.name, std::max(dir.uid, known ? known->uid : 0));
    }
}

}  // namespace

RestoredMailbox::RestoredMailbox(std::string realFolder, Group group)
    : folder_(std::move(realFolder)), group_(std::move(group)) {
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

bool RestoredMailbox::holds(const std::string& path) {
    const std::string_view folder = getFolderPart(path);
    const auto mail = MessageFileName::parse(path);
    if (!mail || below(path).starts_with("@@@")) return false;
    if (folder != listed_) {
        listed_ = folder;
        mails_.clear();
        for (const std::string& name : platform::listNames(folder).value_or({}))
            if (auto there = MessageFileName::parse(name)) mails_.emplace(there->uid, std::move(there->suffix));
    }
    return mails_.contains({mail->uid, mail->suffix});
}

platform::Done RestoredMailbox::amend(const std::string& path, const std::string& extracted) const {
    if (path != folder_ + "config.ini") return {};
    SettingsFileIni file;
    if (platform::getFileSize(extracted).value_or(0) > largestData) return platform::Cause::malformed();
    if (const auto archived = file.load(extracted); !archived) return archived;
    AccountData data = AccountData::read(file, group_);
    std::uint32_t highest = 0;
    const std::uint32_t archived = data.counters.nextMailUid;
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

platform::Done RestoredMailbox::countAnew() const {
    SettingsFileIni file;
    const auto data = file.load(folder_ + "config.ini");
    if (!data || !file.remove("arrivals")) return data.isAbsent() ? platform::Done() : data;
    return file.save(folder_ + "config.ini");
}

}  // namespace ovx
