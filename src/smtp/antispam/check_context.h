#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "core/logs/logging.h"
#include "message/email.h"
#include "platform/wake_up.h"
#include "records/smtp/spam_settings.h"
#include "service/anti_hammering.h"
#include "service/gen_systems.h"
#include "smtp/antispam/anti_spam_stores.h"
namespace ovx {

// What the anti-spam checks of all sessions share. Each part locks itself.
struct AntiSpamMemory {
    AntiHammer tarpitting;  // counts recipients who do not exist
    AntiHammer hostNames;   // blocks clients that called themselves by a bad name
    AntiHammer blackLists;  // blocks clients that real-time black lists name
    AntiSpamStores stores;
};

// Why somebody or something is not taken.
struct SpamRefusal {
    enum Kind {
        forGood,
        bySPF,    // for good too, and no login would help
        forNow,   // the client is to try again
        blocked,  // the connection is to end
    } kind;
    std::string text;  // for the client, with its tags replaced
};
using SpamVerdict = std::optional<SpamRefusal>;  // nothing when it passes

// What the checks of one session work with, whomever they judge. They log what they find and take their time where the
// settings ask for delays; the replies are the session's matter.
struct CheckContext {
    GenSystems& systems;
    const SPAMSettings& settings;
    AntiSpamMemory& memory;
    const Logging& log;
    const platform::WakeUp& stop;  // ends every wait
    IPAddress remote, local;
    std::string serverHost;
    EmailAddress administrator;

    bool applyTo(const Email& mail) const;
    void delay(unsigned seconds) const;  // of a minute at the most
    SpamRefusal refuse(const Email& mail, std::string_view text, SpamRefusal::Kind kind = SpamRefusal::forGood) const;

    void logSpam(std::string_view what) const { log.logResult("SPAM Detection Triggered", what, true); }
    void logWhite(std::string_view what) const { log.logResult("SPAM White List Check", what, true); }
    void logRefusedRecipient(const EmailAddress& recipient, std::string_view why) const;
    void logRefusedMessage(std::string_view why) const { log.logResult("Complete Email Transaction", why, false); }
};

}  // namespace ovx
