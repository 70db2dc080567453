#include "message/mime/message_lines.h"

#include <cstring>
namespace ovx {
namespace {

// Behind the first CR LF of a text; npos when it has none.
std::size_t behindLineEnd(std::string_view text) {
    for (std::size_t from = 0; from < text.size();) {
        const void* found = std::memchr(text.data() + from, '\n', text.size() - from);
        if (!found) break;
        const auto at = std::size_t(static_cast<const char*>(found) - text.data());
        if (at > 0 && text[at - 1] == '\r') return at + 1;
        from = at + 1;
    }
    return std::string_view::npos;
}

}  // namespace

bool MessageLines::open(std::string_view path, std::uint64_t offset) {
    if (!file_.open(path, FileOpen::read)) return false;
    if (offset == 0 || file_.seek(offset)) return true;
    close();
    return false;
}

bool MessageLines::next(std::string_view& line) {
    joined_.clear();
    goesOn_ = false;
    for (;;) {
        const std::string_view ahead = file_.ahead();
        if (ahead.empty()) {
            line = joined_;
            return !joined_.empty() && !hasFailed();
        }
        // The CR can be the last byte of the buffer before.
        const bool isSplitEnd = joined_.ends_with('\r') && ahead.front() == '\n';
        const std::size_t end = isSplitEnd ? 1 : behindLineEnd(ahead);
        if (end != std::string_view::npos && joined_.empty()) {
            line = ahead.substr(0, end - 2);
            file_.take(end);
            return true;
        }
        if (end == std::string_view::npos && joined_.size() >= longLine) {
            line = joined_;
            goesOn_ = true;
            return true;
        }
        const std::string_view piece = ahead.substr(0, end);
        joined_ += piece;
        file_.take(piece.size());
        if (end == std::string_view::npos) continue;
        joined_.resize(joined_.size() - 2);
        line = joined_;
        return true;
    }
}

bool MessageLines::skipRestOf(std::string_view& line) {
    std::string start = std::move(joined_);
    while (goesOn_ && next(line)) continue;
    line = joined_ = std::move(start);
    return !hasFailed();
}

std::string_view MessageLines::nextBytes(std::uint64_t most) {
    const std::string_view bytes = file_.ahead().substr(0, most);
    file_.take(bytes.size());
    return bytes;
}

}  // namespace ovx
