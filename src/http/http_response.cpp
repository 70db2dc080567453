#include "http/http_response.h"

#include <algorithm>

#include "core/catalogue/message_store.h"
#include "core/files/paths.h"
#include "core/logs/logging.h"
#include "core/text/escapes.h"
#include "core/text/strings.h"
#include "core/time/mail_dates.h"
#include "http/http_api.h"
namespace ovx {
namespace {

constexpr std::size_t blockSize = 65536;

// No other site may put a page into a frame and have somebody click there, nor learn addresses, which can hold a
// key. Nothing is taken for another kind of file than it says.
constexpr std::string_view guards =
    "X-Frame-Options: DENY\r\n"
    "X-Content-Type-Options: nosniff\r\n"
    "Referrer-Policy: no-referrer\r\n";
constexpr std::string_view noCaching =
    "Expires: Tue, 21 Dec 1999 02:30:00 GMT\r\n"
    "Accept-Ranges: bytes\r\n"
    "Cache-Control: no-store, no-cache, must-revalidate, max-age=0\r\n"
    "Cache-Control: private, post-check=0, pre-check=0\r\n"
    "Pragma: no-cache\r\n";

}  // namespace

void HTTPResp::reset() {
    kind_ = Kind::none;
    head_.clear();
    headSent_ = failed_ = false;
    file_.close();
    fileLeft_ = 0;
    content_ = nullptr;
    if (!deleteAfterSend_.empty()) (void)platform::removeFile(deleteAfterSend_);
    deleteAfterSend_.clear();
    location_.clear();
    cause_.clear();
}

std::string_view HTTPResp::allowedOrigins() const { return hidden_ ? "" : "Access-Control-Allow-Origin: *\r\n"; }

void HTTPResp::compose(Kind kind, std::string_view statusAndHeaders, std::uint64_t bodyLength, std::string_view body,
                       std::string_view policy) {
    kind_ = kind;
    head_ = "HTTP/1.1 ";
    head_.append(statusAndHeaders).append(guards);
    head_.append("Content-Security-Policy: ")
        .append(policy)
        .append(policy.empty() ? "" : "; ")
        .append("frame-ancestors 'none'\r\n");
    if (kind != Kind::notModified) head_ += "Content-Length: " + uintToString(bodyLength) + "\r\n";
    if (request_.isConnectionClose()) head_ += "Connection: close\r\n";
    head_ += "\r\n";
    if (request_.getMethod() != HTTPMethod::head) head_.append(body);
}

void HTTPResp::setJson(const JsonSerializable& object) {
    JsonValue value;
    object.toJson(value);
    setJson(value);
}

void HTTPResp::setJson(const JsonValue& value) {
    reset();
    const std::string text = writeStyledJson(value);
    std::string headers = "200 OK\r\n";
    headers += allowedOrigins();
    headers +=
        "Access-Control-Allow-Headers: Authorization, Cache-Control, Cache-FormControl, Expires, Pragma\r\n"
        "Cache-Control: no-store\r\n"
        "Content-Type: \"application/json\"\r\n";
    compose(Kind::ok, headers, text.size(), text);
}

void HTTPResp::setJsonError(std::string_view error) { setJson(*BaseVM::ofError(error)); }

void HTTPResp::setFile(std::string_view path, const FileOptions& options) {
    reset();
    const auto time = file_.open(path, platform::File::Open::read) ? file_.lastWriteTime() : file_.whyNotOpen();
    if (!time) {
        setNotFound();
        if (!time.isAbsent()) cause_ = time.cause().text();
        return;
    }
    if (options.deleteAfterSend) deleteAfterSend_ = path;

    const std::string lastModified = formatFileTimeRfc822(*time, true, false, false) + " GMT";
    if (options.checkIfModified && equalsNoCase(request_.getIfModifiedSince(), lastModified)) {
        reset();
        return compose(Kind::notModified, "304 Not Modified\r\n", 0);
    }
    composeFile(file_.size(), options.extension.empty() ? getFileExtension(path) : options.extension, lastModified,
                options);
}

void HTTPResp::setContent(std::uint64_t length, std::function<std::string_view()> next, const FileOptions& options) {
    reset();
    content_ = std::move(next);
    composeFile(length, options.extension, currentHttpDate(), options);
}

void HTTPResp::composeFile(std::uint64_t length, std::string_view extension, std::string_view lastModified,
                           const FileOptions& options) {
    std::string_view type = options.contentType;
    if (type.empty()) type = extension.empty() ? "application/octet-stream" : getMimeTypeForExtension(extension);
    std::string headers = "200 OK\r\n";
    if (cacheable_) headers += "Date: " + currentHttpDate() + "\r\n";
    headers.append("Server: ").append(texts_.getFullServerName()).append("\r\nLast-Modified: ").append(lastModified);
    headers.append("\r\n").append(cacheable_ ? "Accept-Ranges: bytes\r\n" : noCaching);
    headers.append("Content-Type: ").append(type).append("\r\n").append(allowedOrigins());
    headers += cacheable_
                   ? "Access-Control-Allow-Headers: Authorization, Content-Type, Cache-Control, Expires, Pragma\r\n"
                   : "Access-Control-Allow-Headers: Authorization, Cache-Control, Expires, Pragma\r\n";
    headers += options.headers;
    compose(Kind::ok, headers, length, {}, options.policy);
    fileLeft_ = request_.getMethod() == HTTPMethod::head ? 0 : length;
}

void HTTPResp::setRedirect(std::string_view location) {
    reset();
    std::string address = withoutLineBreaks(location);
    replaceChar(address, '\\', '/');
    replaceAll(address, " ", "%20");
    const std::string target = htmlEscape(address);
    const std::string page = "<HTML>\r\n<HEAD>\r\n<meta HTTP-EQUIV=\"refresh\" content=\"1;URL=" + target +
                             "\">\r\n<TITLE>See Other</TITLE>\r\n</HEAD>\r\n<BODY>\r\n<P>Redirecting to: <A href=\"" +
                             target + "\">" + target + "</A></P>\r\n</BODY>\r\n</HTML>\r\n";
    compose(Kind::redirect, "303 See Other\r\nLocation: " + address + "\r\n" + std::string(noCaching), page.size(),
            page);
    location_ = location;
}

void HTTPResp::setNotFound() {
    setPage(Kind::notFound, "404 Not Found", "Error 404<br>Sorry, the file was not found.");
}
void HTTPResp::setBadRequest(std::string_view cause) {
    setPage(Kind::badRequest, "400 Bad Request", "Error 400<br>Sorry, bad request.");
    cause_ = cause;
}

void HTTPResp::setPage(Kind kind, std::string_view status, std::string_view text) {
    reset();
    std::string page = "<HTML><HEAD><TITLE>" + std::string(status.substr(4)) + "</TITLE></HEAD><BODY><p>";
    page.append(text).append("</p><p>").append(42, '_').append("<br>");
    const std::string site = texts_.getAppText(MessageId::serverSite);
    page += texts_.getFullServerName() + "<br>Visit: <a href=\"" + site + "\">" + site;
    // Browsers show a page of their own in place of a short one.
    page.append("</a></p><!-").append(567, '*').append("-!></BODY></HTML>");
    compose(kind, std::string(status) + "\r\n", page.size(), page);
}

std::string HTTPResp::describeStatus() const {
    switch (kind_) {
        case Kind::none: return "No Response";
        case Kind::ok: return "OK";
        case Kind::notModified: return "Not Modified";
        case Kind::notFound: return withCause("Not Found", cause_);
        case Kind::badRequest: return withCause("Bad Request", cause_);
        case Kind::redirect: return "Redirect: " + location_;
    }
    return {};
}

std::string_view HTTPResp::next() {
    if (!headSent_) {
        headSent_ = true;
        // A small file travels with its headers.
        if (fileLeft_ == 0 || fileLeft_ > blockSize) return head_;
    } else {
        head_.clear();
    }
    if (fileLeft_ == 0) return {};
    const std::size_t start = head_.size();
    if (content_) {
        head_.append(content_().substr(0, fileLeft_));
    } else {
        head_.resize(start + std::size_t(std::min<std::uint64_t>(fileLeft_, blockSize)));
        head_.resize(start + file_.read(head_.data() + start, head_.size() - start).value_or(0));
    }
    failed_ = head_.size() == start;
    fileLeft_ = failed_ ? 0 : fileLeft_ - (head_.size() - start);
    return head_;
}

}  // namespace ovx
