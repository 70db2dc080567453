#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "http/http_body.h"
namespace ovx {

constexpr std::string_view httpTempFolder = "temp\\";  // for what is posted and what waits to be fetched

enum class HTTPMethod { none, get, head, post, options };

// One request, put together from the bytes of its connection. A body goes to a file of its own, so that no request
// takes memory for it.
class HTTPReq {
public:
    static constexpr std::size_t headerLineLimit = 4096, queryParamLimit = 2000;

    HTTPReq(std::string_view tempFolder, std::uint64_t maxBodySize);

    // Takes what belongs to this request and answers how much that was; what follows is the next one's.
    std::size_t feed(std::string_view bytes);
    bool isComplete() const { return complete_; }
    bool isBad() const { return bad_; }  // nobody knows where the next request would begin: answer and close

    HTTPMethod getMethod() const { return method_; }
    HTTPBodyKind getBodyKind() const { return body_ ? body_->getKind() : HTTPBodyKind::other; }
    // Below the folder of whoever serves it, with "\"; "\" alone for the root.
    const std::string& getPath() const { return path_; }
    const std::string& getHostName() const { return hostName_; }  // what the client calls the server, without a port
    const std::string& getIfModifiedSince() const { return ifModifiedSince_; }
    const std::string& getAuthorization() const { return authorization_; }
    bool isConnectionClose() const { return bad_ || connectionClose_; }

    std::optional<std::string> findQueryParam(std::string_view name) const;
    std::string getQueryParam(std::string_view name) const { return findQueryParam(name).value_or(std::string()); }
    // For logs: "GET \index.html?a=b". Session ids and passwords in it are hidden.
    std::string describeRequestLine() const;

    // What was posted; null unless it was a POST that came in whole.
    const HTTPBody* getBody() const { return complete_ && !bad_ ? body_.get() : nullptr; }

private:
    void endHeaderLine();
    void parseRequestLine(std::string_view line);
    void parsePath(std::string_view text);
    void parseQuery(std::string text);
    void parseHeader(std::string_view name, std::string_view value);
    void parseContentType(std::string_view parameters);
    void endHeaders();
    void complete(bool bad);

    const std::string tempFolder_;
    const std::uint64_t maxBodySize_;
    std::string line_;  // the header line coming in
    char lastByte_ = 0;
    bool requestLineSeen_ = false, headersDone_ = false, complete_ = false, bad_ = true;

    HTTPMethod method_ = HTTPMethod::none;
    std::string path_, query_, hostName_, ifModifiedSince_, authorization_;
    std::vector<std::pair<std::string, std::string>> queryParams_;
    bool connectionClose_ = true;

    std::optional<std::uint64_t> contentLength_;
    std::string contentType_, boundary_;
    bool inContentType_ = false;     // the next line may be its continuation
    std::uint64_t bytesToSkip_ = 0;  // a body that nobody asked for
    std::unique_ptr<HTTPBody> body_;
};

}  // namespace ovx
