#pragma once
#include <optional>
#include <string>
#include <string_view>

// Signing and verifying for DKIM. Signatures are Base64 texts. Ed25519 keys are PEM blocks, or the raw 32 bytes in
// hexadecimal or Base64.
namespace ovx {

// The public key of an RSA private key file as it goes into a DNS record: one unbroken Base64 text.
std::optional<std::string> getRsaPublicKeyText(std::string_view keyFile, std::string& error);

enum class RsaDigest { sha1, sha256 };
std::optional<std::string> rsaSign(RsaDigest type, std::string_view digest, std::string_view privateKeyPem);
// Refuses keys below 1024 bits.
bool rsaVerify(RsaDigest type, std::string_view digest, std::string_view signature, std::string_view publicKeyPem);

std::optional<std::string> ed25519Sign(std::string_view data, std::string_view privateKey);
bool ed25519Verify(std::string_view data, std::string_view signature, std::string_view publicKey);

}  // namespace ovx
