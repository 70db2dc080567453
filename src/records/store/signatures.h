#pragma once
#include "core/catalogue/message_store.h"
#include "core/result.h"
#include "core/settings/settings_fields.h"
namespace ovx {

// What the web pages put below new messages and below replies; the file "signtr.ini" of an account.
// clang-format off
struct Signatures {
    bool            enabled = false;
    CutLines<10240> signature;
    bool            enableReplyForward = false;
    CutLines<10240> signatureReplyForward;

    bool operator==(const Signatures&) const = default;
    void setDefaultSignature(const MessageStore& texts) { signature = defaultText(texts); }
    void setDefaultReplyForwardSignature(const MessageStore& texts) { signatureReplyForward = defaultText(texts); }
    Status validate() const { return {}; }  // its texts cannot be too long

    template <class Record, class Field>
    static void eachField(Record& r, Field&& field) {
        field("enabled",               r.enabled);
        field("signature",             r.signature);
        field("enablereplyforward",    r.enableReplyForward);
        field("signaturereplyforward", r.signatureReplyForward);
    }

private:
    static std::string defaultText(const MessageStore& texts) { return texts.getText(MessageId::defaultSignature); }
};
// clang-format on

}  // namespace ovx
