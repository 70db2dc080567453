#pragma once
#include "gui/pages/settings_page.h"
namespace ovx {
struct MailServerSettings;
enum class ODBCTransfer;

// Whether users are kept in a file or in a database. Its buttons work on what the page shows, saved or not.
class PageGeneralODBC : public SettingsPage {
public:
    PageGeneralODBC(SettingsNode& node, MailServerSettings& settings);

private:
    form::Text maskedConnectString();
    bool areSettingsValid(std::string_view caption);
    void askDatabase(std::string (*operation)(const MailServerSettings&), std::string_view caption,
                     std::string_view success, std::string_view failureCaption);
    void testDatabase();
    void createTable();
    bool isDatabaseInUse() const;  // whatever the page shows
    void convertToODBC();
    void convertToFile();
    void convert(ODBCTransfer way, std::string_view caption);

    MailServerSettings& settings_;
    std::string shownConnectString_;  // whose password the mask in the field stands for
};

}  // namespace ovx
