/*
 * Drives the status window from outside: a Person presses buttons, types and answers boxes, while
 * the tests compare titles, texts and the state of the server. The Shell fixture opens the window
 * through that Person and keeps a pointer to it, so open() has to come before item(), choose() or
 * direct use of the window. Tests that call giveAdministrator(true) meet the login first and pass
 * it with logIn(). The last test opens no status window; it runs the update wizard against a
 * scripted web server of its own.
 */
#include <QMenu>
#include <map>

#include "core/text/strings.h"
#include "gui/shell/dlg_gui.h"
#include "gui/shell/shell_dialogs.h"
#include "testing/gui/desk.h"
#include "testing/net/scripted_server.h"
namespace ovx {
namespace {
using testing::HasSubstr, testing::Not;

// The window lives on the stack of the function given to person.open(), so the pointer to it is
// good just while status.run() lasts. hasQuit is set once run() has returned and is polled by the
// test meanwhile, hence atomic.
struct Shell : Desk {
    void open(bool hasTray) {
        // Captured by value, since open() returns while the window still runs and its parameter
        // would be gone.
        person.open([=, this] {
            DlgGUI status(system, [=] { return hasTray; });
            window = &status;
            hasQuit = status.run();
        });
    }
    // Finds the first action with exactly this text, ampersand included, and throws where there is
    // none. With ofTray it looks in the menu of the tray icon, so the window must have been opened
    // with a tray.
    QAction& item(const QString& text, bool ofTray) {
        const auto actions =
            ofTray ? window->findChild<QSystemTrayIcon*>()->contextMenu()->actions() : window->findChildren<QAction*>();
        for (QAction* action : actions)
            if (action->text() == text) return *action;
        throw std::runtime_error("no item " + text.toStdString());
    }
    void choose(const QString& text, bool ofTray = false) {
        // The lookup gives its result back through ask(). The trigger goes through open() instead,
        // because an action may bring up a dialog and return when that closes.
        QAction* action = person.ask([&] { return &item(text, ofTray); });
        person.open([=] { action->trigger(); });
    }
    void logIn(const std::string& user, const std::string& password) {
        person.await(loginTitle);
        person.type("User", user);
        person.type("Password", password);
        person.press("OK");
    }
    bool isMinimised() {
        return person.ask([] { return Person::window().isMinimized(); });
    }
    const std::string title = "Orvex Mail Server 7.0.1", loginTitle = "Orvex Mail Server admin login";
    DlgGUI* window = nullptr;
    std::atomic<bool> hasQuit = false;
    Person person;
};

TEST_F(Shell, StartsAndStopsTheServerAndQuits) {
    giveAdministrator();
    open(false);
    EXPECT_FALSE(person.isEnabled("De-initialise"));
    person.press("Initialise");
    EXPECT_TRUE(person.isEnabled("De-initialise") && !person.isEnabled("Initialise") && system.isInitialised());
    EXPECT_THAT(person.text(), testing::ContainsRegex("General status\n.* 0 connections"));
    person.press("De-initialise");
    person.answer("De-initialise mail server", "Yes");
    EXPECT_TRUE(person.isEnabled("Initialise") && !system.isInitialised());
    // The window did not start the server this time and has to notice by itself, so the next step
    // waits for the button instead of checking it at once.
    start();  // from elsewhere
    person.awaitEnabled("De-initialise");

    person.press("Hide");
    EXPECT_TRUE(isMinimised());
    // Closing the window and pressing Escape lead to the same question: "No" keeps the window,
    // "Yes" ends run() and stops the server.
    person.ask([&] { window->showNormal(), window->close(); });
    person.answer("Quit", "No");
    EXPECT_EQ(person.title(), title);
    person.key(Qt::Key_Escape);
    person.answer("Quit", "Yes");
    ASSERT_TRUE(waitUntil([&] { return bool(hasQuit); }));
    EXPECT_FALSE(system.isInitialised());
}

TEST_F(Shell, AFailedLoadAsksBeforeItInitialises) {
    // The link names itself, as its target is resolved within config. Opening it fails for every
    // user, which taking away read permission would not do for root.
    std::filesystem::create_symlink("smtp.ini", "config/smtp.ini");  // which nobody can read
    open(false);
    person.press("Initialise");
    person.answer("Load Error", "OK");
    person.answer("Initialise error", "No");
    EXPECT_FALSE(person.isEnabled("De-initialise") || system.isInitialised());
}

TEST_F(Shell, RestsWhileTheSheetIsOpen) {
    open(true);
    choose("About");
    person.screenshot("about");
    EXPECT_THAT(person.text(), HasSubstr("7.0.1"));
    person.press("Close");
    person.press("Settings");
    EXPECT_TRUE(server.isSettingsEditing());
    person.ask([&] {
        EXPECT_FALSE(item("&Exit", true).isEnabled());
        // The label is picked by position, third among the labels of the window, so one added
        // ahead of it shifts the index.
        EXPECT_EQ(window->findChildren<QLabel*>()[2]->text(), "Status updates temporarily paused.");
    });
    person.press("Close");
    EXPECT_THAT(person.text(), Not(HasSubstr("paused")));
    EXPECT_FALSE(server.isSettingsEditing());
}

TEST_F(Shell, AccountsLeadToRemoteAdminWhileThatIsOn) {
    const auto noting = noteWhatIsOpened();
    giveAdministrator();
    start();
    open(false);
    person.press("Settings");
    person.goTo("Filters");
    person.screenshot("filters");
    EXPECT_FALSE(person.isEnabled("Open Remote Admin"));
    EXPECT_THAT(person.text(), HasSubstr("Filters are administered in Remote Admin.\nRemote Admin is switched off."));

    // Changed while the sheet is open: the page visited next must already show the address and
    // allow the button, without the sheet being reopened.
    change<RemoteAdminSettings>([](RemoteAdminSettings& s) { s.enabled = true; });
    person.goTo("Accounts");
    EXPECT_EQ(person.value("Or enter this in your browser"), "http://localhost:9000/");
    person.press("Open Remote Admin");
    EXPECT_EQ(person.title(), title);
    // The address reaches the file "opened" some time after the press, hence the wait.
    EXPECT_TRUE(waitUntil([] { return read("opened") == "http://localhost:9000/"; }));
}

TEST_F(Shell, TheTrayLeadsThroughTheLoginWhoseFailuresCountOn) {
    giveAdministrator(true);
    open(true);
    EXPECT_EQ(person.title(), "");
    // Five commands, each with one failed login that is then cancelled. The count must therefore
    // outlive the single dialog: the failure after this loop is the sixth in a row and the first
    // to be answered a second late.
    for (const auto* command : {"&Open Orvex Mail Server", "&Settings", "&Exit", "&Exit", "&Exit"}) {
        choose(command, true);
        logIn("admin", "SECRET");
        person.answer("Login failed", "OK");
        person.press("Cancel");
        EXPECT_EQ(person.title(), "");
    }
    choose("&Settings", true);
    person.screenshot("login");
    const auto before = std::chrono::steady_clock::now();
    logIn("admin", "");
    person.answer("Login failed", "OK");
    EXPECT_GE(std::chrono::steady_clock::now() - before, std::chrono::seconds(1));
    // The name is accepted in other letter case, while "SECRET" was refused as the password above.
    // The login then goes on to the command that asked for it.
    logIn("ADMIN", "secret");
    EXPECT_EQ(person.title(), "Settings");
}

TEST_F(Shell, WithoutATrayTheLoginStandsInItsPlace) {
    giveAdministrator(true);
    open(false);
    EXPECT_FALSE(isMinimised());
    person.press("Cancel");
    EXPECT_TRUE(isMinimised());
    // Both ways of minimising, the button and the desktop, must lead back to an empty login with
    // the window itself hidden, not just minimised.
    for (const bool byTheDesktop : {false, true}) {
        logIn("admin", "secret");
        EXPECT_EQ(person.title(), title);
        byTheDesktop ? person.ask([&] { window->showMinimized(); }) : person.press("Hide");
        person.await(loginTitle);
        EXPECT_EQ(person.value("Password"), "");
        EXPECT_FALSE(person.ask([&] { return window->isVisible(); }));
    }
}

TEST_F(Shell, WhatIsOpenHidesAndReturnsWithTheWindowBehindTheLogin) {
    giveAdministrator(true);
    for (const bool hasTray : {false, true}) {
        open(hasTray);
        if (hasTray) choose("&Open Orvex Mail Server", true);
        logIn("admin", "secret");
        person.press("Settings");
        person.goTo("SMTP");
        person.press("Enable service");
        person.type("Maximum connections", "77");
        person.press("Close");
        // Leaves three layers open, the window, the sheet and this question, which must all vanish
        // behind the login and come back as they were.
        person.await("Unsaved changes");
        person.ask([&] { window->showMinimized(); });
        ASSERT_TRUE(waitUntil([&] { return person.ask([&] { return !window->isVisible(); }); }));
        if (hasTray) {
            EXPECT_EQ(person.title(), "");
            choose("&Open Orvex Mail Server", true);
        }
        logIn("admin", "secret");
        person.answer("Unsaved changes", "Cancel");
        EXPECT_EQ(person.value("Maximum connections"), "77");
        person.press("Close");
        person.answer("Unsaved changes", "Discard");
        EXPECT_EQ(person.title(), title);
        person.key(Qt::Key_Escape);
        person.answer("Quit", "Yes");
        // Taking the flag back to false makes the second pass wait for its own window instead of
        // seeing the end of the first.
        ASSERT_TRUE(waitUntil([&] { return hasQuit.exchange(false); }));
    }
}

// Such a save closes the sheet and opens it anew.
TEST_F(Shell, ASaveThatEndsBehindTheLoginGoesOnAfterIt) {
    giveAdministrator(true);
    open(true);
    choose("&Settings", true);
    logIn("admin", "secret");
    person.await("Settings");
    person.type("Primary domain", "example.net");
    // Minimising and saving happen in one call, so that the save ends while the window is already
    // behind the login.
    person.open([&] {
        window->showMinimized();
        Person::find<QAbstractButton>("Save").click();
    });
    ASSERT_TRUE(waitUntil([&] { return server.getSettings<MailServerSettings>()->primaryDomain == "example.net"; }));
    person.open([] {});
    EXPECT_EQ(person.title(), "");
    choose("&Open Orvex Mail Server", true);
    logIn("admin", "secret");
    person.await("Settings");
    // Differs from the "example.net" just saved, so the question about unsaved changes shows that
    // the reopened sheet can be edited.
    person.type("Primary domain", "example.com");
    person.press("Close");
    person.answer("Unsaved changes", "Discard");
    EXPECT_EQ(person.title(), title);
}

TEST_F(Shell, AnUpdateIsDownloadedAndNoMore) {
    std::map<std::string, std::string> pages;
    // Reads the request line, skips the header up to the blank line and answers with the page of
    // that path. pages is declared before the server and so outlives it.
    const ScriptedServer web([&](TCPCommand& line) {
        std::string request, field;
        (void)line.receiveLine(request, 1000, std::chrono::minutes(1));
        while (line.receiveLine(field, 1000, std::chrono::minutes(1)) && !field.empty()) continue;
        // "GET /new HTTP/1.1" yields "/new". A path without a page gets an empty body, still with
        // status 200.
        const std::string& body = pages[splitString(request, ' ').at(1)];
        (void)line.send("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
    });
    // Serves the description followed by the host, port and path of the download, runs the wizard
    // until the button is enabled, then presses it and returns the text shown. A description of
    // one line, such as "nonsense", moves the other lines up by one and must be refused.
    const auto check = [&](const std::string& description, const std::string& button) {
        pages = {{"/updates/ovx7.txt", description + "\n127.0.0.1\n" + std::to_string(web.port()) + "\n/new\n"},
                 {"/new", "installer"}};
        person.open([&] { runUpdateWizard(nullptr, system, {"127.0.0.1", web.port()}); });
        person.awaitEnabled(button);
        person.screenshot("update");
        return person.answer("Update wizard", button);
    };
    EXPECT_EQ(check("nonsense", "Finish"), "Error, unable to retrieve update.");
    EXPECT_EQ(check("7000100\n7.0.1", "Finish"), "Completed, no update required.");
    // The tag must appear as typed: text from the server is not to be shown as markup.
    EXPECT_EQ(check("7000200\n<i>7.0.2", "Next"), "New update found (<i>7.0.2), click Next to download...");
    person.awaitEnabled("Finish");
    const std::string said = person.answer("Update wizard", "Finish"), beginning = "Download complete: ";
    ASSERT_THAT(said, testing::StartsWith(beginning + "/"));
    EXPECT_EQ(read(said.substr(beginning.size())), "installer");
    person.await("");
}

}  // namespace
}  // namespace ovx
