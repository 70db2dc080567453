#pragma once
#include <gmock/gmock.h>

#include <QMenu>
#include <QRegularExpression>
#include <string>

#include "core/crypto/certificate_files.h"
#include "core/crypto/certificates.h"
#include "gui/sheet/dlg_settings.h"
#include "testing/gui/desk.h"
namespace ovx {

// For tests: a server that does not run, with one user, and a person for its settings sheet.
struct SettingsSheetTest : Desk {
    static constexpr const char* general =
        "primarydomain=example.org\nadminemail=admin@example.org\nadminuser=admin\nadminpass=secret\n"
        "accountpath=config\\accounts\\\n";

    SettingsSheetTest() {
        configure("mailserver", general);
        addUser("ann");
    }

    void configure(const std::string& file, std::string_view text) {
        write("config\\" + file + ".ini", text);
        load();
    }
    static void makeCertificate(std::string_view name, std::string_view folder = certificateFolder, int days = 30) {
        ASSERT_TRUE(createFolderPath(folder));
        const SSLCertificateControl::Subject subject{"mail.example.org", {}, {}, {}, {}, {}, {}};
        ASSERT_EQ(SSLCertificateControl::createKeyAndCertificate(name, folder, subject, days, 2048), "");
    }
    template <class Record>
    Record inForce() const {
        return *server.getSettings<Record>();
    }

    // Opens the sheet when it is not open.
    void goTo(const std::string& node, const std::string& tab = {}) {
        if (person.title().empty()) person.open([this] { runSettings(nullptr, system); });
        person.await("Settings");
        person.goTo(node);
        if (!tab.empty()) person.showTab(tab);
    }
    void save() {
        person.press("Save");
        awaitSheet();
        ASSERT_EQ(person.title(), "Settings") << person.text();
        EXPECT_FALSE(person.isEnabled("Save"));
    }
    std::string refusedSave() {
        person.press("Save");
        return person.answer("Save settings", "OK");
    }
    void awaitSheet() {  // which may be closing, to be opened again
        person.open([] {});
        EXPECT_TRUE(waitUntil([this] { return !person.title().empty(); }));
    }

    // The context menu of a list, or without one that of the selected node, as "Add||(Edit)": a line divides, and what
    // is grey stands in brackets. It stays open until he chooses.
    std::string openMenu(const std::string& list = {}) {
        person.open([list] {
            if (!list.empty()) return Person::find<ListCtrlEx>(list).customContextMenuRequested({});
            auto& tree = *Person::window().findChild<QTreeWidget*>();
            tree.customContextMenuRequested(tree.visualItemRect(tree.currentItem()).center());
        });
        return person.ask([] {
            QStringList texts;
            for (const QAction* entry : menu().actions())
                texts << QString(entry->isEnabled() ? "%1" : "(%1)").arg(withoutAltKey(entry->text()));
            return texts.join('|').remove(QRegularExpression("^\\|+|\\|+$")).toStdString();
        });
    }
    void choose(const std::string& wanted) {
        person.open([wanted] {
            for (QAction* entry : menu().actions())
                if (withoutAltKey(entry->text()) == toQt(wanted)) menu().setActiveAction(entry);
            QKeyEvent key(QEvent::KeyPress, wanted.empty() ? Qt::Key_Escape : Qt::Key_Return, Qt::NoModifier);
            QApplication::sendEvent(&menu(), &key);
        });
    }
    static QMenu& menu() {
        if (auto* open = qobject_cast<QMenu*>(QApplication::activePopupWidget())) return *open;
        throw std::runtime_error("no menu");
    }

    Person person;
};

}  // namespace ovx
