#include "service/service_listening_handler.h"

#include <algorithm>
#include <array>
#include <exception>

#include "core/text/base64.h"
#include "core/text/strings.h"
#include "core/time/date_time.h"
#include "net/dns/dns_resolver.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/random.h"
#include "platform/system.h"
#include "service/anti_hammering.h"
#include "service/login_passwords.h"
#include "service/service_listening.h"
namespace ovx {
using platform::steadyNow;
using std::chrono::milliseconds;
using std::chrono::seconds;

namespace {
constexpr milliseconds lastWordsLimit = seconds(5);  // the last words and the goodbye of TLS together
constexpr milliseconds inACrowd = seconds(1);        // when others need the room
constexpr milliseconds checkInterval = seconds(1);   // between two looks at the address lists while a client is busy
constexpr std::size_t queueLimit = 16000;            // fits one record of TLS
thread_local ServiceListeningHandler* running = nullptr;

std::uint64_t mostOfAddress(const MailServerSettings& general) {
    const bool isLimited = general.useMaxConnectionsPerIP && general.maxConnectionsPerIP > 0;
    return isLimited ? general.maxConnectionsPerIP : SharedPlaces::unlimited;
}
}  // namespace

const ServiceListeningHandler* ServiceListeningHandler::ofThisThread() { return running; }

ServiceListeningHandler::ServiceListeningHandler(Connection connection, std::size_t maximumLength, Reading reading)
    : SingleThreadByPool(connection.service.systems().pool),
      place_(std::move(connection.place)),
      service_(connection.service),
      systems_(service_.systems()),
      socket_(std::move(connection.socket)),
      implicitTLS_(connection.implicitTLS),
      startTLSAllowed_(connection.startTLSAllowed),
      maximumLength_(maximumLength),
      reading_(reading),
      remoteIp_(socket_->getRemoteIp()),
      localIp_(socket_->getLocalIp()),
      localPort_(socket_->getLocalPort()),
      log_(service_.log().forClient(remoteIp_)),
      monitor_(systems_.connections, remoteIp_, wakeUp_, place_.guest(), mostOfAddress(*systems_.general.get())),
      lastActivity_(steadyNow()),
      lastCheck_(lastActivity_) {
    socket_->setStop(&stopSignal());
    socket_->setAttention(&wakeUp_);
    place_.setHandler(*this);
}
ServiceListeningHandler::~ServiceListeningHandler() {
    place_.setTraffic(socket_->getBytesReceived(), socket_->getBytesSent());
}

std::shared_ptr<const ServiceSettingsListening> ServiceListeningHandler::settings() const {
    return service_.listeningSettings();
}

void ServiceListeningHandler::run() {
    running = this;
    try {
        handleConnection();
    } catch (const std::exception& e) {  // one connection's trouble is nobody else's
        log_.logResult("Connection", e.what(), false);
    }
    socket_->close();
    running = nullptr;
}

void ServiceListeningHandler::handleConnection() {
    onAccepted();
    if (!isConnected() || !admit()) return;
    sendGreeting();
    flushQueued();
    converse();
    sayGoodbye();
}

// Whether the client may speak. One that may not gets the protocol's answer, on plain ports only: under TLS nothing can
// be said yet.
bool ServiceListeningHandler::admit() {
    if (!place_.isAdmitted()) return refuseForCrowd();
    if (!isIpAllowed()) return refuse("IP Blocked.", &ServiceListeningHandler::replyIpBlocked);
    if (!monitor_.news().empty()) log_.logResult("Accept Connection", monitor_.news(), false);

    if (implicitTLS_) {
        if (!startTLS())
            return refuse(withCause("Implicit SSL initialisation error or client closed connection unexpectedly.",
                                    getTLSFailure()),
                          nullptr);
        logAccepted();
    } else if (remoteIp_.toString() != "127.0.0.1") {
        logAccepted();
    }  // the machine itself only asks whether the port answers, until it says something
    return true;
}

bool ServiceListeningHandler::refuse(std::string_view why, void (ServiceListeningHandler::*reply)()) {
    log_.logResult("Accept Connection", portText() + ": " + std::string(why), false);
    if (reply && !implicitTLS_) (this->*reply)();
    closeConnection();
    return false;
}

// The client hears it under TLS too: it could not know why nobody answers. The log has been told about all of them.
bool ServiceListeningHandler::refuseForCrowd() {
    if (!implicitTLS_ || startTLS(inACrowd)) replyTooManyConnections();
    closeConnection();
    return false;
}

std::string ServiceListeningHandler::portText() const { return "Port " + uintToString(localPort_); }

void ServiceListeningHandler::logAccepted() {
    acceptLogged_ = true;
    log_.logResult("Accept Connection", portText() + (implicitTLS_ ? ": Implicit SSL" : ""), true);
}

void ServiceListeningHandler::converse() {
    while (isConnected() && !shouldStop()) {
        const Time now = steadyNow();
        const bool woken = wakeUp_.isSet();
        if (woken) wakeUp_.clear();
        if (woken || now - lastCheck_ > checkInterval) {
            lastCheck_ = now;
            if (!isIpAllowed()) return;
        }
        if (woken) {
            onTick();
            flushQueued();
            continue;
        }
        const Time patience = lastActivity_ + idleLimit() - now;
        if (patience <= Time(0)) return;
        beginWaiting(lastActivity_);
        if (reading_ == Reading::blocks || rawBytes_ > 0)
            receiveBlock(patience);
        else
            receiveLine(patience);
    }
}

std::chrono::milliseconds ServiceListeningHandler::idleLimit() const { return seconds(settings()->idleTimeout); }

void ServiceListeningHandler::beginWaiting(Time since) { place_.setIdleSince(idleSince(since)); }
void ServiceListeningHandler::endWaiting() { place_.setIdleSince(SharedPlaces::atWork); }

// Takes what came with the line as well: a mail's body has many of them. What is answered to commands that came
// together shares a packet, unless one of them takes long.
void ServiceListeningHandler::receiveLine(Time limit) {
    std::string line;
    bool goesOn = true;
    while (goesOn) {
        const bool continues = socket_->isLineContinued();
        if (!socket_->receiveLine(line, maximumLength_, limit)) return;
        endWaiting();
        continuesLine_ = continues;
        if (!acceptLogged_) logAccepted();
        if (log_.isDebug()) log_.logDebugResult("Recv Command", textForLog(line), true);
        handleLine(line);
        goesOn = socket_->hasLine() && rawBytes_ == 0 && !wakeUp_.isSet() && !shouldStop();
        flushQueued(goesOn);
    }
    touch();
}

void ServiceListeningHandler::receiveBlock(Time limit) {
    std::array<char, 65536> block;
    std::size_t size = block.size();
    if (reading_ == Reading::blocks) size = std::min(size, maximumLength_);
    if (rawBytes_ > 0) size = std::size_t(std::min<std::uint64_t>(size, rawBytes_));
    const auto count = socket_->receive({block.data(), size}, limit);
    if (!count || *count == 0) return;
    endWaiting();
    rawBytes_ -= std::min<std::uint64_t>(*count, rawBytes_);
    touch();
    handleBytes({block.data(), *count});
    flushQueued();
    touch();  // that may have taken long, and the client is not to blame
    if (reading_ == Reading::lines && rawBytes_ == 0 && !socket_->hasBufferedInput()) socket_->acknowledge();
}

void ServiceListeningHandler::sayGoodbye() {
    if (isAuthInProgress() && settings()->useAntiHammering) {
        log_.logResult("Login", "Partial login aborted.", false);
        systems_.antiHammering.countWrong(loginPlace(), {});
    }
    sendClosing();
    closeConnection();
    if (acceptLogged_) log_.logResult("Close Connection", {}, true);
}

void ServiceListeningHandler::closeConnection() {
    if (!isConnected()) return;
    flushQueued();
    socket_->setStop(nullptr);
    place_.leaveToOthers();
    socket_->shutdownAndClose(lastWordsTime());
    place_.setTraffic(socket_->getBytesReceived(), socket_->getBytesSent());
}

void ServiceListeningHandler::touch() {
    lastActivity_ = steadyNow();
    place_.setTraffic(socket_->getBytesReceived(), socket_->getBytesSent());
}

bool ServiceListeningHandler::sendCommand(std::string_view text) { return queueLine(text, true); }

bool ServiceListeningHandler::queueLine(std::string_view text, bool flushNow) {
    queue_.append(text).append("\r\n");
    const bool sent = (!flushNow && queue_.size() <= queueLimit) || flushQueued();
    if (sent && log_.isDebug()) log_.logDebugResult("Sent Command", text, true);
    return sent;
}

bool ServiceListeningHandler::queueBytes(std::string_view bytes) {
    queue_.append(bytes);
    return queue_.size() <= queueLimit || flushQueued();
}

bool ServiceListeningHandler::flushQueued(bool moreFollows) {
    bool sent = true;
    if (!queue_.empty()) {
        if (moreFollows) socket_->setMoreToCome(true);
        sent = sendBytes(queue_);
        queue_.clear();
    }
    if (!moreFollows) socket_->setMoreToCome(false);
    return sent;
}

bool ServiceListeningHandler::sendBytes(std::string_view bytes) {
    // A client that takes nothing is as idle as one that says nothing. Who was asked something still gets its answer
    // when a stop has come meanwhile.
    const bool stopping = shouldStop();
    if (stopping) socket_->setStop(nullptr);
    const Time patience = stopping ? lastWordsTime() : seconds(settings()->idleTimeout);
    if (patience == Time(0)) socket_->close();
    place_.setIdleSince(steadyNow() + settlingTime);
    const bool sent = socket_->send(bytes, patience);
    endWaiting();
    if (sent) touch();
    return sent;
}

bool ServiceListeningHandler::sendLine(std::string_view text) {
    socket_->setStop(nullptr);
    return socket_->send(std::string(text) + "\r\n", lastWordsTime());
}

// What is left of the time for the last words, which begins with the first of them.
ServiceListeningHandler::Time ServiceListeningHandler::lastWordsTime() {
    const Time now = steadyNow();
    const bool isCrowded = place_.hasGivenWay() || !place_.isAdmitted();
    if (lastWordsEnd_ == Time::max()) lastWordsEnd_ = now + (isCrowded ? inACrowd : lastWordsLimit);
    return std::max(lastWordsEnd_ - now, Time(0));
}

bool ServiceListeningHandler::startTLS(Time patience) {
    const auto files = service_.certificateInForce();
    if (files.certificate.empty()) return false;
    beginWaiting(steadyNow());
    const bool started = socket_->startServerTLS(files.certificate, files.key, patience);
    endWaiting();
    return started;
}

bool ServiceListeningHandler::isIpAllowed() {
    const auto now = settings();
    if (!now->useBlockedIPs) return true;
    if (now->useSafeIPs && now->safeIPs.matchesIP(systems_.dns, remoteIp_, localIp_, GatePurpose::allows)) return true;
    return !now->blockedIPs.matchesIP(systems_.dns, remoteIp_, localIp_, GatePurpose::blocks);
}

LoginPlace ServiceListeningHandler::loginPlace() const {
    return {.remote = remoteIp_, .local = localIp_, .isGuarded = settings()->useAntiHammering};
}
bool ServiceListeningHandler::makeGuesserPay(std::string_view name) {
    letClientWait(stopSignal(), systems_.wrongPasswordDelay);
    return systems_.antiHammering.isShutOut(loginPlace(), name);
}

ClientWaiting::ClientWaiting() {
    if (running) running->beginWaiting(steadyNow());
}
ClientWaiting::~ClientWaiting() {
    if (running) running->endWaiting();
}
void letClientWait(const platform::WakeUp& stop, milliseconds duration) {
    const ClientWaiting waiting;
    (void)stop.wait(duration);
}

void ServiceListeningHandler::holdBy(std::string_view account) {
    holdBy({toLowerCase(account), systems_.loginPasswords->customerOf(account)});
}
void ServiceListeningHandler::holdBy(const SharedPlaces::Holder& account) {
    if (holder_ == account.who) return;
    holder_ = account.who;
    place_.moveTo(account);
    log_ = log_.forUser(holder_);
    monitor_.leaveStrangers();
}

std::string ServiceListeningHandler::makeChallenge() const {
    const std::string domain = systems_.general.get()->primaryDomain;
    return "<" + intToString(platform::processId()) + "." + DateTime::now().toText() +
           uintToString(platform::randomBelow(1000000000), 9) + uintToString(platform::randomBelow(1000000000), 9) +
           "@" + (domain.empty() ? localIp_.toString() : domain) + ">";
}

std::vector<std::string> ServiceListeningHandler::getLoginPasswords(std::string_view login) const {
    return systems_.loginPasswords->getLoginPasswords(login);
}

ServiceListeningHandler::Authentication ServiceListeningHandler::authenticateCramMD5(std::string_view response,
                                                                                     std::string_view challenge) {
    return authenticateCram(DigestType::md5, "CRAM-MD5", response, challenge);
}
ServiceListeningHandler::Authentication ServiceListeningHandler::authenticateCramSHA1(std::string_view response,
                                                                                      std::string_view challenge) {
    return authenticateCram(DigestType::sha1, "CRAM-SHA1", response, challenge);
}
ServiceListeningHandler::Authentication ServiceListeningHandler::authenticateCram(DigestType type,
                                                                                  std::string_view name,
                                                                                  std::string_view response,
                                                                                  std::string_view challenge) {
    Authentication result;
    result.aborted = response.starts_with('*');
    if (result.aborted) {
        log_.logResult("Login", std::string(name) + " authentication aborted.", false);
        return result;
    }
    const auto answer = readCramResponse(response);
    if (!answer) {
        log_.logResult("Login", std::string(name) + " authentication.", false);
        return result;
    }
    const auto password = findCramPassword(type, *answer, challenge, getLoginPasswords(answer->user));
    if (!password) log_.logResult("Login", answer->user + ": " + std::string(name) + " authentication.", false);
    result.ok = true;
    result.user = answer->user;
    result.password = password.value_or("");
    return result;
}

ServiceListeningHandler::Authentication ServiceListeningHandler::authenticatePlain(std::string_view response) {
    Authentication result;
    result.aborted = response.starts_with('*');
    if (result.aborted) {
        log_.logResult("Login", "PLAIN authentication aborted.", false);
        return result;
    }
    const auto decoded = base64DecodeBytes(response);
    const bool isReadable = decoded && !decoded->empty() && decoded->size() <= 1024;
    if (auto login = isReadable ? readPlainResponse(*decoded) : std::nullopt) {
        result.ok = true;
        static_cast<SaslLogin&>(result) = std::move(*login);
    } else {
        log_.logResult("Login", "PLAIN authentication.", false);
    }
    return result;
}

std::string ServiceListeningHandler::keepWords(std::string_view line, int count) {
    std::size_t end = 0;
    for (; count > 0 && end != line.npos; --count) {
        end = line.find_first_not_of(" \t", end);
        if (end != line.npos) end = line.find_first_of(" \t", end);
    }
    return end == line.npos ? std::string(line) : std::string(line.substr(0, end)) + " ***";
}

}  // namespace ovx
