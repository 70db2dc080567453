#pragma once
#include <functional>
#include <optional>
#include <string>

#include "records/store/account_filter.h"
#include "records/store/account_options.h"
namespace ovx {

// Every field of an account's settings that names one of its folders. Whoever adds one adds it here, so that it follows
// when the folder gets another name or goes, by whatever program.
//
// `next` answers the new name of a folder, an empty one when it is gone, and nothing when it is as it was. False when
// there was nothing to change.
using NextFolderName = std::function<std::optional<std::string>(const std::string& name)>;
bool followFolders(AccountFilter& filter, const NextFolderName& next);
bool followFolders(AccountOptions& options, const NextFolderName& next);

}  // namespace ovx
