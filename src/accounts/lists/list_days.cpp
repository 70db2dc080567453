#include "accounts/lists/list_days.h"
namespace ovx {

bool ListDays::hasReachedLimit(const MailingListSettings& list, bool byStranger) {
    const std::string& file = list.file;
    Seen seen;
    {
        const std::scoped_lock hold(lock_);
        if (const auto known = seen_.find(file); known != seen_.end()) seen = known->second;
    }
    SettingsFileIni tree;
    if (seen.stamp.loadIfChanged(file, tree) == FileStamp::Change::changed) {
        seen.today = SettingsStoreIni<MailingListState>::read(tree).today;
        const std::scoped_lock hold(lock_);
        if (seen_.size() >= most) seen_.clear();
        seen_[file] = seen;
    }
    seen.today.rollDay();
    return seen.today.hasReached(list.maxTriggersPerDay, byStranger);
}

}  // namespace ovx
