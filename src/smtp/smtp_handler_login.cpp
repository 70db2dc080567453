#include "core/crypto/digests.h"
#include "core/text/base64.h"
#include "smtp/smtp_handler.h"
namespace ovx {

void SMTPHandler::answerStartTLS(const std::string&) {
    if (isTLSActive()) return reply("500 Unknown Command.");
    if (!isStartTLSAllowed()) return reply("454 SSL/TLS is not currently available.");
    sendCommand("220 Starting TLS...");
    resetSession();  // what was said in the clear counts no more (RFC 3207 4.2)
    const bool started = startTLS();
    log().logResult("Start TLS", getTLSFailure(), started);
    if (!started) return closeConnection();
    updateRelayPermission();
}

// Also while a mail has begun, which RFC 4954 4 refuses: a login only adds rights.
void SMTPHandler::answerAuth(const std::string& line) {
    struct Choice {
        std::string_view name;
        Mechanism mechanism;
        bool isChallenge;  // the server speaks first
    };
    static constexpr Choice choices[] = {
        {"PLAIN", Mechanism::plain, false},
        {"LOGIN", Mechanism::login, false},
        {"CRAM-MD5", Mechanism::cramMD5, true},
        {"CRAM-SHA1", Mechanism::cramSHA1, true},
    };
    if (state_ != State::ready || authenticated_) return reply("503 Incorrect state for AUTH.");
    if (!settings_->useSmtpAuthLoginDetails && !accounts_.areUsersLoaded())  // nobody's password is known yet
        return reply("454 Temporary authentication failure.");
    const std::string_view words = trim(std::string_view(line).substr(5));
    const std::string_view name = words.substr(0, words.find_first_of(" \t"));
    const std::string initialResponse(trim(words.substr(name.size())));

    for (const Choice& choice : choices) {
        if (!equalsNoCase(name, choice.name)) continue;
        if (choice.isChallenge && !initialResponse.empty()) return reply("535 Invalid initial response.");
        state_ = State::authExchange;
        mechanism_ = choice.mechanism;
        loginUser_.reset();
        log().logResult("Starting Login", std::string(choice.name) + " authentication.", true);
        if (choice.isChallenge) {
            challenge_ = makeChallenge();
            return reply("334 " + base64Encode(challenge_));
        }
        // PLAIN has no question (RFC 4954 4), and its clients read none.
        return initialResponse.empty() ? reply("334 VXNlcm5hbWU6") : continueAuth(initialResponse);
    }
    reply("504 Unknown AUTH mechanism.");
}

void SMTPHandler::continueAuth(const std::string& line) {
    switch (mechanism_) {
        case Mechanism::plain: return finishAuth(authenticatePlain(line), isTLSActive());
        case Mechanism::login: return continueAuthLogin(line);
        case Mechanism::cramMD5: return finishAuth(authenticateCramMD5(line, challenge_), true);
        case Mechanism::cramSHA1: return finishAuth(authenticateCramSHA1(line, challenge_), true);
    }
}

void SMTPHandler::continueAuthLogin(const std::string& line) {
    if (line == "*") {
        log().logResult("Starting Login", "LOGIN authentication aborted.", false);
        return endAuth("501 Authentication aborted by client.");
    }
    if (!loginUser_) {
        loginUser_ = line;
        return reply("334 UGFzc3dvcmQ6");
    }
    const auto user = base64DecodeText(*loginUser_), password = base64DecodeText(line);
    if (!user || !password) {
        log().logResult("Starting Login", "Unable to decode LOGIN responses.", false);
        return endAuth("501 Authentication failed, unable to decode.");
    }
    Authentication login;
    login.ok = true;
    login.user = *user;
    login.password = *password;
    finishAuth(login, isTLSActive());
}

void SMTPHandler::finishAuth(const Authentication& login, bool secure) {
    if (login.aborted) return endAuth("501 Authentication aborted by client.");
    if (!login) return refuseAuth(false);
    const LoginPlace place = loginPlace();
    const Status in = systems().antiHammering.tryLogin(place, login, [&] { return checkLogin(login, secure, place); });
    if (!in) {
        log().logError("Login", login.user, in);
        state_ = State::ready;
        if (in.error() == MessageId::accountAccessFailed) return endAuth("454 Temporary authentication failure.");
        return refuseAuth(makeGuesserPay(login.user));
    }
    log().logResult("Login", accountLogin_ ? loginAddress_.getAddress() : login.user, true);
    authenticated_ = true;
    holdBy(accountLogin_ ? loginAddress_.getAddress() : login.user);
    vainCommands_ = 0;
    updateRelayPermission();
    endAuth("235 Authentication success.");
}

void SMTPHandler::endAuth(std::string_view answer) {
    state_ = State::ready;
    challenge_.clear();
    loginUser_.reset();
    reply(answer);
}

void SMTPHandler::refuseAuth(bool isShutOut) {
    endAuth(isShutOut ? "535 Authentication failed, or AUTH disabled due to too many login failures."
                      : "535 Authentication failed.");
}

Result<std::string> SMTPHandler::checkLogin(const SaslLogin& login, bool secure, const LoginPlace& from) {
    if (!settings_->useSmtpAuth || !settings_->useSmtpAuthLogin) return MessageId::accountDisabled;
    if (settings_->useSmtpAuthLoginDetails) {
        const std::string& password = settings_->smtpAuthLoginPass.text;
        if (password.empty() || !equalSecrets(login.password, password) ||
            !equalsNoCase(login.user, settings_->smtpAuthLoginUser))
            return MessageId::incorrectPassword;
        return login.user;
    }
    const Status taken = takeAccount(login, secure, &from);
    accountLogin_ = bool(taken);
    if (!taken) return taken;
    return loginAddress_.getAddress();
}

Status SMTPHandler::takeAccount(const SaslLogin& login, bool secure, const LoginPlace* from) {
    const auto account = accounts_.checkSmtpAuth(login.user, login.password, secure, from);
    if (!account) return account.status();
    loginAddress_ = account->account;
    login_ = {loginAddress_.getAddress(), login.password};  // a name alone may mean another one tomorrow
    loginWasSecure_ = secure;
    sendLimits_ = account->group.getSendLimits();
    return {};
}

bool SMTPHandler::isLoginStanding() {
    if (!(accountLogin_ || popBeforeSMTP_) || takeAccount(login_, loginWasSecure_)) return true;
    log().logResult("Login", loginAddress_.getAddress() + ": The account may no longer send.", false);
    reply("421 Connection closing, the account may no longer send.");
    closeConnection();
    return false;
}

// Challenges are answered with the password that counts for all logins.
std::vector<std::string> SMTPHandler::getLoginPasswords(std::string_view login) const {
    if (!settings_->useSmtpAuthLoginDetails) return ServiceListeningHandler::getLoginPasswords(login);
    if (!equalsNoCase(login, settings_->smtpAuthLoginUser)) return {};
    return {settings_->smtpAuthLoginPass.text};
}

}  // namespace ovx
