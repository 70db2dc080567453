#include "loader/ovx_loader.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <functional>
#include <thread>

#include "core/text/strings.h"
#include "net/tcp_socket.h"
#include "platform/files.h"
#include "testing/test_folder.h"
#include "testing/test_waiting.h"
namespace ovx {
namespace {
using std::chrono::milliseconds, std::chrono::seconds;

// A main program that does nothing and never ends by itself. The test speaks on the link in its place.
struct ProgramFolder : TestFolder {
    ProgramFolder() {
        std::filesystem::current_path(platform::nativePath(path()));
        (void)platform::replaceFile("silent", "#!/bin/sh\necho \"$1\" >> started\nexec sleep 1000\n");
        std::filesystem::permissions("silent", std::filesystem::perms::owner_all);
    }
    ~ProgramFolder() { std::filesystem::current_path("/"); }
};

struct OVXLoaderTest : testing::Test {
    ~OVXLoaderTest() override { stop.set(); }
    static std::vector<std::string> starts() { return splitString(platform::readFile("started").value_or(""), '\n'); }
    static std::string linkName() {
        std::string_view name;
        const std::string first = starts().at(0);
        EXPECT_TRUE(extractBetween(first, '[', ']', name));
        return std::string(name);
    }

    ProgramFolder folder;  // before anything runs in it
    platform::WakeUp stop, reload;
    StartUpLog log{"Loader"};
    OVXLoader loader{"silent", false, log,
                     OVXLoader::Limits{.startGrace = seconds(30),
                                       .stopGrace = milliseconds(20),
                                       .probePeriod = milliseconds(20),
                                       .shortLife = milliseconds(0)}};
    std::jthread thread{[this] { loader.run(stop, reload); }};
};

TEST_F(OVXLoaderTest, StartsASilentProgramAnewOnlyWhenItsPortsAreSilentToo) {
    ASSERT_TRUE(waitUntil([] { return starts().size() == 1; }));
    LoaderLink link(linkName());
    EXPECT_TRUE(link.isAlive.acquire(seconds(1)));
    TCPSocket port;
    ASSERT_TRUE(port.listenOn(0, IPAddress("127.0.0.1")));
    SignOfLife sign{{{"smtp", "127.0.0.1", port.getLocalPort()}}};
    ASSERT_EQ(SignOfLife::parse(sign.text()), sign);
    // It served POP3 as well, until somebody switched that off.
    TCPSocket switchedOff;
    ASSERT_TRUE(switchedOff.listenOn(0, IPAddress("127.0.0.1")));
    SignOfLife former = sign;
    former.ports.push_back({"pop3", "127.0.0.1", switchedOff.getLocalPort()});
    switchedOff.close();
    ASSERT_TRUE(link.signs.write(former.text() + "\n" + sign.text()));

    for (int probes = 0; probes < 3;) {
        TCPSocket probe;
        ASSERT_TRUE(waitUntil([&] { return port.accept(probe); }));
        probes += probe.send("220 ready\r\n");
    }
    EXPECT_EQ(starts().size(), 1u);

    port.close();
    ASSERT_TRUE(waitUntil([] { return starts().size() == 2; }));
    EXPECT_EQ(starts()[0], starts()[1]);

    ASSERT_TRUE(link.close.acquire(seconds(1)));
    ASSERT_TRUE(link.signs.write(""));
    thread.join();
    EXPECT_FALSE(link.beAlive.isHeldBySomebody());
}

TEST_F(OVXLoaderTest, StartsALivingProgramAnewWhenAPortThatAnsweredDoesSoNoMore) {
    ASSERT_TRUE(waitUntil([] { return starts().size() == 1; }));
    LoaderLink link(linkName());
    EXPECT_TRUE(link.isAlive.acquire(seconds(1)));
    TCPSocket pop3, smtp;
    ASSERT_TRUE(pop3.listenOn(0, IPAddress("127.0.0.1")) && smtp.listenOn(0, IPAddress("127.0.0.1")));
    const SignOfLife sign{{{"imap4", "127.0.0.1", 1},  // never answers
                           {"pop3", "127.0.0.1", pop3.getLocalPort()},
                           {"smtp", "127.0.0.1", smtp.getLocalPort()}}};
    int probes = 0;
    const auto live = [&] {
        (void)link.signs.write(sign.text());
        TCPSocket probe;
        if (pop3.accept(probe)) probes += probe.send("+OK\r\n");
        if (smtp.accept(probe)) (void)probe.send("220 ready\r\n");
    };
    EXPECT_TRUE(waitUntil([&] { return live(), probes >= 3; }));
    const std::size_t before = starts().size();
    pop3.close();
    EXPECT_TRUE(waitUntil([&] { return live(), starts().size() > before; }));
}

}  // namespace
}  // namespace ovx
