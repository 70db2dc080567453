#pragma once
#include "gui/pages/settings_page.h"
#include "records/delivery/out_mail_settings.h"

// The pages of "Outgoing email" that hold a list, and the rows of a route, which the first page shares with a static
// one.
namespace ovx {

// `what` names it in its test: "outgoing route".
form::Row routeRows(QWidget* owner, SettingsNode& node, OutgoingRoute& route, const std::string& what,
                    const QString& useSSL);

struct PageOutMailIPBinding : SettingsPage {
    PageOutMailIPBinding(SettingsNode& node, OutMailSettings& settings);
};

struct PageOutMailStaticRoutes : SettingsPage {
    PageOutMailStaticRoutes(SettingsNode& node, OutMailSettings& settings);
    form::Action add;
};

class PageOutMailDKIM : public SettingsPage {
public:
    PageOutMailDKIM(SettingsNode& node, OutMailSettings& settings);
    form::Action add;

private:
    ListCtrlEx* list_ = nullptr;
};

}  // namespace ovx
