#pragma once
#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "core/ip_address.h"
#include "net/dns/name_resolution.h"
#include "platform/outcome.h"
#include "platform/wake_up.h"
namespace ovx {

// Why a socket's last operation came to nothing.
enum class SocketError {
    none,
    notCreated,
    hostNotResolved,
    connectFailed,
    listenFailed,
    bindFailed,
    notListening,
    nothingToAccept,
    notConnected,
    connectionLost,  // by the peer, or by a send that did not get through
    noLine,          // no whole line so far; the connection stands
};

struct ConnectOptions {
    std::string_view localHost = {};  // the address to come from; empty: any
    std::uint16_t localPort = 0;
    std::chrono::milliseconds limit = std::chrono::seconds(21);
};

// One TCP connection, or one port that listens. It belongs to one thread at a time. Nothing blocks longer than its
// limit, and a stop signal ends every wait at once.
class TCPSocket {
public:
    explicit TCPSocket(IPLookupMode mode = IPLookupMode::ip4ThenIp6, const platform::WakeUp* stop = nullptr);
    virtual ~TCPSocket();
    TCPSocket(const TCPSocket&) = delete;
    TCPSocket& operator=(const TCPSocket&) = delete;

    // Ends every wait while it is set; null for the last words on a connection that is being stopped.
    void setStop(const platform::WakeUp* stop) { stop_ = stop; }
    // Ends waits for input only: something else needs its owner's eye. The owner clears it.
    void setAttention(const platform::WakeUp* attention) { attention_ = attention; }

    // Each closes first what was open. The host is a name or an address; of a name's addresses, the first that answers.
    [[nodiscard]] bool connect(std::string_view host, std::uint16_t port, const ConnectOptions& options = {});
    [[nodiscard]] bool connectTo(const IPAddress& remote, std::uint16_t port, const ConnectOptions& options = {});
    [[nodiscard]] bool listen(std::uint16_t port, std::string_view host);
    [[nodiscard]] bool listenOn(std::uint16_t port, const IPAddress& address);  // port 0: a free one
    [[nodiscard]] bool listenAny(std::uint16_t port, IPAddress::Family family);
    // Takes one pending connection into `target`. Never waits, but for a moment when the system has run short of
    // descriptors or memory. A failure leaves the port open.
    [[nodiscard]] bool accept(TCPSocket& target);

    // How many bytes came: 0 when none did within the limit or a signal ended the wait. Nothing once the connection is
    // gone; it is closed then.
    virtual std::optional<std::size_t> receive(std::span<char> into, std::chrono::milliseconds limit);
    // Sends everything. False closes the connection: it was lost, a stop came, or the peer took no byte for `patience`.
    static constexpr std::chrono::milliseconds defaultPatience = std::chrono::seconds(300);
    [[nodiscard]] bool send(std::string_view bytes, std::chrono::milliseconds patience = defaultPatience);

    // While more is to come, a small piece waits for it to share one packet: 200 ms at the longest, whatever its owner
    // does meanwhile.
    void setMoreToCome(bool on);
    // Acknowledges at once what has arrived. A peer that waits for this before it sends more would lose 40 ms.
    void acknowledge() const;

    virtual void close();  // at once; the error and the counters stay
    // With the goodbye that TLS asks for. A peer that still sends takes the close for a failure and can lose the last
    // reply: with some `patience` it is heard out first, until it has closed too.
    void shutdownAndClose(std::chrono::milliseconds limit = std::chrono::seconds(5),
                          std::chrono::milliseconds patience = {});

    bool isConnected() const { return state_ == State::connected; }
    bool hasPeerLeft() const;  // it says no more, and most then hear no more either
    bool isListening() const { return state_ == State::listening; }
    const IPAddress& getRemoteIp() const { return remoteIp_; }
    const IPAddress& getLocalIp() const { return localIp_; }
    std::uint16_t getLocalPort() const { return localPort_; }
    SocketError getError() const { return error_; }
    platform::Cause whyNotListening() const { return whyNotListening_; }  // after a `listen` that failed
    IPLookupMode getLookupMode() const { return mode_; }
    void setLookupMode(IPLookupMode mode) { mode_ = mode; }
    int descriptor() const { return fd_; }

    // Over the whole life of the object; any thread may ask. Under TLS they count the plain text.
    std::uint64_t getBytesReceived() const { return received_; }
    std::uint64_t getBytesSent() const { return sent_; }

protected:
    // One try to move bytes without waiting; TLS may want the other direction first.
    struct Attempt {
        enum State { done, wantsInput, wantsRoom, lost } state;
        std::size_t bytes = 0;
    };
    virtual Attempt tryReceive(std::span<char> into);
    virtual Attempt trySend(std::string_view bytes);
    virtual Attempt trySayGoodbye() { return {Attempt::done}; }

    // Sleeps until the socket is ready for what `wanted` says; false when time is up or a signal came.
    bool wait(Attempt::State wanted, std::chrono::milliseconds until, bool heedAttention) const;
    bool fail(SocketError error);  // always false

private:
    enum class State { closed, connected, listening };
    bool open(IPAddress::Family family);
    bool bind(const IPAddress& address, std::uint16_t port);
    void adopt(int fd, State state);
    void sayGoodbye(std::chrono::milliseconds until);
    bool discardInput();

    int fd_ = -1;
    State state_ = State::closed;
    SocketError error_ = SocketError::none;
    platform::Cause whyNotListening_;
    bool hasMoreToCome_ = false;
    IPLookupMode mode_;
    const platform::WakeUp* stop_;
    const platform::WakeUp* attention_ = nullptr;
    IPAddress remoteIp_, localIp_;
    std::uint16_t localPort_ = 0;
    std::atomic<std::uint64_t> received_{0}, sent_{0};
};

// Sleeps until one of several things happens: a listening socket has a connection, a connected one has input, a wake-up
// is set. Whatever is added must outlive the wait.
class SocketWait {
public:
    void add(const TCPSocket& socket);
    void add(const platform::WakeUp& signal);
    // False when time is up.
    bool wait(std::chrono::milliseconds limit = std::chrono::milliseconds::max());

private:
    std::vector<int> descriptors_;
};

}  // namespace ovx
