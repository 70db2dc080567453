/*
 * Keeps received bytes in one growing array and gives them out from the front, as lines or raw. A
 * reader fills the span from `room` and reports the count to `received`, before anything else
 * touches the buffer, since `room` may move or reallocate the bytes. Whatever adds or removes
 * bytes also keeps `lineEnd_` at the end of the first line.
 */
#include "net/line_buffer.h"

#include <algorithm>
#include <cstring>
#include <utility>
namespace ovx {
namespace {
constexpr std::size_t chunk = 16384;  // what one read takes in at the most: a whole TLS record
}

std::span<char> LineBuffer::room() {
    // One byte more than full while a CR stands at the end: its LF may be the next to come.
    const std::size_t most = fullSize + (!isEmpty() && bytes_[end_ - 1] == '\r' ? 1 : 0);
    // With 100000 bytes buffered, 2400 are offered. The inner minimum keeps the subtraction from
    // wrapping when the buffer holds the one extra byte.
    const std::size_t wanted = std::min(chunk, most - std::min(most, size()));
    if (begin_ > 0 && end_ + wanted > bytes_.size()) {
        std::memmove(bytes_.data(), bytes_.data() + begin_, size());
        // An index into the array, so it moves along with the bytes.
        if (lineEnd_ != none) lineEnd_ -= begin_;
        end_ -= begin_;
        begin_ = 0;
    }
    if (end_ + wanted > bytes_.size()) bytes_.resize(std::max(end_ + wanted, 2 * bytes_.size()));
    return {bytes_.data() + end_, wanted};
}

void LineBuffer::received(std::size_t count) {
    const std::size_t from = end_;
    end_ += count;
    if (lineEnd_ == none) findLineEnd(from);
}

void LineBuffer::findLineEnd(std::size_t from) {
    lineEnd_ = none;
    while (from < end_) {
        const void* found = std::memchr(bytes_.data() + from, '\n', end_ - from);
        if (!found) return;
        const std::size_t at = std::size_t(static_cast<const char*>(found) - bytes_.data());
        // A CR that was already taken out lies before `begin_` and must not count.
        if (bareLf_ || (at > begin_ && bytes_[at - 1] == '\r')) {
            lineEnd_ = at;
            return;
        }
        from = at + 1;
    }
}

bool LineBuffer::extractLine(std::string& line, std::size_t most) {
    const char* const text = bytes_.data() + begin_;
    std::size_t length = size(), taken = length;  // without a line end
    bool whole = false;
    if (hasLine()) {
        length = lineEnd_ - begin_;
        taken = length + 1;
        bareEnd_ = length == 0 || text[length - 1] != '\r';
        if (!bareEnd_) --length;
        whole = true;
    }
    if (bodyLines_ && most > 0 && length > most) {  // a CR at the end may belong to the line end
        // With `most` at 3, "abcd" gives the piece "abc", while "abc" and a CR waits: an LF would
        // make it a whole line that fits.
        if (whole || text[length - 1] != '\r' || length > most + 1) {
            line.assign(text, most);
            drop(most);
            return continued_ = true;
        }
    }
    // At exactly `fullSize` a final CR waits for one more byte; beyond that the buffer is given
    // out whatever its end.
    const bool full = size() >= fullSize && (text[size() - 1] != '\r' || size() > fullSize);
    if (!whole && !full) return false;
    if (bodyLines_)
        line.assign(text, length);
    else
        line.assign(text, ::strnlen(text, std::min(length, most)));
    continued_ = !whole;
    drop(taken);
    return true;
}

std::size_t LineBuffer::takeBytes(std::span<char> into) {
    const std::size_t count = std::min(into.size(), size());
    std::copy_n(bytes_.data() + begin_, count, into.data());
    drop(count);
    return count;
}

void LineBuffer::drop(std::size_t count) {
    begin_ += count;
    if (begin_ == end_) {
        begin_ = end_ = 0;
        lineEnd_ = none;
    } else if (lineEnd_ != none && lineEnd_ <= begin_) {
        findLineEnd(begin_);
    }
}

void LineBuffer::setBareLfLineEnds(bool on) {
    // Bytes already buffered are searched again, because the first line may now end elsewhere.
    if (std::exchange(bareLf_, on) != on) findLineEnd(begin_);
}

void LineBuffer::clear() {
    begin_ = end_ = 0;
    lineEnd_ = none;
    continued_ = false;
}

}  // namespace ovx
