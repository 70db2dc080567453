#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "message/mime/mail_header_envelope.h"
namespace ovx {

// What the form of a mail holds, and a draft keeps.
struct ComposeFields {
    std::string from;
    std::string to, cc, bcc;  // as typed: addresses and names of the address book
    std::string subject;
    std::string inReplyTo;  // a message's id without its brackets
    std::string body;
    bool html = false;
    bool useCopyTo = false;  // a copy of what is sent goes into this folder
    std::string copyToFolder;
    MailHeaderEnvelope::Priority importance = MailHeaderEnvelope::normalPriority;

    bool operator==(const ComposeFields&) const = default;

    void convertBodyToHtml();
    void convertBodyToText();
    void setImportance(std::uint32_t number);  // 0 to 2; any other is normal
};

}  // namespace ovx
