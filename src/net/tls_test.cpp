#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "core/crypto/certificates.h"
#include "net/tcp_command.h"
#include "net/tls_context.h"
#include "platform/files.h"
#include "testing/net/connected_pair.h"
namespace ovx {
namespace {
using std::chrono::milliseconds;
constexpr milliseconds never = std::chrono::hours(1);

class TLSTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        folder = *platform::makeTemporaryFile(testing::TempDir(), "tls");
        ASSERT_TRUE(platform::removeFile(folder) && platform::makeFolder(folder));
        create("host", "mail.example.org");
    }
    static void TearDownTestSuite() {
        for (const auto names = platform::listNames(folder); const auto& name : *names)
            (void)platform::removeFile(folder + "\\" + name);
        (void)platform::removeFolder(folder);
    }
    static void create(const std::string& name, const std::string& host) {
        const SSLCertificateControl::Subject subject{host, "", "", "", "", "", ""};
        ASSERT_EQ(SSLCertificateControl::createKeyAndCertificate(name, folder, subject, 30, 2048), "");
    }
    static std::string path(const std::string& name) { return folder + "\\" + name; }
    bool serve(const std::string& name) {
        return pair.server.startServerTLS(path(name + ".crt"), path(name + ".key"), never);
    }
    // Both sides at once; what the client thinks of it.
    bool shakeHands(const std::string& host, TLSPeer peer = TLSPeer::anybody, const std::string& certificate = "host") {
        std::thread server([&] { served = serve(certificate); });
        const bool ok = pair.client.startClientTLS(host, peer, never);
        server.join();
        return ok;
    }

    inline static std::string folder;
    ConnectedPair<TCPCommand> pair;
    bool served = false;
    std::string line;
};

TEST_F(TLSTest, ProtectsAConnectionThatBeganInTheClear) {
    ASSERT_TRUE(pair.client.send("STARTTLS\r\nINJECTED\r\nhalf a li"));
    ASSERT_TRUE(pair.server.send("220 go\r\n250 forged\r\n"));
    ASSERT_TRUE(pair.server.receiveLine(line, 100, never));
    EXPECT_EQ(line, "STARTTLS");
    ASSERT_TRUE(pair.client.receiveLine(line, 100, never));
    EXPECT_TRUE(pair.server.hasBufferedInput() && pair.client.hasLine());

    ASSERT_TRUE(shakeHands("localhost") && served);
    EXPECT_TRUE(pair.server.isTLSActive() && pair.client.isTLSActive());
    EXPECT_FALSE(pair.server.hasBufferedInput() || pair.client.hasBufferedInput());

    const std::string much(3 << 20, 'x');  // many records, and waits for both sides
    std::thread sender([&] { EXPECT_TRUE(pair.client.send("EHLO me\r\n" + much)); });
    ASSERT_TRUE(pair.server.receiveLine(line, 100, never));
    EXPECT_EQ(line, "EHLO me");
    std::vector<char> bytes(100000);
    std::size_t total = 0;
    while (total < much.size()) total += pair.server.receive(bytes, never).value();
    sender.join();
    EXPECT_EQ(total, much.size());
    EXPECT_FALSE(pair.server.receiveLine(line, 100, milliseconds(0)));
    EXPECT_EQ(pair.server.getError(), SocketError::noLine);
    pair.server.shutdownAndClose();
    EXPECT_FALSE(pair.client.receiveLine(line, 100, never));
    EXPECT_FALSE(pair.client.isConnected());
}

TEST_F(TLSTest, VerifiesWhomTheSettingsName) {
    EXPECT_FALSE(shakeHands("mail.example.org", TLSPeer::verified));  // nobody has signed it
    EXPECT_EQ(pair.client.getTLSFailure(), "self-signed certificate");
    EXPECT_FALSE(pair.client.isConnected());

    ASSERT_EQ(::setenv("SSL_CERT_FILE", platform::nativePath(path("host.crt")).c_str(), 1), 0);
    const std::pair<std::string, bool> cases[] = {{"mail.example.org", true},
                                                  {"MAIL.example.org. ", true},
                                                  {"other.example.org", false},
                                                  {"127.0.0.1", false},
                                                  {"", false}};
    for (const auto& [host, trusted] : cases) {
        ConnectedPair<TCPCommand> next;
        std::thread server([&] { (void)next.server.startServerTLS(path("host.crt"), path("host.key"), never); });
        EXPECT_EQ(next.client.startClientTLS(host, TLSPeer::verified, never), trusted) << host;
        next.client.close();
        server.join();
    }
    ::unsetenv("SSL_CERT_FILE");
}

TEST_F(TLSTest, RefusesUnusableKeysAndLeavesTheConnectionInTheClear) {
    const auto key = *platform::readFile(path("host.key"));
    const auto certificate = *platform::readFile(path("host.crt"));
    const auto write = [&](const std::string& name, const std::string& keyText) {
        ASSERT_TRUE(platform::replaceFile(path(name + ".crt"), certificate));
        ASSERT_TRUE(platform::replaceFile(path(name + ".key"), keyText));
    };
    write("dek", "-----BEGIN RSA PRIVATE KEY-----\nProc-Type: 4,ENCRYPTED\ndek-info: DES-EDE3-CBC,00\n\nAAAA\n");
    write("broken", key.substr(0, key.size() / 2));
    create("foreign", "other.example.org");
    write("foreign", *platform::readFile(path("foreign.key")));
    for (const std::string name : {"dek", "broken", "foreign", "missing"}) {
        EXPECT_FALSE(serve(name)) << name;
        EXPECT_TRUE(pair.server.getTLSFailure().starts_with(name + (name == "missing" ? ".crt: " : ".key: ")));
        ASSERT_TRUE(pair.server.isConnected() && !pair.server.isTLSActive());
    }
    EXPECT_TRUE(pair.server.send("454 not now\r\n"));
    EXPECT_TRUE(pair.client.receiveLine(line, 100, never));
}

TEST_F(TLSTest, TakesARenewedCertificateAndSurvivesHalfARenewal) {
    create("renewed", "old.example.org");
    const auto isServed = [&](const std::string& host) {
        ASSERT_EQ(::setenv("SSL_CERT_FILE", platform::nativePath(path(host)).c_str(), 1), 0);
        ConnectedPair<TCPCommand> next;
        std::thread server([&] { (void)next.server.startServerTLS(path("renewed.crt"), path("renewed.key"), never); });
        EXPECT_TRUE(next.client.startClientTLS(host, TLSPeer::verified, never)) << host;
        next.client.close();
        server.join();
        ::unsetenv("SSL_CERT_FILE");
    };
    const auto copy = [&](const std::string& from, const std::string& to) {
        ASSERT_TRUE(platform::replaceFile(path(to), *platform::readFile(path(from))));
    };
    copy("renewed.crt", "old.example.org");
    isServed("old.example.org");
    create("next", "new.example.org");
    copy("next.crt", "new.example.org");
    copy("next.crt", "renewed.crt");
    isServed("old.example.org");
    copy("next.key", "renewed.key");
    isServed("new.example.org");
    ASSERT_TRUE(platform::removeFile(path("renewed.crt")) && platform::removeFile(path("renewed.key")));
    isServed("new.example.org");
}

TEST_F(TLSTest, TriesACertificateAgainThatCouldNotBeRead) {
    create("locked", "mail.example.org");
    std::string whyNot;
    const auto context = [&] { return serverTLSContext(path("locked.crt"), path("locked.key"), whyNot); };
    platform::File holder(path("locked.key"), platform::File::Open::write);
    EXPECT_FALSE(context());
    EXPECT_EQ(whyNot, "locked.key: locked by somebody else");
    holder.close();
    EXPECT_TRUE(context());
}

TEST_F(TLSTest, AClientThatStaysSilentIsGivenUp) {
    EXPECT_FALSE(pair.server.startServerTLS(path("host.crt"), path("host.key"), milliseconds(10)));
    EXPECT_FALSE(pair.server.isConnected());
    EXPECT_EQ(pair.server.getError(), SocketError::none);
    EXPECT_FALSE(serve("host"));
    EXPECT_EQ(pair.server.getError(), SocketError::notConnected);
}
}  // namespace
}  // namespace ovx
