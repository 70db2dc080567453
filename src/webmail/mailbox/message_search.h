#pragma once
#include <optional>
#include <string>

#include "store/account_control.h"
#include "webmail/session/folder_view.h"
namespace ovx {

// Reads every message of the folder once, looking for the text in any letter case: in its decoded subject
// ("searchSubject"), or as it stands in its header ("searchHeader") or anywhere ("searchEntireMail"). Nothing for
// another mode.
std::optional<FolderView::Search> searchFolder(AccountControl& account, const AccountSubDirState& folder,
                                               const std::string& text, const std::string& mode);

}  // namespace ovx
