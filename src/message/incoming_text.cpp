#include "message/incoming_text.h"

#include <algorithm>
#include <string>
#include <utility>

#include "core/text/strings.h"
namespace ovx {
namespace {
// Whether a line that was not cut at its bare LFs has an empty one among them.
bool hidesEmptyLine(std::string_view text) {
    return text.starts_with('\n') || text.ends_with('\n') || text.find("\n\n") != text.npos;
}
}  // namespace

bool IncomingText::addOwnTrace(const Email::ReceivedLine& trace) {
    ++hopCount_;
    return mail_.appendReceivedLine(trace);
}

bool IncomingText::add(const Line& line) {
    const bool isBehindBareLF = std::exchange(isBehindBareLF_, line.hasBareLFEnd);
    if (header_.whole == 0 && !line.text.empty() && isBlank(line.text)) return true;  // neither header nor its end
    // Scripts and people at a prompt also send the text alone, which nobody would see in a header.
    if (header_.whole == 0 && !line.text.empty() && line.text.find(':') == line.text.npos &&
        !add({.text = {}, .hasBareLFEnd = line.hasBareLFEnd}))
        return false;
    if (isTooLarge()) return true;
    const bool isHeader = !mail_.getReader().isHeaderComplete();
    Ends& ends = isHeader ? header_ : body_;
    ends.whole += !line.isContinuation;
    if (line.text.find('\n') != line.text.npos) {
        ends.bareLFs += std::size_t(std::ranges::count(line.text, '\n'));
        hidesHeaderEnd_ = hidesHeaderEnd_ || (isHeader && hidesEmptyLine(line.text));
    }

    std::string_view text = line.text;
    // Behind a bare LF not every program doubles the dot.
    if (!line.isContinuation && text.starts_with(isBehindBareLF ? ".." : ".")) text.remove_prefix(1);
    std::string folded;  // so that the rest of a field does not pass for a new one
    if (line.isContinuation && isHeader) text = folded.assign(" ").append(text);
    countHop(text);
    if (isHeader && missing_ && !missing_->addLine(text))
        for (const std::string& field : missing_->list())
            if (!mail_.appendLine(field)) return false;
    return mail_.appendLine(text);
}
bool IncomingText::finish() {
    const bool endsInHeader = missing_ && !mail_.getReader().isHeaderComplete();
    return (!endsInHeader || add({})) && mail_.finishData();
}

bool IncomingText::isRunTogether() const {
    return hidesHeaderEnd_ || header_.bareLFs > header_.whole || body_.bareLFs > body_.whole;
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
