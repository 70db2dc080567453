#pragma once
#include <string>

#include "gui/dialogs.h"

// The small dialogs of the status window.
namespace ovx {
struct MailServerSettings;

// Accepted once the administrator's name and password were given. From the sixth failure in a row on, each is answered
// a second later than the one before; the dialog is grey meanwhile.
class DlgAdminLogin : public CTreeDialog {
public:
    enum class Cancel { closes, minimises };
    DlgAdminLogin(QWidget* owner, MailSystem& system, unsigned& failures, Cancel cancel = Cancel::closes);

private:
    bool logIn();
    void refuse();
    void reject() override;

    MailSystem& system_;
    unsigned& failures_;
    const Cancel cancel_;
    std::string user_, password_;
};

// False, and says so, where a login is required that nobody could pass.
bool leavesLoginPossible(QWidget* owner, const MailServerSettings& settings, std::string_view caption);

void showAbout(QWidget* owner);

// Looks for a newer version and offers to download it. Nothing vouches for that file, so it is never started.
struct UpdateServer {
    std::string host = {};  // empty: the maker's
    int port = 80;
};
void runUpdateWizard(QWidget* owner, MailSystem& system, const UpdateServer& server = {});

}  // namespace ovx
