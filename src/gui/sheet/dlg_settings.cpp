#include "gui/sheet/dlg_settings.h"

#include "server/mail_system.h"
namespace ovx {

DlgSettings::DlgSettings(QWidget* owner, MailSystem& system)
    : CTreePropSheet(owner, "Settings"),
      system_(system),
      reinitialiseWanted_(system.isInitialised()),
      guiSettingsAtOpen_(*system.server().getSettings<GUISettings>()) {}

DlgSettings::~DlgSettings() {
    dropNodes();
    if (guiSettings_ != guiSettingsAtOpen_) (void)system_.server().updateSettings(guiSettings_);
}

bool DlgSettings::reloadSettings() {
    Errors errors;
    bool loaded = false;
    runBeside([&] { loaded = system_.loadSettings(errors); });
    if (!loaded) showErrors(errors, "Mail Server Settings Reload Failed");
    return loaded;
}
bool DlgSettings::reinitialiseIfRequired() {
    Errors errors;
    bool started = true;
    if (reinitialiseWanted_) runBeside([&] { started = system_.initServer(errors); });
    if (!started) showErrors(errors, "Mail Server Initialisation Failed");
    return started;
}

void DlgSettings::showErrors(const Errors& errors, std::string_view caption) {
    warn(this, caption, messageText(system_, errors));
}
void DlgSettings::showMessageCode(const Status& failure, std::string_view caption) {
    warn(this, caption, messageText(system_, failure));
}

MailServer& SettingsNode::server() const { return system().server(); }

void runSettings(QWidget* owner, MailSystem& system) {
    system.server().setSettingsEditing(true);
    QByteArray place;
    CTreePropSheetNode::Names path;  // whoever left a node for another one finds himself there
    for (bool opens = true; opens;) {
        DlgSettings sheet(owner, system);
        addRootNodes(sheet);
        sheet.enterPath(path);
        sheet.restoreGeometry(place);
        sheet.run();
        place = sheet.saveGeometry();
        path = sheet.currentPath();
        opens = sheet.reopenRequested();
    }
    system.server().setSettingsEditing(false);
}

}  // namespace ovx
