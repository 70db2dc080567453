#include "core/crypto/signatures.h"

#include <openssl/rsa.h>

#include <algorithm>

#include "core/crypto/openssl.h"
#include "core/text/base64.h"
#include "core/text/hex.h"
#include "core/text/strings.h"
#include "platform/files.h"

namespace ovx {
namespace {

constexpr int leastRsaBits = 1024;
constexpr std::size_t rawKeySize = 32;

bool isRsa(const KeyPtr& key) { return key && EVP_PKEY_get_base_id(key.get()) == EVP_PKEY_RSA; }

// Ready to sign or verify a digest as PKCS #1 v1.5 has it; null when that is impossible.
KeyContextPtr rsaContext(const KeyPtr& key, RsaDigest type, int (*start)(EVP_PKEY_CTX*)) {
    KeyContextPtr context(EVP_PKEY_CTX_new(key.get(), nullptr));
    const EVP_MD* algorithm = type == RsaDigest::sha1 ? EVP_sha1() : EVP_sha256();
    const bool ready = context && start(context.get()) == 1 &&
                       EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) == 1 &&
                       EVP_PKEY_CTX_set_signature_md(context.get(), algorithm) == 1;
    return ready ? std::move(context) : nullptr;
}

// The 32 bytes of a key text that is no PEM block; empty when it is none of ours.
std::string rawKey(std::string_view text) {
    std::string digits(text);
    std::erase_if(digits, isBlankOrLineEnd);
    if (digits.size() == 2 * rawKeySize && std::all_of(digits.begin(), digits.end(), isHexDigit))
        return hexToBytes(digits);
    const std::string bytes = base64DecodeBytes(digits).value_or("");
    return bytes.size() == rawKeySize ? bytes : std::string();
}
template <class FromPem, class FromRaw>
KeyPtr readEd25519Key(std::string_view text, FromPem fromPem, FromRaw fromRaw) {
    if (text.starts_with("-----")) {
        KeyPtr key = fromPem(text);
        return key && EVP_PKEY_get_base_id(key.get()) == EVP_PKEY_ED25519 ? std::move(key) : nullptr;
    }
    const std::string raw = rawKey(text);
    return raw.empty() ? nullptr
                       : KeyPtr(fromRaw(EVP_PKEY_ED25519, nullptr, bytesOf(std::string_view(raw)), raw.size()));
}

}  // namespace

std::optional<std::string> getRsaPublicKeyText(std::string_view keyFile, std::string& error) {
    const auto fail = [&](std::string_view text) {
        error = text;
        return std::nullopt;
    };
    const auto pem = platform::readFile(keyFile);
    if (!pem) return fail("Private key input file could not be set.");
    const KeyPtr key = readPrivateKeyPem(*pem);
    if (!isRsa(key)) return fail("Private key could not be read.");

    std::string bytes(std::size_t(std::max(i2d_PUBKEY(key.get(), nullptr), 0)), '\0');
    unsigned char* end = bytesOf(bytes);
    if (bytes.empty() || i2d_PUBKEY(key.get(), &end) <= 0) return fail("Public key could not be written to memory.");
    return base64Encode(bytes);
}

std::optional<std::string> rsaSign(RsaDigest type, std::string_view digest, std::string_view privateKeyPem) {
    OpenSslErrorsEnd errorsEnd;
    const KeyPtr key = readPrivateKeyPem(privateKeyPem);
    const KeyContextPtr context = isRsa(key) ? rsaContext(key, type, EVP_PKEY_sign_init) : nullptr;
    if (!context) return {};
    std::size_t length = std::size_t(EVP_PKEY_get_size(key.get()));
    std::string signature(length, '\0');
    if (EVP_PKEY_sign(context.get(), bytesOf(signature), &length, bytesOf(digest), digest.size()) != 1) return {};
    return base64Encode(std::string_view(signature).substr(0, length));
}
bool rsaVerify(RsaDigest type, std::string_view digest, std::string_view signature, std::string_view publicKeyPem) {
    OpenSslErrorsEnd errorsEnd;
    const auto bytes = base64DecodeBytes(signature);
    const KeyPtr key = readPublicKeyPem(publicKeyPem);
    if (!bytes || !isRsa(key) || EVP_PKEY_get_bits(key.get()) < leastRsaBits) return false;
    const KeyContextPtr context = rsaContext(key, type, EVP_PKEY_verify_init);
    return context && EVP_PKEY_verify(context.get(), bytesOf(std::string_view(*bytes)), bytes->size(), bytesOf(digest),
                                      digest.size()) == 1;
}

std::optional<std::string> ed25519Sign(std::string_view data, std::string_view privateKey) {
    OpenSslErrorsEnd errorsEnd;
    const KeyPtr key = readEd25519Key(
        privateKey, [](std::string_view pem) { return readPrivateKeyPem(pem); }, EVP_PKEY_new_raw_private_key);
    const DigestContextPtr context(EVP_MD_CTX_new());
    if (!key || EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) != 1) return {};
    std::string signature(64, '\0');
    std::size_t length = signature.size();
    if (EVP_DigestSign(context.get(), bytesOf(signature), &length, bytesOf(data), data.size()) != 1) return {};
    return base64Encode(signature);
}
bool ed25519Verify(std::string_view data, std::string_view signature, std::string_view publicKey) {
    OpenSslErrorsEnd errorsEnd;
    const auto bytes = base64DecodeBytes(signature);
    const KeyPtr key = readEd25519Key(publicKey, readPublicKeyPem, EVP_PKEY_new_raw_public_key);
    const DigestContextPtr context(EVP_MD_CTX_new());
    return bytes && key && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
           EVP_DigestVerify(context.get(), bytesOf(std::string_view(*bytes)), bytes->size(), bytesOf(data),
                            data.size()) == 1;
}

}  // namespace ovx
