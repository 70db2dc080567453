#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/accounts.h"
#include "core/text/strings.h"
#include "message/compose/limit_notices.h"
#include "message/incoming_text.h"
#include "records/smtp/smtp_settings.h"
#include "service/service_listening_handler.h"
#include "smtp/antispam/sender_checks.h"
#include "smtp/smtp.h"
namespace ovx {
class MessageChecks;

// One client that hands in mail, from its greeting to its last message. It keeps the settings that it began with.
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
    void sendGreeting() override;
    void handleLine(const std::string& line) override;
    std::chrono::milliseconds idleSince(std::chrono::milliseconds lastWord) const override {
        return lastWord + settlingTime;  // whoever is here has a mail to hand in
    }
    void sendClosing() override;
    std::string textForLog(const std::string& line) const override;

    void reply(std::string_view text);
    void reply(std::string_view text, const EmailAddress& address);  // the address follows in brackets
    void replyNoResources();                                         // and closes the connection
    std::string_view refusalCode() const { return usedEhlo_ ? "530 " : "550 "; }

    // --- The commands of a session
    void answerHelo(const std::string& line) { answerHello(line, false); }
    void answerEhlo(const std::string& line) { answerHello(line, true); }
    void answerHello(const std::string& line, bool extended);
    void answerRset(const std::string& line);
    void answerNoop(const std::string& line);
    void answerQuit(const std::string& line);
    void resetSession();
    bool startTransaction();
    void endTransaction();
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
    void refuseAuth(bool isShutOut);
    Result<std::string> checkLogin(const SaslLogin& login, bool secure, const LoginPlace& from);
    // For an account the login has to be right at each mail: it may be disabled by now, or have another password or
    // other limits. Without it the connection ends.
    bool isLoginStanding();
    Status takeAccount(const SaslLogin& login, bool secure, const LoginPlace* from = nullptr);
    bool isAuthInProgress() const override { return state_ == State::authExchange; }
    std::vector<std::string> getLoginPasswords(std::string_view login) const override;

    // --- Sender and recipients
    void answerMail(const std::string& line);
    void answerRcpt(const std::string& line);
    SenderChecks& sender();  // of the transaction; without a MAIL FROM it is nobody
    void refuseRecipient(const SpamRefusal& refusal);
    std::optional<std::string> askFirstServer(const EmailAddress& recipient) const;  // answers its refusal
    std::string_view reachedSendLimit(std::size_t recipients) const;                 // empty when there is none
    std::string_view sendLimitText(std::size_t recipients) const;  // why no such mail is taken today; empty when it is

    // --- The message
    void answerData(const std::string& line);
    bool appendTraceLine();
    void handleDataLine(const std::string& line);
    void failWriting(std::string_view action);
    void finishData();
    // Each answers the reply to the client.
    std::string completeData();
    std::string dropLooping();
    std::string dropTooLarge(std::string_view why) const;
    std::optional<std::string> askRecipients() const;  // answers the refusal when nobody would take it now
    std::string refuseFor(const Reception& why) const;
    std::string handOver(const MessageChecks& checks);
    LimitNotices notices() const;

    const std::shared_ptr<const SMTPSettings> settings_;
    const std::shared_ptr<const MailServerSettings> general_;
    SMTP::Shared& shared_;
    Accounts& accounts_;
    const std::string serverHost_;
    ClientChecks client_;

    State state_ = State::waitHello;
    static constexpr unsigned mostVainCommands = 100;  // RFC 5321 7.8
    unsigned vainCommands_ = 0;                        // that led nowhere since the last accepted mail or login
    std::string heloHost_;
    bool usedEhlo_ = false;

    bool relayAllowed_ = false, authenticated_ = false, popBeforeSMTP_ = false;
    bool accountLogin_ = false;  // the login was that of an account
    SaslLogin login_;            // of the account, also when it has just read its mail
    bool loginWasSecure_ = false;
    EmailAddress loginAddress_;  // the account that sends, where one is known
    DailySendLimits sendLimits_;
    Mechanism mechanism_ = Mechanism::plain;
    std::string challenge_;
    std::optional<std::string> loginUser_;  // in Base64, once it is known

    // The transaction. Its parts end with it, all at once.
    EmailPtr email_;                      // null when none could be made
    std::optional<SenderChecks> sender_;  // once one was judged
    std::optional<IncomingText> text_;    // from DATA on; it writes into the message
};

}  // namespace ovx
