#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "access/imap4.h"
#include "access/imap4_command.h"
#include "access/imap4_mail_search.h"
#include "access/imap4_message_set.h"
#include "access/imap4_selected_folder.h"
#include "accounts/accounts.h"
#include "net/service/service_listening_handler.h"
#include "store/account_control.h"
namespace ovx {
class MessageUpload;

// One mail program at work on an account. What it is told of the selected folder always comes from the disk, and the
// numbers in its commands mean the messages that it was told of: see `IMAP4SelectedFolder`.
class IMAP4Handler : public ServiceListeningHandler {
public:
    IMAP4Handler(Connection connection, IMAP4::Shared& shared);
    ~IMAP4Handler() override;

private:
    // Whether the client hears of changes ahead of a command's answer. Where its numbers must keep their meaning,
    // messages that are gone are not told.
    enum class Updates { none, withoutExpunges, all };
    struct Command {
        std::string_view word;
        void (IMAP4Handler::*answer)();
        Updates updates = Updates::all;
    };
    static const Command commands[];

    // --- The connection
    void replyIpBlocked() override;
    void replyTooManyConnections() override;
    void replyAntiHammering() override;
    void sendGreeting() override;
    void handleLine(const std::string& line) override;
    void handleBytes(std::string_view bytes) override;
    void onTick() override;
    void sendClosing() override;
    bool isAuthInProgress() const override { return mechanism_ != Mechanism::none; }
    std::string textForLog(const std::string& line) const override;

    // --- Commands
    void takeCommandLine(const std::string& line);
    void takeLiteral(const IMAP4CommandReader::Literal& literal);
    void skipOctets(const std::string& line);  // those that a refused line announced
    void runCommand();

    const IMAP4Command& command() const { return reader_.command(); }
    std::vector<IMAP4Argument>& args() { return reader_.command().args; }
    // Answers of a command, behind its tag. They go out with what was queued before them: untagged lines go through
    // `queueLine`.
    void ok(std::string_view text) { answer(" OK ", text); }                    // ok("NOOP completed.")
    void no(std::string_view text) { answer(" NO ", text); }                    // no("Fetch Failure: ...")
    void no(std::string_view failure, MessageId reason);                        // no("Store", id): with its text
    void bad(std::string_view text) { answer(" BAD Protocol Error: ", text); }  // bad("Too few arguments.")
    void answer(std::string_view result, std::string_view text);
    // Each refuses the command when it answers false. `name` begins the answer: "Select".
    bool needsLogin(std::string_view name);
    bool needsSelected(std::string_view name);
    bool needsArguments(std::size_t least, std::size_t most);

    // --- The selected folder
    // Announces what changed since the client was last told. Fails when the folder cannot be read; when it is gone
    // nothing is selected any more.
    Status sendUpdates(Updates updates);
    void leaveFolder();

    // --- The session (imap4_handler_login.cpp)
    void handleCapability();
    void handleNoop();
    void handleLogout();
    void handleLogin();
    void handleAuthenticate();
    void continueAuthentication(const std::string& line);
    void handleStartTls();
    void handleIdle();
    void handleCheck();
    void completeLogin(std::string_view command, const SaslLogin& login, bool secure);
    void triggerRetrievals();

    // --- Folders (imap4_handler_folders.cpp)
    void handleSelect() { openFolder(false); }
    void handleExamine() { openFolder(true); }
    void openFolder(bool readOnly);
    void handleCreate();
    void handleDelete();
    void handleRename();
    void handleSubscribe();
    void handleUnsubscribe();
    void handleList();
    void handleLsub();
    void handleStatus();

    // --- Messages as a whole (imap4_handler_transfer.cpp)
    void handleAppend();  // once its message is announced
    void finishAppend();
    void handleClose();
    void handleExpunge() { expunge(false); }
    void expunge(bool uidMode);
    void handleCopy() { copy(false); }
    void copy(bool uidMode);

    // --- What is in them (imap4_handler_store.cpp, _fetch.cpp, _search.cpp)
    void handleStore() { store(false); }
    void store(bool uidMode);
    void handleFetch() { fetch(false); }
    void fetch(bool uidMode);
    Status fetchMessage(std::uint32_t number, const std::vector<IMAP4FetchItem>& items,
                        std::vector<std::uint32_t>& seen);
    void handleSearch() { search(false); }
    void search(bool uidMode);
    void handleUid();  // takes the word behind it off the arguments and calls one of the above

    static constexpr std::string_view client = "IMAP4";  // as the accounts know this service
    IMAP4::Shared& shared_;

    Accounts::OpenAccount account_;  // null until somebody has logged in
    IMAP4SelectedFolder selected_;
    IMAP4MailSearch search_{shared_.messages, [this](const MailState& mail) { return account_->findMailFile(mail); }};
    std::uint32_t changesSeen_ = ~0u;  // of the account, when the client was last told

    IMAP4CommandReader reader_;
    enum class Mechanism { none, plain, cramMD5, cramSHA1 };
    Mechanism mechanism_ = Mechanism::none;  // of an AUTHENTICATE that waits for its answer
    std::string challenge_;
    std::string idleTag_;                    // while IDLE runs
    std::unique_ptr<MessageUpload> upload_;  // while APPEND receives its message
    bool isSkipping_ = false;                // what comes belongs to a refused command
};

}  // namespace ovx
