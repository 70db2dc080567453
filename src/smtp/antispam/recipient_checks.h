#pragma once
#include "smtp/antispam/sender_checks.h"
namespace ovx {

// Judges one recipient, for himself alone, while he is being named.
class RecipientChecks {
public:
    RecipientChecks(SenderChecks& sender, const EmailAddress& recipient) : sender_(sender) {
        found_.address = recipient;
    }
    SpamVerdict check();
    void accept() const { sender_.add(found_); }  // the mail has him now
    void delay() const;

private:
    SpamVerdict checkBlackList();
    SpamVerdict checkTarpitting() const;
    SpamVerdict checkSenderDomain() const;
    SpamVerdict checkGreyList();
    SpamVerdict checkSpamTrap() const;
    SpamVerdict checkRBLs() const;
    SpamVerdict checkSPF() const;

    SpamRefusal refuse(std::string_view text, SpamRefusal::Kind kind = SpamRefusal::forGood) const {
        return context_.refuse(mail_, text, kind);
    }
    void logRefused(std::string_view why) const { context_.logRefusedRecipient(found_.address, why); }

    SenderChecks& sender_;
    ClientChecks& client_ = sender_.client();
    const CheckContext& context_ = client_.context;
    const SPAMSettings& spam_ = context_.settings;
    const Email& mail_ = sender_.mail();
    RecipientFindings found_;
};

}  // namespace ovx
