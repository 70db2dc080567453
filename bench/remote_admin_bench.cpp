// Remote Admin on a kept connection: its replies beside the web server core's bare envelope, the status while the
// server is busy, what a log's content costs in memory, and a million blocked addresses beside a tenth of them.
#include <malloc.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <thread>

#include "admin_browser.h"
#include "core/files/folders.h"
#include "core/text/strings.h"
#include "remoteadmin/ra_server.h"
#include "seconds_for.h"
#include "testing/test_folder.h"
using namespace ovx;
using namespace std::chrono_literals;

namespace {

// Sets up a small mail installation in a temporary folder, starts it inside this process and times
// requests to its remote admin over two kept connections. One connection does the work while the
// other asks for the status, so no two threads talk over the same Browser. The measurements run
// one after the other on one system. The last leaves a million blocked addresses and a changed
// allocator setting behind, so a new measurement belongs before it.
void write(const std::string& file, std::string_view text) { std::ofstream(file) << text; }

void measureRates(Browser& browser) {
    constexpr int rounds = 20, requests = 500;  // one takes its turn after the other: the machine may be busy
    const std::string paths[] = {"nothing", "status", "spam"};
    // Holds the shortest time of the rounds for each path, which drops the rounds that other work
    // slowed down. Index 0 is the base of the last column: 0.04 s there and 0.05 s for the status
    // print 0.80.
    double best[3] = {1e9, 1e9, 1e9};
    for (int round = 0; round < rounds; ++round)
        for (int i = 0; i < 3; ++i) best[i] = std::min(best[i], secondsFor(requests, [&] { browser.get(paths[i]); }));
    for (int i = 0; i < 3; ++i)
        std::printf("GET %-8s %8.0f a second, %.2f of the bare reply\n", paths[i].c_str(), requests / best[i],
                    best[0] / best[i]);
}

template <class Work>
void measureStatusDuring(const char* what, Browser& watcher, Work&& work) {
    // Declared before the worker, because the jthread joins in its destructor and may still set
    // this flag until then.
    std::atomic<bool> over{false};
    const std::jthread worker([&] {
        work();
        over = true;
    });
    double longest = 0;
    unsigned asked = 0;
    for (; !over; ++asked) longest = std::max(longest, secondsFor(1, [&] { watcher.get("status"); }));
    std::printf("status during %s: %.1f ms at the longest, of %u\n", what, longest * 1000, asked);
}

double kilobytesOf(std::string_view name) {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with(name)) return textToULong(line.substr(name.size()));
    return 0;
}

void measureLogMemory(Browser& browser) {
    constexpr std::string_view line =
        "Tue, 05 Mar 2024 14:03:09 -> 127.0.0.1 -> Success: Action=[HTTP Request], Details=[GET \\api\\status - "
        "OK]\r\n";
    constexpr int lines = 500000;
    {
        std::ofstream log("config/logs/large.txt");
        for (int i = 0; i < lines; ++i) log << line;
    }
    // Gives free heap pages back to the system first. Otherwise the request could fill pages that
    // already count as resident, and the growth would look too small.
    malloc_trim(0);
    write("/proc/self/clear_refs", "5");  // the peak begins anew
    const double before = kilobytesOf("VmRSS:");
    // Server and browser share this process, so the peak counts both ends of the transfer. The log
    // has 500,000 lines of 106 bytes, 53 million bytes; a peak 106 million bytes above the start
    // prints 2.0.
    browser.get("serverlogs/content?filename=large.txt");
    std::printf("a log's content: %.1f times its size in memory\n",
                (kilobytesOf("VmHWM:") - before) * 1024 / (lines * line.size()));
}

void measureBlockedList(Browser& browser, AntiHammering& antiHammering) {
    // Both lists get their memory fresh from the system; left alone, the allocator would spare the short one that.
    mallopt(M_MMAP_THRESHOLD, 128 * 1024);
    // Lives across the calls of the lambda below: after 100,000 addresses the second call adds
    // only the 900,000 that are missing. The counts must therefore be asked for in rising order.
    std::uint32_t blocked = 0;
    const auto secondsWith = [&](std::uint32_t count) {
        for (; blocked < count; ++blocked) {
            const std::uint8_t bytes[] = {10, std::uint8_t(blocked >> 16), std::uint8_t(blocked >> 8),
                                          std::uint8_t(blocked)};
            antiHammering.recordFailure(IPAddress::fromBytes(IPAddress::Family::v4, bytes));
        }
        const auto once = [&] {
            malloc_trim(0);
            return secondsFor(1, [&] { browser.get("blockedips"); });
        };
        return std::min({once(), once(), once()});
    };
    const double few = secondsWith(100'000), many = secondsWith(1'000'000);
    std::printf("blocked addresses: %.2f s for 100,000, %.2f s for a million, %.1f times as long\n", few, many,
                many / few);
}

}  // namespace

int main() {
    const TestFolder folder;
    // All later paths are relative, those in the settings too, so this has to come before the
    // first of them is used.
    std::filesystem::current_path(platform::nativePath(folder.path()));
    if (!createFolderPath("config\\accounts\\ann\\Inbox") || !createFolderPath("temp")) return 1;
    write("config/mailserver.ini",
          "adminuser=admin\nadminpass=secret\nantihammermaxfailedattempts=1\nusebindips=1\nbindips=127.0.0.1\n");
    write("config/logging.ini", "enabled=0\n");  // a line for each request would hide the difference
    for (const char* service : {"remoteadmin", "smtp", "pop3", "imap4"})
        write("config/" + std::string(service) + ".ini", "enabled=1\nports=0\n");
    write("config/accounts/domains.ini", "{ -\n enabled=1\n domain=example.org\n}\n");
    write("config/accounts/users.ini",
          "{ -\n domain=example.org\n enabled=1\n user=ann\n pass=secret\n ingroup=<Default>\n "
          "dir=config\\accounts\\ann\\\n}\n");
    for (int i = 1; i <= 20000; ++i)
        write("config/accounts/ann/Inbox/" + intToString(i) + "_0_a.txt", std::string(10000, 'x'));

    ThreadPool pool;
    MailSystem system(pool, RAServer::create);
    MailSystem::Errors errors;
    system.setBaseFolder("config\\");
    if (!system.loadSettings(errors) || !system.initServer(errors)) return 1;
    // The settings ask for port 0, which lets the system choose a free one, so the real number is
    // known only after initServer.
    const int port = dynamic_cast<RAServer&>(*system.server().getRemoteAdmin()).listeningPorts().at(0);
    Browser first(port), second(port);

    measureRates(first);
    measureStatusDuring("a backup", second, [&] {
        // The request only starts the backup; the loop then asks until it no longer runs, which
        // keeps the worker busy for the whole of it.
        first.post("backupexport/start", "path=all.ovx&config=true&accounts=true&mails=true&outmail=true");
        while (containsText(first.get("backupexport/status"), "\"running\" : true")) std::this_thread::sleep_for(10ms);
    });
    measureStatusDuring("re-initialising", second, [&] { secondsFor(200, [&] { first.post("reinitialise"); }); });
    measureLogMemory(first);
    measureBlockedList(first, system.server().getContext().antiHammering);
    return platform::fileExists("all.ovx") ? 0 : 1;
}
