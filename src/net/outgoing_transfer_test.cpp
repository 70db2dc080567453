#include "net/outgoing_transfer.h"

#include <gtest/gtest.h>

#include <functional>

#include "core/catalogue/message_store.h"
#include "core/text/strings.h"
#include "platform/files.h"
namespace ovx {
namespace {
using std::chrono::milliseconds;
using std::chrono::seconds;
constexpr milliseconds never = std::chrono::hours(1);

class Dialogue : public ServiceTCPTransfer {
public:
    Dialogue(ThreadPool& pool, Logging log, milliseconds timeout, std::function<void(Dialogue&)> talk)
        : ServiceTCPTransfer(pool, IPLookupMode::ip4, std::move(log), timeout), talk_(std::move(talk)) {}
    using ServiceTCPTransfer::bindFailed, ServiceTCPTransfer::connect, ServiceTCPTransfer::isConnected,
        ServiceTCPTransfer::queueLine, ServiceTCPTransfer::receiveLine, ServiceTCPTransfer::sendLine,
        ServiceTCPTransfer::sendSecretLine, ServiceTCPTransfer::shouldStop;

private:
    void transfer() override { talk_(*this); }
    std::function<void(Dialogue&)> talk_;
};

class OutgoingTransfer : public testing::Test {
protected:
    OutgoingTransfer() {
        logPath = *platform::makeTemporaryFile(testing::TempDir(), "log");
        log.setPath(logPath);
        log.setLevel(LogFile::Level::debug);
        EXPECT_TRUE(listener.listenOn(0, IPAddress("127.0.0.1")));
    }
    ~OutgoingTransfer() override { (void)platform::removeFile(logPath); }
    std::shared_ptr<Dialogue> start(milliseconds timeout, std::function<void(Dialogue&)> talk) {
        auto job = std::make_shared<Dialogue>(pool, Logging(log, texts), timeout, std::move(talk));
        EXPECT_TRUE(job->start());
        return job;
    }
    void accept() {
        SocketWait pending;
        pending.add(listener);
        ASSERT_TRUE(pending.wait(never) && listener.accept(peer));
    }
    std::string expect() {
        std::string line;
        EXPECT_TRUE(peer.receiveLine(line, 1000, never));
        return line;
    }

    std::string logPath;
    MessageStore texts;
    LogFile log;
    TCPSocket listener;
    TCPCommand peer;
    ThreadPool pool;
};

TEST_F(OutgoingTransfer, SpeaksInLinesAndLogsNoSecrets) {
    std::string reply;
    platform::WakeUp ended;
    const auto job = start(never, [&](Dialogue& me) {
        EXPECT_FALSE(me.connect("127.0.0.1", listener.getLocalPort(), "192.0.2.1"));
        EXPECT_TRUE(me.bindFailed());
        ASSERT_TRUE(me.connect("127.0.0.1", listener.getLocalPort(), "127.0.0.1"));
        EXPECT_TRUE(me.queueLine("EHLO host") && me.queueLine("NOOP"));
        EXPECT_TRUE(me.receiveLine(reply));  // sends what is queued
        EXPECT_TRUE(me.sendSecretLine("PASS ", "hunter2"));
        EXPECT_FALSE(me.receiveLine(reply));
        EXPECT_FALSE(me.isConnected());
        ended.set();
    });
    accept();
    EXPECT_EQ(expect(), "EHLO host");
    EXPECT_EQ(expect(), "NOOP");
    ASSERT_TRUE(peer.send("250 OK\r\n"));
    EXPECT_EQ(expect(), "PASS hunter2");
    peer.shutdownAndClose();
    EXPECT_TRUE(ended.wait(never));
    EXPECT_TRUE(job->stop(never));
    EXPECT_EQ(reply, "250 OK");
    EXPECT_EQ(job->getBytesReceived(), 8u);
    EXPECT_EQ(job->getBytesSent(), 11u + 6u + 14u);
    log.flush();
    const std::string written = platform::readFile(logPath).value_or("");
    EXPECT_TRUE(containsText(written, "Action=[Send Command], Details=[IP=127.0.0.1: EHLO host]")) << written;
    EXPECT_TRUE(containsText(written, "Action=[Recv Response], Details=[IP=127.0.0.1: 250 OK]"));
    EXPECT_TRUE(containsText(written, "PASS ***"));
    EXPECT_FALSE(containsText(written, "hunter2"));
}

TEST_F(OutgoingTransfer, ASilentPeerHoldsItNeitherInReadingNorInWriting) {
    for (const bool cancelled : {false, true}) {
        for (const bool writing : {false, true}) {
            platform::WakeUp connected, ended;
            const auto job = start(cancelled ? never : milliseconds(20), [&](Dialogue& me) {
                EXPECT_TRUE(me.connect("127.0.0.1", listener.getLocalPort()));
                connected.set();
                std::string line(16 << 20, 'x');
                EXPECT_FALSE(writing ? me.sendLine(line) : me.receiveLine(line));
                EXPECT_TRUE(me.shouldStop() || !me.isConnected());
                ended.set();
            });
            accept();
            EXPECT_TRUE(connected.wait(never));
            if (cancelled) job->requestCancel();
            EXPECT_TRUE(ended.wait(never));
            EXPECT_TRUE(job->stop(never));
        }
    }
}
}  // namespace
}  // namespace ovx
