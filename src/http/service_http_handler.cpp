#include "http/service_http_handler.h"

#include <algorithm>

namespace ovx {
namespace {

constexpr std::uint64_t leastBodyLimit = 104857600;
constexpr std::chrono::milliseconds closingLimit = std::chrono::seconds(2);

}  // namespace

ServiceHTTPHandler::ServiceHTTPHandler(Connection connection, HTTPSessions& sessions)
    : ServiceListeningHandler(std::move(connection), 65536, Reading::blocks), sessions_(sessions) {}

void ServiceHTTPHandler::handleBytes(std::string_view bytes) {
    while (!bytes.empty() && isConnected() && !shouldStop()) {
        if (!request_) {
            const std::uint64_t limit = std::uint64_t(systems().general.get()->maxMailSizeKB) * 2048;
            request_ = std::make_unique<HTTPReq>(httpTempFolder, std::max(limit, leastBodyLimit));
        }
        bytes.remove_prefix(request_->feed(bytes));
        if (request_->isComplete()) answerRequest();
    }
}

void ServiceHTTPHandler::answerRequest() {
    const auto request = std::move(request_);
    HTTPResp reply(*request, systems().messages);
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
    connection().shutdownAndClose(closingLimit, closingLimit);
}

}  // namespace ovx
