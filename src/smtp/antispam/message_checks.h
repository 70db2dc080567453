#pragma once
#include "smtp/antispam/sender_checks.h"
namespace ovx {

// Judges one mail, whose sender and recipients are known. It lives while the answer to one command is found.
class MessageChecks {
public:
    explicit MessageChecks(SenderChecks& sender) : sender_(sender) {}

    SpamVerdict checkStart();  // before its text is asked for
    SpamVerdict check();       // once that is finished
    void markAsFound() const;  // after that, once it is to be taken; the filter learns from it

private:
    bool isWhite() const;
    bool isBlack() const;
    SpamVerdict checkEarlierRecipients();
    SpamVerdict checkGreyList() const;
    SpamVerdict checkBayes();
    void learnByScore() const;

    SenderChecks& sender_;
    ClientChecks& client_ = sender_.client();
    const CheckContext& context_ = client_.context;
    const SPAMSettings& spam_ = context_.settings;
    Email& mail_ = sender_.mail();
    bool isBayesSpam_ = false;
};

}  // namespace ovx
