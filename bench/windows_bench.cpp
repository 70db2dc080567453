// How long windows take until they are painted: each node of the sheet beside an empty dialog, and lists of 100,000
// beside the same window with nothing in it.
#include <cstdio>

#include "gui/pickers/pickers.h"
#include "gui/sheet/dlg_settings.h"
#include "gui/tools/tool_dialogs.h"
#include "remoteadmin/ra_server.h"
#include "seconds_for.h"
#include "testing/gui/person.h"
#include "testing/tools/test_installation.h"
namespace ovx {
namespace {
constexpr int many = 100'000;

struct WindowsBench : TestInstallation, testing::Test {
    WindowsBench() : TestInstallation(RAServer::create) { addUser("ann"); }

    double untilPainted(const std::function<void()>& work) {
        return secondsFor(1, [&] {
            work();
            person.ask([] { Person::window().repaint(); });
        });
    }
    double opening(const std::function<void()>& run) {
        return untilPainted([&] { person.open(run); });
    }
    static void tell(const std::string& what, double seconds, double beside) {
        std::printf("%-36s %5.0f ms  %6.1f times\n", what.c_str(), seconds * 1000, seconds / beside);
    }
    void compare(const std::string& what, const std::function<void()>& run, const std::function<void()>& fill) {
        opening(run);  // fonts and styles are loaded once
        WindowThread::closeAll();
        const double empty = opening(run);
        WindowThread::closeAll();
        fill();
        tell(what, opening(run), empty);
        tell("  select all", untilPainted([&] { person.ask([] { lastList().selectAll(); }); }), empty);
    }
    static QTreeView& lastList() { return *Person::window().findChildren<QTreeView*>().back(); }

    Person person;
};

TEST_F(WindowsBench, Nodes) {
    person.open([] { warn(nullptr, "Fonts", "are loaded once"); });
    WindowThread::closeAll();
    const double empty = opening([] { editInDialog(nullptr, "Empty", {}); });
    WindowThread::closeAll();
    tell("the sheet", opening([&] { runSettings(nullptr, system); }), empty);
    for (const auto* node :
         {"Services", "SMTP", "POP3", "IMAP4", "Webmail", "LDAP", "Remote admin", "Outgoing email", "POP3 retrievals",
          "Filters", "SSL certificates", "Logging", "Messages", "Tools", "General"})
        tell(node, untilPainted([&] { person.goTo(node); }), empty);
}

TEST_F(WindowsBench, Users) {
    compare(
        "picker of users", [&] { DlgGetAddressExistingMultiSelect(nullptr, accounts).run(); },
        [&] {
            std::string file;
            for (int i = 0; i < many; ++i) {
                const std::string user = "user" + std::to_string(i);
                file += "{ -\ndomain=example.org\nenabled=1\npass=x\ningroup=<Default>\nuser=" + user +
                        "\ndir=config\\accounts\\example.org\\" + user + "\\\n}\n";
            }
            write("config\\accounts\\users.ini", file);
            load();
            ASSERT_EQ(accounts.getUserNames("example.org").size(), std::size_t(many));
        });
}

TEST_F(WindowsBench, BlockedAddresses) {
    compare(
        "blocked addresses", [&] { showBlockedAntiHammeringIPs(nullptr, system); },
        [&] {
            for (int i = 0; i < many; ++i) {
                const IPAddress address(
                    QString("10.%1.%2.%3").arg(i >> 16).arg(i >> 8 & 255).arg(i & 255).toStdString());
                while (!server.getContext().antiHammering.recordFailure(address)) continue;
            }
        });
}

TEST_F(WindowsBench, Cleanup) {
    const double empty = opening([&] { runCleanupTool(nullptr, system); });
    for (int i = 0; i < many; ++i) std::fclose(std::fopen(("config/accounts/" + std::to_string(i)).c_str(), "w"));
    person.press("Scan");
    double longest = 0;  // of the times for which the window did not answer
    for (bool isFilled = false; !isFilled; std::this_thread::sleep_for(std::chrono::milliseconds(10)))
        longest = std::max(longest, untilPainted([&] { isFilled = person.isEnabled("Delete"); }));
    tell("cleanup", longest, empty);
    tell("  clear all", untilPainted([&] { person.ask([] { static_cast<ListCtrlEx&>(lastList()).checkAll(false); }); }),
         empty);
}

}  // namespace
}  // namespace ovx
