/*
 * Plays a person at the tool windows: a test opens a window, presses buttons, answers boxes, and
 * compares buttons, rows, texts and files with what they should be. The function that shows a
 * window returns when the window has closed, so it is handed to `person.open` and the test goes on
 * beside it. Jobs run while the test does, so it waits for a button or a box before it reads
 * results. Some tests hold a job still with a lock or a silent server to see how a busy window
 * behaves.
 */
#include "gui/tools/tool_dialogs.h"

#include <QTimer>

#include "accounts/odbc/odbc_access.h"
#include "core/files/lock_file.h"
#include "records/delivery/out_mail_settings.h"
#include "testing/accounts/test_database.h"
#include "testing/gui/desk.h"
#include "testing/net/scripted_server.h"
namespace ovx {
namespace {
using testing::ElementsAre, testing::HasSubstr, testing::IsEmpty, testing::StartsWith;

// Gives a test one account, ann at example.org, so that the counts expected below can be small and
// exact.
struct Tools : Desk {
    Tools() { addUser("ann"); }
    // Serves the tools that need no more than an owner and the system; the others are passed to
    // `person.open` with their arguments. `tool` is captured by value because the window outlives
    // this call.
    void open(void (*tool)(QWidget*, MailSystem&)) {
        person.open([=, this] { tool(nullptr, system); });
    }
    // Those of these buttons that are there and can be used.
    std::string usable(std::initializer_list<std::string> buttons) {
        // The names keep the order in which they were asked for, so one comparison shows both what
        // can be used and what can't. A window with Estimate and Close enabled and Backup disabled
        // gives "Estimate Close".
        std::string names;
        for (const std::string& name : buttons)
            if (person.sees(name) && person.isEnabled(name)) names += (names.empty() ? "" : " ") + name;
        return names;
    }
    // The backslashes are the server's own way to write paths; std::filesystem gets such a path by
    // way of platform::nativePath.
    const std::string root = "config\\accounts\\";
    Person person;
};

TEST_F(Tools, ABackupFollowsItsEstimateAndARestoreItsReading) {
    // Names the buttons of both windows. Those that a window lacks drop out, so the same check
    // serves the backup and the restore.
    const auto state = [&] { return usable({"Estimate", "Backup", "Read", "Restore", "Stop", "Close"}); };
    write("config\\certs\\a.crt", "certificate");
    open(runBackupTool);
    // With nothing chosen there is nothing to estimate, and Backup waits for an estimate.
    EXPECT_EQ(state(), "Close");
    person.press("SSL certificates");
    person.press("Estimate");
    person.awaitEnabled("Backup");
    EXPECT_THAT(person.rows("Summary"), ElementsAre(StartsWith("SSL Certificates|"), testing::EndsWith("|1")));
    // Another choice makes the estimate stale: its rows go and Backup is disabled. Taking the
    // choice back makes the estimate good again without a new run.
    person.press("Logs");
    EXPECT_EQ(state(), "Estimate Close");
    EXPECT_THAT(person.rows("Summary"), IsEmpty());
    person.press("Logs");
    EXPECT_EQ(state(), "Backup Close");
    person.screenshot("backup");

    // a.crt is a file, so no folder of that name can hold the backup and the writing has to fail.
    person.type("File path", "config/certs/a.crt/no.ovx");
    person.press("Backup");
    EXPECT_EQ(person.answer("Backup tool", "OK"), "Completed with 1 failure.");
    EXPECT_THAT(person.rows("Failures"), testing::SizeIs(1));
    person.press("Estimate");
    person.awaitEnabled("Backup");
    // A file that is already there brings up the question about overwriting.
    write("all.ovx", "former");
    browseAnswers("all.ovx");
    person.press("Browse");
    person.await("Orvex Mail Server backup tool");
    EXPECT_EQ(read("order"), "@Sovx@@Backup File (*.ovx)|*.ovx|");
    person.press("Backup");
    person.answer("Overwrite file", "Yes");
    EXPECT_EQ(person.answer("Backup tool", "OK"), "Export complete.");
    person.press("Close");

    // Changes the certificate after the backup, so that the last check can pass only if the
    // restore really wrote the file.
    write("config\\certs\\a.crt", "spoilt");
    open(runRestoreTool);
    EXPECT_EQ(state(), "Close");
    person.type("File path", "all.ovx");
    person.press("Read");
    person.awaitEnabled("Restore");
    // The choices follow what the file holds: certificates are checked, while Logs can't be chosen
    // because the backup had none.
    EXPECT_TRUE(person.isChecked("SSL certificates") && !person.isEnabled("Logs"));
    person.screenshot("restore");
    person.type("File path", "other.ovx");  // which may be there in a moment
    EXPECT_EQ(state(), "Read Close");
    // Going back to the file that was read enables Restore again with no second Read.
    person.type("File path", "all.ovx");
    person.press("Restore");
    person.answer("Warning", "Yes");
    EXPECT_EQ(person.answer("Backup tool", "OK"), "Import complete.");
    EXPECT_EQ(read("config\\certs\\a.crt"), "certificate");
}

// Covers the way out of a job that is waiting: Escape is ignored, Stop ends it, and the estimate
// doesn't outlast the run.
TEST_F(Tools, AStoppedBackupSaysSo) {
    open(runBackupTool);
    person.press("User emails and account data");
    person.press("Estimate");
    person.awaitEnabled("Backup");
    LockFileGateway anotherProcess(root + "example.org\\ann\\sync");  // holds the run at this mailbox
    ASSERT_TRUE(anotherProcess.acquire({}));
    person.press("Backup");
    person.key(Qt::Key_Escape);
    // The path and the choices are locked too while the job runs, which is why they are in the
    // list.
    EXPECT_EQ(usable({"Estimate", "Stop", "Close", "File path", "Logs"}), "Stop");
    // The click on Stop waits for the job, and the job waits for the mailbox lock. A release
    // before the click could let the backup complete, and one placed after it would come too late,
    // so the timer lets go from within the wait.
    person.open([&] {
        QTimer::singleShot(0, [&] { anotherProcess.release(); });  // while the window waits for the job
        Person::find<QAbstractButton>("Stop").click();
    });
    EXPECT_EQ(person.answer("Backup tool", "OK"), "Stopped.");
    EXPECT_EQ(usable({"Estimate", "Backup", "Close"}), "Estimate Close");
}

TEST_F(Tools, ARunningToolIsLeftByCancelAlone) {
    // Set by the server's handler and polled by the test. Escape is tried after the connection
    // stands, when the job is certain to be running.
    std::atomic<bool> isConnected = false;
    // Accepts the connection and sends no greeting, so the route test stays busy until it is
    // cancelled. The minute is far longer than the test needs.
    const ScriptedServer silent([&](TCPCommand& line) {
        isConnected = true;
        std::string never;
        (void)line.receiveLine(never, 100, std::chrono::minutes(1));
    });
    OutgoingRoute route;
    route.method.value = route.toRelay;
    route.relayHost = "127.0.0.1";
    route.relayPort = silent.port();
    person.open([&, route] { runRouteTest(nullptr, system, route); });
    ASSERT_TRUE(waitUntil([&] { return bool(isConnected); }));
    person.key(Qt::Key_Escape);
    // Closing the window is refused just as Escape is; afterwards Cancel is still the one usable
    // button of the two.
    person.ask([] { Person::window().close(); });
    EXPECT_EQ(usable({"Cancel", "Close"}), "Cancel");
    person.press("Cancel");
    EXPECT_EQ(usable({"Cancel", "Close"}), "Close");
    // Once the job has ended Escape closes the window, and the empty title shows that none is
    // left.
    person.key(Qt::Key_Escape);
    EXPECT_EQ(person.title(), "");

    // The same port at another loopback address doesn't reach the silent server, so this run ends
    // by itself and lists its failure.
    route.relayHost = "127.0.0.2";
    person.open([&, route] { runRouteTest(nullptr, system, route); });
    person.awaitEnabled("Close");
    EXPECT_THAT(person.rows("Failures"), testing::Not(IsEmpty()));
    person.screenshot("diagnostics");
}

// A subject of one blank holds no host. The window still opens, shows the reason as its result and
// ends without Cancel.
TEST_F(Tools, ALookupShowsItsLines) {
    person.open([&] { runBasicTool(nullptr, system, BasicToolMode::lookupMX, " "); });
    person.awaitEnabled("Close");
    EXPECT_EQ(person.title(), "MX Lookup");
    EXPECT_EQ(person.value("Results"), "No valid host/IP provided.");
    person.screenshot("lookup");
}

TEST_F(Tools, CleanupDeletesWhatIsChecked) {
    // gone.example is a folder for a domain the server doesn't have; stray.txt lies directly in
    // the accounts folder.
    write(root + "gone.example\\mail.txt", "mail");
    write(root + "stray.txt", "note");
    open(runCleanupTool);
    EXPECT_EQ(usable({"Scan", "Delete", "Select all"}), "Scan");
    person.press("Scan");
    person.awaitEnabled("Delete");
    EXPECT_THAT(person.value("Summary"), HasSubstr("Directories for deletion:\t1\nFiles for deletion:\t1"));
    person.screenshot("cleanup");
    person.press("Clear all");
    person.select("Files for deletion", {0});
    person.key(Qt::Key_Space, "Files for deletion");
    EXPECT_FALSE(person.isEnabled("Delete"));
    person.press("Select all");
    person.press("Delete");
    person.awaitEnabled("Close");
    EXPECT_THAT(person.rows("Directories for deletion"), IsEmpty());
    EXPECT_EQ(read(root + "gone.example\\mail.txt"), "(no file)");
    // The note is expected to outlast the deletion that empties gone.example.
    EXPECT_EQ(read(root + "stray.txt"), "note");
}

// Goes through three endings: a start that is refused, a job that fails, and a conversion that
// succeeds. The first two are told apart by the caption of their box.
TEST_F(Tools, AConversionEndsWithOneBox) {
    const TestDatabase database;
    // A copy, so the database described below stays out of the server's own settings.
    MailServerSettings settings = *server.getSettings<MailServerSettings>();
    const auto convert = [&](ODBCTransfer way) {
        // The window keeps a reference to the settings it is given. The captured copy lives as
        // long as the window and holds the values of the moment `convert` was called.
        person.open([=, this] { runODBCProgress(nullptr, system, settings, way); });
    };
    // No database is described yet, so the job doesn't start and the box comes from `begin`.
    convert(ODBCTransfer::fileToODBC);
    EXPECT_EQ(person.answer("ODBC transfer tool", "OK"), "Conversion failed.");
    person.press("Close");

    database.describeIn(settings);
    // The database can now be named but has no user table, so the job starts and its failure is
    // told by `finish`.
    convert(ODBCTransfer::replaceFile);
    person.answer("Conversion failed", "OK");
    EXPECT_EQ(person.title(), "Convert ODBC to File");
    person.press("Close");

    ASSERT_EQ(createODBCUserTable(settings), "");
    convert(ODBCTransfer::fileToODBC);
    EXPECT_EQ(person.answer("ODBC transfer tool", "OK"), "Conversion completed.");
    EXPECT_EQ(person.value("Progress"), "Total Users:\t1\nRemaining Users:\t0\nUsers Converted:\t1\nUsers Failed:\t0");
    person.screenshot("odbc");
}

TEST_F(Tools, UsersGoToAndComeFromCSV) {
    browseAnswers("users.csv");
    open(runUserExportTool);
    person.press("Start Export");
    person.screenshot("export map");
    // A chosen field without a title makes the map incomplete. The warning has the same caption as
    // the closing box, and the map stays open for the correction.
    person.type("User", "");
    person.press("OK");
    person.answer("Export users", "OK");
    person.type("User", "Login");
    person.press("OK");
    EXPECT_EQ(person.answer("Export users", "OK"), "Export completed successfully.");
    EXPECT_THAT(read("users.csv"), testing::AllOf(HasSubstr("Login"), HasSubstr("ann@example.org")));
    person.press("Close");

    // Three records for three outcomes: bob is new, ann exists, and the last has neither user nor
    // domain. "Password hint" stands before "Password" to show that the column is matched by its
    // whole title.
    write("users.csv",
          "User,Domain,Password hint,Password,Group,Enabled\nbob,example.org,a pet,rex,<Default>,1\n"
          "ann,example.org,,new,<Default>,1\n,,x,,,\n");
    // Runs an import up to its closing box and leaves that box for the caller to read. The No
    // means that existing users are ignored.
    const auto import = [&] {
        person.press("Start Import");
        person.await("Import users from CSV");
        person.awaitEnabled("OK");
        person.screenshot("import map");
        EXPECT_EQ(person.value("Password/Use CSV column"), "Password");
        person.press("OK");
        person.answer("Update existing users", "No");
        person.awaitEnabled("OK");
        person.screenshot("import result");
    };
    const std::string file = root + "users.ini";
    // A folder in place of users.ini makes saving fail. The real file is kept aside under another
    // name.
    std::filesystem::rename(platform::nativePath(file), "away");
    ASSERT_TRUE(createFolderPath(file));  // nobody can be saved
    open(runUserImportTool);
    import();
    EXPECT_THAT(person.answer("Import users from CSV", "OK"), HasSubstr("Imported records: 0"));
    EXPECT_THAT(person.rows("Failures"), testing::Contains(HasSubstr("users")));
    // bob must not remain in memory when he couldn't be saved.
    EXPECT_THAT(accounts.getUserNames("example.org"), ElementsAre("ann"));
    // The folder has to go first, since a file can't be renamed onto a folder.
    std::filesystem::remove(platform::nativePath(file));
    std::filesystem::rename("away", platform::nativePath(file));

    import();
    EXPECT_THAT(read(file), HasSubstr("user=bob"));
    // bob is imported, the record without a user is bad, and ann is ignored. The window writes a
    // tab after each colon, which the message box turns into a blank.
    EXPECT_EQ(person.answer("Import users from CSV", "OK"),
              "Completed with 1 failure.\n\nImported records: 1\nBad records: 1\nIgnored records: 1");
    person.screenshot("import");

    // No field here looks like a title, so the window asks. After No the columns go by number, and
    // none is proposed for the user.
    write("users.csv", "cy,one\ndan,two\n");
    person.press("Start Import");
    person.answer("Titles", "No");
    person.await("Import users from CSV");
    EXPECT_EQ(person.value("User/Use CSV column"), "");
    person.press("Cancel");
}

TEST_F(Tools, BlockedAddressesAreListedAndReleased) {
    open(showBlockedAntiHammeringIPs);
    EXPECT_FALSE(person.isEnabled("Download"));
    // Failures are recorded until the call reports true, so the test doesn't depend on how many
    // the settings allow.
    for (const auto* address : {"192.0.2.1", "192.0.2.2"})
        while (!server.getContext().antiHammering.recordFailure(IPAddress(address))) continue;
    person.press("Refresh");
    person.screenshot("blocked");
    EXPECT_TRUE(person.isEnabled("Download"));
    // Without a selection Unblock asks for one and releases nothing.
    person.press("Unblock");
    person.answer("Select item", "OK");
    person.select("IP addresses", {0});
    person.press("Unblock");
    EXPECT_THAT(person.rows("IP addresses"), ElementsAre(StartsWith("192.0.2.2|")));
}

TEST_F(Tools, OpenAccountsAreListedWithTheirHolders) {
    // Both handles must live until the window has been read: the account counts as open twice, yet
    // takes a single row.
    const auto first = accounts.openAccount("test", "ann", "example.org", false),
               second = accounts.openAccount("test", "ann", "example.org", false);
    open(showLoggedInUsers);
    EXPECT_THAT(person.rows("Users"), ElementsAre("ann|example.org|2"));
    person.screenshot("logged in");
}

}  // namespace
}  // namespace ovx
