#include "net/tcp_socket.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <utility>
#include <vector>

#include "net/socket_address.h"
#include "platform/clock.h"
namespace ovx {
using std::chrono::milliseconds;
namespace {
constexpr milliseconds shortageWait(100);

constexpr std::chrono::seconds patience(165), betweenLooks(10);  // with a peer from whom nothing comes

void setPatienceWithSent(int fd, milliseconds limit) {
    const int value = int(limit.count());
    (void)::setsockopt(fd, IPPROTO_TCP, TCP_USER_TIMEOUT, &value, sizeof value);
}
// Finds within three minutes that the other side is gone without a word, as after a power cut: by asking when all has
// been quiet for two, which spares a phone's battery, or when nobody takes what was sent.
void watchOverPeer(int fd) {
    constexpr std::chrono::seconds quiet(120), betweenQuestions(10);
    const auto set = [&](int level, int option, int value) {
        (void)::setsockopt(fd, level, option, &value, sizeof value);
    };
    set(IPPROTO_TCP, TCP_KEEPIDLE, int(quiet.count()));
    set(IPPROTO_TCP, TCP_KEEPINTVL, int(betweenQuestions.count()));
    set(IPPROTO_TCP, TCP_KEEPCNT, int((patience - quiet) / betweenQuestions));
    setPatienceWithSent(fd, patience);
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
}

// Whoever reads nothing for a while, as when a download is paused, still answers the system. That would give him up all
// the same, so while something waits to be sent this looks after him in its place.
class PausedPeer {
public:
    explicit PausedPeer(int fd) : fd_(fd) { setPatienceWithSent(fd_, milliseconds(0)); }
    ~PausedPeer() { setPatienceWithSent(fd_, patience); }
    PausedPeer(const PausedPeer&) = delete;
    PausedPeer& operator=(const PausedPeer&) = delete;
    bool isGone() const {
        tcp_info info{};
        socklen_t size = sizeof info;
        return ::getsockopt(fd_, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 &&
               milliseconds(info.tcpi_last_ack_recv) >= patience;
    }

private:
    const int fd_;
};

milliseconds deadlineAfter(milliseconds limit) {
    const milliseconds now = platform::steadyNow();
    return limit < milliseconds::max() - now ? now + limit : milliseconds::max();
}
int pollTime(milliseconds limit) {
    constexpr milliseconds longest = std::chrono::hours(24);  // whoever waits longer is woken for nothing, once a day
    return int(std::clamp(limit, milliseconds(0), longest).count());
}
bool wouldBlock() { return errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR; }
}  // namespace

TCPSocket::TCPSocket(IPLookupMode mode, const platform::WakeUp* stop) : mode_(mode), stop_(stop) {}
TCPSocket::~TCPSocket() { TCPSocket::close(); }

bool TCPSocket::fail(SocketError error) {
    error_ = error;
    return false;
}

bool TCPSocket::connect(std::string_view host, std::uint16_t port, const ConnectOptions& options) {
    close();
    const std::vector<IPAddress> remotes = resolveHostAddresses(mode_, host);
    if (remotes.empty()) return fail(SocketError::hostNotResolved);
    // A host has several where one may be down, or of a kind that leads nowhere from here. A silent one leaves time for
    // the next.
    const milliseconds until = deadlineAfter(options.limit);
    ConnectOptions one = options;
    for (std::size_t i = 0; i < remotes.size(); ++i) {
        const milliseconds left = until - platform::steadyNow();
        one.limit = i + 1 < remotes.size() ? left / 2 : left;
        if (connectTo(remotes[i], port, one)) return true;
        if (left <= milliseconds(0) || (stop_ && stop_->isSet())) break;
    }
    return false;
}

bool TCPSocket::connectTo(const IPAddress& remote, std::uint16_t port, const ConnectOptions& options) {
    close();
    std::optional<IPAddress> local(remote.family());
    if (!options.localHost.empty())
        local = resolveHostAddress(remote.isIPv4() ? IPLookupMode::ip4 : IPLookupMode::ip6, options.localHost);
    if (!local) return fail(SocketError::hostNotResolved);
    if (!open(remote.family())) return false;
    if ((!options.localHost.empty() || options.localPort != 0) && !bind(*local, options.localPort)) return false;

    const SocketAddress target(remote, port);
    bool connected = ::connect(fd_, target.get(), target.size()) == 0;
    if (!connected && (errno == EINPROGRESS || errno == EINTR) &&
        wait(Attempt::wantsRoom, deadlineAfter(options.limit), false)) {
        int error = 0;  // a refused connection counts as ready too
        socklen_t size = sizeof error;
        connected = ::getsockopt(fd_, SOL_SOCKET, SO_ERROR, &error, &size) == 0 && error == 0;
    }
    if (!connected) {
        close();
        return fail(SocketError::connectFailed);
    }
    adopt(std::exchange(fd_, -1), State::connected);
    return true;
}

bool TCPSocket::listen(std::uint16_t port, std::string_view host) {
    close();
    const auto address = resolveHostAddress(mode_, host);
    return address ? listenOn(port, *address) : fail(SocketError::hostNotResolved);
}

bool TCPSocket::listenAny(std::uint16_t port, IPAddress::Family family) { return listenOn(port, IPAddress(family)); }

bool TCPSocket::listenOn(std::uint16_t port, const IPAddress& address) {
    close();
    if (!open(address.family())) return false;
    const int on = 1;
    (void)::setsockopt(fd_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    if (!address.isIPv4()) (void)::setsockopt(fd_, IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);
    if (!bind(address, port)) return false;
    if (::listen(fd_, SOMAXCONN) != 0) {
        whyNotListening_ = platform::Cause::last();
        close();
        return fail(SocketError::listenFailed);
    }
    adopt(std::exchange(fd_, -1), State::listening);
    return true;
}

bool TCPSocket::open(IPAddress::Family family) {
    const int domain = family == IPAddress::Family::v4 ? AF_INET : AF_INET6;
    fd_ = ::socket(domain, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_TCP);
    return fd_ >= 0 || fail(SocketError::notCreated);
}

bool TCPSocket::bind(const IPAddress& address, std::uint16_t port) {
    const SocketAddress local(address, port);
    if (::bind(fd_, local.get(), local.size()) == 0) return true;
    whyNotListening_ = platform::Cause::last();
    close();
    return fail(SocketError::bindFailed);
}

bool TCPSocket::accept(TCPSocket& target) {
    if (!isListening()) return fail(SocketError::notListening);
    const int fd = ::accept4(fd_, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (fd >= 0) {
        target.close();
        target.adopt(fd, State::connected);
        if (!target.remoteIp_.isZero()) return true;
        target.close();  // gone before anybody could look at it
        return fail(SocketError::nothingToAccept);
    }
    // Whatever went wrong concerns this one connection or passes: the port stays open.
    if (errno == EMFILE || errno == ENFILE || errno == ENOBUFS || errno == ENOMEM) {
        pollfd signal{stop_ ? stop_->descriptor() : -1, POLLIN, 0};
        ::poll(&signal, 1, pollTime(shortageWait));
    }
    return fail(SocketError::nothingToAccept);
}

void TCPSocket::adopt(int fd, State state) {
    fd_ = fd;
    state_ = state;
    error_ = SocketError::none;
    hasMoreToCome_ = false;
    if (state == State::connected) {
        const int on = 1;  // callers send whole replies: none should wait for the next
        (void)::setsockopt(fd_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        watchOverPeer(fd_);
    }
    SocketAddress local, remote;
    socklen_t size = SocketAddress::mostSize;
    if (::getsockname(fd_, local.get(), &size) == 0) {
        localIp_ = local.address();
        localPort_ = local.port();
    }
    size = SocketAddress::mostSize;
    if (state == State::connected && ::getpeername(fd_, remote.get(), &size) == 0) {
        remoteIp_ = remote.address();
    }
}

bool TCPSocket::hasPeerLeft() const {
    pollfd peer{fd_, POLLRDHUP, 0};
    return ::poll(&peer, 1, 0) > 0;
}
void TCPSocket::setMoreToCome(bool on) {
    if (!isConnected() || std::exchange(hasMoreToCome_, on) == on) return;
    const int value = on;
    (void)::setsockopt(fd_, IPPROTO_TCP, TCP_CORK, &value, sizeof value);
}
void TCPSocket::acknowledge() const {
    const int on = 1;
    (void)::setsockopt(fd_, IPPROTO_TCP, TCP_QUICKACK, &on, sizeof on);
}

std::optional<std::size_t> TCPSocket::receive(std::span<char> into, milliseconds limit) {
    if (!isConnected()) {
        fail(SocketError::notConnected);
        return std::nullopt;
    }
    const milliseconds until = deadlineAfter(limit);
    for (;;) {
        const Attempt attempt = tryReceive(into);
        if (attempt.state == Attempt::done) {
            received_ += attempt.bytes;
            return attempt.bytes;
        }
        if (attempt.state == Attempt::lost) {
            close();
            fail(SocketError::connectionLost);
            return std::nullopt;
        }
        if (!wait(attempt.state, until, true)) return 0;
    }
}

bool TCPSocket::send(std::string_view bytes, milliseconds patience) {
    if (!isConnected()) return fail(SocketError::notConnected);
    for (milliseconds until = deadlineAfter(patience); !bytes.empty();) {
        const Attempt attempt = trySend(bytes);
        if (attempt.state == Attempt::done) {
            sent_ += attempt.bytes;
            bytes.remove_prefix(attempt.bytes);
            until = deadlineAfter(patience);
        } else if (attempt.state == Attempt::lost || !wait(attempt.state, until, false)) {
            close();
            return fail(SocketError::connectionLost);
        }
    }
    return true;
}

TCPSocket::Attempt TCPSocket::tryReceive(std::span<char> into) {
    const ssize_t got = ::recv(fd_, into.data(), into.size(), 0);
    if (got > 0 || into.empty()) return {Attempt::done, std::size_t(std::max<ssize_t>(got, 0))};
    return {got < 0 && wouldBlock() ? Attempt::wantsInput : Attempt::lost};
}

TCPSocket::Attempt TCPSocket::trySend(std::string_view bytes) {
    const ssize_t went = ::send(fd_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (went >= 0) return {Attempt::done, std::size_t(went)};
    return {wouldBlock() ? Attempt::wantsRoom : Attempt::lost};
}

bool TCPSocket::wait(Attempt::State wanted, milliseconds until, bool heedAttention) const {
    const auto signal = [](const platform::WakeUp* one) { return pollfd{one ? one->descriptor() : -1, POLLIN, 0}; };
    std::array<pollfd, 3> all{{{fd_, short(wanted == Attempt::wantsInput ? POLLIN : POLLOUT), 0},
                               signal(stop_),
                               signal(heedAttention ? attention_ : nullptr)}};
    std::optional<PausedPeer> paused;
    if (wanted == Attempt::wantsRoom && isConnected()) paused.emplace(fd_);
    for (;;) {
        const milliseconds left = until - platform::steadyNow();
        if (left <= milliseconds(0) || (paused && paused->isGone())) return false;
        const int ready =
            ::poll(all.data(), all.size(), pollTime(paused ? std::min<milliseconds>(left, betweenLooks) : left));
        if (ready < 0 && errno != EINTR) return false;
        if (ready > 0) return all[0].revents != 0 && all[1].revents == 0 && all[2].revents == 0;
    }
}

void TCPSocket::close() {
    if (fd_ >= 0) ::close(std::exchange(fd_, -1));
    state_ = State::closed;
    remoteIp_ = localIp_ = IPAddress();
    localPort_ = 0;
}

void TCPSocket::sayGoodbye(milliseconds until) {
    for (;;) {
        const Attempt attempt = trySayGoodbye();
        if (attempt.state == Attempt::done || attempt.state == Attempt::lost) break;
        if (!wait(attempt.state, until, false)) break;
    }
}

void TCPSocket::shutdownAndClose(milliseconds limit, milliseconds patience) {
    if (isConnected()) {
        sayGoodbye(deadlineAfter(limit));
        ::shutdown(fd_, SHUT_WR);
        const milliseconds until = deadlineAfter(patience);
        while (discardInput() && wait(Attempt::wantsInput, until, false)) {  // unread bytes make a reset of the close
        }
    }
    close();
}

// Throws away what has arrived; false once the peer has closed.
bool TCPSocket::discardInput() {
    std::array<char, 16384> waste;
    for (int blocks = 0; blocks < 64; ++blocks) {  // somebody may send faster than this reads
        const ssize_t got = ::recv(fd_, waste.data(), waste.size(), 0);
        if (got <= 0) return got < 0 && wouldBlock();
    }
    return true;
}

void SocketWait::add(const TCPSocket& socket) { descriptors_.push_back(socket.descriptor()); }
void SocketWait::add(const platform::WakeUp& signal) { descriptors_.push_back(signal.descriptor()); }
bool SocketWait::wait(milliseconds limit) {
    std::vector<pollfd> all;
    for (const int fd : descriptors_) all.push_back({fd, POLLIN, 0});
    const milliseconds until = deadlineAfter(limit);
    for (;;) {
        const milliseconds left = until - platform::steadyNow();
        if (::poll(all.data(), all.size(), pollTime(left)) > 0) return true;
        if (left <= milliseconds(0)) return false;
    }
}

}  // namespace ovx
