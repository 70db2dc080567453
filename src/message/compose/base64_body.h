#pragma once
#include <string>
#include <string_view>

#include "message/email.h"
namespace ovx {

// Writes bytes into a message as Base64 lines of 76 characters. False when the message takes no more.
class Base64Body {
public:
    explicit Base64Body(Email& to) : to_(to) {}
    [[nodiscard]] bool add(std::string_view bytes);
    [[nodiscard]] bool finish();  // the last line, which may be shorter

private:
    Email& to_;
    std::string rest_;  // what does not fill a line yet
};

// The bytes of a file; false also when it cannot be read. Lines that are written stay.
[[nodiscard]] bool encodeFileToEmail(std::string_view path, Email& email);

}  // namespace ovx
