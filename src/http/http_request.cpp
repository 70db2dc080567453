#include "http/http_request.h"

#include <algorithm>

#include "core/files/paths.h"
#include "core/text/strings.h"
#include "http/url_text.h"
namespace ovx {

void HTTPReq::complete(bool bad) {
    stage_ = Stage::complete;
    bad_ = bad;
}

std::size_t HTTPReq::feed(std::string_view bytes) {
    std::size_t taken = 0;
    while (stage_ < Stage::body && taken < bytes.size())
        if (!takeHeaderByte(bytes[taken++])) complete(true);
    if (isComplete()) return taken;
    bytes.remove_prefix(taken);
    if (bytesToSkip_ > 0) {
        const auto skipped = std::size_t(std::min<std::uint64_t>(bytesToSkip_, bytes.size()));
        bytesToSkip_ -= skipped;
        if (bytesToSkip_ == 0) complete(false);
        return taken + skipped;
    }
    if (body_) {
        taken += body_->feed(bytes);
        if (body_->hasFailed())
            complete(true);
        else if (body_->isComplete())
            complete(false);
    }
    return taken;
}

// False when a program between the client and this one could see other lines here, and so another request.
bool HTTPReq::takeHeaderByte(char c) {
    const bool isEnd = c == '\n';
    if (++headerSize_ > headerLimit || c == '\0' || isEnd != (std::exchange(lastByte_, c) == '\r')) return false;
    if (isEnd)
        endHeaderLine();
    else if (line_.size() < headerLineLimit)  // the rest of a longer line is of no use to anybody here
        line_ += c;
    return true;
}

void HTTPReq::endHeaderLine() {
    if (line_.ends_with('\r')) line_.pop_back();
    const std::string line = std::exchange(line_, {});
    if (line.empty()) return endHeaders();
    const Stage stage = std::exchange(stage_, stage_ == Stage::requestLine ? Stage::firstHeader : Stage::headers);
    if (stage == Stage::requestLine) return parseRequestLine(line);
    if (startsWithBlank(line)) {  // a folded line goes on where the last one ended
        if (stage == Stage::firstHeader) return complete(true);
        if (inContentType_) parseContentType(line);
        return;
    }
    const std::string_view name = std::string_view(line).substr(0, line.find(':'));
    inContentType_ = false;
    if (name.size() == line.size()) return;
    if (trimRight(name) != name) return complete(true);  // some programs read "Content-Length : 3", and some do not
    parseHeader(name, trim(std::string_view(line).substr(name.size() + 1)));
}

void HTTPReq::parseRequestLine(std::string_view line) {
    if (line.size() < 14) return;
    constexpr std::pair<std::string_view, HTTPMethod> methods[] = {{"GET /", HTTPMethod::get},
                                                                   {"POST /", HTTPMethod::post},
                                                                   {"HEAD /", HTTPMethod::head},
                                                                   {"OPTIONS /", HTTPMethod::options}};
    const auto method = std::find_if(std::begin(methods), std::end(methods),
                                     [&](const auto& m) { return startsWithNoCase(line, m.first); });
    if (method == std::end(methods)) return;

    std::string_view target = line.substr(method->first.size() - 1);
    const auto blank = target.find(' ');
    if (blank == target.npos) return;
    const std::string_view version = target.substr(blank);
    if (version.size() == 9 && !startsWithNoCase(version, " HTTP/")) return;
    if (version.find(' ', 1) != version.npos) return;
    method_ = method->second;

    // As a proxy in front reads it (RFC 3986 3), which may guard some paths.
    target = target.substr(0, blank);
    target = target.substr(0, target.find('#'));
    const auto question = target.find('?');
    if (question != target.npos && question + 1 < target.size()) parseQuery(std::string(target.substr(question + 1)));
    parsePath(target.substr(0, question));
}

void HTTPReq::parsePath(std::string_view text) {
    std::string path = decodePathText(text);
    replaceChar(path, '\\', '#');  // to a proxy it is a letter like others
    const bool isFolder = path.ends_with('/');
    replaceChar(path, '/', '\\');
    path_ = sanitizeRelativePath(path);
    if (isFolder || path_.empty()) path_ = path_.ends_with('\\') ? path_ : path_ + '\\';
}

void HTTPReq::parseQuery(std::string text) {
    replaceAll(text, "+AD0-", "=");
    replaceAll(text, "+ACY-", "&");
    query_ = std::move(text);
    queryParams_ = readQuery(query_, queryParamLimit);
}

void HTTPReq::parseHeader(std::string_view name, std::string_view value) {
    if (method_ == HTTPMethod::none) return;
    if (equalsNoCase(name, "Content-Type")) {
        contentType_.clear();
        inContentType_ = true;
        parseContentType(value);
    } else if (equalsNoCase(name, "Content-Length")) {
        // Whoever misreads it takes the body for the next request.
        const auto length = value.size() <= 18 ? std::uint64_t(textToInt64(value, true)) : UINT64_MAX;
        if (value.empty() || !isAllDigits(value) || (contentLength_ && *contentLength_ != length))
            return complete(true);
        contentLength_ = length;
    } else if (equalsNoCase(name, "Transfer-Encoding")) {
        complete(true);
    } else if (equalsNoCase(name, "Host")) {
        host_ = value;
        hostName_ = value.substr(0, value.find(':', value.starts_with('[') ? value.find(']') : 0));
    } else if (equalsNoCase(name, "Origin")) {
        origin_ = value;
    } else if (equalsNoCase(name, "Sec-Fetch-Site")) {
        fetchSite_ = value;
    } else if (equalsNoCase(name, "If-Modified-Since")) {
        ifModifiedSince_ = value;
    } else if (equalsNoCase(name, "Connection")) {
        connectionClose_ = equalsNoCase(value, "Close");
    } else if (equalsNoCase(name, "Authorization")) {
        authorization_ = value;
    }
}

// Browsers tell by Sec-Fetch-Site where TLS or the machine itself makes them trust the connection, and else by Origin.
bool HTTPReq::isFromOtherSite() const {
    if (!fetchSite_.empty()) return !equalsNoCase(fetchSite_, "same-origin") && !equalsNoCase(fetchSite_, "none");
    const auto scheme = origin_.find("://");
    return !origin_.empty() && (scheme == origin_.npos || !equalsNoCase(origin_.substr(scheme + 3), host_));
}

void HTTPReq::parseContentType(std::string_view parameters) {
    for (const std::string& piece : splitString(parameters, ';')) {
        const std::string_view parameter = trim(piece);
        if (parameter.empty()) continue;
        if (contentType_.empty()) {
            contentType_ = parameter;
        } else if (startsWithNoCase(parameter, "boundary")) {
            std::string_view value;
            if (!extractBetween(parameter, '"', '"', value) && parameter.find('=') != parameter.npos)
                value = trim(parameter.substr(parameter.find('=') + 1));
            if (!value.empty()) boundary_ = "--" + std::string(value);
        }
    }
}

void HTTPReq::endHeaders() {
    stage_ = Stage::body;
    const std::uint64_t length = contentLength_.value_or(0);
    if (method_ == HTTPMethod::post) {
        if (equalsNoCase(contentType_, "application/x-www-form-urlencoded"))
            bodyKind_ = HTTPBodyKind::urlEncoded;
        else if (!boundary_.empty())
            bodyKind_ = HTTPBodyKind::multipart;
    }
    tooLarge_ = method_ != HTTPMethod::none && length > 0 && !admitBody_(*this, length);
    if (method_ == HTTPMethod::none || tooLarge_) return complete(true);
    if (method_ != HTTPMethod::post) {
        bytesToSkip_ = length;
        if (length == 0) complete(false);
        return;
    }
    body_ = std::make_unique<HTTPBody>(tempFolder_,
                                       HTTPBody::Expected{.kind = bodyKind_, .length = length, .boundary = boundary_});
    if (length == 0) complete(false);
}

std::optional<std::string> HTTPReq::findQueryParam(std::string_view name) const {
    const std::string* value = findParam(queryParams_, name);
    return value ? std::optional(*value) : std::nullopt;
}

std::string HTTPReq::describeRequestLine() const {
    constexpr std::size_t longest = 300;
    if (!isComplete() || method_ == HTTPMethod::none) return "Invalid Request";
    std::string text = method_ == HTTPMethod::get    ? "GET "
                       : method_ == HTTPMethod::head ? "HEAD "
                       : method_ == HTTPMethod::post ? "POST "
                                                     : "";
    text += path_;
    char separator = '?';
    for (const std::string& piece : splitString(query_, '&')) {
        const auto equals = piece.find('=');
        const std::string name = decodeFormText(std::string_view(piece).substr(0, equals));
        const bool secret = equals != piece.npos &&
                            (equalsNoCase(name, "id") || equalsNoCase(name, "key") || containsTextNoCase(name, "pass"));
        text += separator + (secret ? piece.substr(0, equals) + "=***" : piece);
        separator = '&';
    }
    return std::string(truncateString(text, longest));
}

}  // namespace ovx
