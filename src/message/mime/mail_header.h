#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "message/mime/content_value.h"
#include "message/mime/message_lines.h"
namespace ovx {

// The header block of a message or of one of its parts, fed line by line. It unfolds the fields and keeps those that
// describe a body; every other one goes to the hook.
class MailHeader {
public:
    MailHeader() = default;
    virtual ~MailHeader() = default;
    MailHeader(const MailHeader&) = default;
    MailHeader& operator=(const MailHeader&) = default;
    MailHeader(MailHeader&&) = default;
    MailHeader& operator=(MailHeader&&) = default;

    // Reads a block from an open file after some lines; the end of the file ends it too. False when it cannot be read.
    [[nodiscard]] bool read(MessageLines& lines, int skipLines = 0);
    [[nodiscard]] bool readFile(std::string_view path, int skipLines = 0);

    // True while the block goes on; the empty line, which always ends it, answers false.
    bool addLine(std::string_view line);
    void finish();  // for a block whose end never came
    virtual void reset();

    bool isComplete() const { return complete_; }
    bool isOverlong() const { return overflow_; }  // a field was too long and lost its rest
    virtual std::size_t countKeptBytes() const;    // about what its texts and lists take of memory

    // All texts as they were written.
    const std::string& getMediaType() const { return contentType_.main; }
    const std::string& getMediaSubtype() const { return contentType_.sub; }
    bool isType(std::string_view type, std::string_view subtype) const;
    bool isType(std::string_view type) const;
    // A Content-Type without parameters has charset=us-ascii.
    const std::vector<HeaderParameter>& getContentTypeParameters() const { return contentType_.parameters; }
    const std::string* findContentTypeParameter(std::string_view name) const;  // null when there is none
    const std::string& getDisposition() const { return disposition_.main; }
    const std::vector<HeaderParameter>& getDispositionParameters() const { return disposition_.parameters; }
    const std::string* findDispositionParameter(std::string_view name) const;
    const std::string& getContentTransferEncoding() const { return transferEncoding_; }  // the word alone
    std::uint32_t getContentLength() const { return contentLength_; }  // what the header claims; 0 when absent
    const std::string& getContentId() const { return contentId_; }     // without its angle brackets
    const std::string& getContentDescription() const { return description_; }
    const std::string& getContentMD5() const { return md5_; }
    const std::string& getContentLanguage() const { return language_; }
    const std::string& getContentLocation() const { return location_; }

    // For a part that names no type where its surroundings give it one.
    void setDefaultType(std::string_view type, std::string_view subtype);

protected:
    virtual void handleOtherField(std::string_view /*field*/) {}
    // Whether it matters that this field was too long.
    virtual bool flagsOverlongField(std::string_view /*field*/) const { return true; }

private:
    void completeField();

    std::string pendingField_;
    bool expectsMore_ = false;  // the field ends in a comma
    bool complete_ = false, overflow_ = false;
    ContentValue contentType_, disposition_;
    std::string transferEncoding_;
    std::uint32_t contentLength_ = 0;
    std::string contentId_, description_, md5_, language_, location_;
};

}  // namespace ovx
