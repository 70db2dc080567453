#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "message/mime/content_value.h"
#include "message/mime/message_lines.h"
#include "message/mime/repeated.h"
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
    // Mail programs can read other things in it about the body: another type, encoding or name.
    bool isAmbiguous() const;
    virtual std::size_t countKeptBytes() const;  // about what its texts and lists take of memory

    // All texts as they were written, each of the first field that has it.
    const std::string& getMediaType() const { return contentType_.first().main; }
    const std::string& getMediaSubtype() const { return contentType_.first().sub; }
    bool isType(std::string_view type, std::string_view subtype) const;
    bool isType(std::string_view type) const;
    // A Content-Type without parameters has charset=us-ascii.
    const std::vector<HeaderParameter>& getContentTypeParameters() const { return contentType_.first().parameters; }
    const std::string* findContentTypeParameter(std::string_view name) const;  // null when there is none
    const std::string& getDisposition() const { return disposition_.first().main; }
    const std::vector<HeaderParameter>& getDispositionParameters() const { return disposition_.first().parameters; }
    const std::string* findDispositionParameter(std::string_view name) const;
    // With all that later fields say, for those who must not miss a name.
    const Repeated<ContentValue>& getContentTypes() const { return contentType_; }
    const Repeated<ContentValue>& getDispositions() const { return disposition_; }
    const std::string& getContentTransferEncoding() const { return transferEncoding_.first(); }  // the word alone
    std::uint32_t getContentLength() const { return contentLength_.first(); }  // what the header claims; 0 when absent
    const std::string& getContentId() const { return contentId_.first(); }     // without its angle brackets
    const std::string& getContentDescription() const { return description_.first(); }
    const std::string& getContentMD5() const { return md5_.first(); }
    const std::string& getContentLanguage() const { return language_.first(); }
    const std::string& getContentLocation() const { return location_.first(); }

    // For a part that names no type where its surroundings give it one.
    void setDefaultType(std::string_view type, std::string_view subtype);

protected:
    // For those who want fields whole that are longer than others need them.
    explicit MailHeader(std::size_t longestField) : longestField_(longestField) {}
    virtual void handleOtherField(const HeaderField& /*field*/) {}
    // Whether it matters that a field of this name was too long.
    virtual bool flagsOverlongField(std::string_view /*name*/) const { return true; }

private:
    struct BodyField;
    static const BodyField bodyFields[];
    void completeField();

    std::size_t longestField_ = 10240;
    std::string pendingField_;
    bool isCut_ = false;  // the field is longer
    bool isFolded_ = false;
    bool expectsMore_ = false;  // it ends in a comma
    bool complete_ = false, overflow_ = false;
    bool isOdd_ = false;  // some programs see the end of the header in one of its lines, or cannot read the encoding
    Repeated<ContentValue> contentType_, disposition_;
    Repeated<std::string> transferEncoding_;
    Repeated<std::uint32_t> contentLength_;
    Repeated<std::string> contentId_, description_, md5_, language_, location_;
};

}  // namespace ovx
