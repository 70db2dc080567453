#pragma once
#include <atomic>
#include <memory>
#include <string>

#include "service/service_listening.h"
namespace ovx {

struct GreetingSettings : ServiceSettingsListening {
    GreetingSettings() : ServiceSettingsListening({.index = 1, .ports = "0", .sslPorts = "0"}) {
        enabled = true;
        bindMethod.value = ownAddresses;
        bindIPs.add("127.0.0.1");
    }
    bool operator==(const GreetingSettings&) const = default;
};

// The smallest protocol that shows all of the frame. It greets, repeats what it hears, and understands a few words:
// STARTTLS, AUTH (the next line answers a CRAM-MD5 challenge), LOGIN (one that always fails), RAW n, BODY,
// WATCH, WAIT (until the service stops), CLOSE (the whole service) and QUIT.
class GreetingHandler : public ServiceListeningHandler {
public:
    explicit GreetingHandler(Connection connection)
        : ServiceListeningHandler(std::move(connection), 1024), service_(connection.service) {}

private:
    void replyIpBlocked() override { sendCommand("-blocked"); }
    void replyTooManyConnections() override { sendCommand("-full"); }
    void sendGreeting() override { sendCommand("+hello " + remoteIp().toString()); }
    void onTick() override {
        if (watching_) sendCommand("+tick");
    }
    void sendClosing() override { sendLine("-closing"); }
    bool isAuthInProgress() const override { return !challenge_.empty(); }
    std::string textForLog(const std::string& line) const override {
        return line.starts_with("LOGIN") ? keepWords(line, 1) : ServiceListeningHandler::textForLog(line);
    }

    void handleBytes(std::string_view bytes) override { queueLine("raw " + std::string(bytes)); }
    void handleLine(const std::string& line) override {
        if (!challenge_.empty()) {
            auto login = authenticateCramMD5(line, challenge_);
            login.ok = login && systems().antiHammering.tryLogin(loginPlace(), login, [&]() -> Result<std::string> {
                if (login.password.empty()) return MessageId::incorrectPassword;
                return login.user;
            });
            challenge_.clear();
            sendCommand(login ? "+welcome " + login.user : login.aborted ? "-aborted" : "-wrong");
        } else if (line == "STARTTLS") {
            sendCommand("+go ahead");
            if (!startTLS()) closeConnection();
        } else if (line == "AUTH") {
            sendCommand(challenge_ = makeChallenge());
        } else if (line.starts_with("LOGIN")) {
            const auto refuse = [] { return Result<std::string>(MessageId::incorrectPassword); };
            (void)systems().antiHammering.tryLogin(loginPlace(), {"somebody", line}, refuse);
            sendCommand(systems().antiHammering.isShutOut(loginPlace(), "somebody") ? "-blocked now" : "-wrong");
        } else if (line.starts_with("RAW ")) {
            expectBytes(std::stoul(line.substr(4)));
        } else if (line == "BODY") {
            keepLongLines(true);
        } else if (line == "WATCH") {
            watching_ = true;
            wakeUp().set();
        } else if (line == "WAIT") {
            (void)stopSignal().wait(std::chrono::minutes(1));
        } else if (line == "CLOSE") {
            service_.deinit();
            sendCommand("+closed");
        } else if (line == "QUIT") {
            sendCommand("+bye");
            closeConnection();
        } else {
            queueLine((continuesLine() ? "more " : "") + line);
        }
    }

    ServiceListening& service_;
    std::string challenge_;
    bool watching_ = false;
};

class GreetingService : public WithSettings<ServiceListening, GreetingSettings> {
public:
    explicit GreetingService(GenSystems& systems)
        : WithSettings({"greeting", "Greeting", MessageId::pop3SettingsNotLoaded, MessageId::pop3SettingsNotSaved},
                       systems, MessageId::pop3PortNotOpened) {}
    ~GreetingService() override { deinit(); }

    template <class Change>
    void change(Change&& change) {
        GreetingSettings next = *settings().get();
        change(next);
        applySettings(std::move(next));
    }

private:
    std::shared_ptr<ServiceListeningHandler> createHandler(ServiceListeningHandler::Connection connection) override {
        return std::make_shared<GreetingHandler>(std::move(connection));
    }
};

}  // namespace ovx
