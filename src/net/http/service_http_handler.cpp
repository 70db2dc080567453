/*
 * Turns the bytes of one client connection into HTTP requests and answers them one after the
 * other, in the order they came. Bytes go into the current request until it is complete; the
 * sessions then fill a reply, which is logged and sent piece by piece. After that the connection
 * either takes the next request or is closed.
 */
#include "net/http/service_http_handler.h"

#include <algorithm>

#include "core/message_store.h"
namespace ovx {
namespace {

constexpr std::uint64_t leastBodyLimit = 104857600;
constexpr std::chrono::milliseconds readOffLimit = std::chrono::seconds(2);
constexpr std::string_view tempFolder = "temp\\";

}  // namespace

ServiceHTTPHandler::ServiceHTTPHandler(Connection connection, HTTPSessions& sessions)
    : ServiceListeningHandler(std::move(connection), 65536, Reading::blocks), sessions_(sessions) {}

void ServiceHTTPHandler::handleBytes(std::string_view bytes) {
    while (!bytes.empty() && isConnected() && !shouldStop()) {
        if (!request_) {
            // Twice the largest mail in bytes, widened first so that the product cannot overflow
            // 32 bits. A setting of 51200 KB gives exactly `leastBodyLimit`; a smaller one, or 0,
            // is raised to it.
            const std::uint64_t limit = std::uint64_t(systems().general.get()->maxMailSizeKB) * 2048;
            request_ = std::make_unique<HTTPReq>(tempFolder, std::max(limit, leastBodyLimit));
        }
        // What the request did not take belongs to the next one, so the loop goes on with the
        // rest.
        bytes.remove_prefix(request_->feed(bytes));
        if (request_->isComplete()) answerRequest();
    }
}

void ServiceHTTPHandler::answerRequest() {
    // Moving it out leaves `request_` empty, which makes the next bytes start a new request.
    const auto request = std::move(request_);
    const MessageStore& texts = systems().messages;
    HTTPResp reply(*request, {.nameAndVersion = texts.getAppText(MessageId::serverNameAndVersion),
                              .company = texts.getAppText(MessageId::serverCompany),
                              .site = texts.getAppText(MessageId::serverSite)});
    HTTPCall call{.request = *request,
                  .reply = reply,
                  .remoteIp = remoteIp(),
                  .localIp = localIp(),
                  .tls = isTLSActive(),
                  .stop = stopSignal()};
    sessions_.handleRequest(call);
    log().logResult("HTTP Request", request->describeRequestLine() + " - " + reply.describeStatus(), reply.isSuccess());

    for (auto bytes = reply.next(); !bytes.empty() && sendBytes(bytes);) bytes = reply.next();
    if (!request->isConnectionClose() && !reply.hasFailed()) return;
    // A client that still sends would take the close for a failure and drop the reply.
    connection().readOff(readOffLimit);
    closeConnection();
}

}  // namespace ovx
