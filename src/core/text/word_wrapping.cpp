#include "core/text/word_wrapping.h"

#include <algorithm>
#include <utility>

#include "core/text/strings.h"

namespace ovx {
namespace {
constexpr std::size_t widest = 2048;
}

WordWrapping::WordWrapping(std::size_t wrapColumn, std::size_t cutColumn)
    : wrapColumn_(std::min(wrapColumn, widest)), cutColumn_(std::clamp<std::size_t>(cutColumn, 1, widest)) {}

void WordWrapping::addText(std::string_view text) {
    for (const char c : text) addByte(c);
}

void WordWrapping::addByte(char c) {
    if (c == '\n' && line_.ends_with('\r')) {
        breakLine(line_.size() - 1, 1);
        return;
    }
    if (c == ' ' || c == '\t') lastBlank_ = line_.size();
    line_ += c;

    // A CR is most likely the line's end and needs no room.
    const auto isTooLong = [&](std::size_t column) { return line_.size() > column + (c == '\r' ? 2 : 0); };
    if (!isTooLong(wrapColumn_)) return;
    if (lastBlank_ > 0) {
        breakLine(lastBlank_, 1);
    } else if (isTooLong(cutColumn_)) {
        const std::size_t whole = truncateString(line_, cutColumn_).size();
        breakLine(whole > 0 ? whole : cutColumn_, 0);
    }
}

// Queues the first `length` bytes; the next line starts with what follows the dropped ones.
void WordWrapping::breakLine(std::size_t length, std::size_t dropped) {
    std::string rest = line_.substr(length + dropped);
    line_.resize(length);
    lines_.push_back(std::exchange(line_, std::move(rest)));
    lastBlank_ = 0;
}

void WordWrapping::finishLine() {
    if (!line_.empty()) breakLine(line_.size(), 0);
}

std::optional<std::string> WordWrapping::getLine(bool flush) {
    if (lines_.empty() && flush) finishLine();
    if (lines_.empty()) return {};
    std::string line = std::move(lines_.front());
    lines_.pop_front();
    return line;
}

}  // namespace ovx
