#pragma once
#include <memory>
#include <string>
#include <string_view>
namespace ovx {

enum class DigestType { md5, sha1, sha256 };
std::string digest(DigestType type, std::string_view bytes);  // binary
std::string hmac(DigestType type, std::string_view key, std::string_view bytes);
std::string sha1Base64(std::string_view bytes);
std::string sha256Base64(std::string_view bytes);

// For content that comes in pieces.
class Digest {
public:
    explicit Digest(DigestType type);
    ~Digest();
    Digest(Digest&&) noexcept;
    Digest& operator=(Digest&&) noexcept;
    void add(std::string_view bytes);
    std::string finish();  // binary; once

private:
    struct State;
    std::unique_ptr<State> state_;
};

// True when both are equal; takes the same time wherever they differ.
bool equalSecrets(std::string_view a, std::string_view b);

}  // namespace ovx
