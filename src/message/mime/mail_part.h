#pragma once
#include <cstdint>
#include <memory>
#include <string>

#include "message/mime/mail_header.h"
namespace ovx {
class MailReader;

// One part of a message: what its header says and where it stands in the file.
struct MailPart {
    enum class Kind { other, text, html };  // the texts that are shown as the message

    MailHeader header;
    std::string id;
    std::uint64_t headerOffset = 0, headerLines = 0, headerSize = 0;
    std::uint64_t bodyOffset = 0, bodyLines = 0, bodySize = 0;
    std::uint64_t endOffset = 0;  // behind the end of its last line, which can belong to a delimiter
    int depth = 0;                // how many attached messages it lies inside
    Kind kind = Kind::other;
    std::unique_ptr<MailReader> message;  // of a part that is an attached message
};

}  // namespace ovx
