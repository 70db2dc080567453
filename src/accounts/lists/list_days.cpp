#include "accounts/lists/list_days.h"
namespace ovx {

ListDays::Seen ListDays::look(const std::string& file) {
    Seen seen;
    {
        const std::scoped_lock hold(lock_);
        if (const auto known = seen_.find(file); known != seen_.end()) seen = known->second;
    }
    SettingsFileIni tree;
    const FileStamp::Change change = seen.stamp.loadIfChanged(file, tree);
    if (change == FileStamp::Change::unreadable) seen.members = nullptr;
    if (change == FileStamp::Change::changed) {
        MailingListState state = SettingsStoreIni<MailingListState>::read(tree);
        seen.today = std::move(state.today);
        const bool areMany = state.members.addresses.size() >= many;
        seen.members = areMany ? nullptr : std::make_shared<const MailingListMembers>(std::move(state.members));
        const std::scoped_lock hold(lock_);
        if (seen_.size() >= most) seen_.clear();
        seen_[file] = seen;
    }
    return seen;
}

bool ListDays::hasReachedLimit(const MailingListSettings& list, bool byStranger) {
    MailingListDay today = look(list.file).today;
    today.rollDay();
    return today.hasReached(list.maxTriggersPerDay, byStranger);
}
ListDays::Members ListDays::findMembers(const MailingListSettings& list) {
    return list.file.empty() ? nullptr : look(list.file).members;
}

}  // namespace ovx
