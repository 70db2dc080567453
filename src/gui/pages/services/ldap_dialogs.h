#pragma once
#include <string>
#include <vector>

#include "gui/pages/settings_page.h"
namespace ovx {
struct LDAPDatabaseSettings;
struct LDAPSettings;

struct DlgLDAPDatabase : SettingsDialog {
    DlgLDAPDatabase(QWidget* owner, SettingsNode& node, std::string_view title, LDAPDatabaseSettings& database);
};

// Compiles the databases of these names, or all without any, as `settings` has them, and shows how that goes.
void runLDAPCompile(QWidget* owner, MailSystem& system, const LDAPSettings& settings, std::vector<std::string> names);

}  // namespace ovx
