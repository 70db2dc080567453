#pragma once
#include <string>
#include <vector>

#include "core/logs/logging.h"
#include "message/email.h"
#include "service/gen_systems.h"
namespace ovx {

// Why somebody does not get his mail.
enum class Obstacle {
    busy,     // his mailbox, with something long: it says when it is free; or the outgoing queue, with others' mail
    passing,  // a file that cannot be read, a scanner that has no time, a disk
    lasting,  // until somebody does something about it: a full mailbox, a service that is off
    overdue,  // any of these, for as long as mail should wait
    final,    // he refuses it, or does not exist
};

// What becomes of a mail for somebody who cannot have it now, or ever. This is the one place that decides it: whoever
// brings mail to people asks here for each of them, and nobody drops one by himself.
//
//                   an account sent it on     its sender may be told     neither
//     passing       waits                     waits                      waits
//     lasting       waits                     is told                    waits
//     overdue       goes back                 is told                    waits on: a mailbox here can always wait
//     final         goes back                 is told                    ends, and the log says so
//
// Where both the sender and an account have named him, each gets what is his. What an account sends on and has itself
// ends once it is overdue. Where neither would hear of a mail that this server took as the backup of another one, the
// administrator gets it, with the reason. That mail waits for him, and where he can never have it, a person finds it on
// the disk. What a retrieval brings to nobody waits, or ends, on the server that still has it.
struct Fate {
    bool waits = false;     // with all that was promised to its recipient
    bool goesBack = false;  // to those who sent it on, and stays there
    bool isTold = false;    // the sender, by a notice
    bool isKept = false;    // by the administrator
    bool isSetAside = false;
    bool ends() const { return !waits && !goesBack && !isTold && !isKept && !isSetAside; }
};
Fate fateOf(const Recipient& recipient, Obstacle obstacle, bool maySenderBeTold);

// Somebody without his mail.
struct Unserved {
    Recipient recipient;
    Obstacle obstacle;
    std::string reason;          // for the sender and the log
    bool isNoticeWanted = true;  // by the settings
};
// For the log: "From=..., To=...: REASON", and what becomes of it.
std::string describeFate(const EmailAddress& sender, const Unserved& unserved, const Fate& fate);

// Does for a message what its recipients' fates say. One notice for all of whom its sender hears, and one message for
// all who get it back, are added to `newMails`; whoever is still on the envelope need not bring it back to them again.
// Answers who waits: everybody while there is no room to write these. That somebody has to do something about it, the
// log says at the first try.
[[nodiscard]] std::vector<Recipient> settle(Email& mail, const std::vector<Unserved>& unserved,
                                            const GenSystems& systems, const Logging& log,
                                            std::vector<EmailPtr>& newMails, bool isFirstTry = false);

// Addresses a message to those who sent it on to these recipients, and answers who they are.
NameList addressToOwners(const std::vector<Recipient>& recipients, EmailEnvelope& envelope);

}  // namespace ovx
