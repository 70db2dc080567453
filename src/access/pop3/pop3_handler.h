#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "access/pop3.h"
#include "accounts/accounts.h"
#include "message/mime/message_lines.h"
#include "service/service_listening_handler.h"
#include "store/account_control.h"
#include "store/standing_login.h"
namespace ovx {

// One mail program that collects its mail. It sees the messages that were in the inbox when it logged in, under the
// same numbers until it ends. What it deletes goes when it says QUIT, and only then. It does not lock the mailbox (RFC
// 1939 4), which other programs use at the same time.
class POP3Handler : public ServiceListeningHandler {
public:
    POP3Handler(Connection connection, POP3::Shared& shared);
    ~POP3Handler() override;

private:
    enum class When { always, beforeLogin, afterLogin };
    struct Command {  // the word is the whole line
        std::string_view word;
        When when;
        void (POP3Handler::*answer)();
    };
    struct LoginCommand {  // before a login; the rest of the line follows the word and a blank
        std::string_view word;
        void (POP3Handler::*answer)(const std::string& argument);
    };
    struct MailCommand {  // after it; the number of a message follows, which is not marked as deleted
        std::string_view word;
        std::string_view action;       // as the log calls it
        std::string_view whenDeleted;  // ends the refusal of a message that is marked
        void (POP3Handler::*answer)(const MailState& mail, const std::string& number);
    };
    static const Command commands[];
    static const LoginCommand loginCommands[];
    static const MailCommand mailCommands[];

    // --- The connection
    void replyIpBlocked() override;
    void replyTooManyConnections() override;
    void sendGreeting() override;
    void handleLine(const std::string& line) override;
    bool handleMailCommand(std::string_view line);  // false when it is none
    void onTick() override;
    void sendClosing() override;
    bool isAuthInProgress() const override { return mechanism_ != Mechanism::none; }
    std::string textForLog(const std::string& line) const override;

    void reply(std::string_view text) { queueLine(text); }
    bool isLoggedIn() const { return account_ != nullptr; }

    void handleCapa();
    void handleStls();
    void handleQuit();

    // --- Logging in (pop3_handler_login.cpp)
    LoginPlace loginPlace() const override;
    enum class Mechanism { none, plain, cramMD5, cramSHA1 };
    struct LoginReplies {
        std::string_view refused, notAllowed;
    };
    static const LoginReplies passReplies, authReplies;
    static constexpr std::string_view shutOut =
        "-ERR Incorrect username and password, or IP Address blocked due to too many login failures.";
    static constexpr std::string_view serverError = "-ERR Server Error, please restart from USER";
    void handleUser(const std::string& name);
    void handlePass(const std::string& password);
    void handleApop(const std::string& loginAndDigest);
    void handleAuth(const std::string& mechanism);
    void continueAuth(const std::string& line);
    void logIn(const SaslLogin& login, bool secure, const LoginReplies& replies);
    void completeLogin(Accounts::OpenAccount account, const std::string& name, const LoginReplies& replies);
    void refuseLogin(std::string_view answer, const std::string& name);  // it costs its time

    // --- The messages (pop3_handler_mails.cpp)
    void handleStat();
    void handleList();
    void handleUidl();
    void handleRset();
    void handleNoop() { reply("+OK No problem."); }
    void handleHelp();
    void handleListOne(const MailState& mail, const std::string& number);
    void handleUidlOne(const MailState& mail, const std::string& number);
    void handleRetr(const MailState& mail, const std::string& number);
    void handleDele(const MailState& mail, const std::string& number);
    std::optional<MailState> findMail(std::string_view number, std::string_view action, std::string_view whenDeleted);
    template <class Text>
    void listMails(const Text& textOf);
    std::string countAndSize(std::string_view between) const;  // of the messages that are not marked

    // All of it, or its header and so many lines of its body.
    void sendMessage(const MailState& mail, std::optional<int> bodyLines = {});
    enum class Sent { all, part, failed };
    Sent sendLines(MessageLines& lines, std::optional<int> bodyLines);
    bool queueMailLine(std::string_view piece, MessageLines& rest);  // with its further pieces

    static constexpr std::string_view client = "POP3";  // as the accounts know this service
    POP3::Shared& shared_;

    std::string challenge_;                  // of the greeting
    std::string userName_;                   // as the client gave it
    Mechanism mechanism_ = Mechanism::none;  // of an AUTH that waits for its answer
    Accounts::OpenAccount account_;          // null until somebody has logged in
    std::optional<StandingLogin> login_;     // with the account
    // As it was at the login, but for the marks of deletion: those are the client's own and are not on disk.
    AccountSubDirState inbox_;
};

}  // namespace ovx
