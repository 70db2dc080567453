#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/accounts.h"
#include "core/text/strings.h"
#include "message/email.h"
#include "records/smtp/smtp_settings.h"
#include "service/service_listening_handler.h"
#include "smtp/antispam/black_list_queries.h"
#include "smtp/smtp.h"
namespace ovx {

// One client that hands in mail, from its greeting to its last message. It keeps the settings that it began with. What
// the anti-spam checks found out, about the client, its name, a sender or a recipient, holds until the connection ends.
class SMTPHandler : public ServiceListeningHandler {
public:
    SMTPHandler(Connection connection, std::shared_ptr<const SMTPSettings> settings, SMTP::Shared& shared);
    ~SMTPHandler() override;

private:
    enum class State { waitHello, authExchange, ready, receivingData };
    struct Command {
        std::string_view word;  // what the line begins with
        bool afterHello;        // else it may come at any time
        void (SMTPHandler::*answer)(const std::string& line);
    };
    static const Command commands[];

    // --- The connection
    void onAccepted() override;
    bool isIpAllowed() override;
    void replyIpBlocked() override;
    void replyTooManyConnections() override;
    bool allowDespiteAntiHammering() override { return authenticated_ || popBeforeSMTP_; }
    void replyAntiHammering() override;
    void sendGreeting() override;
    void handleLine(const std::string& line) override;
    void sendClosing() override;
    std::string textForLog(const std::string& line) const override;

    void reply(std::string_view text) { queueLine(withoutLineBreaks(text)); }
    void reply(std::string_view text, const EmailAddress& address);  // the address follows in brackets
    void replyNoResources();                                         // and closes the connection
    std::string_view refusalCode() const { return usedEhlo_ ? "530 " : "550 "; }
    void delay(unsigned seconds);  // a minute at the most

    // --- The commands of a session
    void answerHelo(const std::string& line) { answerHello(line, false); }
    void answerEhlo(const std::string& line) { answerHello(line, true); }
    void answerHello(const std::string& line, bool extended);
    bool admitsHost();  // false when the client's name got it blocked
    void answerRset(const std::string& line);
    void answerNoop(const std::string& line);
    void answerQuit(const std::string& line);
    void resetSession();
    bool startTransaction();
    bool mayRelay() const;
    void updateRelayPermission();

    // --- Logging in, and TLS
    enum class Mechanism { plain, login, cramMD5, cramSHA1 };
    void answerStartTLS(const std::string& line);
    void answerAuth(const std::string& line);
    void continueAuth(const std::string& line);
    void continueAuthLogin(const std::string& line);
    void finishAuth(const Authentication& login, bool secure);
    void endAuth(std::string_view answer);
    bool checkLogin(const SaslLogin& login, bool secure);
    bool isAuthInProgress() const override { return state_ == State::authExchange; }
    std::vector<std::string> getLoginPasswords(std::string_view login) const override;

    // --- Sender and recipients
    void answerMail(const std::string& line);
    void checkSender(const EmailAddress& sender);
    bool isSenderDomainForged(const EmailAddress& sender) const;
    void answerRcpt(const std::string& line);
    void countTarpittingFailure();
    std::string_view sendLimitText() const;  // why no more mail is taken today; empty when it is

    // Each answers false when it has refused the recipient.
    bool passesSpamChecks(const EmailAddress& recipient);
    bool passesBlackList(const EmailAddress& recipient);
    bool passesTarpitting(const EmailAddress& recipient);
    bool passesSenderDomain();
    bool passesGreyList(const EmailAddress& recipient);
    bool passesSpamTrap(const EmailAddress& recipient);
    bool passesRBLs(const EmailAddress& recipient);
    bool passesSPF(const EmailAddress& recipient);
    bool refuseRecipient(std::string_view code, std::string_view text);  // answers false
    void logRefusedRecipient(const EmailAddress& recipient, std::string_view why) const;

    // --- What name servers say of the client. Both answer false when mail from it is to be refused.
    bool checkRBL();
    bool checkSPF();

    // --- The message
    struct Refusal {
        std::string reason;
        bool isTemporary = false;
    };
    static Refusal notNow() { return {"Unable to accept mail, please try again later.", true}; }
    void answerData(const std::string& line);
    bool appendTraceLine();
    void handleDataLine(const std::string& line);
    bool appendDataLine(std::string_view line);
    void finishData();
    std::optional<Refusal> completeData();
    std::optional<Refusal> checkGreyListAtEnd();
    std::optional<Refusal> checkDKIM();
    std::optional<Refusal> checkBayes();
    std::optional<Refusal> handOver();
    void markAsFound();
    std::optional<Refusal> sendNotice(MessageId subject, MessageId body, const EmailAddress& recipient, int hopCount);

    // --- Anti-spam in general
    bool spamChecksApply() const;
    bool isClientWhite() const { return white_.ip || white_.host || white_.sender; }
    void logSpam(std::string_view what) const { log().logResult("SPAM Detection Triggered", what, true); }
    void logWhite(std::string_view what) const { log().logResult("SPAM White List Check", what, true); }
    std::string filled(std::string_view text) const;  // a refusal text with its tags replaced
    void mark(const SpamActions& actions);
    void mark(const CustomEvent& event);

    const std::shared_ptr<const SMTPSettings> settings_;
    const SPAMSettings& spam_;  // part of them
    SMTP::Shared& shared_;
    Accounts& accounts_;

    // The general settings as the connection found them.
    std::string serverHost_;
    EmailAddress adminAddress_;
    unsigned maxMailSizeKB_ = 0;

    State state_ = State::waitHello;
    std::string heloHost_;
    bool usedEhlo_ = false;

    bool relayAllowed_ = false, authenticated_ = false, popBeforeSMTP_ = false;
    bool accountLogin_ = false;  // the login was that of an account
    EmailAddress loginAddress_;  // the account that sends, where one is known
    DailySendLimits sendLimits_;
    Mechanism mechanism_ = Mechanism::plain;
    std::string challenge_;
    std::optional<std::string> loginUser_;  // in Base64, once it is known

    // The transaction.
    EmailPtr email_;         // null when none could be made
    unsigned hopCount_ = 0;  // "Received:" lines, the server's own too
    bool greyListAtEnd_ = false, bayesSpam_ = false;

    // What was found, for the whole connection.
    struct Listed {
        bool ip = false, host = false, sender = false, recipient = false;
        bool any() const { return ip || host || sender || recipient; }
    };
    Listed white_, black_;
    bool senderDomainFailed_ = false, spamTrapHit_ = false;
    std::optional<BlackListQueries> rblQueries_;
    std::vector<std::size_t> rblListings_;  // places of lists; each recipient adds them again
    bool rblRefuse_ = false;
    std::optional<std::string> spfRefuseText_;
    bool spfDone_ = false;
};

}  // namespace ovx
