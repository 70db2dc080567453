#include "net/tcp_socket.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <thread>

#include "platform/clock.h"
#include "testing/net/connected_pair.h"
#include "testing/net/dns_test_server.h"
namespace ovx {
namespace {
using std::chrono::milliseconds;
using std::chrono::seconds;
constexpr milliseconds never = std::chrono::hours(1);  // only something else than the clock ends such a wait
const IPAddress loopback("127.0.0.1");

TEST(TCPSocket, ListensAcceptsAndTellsBothEnds) {
    for (const std::string host : {"127.0.0.1", "::1"}) {
        TCPSocket listener, client, server;
        EXPECT_FALSE(listener.accept(server));
        EXPECT_EQ(listener.getError(), SocketError::notListening);
        ASSERT_TRUE(listener.listen(0, host));
        EXPECT_FALSE(listener.accept(server));
        EXPECT_EQ(listener.getError(), SocketError::nothingToAccept);
        EXPECT_TRUE(listener.isListening());
        ASSERT_TRUE(client.connect(host, listener.getLocalPort()));
        SocketWait wait;
        wait.add(listener);
        ASSERT_TRUE(wait.wait(never));
        ASSERT_TRUE(listener.accept(server));
        EXPECT_EQ(server.getRemoteIp().toString(), host);
        EXPECT_EQ(server.getLocalIp(), server.getRemoteIp());

        TCPSocket second;  // the port is taken, as is every foreign address
        EXPECT_FALSE(second.listen(listener.getLocalPort(), host));
        EXPECT_EQ(second.getError(), SocketError::bindFailed);
        EXPECT_FALSE(
            client.connect(host, listener.getLocalPort(), {.localHost = host == "::1" ? "2001:db8::1" : "192.0.2.1"}));
        EXPECT_EQ(client.getError(), SocketError::bindFailed);
        const auto port = listener.getLocalPort();
        listener.close();
        EXPECT_FALSE(client.connect(host, port));
        EXPECT_EQ(client.getError(), SocketError::connectFailed);
        EXPECT_TRUE(client.getRemoteIp().isZero());
    }
}

TEST(TCPSocket, AHostIsThereWhileOneOfItsAddressesIs) {
    DNSTestServer dns;
    for (const char* address : {"127.0.0.1", "127.0.0.130"}) dns.addAddress("two.example", address);
    const NameServerInstead instead(dns.address());
    TCPSocket listener, client;
    ASSERT_TRUE(listener.listenOn(0, IPAddress("127.0.0.130")));  // the other one comes first
    EXPECT_TRUE(client.connect("two.example", listener.getLocalPort()));
}

TEST(TCPSocket, APortStaysOpenWhileTheProcessHasNoDescriptorLeft) {
    TCPSocket listener, client, server;
    ASSERT_TRUE(listener.listenOn(0, loopback) && client.connectTo(loopback, listener.getLocalPort()));
    SocketWait wait;
    wait.add(listener);
    ASSERT_TRUE(wait.wait(never));

    rlimit usual{};
    ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &usual), 0);
    const int nextFree = ::dup(listener.descriptor());
    ::close(nextFree);
    const rlimit full{rlim_t(nextFree), usual.rlim_max};
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &full), 0);
    EXPECT_FALSE(listener.accept(server));
    EXPECT_EQ(listener.getError(), SocketError::nothingToAccept);
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &usual), 0);
    EXPECT_TRUE(listener.accept(server));
}

TEST(TCPSocket, ReceivesUntilThePeerCloses) {
    ConnectedPair<TCPSocket> pair;
    std::array<char, 8> bytes;
    EXPECT_EQ(pair.server.receive(bytes, milliseconds(1)), 0u);
    ASSERT_TRUE(pair.client.send("hello"));
    pair.client.shutdownAndClose();
    EXPECT_EQ(pair.server.receive(bytes, never), 5u);
    EXPECT_EQ(pair.server.receive(bytes, never), std::nullopt);
    EXPECT_EQ(pair.server.getError(), SocketError::connectionLost);
    EXPECT_FALSE(pair.server.isConnected());
    EXPECT_EQ(pair.server.getBytesReceived(), 5u);
    EXPECT_FALSE(pair.server.send("x"));
    EXPECT_EQ(pair.server.getError(), SocketError::notConnected);
}

// Cutting a line needs more rights than a test has: the system does it, if it is told to.
TEST(TCPSocket, APeerWhoIsGoneIsFoundWithinThreeMinutes) {
    ConnectedPair<TCPSocket> pair;
    for (const TCPSocket* socket : {&pair.client, &pair.server}) {
        const auto get = [&](int level, int option) {
            int value = 0;
            socklen_t size = sizeof value;
            EXPECT_EQ(::getsockopt(socket->descriptor(), level, option, &value, &size), 0);
            return value;
        };
        EXPECT_TRUE(get(SOL_SOCKET, SO_KEEPALIVE));
        const int untilLastQuestion =
            get(IPPROTO_TCP, TCP_KEEPIDLE) + get(IPPROTO_TCP, TCP_KEEPCNT) * get(IPPROTO_TCP, TCP_KEEPINTVL);
        const int withDataUnderWay = get(IPPROTO_TCP, TCP_USER_TIMEOUT);
        EXPECT_TRUE(untilLastQuestion > 0 && untilLastQuestion < 180) << untilLastQuestion;
        EXPECT_TRUE(withDataUnderWay > 0 && withDataUnderWay < 180'000) << withDataUnderWay;
    }
}

TEST(TCPSocket, SignalsEndWaits) {
    platform::WakeUp stop, attention;
    ConnectedPair<TCPSocket> pair;
    pair.server.setStop(&stop);
    pair.server.setAttention(&attention);
    std::array<char, 8> bytes;
    for (platform::WakeUp* signal : {&attention, &stop}) {
        std::thread other([&] { signal->set(); });
        EXPECT_EQ(pair.server.receive(bytes, never), 0u);
        other.join();
    }
    EXPECT_TRUE(pair.server.isConnected());
    const std::string much(32 << 20, 'x');  // more than fits on the way to a client that does not read
    EXPECT_FALSE(pair.server.send(much, never));
    EXPECT_FALSE(pair.server.isConnected());

    ConnectedPair<TCPSocket> next;
    EXPECT_FALSE(next.server.send(much, milliseconds(10)));  // without a signal patience ends it
    EXPECT_EQ(next.server.getError(), SocketError::connectionLost);
}

TEST(TCPSocket, TheLastReplySurvivesWhatThePeerStillSends) {
    ConnectedPair<TCPSocket> pair;
    ASSERT_TRUE(pair.client.send(std::string(1000, 'x')));
    ASSERT_TRUE(pair.server.send("bye"));
    std::thread reader([&] {
        ASSERT_TRUE(pair.client.send(std::string(100000, 'x')));
        std::array<char, 8> bytes;
        EXPECT_EQ(pair.client.receive(bytes, never), 3u);
        EXPECT_EQ(pair.client.receive(bytes, never), std::nullopt);
    });
    pair.server.shutdownAndClose(never, never);
    reader.join();
}
}  // namespace
}  // namespace ovx
