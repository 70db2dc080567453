#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "message/mail_reader.h"
#include "message/mime/mail_part.h"
namespace ovx {

// Finds the parts of a message while its lines pass by once. It keeps positions only, and one level for each container
// that is open: a multipart body or an attached message.
class MimeParser {
public:
    explicit MimeParser(MailReader& message);

    // `size` is what the line takes in the file: more when this is only its start, less when it lacks its end.
    void feedLine(std::string_view line, std::uint64_t size);
    bool isInHeader() const;
    bool isDelimiter(std::string_view line) const;
    void finish();  // ends everything that is open and hands the parts to the readers

private:
    struct Position {
        std::uint64_t bytes = 0, lines = 0;
        bool isBehindLineEnd = false;
    };
    struct Level {
        std::size_t part = 0;           // what it describes as a whole
        Position body;                  // where the body of that part begins
        std::string idPrefix;           // of the parts in it
        MailReader* message = nullptr;  // when it is a message, whose header may still be coming
        bool isDigest = false, isClosed = false;
        bool isInMultipart = false;               // it lies in a part of one, however deep
        std::string delimiter, closingDelimiter;  // empty when nothing divides the body
        int finishedParts = 0;
        std::size_t openPart = 0;  // the part being read; 0 between parts
        Position openBody;
    };
    enum class Delimiter { none, next, closing };

    static Delimiter classify(const Level& level, std::string_view line);
    void takeDelimiter(std::size_t level, Delimiter kind, Position lineStart);
    void takeLine(std::string_view line);

    void openLevel(std::size_t part, MailReader* message);
    void takeOverHeader(Level& level, const MailHeader& header);
    void endMessageHeader(Level& level, Position end);
    void startPart(Level& level);
    void endPartHeader(Level& level, Position end);
    void noteHeader(const MailHeader& header, std::size_t envelopeBytes);
    void openContainer(std::size_t part);
    void endPart(Level& level, Position end);
    void endLevel(Position end);  // the innermost one
    void endBody(std::size_t part, Position begin, Position end, bool isInMultipart);
    bool isFull();
    void drop(std::size_t fromPart);

    MailReader& message_;
    std::vector<MailPart>& parts_;
    std::vector<Level> levels_;
    Position now_;               // behind the last line
    std::size_t keptBytes_ = 0;  // of all headers so far
    std::size_t messages_ = 0;   // that are attached
};

}  // namespace ovx
