// What it costs to relay mail to a server on this machine, from the moment that the sorter takes it, beside the rate at
// which as many threads make, flush and rename as many files on the same disk in the same run; and to start with a long
// queue, beside reading its files alone. What grows with the queue and with a mail is shown in two sizes, a factor of
// ten apart: a post to many domains, and the way of a new mail past a backlog for the same relay.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <ctime>
#include <thread>

#include "delivery/outgoing/out_mail_send.h"
#include "testing/delivery/test_delivery.h"
#include "testing/net/smtp_test_server.h"

namespace ovx {
namespace {

// A multiple of both thread counts used below: 8 threads make 256 mails each, 64 threads make 32.
constexpr int mailsPerRound = 2048;
const std::string line(70, 'x');

// So many mails that have waited for an hour.
void makeBacklog(const std::string& folder, int count, std::string_view lastAttempt) {
    (void)platform::makeFolder(folder);
    SettingsFileIni status(true);
    status.setValue("queueentrytime", lastAttempt);
    status.setValue("lastsendattempttime", lastAttempt);
    status.setValue("from", "ann@a.com");
    SettingsFileIni* waiting = status.addSection("notsentto")->addSection("-");
    waiting->setValue("address", "x@far.org");
    waiting->setValue("reason", "Unreachable.");
    // All the mails share this one text; only the number at the start of the file name tells them
    // apart.
    const std::string text = status.text();
    for (int i = 0; i < count; ++i) {
        // Each mail is a pair of files: 0_…_1.ini holds its state and 0_…_1.ini.txt the mail
        // itself.
        const std::string name = folder + std::to_string(i) + "_" + std::string(lastAttempt) + "_1.ini";
        (void)platform::File(name, platform::File::Open::createNew).write(text);
        (void)platform::File(name + ".txt", platform::File::Open::createNew).write("Subject: s\r\n\r\n");
    }
}

// A whole way for mail within one process: the sorter hands it to outMail, which relays it to
// nextHop. The constructor can add a backlog, a route for each of many domains, and a port that
// stands for silent hosts.
struct Server : TestAccounts {
    explicit Server(int backlog = 0, int domains = 0, std::uint16_t silentPort = 0) {
        (void)platform::makeFolder(config());
        (void)platform::makeFolder(config() + "logs");
        change([](MailServerSettings& settings) { settings.useMailLoopProtection = false; });
        load();
        OutMailSettings settings;
        settings.enabled = true;
        settings.maxQueueSize = 1'000'000;
        settings.route.method.value = OutgoingRoute::toRelay;
        settings.route.relayHost = "127.0.0.1";
        settings.route.relayPort = nextHop.port();
        settings.queueLifeMins = 10'000;
        for (int i = 0; i < domains; ++i) {
            StaticRoute route;
            route.domain = domainOf(i);
            route.route = settings.route;
            route.route.relayHost = "127.1." + std::to_string(i / 250) + "." + std::to_string(i % 250 + 1);
            // The odd domains get the silent port, so half of an even number of them: 25 of 50.
            if (silentPort != 0 && i % 2 != 0) route.route.relayPort = silentPort;
            (void)settings.staticRoutes.add(route);
        }
        if (backlog > 0) {
            settings.maxOutboundConnections = 4;  // more would use up the ports of this machine
            // The files have to be there before outMail.init() looks for its queue.
            makeBacklog(config() + "outmail\\", backlog,
                        DateTime::fromFileTime(platform::now() - 3600 * platform::FileTime(1'000'000'000)).toText());
        }
        outMail.setBaseFolder(config());
        outMail.applySettings(settings);
        sorter.setBaseFolder(config());
        for (Service* service : {static_cast<Service*>(&outMail), static_cast<Service*>(&sorter)})
            service->applyLogSettings(64, 10'000, LogFile::Level::normal, 0);
        (void)outMail.init();
        (void)sorter.init();
    }
    // Used for the routes and for the recipients of makePost(), so that the two match.
    static std::string domainOf(int i) { return "d" + std::to_string(i) + ".org"; }
    std::string config() const { return emails.folder() / "config\\"; }
    // Every mail is where it belongs.
    bool isQuiet() const { return listAcceptedMails(config()).empty() && outMail.queuedCount() == 0; }

    // Listens on all addresses, and so answers for each 127.1.x.y of the routes as well.
    SMTPTestServer nextHop{"0.0.0.0"};
    OutMail outMail{systems, makeOutMailSend};
    NoFilters filters;
    // Comes after outMail and the filters, to which it is given references, and is destroyed
    // before them.
    Sorter sorter{systems, outMail, filters, filters};
};

// Each of the threads does its share of the work.
template <class Work>
void share(int threads, Work&& work) {
    // Thread t takes each threads-th number from t on: of 8 threads, number 3 does 3, 11, 19 and
    // so on up to 2043. It returns when all of them are done.
    std::vector<std::thread> all;
    for (int t = 0; t < threads; ++t)
        all.emplace_back([&, t] {
            for (int i = t; i < mailsPerRound; i += threads) work(i);
        });
    for (std::thread& thread : all) thread.join();
}
// Turns the time into mails a second, 2,048 for each pass.
void report(benchmark::State& state) { state.SetItemsProcessed(state.iterations() * mailsPerRound); }

EmailPtr makeMail(const std::string& recipient) {
    EmailPtr mail = createEmail(false, IPAddress("127.0.0.1"));
    bool isWhole =
        mail && mail->appendLine("From: <eve@far.org>") && mail->appendLine("Subject: Hello") && mail->appendLine("");
    // 50 lines of 70 characters and a line end make 3,600 bytes, the size of the files in
    // makeFlushAndRename(). The loop stops at the first line that is refused, and the caller then
    // gets nullptr.
    for (int i = 0; isWhole && i < 50; ++i) isWhole = mail->appendLine(line);
    if (!isWhole || !mail->finishData()) return nullptr;
    mail->setEnvelopeSender(EmailAddress("eve@far.org"));
    (void)mail->addRecipient(EmailAddress(recipient), 1, false);
    return mail;
}

void makeFlushAndRename(benchmark::State& state) {
    const TestFolder folder;
    const std::string text(50 * (line.size() + 2), 'x');
    std::atomic<int> number = 0;
    for (auto _ : state)
        share(int(state.range(0)), [&](int) {
            // The atomic counter gives each file a new name, whichever thread makes it.
            const std::string name = folder / std::to_string(++number);
            platform::File file(name, platform::File::Open::createNew);
            // The steps depend on each other: a file is renamed only once its text is written and
            // flushed.
            benchmark::DoNotOptimize(file.write(text) && file.flush() && platform::renameOver(name, name + ".txt"));
        });
    report(state);
}

void relay(benchmark::State& state) {
    // Started once, outside the loop, so its start is not part of the time.
    Server server;
    for (auto _ : state) {
        // A pass is over only when the queues are empty again, not when the sorter has taken the
        // last mail; the wait below belongs to the time.
        share(int(state.range(0)), [&](int i) {
            if (!server.sorter.addEmail("BENCH", false, makeMail("user" + std::to_string(i) + "@far.org")))
                state.SkipWithError("refused");
        });
        while (!server.isQuiet()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    report(state);
}

// --- A long queue ---

constexpr int queued = 100'000;

struct LongQueue {
    // The folder is a member and so exists before this body runs. The last attempt is dated now,
    // unlike that of the backlog in Server, which is an hour old.
    LongQueue() { makeBacklog(folder / "outmail\\", queued, DateTime::now().toText()); }
    TestFolder folder;
};
// Made once for both benchmarks; each calls it before its loop, so that writing 200,000 files is
// not timed.
LongQueue& longQueue() {
    static LongQueue queue;
    return queue;
}

void readQueueFiles(benchmark::State& state) {
    const std::string folder = longQueue().folder / "outmail\\";
    for (auto _ : state) {
        const auto names = platform::listNames(folder).value();
        // The mails themselves end in .ini.txt and are left out, so 100,000 files are read.
        for (const std::string& name : names)
            if (name.ends_with(".ini")) benchmark::DoNotOptimize(platform::readFile(folder + name));
    }
}
void startWithLongQueue(benchmark::State& state) {
    const std::string folder = longQueue().folder.path();
    for (auto _ : state) {
        // Made anew in each pass, so that each start has to find the queue on the disk.
        TestSystems systems;
        OutMail outMail(systems, makeOutMailSend);
        outMail.setBaseFolder(folder);
        OutMailSettings settings;
        settings.enabled = true;
        outMail.applySettings(settings);
        (void)outMail.init();
        // A start that missed some mails would look faster than it is, so the count has to match.
        if (outMail.queuedCount() != unsigned(queued)) return state.SkipWithError("not all found");
        const std::clock_t before = std::clock();
        // The two seconds of waiting are kept out of the time for the start; they only feed the
        // counter, which shows what a waiting queue costs the whole process.
        state.PauseTiming();
        std::this_thread::sleep_for(std::chrono::seconds(2));
        state.counters["cpu_ms_in_2s_of_waiting"] = double(std::clock() - before) * 1000 / CLOCKS_PER_SEC;
        outMail.deinit();
        state.ResumeTiming();
    }
}

// --- Two sizes

EmailPtr makePost(int domains) {
    // makeMail() brings the first recipient, so the loop starts at 1; the result is one mail with
    // a recipient in each domain.
    EmailPtr mail = makeMail("x@" + Server::domainOf(0));
    for (int i = 1; i < domains; ++i)
        (void)mail->addRecipient(EmailAddress("x@" + Server::domainOf(i)), std::size_t(domains), false);
    return mail;
}
void postToDomains(benchmark::State& state) {
    const int domains = int(state.range(0));
    // Has a route for each domain, so that one post has to go to as many hosts.
    Server server(0, domains);
    for (auto _ : state) {
        if (server.outMail.addToQueue(*makePost(domains)) != OutMail::Queued::yes) state.SkipWithError("refused");
        while (!server.isQuiet()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}
// Half of the hosts take the call and say nothing. Until the others have the mail.
void postPastSilentHosts(benchmark::State& state) {
    const int domains = int(state.range(0));
    // Listens but never accepts: the system completes the connection, and the sender waits for a
    // greeting that does not come.
    TCPSocket silent;
    if (!silent.listenOn(0, IPAddress("0.0.0.0"))) return state.SkipWithError("no port");
    for (auto _ : state) {
        Server server(0, domains, silent.getLocalPort());
        if (server.outMail.addToQueue(*makePost(domains)) != OutMail::Queued::yes) state.SkipWithError("refused");
        // Only the even domains lead to nextHop, so with 50 domains it waits for 25 mails; to wait
        // for an empty queue would mean to wait for the silent hosts too.
        for (int served = 0; served < domains / 2; served += int(server.nextHop.takeMails().size()))
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}
// From one who has nothing else there, while the backlog goes out by the same relay.
void newMailPastBacklog(benchmark::State& state) {
    Server server(int(state.range(0)));
    int number = 0;
    for (auto _ : state) {
        const std::string recipient = "new" + std::to_string(++number) + "@far.org";
        if (server.outMail.addToQueue(*makeMail(recipient)) != OutMail::Queued::yes) state.SkipWithError("refused");
        // The queue does not get empty here, so the end is told by the recipient's own command at
        // the relay. His number is new in each pass, so an earlier command cannot be taken for it.
        const std::string command = "RCPT TO:<" + recipient + ">";
        while (std::ranges::count(server.nextHop.takeCommands(), command) == 0)
            std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
    // Without a backlog at the end, the last mails had nothing to pass, and the result would say
    // nothing.
    if (server.outMail.queuedCount() == 0) state.SkipWithError("the backlog has gone");
}

// The argument is the number of threads, the same here as for relay(), so that the two rates can
// be compared. Real time counts, as the work is done by other threads and the disk.
BENCHMARK(makeFlushAndRename)->Arg(8)->Arg(64)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(relay)->Arg(8)->Arg(64)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(postToDomains)->Arg(50)->Arg(500)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(postPastSilentHosts)->Arg(50)->Arg(500)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);
// The count of passes is fixed because the backlog shrinks while they run.
BENCHMARK(newMailPastBacklog)->Arg(10'000)->Arg(100'000)->Iterations(50)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(readQueueFiles)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(startWithLongQueue)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace ovx

BENCHMARK_MAIN();
