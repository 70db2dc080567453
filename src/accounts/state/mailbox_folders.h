#pragma once
#include <string>
#include <vector>

#include "accounts/registry/registry.h"
#include "core/logs/logging.h"
namespace ovx {
class AccountRoot;

std::string folderAbove(std::string_view path);  // with its trailing "\"

// Makes the folders in which the mailboxes and lists lie that `after` has and `before` had not, unless there has been
// one in them. That is the only time: when one is missing later, its disk is not there, and mail waits for that.
// Answers what was made.
std::vector<std::string> provideMailboxFolders(const Registry& before, const Registry& after, const AccountRoot& root,
                                               const Logging& log);

}  // namespace ovx
