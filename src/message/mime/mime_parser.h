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

    void feedLine(std::string_view line);
    // Ends everything that is open and hands the parts to the readers. False when the top header never ended.
    [[nodiscard]] bool finish();

private:
    struct Position {
        std::uint64_t bytes = 0, lines = 0;
    };
    struct Level {
        std::size_t part = 0;           // what it describes as a whole
        Position body;                  // where the body of that part begins
        std::string idPrefix;           // of the parts in it
        MailReader* message = nullptr;  // when it is a message, whose header may still be coming
        bool isDigest = false, isClosed = false;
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
    void startPart(Level& level);
    void endPartHeader(Level& level);
    void endPart(Level& level, Position end);
    void endLevel(Position end);  // the innermost one
    void endBody(std::size_t part, Position begin, Position end);
    bool isFull(std::string_view id) const;
    void drop(std::size_t fromPart);

    MailReader& message_;
    std::vector<MailPart>& parts_;
    std::vector<Level> levels_;
    Position now_;  // behind the last line
};

}  // namespace ovx
