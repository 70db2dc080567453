#pragma once
#include <climits>
#include <compare>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "address/email_address.h"
#include "core/ip_address.h"
#include "core/text/strings.h"
#include "delivery/outgoing/recipient_outcome.h"
#include "message/email.h"
#include "platform/clock.h"
namespace ovx {

// Whose place a message takes in the queue, as long as a recipient of his waits: `OutMail::hasRoomFor` says how many he
// may have.
struct OutMailHolder {
    std::string name;      // see `Email::getHolder`
    std::string customer;  // among whose places it is, too; empty where there is but one customer

    static constexpr std::string_view strangers = "*";  // all of them are one customer
    // What they have the accounts and lists of a customer send on is his, but takes no place of what he writes himself.
    static std::string sendingOn(const std::string& customer) { return ">" + customer; }
    // And so are his automatic answers. They can have these sent to a host that takes nothing, so each domain to which
    // they go holds its own.
    static std::string answering(const std::string& customer) { return "<" + customer; }
    // Of all customers together.
    static OutMailHolder allAnswers() { return {"", answering("")}; }
    static OutMailHolder allOfStrangers() { return {std::string(strangers), ""}; }  // with the answers
    bool isAnswer() const { return customer.starts_with('<'); }
    bool isCausedByStrangers() const { return isAnswer() || customer.starts_with('>'); }
    const std::string& party() const { return customer.empty() ? name : customer; }  // that takes turns with others
    auto operator<=>(const OutMailHolder&) const = default;
};
inline OutMailHolder holderOf(const Recipient& recipient, const OutMailHolder& sender) {
    if (recipient.broughtBy.empty()) return sender;
    return {toLowerCase(recipient.broughtBy), OutMailHolder::sendingOn(recipient.customer)};
}
// Each once, the sender first.
template <class Recipients>
std::vector<OutMailHolder> holdersOf(Recipients&& recipients, const OutMailHolder& sender) {
    std::vector<OutMailHolder> holders;
    std::set<std::string_view, LessNoCase> known;
    for (const Recipient& one : recipients)
        if (known.insert(one.broughtBy).second)
            holders.insert(one.broughtBy.empty() ? holders.begin() : holders.end(), holderOf(one, sender));
    return holders;
}

// Recipients in one transaction, where no server has given up at them yet.
constexpr unsigned asManyAsUsual = UINT_MAX;

// What holds for a queued message from its first moment to its last.
struct OutMailEnvelope {
    IPAddress originalFromIp;               // of the client that handed the message in
    bool isFromHost = false;                // that is another server, and named all recipients itself
    EmailAddress from;                      // the envelope sender
    bool tellsSender = true;                // he may get notices
    bool isOfServer = false;                // an answer or a notice, which comes after people's mail
    OutMailHolder sender;                   // of whom nobody else has brought in
    platform::FileTime queueEntryTime = 0;  // UTC

    OutMailEnvelope(const Email& mail, OutMailHolder sender);  // that is queued now
    OutMailEnvelope() = default;
};

// What is known of a queued message, and the text of its status file. Plain data: `QueuedMail` owns what changes.
struct OutMailStatus : OutMailEnvelope {
    struct Waiting {
        Recipient address;
        RecipientOutcome outcome;
        unsigned mostTogether = asManyAsUsual;  // in one transaction with him: a server has given up at more
        unsigned turn = 0;  // a server has given up at him, and he comes after all with a smaller one
    };
    std::vector<Waiting> notSentTo;
    std::vector<EmailAddress> sentTo;            // of whom the sender hears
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
    // Of who waits: each once, in the order in which they first appear.
    std::vector<std::string> collectDomains() const;
    std::vector<OutMailHolder> collectHolders() const;
};

}  // namespace ovx
