#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/text/strings.h"
namespace ovx {

// One word of a command.
struct IMAP4Argument {
    enum Kind { atom, quoted, literal };
    Kind kind = atom;
    // Of an atom all that stood between two blanks, parentheses included: "(FLAGS UID)" is "(FLAGS" and "UID)". Of a
    // string its content alone, without quotes and escapes.
    std::string text = {};
    std::string before = {}, after = {};  // parentheses and brackets that clung to a string

    bool isString() const { return kind != atom; }
    bool is(std::string_view word) const { return equalsNoCase(text, word); }  // parentheses count
    std::string joined() const { return before + text + after; }
};

struct IMAP4Command {
    std::string tag, word;
    std::vector<IMAP4Argument> args;
    bool is(std::string_view name) const { return equalsNoCase(word, name); }
};

// Puts a command together from its lines and from the octets that are announced between them. It knows nothing of the
// connection: whoever reads gives it what comes, and does what it answers.
class IMAP4CommandReader {
public:
    static constexpr std::size_t mostBytes = 20480;  // of one command, line ends not counted
    static constexpr std::size_t mostArguments = 256;
    static constexpr std::string_view tooLong = "* BAD Protocol Error: Command buffer exceeded.";

    // "{12}" or "{12+}" (RFC 7888) at the end of a line: so many octets follow, and then the rest of the line.
    struct Literal {
        std::uint64_t size = 0;
        bool isOnItsWay = false;  // with "+" the client does not wait to be asked for it
    };
    // As the last word of a line; nothing when that is another one.
    static std::optional<Literal> findLiteral(std::string_view line);

    struct Outcome {
        enum Kind {
            complete,  // `command` is whole
            literal,   // take the octets to `addOctets`, then the next line
            message,   // the same, but they are the message of an APPEND; `command` is whole
            refused    // answer `refusal`
        };
        Kind kind;
        Literal announced = {};
        std::string refusal = {};  // with its tag
    };
    Outcome addLine(std::string_view line);  // without its end
    void addOctets(std::string_view octets);

    IMAP4Command& command() { return command_; }
    const IMAP4Command& command() const { return command_; }
    void reset();  // before the next command

private:
    Outcome refuse(std::string_view text) const;
    bool addWords(std::string_view line);

    IMAP4Command command_;
    std::size_t bytes_ = 0;
    bool afterLiteral_ = false;
};

}  // namespace ovx
