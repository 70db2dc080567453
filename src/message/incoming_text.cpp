#include "message/incoming_text.h"

#include <string>

#include "core/text/strings.h"
namespace ovx {

bool IncomingText::addOwnTrace(const Email::ReceivedLine& trace) {
    ++hopCount_;
    return mail_.appendReceivedLine(trace);
}

bool IncomingText::add(std::string_view line, bool continuesLine) {
    if (isTooLarge()) return true;
    if (line.starts_with('.') && !continuesLine) line.remove_prefix(1);
    std::string folded;  // so that the rest of a field does not pass for a new one
    if (continuesLine && !mail_.getReader().isHeaderComplete()) line = folded.assign(" ").append(line);
    for (std::size_t end; bareLFEndsLine_ && (end = line.find('\n')) != line.npos; line.remove_prefix(end + 1))
        if (!append(line.substr(0, end))) return false;
    return append(line);
}

bool IncomingText::append(std::string_view line) {
    countHop(line);
    return mail_.appendLine(line);
}

bool IncomingText::addAsIs(std::string_view piece, bool continuesLine, bool goesOn) {
    if (isTooLarge()) return true;
    if (!continuesLine) {
        if (piece.starts_with('.')) piece.remove_prefix(1);
        countHop(piece);
    }
    return mail_.appendAsIs(piece, !goesOn);
}

void IncomingText::countHop(std::string_view line) {
    if (!mail_.getReader().isHeaderComplete() && startsWithNoCase(line, "Received:")) ++hopCount_;
}

}  // namespace ovx
