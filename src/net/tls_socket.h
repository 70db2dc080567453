#pragma once
#include <chrono>
#include <memory>
#include <string>
#include <string_view>

#include "net/tcp_socket.h"

struct ssl_st;
struct ssl_ctx_st;
namespace ovx {

// How far the other side's certificate matters. A host that stands in the settings and must be reached under TLS is
// verified against the system's trust store, by its chain and its name; hosts that come out of MX records cannot be.
enum class TLSPeer { anybody, verified };

// A connection that starts in the clear and can come under TLS at any moment.
class TCPSocketSSL : public TCPSocket {
public:
    using TCPSocket::TCPSocket;
    ~TCPSocketSSL() override;

    static constexpr std::chrono::milliseconds handshakeLimit = std::chrono::seconds(30);
    // The paths are native or with "\". A certificate or key that cannot be used (an encrypted key never can) leaves
    // the connection open and in the clear; a failed handshake closes it.
    [[nodiscard]] bool startServerTLS(std::string_view certificateFile, std::string_view keyFile,
                                      std::chrono::milliseconds limit = handshakeLimit);
    // `host` is the name that was connected to: the server chooses its certificate by it.
    [[nodiscard]] bool startClientTLS(std::string_view host, TLSPeer peer = TLSPeer::anybody,
                                      std::chrono::milliseconds limit = handshakeLimit);
    bool isTLSActive() const { return isConnected() && tls_; }
    // Of the last start: why it failed, as in "server.key: permission denied", and whether the server's certificate was
    // the reason.
    const std::string& getTLSFailure() const { return tlsFailure_; }
    bool wasCertificateRefused() const { return wasCertificateRefused_; }

    void close() override;

protected:
    Attempt tryReceive(std::span<char> into) override;
    Attempt trySend(std::string_view bytes) override;
    Attempt trySayGoodbye() override;
    // Whatever arrived in the clear must not be taken for protected: drop it.
    virtual void forgetClearInput() {}

private:
    struct Free {
        void operator()(ssl_st* tls) const;
    };
    bool begin(const std::shared_ptr<ssl_ctx_st>& context);
    bool shakeHands(int (*step)(ssl_st*), std::chrono::milliseconds limit);
    void noteFailure();
    Attempt judge(int result) const;

    std::unique_ptr<ssl_st, Free> tls_;
    std::string tlsFailure_;
    bool wasCertificateRefused_ = false;
};

}  // namespace ovx
