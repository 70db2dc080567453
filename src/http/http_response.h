#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "core/text/json.h"
#include "http/http_request.h"
#include "platform/files.h"
namespace ovx {
class MessageStore;

// The one reply to a request. The last setter wins.
class HTTPResp {
public:
    // The texts hold how the server names itself in headers and pages.
    HTTPResp(const HTTPReq& request, const MessageStore& texts) : request_(request), texts_(texts) {}
    ~HTTPResp() { reset(); }
    HTTPResp(const HTTPResp&) = delete;
    HTTPResp& operator=(const HTTPResp&) = delete;

    void setJson(const JsonSerializable& object);
    void setJson(const JsonValue& value);
    void setJsonError(std::string_view error);  // an envelope with that one error
    struct FileOptions {
        bool checkIfModified = false;  // a client that has it gets a 304
        bool deleteAfterSend = false;
        std::string_view extension = {};    // for the content type; else the path's own
        std::string_view contentType = {};  // in place of the extension's
        std::string_view headers = {};      // further lines, each ended by CR LF
        std::string_view policy = {};       // what the browser lets its content do
    };
    // A file that cannot be read is answered with "not found".
    void setFile(std::string_view path, const FileOptions& options);
    void setFile(std::string_view path) { setFile(path, {}); }
    // Content that is made while it is sent: `next` answers a piece of it, good until the next call.
    void setContent(std::uint64_t length, std::function<std::string_view()> next, const FileOptions& options);
    void setCacheable(bool on) { cacheable_ = on; }  // of files
    void setRedirect(std::string_view location);     // "\" in it becomes "/"
    void setNotFound();
    void hideFromOtherSites() { hidden_ = true; }     // their pages may show a picture, and read nothing
    void setBadRequest(std::string_view cause = {});  // for the log, where the disk was at fault

    bool hasReply() const { return kind_ != Kind::none; }
    bool isSuccess() const { return kind_ == Kind::ok || kind_ == Kind::notModified || kind_ == Kind::redirect; }
    std::string describeStatus() const;  // for logs
    std::size_t getBytesInMemory() const { return head_.size(); }

    // The next bytes to send, 64 KB at the most; empty at the end. `hasFailed` then says whether a file broke off.
    std::string_view next();
    bool hasFailed() const { return failed_; }

private:
    enum class Kind { none, ok, notModified, notFound, badRequest, redirect };
    void reset();
    std::string_view allowedOrigins() const;
    void compose(Kind kind, std::string_view statusAndHeaders, std::uint64_t bodyLength, std::string_view body = {},
                 std::string_view policy = {});
    void composeFile(std::uint64_t length, std::string_view extension, std::string_view lastModified,
                     const FileOptions& options);
    void setPage(Kind kind, std::string_view status, std::string_view text);

    const HTTPReq& request_;
    const MessageStore& texts_;
    bool cacheable_ = false, failed_ = false, hidden_ = false;
    Kind kind_ = Kind::none;
    std::string head_;  // what goes out next: at first the headers and whatever was made here
    bool headSent_ = false;
    platform::File file_;
    std::uint64_t fileLeft_ = 0;
    std::function<std::string_view()> content_;  // in place of the file
    std::string deleteAfterSend_, location_, cause_;
};

}  // namespace ovx
