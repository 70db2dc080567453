#pragma once
#include <optional>
#include <string_view>

#include "message/mail_fate.h"
namespace ovx {

// Where mail for an address leads.
enum class Reach {
    mailbox,
    mailingList,
    firstServer,  // to the first server of a domain that is backed up
    elsewhere,    // to another server
    notKnown,     // a file that has a say could never be read
    switchedOff,  // whom it is for is known, but disabled, or with his group or his domain: it waits for him
    nobody,       // one of this server's domains, and nobody there has that name
};

// The answer to "would he take this mail now?". For somebody on another server it is yes: only that one can tell.
struct Reception {
    Reach reach = Reach::elsewhere;
    std::optional<Obstacle> obstacle = {};  // nothing: he would
    std::string_view reason = {};           // for the log, and for a sender who may know it
    explicit operator bool() const { return !obstacle; }
};
inline bool isHere(Reach reach) { return reach == Reach::mailbox || reach == Reach::mailingList; }
inline constexpr Reception listIsDone{Reach::mailingList, Obstacle::lasting,
                                      "The mailing list has reached its limit of messages for today."};
inline constexpr Reception listReachesNobody{Reach::mailingList, Obstacle::final, "The mailing list reaches nobody."};
Reception receptionAt(Reach reach);            // as far as the registry alone knows
Reception refusalOf(MessageId accountsError);  // by a mailbox

}  // namespace ovx
