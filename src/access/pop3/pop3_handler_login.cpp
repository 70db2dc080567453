#include "access/pop3/pop3_handler.h"
#include "core/text/base64.h"
#include "core/text/hex.h"
#include "core/text/strings.h"
#include "store/login_retrievals.h"
namespace ovx {
namespace {
std::optional<std::string> findApopPassword(std::string_view digestText, std::string_view challenge,
                                            const std::vector<std::string>& passwords) {
    const std::string wanted = toUpperCase(digestText);
    for (const std::string& password : passwords) {
        const std::string right = bytesToHex(digest(DigestType::md5, std::string(challenge) + password));
        if (!password.empty() && equalSecrets(wanted, right)) return password;
    }
    return {};
}
}  // namespace

const POP3Handler::LoginReplies POP3Handler::passReplies = {
    "-ERR Incorrect username and password, please restart from USER.",
    "-ERR POP3 access is disabled for this account, please restart from USER."};
const POP3Handler::LoginReplies POP3Handler::authReplies = {"-ERR Authentication failed.",
                                                            "-ERR POP3 access is disabled for this account."};

// What the server collects from itself counts for whom it is, wherever it seems to come from.
LoginPlace POP3Handler::loginPlace() const {
    LoginPlace place = ServiceListeningHandler::loginPlace();
    if (const std::string domain = systems().ownVisits.find(challenge_); !domain.empty()) {
        place.remote = IPAddress("::");
        place.agent = "retrievals of " + domain;
    }
    return place;
}

void POP3Handler::handleUser(const std::string& name) {
    userName_ = name;
    reply("+OK Please send PASS now.");
}

void POP3Handler::handlePass(const std::string& password) {
    if (userName_.empty()) return reply("-ERR Please send USER command first.");
    logIn({userName_, password}, isTLSActive(), passReplies);
}

// "ann 9a34ac...": the digest is that of the greeting's challenge and the password.
void POP3Handler::handleApop(const std::string& loginAndDigest) {
    const auto blank = loginAndDigest.find(' ');
    if (blank == loginAndDigest.npos || blank + 1 == loginAndDigest.size())
        return reply("-ERR Bad command, please send the USER command.");
    const std::string login = loginAndDigest.substr(0, blank);
    const auto password = findApopPassword(loginAndDigest.substr(blank + 1), challenge_, getLoginPasswords(login));
    logIn({login, password.value_or("")}, true, authReplies);
}

void POP3Handler::handleAuth(const std::string& mechanism) {
    struct Choice {
        std::string_view name;
        Mechanism mechanism;
    };
    static constexpr Choice choices[] = {
        {"PLAIN", Mechanism::plain}, {"CRAM-MD5", Mechanism::cramMD5}, {"CRAM-SHA1", Mechanism::cramSHA1}};
    for (const Choice& choice : choices) {
        if (!equalsNoCase(mechanism, choice.name)) continue;
        log().logResult("Starting Login", std::string(choice.name) + " authentication.", true);
        mechanism_ = choice.mechanism;
        return reply("+ " + (choice.mechanism == Mechanism::plain ? "" : base64Encode(challenge_)));
    }
    reply("-ERR Authentication mode not supported.");
}

void POP3Handler::continueAuth(const std::string& line) {
    const Mechanism mechanism = std::exchange(mechanism_, Mechanism::none);
    const Authentication login = mechanism == Mechanism::plain     ? authenticatePlain(line)
                                 : mechanism == Mechanism::cramMD5 ? authenticateCramMD5(line, challenge_)
                                                                   : authenticateCramSHA1(line, challenge_);
    if (login) return logIn(login, mechanism != Mechanism::plain || isTLSActive(), authReplies);
    userName_.clear();
    reply(login.aborted ? "-ERR Authentication aborted by user." : authReplies.refused);
}

void POP3Handler::logIn(const SaslLogin& login, bool secure, const LoginReplies& replies) {
    auto account = systems().accounts->logIn(client, login, secure, loginPlace());
    if (account) return completeLogin(std::move(*account), login.user, replies);
    log().logError("Login", login.user, account.status());
    // The password may well be right: nobody should type it again or be blocked.
    if (account.error() == MessageId::accountAccessFailed) return reply(serverError);
    refuseLogin(replies.refused, login.user);
}

void POP3Handler::refuseLogin(std::string_view answer, const std::string& name) {
    userName_.clear();
    reply(makeGuesserPay(name) ? shutOut : answer);
}

void POP3Handler::completeLogin(Accounts::OpenAccount account, const std::string& name, const LoginReplies& replies) {
    const EmailAddress address = account->getEmailAddress();
    if (!account->canUsePop3()) {
        log().logResult("Login", address.getAddress() + ": POP3 access disallowed.", false);
        return reply(replies.notAllowed);
    }
    if (account->canTriggerPop3RetrievalOnPop3Login())
        triggerRetrievalsOfLogin(shared_.retrievals, remoteIp(), *account, log());

    auto inbox = account->viewDirectory(client, inboxName);
    if (!inbox) {
        log().logError("Login", address.getAddress(), inbox.status());
        return reply(serverError);
    }
    inbox_ = std::move(*inbox);
    inbox_.clearDeletedOnAll();  // only what this client deletes is to go
    shared_.logins.registerPOPBeforeSMTP(remoteIp(), {address.getAddress(), account->getPassword()});
    account_ = std::move(account);
    login_.emplace(*account_, &AccountControl::canUsePop3);
    account_->watch(wakeUp());
    holdBy(address.getAddress());
    log().logResult("Login", address.getAddress(), true);
    reply("+OK Welcome " + name + ", your inbox contains " + countAndSize(" emails (") + " octets).");
}

}  // namespace ovx
