#pragma once
#include <string>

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

// Walks an administrator through the essential settings. Each page applies and saves its part at "Next".
void runWizard(QWidget* owner, MailSystem& system, const WizardStart& start = {});

}  // namespace ovx
