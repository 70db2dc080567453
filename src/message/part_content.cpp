#include "message/part_content.h"

#include "core/text/hex.h"
#include "core/text/strings.h"
namespace ovx {
namespace {
constexpr std::size_t pieceSize = 65536;
}

bool PartContent::open(std::string_view path, const Place& place) {
    left_ = place;
    end_ = place.offset + place.size;
    return place.lines == 0 || file_.open(path, place.offset);
}

std::string_view PartContent::next() {
    if (left_.lines == 0 || failed_) return {};
    if (left_.encoding == Encoding::none) return nextBytes();
    out_.clear();
    if (left_.encoding == Encoding::base64)
        decodeBase64();
    else
        decodeQuotedPrintable();
    return failed_ ? std::string_view() : out_;
}

std::string_view PartContent::nextBytes() {
    if (left_.size == 0) return {};
    const std::string_view bytes = file_.nextBytes(left_.size);
    left_.size -= bytes.size();
    failed_ = bytes.empty();
    return bytes;
}

void PartContent::decodeBase64() {
    while (out_.size() < pieceSize && left_.size > 0 && !failed_) {
        decoder_.decodeChunk(nextBytes(), out_);
        if (left_.size == 0) decoder_.finish(out_);
    }
}

// The end of the last line is part of the text, unless it lies behind the part's end and belongs to a delimiter.
void PartContent::decodeQuotedPrintable() {
    std::string text;
    for (std::string_view line; out_.size() < pieceSize && left_.lines > 0; out_ += text) {
        const std::uint64_t start = file_.position();
        if (!file_.next(line)) {
            failed_ = true;
            return;
        }
        const bool hasEnd = file_.position() - start > line.size() && file_.position() <= end_;
        text.assign(held_).append(line);
        held_.clear();
        if (file_.lineGoesOn()) {
            held_ = text.substr(std::min(text.find('=', text.size() - 2), text.size()));
            text.resize(text.size() - held_.size());
        } else {
            --left_.lines;
            text.resize(trimRight(text).size());
            if (text.ends_with('='))
                text.pop_back();
            else if (hasEnd)
                text += "\r\n";
        }
        if (text.find('=') != text.npos) decodeEscapedHex(text, '=', true);
    }
}

}  // namespace ovx
