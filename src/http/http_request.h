#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "http/http_body.h"
#include "http/url_text.h"
namespace ovx {

constexpr std::string_view httpTempFolder = "temp\\";  // for what is posted and what waits to be fetched

enum class HTTPMethod { none, get, head, post, options };

// One request, put together from the bytes of its connection. A body goes to a file of its own, so that no request
// takes memory for it.
class HTTPReq {
public:
    static constexpr std::size_t headerLimit = 65536, headerLineLimit = 4096, queryParamLimit = 2000;

    // Whether it may have a body of that length: asked once its header is known, before anything of the body is taken.
    using AdmitBody = std::function<bool(const HTTPReq& request, std::uint64_t length)>;
    HTTPReq(std::string_view tempFolder, AdmitBody admitBody)
        : tempFolder_(tempFolder), admitBody_(std::move(admitBody)) {}
    HTTPReq(std::string_view tempFolder, std::uint64_t bodyLimit)
        : HTTPReq(tempFolder, [bodyLimit](const HTTPReq&, std::uint64_t length) { return length <= bodyLimit; }) {}

    // Takes what belongs to this request and answers how much that was; what follows is the next one's.
    std::size_t feed(std::string_view bytes);
    bool isComplete() const { return stage_ == Stage::complete; }
    bool isBad() const { return bad_; }            // nobody knows where the next request would begin: answer and close
    bool isTooLarge() const { return tooLarge_; }  // and bad, since its body was not taken

    HTTPMethod getMethod() const { return method_; }
    HTTPBodyKind getBodyKind() const { return bodyKind_; }
    // Below the folder of whoever serves it, with "\"; "\" alone for the root.
    const std::string& getPath() const { return path_; }
    const std::string& getHostName() const { return hostName_; }  // what the client calls the server, without a port
    const std::string& getIfModifiedSince() const { return ifModifiedSince_; }
    const std::string& getAuthorization() const { return authorization_; }
    bool isFromOtherSite() const;  // a browser sends it for a page that did not come from here
    bool isConnectionClose() const { return bad_ || connectionClose_; }

    const QueryParams& getQueryParams() const { return queryParams_; }
    std::optional<std::string> findQueryParam(std::string_view name) const;
    std::string getQueryParam(std::string_view name) const { return findQueryParam(name).value_or(std::string()); }
    // For logs: "GET \index.html?a=b". Session ids, keys and passwords in it are hidden.
    std::string describeRequestLine() const;

    // What was posted; null unless it was a POST that came in whole.
    const HTTPBody* getBody() const { return isComplete() && !bad_ ? body_.get() : nullptr; }

private:
    enum class Stage { requestLine, firstHeader, headers, body, complete };
    bool takeHeaderByte(char c);
    void endHeaderLine();
    void parseRequestLine(std::string_view line);
    void parsePath(std::string_view text);
    void parseQuery(std::string text);
    void parseHeader(std::string_view name, std::string_view value);
    void parseContentType(std::string_view parameters);
    void endHeaders();
    void complete(bool bad);

    const std::string tempFolder_;
    const AdmitBody admitBody_;
    Stage stage_ = Stage::requestLine;
    bool bad_ = true, tooLarge_ = false;
    std::string line_;  // the header line coming in
    char lastByte_ = 0;
    std::size_t headerSize_ = 0;

    HTTPMethod method_ = HTTPMethod::none;
    std::string path_, query_, host_, hostName_, origin_, fetchSite_, ifModifiedSince_, authorization_;
    QueryParams queryParams_;
    bool connectionClose_ = true;

    std::optional<std::uint64_t> contentLength_;
    std::string contentType_, boundary_;
    bool inContentType_ = false;     // the next line may be its continuation
    std::uint64_t bytesToSkip_ = 0;  // a body that nobody asked for
    HTTPBodyKind bodyKind_ = HTTPBodyKind::other;
    std::unique_ptr<HTTPBody> body_;
};

}  // namespace ovx
