#pragma once
#include <string>
#include <string_view>

#include "core/catalogue/message_store.h"
#include "message/service_neighbours.h"
namespace ovx {

// The notices that stand in for a message beyond a limit. Each answers false when a notice could not be made or was not
// taken. To an address that is none, none goes.
struct LimitNotices {
    MessageIntake& intake;
    std::string_view source;  // for the intake's log
    const MessageStore& texts;
    std::string serverHost;
    EmailAddress administrator;

    // One for each recipient: who else got the mail is nobody's business.
    [[nodiscard]] bool sendTooLarge(const Email& mail) const;
    // To its sender, when he may be told.
    [[nodiscard]] bool sendTooManyHops(const Email& mail, unsigned hopCount, unsigned maxHopCount) const;
};

}  // namespace ovx
