#include "records/store/folder_names.h"

namespace ovx {
namespace {

// Spam, copies and drafts have a folder by custom: their name holds for the next one that is made.
void follow(auto& name, const NextFolderName& next, std::string_view whenGone = {}) {
    const auto now = next(name);
    if (!now) return;
    if (!now->empty())
        name = *now;
    else if (!whenGone.empty())
        name = whenGone;
}

}  // namespace

bool followFolders(AccountFilter& filter, const NextFolderName& next) {
    const AccountFilter before = filter;
    for (AccountCustomFilter& custom : filter.customFilters) follow(custom.intoDir, next, "Inbox");
    follow(filter.flaggedAsSpamIntoDir, next);
    follow(filter.onlyIfInAddressBookIntoDir, next);
    follow(filter.blockListIntoDir, next);
    return filter != before;
}
bool followFolders(AccountOptions& options, const NextFolderName& next) {
    const AccountOptions before = options;
    follow(options.saveCopiesOfSentToDir, next);
    follow(options.putDeletedIntoDir, next);
    follow(options.saveDraftsIntoDir, next);
    return options != before;
}

}  // namespace ovx
