#pragma once
#include <memory>
#include <string_view>

#include "http/http_sessions.h"
#include "service/service_listening_handler.h"
namespace ovx {

// The connections of a web service: one request after the other, each answered through the service's sessions.
class ServiceHTTPHandler : public ServiceListeningHandler {
public:
    ServiceHTTPHandler(Connection connection, HTTPSessions& sessions);

private:
    void replyIpBlocked() override {}
    void replyTooManyConnections() override;
    void sendGreeting() override {}
    void handleBytes(std::string_view bytes) override;
    std::chrono::milliseconds idleSince(std::chrono::milliseconds lastWord) const override {
        const bool isBetweenRequests = !request_ && hasAnswered_;  // nobody misses it then
        return isBetweenRequests ? lastWord - SharedPlaces::aMoment : lastWord + settlingTime;
    }
    void sendClosing() override {}
    bool admit(const HTTPReq& request, std::uint64_t length);
    void answerRequest();

    HTTPSessions& sessions_;
    std::unique_ptr<HTTPReq> request_;  // the one coming in
    HTTPSessions::Sender sender_;       // of its body
    bool hasAnswered_ = false;
};

}  // namespace ovx
