#pragma once
#include "gui/pages/settings_page.h"
namespace ovx {
struct POP3RetrAuto;

// One automatic retrieval: the remote mailbox on the left, whom its mail is for on the right.
struct DlgPOP3Retr : SettingsDialog {
    DlgPOP3Retr(QWidget* owner, SettingsNode& node, std::string_view title, POP3RetrAuto& retrieval);
};

}  // namespace ovx
