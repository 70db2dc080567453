#pragma once
#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "core/crypto/digests.h"
#include "core/jobs/thread_pool.h"
#include "core/logs/logging.h"
#include "net/tcp_command.h"
#include "records/service/service_settings_listening.h"
#include "service/anti_hammering.h"
#include "service/connection_monitoring.h"
#include "service/gen_systems.h"
#include "service/sasl.h"
#include "service/service_connections.h"
namespace ovx {
class ServiceListening;

// One connection of a listening service, from the accept checks to the last words; a protocol fills in the hooks. It
// runs as a job of its own and sleeps until its client speaks, something that it watches changes, its time is over or
// the service stops. Everything here but `wakeUp` belongs to that job.
class ServiceListeningHandler : public SingleThreadByPool {
public:
    struct Connection {  // as the service hands it over
        ServiceListening& service;
        std::unique_ptr<TCPCommand> socket;
        bool implicitTLS = false, startTLSAllowed = false;
        ServiceConnections::Place place;
    };
    enum class Reading { lines, blocks };
    // `maximumLength` is that of a line or block in bytes.
    ServiceListeningHandler(Connection connection, std::size_t maximumLength, Reading reading = Reading::lines);
    ~ServiceListeningHandler() override;

    // For whatever the connection watches, an account or a queue: whoever sets it brings about an `onTick`.
    platform::WakeUp& wakeUp() { return wakeUp_; }

protected:
    // The hooks, in the order of a connection's life. Refusals are asked for on plain ports alone.
    virtual void onAccepted() {}
    virtual bool isIpAllowed();  // as the service's lists say
    virtual void replyIpBlocked() = 0;
    virtual void replyTooManyConnections() = 0;
    virtual void sendGreeting() = 0;
    virtual void handleLine(const std::string& /*line*/) {}  // without its line end
    virtual void handleBytes(std::string_view /*bytes*/) {}
    // After `wakeUp`: look whether the account may still be used, whether there is new mail.
    virtual void onTick() {}
    virtual std::chrono::milliseconds idleLimit() const;  // how long the client may be silent; as set
    // Since when it idles whose last word came then. Whoever is amid something may be silent for `settlingTime`.
    virtual std::chrono::milliseconds idleSince(std::chrono::milliseconds lastWord) const { return lastWord; }
    // The loop has ended. When the client is still there it was a time-out, a block or a stop: say so with `sendLine`.
    virtual void sendClosing() = 0;
    virtual bool isAuthInProgress() const { return false; }
    virtual std::vector<std::string> getLoginPasswords(std::string_view login) const;  // that may answer a challenge
    // The line as the debug log may show it. A protocol that takes passwords in a command hides them: see `keepWords`.
    virtual std::string textForLog(const std::string& line) const { return isAuthInProgress() ? "***" : line; }

    // Sending. False when the client is gone, or takes nothing for as long as a connection may idle.
    bool sendCommand(std::string_view text);  // what is queued, the text and a line end
    // Queued lines go out together after the line in hand, or when much has gathered.
    bool queueLine(std::string_view text, bool flushNow = false);
    bool queueBytes(std::string_view bytes);  // among the lines, as they are; the debug log does not show them
    bool flushQueued(bool moreFollows = false);
    bool sendBytes(std::string_view bytes);
    bool sendLine(std::string_view text);  // last words: past a stop too, but never for more than five seconds

    // Reading. What comes next can be a counted number of raw bytes: they go to `handleBytes`, then lines go on.
    void expectBytes(std::uint64_t count) { rawBytes_ = count; }
    // Lines above the maximum are cut, and their rest is dropped unless it is asked for: then it comes as further calls
    // of `handleLine`, for which `continuesLine` is true.
    void keepLongLines(bool on) { socket_->setBodyLines(on); }
    bool continuesLine() const { return continuesLine_; }

    // TLS with the service's certificate. When it fails the connection is closed, unless there is no usable
    // certificate.
    bool startTLS(std::chrono::milliseconds patience = TCPCommand::handshakeLimit);
    const std::string& getTLSFailure() const { return socket_->getTLSFailure(); }
    bool isTLSActive() const { return socket_->isTLSActive(); }
    bool isStartTLSAllowed() const { return startTLSAllowed_; }
    bool isConnected() const { return socket_->isConnected(); }
    void closeConnection();  // after what was sent; the loop ends

    // Logging in. Who has done so is held by his account, and no longer among the strangers of his address.
    void holdBy(std::string_view account);
    void holdBy(const SharedPlaces::Holder& account);
    SharedPlaces::Guest& place() const { return place_.guest(); }  // for whatever else it may have to give up
    // The three read one response of the client; "*" aborts. What it says is for the caller to check: a wrong answer to
    // a challenge comes without a password.
    struct Authentication : SaslLogin {
        bool ok = false, aborted = false;
        explicit operator bool() const { return ok; }
    };
    std::string makeChallenge() const;
    Authentication authenticateCramMD5(std::string_view response, std::string_view challenge);
    Authentication authenticateCramSHA1(std::string_view response, std::string_view challenge);
    Authentication authenticatePlain(std::string_view response);
    virtual LoginPlace loginPlace() const;  // for `AntiHammering::tryLogin`, through which every login runs
    // A refused one costs its time. True when the client is to be told that there were too many.
    bool makeGuesserPay(std::string_view name);

    const IPAddress& remoteIp() const { return remoteIp_; }
    const IPAddress& localIp() const { return localIp_; }
    TCPCommand& connection() { return *socket_; }
    GenSystems& systems() const { return systems_; }
    const Logging& log() const { return log_; }  // each line begins with the client's address
    // Those of now: ask again for each command.
    std::shared_ptr<const ServiceSettingsListening> settings() const;

    // The first words of a line, with "***" for what follows: keepWords("PASS secret", 1).
    static std::string keepWords(std::string_view line, int count);

private:
    friend class ServiceListening;
    friend class ClientWaiting;
    static const ServiceListeningHandler* ofThisThread();  // null outside of connections
    using Time = std::chrono::milliseconds;                // of the steady clock
    void run() final;
    void handleConnection();
    bool admit();
    bool refuse(std::string_view why, void (ServiceListeningHandler::*reply)());
    bool refuseForCrowd();
    void beginWaiting(Time since);
    void endWaiting();
    void converse();
    bool isStillAllowed();
    void receiveLine(Time limit);
    void receiveBlock(Time limit);
    void sayGoodbye();
    void touch();
    Time lastWordsTime();
    void logAccepted();
    std::string portText() const;
    Authentication authenticateCram(DigestType type, std::string_view name, std::string_view response,
                                    std::string_view challenge);

    // Both outlive the rest of the connection, which others may still wake, stop and wait for.
    platform::WakeUp wakeUp_;
    ServiceConnections::Place place_;

    ServiceListening& service_;
    GenSystems& systems_;
    const std::unique_ptr<TCPCommand> socket_;
    const bool implicitTLS_, startTLSAllowed_;
    const std::size_t maximumLength_;
    const Reading reading_;
    const IPAddress remoteIp_, localIp_;  // the socket forgets them, and its port, once it is closed
    const std::uint16_t localPort_;
    Logging log_;
    ConnectionMonitor monitor_;
    std::string holder_;  // the account of who has logged in

    std::string queue_;  // lines to be sent
    std::uint64_t rawBytes_ = 0;
    bool continuesLine_ = false;
    bool acceptLogged_ = false;
    Time lastActivity_, lastCheck_, lastWordsEnd_ = Time::max();
};

}  // namespace ovx
