// What it costs to collect mail from a mailbox on this machine, from the trigger to the last file in the mailbox,
// beside a plain client that fetches the same and makes, flushes and renames a file for each; and to look at a mailbox
// of kept messages, beside that client's LIST and UIDL and one reading of the history.
#include <benchmark/benchmark.h>

#include <thread>

#include "records/retrieval/pop3_retr_server_state.h"
#include "records/retrieval/pop3_retr_user.h"
#include "retrieval/pop3_retr.h"
#include "seconds_for.h"
#include "smtp/smtp.h"
#include "testing/delivery/test_delivery.h"
#include "testing/net/pop3_test_server.h"

namespace ovx {
namespace {

// Starts a retrieval service and a sorter against a POP3 test server in the same process and times
// them beside a client that uses a bare socket. A fetch goes from the trigger through the
// retrieval queue into the spool, and the sorter takes it from there to ann's mailbox. The
// benchmarks fill the remote mailbox outside the measured time, and look into ann's inbox
// afterwards, so that a run which lost or repeated mail reports an error instead of a rate.
struct Server : TestDelivery {
    Server() {
        change([](MailServerSettings& settings) { settings.useMailLoopProtection = false; });
        POP3RetrSettings settings;
        settings.enabled = true;
        // The triggers here all come from one address, so its own limit is raised to the limit for
        // the whole day.
        settings.maxTriggersPerDayPerIP = settings.maxTriggersPerDay;
        retrievals.applySettings(settings);
        for (Service* service : std::initializer_list<Service*>{&sorter, &retrievals}) {
            service->setBaseFolder(config());
            service->applyLogSettings(0, 10'000, LogFile::Level::normal, 0);
            (void)service->init();
        }
        mailbox.host = "127.0.0.1";
        mailbox.port = remote.port();
    }
    void fetch() {
        POP3RetrUser list;
        (void)list.addConnection(mailbox);
        (void)retrievals.triggerUserRetrievals({}, EmailAddress("ann@a.com"), list);
        // The queue is looked at before the spool because mail moves from the one to the other. In
        // the opposite order, a mail handed over between the two looks would be missed and the
        // clock would stop early.
        while (retrievals.queuedCount() > 0 || !listSpool().empty())
            std::this_thread::sleep_for(std::chrono::microseconds(500));
    }

    POP3TestServer remote;
    POP3RetrConnection mailbox;
    NoFilters filters;
    // From here on each member takes references to earlier ones. They are destroyed in reverse
    // order, so the retrievals end before the sorter and the SMTP service that they hand mail to.
    Sorter sorter{systems, outMail, filters, filters};
    SMTP smtp{systems, sorter, outMail.inquiry()};
    POP3Retr retrievals{systems, sorter, smtp, smtp};
};

class PlainClient {
public:
    // Making a client already is a complete look at the mailbox, which is why pollKeptMail only
    // constructs one.
    explicit PlainClient(std::uint16_t port) {
        (void)socket_.connect("127.0.0.1", port);
        hear();
        ask("USER u");
        ask("PASS p");
        askForLines("LIST");
        askForLines("UIDL");
    }
    // Runs inside the measured time, as the client is local to the timed lambda. In POP3 the
    // server removes the messages marked by DELE only after QUIT.
    ~PlainClient() { ask("QUIT"); }
    void ask(const std::string& command) {
        (void)socket_.send(command + "\r\n");
        hear();
    }
    std::string askForLines(const std::string& command) {
        std::string text;
        // The call of ask takes the status line, so the loop sees only the lines after it. It ends
        // at the lone dot, or when nothing more can be received.
        for (ask(command); hear() && line_ != ".";) text.append(line_).append("\r\n");
        return text;
    }

private:
    bool hear() { return socket_.receiveLine(line_, 1024, std::chrono::minutes(1)); }
    TCPCommand socket_;
    std::string line_;
};

std::string textOf10KB() {
    std::string text = "From: <eve@far.org>\r\nSubject: Hello\r\n\r\n";
    while (text.size() < 10240) text += std::string(70, 'x') + "\r\n";
    return text;
}
double secondsToCollect(Server& server, int count) {
    for (int i = 0; i < count; ++i) server.remote.add("id" + std::to_string(i), textOf10KB());
    return secondsFor(1, [&] { server.fetch(); });
}

void collect(benchmark::State& state) {
    constexpr int count = 2000;
    double plain = 0, own = 0;
    for (auto _ : state) {
        Server server;
        // The plain client deletes all it fetches, so secondsToCollect can add the same ids again
        // to an empty mailbox.
        for (int i = 0; i < count; ++i) server.remote.add("id" + std::to_string(i), textOf10KB());
        plain += secondsFor(1, [&] {
            PlainClient client(server.remote.port());
            for (int i = 1; i <= count; ++i) {
                const std::string number = std::to_string(i), name = server.emails.folder() / number;
                platform::File file(name, platform::File::Open::createNew);
                benchmark::DoNotOptimize(file.write(client.askForLines("RETR " + number)) && file.flush() &&
                                         platform::renameOver(name, name + ".txt"));
                client.ask("DELE " + number);
            }
        });
        own += secondsToCollect(server, count);
        if (server.inbox("ann").size() != count) return state.SkipWithError("not all arrived");
    }
    state.counters["mails_per_second"] = double(state.iterations()) * count / own;
    // A quotient of times for the same mail: 2 s for the plain client and 4 s for the service give
    // 0.5, half the plain rate.
    state.counters["share_of_plain_rate"] = plain / own;
}

// Somebody moves in. Ten times the mail should take ten times as long.
void moveIn(benchmark::State& state) {
    const bool isKept = state.range(0) != 0;
    double few = 0, many = 0;
    for (auto _ : state) {
        // Each size gets a new Server, so neither the history nor the mailbox of the small run
        // weighs on the large one. A growth of 10 in the end means that the time rose just as the
        // count did.
        for (const auto& [count, seconds] : {std::pair(1000, &few), std::pair(10'000, &many)}) {
            Server server;
            server.mailbox.useLeaveCopyOnServer = isKept;
            server.mailbox.useDeleteAfterCount = false;
            *seconds += secondsToCollect(server, count);
            if (server.inbox("ann").size() != std::size_t(count)) return state.SkipWithError("not all arrived");
        }
    }
    state.counters["seconds_for_10000"] = many / double(state.iterations());
    state.counters["growth"] = many / few;
}

void pollKeptMail(benchmark::State& state) {
    Server server;
    server.mailbox.useLeaveCopyOnServer = true;
    server.mailbox.useDeleteAfterCount = false;
    POP3RetrServerState history;
    for (int i = 0; i < 20000; ++i) {
        const std::string id = std::to_string(1700000000 + i) + ".M" + std::to_string(i * 7919) + ".mail.example";
        server.remote.add(id, "\r\n");
        // Every message on the server is also put into the history, so the service has to compare
        // 20,000 ids and then fetch nothing. The body can be a mere line end for that reason.
        history.markDownloaded(id, DateTime::now());
    }
    const auto account = server.accounts.openAccount("BENCH", "ann", "a.com", false);
    if (!account || !(*account)->savePop3RetrServerState(server.mailbox, history))
        return state.SkipWithError("no history");
    double plain = 0, own = 0;
    for (auto _ : state) {
        plain += secondsFor(1, [&] {
            const PlainClient client(server.remote.port());
            SettingsFileIni file(true);
            (void)file.load(POP3RetrServerState::statePath(server.file("a.com\\ann\\@@@pop3retr"), server.mailbox));
            // The file holds a section for each id, so equal counts show that the plain side
            // really read the whole history.
            if (file.getSectionCount() != history.size()) state.SkipWithError("not read");
        });
        own += secondsFor(1, [&] { server.fetch(); });
    }
    if (!server.inbox("ann").empty()) return state.SkipWithError("fetched again");
    state.counters["ms_per_poll"] = own * 1000 / double(state.iterations());
    state.counters["times_plain"] = own / plain;
}

// Real time counts because the work is done on other threads while this one mostly sleeps; its own
// processor time would leave that out.
BENCHMARK(collect)->Iterations(3)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(moveIn)->ArgName("kept")->Arg(0)->Arg(1)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(pollKeptMail)->Iterations(20)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace ovx

BENCHMARK_MAIN();
