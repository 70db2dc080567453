#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "access/imap4.h"
#include "access/imap4/imap4_command.h"
#include "access/imap4/imap4_mail_search.h"
#include "access/imap4/imap4_message_set.h"
#include "access/imap4/imap4_selected_folder.h"
#include "access/imap4/message_upload.h"
#include "accounts/accounts.h"
#include "service/service_listening_handler.h"
#include "store/account_control.h"
#include "store/standing_login.h"
#include "store/stored_message.h"
namespace ovx {

// One mail program at work on an account. What it is told of the selected folder always comes from the disk, and the
// numbers in its commands mean the messages that it was told of: see `IMAP4SelectedFolder`.
class IMAP4Handler : public ServiceListeningHandler {
public:
    IMAP4Handler(Connection connection, IMAP4::Shared& shared);
    ~IMAP4Handler() override;

private:
    // What the client hears of changes ahead of a command's own answers. While the numbers in a command must keep their
    // meaning, nothing is said of messages that are gone (RFC 3501 7.4.1).
    enum class Updates { none, withoutExpunges, all };
    enum class When { always, beforeLogin, afterLogin, selected };  // selected: while a folder is
    struct Arguments {                                              // how many it takes
        std::size_t least, most;
        std::string_view tooMany = "Too many arguments.";
    };
    static constexpr std::size_t any = IMAP4CommandReader::mostArguments;
    struct Command {
        std::string_view word, name;  // as it is sent, and as refusals have it
        When when;
        Updates updates;
        Arguments arguments;
        void (IMAP4Handler::*answer)();
    };
    static const Command commands[];
    struct UidCommand {
        std::string_view word;
        Arguments arguments;
        void (IMAP4Handler::*answer)(bool uidMode);
    };
    static const UidCommand uidCommands[];

    // --- The connection
    void onAccepted() override { keepLongLines(true); }  // to know where one ends that is refused
    void replyIpBlocked() override;
    void replyTooManyConnections() override;
    std::chrono::milliseconds idleSince(std::chrono::milliseconds lastWord) const override {
        return upload_ ? lastWord + settlingTime : lastWord;
    }
    void sendGreeting() override;
    void handleLine(const std::string& line) override;
    void handleBytes(std::string_view bytes) override;
    void onTick() override;
    void sendClosing() override;
    bool isAuthInProgress() const override { return mechanism_ != Mechanism::none; }
    std::string textForLog(const std::string& line) const override;

    // --- Commands
    void takeLine(const std::string& line);
    void receiveLiteral(const IMAP4CommandReader::Literal& literal);
    void runCommand();
    void endCommand();
    void dropLongLine(const std::string& line);
    // A refused line can announce octets that are on their way all the same: they are no commands.
    void skipAnnounced(std::string_view line);

    const IMAP4Command& command() const { return reader_.command(); }
    std::vector<IMAP4Argument>& args() { return reader_.command().args; }
    // The answers to a command, behind its tag. Lines without a tag go through `queueLine`; all go out in their order.
    void ok(std::string_view text) { answer(" OK ", text); }  // ok("NOOP completed.")
    void no(std::string_view text) { answer(" NO ", text); }  // no("Fetch Failure: Invalid message set.")
    void no(std::string_view name, MessageId reason);         // no("Fetch", reason): "Fetch Failure: " and its text
    void bad(std::string_view text) { answer(" BAD Protocol Error: ", text); }  // bad("Too few arguments.")
    void answer(std::string_view result, std::string_view text);
    // Each refuses the command when it answers false.
    bool isAllowed(const Command& known);  // "Select received in wrong state."
    bool needsArguments(const Arguments& expected);

    // --- The selected folder
    // Tells what changed since the client was last told. False when the folder cannot be read just now, or is gone.
    // Then nothing is selected any more, and when it was not the client's own command that took it away, the client has
    // to connect again once its command is answered: it would ask for the folder's mail for ever.
    enum class By { others, client };
    bool sendUpdates(Updates updates, By whom = By::others);
    void leaveGoneFolder();
    static constexpr std::string_view folderIsGone = "The selected folder was renamed or deleted.";

    // --- The session (imap4_handler_session.cpp)
    void handleCapability();
    void handleNoop();
    void handleLogout();
    void handleLogin();
    void handleAuthenticate();
    void continueAuthentication(const std::string& line);
    void handleStartTls();
    void handleIdle();
    void continueIdle(const std::string& line);
    void handleCheck();
    struct LoginAnswers {
        std::string_view name, refused, completed;
    };
    void logIn(const SaslLogin& login, bool secure, const LoginAnswers& answers);
    void refuseLogin(std::string_view name, std::string_view why, bool isShutOut);

    // --- Folders (imap4_handler_folders.cpp)
    void handleSelect() { openFolder(false); }
    void handleExamine() { openFolder(true); }
    void openFolder(bool readOnly);
    std::size_t resetRecentFlags(AccountSubDirState& listing);
    void handleClose();
    void handleCreate();
    void handleDelete();
    void handleRename();
    void handleSubscribe();
    void handleUnsubscribe();
    void handleList();
    void handleLsub();
    std::string listLine(std::string_view name, std::string_view attributes) const;
    void handleStatus();
    bool subscribesAutomatically() const { return shared_.settings.get()->subscribeAutomatically; }
    void logStatus(std::string_view action, std::string_view details, Status status) const;

    // --- Whole messages (imap4_handler_transfer.cpp)
    void handleAppend();  // without a message
    bool startAppend(const IMAP4CommandReader::Literal& message);
    void finishAppend(const std::string& line);
    void handleExpunge() { expunge(false); }
    void expunge(bool uidMode);
    void handleCopy() { copy(false); }
    void copy(bool uidMode);

    // --- What is in them (imap4_handler_store.cpp, imap4_handler_fetch.cpp, imap4_handler_search.cpp)
    void handleStore() { store(false); }
    void store(bool uidMode);
    Status storeFlags(const std::vector<std::uint32_t>& numbers, const std::vector<std::uint32_t>& uids,
                      FlagChange change, bool uidMode);
    void handleFetch() { fetch(false); }
    void fetch(bool uidMode);
    Status fetchMessage(std::uint32_t number, const std::vector<IMAP4FetchItem>& items, bool checksSize,
                        std::vector<std::uint32_t>& read);
    void handleSearch() { search(false); }
    void search(bool uidMode);
    bool decodeSearchTexts();
    void handleUid();  // one of the five above; the word that names it is taken off the arguments

    static constexpr std::string_view client = "IMAP4";  // as the accounts know this service
    IMAP4::Shared& shared_;

    Accounts::OpenAccount account_;       // null until somebody has logged in
    std::optional<StandingLogin> login_;  // with the account
    IMAP4SelectedFolder selected_;
    bool isFolderGone_ = false;  // by somebody else's hand, and the client has to hear of it
    IMAP4MailSearch search_{shared_.messages, [this](const MailState& mail, MessageLines& file) {
                                return openStoredMessage(*account_, mail, file);
                            }};
    std::uint32_t changesSeen_ = ~0u;  // of the account, when the client was last told

    IMAP4CommandReader reader_;  // holds the command until it is answered
    enum class Mechanism { none, plain, cramMD5, cramSHA1 };
    struct LoginMechanism {
        std::string_view name;
        Mechanism mechanism;
    };
    static const LoginMechanism loginMechanisms[];
    Mechanism mechanism_ = Mechanism::none;  // of an AUTHENTICATE that waits for the client's response
    std::string challenge_;
    bool isIdling_ = false;
    std::unique_ptr<MessageUpload> upload_;  // while APPEND receives its message
    bool isSkipping_ = false;                // what comes next belongs to a refused command
    std::string longLineEnd_;                // of a line that is dropped
};

}  // namespace ovx
