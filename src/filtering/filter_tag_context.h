#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "message/address/email_address.h"
#include "message/address/string_compare.h"
#include "message/email.h"
namespace ovx {

// Fills the tags in the texts of one rule or scanner: its own name, the administrator's address and what
// FailureTagProcessor knows of the message. Whoever has a filled text from strangers in it knows where it goes.
class FilterTagContext {
public:
    enum class Kind { rule, scanner };
    FilterTagContext(Kind kind, std::string name, EmailAddress administrator)
        : kind_(kind), name_(std::move(name)), administrator_(std::move(administrator)) {}

    std::string fillTags(const Email& mail, std::string text) const;
    EmailAddress fillAddressTags(const Email& mail, const EmailAddress& address) const;  // its personal name too
    StringCompare fillTags(const Email& mail, StringCompare match) const;
    // A command line's arguments: the administrator's text is split first, so what is filled in stays one argument.
    // "%s" is `path`.
    std::vector<std::string> fillArguments(const Email& mail, std::string_view text, std::string_view path = {}) const;

    const EmailAddress& administrator() const { return administrator_; }

private:
    Kind kind_;
    std::string name_;
    EmailAddress administrator_;
};

}  // namespace ovx
