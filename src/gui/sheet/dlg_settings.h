#pragma once
#include <vector>

#include "core/result.h"
#include "gui/sheet/tree_prop_sheet.h"
#include "records/server/gui_settings.h"
namespace ovx {
class MailServer;
class MailSystem;

// The settings sheet: the one way of its nodes, pages and tools to the engine. Its nodes are added by `addRootNodes`.
class DlgSettings : public CTreePropSheet {
public:
    using Errors = std::vector<MessageId>;
    DlgSettings(QWidget* owner, MailSystem& system);
    ~DlgSettings() override;

    MailSystem& getMailSystem() const { return system_; }
    GUISettings& getGUISettings() { return guiSettings_; }  // saved at the end when it was changed

    // Both are false after they have shown the failures.
    bool reloadSettings();
    bool reinitialiseIfRequired();  // when the server ran as the sheet opened

    // Warning boxes with the catalogue's texts.
    void showErrors(const Errors& errors, std::string_view caption);
    void showMessageCode(const Status& failure, std::string_view caption);  // with its cause or detail

private:
    MailSystem& system_;
    const bool reinitialiseWanted_;
    const GUISettings guiSettingsAtOpen_;
    GUISettings guiSettings_ = guiSettingsAtOpen_;
};

// A node of that sheet.
class SettingsNode : public CTreePropSheetNode {
public:
    SettingsNode(DlgSettings& sheet, std::string caption, Icon icon, Type type = Type::plain)
        : CTreePropSheetNode(sheet, std::move(caption), icon, type), sheet_(sheet) {}

    DlgSettings& sheet() const { return sheet_; }
    MailSystem& system() const { return sheet_.getMailSystem(); }
    MailServer& server() const;

    void showSaveError(const Status& failure) const { sheet_.showMessageCode(failure, "Save settings"); }
    void showSaveErrors(const DlgSettings::Errors& errors) const { sheet_.showErrors(errors, "Save settings"); }

private:
    DlgSettings& sheet_;
};

void addRootNodes(DlgSettings& sheet);  // all that the program has

// Shows the sheet until it is closed for good. Nothing is loaded or initialised behind its back meanwhile.
void runSettings(QWidget* owner, MailSystem& system);

}  // namespace ovx
