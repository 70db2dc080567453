#include "access/imap4/imap4_handler.h"

#include <algorithm>
#include <utility>

#include "core/catalogue/message_store.h"
#include "core/text/strings.h"
namespace ovx {
namespace {
constexpr std::string_view noneExpected = "No arguments expected.";
}

IMAP4::IMAP4(GenSystems& systems, RetrievalTrigger& retrievals)
    : WithSettings({"imap4", "IMAP4", MessageId::imap4SettingsNotLoaded, MessageId::imap4SettingsNotSaved}, systems,
                   MessageId::imap4PortNotOpened),
      shared_{settings(), retrievals} {}

std::shared_ptr<ServiceListeningHandler> IMAP4::createHandler(ServiceListeningHandler::Connection connection) {
    return std::make_shared<IMAP4Handler>(std::move(connection), shared_);
}

IMAP4Handler::IMAP4Handler(Connection connection, IMAP4::Shared& shared)
    : ServiceListeningHandler(std::move(connection), IMAP4CommandReader::mostBytes), shared_(shared) {}
IMAP4Handler::~IMAP4Handler() {
    if (account_) account_->unwatch(wakeUp());
}

// clang-format off
const IMAP4Handler::Command IMAP4Handler::commands[] = {
    {"CAPABILITY",   "Capability",   When::always,      Updates::all,             {0, 0},               &IMAP4Handler::handleCapability},
    {"NOOP",         "Noop",         When::always,      Updates::all,             {0, 0},               &IMAP4Handler::handleNoop},
    {"LOGOUT",       "Logout",       When::always,      Updates::all,             {0, 0},               &IMAP4Handler::handleLogout},
    {"LOGIN",        "Login",        When::beforeLogin, Updates::all,             {2, 2},               &IMAP4Handler::handleLogin},
    {"AUTHENTICATE", "Authenticate", When::beforeLogin, Updates::all,             {1, 2},               &IMAP4Handler::handleAuthenticate},
    {"STARTTLS",     "StartTLS",     When::beforeLogin, Updates::all,             {0, 0, noneExpected}, &IMAP4Handler::handleStartTls},
    {"SELECT",       "Select",       When::afterLogin,  Updates::none,            {1, 1},               &IMAP4Handler::handleSelect},
    {"EXAMINE",      "Examine",      When::afterLogin,  Updates::none,            {1, 1},               &IMAP4Handler::handleExamine},
    {"CREATE",       "Create",       When::afterLogin,  Updates::all,             {1, 1},               &IMAP4Handler::handleCreate},
    {"DELETE",       "Delete",       When::afterLogin,  Updates::all,             {1, 1},               &IMAP4Handler::handleDelete},
    {"RENAME",       "Rename",       When::afterLogin,  Updates::all,             {2, 2},               &IMAP4Handler::handleRename},
    {"SUBSCRIBE",    "Subscribe",    When::afterLogin,  Updates::all,             {1, 1},               &IMAP4Handler::handleSubscribe},
    {"UNSUBSCRIBE",  "Unsubscribe",  When::afterLogin,  Updates::all,             {1, 1},               &IMAP4Handler::handleUnsubscribe},
    {"LIST",         "List",         When::afterLogin,  Updates::all,             {2, 2},               &IMAP4Handler::handleList},
    {"LSUB",         "Lsub",         When::afterLogin,  Updates::all,             {2, 2},               &IMAP4Handler::handleLsub},
    {"STATUS",       "Status",       When::afterLogin,  Updates::all,             {2, any},             &IMAP4Handler::handleStatus},
    {"APPEND",       "Append",       When::afterLogin,  Updates::all,             {0, any},             &IMAP4Handler::handleAppend},
    {"IDLE",         "Idle",         When::afterLogin,  Updates::all,             {0, 0, noneExpected}, &IMAP4Handler::handleIdle},
    {"CHECK",        "Check",        When::selected,    Updates::all,             {0, 0, noneExpected}, &IMAP4Handler::handleCheck},
    {"CLOSE",        "Close",        When::selected,    Updates::all,             {0, 0, noneExpected}, &IMAP4Handler::handleClose},
    {"EXPUNGE",      "Expunge",      When::selected,    Updates::all,             {0, 0},               &IMAP4Handler::handleExpunge},
    {"SEARCH",       "Search",       When::selected,    Updates::withoutExpunges, {1, any},             &IMAP4Handler::handleSearch},
    {"FETCH",        "Fetch",        When::selected,    Updates::withoutExpunges, {2, any},             &IMAP4Handler::handleFetch},
    {"STORE",        "Store",        When::selected,    Updates::withoutExpunges, {3, any},             &IMAP4Handler::handleStore},
    {"COPY",         "Copy",         When::selected,    Updates::none,            {2, 2},               &IMAP4Handler::handleCopy},  // it tells all when its work is done
    {"UID",          "Uid",          When::selected,    Updates::all,             {2, any},             &IMAP4Handler::handleUid},
};
const IMAP4Handler::UidCommand IMAP4Handler::uidCommands[] = {
    {"COPY",    {2, 2},   &IMAP4Handler::copy},
    {"STORE",   {3, any}, &IMAP4Handler::store},
    {"FETCH",   {2, any}, &IMAP4Handler::fetch},
    {"SEARCH",  {1, any}, &IMAP4Handler::search},
    {"EXPUNGE", {1, 1},   &IMAP4Handler::expunge},
};
// clang-format on

// --- The connection

void IMAP4Handler::replyIpBlocked() { sendCommand("* BYE Connection Closing: IP Address blocked by IMAP4 server."); }
void IMAP4Handler::replyTooManyConnections() {
    sendCommand("* BYE Connection Closing: Too many connections at the moment. Please try again later.");
}
void IMAP4Handler::sendClosing() {
    if (isConnected()) sendLine("* BYE Connection Closing: Timeout or forced closure.");
}

void IMAP4Handler::sendGreeting() {
    const std::string domain = systems().general.get()->primaryDomain;
    sendCommand("* OK Welcome to " + (domain.empty() ? localIp().toString() : domain) + ", with " +
                systems().messages.getFullServerName() + ".");
}

// The account changed, or what it may do.
void IMAP4Handler::onTick() {
    if (!account_) return;
    if (const Status allowed = login_->check(); !allowed) {
        sendCommand("* BYE Connection Closing: " + systems().messages.getText(allowed.error()));
        return closeConnection();
    }
    if (!isIdling_) return;
    const auto latest = selected_.isOpen() ? account_->getLatest(selected_.getDirUid()) : nullptr;
    if (latest)
        selected_.announce(*latest, true, [&](std::string_view line) { queueLine(line); });
    else
        sendUpdates(Updates::all);
    leaveGoneFolder();
}

// The words that may hold a password are hidden, also where it comes in a line of its own.
std::string IMAP4Handler::textForLog(const std::string& line) const {
    const bool continuesLogin = command().is("LOGIN") || command().is("AUTHENTICATE");
    if (isSkipping_ || continuesLine() || continuesLogin) return "***";
    const auto words = splitString(line.substr(0, 1000), ' ');
    for (std::size_t i = 0; i < words.size(); ++i) {  // in quotes too, and behind a tag of several words
        if (containsTextNoCase(words[i], "LOGIN")) return keepWords(line, int(i) + 1);
        if (containsTextNoCase(words[i], "AUTHENTICATE")) return keepWords(line, int(i) + 2);
    }
    return line;
}

// --- Commands

void IMAP4Handler::handleLine(const std::string& line) {
    if (continuesLine() || connection().isLineContinued()) return dropLongLine(line);
    if (isSkipping_) return skipAnnounced(line);
    if (upload_) return finishAppend(line);
    if (isIdling_) return continueIdle(line);
    if (isAuthInProgress()) return continueAuthentication(line);
    takeLine(line);
}

void IMAP4Handler::handleBytes(std::string_view bytes) {
    if (isSkipping_) return;
    if (upload_)
        upload_->add(bytes);
    else
        reader_.addOctets(bytes);
}

void IMAP4Handler::takeLine(const std::string& line) {
    using Outcome = IMAP4CommandReader::Outcome;
    const Outcome next = reader_.addLine(line);
    switch (next.kind) {
        case Outcome::complete: return runCommand();
        case Outcome::literal: return receiveLiteral(next.announced);
        case Outcome::message:
            if (startAppend(next.announced)) return receiveLiteral(next.announced);
            break;
        case Outcome::refused: queueLine(next.refusal); break;
    }
    endCommand();
    skipAnnounced(line);
}

void IMAP4Handler::receiveLiteral(const IMAP4CommandReader::Literal& literal) {
    if (!literal.isOnItsWay) queueLine("+ Send next part of command.");
    expectBytes(literal.size);
}

void IMAP4Handler::skipAnnounced(std::string_view line) {
    const auto literal = IMAP4CommandReader::findLiteral(line);
    isSkipping_ = literal && literal->isOnItsWay;
    if (isSkipping_) expectBytes(literal->size);
}

void IMAP4Handler::dropLongLine(const std::string& line) {
    constexpr std::size_t longestAnnouncement = 64;
    if (!continuesLine()) {
        longLineEnd_.clear();
        if (!isSkipping_) queueLine(IMAP4CommandReader::tooLong);
        if (!isIdling_) endCommand();
    }
    longLineEnd_ += line;
    longLineEnd_.erase(0, longLineEnd_.size() - std::min(longLineEnd_.size(), longestAnnouncement));
    if (!connection().isLineContinued()) skipAnnounced(longLineEnd_);
}

void IMAP4Handler::runCommand() {
    const auto found = std::ranges::find_if(commands, [&](const Command& known) { return command().is(known.word); });
    if (found == std::end(commands)) {
        bad("Unknown command.");
    } else {
        const bool isUidSearch = found->word == "UID" && !args().empty() && args()[0].is("SEARCH");
        sendUpdates(isUidSearch ? Updates::withoutExpunges : found->updates);  // it can name numbers too
        if (isConnected() && isAllowed(*found) && needsArguments(found->arguments)) (this->*found->answer)();
    }
    if (!isIdling_ && !isAuthInProgress()) endCommand();
}

void IMAP4Handler::endCommand() {
    reader_.reset();
    mechanism_ = Mechanism::none;
    challenge_.clear();
    upload_.reset();
    leaveGoneFolder();
}

void IMAP4Handler::answer(std::string_view result, std::string_view text) {
    queueLine(command().tag + std::string(result) + std::string(text));
}
void IMAP4Handler::no(std::string_view name, MessageId reason) {
    // Programs that make a folder with all above it go on at this code (RFC 5530).
    const std::string_view code = reason == MessageId::accountDirectoryAlreadyExists ? "[ALREADYEXISTS] " : "";
    no(std::string(code) + std::string(name) + " Failure: " + systems().messages.getText(reason));
}

bool IMAP4Handler::isAllowed(const Command& known) {
    const bool allowed = known.when == When::always || (known.when == When::beforeLogin && !account_) ||
                         (known.when == When::afterLogin && account_) ||
                         (known.when == When::selected && selected_.isOpen());
    if (!allowed && isFolderGone_)
        no(folderIsGone);
    else if (!allowed)
        bad(std::string(known.name) + " received in wrong state.");
    return allowed;
}
bool IMAP4Handler::needsArguments(const Arguments& expected) {
    const std::size_t count = args().size();
    if (count < expected.least) bad("Too few arguments.");
    if (count > expected.most) bad(expected.tooMany);
    return count >= expected.least && count <= expected.most;
}

void IMAP4Handler::handleUid() {
    for (const UidCommand& known : uidCommands) {
        if (!args()[0].is(known.word)) continue;
        args().erase(args().begin());
        if (needsArguments(known.arguments)) (this->*known.answer)(true);
        return;
    }
    no("UID Failure: Invalid UID command specified.");
}

// --- The selected folder

bool IMAP4Handler::sendUpdates(Updates updates, By whom) {
    if (!selected_.isOpen() || updates == Updates::none) return true;
    const bool withExpunges = updates == Updates::all;
    const bool isChanged = account_->checkForChanges(changesSeen_);  // before the look at what changed
    if (!isChanged && !(withExpunges && selected_.isBehind())) return true;

    const auto now = account_->viewDirectory(client, selected_.getName());
    const bool isGone =
        now ? now->getDirUid() != selected_.getDirUid() : now.error() == MessageId::accountDirectoryDoesNotExist;
    if (isGone) selected_.close();
    isFolderGone_ |= isGone && whom == By::others;
    if (!now || isGone) {
        changesSeen_ = ~0u;  // look again next time
        return false;
    }
    selected_.announce(*now, withExpunges, [&](std::string_view line) { queueLine(line); });
    return true;
}

// Only now: whoever has heard nothing of his command gives it again, and has his message twice.
void IMAP4Handler::leaveGoneFolder() {
    if (!std::exchange(isFolderGone_, false) || !isConnected()) return;
    sendCommand("* BYE Connection Closing: " + std::string(folderIsGone));
    closeConnection();
}

}  // namespace ovx
