#pragma once
#include <functional>
#include <optional>
#include <string>

#include "store/account_control.h"
#include "webmail/session/folder_view.h"
namespace ovx {

// Looks for the text in every message of the folder, as people read it and in any letter case: in the subject
// ("searchSubject"), also in whom it is from and for ("searchHeader"), or also in the texts and the names of
// attachments ("searchEntireMail"). Nothing for another mode. It asks before each message whether it is in vain, and
// ends then.
std::optional<FolderView::Search> searchFolder(AccountControl& account, const AccountSubDirState& folder,
                                               const std::string& text, const std::string& mode,
                                               const std::function<bool()>& isInVain);

}  // namespace ovx
