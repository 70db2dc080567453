// What a mail program waits for when it opens a mailbox, reads all of it and searches it, each beside the plain work on
// the same files in the same run.
#include <benchmark/benchmark.h>

#include <array>
#include <cstdlib>
#include <map>
#include <thread>

#include "testing/access/test_imap4.h"
#include "testing/net/connected_pair.h"
namespace ovx {
namespace {

constexpr std::string_view rareWord = "Xylophone";

// The number goes into the recipient, the subject and the Message-ID, so that no two messages are
// alike. The size is a minimum: the header is always complete, and the last line may go beyond it.
std::string mailText(std::uint32_t number, std::size_t size) {
    const std::string n = std::to_string(number);
    std::string text =
        "Received: from a ([10.0.0.1]) by b with ESMTP; Fri, 05 Jan 2024 09:08:07 +0100\r\nFrom: \"Doe, John\" "
        "<john@example.com>\r\nTo: ann@example.com, b" +
        n + "@example.com\r\nSubject: The subject of message " + n +
        "\r\nDate: Fri, 05 Jan 2024 09:08:07 +0100\r\nMessage-ID: <" + n +
        "@example.com>\r\nMIME-Version: 1.0\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n";
    while (text.size() < size) text += "Some words of a letter that somebody wrote, and the next line of it too.\r\n";
    return text;
}

// Made at the first call and shared by all benchmarks, so what the server remembers of a mailbox
// outlasts a single benchmark.
TestIMAP4& server() {
    static TestIMAP4 one;
    return one;
}

// An account of its own for each kind of mailbox, made once.
struct Mailbox {
    std::string user, folder;
    std::vector<std::string> files;

    // Writes the messages straight into the folder of the inbox instead of delivering them. The
    // file names carry the UIDs from 1 to count without a gap and the flag for a message already
    // seen. The name of the user is made of both numbers, such as "u10000x2000", so mailboxes of
    // different kinds never share an account.
    Mailbox(std::uint32_t count, std::size_t size) : user("u" + std::to_string(count) + "x" + std::to_string(size)) {
        server().user(user, "example.com");
        server().load();
        (void)server().open(user)->viewDirectoryListing("BENCH");
        folder = server().file("example.com\\" + user + "\\Inbox\\");
        for (std::uint32_t uid = 1; uid <= count; ++uid) {
            files.push_back(folder + MessageFileName{uid, {MailFlags::seen}, MessageFileName::makeSuffix(uid)}.text());
            std::string text = mailText(uid, size);
            // Just one message gets the rare word, number 5000 of 10,000. The search benchmark
            // expects exactly this number.
            if (uid == count / 2) text.append(rareWord).append("\r\n");
            platform::File file(files.back(), platform::File::Open::createNew);
            (void)file.write(text);
        }
    }
    // A mailbox is made when it is first asked for and then kept for the rest of the run. The
    // references handed out stay valid, because a std::map doesn't move its elements when others
    // are added.
    static const Mailbox& of(std::int64_t count, std::size_t size = 2000) {
        static std::map<std::pair<std::int64_t, std::size_t>, Mailbox> all;
        const auto known = all.find({count, size});
        return known != all.end()
                   ? known->second
                   : all.emplace(std::pair(count, size), Mailbox(std::uint32_t(count), size)).first->second;
    }
};
constexpr std::int64_t bodies = 10000;
// With 10,000 messages this makes about 200 MB of bodies.
constexpr std::size_t bodySize = 20000;

// Reads until the answer with the tag "t" has come; answers how many bytes there were.
std::size_t ask(TCPSocket& client, std::string_view command) {
    // Static, to keep 256 KB off the stack. All calls share it, so only one thread at a time may
    // ask.
    static std::array<char, 262144> buffer;
    (void)client.send("t " + std::string(command) + "\r\n");
    std::size_t total = 0;
    std::string end;
    // Only "OK" ends the loop. After a refusal it would wait for more, until receive gives up and
    // the answer is 0, which most callers report as an error.
    while (!(end.ends_with("\r\n") && end.find("\nt OK ") != end.npos)) {
        const auto got = client.receive(buffer, std::chrono::seconds(60));
        if (!got || *got == 0) return 0;
        total += *got;
        // Only the last 100 bytes of each block are looked at, and 200 are kept in all. That is
        // enough to recognize a closing line that is spread over two blocks, without searching
        // megabytes again and again.
        end.append(buffer.data() + *got - std::min<std::size_t>(*got, 100), std::min<std::size_t>(*got, 100));
        end.erase(0, end.size() - std::min<std::size_t>(end.size(), 200));
    }
    return total;
}

void plainRead(benchmark::State& state) {
    const Mailbox& mailbox = Mailbox::of(state.range(0));
    // The headers made by mailText are far shorter than 4096 bytes, so one read for each file
    // covers them.
    std::array<char, 4096> start;
    for (auto _ : state)
        for (const std::string& name : mailbox.files) {
            platform::File file(name, platform::File::Open::read);
            benchmark::DoNotOptimize(file.read(start.data(), start.size()));
        }
}

void list(benchmark::State& state) {
    const Mailbox& mailbox = Mailbox::of(state.range(0));
    constexpr std::string_view fetch = "FETCH 1:* (FLAGS UID INTERNALDATE RFC822.SIZE ENVELOPE)";
    for (auto _ : state) {
        // Connecting and logging in are left out of the time. Every iteration has a connection of
        // its own, so the mailbox is selected afresh each time.
        state.PauseTiming();
        IMAP4Dialogue client = server().connect(mailbox.user);
        state.ResumeTiming();
        const auto start = platform::steadyNow();
        (void)ask(*client.socket, "SELECT Inbox");
        // Set anew in each iteration, so the value shown is that of the last one.
        state.counters["SELECT, ms"] = double((platform::steadyNow() - start).count());
        if (ask(*client.socket, fetch) == 0) state.SkipWithError("no answer");
    }
}

// Both ask what is remembered of each message.
void askAgain(benchmark::State& state, std::string_view command) {
    // The command is sent once before the loop, untimed, so that the loop measures only repeated
    // questions.
    IMAP4Dialogue client = server().connect(Mailbox::of(10000).user, "Inbox");
    (void)ask(*client.socket, command);
    for (auto _ : state)
        if (ask(*client.socket, command) == 0) state.SkipWithError("no answer");
}

void plainSend(benchmark::State& state) {
    const Mailbox& mailbox = Mailbox::of(bodies, bodySize);
    std::array<char, 65536> buffer;
    std::int64_t total = 0;
    for (auto _ : state) {
        ConnectedPair<TCPSocket> pair;
        // The files are sent from a second thread because the socket holds only a limited amount:
        // a single thread would block in send with nobody reading.
        std::thread server([&] {
            std::array<char, 65536> piece;
            for (const std::string& name : mailbox.files) {
                platform::File file(name, platform::File::Open::read);
                while (const std::size_t n = file.read(piece.data(), piece.size()).value_or(0))
                    (void)pair.server.send({piece.data(), n});
            }
            // Closing the connection is what ends the loop of the reading side. Only after that
            // loop is the thread joined.
            pair.server.close();
        });
        while (const auto got = pair.client.receive(buffer, std::chrono::seconds(60))) total += std::int64_t(*got);
        server.join();
    }
    state.SetBytesProcessed(total);
}
// PEEK leaves the flags of the messages alone, so every iteration asks for the same thing. The
// bytes counted include the protocol text around the bodies.
void fetchBodies(benchmark::State& state) {
    IMAP4Dialogue client = server().connect(Mailbox::of(bodies, bodySize).user, "Inbox");
    std::size_t total = 0;
    for (auto _ : state) total += ask(*client.socket, "FETCH 1:* (BODY.PEEK[])");
    state.SetBytesProcessed(std::int64_t(total));
}

// With -l grep leaves a file at its first hit. It exits with 0 only if something was found, so a
// missing word shows as an error.
void grep(benchmark::State& state) {
    const Mailbox& mailbox = Mailbox::of(bodies, bodySize);
    const std::string command =
        "grep -rl " + std::string(rareWord) + " '" + platform::nativePath(mailbox.folder) + "' > /dev/null";
    for (auto _ : state)
        if (std::system(command.c_str()) != 0) state.SkipWithError("not found");
}
// The answer must name the one message with the rare word, "* SEARCH 5000". Since the UIDs have no
// gaps, the position in the mailbox is the same number as the UID.
void search(benchmark::State& state) {
    IMAP4Dialogue client = server().connect(Mailbox::of(bodies, bodySize).user, "Inbox");
    for (auto _ : state)
        if (client.ask("SEARCH BODY " + std::string(rareWord)).front() != "* SEARCH " + std::to_string(bodies / 2))
            state.SkipWithError("not found");
}

// clang-format off
BENCHMARK(plainRead)->Name("plain read of the headers of")->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond)->UseRealTime();
// Has to be registered before the next line and runs only once: a second iteration would find the
// mailbox already known to the server. The plain read before it touches only the files.
BENCHMARK(list)->Name("SELECT and FETCH of the list for the first time of")->Arg(10000)->Arg(100000)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(list)->Name("SELECT and FETCH of the list once more of")->Arg(10000)->Arg(100000)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(askAgain, fetch, "FETCH 1:* ENVELOPE")->Name("FETCH of 10,000 envelopes once more")->Unit(benchmark::kMillisecond)->UseRealTime();
// Among the numbers up to 10,000 only 4711 itself contains these digits, so there is a single hit.
BENCHMARK_CAPTURE(askAgain, search, "SEARCH SUBJECT 4711")->Name("SEARCH in 10,000 subjects once more")->Unit(benchmark::kMillisecond)->UseRealTime();
// Real time is used because much of the work is done by other threads, which the CPU time of the
// measuring thread would not show.
BENCHMARK(plainSend)->Name("plain program sends 10,000 files")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(fetchBodies)->Name("FETCH of 10,000 bodies")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(grep)->Name("grep for a word in 10,000 bodies")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(search)->Name("SEARCH for a word in 10,000 bodies")->Unit(benchmark::kMillisecond)->UseRealTime();
// clang-format on

}  // namespace
}  // namespace ovx

BENCHMARK_MAIN();
