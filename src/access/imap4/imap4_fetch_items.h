#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "access/imap4/imap4_command.h"
namespace ovx {

// One thing that FETCH asks of each message. Macros and old names are gone here: RFC822.TEXT is the section "TEXT".
struct IMAP4FetchItem {
    enum Kind { flags, internalDate, size, uid, envelope, body, bodyStructure, bodySection };
    Kind kind = flags;

    // The rest belongs to sections of the message's text.
    std::string name = {};                 // in the answer: "RFC822.TEXT", "BODY[1]<0>"
    std::string section = {};              // as the client wrote it: "", "HEADER", "2.MIME"
    std::vector<std::string> fields = {};  // those that HEADER.FIELDS names, each with its ":"
    struct Partial {
        std::uint32_t start = 0, length = 0;
    };
    std::optional<Partial> partial = {};
    bool marksSeen = false;
};

struct IMAP4FetchItems {
    std::vector<IMAP4FetchItem> items;
    std::string_view refusal = {};  // why they cannot be answered: "Invalid fetch field specified."

    bool has(IMAP4FetchItem::Kind kind) const;
    // Reads the arguments behind the message set, which is the first.
    static IMAP4FetchItems parse(const std::vector<IMAP4Argument>& args);

private:
    std::string_view addSection(std::string text, const std::vector<IMAP4Argument>& args, std::size_t& i);
};

}  // namespace ovx
