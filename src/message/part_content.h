#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "core/text/base64.h"
#include "message/mime/message_lines.h"
namespace ovx {

// The decoded content of one part, made while somebody reads it. It holds the message's file open, so it does not mind
// when the message moves on or goes.
class PartContent {
public:
    enum class Encoding { none, base64, quotedPrintable };
    struct Place {
        std::uint64_t offset, size, lines;  // of its body in the file
        Encoding encoding = Encoding::none;
    };
    [[nodiscard]] bool open(std::string_view path, const Place& place);

    std::string_view next();                    // a piece, good until the next call; empty at the end
    bool hasFailed() const { return failed_; }  // that end came too early

private:
    void decodeBase64();
    void decodeQuotedPrintable();
    std::string_view nextBytes();

    MessageLines file_;
    Place left_{};
    std::uint64_t end_ = 0;
    Base64Decoder decoder_;
    std::string out_, held_;  // held: the start of an escape that the next piece of a line completes
    bool failed_ = false;
};

}  // namespace ovx
