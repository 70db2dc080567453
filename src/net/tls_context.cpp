#include "net/tls_context.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <cstdlib>
#include <functional>
#include <unordered_map>

#include "core/files/paths.h"
#include "core/logs/logging.h"
#include "core/text/strings.h"
#include "platform/files.h"
#include "platform/mutex.h"
#include "platform/system.h"
namespace ovx {
namespace {
TLSContext newContext(const SSL_METHOD* method) {
    static std::once_flag once;  // the library writes to connections that may be gone
    std::call_once(once, platform::ignoreBrokenPipes);
    TLSContext context(::SSL_CTX_new(method), ::SSL_CTX_free);
    if (!context) return nullptr;
    ::SSL_CTX_set_mode(context.get(),
                       SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER | SSL_MODE_RELEASE_BUFFERS);
    return context;
}

std::string takeTLSError() {
    const char* const reason = ::ERR_reason_error_string(::ERR_peek_error());
    ::ERR_clear_error();
    return reason ? reason : "";
}

TLSContext newServerContext(std::string_view certificateFile, std::string_view keyFile, std::string& whyNot) {
    const auto refuse = [&](std::string_view file, std::string_view cause) {
        whyNot = withCause(getFileNamePart(file), cause);
        return nullptr;
    };
    if (const auto start = platform::readFile(certificateFile, 1); !start)
        return refuse(certificateFile, start.cause().text());
    const auto key = platform::readFile(keyFile);
    if (!key) return refuse(keyFile, key.cause().text());
    if (containsTextNoCase(*key, "\nDEK-Info:") || containsText(*key, "BEGIN ENCRYPTED"))
        return refuse(keyFile, "it is encrypted");
    ::ERR_clear_error();
    const auto context = newContext(::TLS_server_method());
    if (!context) return refuse({}, takeTLSError());
    SSL_CTX* const c = context.get();
    // Or the library would ask for the passphrase on the terminal.
    ::SSL_CTX_set_default_passwd_cb(c, [](char*, int, int, void*) { return -1; });
    if (::SSL_CTX_set_cipher_list(c, "HIGH:MEDIUM:@STRENGTH") != 1 ||
        ::SSL_CTX_use_certificate_chain_file(c, platform::nativePath(certificateFile).c_str()) != 1)
        return refuse(certificateFile, takeTLSError());
    if (::SSL_CTX_use_PrivateKey_file(c, platform::nativePath(keyFile).c_str(), SSL_FILETYPE_PEM) != 1 ||
        ::SSL_CTX_check_private_key(c) != 1)
        return refuse(keyFile, takeTLSError());
    return context;
}

TLSContext newVerifyingContext() {
    auto context = newContext(::TLS_client_method());
    if (!context || ::SSL_CTX_set_default_verify_paths(context.get()) != 1) return nullptr;
    ::SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
    return context;
}

// What was made from up to two files, until one of them changes.
class Contexts {
public:
    TLSContext get(const std::string& first, const std::string& second, const std::function<TLSContext()>& make) {
        const Times times{platform::lastWriteTime(first), platform::lastWriteTime(second)};
        const std::string key = first + '\n' + second;
        TLSContext before;
        {
            std::scoped_lock hold(lock_);
            if (const auto known = known_.find(key); known != known_.end()) {
                if (known->second.times == times) return known->second.context;
                before = known->second.context;
            }
        }
        TLSContext made = make();
        // While a certificate is being renewed its two files do not fit together, or are not there, for a moment.
        if (!made) return before;
        std::scoped_lock hold(lock_);
        known_.insert_or_assign(key, Known{times, made});
        return made;
    }

private:
    using Times = std::pair<platform::Outcome<platform::FileTime>, platform::Outcome<platform::FileTime>>;
    struct Known {
        Times times;
        TLSContext context;
    };
    platform::Mutex lock_;  // not held while one is made
    std::unordered_map<std::string, Known> known_ GUARDED_BY(lock_);
};
Contexts& contexts() {
    static Contexts all;
    return all;
}
}  // namespace

TLSContext serverTLSContext(std::string_view certificateFile, std::string_view keyFile, std::string& whyNot) {
    return contexts().get(std::string(certificateFile), std::string(keyFile),
                          [&] { return newServerContext(certificateFile, keyFile, whyNot); });
}

bool hasExpired(const TLSContext& server) {
    const X509* const certificate = ::SSL_CTX_get0_certificate(server.get());
    return certificate && ::X509_cmp_current_time(::X509_get0_notAfter(certificate)) < 0;
}

TLSContext clientTLSContext(TLSPeer peer) {
    if (peer == TLSPeer::anybody) {
        static const TLSContext context = newContext(::TLS_client_method());
        return context;
    }
    const char* const chosen = std::getenv(::X509_get_default_cert_file_env());
    return contexts().get(chosen ? chosen : ::X509_get_default_cert_file(), {}, newVerifyingContext);
}

}  // namespace ovx
