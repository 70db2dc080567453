#include "retrieval/download/pop3_download.h"

#include <algorithm>
#include <span>
#include <utility>

#include "accounts/accounts.h"
#include "core/text/strings.h"
#include "message/email_troubles.h"
#include "platform/clock.h"
#include "store/account_control.h"
namespace ovx {
namespace {
constexpr unsigned mostConnections = 100'000;  // with five messages each it takes this many for a full listing
constexpr unsigned mostFailures = 3;           // then a message is given up, and stays on its server for good
constexpr std::uint64_t spareBytes = 2048;     // for what the server adds to a message
// A message that is slower than 1 KB a second over some minutes waits until the others are here.
constexpr std::chrono::seconds slowFor = std::chrono::minutes(5);

constexpr std::string_view accessError = "Retrieved email failed due to access error.";

std::string noServer(const POP3RetrConnection& mailbox) {
    return std::string("No POP3 server answers there") +
           (mailbox.useSSL && mailbox.requireSSL ? " that has a trusted certificate." : ".");
}
// RFC 2449 and 3206: it says nothing about the password.
bool isPassing(std::string_view refusal) {
    constexpr std::string_view codes[] = {"[IN-USE]", "[LOGIN-DELAY]", "[SYS/TEMP]"};
    return std::ranges::any_of(codes, [&](std::string_view code) { return containsTextNoCase(refusal, code); });
}
}  // namespace

POP3Download::POP3Download(Order order)
    : POP3Client(order.systems.pool, ipLookupModeFromSetting(order.systems.general.get()->ipLookupMode.value),
                 order.log, order.request.connection, order.timeout),
      order_(std::move(order)),
      general_(order_.systems.general.get()),
      delivery_(request_, {.systems = order_.systems,
                           .neighbours = order_.neighbours,
                           .settings = settings_,
                           .general = *general_,
                           .log = log(),
                           .logTransfer = [this](std::string_view text, bool success) { logTransfer(text, success); },
                           .stop = stopSignal()}) {}

void POP3Download::transfer() {
    struct LastAct {  // also when the job throws: the mailbox would count as being processed for good
        POP3Download& download;
        ~LastAct() {
            download.account_.reset();
            download.hasEnded_ = true;
            download.order_.ended();
        }
    } const lastAct{*this};
    log().logResult("Start Download", request_.describe(), true);
    setBareLfLineEnds(settings_.useConvertBareLFs);
    runSession();
}

void POP3Download::runSession() {
    if (!checkUser() || !loadState()) return;
    Visit last = Visit::moreToFetch;
    bool hasBroughtMail = false;
    std::string failure;
    for (unsigned i = 0; i < mostConnections && last == Visit::moreToFetch; ++i) {
        deleted_.clear();
        const unsigned before = downloaded_;
        last = visit();
        failure = failure_;  // QUIT may have one of its own
        (void)saveState();   // first: QUIT makes the deletions final
        const bool isCutOff = !isConnected();
        const bool isFinal = !isCutOff && quit();
        isListed_ = isFinal && isListed_ && !listsEachTime_;
        if (isListed_) renumber();
        if (last == Visit::tidiedUp) {
            mostToTidyUp_ = isFinal ? 0 : deleted_.size() / 2;
            const bool isDone = isFinal && toFetch_.empty();
            last = isDone ? Visit::complete : stopSignal().isSet() ? Visit::failed : Visit::moreToFetch;
            continue;
        }
        if (!isFinal && !deleted_.empty()) mostToTidyUp_ = deleted_.size() + 1;  // with the one that had no answer
        // Some servers end a connection after so many messages or minutes. Where the next one fails at its first
        // message, that is left out, and the others come.
        const bool hadBroughtMail = std::exchange(hasBroughtMail, downloaded_ > before);
        if (isCutOff && (hasBroughtMail || hadBroughtMail) && settings_.ifMaxMailsReachedReconnect &&
            !stopSignal().isSet())
            last = Visit::moreToFetch;
    }
    logTransfer("Retrieval complete, downloaded " + uintToString(downloaded_) + " emails.",
                last != Visit::failed || downloaded_ > 0);
    failure_ = last == Visit::failed ? failure : "";
}

bool POP3Download::checkUser() {
    if (!(request_.automatic ? request_.automatic->validate() : mailbox().validate()))
        return fail("Settings are invalid.");
    if (request_.automatic) return delivery_.hasTakers();

    const EmailAddress& user = request_.user;
    auto account = order_.systems.accounts->openAccount(retrievalSource, user.getLocalPart(), user.getDomain(), false);
    if (!account) return fail("Invalid user: " + user.getAddress());
    account_ = *account;
    if (!account_->checkUsable()) return fail("User not enabled: " + user.getAddress());
    const std::int64_t free = account_->getFreeKb(account_->getMaxAccountSizeKb());
    freeBytes_ = std::uint64_t(std::clamp<std::int64_t>(free, 0, UINT32_MAX)) * 1024;
    return freeBytes_ >= spareBytes || failForRoom(spareBytes);
}

// --- The history

bool POP3Download::loadState() {
    constexpr std::string_view failure = "Unable to load server state.";
    if (!account_) {
        const platform::Done loaded = state_.load(POP3RetrServerState::statePath(order_.stateRoot, mailbox()));
        return loaded || fail(withCause(failure, loaded.cause()));
    }
    auto loaded = account_->loadPop3RetrServerState(mailbox());
    if (!loaded) return fail(withCause(failure, loaded.status().cause()));
    state_ = std::move(*loaded);
    return true;
}

bool POP3Download::saveState() {
    if (!state_.hasUnsavedChanges()) return true;
    Status saved;
    if (account_) {
        saved = account_->savePop3RetrServerState(mailbox(), state_);
    } else {
        (void)platform::makeFolder(order_.stateRoot + POP3RetrServerState::stateFolderName(mailbox()));
        saved =
            statusOf(state_.save(POP3RetrServerState::statePath(order_.stateRoot, mailbox())), MessageId::accessFailed);
    }
    if (!saved) return fail(withCause("Unable to save server state.", saved.cause()));
    state_.markSaved();
    return true;
}

// --- One connection

POP3Download::Visit POP3Download::visit() {
    if (!open()) {
        // He names any host and port, and learns nothing of what else is behind the same firewall.
        if (!visit_ && !reply().starts_with("-ERR")) failure_ = noServer(mailbox());
        return Visit::failed;
    }
    delivery_.checkServer(getRemoteIp(), getLocalIp());
    if (!login()) return Visit::failed;
    isListed_ = isListed_ && isStillAsListed();
    if (!isConnected()) {
        listsEachTime_ = true;
        return Visit::moreToFetch;
    }
    // What is here already goes first, in a connection of its own: where a server ends each after so many commands, the
    // deletions would never become final, and leave no room for new mail.
    if (!isListed_) {
        const bool isTaken = takeListing();
        if (!deleted_.empty() && (isTaken || !isConnected())) return Visit::tidiedUp;
        if (!isTaken) return Visit::failed;
    }
    return fetchMessages();
}

std::size_t POP3Download::mostPerConnection() const {
    return settings_.useMaxMailsPerConnection
               ? std::max(settings_.maxMailsPerConnection, POP3RetrSettings::fewestMailsPerConnection)
               : SIZE_MAX;
}
// When the first and the last that are next stand where they should, so do all between them. Others can have changed
// places meanwhile: servers sort by the second.
bool POP3Download::isStillAsListed() {
    const std::span next(toFetch_.data(), std::min(toFetch_.size(), mostPerConnection()));
    const auto [first, last] = std::ranges::minmax_element(next, {}, &Message::number);
    return isInItsPlace(*first) && isInItsPlace(*last);
}
bool POP3Download::isInItsPlace(const Message& message) {
    if (ask("UIDL " + uintToString(message.number)) != Answer::accepted) return false;
    const auto id = MailboxListing::findId(reply(), message.number);
    if (!id) disconnect();  // it does not know the short form, and may be listing all
    return id == message.id;
}
// Without those that are gone, as the server does for each connection.
void POP3Download::renumber() {
    std::ranges::sort(deleted_);
    for (Message& message : toFetch_)
        message.number -= std::uint32_t(std::ranges::lower_bound(deleted_, message.number) - deleted_.begin());
}

bool POP3Download::takeListing() {
    MailboxListing listing;
    if (!listMessages(listing)) return false;
    // Only a whole listing says what is gone: else a server that is down once would bring all kept mail again.
    listedAt_ = DateTime::now();
    state_.clearSeenMarks();
    for (const Message& message : listing.messages()) state_.markSeen(message.id, listedAt_);
    state_.pruneUnseen();

    toFetch_.clear();
    leftOnServer_ = std::size_t(
        std::ranges::count(listing.messages(), false, [this](const Message& message) { return isToStay(message); }));
    for (const Message& message : listing.messages()) {
        listsEachTime_ = listsEachTime_ || message.hasLaterTwin;  // only their order tells them apart
        if (isHandled(message)) {
            if (deleted_.size() < mostToTidyUp_) {
                if (!deleteIfDue(message)) return false;
            } else if (isDeletionDue(message)) {
                --leftOnServer_;  // it leaves another time, and no newer one in its place
            }
        } else if (const auto* known = state_.find(message.id); !known || !known->hasFailedNow) {
            toFetch_.push_back(message);
        }
    }
    std::ranges::stable_partition(toFetch_, [this](const Message& message) {
        const POP3RetrServerState::Entry* known = state_.find(message.id);
        return !known || known->failedDownloadCount == 0;  // the others keep nothing waiting
    });
    isListed_ = true;
    return toFetch_.empty() || saveState();  // each that comes is noted in the file
}

bool POP3Download::listMessages(MailboxListing& listing) {
    const auto list = [&](std::string_view command, std::string_view (MailboxListing::*take)(std::string_view)) {
        const Answer answer = ask(command);
        if (answer == Answer::refused) fail("Transaction rejected with: " + reply());
        for (std::string line; answer == Answer::accepted && readLine(line);) {
            if (const std::string_view wrong = (listing.*take)(line); !wrong.empty()) {
                fail(wrong);
                disconnect();
                break;
            }
            if (line == ".") return true;
        }
        return false;
    };
    return list("LIST", &MailboxListing::addSizeLine) && list("UIDL", &MailboxListing::addIdLine);
}

POP3Download::Visit POP3Download::fetchMessages() {
    const std::size_t most = mostPerConnection();
    std::size_t fetched = 0;
    for (auto next = toFetch_.begin(); next != toFetch_.end(); ++next) {
        if (!hasRoomFor(*next)) continue;
        if (fetched == most) {
            toFetch_.erase(toFetch_.begin(), next);
            return settings_.ifMaxMailsReachedReconnect ? Visit::moreToFetch : Visit::complete;
        }
        const Fetch fetch = retrieveMessage(*next, fetched == 0);
        if (fetch == Fetch::failed) return Visit::failed;
        if (fetch == Fetch::notNow) continue;
        ++fetched;
        ++downloaded_;
        if (isToStay(*next)) --leftOnServer_;
        if (!deleteIfDue(*next)) return Visit::failed;
    }
    return Visit::complete;
}

// --- One message

bool POP3Download::isHandled(const Message& message) {
    const POP3RetrServerState::Entry* known = state_.find(message.id);
    if (!known || known->isDownloaded) return known;
    if (known->failedDownloadCount < mostFailures) return false;
    state_.markDownloaded(message.id, DateTime::now());
    fail("Ignoring email (UID=" + message.id + ") due to " + uintToString(mostFailures) + " transfer failures.");
    return true;
}
// What delivery would refuse is better off where it is. But what no tidying up makes room for comes once, for its owner
// is to read what it is.
bool POP3Download::hasRoomFor(const Message& message) const {
    const std::uint64_t size = message.size + spareBytes;
    return !account_ || size <= freeBytes_ ||
           account_->wouldTake(std::int64_t(size / 1024)).error() == MessageId::emailExceedsMaxSize ||
           failForRoom(size);
}
bool POP3Download::failForRoom(std::uint64_t bytes) const {
    account_->tellOfNoRoom(std::int64_t(bytes / 1024), nullptr);
    return fail("User account full: " + request_.user.getAddress());
}

POP3Download::Fetch POP3Download::retrieveMessage(const Message& message, bool isFirst) {
    const auto failHere = [&](std::string_view text) {  // through no fault of the message
        fail(text);
        return Fetch::failed;
    };
    EmailPtr mail = createEmail(false, getRemoteIp());  // anybody can have sent it
    if (!mail) return failHere(withCause("Unable to allocate resources for email.", whyNoEmailIsMade()));
    const unsigned largest = account_ ? account_->getMaxMailSizeKb() : general_->maxMailSizeKB;
    IncomingText text(*mail, largest);
    if (!delivery_.addReceivedLine(text, getRemoteIp())) return failHere(withCause(accessError, mail->whyNotWritten()));

    const Answer answer = ask("RETR " + uintToString(message.number));
    if (answer == Answer::refused) return Fetch::notNow;
    bool isWritten = true;
    const Text received = answer == Answer::none ? Text::brokenOff : receiveText(text, message.size, isWritten);
    if (received != Text::whole) {
        const POP3RetrServerState::Entry* known = state_.find(message.id);
        const bool isGivenUpNext = known && known->failedDownloadCount + 1 >= mostFailures;
        // A server that ends each connection after some messages has nothing against the next one: that is tried again.
        const bool isHeldAgainstIt = received == Text::tooSlow ? !isGivenUpNext : isFirst && !stopSignal().isSet();
        if (isHeldAgainstIt) state_.recordFailedDownload(message.id, DateTime::now());
        return Fetch::failed;
    }
    if (!isWritten || !mail->finishData()) return failHere(withCause(accessError, mail->whyNotWritten()));
    logTransfer("Retrieved email " + uintToString(message.number) + ": " + uintToString(mail->getSizeKB()) + " KB",
                true);

    using enum RetrievedMailDelivery::Verdict;
    const auto verdict = delivery_.check(*mail, text);
    if (verdict == notNow) return failHere(accessError);
    if (verdict == noTaker) return Fetch::notNow;
    const DateTime now = DateTime::now();
    if (verdict == dropped || verdict == toStay) {
        state_.markDownloaded(message.id, now, verdict == toStay);
        (void)saveState();
        return Fetch::done;
    }
    const std::uint64_t size = mail->getSizeBytes();
    mail->setNoteOnceSafe(state_.noteDownloaded(message.id, now, verdict == forSome));
    if (!delivery_.deliver(std::move(mail))) return failHere(accessError);
    state_.markNoted(message.id, now, verdict == forSome);
    freeBytes_ -= std::min(freeBytes_, size);
    return Fetch::done;
}

// A server doubles dots only behind what it takes for a line's end, so that a sender can forge the end of the message,
// and replies behind it, with other ones. The true end is a line like the server's own; where the message itself ends
// in a bare LF, it comes once as much was read as was `size` in the list.
POP3Download::Text POP3Download::receiveText(IncomingText& text, std::uint64_t size, bool& isWritten) {
    setBodyLines(true);
    bool isWhole = false, isTooSlow = false, isBehindBareLF = false;
    std::uint64_t read = 0;
    auto since = platform::steadyNow();
    std::uint64_t before = getBytesReceived();
    std::string line;
    for (bool continues = false; readLine(line); continues = isLineContinued()) {
        const bool endsInBareLF = !isLineContinued() && hasBareLfEnd();
        const bool isServers = speaksInBareLFs() || (!endsInBareLF && (!isBehindBareLF || read >= size));
        isWhole = isServers && text.isEnd({line, continues});
        if (isWhole) break;
        const bool hasDoubledDot = !continues && !isBehindBareLF && line.starts_with('.');
        read += line.size() + (isLineContinued() ? 0 : endsInBareLF ? 1 : 2) - hasDoubledDot;
        isBehindBareLF = endsInBareLF;
        isWritten = isWritten && text.addAsIs(line, continues, isLineContinued());
        if (platform::steadyNow() - since < slowFor) continue;
        isTooSlow = getBytesReceived() - before < std::uint64_t(slowFor.count()) * 1024;
        if (isTooSlow) break;
        since = platform::steadyNow();
        before = getBytesReceived();
    }
    if (isTooSlow) {
        fail("The email comes too slowly, and is put off.");
        disconnect();
    }
    setBodyLines(false);
    return isWhole ? Text::whole : isTooSlow ? Text::tooSlow : Text::brokenOff;
}

bool POP3Download::deleteIfDue(const Message& message) {
    if (!isDeletionDue(message)) return true;
    const Answer answer = ask("DELE " + uintToString(message.number));
    if (answer == Answer::accepted) {
        logTransfer("Deleted mail " + uintToString(message.number) + ".", true);
        deleted_.push_back(message.number);
        --leftOnServer_;
    }
    return answer != Answer::none;
}
bool POP3Download::isToStay(const Message& message) const {
    const POP3RetrServerState::Entry* known = state_.find(message.id);
    return known && (known->isToStay || known->failedDownloadCount >= mostFailures);
}
bool POP3Download::isDeletionDue(const Message& message) const {
    if (isToStay(message) || message.hasLaterTwin) return false;
    const POP3RetrServerState::Entry* known = state_.find(message.id);
    const POP3RetrConnection& rules = mailbox();
    if (!rules.useLeaveCopyOnServer) return true;
    if (rules.useDeleteAfterCount && leftOnServer_ > rules.deleteAfterCount) return true;
    return rules.useDeleteAfterDays && known && known->downloadedTime.diffDays(listedAt_) >= rules.deleteAfterDays;
}

// --- The log

void POP3Download::tell(Event event, std::string_view reply) {
    const auto say = [this](std::string_view text, bool success) { logTransfer(text, success); };
    if (event == Event::loginRejected) wasLoginRefused_ = !isPassing(reply);
    // clang-format off
    switch (event) {
        case Event::connected:          return say("Connection accepted.", true);
        case Event::connectionFailed:   return say("Connection failed.", false);
        case Event::reconnected:        return say("Reconnection accepted.", true);
        case Event::reconnectionFailed: return say("Reconnection failed.", false);
        case Event::startingSSL:        return say("Starting SSL.", true);
        case Event::sslStarted:         return say("SSL started.", true);
        case Event::sslFailed:          return say(withCause("Connection closed, failed to start SSL.", getTLSFailure()), false);
        case Event::startingTLS:        return say("Starting TLS.", true);
        case Event::tlsStarted:         return say("TLS started.", true);
        case Event::tlsFailed:          return say(withCause("Connection closed, failed to start TLS.", getTLSFailure()), false);
        case Event::tlsNotOffered:      return say("Server does not support SSL or TLS.", false);
        case Event::greeted:            return greetedWith(reply);
        case Event::greetingRejected:   return say("Transaction rejected with: " + std::string(reply), false);
        case Event::loginAccepted:      return say("Login details were accepted.", true);
        case Event::loginRejected:      return say("Login details rejected with: " + std::string(reply), false);
        case Event::connectionLost:     return say("Connection closed unexpectedly or forced shutdown.", false);
    }
    // clang-format on
}

// It may be this server, which is to know who tries passwords there.
void POP3Download::greetedWith(std::string_view greeting) {
    const std::string ofServer = mailbox().user.str() + " at " + mailbox().host.str();
    visit_.emplace(order_.systems.ownVisits, greeting, account_ ? toLowerCase(request_.user.getDomain()) : ofServer);
}

void POP3Download::logTransfer(std::string_view text, bool success) const {
    if (!success) failure_ = text;
    std::string details = request_.describe();
    if (isConnected()) details += ", IP=" + getRemoteIpText();
    log().logResult("POP3 Transfer", details.append(": ").append(text), success);
}

bool POP3Download::fail(std::string_view text) const {
    logTransfer(text, false);
    return false;
}

}  // namespace ovx
