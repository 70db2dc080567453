#pragma once
#include <string>

#include "accounts/edit_session.h"
#include "records/accounts/group.h"
class QWidget;
namespace ovx {
class MailSystem;

// clang-format off
enum class WizardPage {
    welcome, askTransfer, general, services, outMailRoute, spam, askDomain, domain, askUser, user, userPersonalData,
    askStaticRoute, staticRoute, askDiagnostics, finished,
};
// clang-format on

struct WizardStart {
    WizardPage page = WizardPage::welcome;  // the first run; or general, spam, domain or user
    std::string domain = {};                // for a start at the user's page
    std::string group{defaultGroupName};
};

// Walks an administrator through the essential settings. Each page applies its part at "Next". Domains and users go
// into the session, which is opened when it is needed and which the caller ends.
void runWizard(QWidget* owner, MailSystem& system, EditHandle& session, const WizardStart& start = {});

}  // namespace ovx
