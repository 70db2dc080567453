#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "message/mime/mail_header_envelope.h"
#include "message/mime/mail_part.h"
#include "message/mime/message_lines.h"
namespace ovx {
class MimeParser;
class PartContent;

// Which file names count for a part that names none.
enum class PartNames {
    given,                // none is made up
    attachments,          // made up, except for containers, messages and the two texts that are shown as the message
    attachmentsAndTexts,  // made up, except for containers and messages
    all,                  // always made up
};

// Understands one message: its header, the tree of its parts as a flat list, and which of them are its text. One pass
// over the lines is enough, and only positions are kept; contents are read from the file when somebody asks.
//
// Parts go by their index. A message in one piece has a single part "1". One in several has the part "0" for the whole,
// then "1", "2", "2.1", ... in their order. The parts of an attached message follow the part that holds it; it has a
// reader of its own, which lives as long as this one keeps its message.
//
// All headers of a message share one budget of memory; where it is spent, attached messages have empty envelopes.
//
// A file that is empty or cannot be read reads as a short notice, so that everybody sees a sound message.
class MailReader {
public:
    static constexpr int none = -1;
    static constexpr std::string_view badEmailText = "This email is corrupt and cannot be read.";

    explicit MailReader(bool headerOnly = false);
    ~MailReader();
    MailReader(const MailReader&) = delete;
    MailReader& operator=(const MailReader&) = delete;

    // Reads a stored message unless this is the one already held. False when the file cannot be read: the reader then
    // holds the notice.
    bool readFile(std::string_view path);
    bool read(MessageLines& lines);  // the same of a file that is open at its start; its path is not known then

    // For those who bring the lines themselves, each without its end.
    void reset();
    void feedLine(std::string_view line);
    void feedLine(std::string_view start, std::uint64_t size) { feed(start, size); }  // of a long one, with its end
    void finishReading();
    void setFilePath(std::string_view path);  // where the lines can be read again
    // For readers that somebody can keep waiting: about so many bytes for what is known of the parts. Beyond that there
    // are unread ones, and the reader `lacksMemory`.
    void setMostMemory(std::size_t bytes) { mostMemory_ = bytes; }
    bool lacksMemory() const { return lacksMemory_; }
    void replaceWithBadEmailNotice();

    bool isFinished() const { return finished_; }
    bool isHeaderComplete() const { return envelope_.isComplete(); }
    bool isInHeader() const;                        // the next line, in that of the message or of a part
    bool isDelimiter(std::string_view line) const;  // it would end a part
    bool isSameFile(std::string_view path) const { return !path_.empty() && path == path_; }
    bool isNested() const { return nested_; }  // an attached message
    bool isBadEmailNotice() const { return isNotice_; }
    bool isMultipart() const { return multipart_; }
    // Some of it may be a part that is not in the list, or not with the content that others see: beyond what a reader
    // takes, in a container without a sound boundary or header, or where a header is ambiguous.
    bool hasUnreadParts() const { return hasUnreadParts_; }
    // The first of these reasons alone, which no honest mail has: what it lacks can be anything.
    bool isCutShort() const { return isCutShort_; }
    bool isDispositionNotification() const;
    std::uint64_t getTotalSize() const;

    // --- The header, with decoded texts.

    const MailHeaderEnvelope& getEnvelope() const { return envelope_; }
    const std::string& getDecodedSubject() const;
    EmailAddress getFromAddress() const;
    // With those that do not count, since the header has an earlier one, but that some programs show.
    std::vector<std::string> collectSubjects() const;
    std::vector<EmailAddress> collectFromAddresses() const;
    EmailAddress getSenderAddress() const;
    EmailAddress getReplyToAddress() const;
    EmailAddress getFirstToAddress() const;
    void copyToAddresses(std::vector<EmailAddress>& out) const;  // each adds to the list
    void copyCcAddresses(std::vector<EmailAddress>& out) const;
    void copyBccAddresses(std::vector<EmailAddress>& out) const;
    // All that "To", "Cc" or "Bcc" names, read again from the file where the envelope has no room for them.
    std::vector<EmailAddress> readRecipients(std::string_view field) const;
    std::string rawToUtf8(std::string text) const;  // what is not encoded is mostly in the charset of the text

    // --- The parts. An index must be valid; `none` answers searches without a result.

    int getPartCount() const { return partCount_; }
    int getTextPartIndex() const { return textPart_; }
    int getHtmlPartIndex() const { return htmlPart_; }
    bool hasTextPart() const { return textPart_ != none; }
    bool hasHtmlPart() const { return htmlPart_ != none; }
    int findPartById(std::string_view id) const;
    int findPartByContentId(std::string_view contentId) const;

    const MailHeader& getPartHeader(int part) const { return parts_[part].header; }
    const std::string& getPartId(int part) const { return parts_[part].id; }
    // Bytes from the start of the file, and lines, each counted with its end. The header has its empty line. In a
    // multipart message the end of a part's last line belongs to the delimiter behind it, and not to the body's size.
    std::uint64_t getPartHeaderOffset(int part) const { return parts_[part].headerOffset; }
    std::uint64_t getPartHeaderSize(int part) const { return parts_[part].headerSize; }
    std::uint64_t getPartHeaderLineCount(int part) const { return parts_[part].headerLines; }
    std::uint64_t getPartBodyOffset(int part) const { return parts_[part].bodyOffset; }
    std::uint64_t getPartBodySize(int part) const { return parts_[part].bodySize; }
    std::uint64_t getPartBodyLineCount(int part) const { return parts_[part].bodyLines; }
    std::uint64_t getPartEndOffset(int part) const { return parts_[part].endOffset; }  // behind that line end
    std::uint64_t getPartLineCount(int part) const { return getPartHeaderLineCount(part) + getPartBodyLineCount(part); }
    bool isPartMultipart(int part) const { return getPartHeader(part).isType("multipart"); }
    bool isPartNestedMessage(int part) const { return parts_[part].message != nullptr; }
    MailReader* getPartNestedMessage(int part) const { return parts_[part].message.get(); }  // null when it is none
    bool isPartOfNestedMessage(int part) const { return parts_[part].depth != depth_; }

    // --- File names, decoded and fit for a file system.

    std::optional<std::string> getPartFileName(int part, PartNames names) const;
    // Every name that the part goes by, also as others may read it: conditions on file names test them all.
    std::vector<std::string> collectPartFileNames(int part, PartNames names) const;
    bool partHasFileName(int part, PartNames names) const;
    bool hasAttachments(PartNames names, bool countNestedMessages) const;

    // --- Contents, decoded. All need a finished reader that knows its file.

    using Sink = std::function<bool(std::string_view bytes)>;  // false stops the writing
    [[nodiscard]] bool writePartContent(int part, const Sink& sink) const;
    [[nodiscard]] bool openPartContent(int part, PartContent& content) const;  // for whoever reads it bit by bit
    [[nodiscard]] bool writePartContentToFile(int part, std::string_view path) const;
    [[nodiscard]] bool savePartToFolder(int part, std::string_view folder, std::string_view middle,
                                        PartNames names) const;
    [[nodiscard]] bool writeSource(const Sink& sink) const;  // the message as it stands, header and all
    std::uint64_t getPartDecodedSize(int part) const;        // what `writePartContent` writes

    // --- The raw lines, from any place. One reading at a time.

    [[nodiscard]] bool beginLineReading();
    [[nodiscard]] bool readNextLine(std::string& line);  // false at the end; endless lines come in pieces
    [[nodiscard]] bool seekTo(std::uint64_t offset);
    [[nodiscard]] bool seekToPart(int part) { return seekTo(getPartHeaderOffset(part)); }
    [[nodiscard]] bool seekToPartBody(int part) { return seekTo(getPartBodyOffset(part)); }
    [[nodiscard]] bool rewind() { return seekTo(0); }
    [[nodiscard]] bool skipBytes(std::uint64_t count);
    void endLineReading();
    bool isLineReadingActive() const { return isNotice_ || lines_.isOpen(); }

private:
    friend class MimeParser;
    void feed(std::string_view line, std::uint64_t size);
    void finishStructure();
    void chooseBodyParts();
    std::string_view charsetOfText() const;           // that of the message, or else of its first text
    std::string decodedText(std::string text) const;  // in UTF-8, whatever the sender wrote
    EmailAddress withDecodedName(EmailAddress address) const;
    void addDecoded(const std::vector<EmailAddress>& list, std::vector<EmailAddress>& out) const;

    bool headerOnly_;
    std::size_t mostMemory_ = SIZE_MAX;
    bool finished_ = false, nested_ = false, multipart_ = false, isNotice_ = false, hasUnreadParts_ = false;
    bool lacksMemory_ = false, isCutShort_ = false;
    int depth_ = 0;                       // how many messages this one is attached inside
    std::unique_ptr<MimeParser> parser_;  // only while lines come in
    std::string path_;
    MailHeaderEnvelope envelope_;
    mutable std::optional<std::string> decodedSubject_;  // without the parts, or attached, only once it is asked for
    mutable std::unique_ptr<MailReader> start_;          // with the first parts, where the header alone does not do
    std::vector<MailPart> owned_;                        // of the outermost reader; the others look into it
    MailPart* parts_ = nullptr;
    int partCount_ = 0, textPart_ = none, htmlPart_ = none;
    MessageLines lines_;
    std::string notice_;
    std::uint64_t position_ = 0;  // in the notice
};

}  // namespace ovx
