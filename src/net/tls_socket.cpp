#include "net/tls_socket.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include "core/text/strings.h"
#include "net/tls_context.h"
#include "platform/clock.h"
namespace ovx {
using std::chrono::milliseconds;

void TCPSocketSSL::Free::operator()(ssl_st* tls) const { ::SSL_free(tls); }
TCPSocketSSL::~TCPSocketSSL() = default;

bool TCPSocketSSL::startServerTLS(std::string_view certificateFile, std::string_view keyFile, milliseconds limit) {
    return begin(serverTLSContext(certificateFile, keyFile, tlsFailure_)) && shakeHands(::SSL_accept, limit);
}

bool TCPSocketSSL::startClientTLS(std::string_view host, TLSPeer peer, milliseconds limit) {
    if (!begin(clientTLSContext(peer))) return false;
    host = trim(host);  // as where its address is looked up
    const std::string name(host.ends_with('.') ? host.substr(0, host.size() - 1) : host);
    const bool isAddress = IPAddress().parse(name);
    if (!isAddress && !name.empty()) ::SSL_set_tlsext_host_name(tls_.get(), name.c_str());
    if (peer == TLSPeer::verified) {
        const bool expected = isAddress
                                  ? ::X509_VERIFY_PARAM_set1_ip_asc(::SSL_get0_param(tls_.get()), name.c_str()) == 1
                                  : !name.empty() && ::SSL_set1_host(tls_.get(), name.c_str()) == 1;
        if (!expected) {
            close();
            return false;
        }
    }
    return shakeHands(::SSL_connect, limit);
}

// Puts a fresh session on the open connection.
bool TCPSocketSSL::begin(const std::shared_ptr<ssl_ctx_st>& context) {
    if (context) tlsFailure_.clear();
    wasCertificateRefused_ = false;
    if (!isConnected()) return fail(SocketError::notConnected);
    tls_.reset(context ? ::SSL_new(context.get()) : nullptr);
    if (tls_ && ::SSL_set_fd(tls_.get(), descriptor()) != 1) tls_.reset();
    return tls_ != nullptr;
}

bool TCPSocketSSL::shakeHands(int (*step)(ssl_st*), milliseconds limit) {
    forgetClearInput();
    const milliseconds until = platform::steadyNow() + limit;
    for (;;) {
        ::ERR_clear_error();
        const Attempt attempt = judge(step(tls_.get()));
        if (attempt.state == Attempt::done) return true;
        if (attempt.state == Attempt::lost || !wait(attempt.state, until, false)) break;
    }
    noteFailure();
    close();
    return fail(SocketError::none);  // the connection did its part
}

void TCPSocketSSL::noteFailure() {
    const long verdict = ::SSL_get_verify_result(tls_.get());
    wasCertificateRefused_ = verdict != X509_V_OK && (::SSL_get_verify_mode(tls_.get()) & SSL_VERIFY_PEER);
    const char* reason = wasCertificateRefused_ ? ::X509_verify_cert_error_string(verdict)
                                                : ::ERR_reason_error_string(::ERR_peek_error());
    tlsFailure_ = reason ? reason : "no answer";
}

TCPSocket::Attempt TCPSocketSSL::judge(int result) const {
    if (result > 0) return {Attempt::done, std::size_t(result)};
    switch (::SSL_get_error(tls_.get(), result)) {
        case SSL_ERROR_WANT_READ: return {Attempt::wantsInput};
        case SSL_ERROR_WANT_WRITE: return {Attempt::wantsRoom};
        default: return {Attempt::lost};
    }
}

TCPSocket::Attempt TCPSocketSSL::tryReceive(std::span<char> into) {
    if (!tls_) return TCPSocket::tryReceive(into);
    if (into.empty()) return {Attempt::done};
    ::ERR_clear_error();
    return judge(::SSL_read(tls_.get(), into.data(), int(std::min<std::size_t>(into.size(), INT_MAX))));
}

TCPSocket::Attempt TCPSocketSSL::trySend(std::string_view bytes) {
    if (!tls_) return TCPSocket::trySend(bytes);
    ::ERR_clear_error();
    return judge(::SSL_write(tls_.get(), bytes.data(), int(std::min<std::size_t>(bytes.size(), INT_MAX))));
}

// Tells the peer that nothing is missing. Its own goodbye is not waited for.
TCPSocket::Attempt TCPSocketSSL::trySayGoodbye() {
    if (!tls_ || !::SSL_is_init_finished(tls_.get()) || (::SSL_get_shutdown(tls_.get()) & SSL_SENT_SHUTDOWN))
        return {Attempt::done};
    ::ERR_clear_error();
    const int result = ::SSL_shutdown(tls_.get());
    return result >= 0 ? Attempt{Attempt::done} : judge(result);
}

void TCPSocketSSL::close() {
    tls_.reset();
    TCPSocket::close();
}

}  // namespace ovx
