#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "core/files/file_access.h"
namespace ovx {

enum class HTTPBodyKind { other, urlEncoded, multipart };

// What a client has posted: the fields of a form, or uploaded files. More than a little of it lies in a temporary file,
// which is gone with the request.
class HTTPBody {
public:
    static constexpr std::size_t fieldLimit = 2000, uploadLimit = 2000;
    static constexpr std::size_t nameLimit = 100, uploadNameLimit = 255;  // longer ones are cut

    struct Expected {
        HTTPBodyKind kind = HTTPBodyKind::other;
        std::uint64_t length = 0;
        std::string boundary;  // of a multipart body, with its leading "--"
    };
    HTTPBody(std::string_view tempFolder, Expected expected);
    ~HTTPBody();

    // Takes what belongs to the body and answers how much that was.
    std::size_t feed(std::string_view bytes);
    bool isComplete() const { return received_ == expected_.length; }
    bool hasFailed() const { return failed_; }  // malformed or not written
    // Of a complete one: why what it keeps on disk cannot be read back. Then nobody is to act on the request.
    platform::Cause whyUnreadable() const;

    HTTPBodyKind getKind() const { return expected_.kind; }
    // Whatever else can be posted, such as JSON, has nothing for anybody here: it would seem to change nothing,
    // successfully.
    bool isUnderstood() const { return expected_.length == 0 || !fields_.empty() || !uploads_.empty(); }

    // A form's fields in their order; names compare without regard to case. A part that comes without a file name is a
    // field too.
    std::uint64_t getFieldsSize() const;  // of all together
    std::size_t getFieldCount() const { return fields_.size(); }
    const std::string& getFieldName(std::size_t index) const { return fields_[index].name; }
    std::uint64_t getFieldSize(std::size_t index) const { return fields_[index].length; }
    std::optional<std::size_t> findField(std::string_view name) const;
    std::optional<std::string> readFieldAt(std::size_t index) const;

    // Uploaded files in their order. Several may have come under one field name.
    struct Upload {
        std::string fieldName, fileName;  // the last part of the path that the client gave
        std::uint64_t size = 0;
    };
    std::size_t getUploadCount() const { return uploads_.size(); }
    Upload getUpload(std::size_t index) const;
    std::optional<std::size_t> findUpload(std::string_view fieldName) const;        // the first of that name
    [[nodiscard]] bool saveUpload(std::size_t index, std::string_view file) const;  // replaces the file

private:
    static constexpr std::size_t memoryLimit = 65536;
    struct Field {
        std::string name;
        std::uint64_t offset = 0, length = 0;
    };
    struct Part : Field {
        std::string fileName;
        bool isFile = false;
    };
    // Takes the body apart; each kind has its own.
    class Reader;
    class FormReader;
    class MultipartReader;
    class PlainReader;

    bool write(std::string_view bytes);
    bool copy(std::uint64_t offset, std::uint64_t length, const std::function<bool(std::string_view)>& to) const;

    const std::string tempFolder_;
    const Expected expected_;
    std::uint64_t received_ = 0, written_ = 0;
    bool failed_ = false;
    std::unique_ptr<Reader> reader_;
    std::string memory_;     // what was written, until it is too much
    std::string spoolName_;  // then all of it is here
    BufferedFile spool_;
    std::vector<Field> fields_;
    std::vector<Part> uploads_;
};

// The posted fields as an endpoint reads them. Before somebody has logged in, a field above a limit counts as absent.
// One that cannot be read back is never taken for empty: that throws `Unreadable`, which ends the request.
class POSTReader {
public:
    static constexpr std::uint64_t limitBeforeLogin = 102400;
    struct Unreadable : std::runtime_error {
        using runtime_error::runtime_error;
    };
    // Who is logged in may paste anything: no session's id gets into what he has sent or stored.
    enum class SessionIds { stay, go };
    explicit POSTReader(const HTTPBody& body, std::uint64_t fieldLimit = UINT64_MAX, SessionIds ids = SessionIds::stay)
        : body_(body), limit_(fieldLimit), ids_(ids) {}

    bool hasField(std::string_view name) const { return find(name).has_value(); }
    std::string getField(std::string_view name) const;              // empty when there is none
    bool readField(std::string_view name, std::string& out) const;  // false, and `out` as it was, when it is empty
    bool isFieldTrue(std::string_view name) const;                  // "true"

    std::size_t getFieldCount() const { return body_.getFieldCount(); }
    const std::string& getFieldName(std::size_t index) const { return body_.getFieldName(index); }
    std::string getFieldAt(std::size_t index) const;

    const HTTPBody& body() const { return body_; }  // for uploads

private:
    std::optional<std::size_t> find(std::string_view name) const;
    const HTTPBody& body_;
    const std::uint64_t limit_;
    const SessionIds ids_;
};

}  // namespace ovx
