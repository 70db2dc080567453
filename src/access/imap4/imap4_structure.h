#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "message/mail_reader.h"
namespace ovx {

// What a header says of a message, in parentheses: date, subject, senders, recipients and references. A Sender or
// Reply-To that is missing is not filled in from From, unlike in RFC 3501 7.4.2: clients see what is there.
std::string buildEnvelope(const MailHeaderEnvelope& header);

// Some bytes of a file.
struct FileRange {
    std::uint64_t offset = 0, size = 0;
};

// How a message is built: all that FETCH has to know of its parts.
struct IMAP4Structure {
    static constexpr int mostParts = 500;
    static constexpr std::size_t longestText = 2'000'000;

    std::string body, bodyStructure;  // the short and the long description, in parentheses
    struct Part {
        std::string id;
        FileRange header, body;
        bool holdsMessage = false;  // the part behind it is the attached message as a whole
    };
    std::vector<Part> parts;

    // A message beyond the limits, or one that cannot be understood, is described as the notice that stands for it, and
    // has no parts.
    static std::shared_ptr<const IMAP4Structure> of(const MailReader& message);
};

}  // namespace ovx
