#include "core/crypto/digests.h"

#include <openssl/crypto.h>
#include <openssl/hmac.h>

#include "core/crypto/openssl.h"
#include "core/text/base64.h"

namespace ovx {
namespace {

const EVP_MD* algorithm(DigestType type) {
    switch (type) {
        case DigestType::md5: return EVP_md5();
        case DigestType::sha1: return EVP_sha1();
        case DigestType::sha256: return EVP_sha256();
    }
    return nullptr;
}

}  // namespace

struct Digest::State {
    DigestContextPtr context{EVP_MD_CTX_new()};
};

Digest::Digest(DigestType type) : state_(std::make_unique<State>()) {
    EVP_DigestInit_ex(state_->context.get(), algorithm(type), nullptr);
}
Digest::~Digest() = default;
Digest::Digest(Digest&&) noexcept = default;
Digest& Digest::operator=(Digest&&) noexcept = default;

void Digest::add(std::string_view bytes) { EVP_DigestUpdate(state_->context.get(), bytes.data(), bytes.size()); }
std::string Digest::finish() {
    std::string out(EVP_MAX_MD_SIZE, '\0');
    unsigned length = 0;
    EVP_DigestFinal_ex(state_->context.get(), bytesOf(out), &length);
    out.resize(length);
    return out;
}

std::string digest(DigestType type, std::string_view bytes) {
    Digest digest(type);
    digest.add(bytes);
    return digest.finish();
}
std::string hmac(DigestType type, std::string_view key, std::string_view bytes) {
    std::string out(EVP_MAX_MD_SIZE, '\0');
    unsigned length = 0;
    HMAC(algorithm(type), key.data() ? key.data() : "", int(key.size()), bytesOf(bytes), bytes.size(), bytesOf(out),
         &length);
    out.resize(length);
    return out;
}
std::string sha1Base64(std::string_view bytes) { return base64Encode(digest(DigestType::sha1, bytes)); }
std::string sha256Base64(std::string_view bytes) { return base64Encode(digest(DigestType::sha256, bytes)); }

bool equalSecrets(std::string_view a, std::string_view b) {
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace ovx
