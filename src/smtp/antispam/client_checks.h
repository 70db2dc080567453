#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/logs/logging.h"
#include "message/email.h"
#include "records/smtp/spam_settings.h"
#include "service/anti_hammering.h"
#include "service/gen_systems.h"
#include "smtp/antispam/anti_spam_stores.h"
#include "smtp/antispam/black_list_queries.h"
namespace ovx {

// What the anti-spam checks of all sessions share. Each part locks itself.
struct AntiSpamMemory {
    AntiHammer tarpitting;  // counts recipients who do not exist
    AntiHammer hostNames;   // blocks clients that called themselves by a bad name
    AntiHammer blackLists;  // blocks clients that real-time black lists name
    AntiSpamStores stores;
};

// The anti-spam checks of one SMTP connection, in the order of its conversation. What they find out about the client,
// its name, a sender or a recipient holds until the connection ends. They log what they find and take their time where
// the settings ask for delays; the replies are the session's matter. `mail` is always the transaction of now.
class ClientChecks {
public:
    struct Surroundings {
        GenSystems& systems;
        const SPAMSettings& settings;
        AntiSpamMemory& memory;
        const Logging& log;
        const platform::WakeUp& stop;  // ends every wait
        IPAddress remote, local;
        std::string serverHost;
        EmailAddress administrator;
    };
    explicit ClientChecks(Surroundings surroundings) : around_(std::move(surroundings)) {}

    struct Refusal {
        enum Kind {
            forGood,
            bySPF,    // for good too, and no login would help
            forNow,   // the client is to try again
            blocked,  // the connection is to end
        } kind;
        std::string text;  // for the client, with its tags replaced
    };
    using Verdict = std::optional<Refusal>;  // nothing when it passes

    bool isBlocked() const;  // for what it did in earlier connections
    void checkAddress();
    void delayGreeting() const;
    bool admitsHost(const Email& mail, std::string_view host);  // false when that name got the client blocked
    void checkSender(const Email& mail, const EmailAddress& sender);
    void delaySender(const Email& mail) const;

    Verdict checkRecipient(Email& mail, const EmailAddress& recipient);
    void delayRecipient(const Email& mail) const;
    void countRefusedRecipient();

    Verdict checkDataStart(const Email& mail) const;
    Verdict checkMessage(Email& mail);  // a finished one
    void markAsFound(Email& mail) const;
    void startMessage() { message_ = {}; }

private:
    bool applyTo(const Email& mail) const;
    bool isClientWhite() const { return white_.ip || white_.host || white_.sender; }
    bool isSenderDomainForged(const Email& mail, const EmailAddress& sender) const;
    void delay(unsigned seconds) const;

    Verdict checkBlackList(const Email& mail, const EmailAddress& recipient);
    Verdict checkTarpitting(const Email& mail, const EmailAddress& recipient) const;
    Verdict checkSenderDomain(const Email& mail) const;
    Verdict checkGreyList(const Email& mail, const EmailAddress& recipient);
    Verdict checkSpamTrap(const Email& mail, const EmailAddress& recipient);
    Verdict checkRBLs(const Email& mail, const EmailAddress& recipient);
    Verdict checkSPF(Email& mail, const EmailAddress& recipient);
    void askRBLs();
    std::optional<std::string> askSPF(Email& mail) const;  // the refusal's text

    Verdict checkGreyListAtEnd(const Email& mail) const;
    Verdict checkBayes(Email& mail);

    Refusal refuse(const Email& mail, std::string_view text, Refusal::Kind kind = Refusal::forGood) const;
    void logSpam(std::string_view what) const { around_.log.logResult("SPAM Detection Triggered", what, true); }
    void logWhite(std::string_view what) const { around_.log.logResult("SPAM White List Check", what, true); }
    void logRefusedMessage(std::string_view why) const;

    const Surroundings around_;
    const SPAMSettings& spam_ = around_.settings;
    std::string host_;  // as the client last called itself

    struct Listed {
        bool ip = false, host = false, sender = false, recipient = false;
        bool any() const { return ip || host || sender || recipient; }
    };
    Listed white_, black_;
    bool senderDomainFailed_ = false, spamTrapHit_ = false;
    struct {
        std::optional<BlackListQueries> queries;
        std::vector<std::size_t> listings;  // places of lists; each recipient adds them again
        bool refuse = false;
    } rbl_;
    struct {
        bool isAsked = false;  // once for the whole connection: later mails keep the verdict of the first
        std::optional<std::string> refuseText;
    } spf_;
    struct {
        bool greyListAtEnd = false, bayesSpam = false;
    } message_;
};

// The session's log line for a recipient who is not taken.
void logRefusedRecipient(const Logging& log, const EmailAddress& recipient, std::string_view why);

}  // namespace ovx
