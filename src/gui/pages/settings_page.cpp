#include "gui/pages/settings_page.h"

#include "gui/pickers/file_browse.h"
#include "server/mail_server.h"
namespace ovx {

bool SettingsDialog::runUntilStored(std::string_view caption, const std::function<Status()>& store) {
    return runUntilStored(caption, [&] {
        const Status stored = store();
        return stored ? std::string() : messageText(node.system(), stored);
    });
}
bool SettingsDialog::runUntilStored(std::string_view caption, const std::function<std::string()>& store) {
    addOkCancel([&] {
        if (!isComplete()) return false;
        const std::string refusal = store();
        if (!refusal.empty()) warn(this, caption, refusal);
        return refusal.empty();
    });
    return run();
}

Accounts& accountsOf(const SettingsNode& node) { return node.server().getAccounts(); }

bool confirmToContinue(QWidget* owner, std::string_view caption, std::string_view warning) {
    return confirm(owner, caption, std::string(warning) + "\r\n\r\nAre you sure you want to continue?");
}
bool confirmRemoteTest(QWidget* owner, std::string_view caption, std::string_view what, std::string_view whom) {
    return confirmToContinue(
        owner, caption,
        "Warning, performing the " + std::string(what) + " test will attempt to connect to the specified " +
            std::string(whom) +
            " to test the settings provided. This may consequently take several minutes to process.");
}

form::Row folderRow(QWidget* owner, const QString& label, const form::Text& folder) {
    const auto browse = [=] {
        if (std::string path = folder.get(); browseForFolder(owner, path)) folder.set(path);
    };
    return form::text(label, folder).beside({form::button("&Browse", browse)});
}

}  // namespace ovx
