#pragma once
#include "address/email_address.h"
#include "core/catalogue/message_store.h"
#include "core/result.h"
namespace ovx {

// What an account answers to those who write to it; part of "delivery.ini". "!S!" and "!F!" stand for the subject and
// the sender of the message that came.
// clang-format off
struct AutoResponses {
    bool             enabled = false;
    CutText<1024>    subject;
    CutLines<102400> body;
    bool             bodyIsFilePath = false;  // the body is read from a file when it is sent
    CutText<102400>  bodyFilePath;
    bool             useReplyTo = false;
    EmailAddress     replyTo;

    bool operator==(const AutoResponses&) const = default;
    void setDefaultTexts(const MessageStore& texts);
    Status validate() const;

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled",        r.enabled);
        field("subject",        r.subject);
        field("body",           r.body);
        field("bodyisfilepath", r.bodyIsFilePath);
        field("bodyfilepath",   r.bodyFilePath);
        field("usereplyto",     r.useReplyTo);
        field("replyto",        r.replyTo);
    }
};
// clang-format on

}  // namespace ovx
