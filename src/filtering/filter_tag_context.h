#pragma once
#include <string>
#include <string_view>
#include <utility>

#include "address/email_address.h"
#include "address/string_compare.h"
#include "core/jobs/program_runner.h"
#include "message/email.h"
namespace ovx {

// Fills the tags in the texts of one rule or scanner: its own name, the administrator's address and what
// FailureTagProcessor knows of the message. A filled text has strangers' words in it: take care where it goes.
class FilterTagContext {
public:
    enum class Kind { rule, scanner };
    FilterTagContext(Kind kind, std::string name, EmailAddress administrator)
        : kind_(kind), name_(std::move(name)), administrator_(std::move(administrator)) {}

    std::string fillTags(const Email& mail, std::string text) const;
    StringCompare fillTags(const Email& mail, StringCompare match) const;
    EmailAddress fillAddressTags(const Email& mail, const EmailAddress& address) const;  // its personal name too
    // A program that the administrator names, with his arguments. They are taken apart first, so that whatever is
    // filled in stays within its argument. "%s" is `path`, given as the system's own paths are.
    ProgramStart fillCommand(const Email& mail, std::string_view program, std::string_view arguments,
                             std::string_view path = {}) const;

    const EmailAddress& administrator() const { return administrator_; }

private:
    Kind kind_;
    std::string name_;
    EmailAddress administrator_;
};

// The same without a message: nothing but "%s" is filled in.
ProgramStart filterCommand(std::string_view program, std::string_view arguments, std::string_view path);

}  // namespace ovx
