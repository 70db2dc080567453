#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "address/email_address.h"
#include "core/ip_address.h"
#include "delivery/outgoing/recipient_outcome.h"
#include "message/email.h"
#include "platform/clock.h"
namespace ovx {

// Who has a message in the queue, and so a part of his share of it: whoever sent it, and each account that sends it on.
struct OutMailHolder {
    std::string name;      // see `Email::getHolder`
    bool sendsOn = false;  // what others write
};
// Of the message on its way to these recipients. A stranger who writes to an account answers for nothing beyond it.
std::vector<OutMailHolder> holdersOf(const Email& mail, const std::vector<Recipient>& recipients);

// What holds for a queued message from its first moment to its last.
struct OutMailEnvelope {
    IPAddress originalFromIp;               // of the client that handed the message in
    bool isFromHost = false;                // that is another server, and named all recipients itself
    EmailAddress from;                      // the envelope sender
    bool tellsSender = true;                // he may get notices
    bool isOfServer = false;                // an answer or a notice, which comes after people's mail
    NameList holders;                       // see `OutMailHolder`; the first one takes turns with others for it
    platform::FileTime queueEntryTime = 0;  // UTC

    std::string getHolder() const { return holders.empty() ? std::string() : holders.getItem(0); }

    explicit OutMailEnvelope(const Email& mail);  // that is queued now
    OutMailEnvelope() = default;
};

// What is known of a queued message, and the text of its status file. Plain data: `QueuedMail` owns what changes.
struct OutMailStatus : OutMailEnvelope {
    struct Waiting {
        Recipient address;
        RecipientOutcome outcome;
        unsigned mostTogether = 0;  // recipients in one transaction with him: a server has given up at more
        unsigned turn = 0;          // a server has given up at him, and he comes after all with a smaller one
    };
    std::vector<Waiting> notSentTo;
    std::vector<EmailAddress> sentTo;
    std::vector<Waiting> givenUp;                // whom the sender has named, for a confirmation
    platform::FileTime lastSendAttemptTime = 0;  // UTC; 0 while somebody waits for his first one
    unsigned sendAttemptCount = 0;               // of whoever had the fewest
    bool warningSent = false;

    // What stands in an old file counts as well, and whoever was served since it was written, as the lines below say.
    static OutMailStatus parse(std::string_view text);
    std::string text() const;
    // To be appended to the file once the recipient at this place of `notSentTo` has the mail. Half of it says nothing.
    static std::string servedLine(std::size_t place);

    bool isServed() const { return notSentTo.empty(); }
    bool hasRefused() const;  // somebody, for good
    std::vector<std::string> collectDomains()
        const;  // of who waits: each once, in the order in which they first appear
};

}  // namespace ovx
