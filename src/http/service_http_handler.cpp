#include "http/service_http_handler.h"

#include <algorithm>

namespace ovx {
namespace {

constexpr std::uint64_t leastBodyLimit = 104857600;
constexpr std::chrono::milliseconds closingLimit = std::chrono::seconds(2);
// Most clients read an answer only when they have sent all that they had.
constexpr std::chrono::milliseconds largeBodyLimit = std::chrono::seconds(30);

}  // namespace

ServiceHTTPHandler::ServiceHTTPHandler(Connection connection, HTTPSessions& sessions)
    : ServiceListeningHandler(std::move(connection), 65536, Reading::blocks), sessions_(sessions) {}

void ServiceHTTPHandler::handleBytes(std::string_view bytes) {
    while (!bytes.empty() && isConnected() && !shouldStop()) {
        if (!request_) {
            request_ = std::make_unique<HTTPReq>(httpTempFolder, [this](const HTTPReq& request, std::uint64_t length) {
                return admit(request, length);
            });
        }
        bytes.remove_prefix(request_->feed(bytes));
        if (request_->isComplete()) answerRequest();
    }
}

void ServiceHTTPHandler::replyTooManyConnections() {
    queueBytes(
        "HTTP/1.1 503 Service Unavailable\r\nRetry-After: 5\r\nContent-Type: text/plain\r\nConnection: close\r\n\r\n"
        "Too many connections at the moment. Please try again later.\r\n");
    flushQueued();
    connection().shutdownAndClose(closingLimit, closingLimit / 2);
}

bool ServiceHTTPHandler::admit(const HTTPReq& request, std::uint64_t length) {
    const std::uint64_t usual = std::uint64_t(systems().general.get()->maxMailSizeKB) * 2048;
    const HTTPSessions::Body body{length, std::max(usual, leastBodyLimit), place()};
    sender_ = sessions_.findSender(request, remoteIp());
    if (sender_.session) holdBy(sender_.session->getUser());
    return sessions_.admit(sender_, request, body);
}

void ServiceHTTPHandler::answerRequest() {
    const HTTPSessions::Sender sender = std::exchange(sender_, {});
    const auto request = std::move(request_);
    HTTPResp reply(*request, systems().messages);
    HTTPCall call{.request = *request,
                  .reply = reply,
                  .remoteIp = remoteIp(),
                  .localIp = localIp(),
                  .tls = isTLSActive(),
                  .stop = stopSignal(),
                  .connection = &place(),
                  .client = &connection()};
    sessions_.handleRequest(call);
    if (call.loggedIn) holdBy(call.user);
    hasAnswered_ = true;
    log().logResult("HTTP Request", request->describeRequestLine() + " - " + reply.describeStatus(), reply.isSuccess());

    for (auto bytes = reply.next(); !bytes.empty() && sendBytes(bytes);) bytes = reply.next();
    if (!request->isConnectionClose() && !reply.hasFailed()) return;
    if (shouldStop()) return connection().shutdownAndClose(closingLimit);  // somebody may need its place
    const ClientWaiting waiting;                                           // for nothing but its own last bytes
    connection().shutdownAndClose(closingLimit, request->isTooLarge() ? largeBodyLimit : closingLimit);
}

}  // namespace ovx
