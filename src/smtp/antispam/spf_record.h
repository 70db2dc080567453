#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "message/email_envelope.h"
namespace ovx {

// One condition of a policy, like "-ip4:192.0.2.0/24", and what it means for a client that meets it.
struct SPFTerm {
    enum class Mechanism { all, include, a, mx, ptr, ip4, ip6, exists };

    SPFResult outcome = SPFResult::pass;
    Mechanism mechanism = Mechanism::all;
    std::string value;
    int ip4Prefix = 32, ip6Prefix = 128;

    static std::optional<SPFTerm> parse(std::string_view word);
};

// The policy that a domain publishes about who may send its mail.
struct SPFRecord {
    static constexpr std::string_view start = "v=spf1 ";

    std::vector<SPFTerm> terms;
    std::optional<std::string> redirect;  // whose policy holds when no term was met
    std::optional<std::string> exp;       // where an explanation of failures stands

    // Nothing when any word is wrong (RFC 7208 4.6). Values are taken as they are: a prefix that is too long counts as
    // the whole address, and an address that is none matches nobody.
    static std::optional<SPFRecord> parse(std::string_view text);

private:
    bool addWord(std::string_view word);
};

// What the letter of a macro stands for (RFC 7208 7.2); nothing when it has no meaning here, and the macro stays as it
// is: then only the term that has it finds nothing.
using SPFMacroValues = std::function<std::optional<std::string>(char letter)>;
// Replaces macros like "%{ir}". Of a long result only the last labels are left.
std::string expandSPFMacros(std::string_view text, const SPFMacroValues& valueOf);

}  // namespace ovx
