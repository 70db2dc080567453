#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "message/email.h"
#include "message/missing_fields.h"
namespace ovx {

// The text of a message as SMTP and POP3 carry it: lines with their first dot doubled (RFC 5321 4.5.2), of any length,
// up to a dot alone. It writes them into the message and counts its hops. A bare LF inside a line becomes a blank.
class IncomingText {
public:
    IncomingText(Email& mail, unsigned maxSizeKB) : mail_(mail), maxSizeKB_(maxSizeKB) {}

    struct Line {
        std::string_view text;
        bool isContinuation = false;  // a long line comes in pieces: true for all but the first
        bool hasBareLFEnd = false;    // where such an end is allowed, and must not be that of the message
    };
    bool isEnd(const Line& line) const {
        return line.text == "." && !line.isContinuation && !line.hasBareLFEnd && !isBehindBareLF_;
    }
    // For mail that starts its way here, before the first line: it gets the fields that other servers want to see.
    void addMissingFields(std::string_view host) { missing_.emplace(host); }

    // All answer false when the disk does not take it. What comes beyond the size limit is dropped.
    [[nodiscard]] bool addOwnTrace(const Email::ReceivedLine& trace);  // before the first line
    [[nodiscard]] bool add(const Line& line);
    // The same for a message that was in a mailbox already, where it stays as it was. `goesOn`: the line does.
    [[nodiscard]] bool addAsIs(std::string_view piece, bool continuesLine, bool goesOn);
    [[nodiscard]] bool finish();  // behind the last line

    // Most lines of the header or the body ended in a bare LF, or that before the body did, and have run together.
    bool isRunTogether() const;
    unsigned maxSizeKB() const { return maxSizeKB_; }
    bool isTooLarge() const { return mail_.getSizeKB() > maxSizeKB_; }
    unsigned hopCount() const { return hopCount_; }  // "Received:" lines, the server's own too
    bool hasMoreHopsThan(unsigned most) const { return hopCount_ > most && hopCount_ > 1; }

private:
    struct Ends {
        std::size_t whole = 0, bareLFs = 0;
    };
    void countHop(std::string_view line);

    Email& mail_;
    std::optional<MissingFields> missing_;
    const unsigned maxSizeKB_;
    unsigned hopCount_ = 0;
    bool isBehindBareLF_ = false;
    bool hidesHeaderEnd_ = false;
    Ends header_, body_;
};

}  // namespace ovx
