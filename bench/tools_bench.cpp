// What the tools cost, each beside a plain tool or an empty server in the same run.
#include <sys/resource.h>

#include <atomic>
#include <cstdio>
#include <thread>

#include "core/files/csv_file.h"
#include "seconds_for.h"
#include "testing/net/dialogue.h"
#include "testing/tools/test_installation.h"
#include "tools/backup_tool.h"
#include "tools/cleanup_tool.h"
#include "tools/user_csv_tool.h"

namespace ovx {
namespace {

// Runs the backup, cleanup and import tools as pool jobs on a test installation and prints their
// times beside those of shell commands, or beside the same import with no other users. The shell
// commands name the same folder as the constant here, relative to the current one, so both sides
// work on the same files. Each step goes through check, whose exception ends the program, and
// later steps build on the files that earlier ones left.
const std::string domainFolder = "config\\accounts\\example.org\\";

void check(bool holds) {
    if (!holds) throw std::runtime_error("the measurement went wrong");
}
double secondsOfCommand(const char* command) {
    return secondsFor(1, [&] { check(std::system(command) == 0); });
}
// Linux gives the peak in KB, and it never falls. The difference of two calls therefore shows only
// what went beyond the earlier peak.
long peakMB() {
    rusage usage{};
    ::getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss / 1024;
}
void report(const char* what, double own, const char* beside, double other) {
    std::printf("%-28s %9.3f   %-22s %9.3f   ratio %.2f\n", what, own, beside, other, own / other);
    std::fflush(stdout);
}

struct Server : TestInstallation {
    // All settings are written before start is called, as the server is to find them there. No
    // users at all is allowed and gives an empty file.
    explicit Server(int users) {
        addUser("first");
        std::string file;
        for (int i = 0; i < users; ++i)
            file +=
                "{ -\ndomain=example.org\nenabled=1\npass=secret\nuser=" + nameOf(i) + "\ndir=" + folderOf(i) + "\n}\n";
        write("config\\accounts\\users.ini", file);
        write("config\\smtp.ini", "enabled=1\nports=0\nbindmethod=2\nbindips=127.0.0.1\n");
        write("config\\mailserver.ini", "primarydomain=example.org\nusemailloopprotection=0\n");
        start();
    }
    static std::string nameOf(int i) { return "user" + std::to_string(i); }
    static std::string folderOf(int i) { return domainFolder + nameOf(i) + "\\"; }
};

constexpr int mailboxes = 100, mailsEach = 1000;

std::size_t countMails() {
    std::size_t sum = 0;
    for (int i = 0; i < mailboxes; ++i) sum += platform::listKinds(Server::folderOf(i) + "Inbox").value().size();
    return sum;
}

// Mails a second that reach their mailboxes while `meanwhile` runs.
double mailRate(Server& server, const std::function<void()>& meanwhile) {
    const int port = server.server.services().smtp.listeningPorts().front();
    // The mailboxes may be full already, so arrivals are counted as the difference from here.
    const std::size_t before = countMails();
    std::atomic<unsigned> sent = 0;
    std::vector<std::jthread> clients;
    for (int c = 0; c < 8; ++c)
        clients.emplace_back([&, c](const std::stop_token& stop) {
            // The eight clients start 13 mailboxes apart, at 0, 13 and so on up to 91, and so
            // rarely write to the same one. Each mail uses a new connection, and `sent` rises only
            // after the server has accepted it.
            for (int i = c * 13; !stop.stop_requested(); ++i, ++sent)
                check(containsText(
                    Dialogue(port).follow("<\n> HELO far.example\n<\n> MAIL FROM:<a@far.example>\n<\n> RCPT TO:<" +
                                          Server::nameOf(i % mailboxes) + "@example.org>\n<\n> DATA\n<\n> Subject: " +
                                          std::to_string(sent) + "\n> \n> text\n> .\n<"),
                    "> .\n< 250"));
        });
    std::size_t arrived = 0;
    const double seconds = secondsFor(1, [&] {
        meanwhile();
        arrived = countMails() - before;
    });
    // Stops and joins the clients, after which `sent` is final. The wait below lets mail still
    // under way arrive, otherwise it would count as an arrival in the next measurement.
    clients.clear();
    while (countMails() < before + sent) std::this_thread::sleep_for(std::chrono::milliseconds(100));
    return double(arrived) / seconds;
}

void backUpAndRestore() {
    Server server(mailboxes);
    const std::string text = "Subject: Hello\r\n\r\n" + std::string(4000, 'x') + "\r\n";
    for (int i = 0; i < mailboxes; ++i) {
        check(createFolderPath(Server::folderOf(i) + "Inbox"));
        for (int n = 1; n <= mailsEach; ++n)
            check(platform::File(Server::folderOf(i) + "Inbox\\" +
                                     MessageFileName{unsigned(n), {1}, MessageFileName::makeSuffix(n)}.text(),
                                 FileOpen::createNew)
                      .write(text));
    }
    const auto tool = makePoolJob<MailServerBackupTool>(server.system);
    const auto backUp = [&] {
        check(tool->startBackup(BackupSections::all(), "backup\\all", true) && server.rowsOf(tool).empty());
    };
    const auto restore = [&] {
        check(tool->startRestore(BackupSections::all(), "backup\\all", true, {}) && server.rowsOf(tool).empty());
    };
    const long memory = peakMB();

    // Brings to disk what the set-up wrote, so that the next timed step does not pay for it. The
    // syncs before the other timed steps do the same.
    secondsOfCommand("sync -f .");
    const double packed = secondsOfCommand("tar -cf backup/all.tar config/accounts/example.org && sync -f .");
    report("backup, s", secondsFor(1, backUp), "tar -c and sync", packed);
    secondsOfCommand("mv config/accounts/example.org aside && sync -f .");
    const double unpacked = secondsOfCommand("tar -xf backup/all.tar && sync -f .");
    // After the first move, `aside` is the original folder itself, so the copy that tar unpacked
    // goes inside it. The restore then finds no folder of the domain, just as tar did.
    secondsOfCommand("mv config/accounts/example.org aside/too && sync -f .");
    report("restore, s", secondsFor(1, restore), "tar -x and sync", unpacked);
    check(countMails() == mailboxes * mailsEach);
    std::printf("more memory for both: %ld MB\n", peakMB() - memory);

    // Three idle seconds give the rate to compare with; the other measurement lasts as long as the
    // backup does.
    const double alone = mailRate(server, [] { std::this_thread::sleep_for(std::chrono::seconds(3)); });
    report("mails/s during a backup", mailRate(server, backUp), "without", alone);
}

double secondsToImport(Server& server) {
    std::string rows = "User,Domain,Password,Group,Enabled\n";
    // The names run from user0x to user99950x. The x makes each one new, and the steps of 50
    // spread them over all of the 100,000 users that may be there.
    for (int i = 0; i < 2000; ++i) rows += "user" + std::to_string(i * 50) + "x,example.org,secret,<Default>,1\n";
    server.write("users.csv", rows);
    const auto csv = std::make_shared<SettingsFileCSV>();
    const auto tool = makePoolJob<ImportUserCSVTool>(server.system);
    double seconds = 0;
    server.edit([&](EditSession& session) {
        // The clock runs only inside the session, so opening and closing that is not counted,
        // whereas the mapping of the columns is.
        seconds = secondsFor(1, [&] {
            check(tool->startImport(session, csv, *mapUserCSVColumns("users.csv", *csv), false) &&
                  server.rowsOf(tool).empty());
        });
    });
    return seconds;
}

void amongManyUsers() {
    constexpr int many = 100'000;
    double besideNone = 0;
    {
        // The block ends this server before the large one is set up.
        Server empty(0);
        besideNone = secondsToImport(empty);
    }
    Server server(many);
    for (int i = 0; i < many; ++i) check(platform::makeFolder(Server::folderOf(i)));
    const auto tool = makePoolJob<AccountToolCleanup>(server.system);
    const double scanned = secondsFor(3, [&] {
        std::vector<MessageId> errors;
        check(tool->startScan(false, errors));
        server.await(*tool);
    });
    // More than the number of users, since the domain's own folder is to be scanned as well; this
    // shows that the scan left out no large part.
    check(tool->getScannedDirCount() > many);
    // Depth 1 below the accounts is the domain and depth 2 its users, which are the folders made
    // above.
    const double found = secondsFor(3, [] { secondsOfCommand("find config/accounts -maxdepth 2 >/dev/null"); });
    report("cleanup scan, s", scanned / 3, "find -maxdepth 2", found / 3);
    report("2,000 rows beside 100,000, s", secondsToImport(server), "beside none", besideNone);
}

}  // namespace
}  // namespace ovx

int main() {
    ovx::backUpAndRestore();
    ovx::amongManyUsers();
}
