#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "core/jobs/named_turns.h"
#include "message/email.h"
#include "webmail/session/web_mail_api_session.h"
namespace ovx {

// All that somebody sends from a browser leaves through here. While one of his mails does, those of his other windows
// wait, so that each counts for the next.
class WayOut {
public:
    explicit WayOut(WebMailApiSession& api);

    struct Refusal {
        std::string_view error;  // for the page
        std::string reason;      // for the log
    };
    std::optional<Refusal> findRefusal(const Email& mail) const;  // nothing when it can go now
    [[nodiscard]] bool send(EmailPtr mail) const;                 // false: nothing is left of it

private:
    WebMailApiSession& api_;
    const NamedTurns::Hold turn_;
};

}  // namespace ovx
