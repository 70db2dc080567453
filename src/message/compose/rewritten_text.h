#pragma once
#include <string>

#include "message/email.h"
namespace ovx {

// A text part of a message in UTF-8, with a signature below it and, when there is a boundary for it, an HTML form
// beside it. What it refers to outlives it.
class RewrittenText {
public:
    // Whether lines of ASCII can follow the text in its encoding and charset.
    static bool canBeContinued(const MailReader& reader, int part);
    // Whether such a text can be decoded, and is small enough to be held in memory.
    static bool canBeRewritten(const MailReader& reader, int part);

    RewrittenText(const MailReader& reader, int part, const std::string& signature, std::string htmlBoundary)
        : reader_(reader), part_(part), signature_(signature), htmlBoundary_(std::move(htmlBoundary)) {}

    // The type and the encoding, in place of the fields that the part has.
    [[nodiscard]] bool writeFields(Email& to) const;
    [[nodiscard]] bool writeBody(Email& to) const;

private:
    bool writeForm(std::string_view type, std::string_view text, Email& to) const;

    const MailReader& reader_;
    const int part_;
    const std::string& signature_;
    const std::string htmlBoundary_;
};

}  // namespace ovx
