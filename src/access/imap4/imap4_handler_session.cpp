// The commands that need no folder: logging in, TLS, waiting for news.
#include "access/imap4/imap4_handler.h"
#include "core/text/base64.h"
#include "core/text/strings.h"
#include "store/login_retrievals.h"
namespace ovx {

// CAPABILITY lists these names and AUTHENTICATE looks its argument up here, so a new row is
// offered and accepted at once. It also needs a branch in continueAuthentication, which takes
// whatever is neither PLAIN nor CRAM-MD5 for CRAM-SHA1.
const IMAP4Handler::LoginMechanism IMAP4Handler::loginMechanisms[] = {
    {"PLAIN", Mechanism::plain},
    {"CRAM-MD5", Mechanism::cramMD5},
    {"CRAM-SHA1", Mechanism::cramSHA1},
};

void IMAP4Handler::handleCapability() {
    // handleStartTls tests the same two conditions again, since a client may send STARTTLS without
    // having been offered it.
    const bool offersTLS = !isTLSActive() && isStartTLSAllowed();
    std::string line = "* CAPABILITY IMAP4rev1 IDLE LITERAL+ UIDPLUS CHILDREN";
    if (offersTLS) line += " STARTTLS";
    for (const LoginMechanism& known : loginMechanisms) (line += " AUTH=") += known.name;
    queueLine(line);
    ok("CAPABILITY completed.");
}

void IMAP4Handler::handleNoop() { ok("NOOP completed."); }

void IMAP4Handler::handleLogout() {
    queueLine("* BYE IMAP4rev1 Server logging out.");
    ok("LOGOUT completed.");
    closeConnection();
}

void IMAP4Handler::handleCheck() { ok("CHECK completed."); }

// --- Logging in

void IMAP4Handler::handleLogin() {
    // LOGIN carries the password itself, so it counts as secure only under TLS.
    logIn({args()[0].text, args()[1].text}, isTLSActive(),
          {"Login", "Invalid username or password.", "LOGIN completed."});
}

void IMAP4Handler::handleAuthenticate() {
    // A response that comes along is not looked at: SASL-IR is not offered.
    // Nobody's password is known yet.
    if (!systems().accounts->areUsersLoaded()) return no("Authenticate", MessageId::accountAccessFailed);
    for (const LoginMechanism& choice : loginMechanisms) {
        if (!args()[0].is(choice.name)) continue;
        log().logResult("Starting Login", std::string(choice.name) + " authentication.", true);
        // The choice must outlive this call: the client's reply comes as a line of its own and
        // goes to continueAuthentication. Returning without a tagged answer keeps the command open
        // until then.
        mechanism_ = choice.mechanism;
        if (mechanism_ == Mechanism::plain) {
            queueLine("+ ");
        } else {
            // Kept as raw bytes while the client gets them in base64, because the reply can only
            // be checked against the very challenge that was sent.
            challenge_ = makeChallenge();
            queueLine("+ " + base64Encode(challenge_));
        }
        return;
    }
    no("Authenticate Failure: Authentication method not supported.");
}

void IMAP4Handler::continueAuthentication(const std::string& line) {
    const bool isPlain = mechanism_ == Mechanism::plain;
    const Authentication login = isPlain                            ? authenticatePlain(line)
                                 : mechanism_ == Mechanism::cramMD5 ? authenticateCramMD5(line, challenge_)
                                                                    : authenticateCramSHA1(line, challenge_);
    if (login) {
        // A challenge is answered without showing the password.
        const std::string_view refused = isPlain ? "Invalid response given." : "Invalid response received.";
        logIn(login, !isPlain || isTLSActive(), {"Authenticate", refused, "AUTHENTICATE completed."});
    } else if (login.aborted) {
        answer(" BAD ", "Authenticate Failure: Aborted by user.");
    } else {
        refuseLogin("Authenticate", "Invalid response received.", false);
    }
    // Reached on each path, also after a refusal, so that the next line is read as a new command
    // and not as another reply.
    endCommand();
}

// Shared by LOGIN and AUTHENTICATE, which differ in the texts they bring along. Until account_ is
// set a refusal leaves the session as it was, and the client may try again on the same connection.
void IMAP4Handler::logIn(const SaslLogin& login, bool secure, const LoginAnswers& answers) {
    auto opened = systems().accounts->logIn(client, login, secure, loginPlace());
    if (!opened) {
        log().logError("Login", login.user, opened.status());
        // The password may well be right: nobody should be blocked.
        if (opened.error() == MessageId::accountAccessFailed) return no(answers.name, opened.error());
        // The result picks the text: true makes refuseLogin speak of a possible block instead of
        // the command's own reason.
        return refuseLogin(answers.name, answers.refused, makeGuesserPay(login.user));
    }
    const std::string address = (*opened)->getEmailAddress().getAddress();
    // Asked after the password was accepted, so this reason is told only to somebody who knows it,
    // and it does not count as a guess.
    if (!(*opened)->canUseImap4()) {
        log().logResult("Login", address + ": IMAP4 access disallowed.", false);
        return refuseLogin(answers.name, "IMAP4 access is disabled for this account.", false);
    }
    // The address was taken before, as `opened` gives its account away here. What follows works on
    // *account_, so this has to come first.
    account_ = std::move(*opened);
    login_.emplace(*account_, &AccountControl::canUseImap4);
    account_->watch(wakeUp());
    holdBy(address);
    if (account_->canTriggerPop3RetrievalOnImap4Login())
        triggerRetrievalsOfLogin(shared_.retrievals, remoteIp(), *account_, log());
    // An account whose folders cannot be listed is of no use. By now account_ is set, so the
    // connection is closed rather than left logged in after a NO.
    if (const auto folders = account_->viewDirectoryListing(client); !folders) {
        log().logError("Login", address, folders.status());
        no(answers.name, folders.error());
        return closeConnection();
    }
    log().logResult("Login", address, true);
    ok(answers.completed);
}

void IMAP4Handler::refuseLogin(std::string_view name, std::string_view why, bool isShutOut) {
    const std::string_view shutOut =
        "Invalid username or password, or IP Address blocked due to too many login failures.";
    no(std::string(name) + " Failure: " + std::string(isShutOut ? shutOut : why));
}

// --- TLS

void IMAP4Handler::handleStartTls() {
    if (isTLSActive()) return no("Start TLS Failure: SSL/TLS already on.");
    if (!isStartTLSAllowed()) return no("Start TLS Failure: SSL/TLS is not currently available.");
    ok("Begin TLS negotiation now.");  // what has come behind the command is forgotten (RFC 3501 6.2.1)
    // The OK has to leave in plain text before the handshake starts, or the client would wait for
    // it while the server waits for TLS.
    flushQueued();
    const bool started = startTLS();
    log().logResult("Start TLS", getTLSFailure(), started);
    if (!started) closeConnection();
}

// --- Waiting for news

void IMAP4Handler::handleIdle() {
    isIdling_ = true;
    queueLine("+ IDLE accepted, awaiting DONE");
    log().logResult("Start IDLE State", {}, true);
}

void IMAP4Handler::continueIdle(const std::string& line) {
    if (isBlank(line)) return (void)queueLine("* BAD Protocol Error: Empty command.");
    const auto words = splitString(line, ' ');
    if (equalsNoCase(words.front(), "DONE")) {
        isIdling_ = false;
        ok("IDLE completed.");
        return endCommand();
    }
    // The first word is taken for a tag: "b NOOP" gets "b BAD Protocol Error: DONE expected."
    // isIdling_ stays set, so the client goes on idling and can still send DONE.
    queueLine(words.front() + " BAD Protocol Error: DONE expected.");
    skipAnnounced(line);
}

}  // namespace ovx
