/*
 * Runs the client's side of a protocol made of lines over one connection. Outgoing lines gather in
 * `pending_` and leave when asked for, when they grow too many or before a read, so that the other
 * side has the question before its answer is awaited. Waiting is measured from the last activity,
 * unless a `Deadline` sets one fixed end for all steps during its life. A stop ends sending and
 * waiting, except for a short grace while a verdict is due.
 */
#include "net/outgoing_transfer.h"

#include <algorithm>

#include "platform/clock.h"
namespace ovx {
using std::chrono::milliseconds;
namespace {
constexpr std::size_t longestLine = 1024, longestBodyLine = 51200;
constexpr std::size_t mostPending = 4096;
constexpr milliseconds verdictLimit = std::chrono::seconds(5);
}  // namespace

ServiceTCPTransfer::ServiceTCPTransfer(ThreadPool& pool, IPLookupMode mode, Logging log, milliseconds timeout)
    : SingleThreadByPool(pool),
      log_(std::move(log)),
      connection_(mode, &stopSignal()),
      timeout_(timeout),
      lastActivity_(platform::steadyNow()),
      waitsSince_(lastActivity_) {}

void ServiceTCPTransfer::touch() {
    waitsSince_ = lastActivity_ = platform::steadyNow();
    timedOut_ = false;
}
milliseconds ServiceTCPTransfer::getWaitingTime() const {
    // The finished waits for lines outside a body, plus the time since the last sign of life.
    return waited_.load() + platform::steadyNow() - waitsSince_.load();
}

milliseconds ServiceTCPTransfer::patience() const {
    // With a timeout of 30 seconds and the last activity 10 seconds ago, 20 remain; once the time
    // is past the result is 0, not negative.
    return std::max(deadline_.value_or(lastActivity_ + timeout_) - platform::steadyNow(), milliseconds(0));
}
milliseconds ServiceTCPTransfer::withinDeadline(milliseconds limit) const {
    return deadline_ ? std::min(limit, patience()) : limit;
}

// One at a time: the destructor clears the owner's deadline, so an inner one would end the outer
// one as well.
ServiceTCPTransfer::Deadline::Deadline(ServiceTCPTransfer& owner, milliseconds limit) : owner_(owner), limit_(limit) {
    owner_.deadline_ = platform::steadyNow() + limit;
}
ServiceTCPTransfer::Deadline::~Deadline() {
    owner_.deadline_.reset();
    // Otherwise the time spent under the deadline would count against the ordinary timeout.
    owner_.lastActivity_ = platform::steadyNow();
}
bool ServiceTCPTransfer::Deadline::isHalfOver() const { return owner_.patience() < limit_ / 2; }

bool ServiceTCPTransfer::connect(std::string_view host, std::uint16_t port, std::string_view bindAddress) {
    // Lines left over from an earlier connection must not reach the new one.
    pending_.clear();
    if (!connection_.connect(host, port, {.localHost = bindAddress, .limit = withinDeadline(ConnectOptions().limit)}))
        return false;
    touch();
    remoteIp_ = connection_.getRemoteIp();
    remoteIpText_ = remoteIp_.toString();
    localIp_ = connection_.getLocalIp();
    return true;
}

bool ServiceTCPTransfer::startTLS(std::string_view host, TLSPeer peer) {
    return connection_.startClientTLS(host, peer, withinDeadline(TCPSocketSSL::handshakeLimit));
}

bool ServiceTCPTransfer::send(std::string_view bytes) {
    if (shouldStop()) return false;
    if (!connection_.send(bytes, withinDeadline(timeout_))) return false;
    touch();
    return true;
}

void ServiceTCPTransfer::logLine(std::string_view action, std::string_view line) const {
    if (log_.isDebug()) log_.logDebugResult(action, "IP=" + remoteIpText_ + ": " + std::string(line), true);
}

bool ServiceTCPTransfer::sendLine(std::string_view line) { return queueLine(line, true); }

bool ServiceTCPTransfer::sendSecretLine(std::string_view open, std::string_view secret) {
    // Does not go through `queueLine`, which would write the secret to the log.
    pending_.append(open).append(secret).append("\r\n");
    if (!flushPending()) return false;
    logLine("Send Command", std::string(open) + "***");
    return true;
}

bool ServiceTCPTransfer::queueLine(std::string_view line, bool flushNow) {
    pending_.append(line).append("\r\n");
    // True may mean that the line is merely queued; a failure to send it then shows in a later
    // call. With 4000 bytes waiting, a line of 98 makes 4100 and sends them all.
    const bool sent = (!flushNow && pending_.size() <= mostPending) || flushPending();
    if (sent) logLine("Send Command", line);
    return sent;
}

bool ServiceTCPTransfer::flushPending() {
    if (pending_.empty()) return true;
    const bool sent = send(pending_);
    // Emptied after a failure too, so that no bytes go out twice.
    pending_.clear();
    return sent;
}

bool ServiceTCPTransfer::receiveLine(std::string& line) {
    if (!flushPending()) return false;
    const milliseconds begin = platform::steadyNow();
    while (!shouldStop() && isConnected()) {
        // The remaining time is worked out anew in each round, so repeated tries do not extend the
        // limit.
        if (connection_.receiveLine(line, isInBody_ ? longestBodyLine : longestLine, patience())) {
            if (!isInBody_) waited_ = waited_.load() + platform::steadyNow() - begin;
            noteReceived(line);
            return true;
        }
        // `receiveVerdict` looks at this and grants no further wait after a time-out.
        if (patience() == milliseconds(0)) timedOut_ = true;
    }
    return false;
}

bool ServiceTCPTransfer::receiveVerdict(std::string& line) {
    awaitsVerdict_ = true;
    const bool isHere = receiveLine(line);
    awaitsVerdict_ = false;
    if (isHere) return true;
    if (timedOut_ || !isConnected()) return false;
    // Reached when the wait ended with the connection up and no time-out, as after a stop. The
    // signal is taken off the connection, or this read would end at once, and must be put back
    // afterwards.
    connection_.setStop(nullptr);
    const bool isThere = connection_.receiveLine(line, longestLine, verdictLimit);
    connection_.setStop(&stopSignal());
    if (isThere) noteReceived(line);
    return isThere;
}

void ServiceTCPTransfer::noteReceived(const std::string& line) {
    // Under a deadline a peer that sends line after line gains no time by it.
    if (!deadline_) touch();  // else more of the answer may be to come
    // The 2 stands for CR LF: a line of 100 bytes counts as 102, while a piece of a longer line
    // counts its bare size.
    received_ += line.size() + (isLineContinued() ? 0 : 2);
    logLine("Recv Response", line);
}

}  // namespace ovx
