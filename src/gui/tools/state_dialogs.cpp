// What the running server holds at this moment: each list is read when it opens and at "Refresh".
#include "gui/pickers/pickers.h"
#include "gui/tools/tool_dialogs.h"
#include "server/mail_system.h"
namespace ovx {
namespace {
using namespace form;

// Shows one row for each open account, with the number of its logins. The list gets a function
// instead of rows, and calling that again is what refreshes it.
class DlgLoggedInUsers : public CTreeDialog {
public:
    DlgLoggedInUsers(QWidget* owner, const Accounts& accounts)
        : CTreeDialog(owner, "Logged-in users", "Tools#logged-in-users") {
        // Refers to the accounts themselves and not to the parameter, so it stays valid after the
        // constructor as long as they outlive the window.
        const auto users = [&accounts] {
            ListItems rows;
            for (const OpenAccountEntry& entry : accounts.getOpenAccounts())
                rows.push_back({{entry.user, entry.domain, std::to_string(entry.refCount)}});
            return rows;
        };
        setRows({list("&Users", {{{"User", 40}, {"Domain", 40}, {"Logins", 20}}, Icon::user}, users),
                 button("&Refresh", [] {})},
                40, 28);
        addClose();
        addHelp();
    }
};

// Unlike the list of users, this one is filled by fill(), when the window opens, at "Refresh" and
// after addresses were released.
class DlgBlockedAntiHammeringIPs : public CTreeDialog {
public:
    DlgBlockedAntiHammeringIPs(QWidget* owner, AntiHammering& guard)
        : CTreeDialog(owner, "Blocked anti-hammering IP addresses", "Tools#blocked-anti-hammering-ip-addresses"),
          guard_(guard) {
        setRows(
            {list("&IP addresses", {{{"IP address", 50}, {"Block time (minutes)", 50}}, Icon::blocked}, list_),
             across({}, {button("&Refresh", [this] { fill(); }),
                         button("&Download", [this] { download(); }).when([this] { return !list_->items().empty(); }),
                         button("&Unblock", [this] { unblock(); })})},
            40, 28);
        addClose();
        addHelp();
        // Has to come after setRows(), which sets list_.
        fill();
    }

private:
    void fill() {
        ListItems rows;
        for (const AntiHammer::Blocked& entry : guard_.getBlockedList())
            rows.push_back({{entry.address, std::to_string(entry.minutesLeft)}});
        list_->setItems(std::move(rows));
    }
    void unblock() {
        const auto addresses = list_->getSelectedTexts();
        if (addresses.empty()) return askForSelection(this);
        bool released = false;
        // The result is read on the next line and the captures are references, so this relies on
        // runBeside() returning after the call has ended.
        runBeside([&] { released = guard_.unblock(addresses); });
        // If nothing was released, the rows and the selection stay as they are.
        if (released) fill();
    }
    void download() {
        constexpr std::string_view file = "Blocked anti-hammering IP addresses.txt";
        // The guard writes its own present list, which may differ from the rows shown if these
        // were read some time ago.
        if (guard_.exportBlockedList(file)) return openFile(file);
        warn(this, "Download failed", "Unable to create the blocked IP address list file.");
    }

    AntiHammering& guard_;
    ListCtrlEx* list_ = nullptr;
};

}  // namespace

void showLoggedInUsers(QWidget* owner, MailSystem& system) {
    DlgLoggedInUsers(owner, system.server().getAccounts()).run();
}
void showBlockedAntiHammeringIPs(QWidget* owner, MailSystem& system) {
    DlgBlockedAntiHammeringIPs(owner, system.server().getContext().antiHammering).run();
}

}  // namespace ovx
