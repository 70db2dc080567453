#include "gui/pages/general_odbc.h"

#include "accounts/odbc/odbc_access.h"
#include "gui/tools/tool_dialogs.h"
#include "records/server/connect_string.h"
#include "records/server/mail_server_settings.h"
#include "server/mail_system.h"
namespace ovx {

PageGeneralODBC::PageGeneralODBC(SettingsNode& node, MailServerSettings& s)
    : SettingsPage(node, "ODBC", "odbc"), settings_(s) {
    using namespace form;
    // clang-format off
    setRows({
        group("ODBC", {
            radio("Use &file system", s.useODBC, false),
            radio("Use &ODBC",        s.useODBC, true).under({
                text("Connection text",   maskedConnectString()),
                text("T&able",            s.odbcTable),
                text("&Domain column",    s.odbcDomainField),
                text("&User column",      s.odbcUserField),
                text("&Password column",  s.odbcPassField),
                text("In &group column",  s.odbcInGroupField),
                text("&Enabled column",   s.odbcEnabledField),
                text("Di&rectory column", s.odbcDirField),
                across({}, {
                    button("&Test database", [this] { testDatabase(); }),
                    button("&Create table",  [this] { createTable(); }),
                }),
            }),
        }),
        group("Convert user information", {
            across({}, {
                button("File syste&m to ODBC", [this] { convertToODBC(); }),
                button("OD&BC to file system", [this] { convertToFile(); }),
            }),
        }),
    });
    // clang-format on
}

form::Text PageGeneralODBC::maskedConnectString() {
    return {[this] { return maskConnectString(shownConnectString_ = settings_.odbcConnectString.str()); },
            [this](const std::string& typed) {
                settings_.odbcConnectString = unmaskConnectString(typed, shownConnectString_);
            }};
}

bool PageGeneralODBC::areSettingsValid(std::string_view caption) {
    const Status valid = settings_.validateOdbc();
    if (!valid) inform(this, caption, messageText(node.system(), valid));
    return bool(valid);
}

void PageGeneralODBC::askDatabase(std::string (*operation)(const MailServerSettings&), std::string_view caption,
                                  std::string_view success, std::string_view failureCaption) {
    if (!areSettingsValid(caption)) return;
    std::string failure;
    runBeside([&, settings = settings_] { failure = operation(settings); });
    failure.empty() ? inform(this, caption, success) : warn(this, failureCaption, failure);
}

void PageGeneralODBC::testDatabase() {
    askDatabase(testODBCDatabase, "Test ODBC database", "ODBC database connection tested successfully.",
                "ODBC database test failed");
}

void PageGeneralODBC::createTable() {
    constexpr std::string_view caption = "Create ODBC database table";
    if (confirmToContinue(this, caption, "Warning, this will attempt to create a table in the ODBC database."))
        askDatabase(createODBCUserTable, caption, "ODBC database table created successfully.",
                    "ODBC database table creation failed");
}

bool PageGeneralODBC::isDatabaseInUse() const {
    return node.system().server().getSettings<MailServerSettings>()->useODBC;
}

void PageGeneralODBC::convertToODBC() {
    constexpr std::string_view caption = "Convert file to ODBC";
    if (!confirmToContinue(this, caption,
                           isDatabaseInUse()
                               ? "The ODBC database is in use. It gets the users whom only the file system has; it "
                                 "loses nobody, and no password changes."
                               : "Warning, converting users stored in the current file system to the ODBC database "
                                 "will cause all users in the current file system to be added to the ODBC database, "
                                 "and others to be removed from it. The file system users will remain unchanged."))
        return;
    const BoxAnswer answer = messageBox(this, caption,
                                        "Do you want to add all users from the current file system to the ODBC "
                                        "database?\r\n\r\n"
                                        " 1) Select OK to add all file system users to the ODBC database.\r\n"
                                        " 2) Select Cancel to abort the conversion process.",
                                        BoxSign::warning, BoxButtons::okCancel);
    if (answer == BoxAnswer::yes) convert(ODBCTransfer::fileToODBC, "Transfer file to ODBC");
}

void PageGeneralODBC::convertToFile() {
    constexpr std::string_view caption = "Convert ODBC to file", transfer = "Transfer ODBC to file";
    if (!isDatabaseInUse()) {
        if (confirmToContinue(this, caption,
                              "The file system is in use. It gets the users whom only the ODBC database has; it loses "
                              "nobody, and no password changes."))
            convert(ODBCTransfer::mergeIntoFile, transfer);
        return;
    }
    if (!confirmToContinue(this, caption,
                           "Warning, converting users stored in the ODBC database to the current file system could "
                           "cause some users in the current file system to be lost. The ODBC database users will "
                           "remain unchanged."))
        return;
    const BoxAnswer merges = messageBox(
        this, caption,
        "Do you want to merge the users in the current file system with users from the ODBC database?\r\n\r\n"
        " 1) Select Yes to merge the file system users with users from the ODBC database.\r\n"
        " 2) Select No to overwrite the file system users with users from the ODBC database.\r\n"
        " 3) Select Cancel to abort the conversion process.",
        BoxSign::warning, BoxButtons::yesNoCancel);
    if (merges == BoxAnswer::cancel) return;
    convert(merges == BoxAnswer::yes ? ODBCTransfer::mergeIntoFile : ODBCTransfer::replaceFile, transfer);
}

void PageGeneralODBC::convert(ODBCTransfer way, std::string_view caption) {
    if (!areSettingsValid(caption)) return;
    runODBCProgress(this, node.system(), settings_, way);
    node.sheet().restartSheet();
}

}  // namespace ovx
