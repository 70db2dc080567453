#pragma once
#include <string_view>

#include "message/email.h"
namespace ovx {

// The text of a message as SMTP and POP3 carry it: lines with their first dot doubled, of any length, up to a dot
// alone. It writes them into the message and counts its hops.
class IncomingText {
public:
    // Without `bareLFEndsLine` a bare LF becomes a blank.
    IncomingText(Email& mail, unsigned maxSizeKB, bool bareLFEndsLine)
        : mail_(mail), maxSizeKB_(maxSizeKB), bareLFEndsLine_(bareLFEndsLine) {}

    // A long line comes in pieces; `continuesLine` is true for all but the first.
    static bool isEnd(std::string_view line, bool continuesLine) { return line == "." && !continuesLine; }

    // All answer false when the disk does not take it. What comes beyond the size limit is dropped.
    [[nodiscard]] bool addOwnTrace(const Email::ReceivedLine& trace);  // before the first line
    [[nodiscard]] bool add(std::string_view line, bool continuesLine);
    // The same for a message that was in a mailbox already, where it stays as it was. `goesOn`: the line does.
    [[nodiscard]] bool addAsIs(std::string_view piece, bool continuesLine, bool goesOn);

    unsigned maxSizeKB() const { return maxSizeKB_; }
    bool isTooLarge() const { return mail_.getSizeKB() > maxSizeKB_; }
    unsigned hopCount() const { return hopCount_; }  // "Received:" lines, the server's own too
    bool hasMoreHopsThan(unsigned most) const { return hopCount_ > most && hopCount_ > 1; }

private:
    bool append(std::string_view line);
    void countHop(std::string_view line);

    Email& mail_;
    const unsigned maxSizeKB_;
    const bool bareLFEndsLine_;
    unsigned hopCount_ = 0;
};

}  // namespace ovx
