#include "message/mime/mime_parser.h"

#include <utility>

#include "core/text/strings.h"
namespace ovx {
namespace {

// Beyond these a container is a part like any other.
constexpr std::size_t mostParts = 3000, longestId = 100;

}  // namespace

MimeParser::MimeParser(MailReader& message) : message_(message), parts_(message.owned_) {
    parts_.clear();
    openLevel(parts_.size(), &message);
}

void MimeParser::openLevel(std::size_t part, MailReader* message) {
    Level level;
    level.part = part;
    level.body = now_;
    level.message = message;
    if (message) {
        // A message is a part of its own, "0" among its parts.
        const std::string prefix = parts_.empty() ? "" : parts_[part].id + ".";
        level.part = parts_.size();
        MailPart& whole = parts_.emplace_back();
        whole.id = prefix + "0";
        whole.headerOffset = now_.bytes;
        whole.depth = message->depth_;
        level.idPrefix = prefix;
    } else {
        level.idPrefix = parts_[part].id + ".";
        takeOverHeader(level, parts_[part].header);
    }
    levels_.push_back(std::move(level));
}

void MimeParser::takeOverHeader(Level& level, const MailHeader& header) {
    level.body = now_;
    if (!header.isType("multipart")) return;
    const std::string* boundary = header.findContentTypeParameter("boundary");
    if (!boundary || boundary->empty()) return;
    level.delimiter = "--" + *boundary;
    level.closingDelimiter = level.delimiter + "--";
    level.isDigest = equalsNoCase(header.getMediaSubtype(), "digest");
}

void MimeParser::feedLine(std::string_view line) {
    const Position lineStart = now_;
    now_.bytes += line.size() + 2;
    ++now_.lines;
    // An outer delimiter ends whatever is open inside.
    if (line.size() >= 3 && line.starts_with("--")) {
        for (std::size_t i = 0; i < levels_.size(); ++i) {
            const Delimiter kind = classify(levels_[i], line);
            if (kind != Delimiter::none) return takeDelimiter(i, kind, lineStart);
        }
    }
    takeLine(line);
}
MimeParser::Delimiter MimeParser::classify(const Level& level, std::string_view line) {
    if (level.isClosed || level.delimiter.empty()) return Delimiter::none;
    return line == level.delimiter          ? Delimiter::next
           : line == level.closingDelimiter ? Delimiter::closing
                                            : Delimiter::none;
}

void MimeParser::takeDelimiter(std::size_t index, Delimiter kind, Position lineStart) {
    while (levels_.size() > index + 1) endLevel(lineStart);
    Level& level = levels_.back();
    endPart(level, lineStart);
    if (kind == Delimiter::next)
        startPart(level);
    else if (level.message)
        level.isClosed = true;  // what follows still belongs to the message
    else
        endLevel(lineStart);
}

void MimeParser::takeLine(std::string_view line) {
    Level& level = levels_.back();
    if (level.message && !level.message->envelope_.isComplete()) {
        MailHeaderEnvelope& envelope = level.message->envelope_;
        if (envelope.addLine(line)) return;
        MailPart& whole = parts_[level.part];
        whole.header = envelope;  // the fields that describe a body
        whole.headerSize = now_.bytes - whole.headerOffset;
        whole.headerLines = now_.lines - level.body.lines;
        whole.bodyOffset = now_.bytes;
        takeOverHeader(level, envelope);
    } else if (level.openPart != 0 && !parts_[level.openPart].header.isComplete()) {
        if (!parts_[level.openPart].header.addLine(line)) endPartHeader(level);
    }
}

void MimeParser::startPart(Level& level) {
    level.openPart = parts_.size();
    level.openBody = now_;
    MailPart& part = parts_.emplace_back();
    part.id = level.idPrefix + std::to_string(level.finishedParts + 1);
    part.headerOffset = now_.bytes;
    part.depth = parts_[level.part].depth;
}
void MimeParser::endPartHeader(Level& level) {
    const std::size_t index = level.openPart;
    MailPart& part = parts_[index];
    part.headerSize = now_.bytes - part.headerOffset;
    part.headerLines = now_.lines - level.openBody.lines;
    part.bodyOffset = now_.bytes;
    level.openBody = now_;
    if (level.isDigest) part.header.setDefaultType("message", "rfc822");
    const bool isContainer = part.header.isType("multipart") || part.header.isType("message", "rfc822");
    if (isContainer && isFull(part.id)) message_.hasUnreadParts_ = true;
    if (!isContainer || isFull(part.id)) return;

    if (part.header.isType("multipart")) {
        level.openPart = 0;  // the new level looks after it
        openLevel(index, nullptr);
    } else {
        part.message = std::make_unique<MailReader>();
        part.message->nested_ = true;
        part.message->depth_ = part.depth + 1;
        openLevel(index, part.message.get());
    }
}

void MimeParser::endPart(Level& level, Position end) {
    if (level.openPart == 0) return;
    const std::size_t index = std::exchange(level.openPart, 0);
    if (!parts_[index].header.isComplete() || parts_.size() >= mostParts) return drop(index);
    endBody(index, level.openBody, end);
    ++level.finishedParts;
}
void MimeParser::endLevel(Position end) {
    endPart(levels_.back(), end);
    const Level level = std::move(levels_.back());
    levels_.pop_back();
    const bool isEmpty = parts_[level.part].header.isType("multipart") && level.finishedParts == 0;
    if (isEmpty) message_.hasUnreadParts_ = true;
    if (MailReader* message = level.message) {
        MailPart& whole = parts_[level.part];
        if (!message->envelope_.isComplete()) {
            message_.hasUnreadParts_ = true;
            // The part around an attached message ends its header at the latest.
            message->envelope_.finish();
            whole.header = message->envelope_;
            whole.headerSize = end.bytes - whole.headerOffset;
            whole.headerLines = end.lines - level.body.lines;
            whole.bodyOffset = end.bytes;
        } else {
            endBody(level.part, level.body, end);
        }
        message->multipart_ = !level.delimiter.empty();
        message->partCount_ = int(parts_.size() - level.part);
    } else if (parts_.size() >= mostParts) {
        drop(level.part);
    } else {
        endBody(level.part, level.body, end);
        ++levels_.back().finishedParts;
    }
}
void MimeParser::endBody(std::size_t part, Position begin, Position end) {
    parts_[part].bodySize = end.bytes - begin.bytes;
    parts_[part].bodyLines = end.lines - begin.lines;
}

bool MimeParser::isFull(std::string_view id) const { return parts_.size() >= mostParts || id.size() >= longestId; }
void MimeParser::drop(std::size_t fromPart) {
    parts_.erase(parts_.begin() + std::ptrdiff_t(fromPart), parts_.end());
    message_.hasUnreadParts_ = true;
}

bool MimeParser::finish() {
    if (!message_.envelope_.isComplete()) return false;
    while (!levels_.empty()) endLevel(now_);
    // Each attached message looks into the list from its own first part on.
    message_.parts_ = parts_.data();
    for (MailPart& part : parts_)
        if (part.message) part.message->parts_ = &part + 1;
    return true;
}

}  // namespace ovx
