#include "message/mime/mime_parser.h"

#include <algorithm>
#include <utility>

#include "core/text/strings.h"
namespace ovx {
namespace {

// Beyond these a container is a part like any other.
constexpr std::size_t mostParts = 3000, longestId = 100;
// One budget for all headers of a message. Behind the first mark attached messages keep only the fields that describe
// a body, so that their attachments are still found; behind the second no more parts are kept.
constexpr std::size_t mostBytesWithEnvelopes = 8'000'000, mostBytes = 16'000'000;

// "begin 644 a.exe": many programs show the file that follows in a text as an attachment.
bool beginsFileInText(std::string_view line) {
    return line.size() > 10 && line.starts_with("begin ") && line[9] == ' ' && isAllDigits(line.substr(6, 3));
}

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
    level.isInMultipart = !levels_.empty() && (levels_.back().isInMultipart || !levels_.back().delimiter.empty());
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
    if (!header.isType("multipart")) return;
    const std::string* plain = header.findContentTypeParameter("boundary");
    const auto extended = findExtendedParameter(header.getContentTypeParameters(), "boundary");
    if (plain && extended && *plain != *extended) message_.hasUnreadParts_ = true;
    const std::string boundary = plain ? *plain : extended.value_or("");
    if (isBlank(boundary)) return;
    level.delimiter = "--" + std::string(trimRight(boundary));
    level.closingDelimiter = level.delimiter + "--";
    level.isDigest = equalsNoCase(header.getMediaSubtype(), "digest");
}

void MimeParser::feedLine(std::string_view line, std::uint64_t size) {
    const Position lineStart = now_;
    now_ = {now_.bytes + size, now_.lines + 1, size >= line.size() + 2};
    // Some programs end a line at a CR alone, and could find a part there.
    if (line.find('\r') != line.npos && line.find("\r--") != line.npos) message_.hasUnreadParts_ = true;
    if (beginsFileInText(line)) message_.hasUnreadParts_ = true;
    // An outer delimiter ends whatever is open inside.
    if (line.size() >= 3 && line.starts_with("--")) {
        const std::string_view mark = trimRight(line);
        for (std::size_t i = 0; i < levels_.size(); ++i) {
            const Delimiter kind = classify(levels_[i], mark);
            if (kind != Delimiter::none && !levels_[i].isClosed) return takeDelimiter(i, kind, lineStart);
            if (kind == Delimiter::next) message_.hasUnreadParts_ = true;  // behind the end, but some show it
        }
    }
    takeLine(line);
}
MimeParser::Delimiter MimeParser::classify(const Level& level, std::string_view line) {
    if (level.delimiter.empty()) return Delimiter::none;
    return line == level.delimiter          ? Delimiter::next
           : line == level.closingDelimiter ? Delimiter::closing
                                            : Delimiter::none;
}

bool MimeParser::isDelimiter(std::string_view line) const {
    return std::ranges::any_of(levels_,
                               [&](const Level& level) { return classify(level, trimRight(line)) != Delimiter::none; });
}

void MimeParser::takeDelimiter(std::size_t index, Delimiter kind, Position lineStart) {
    while (levels_.size() > index + 1) endLevel(lineStart);
    Level& level = levels_.back();
    endPart(level, lineStart);
    if (kind == Delimiter::next)
        startPart(level);
    else
        level.isClosed = true;  // what follows still belongs to the container
}

bool MimeParser::isInHeader() const {
    const Level& level = levels_.back();
    return (level.message && !level.message->envelope_.isComplete()) ||
           (level.openPart != 0 && !parts_[level.openPart].header.isComplete());
}
void MimeParser::takeLine(std::string_view line) {
    Level& level = levels_.back();
    if (level.message && !level.message->envelope_.isComplete()) {
        if (level.message->envelope_.addLine(line)) return;
        endMessageHeader(level, now_);
        MailPart& whole = parts_[level.part];
        takeOverHeader(level, whole.header);
        if (!whole.header.isType("message", "rfc822") || message_.headerOnly_) return;
        whole.id.back() = '1';  // the only part instead of the whole
        openContainer(level.part);
    } else if (level.openPart != 0 && !parts_[level.openPart].header.isComplete()) {
        if (parts_[level.openPart].header.addLine(line)) return;
        endPartHeader(level, now_);
        openContainer(level.openPart);
    }
}
void MimeParser::endMessageHeader(Level& level, Position end) {
    MailPart& whole = parts_[level.part];
    whole.header = level.message->envelope_;  // the fields that describe a body
    whole.headerSize = end.bytes - whole.headerOffset;
    whole.headerLines = end.lines - level.body.lines;
    whole.bodyOffset = end.bytes;
    level.body = end;
    noteHeader(whole.header, level.message->envelope_.countKeptBytes());
}

void MimeParser::startPart(Level& level) {
    level.openPart = parts_.size();
    level.openBody = now_;
    MailPart& part = parts_.emplace_back();
    part.id = level.idPrefix + std::to_string(level.finishedParts + 1);
    part.headerOffset = now_.bytes;
    part.depth = parts_[level.part].depth;
}
void MimeParser::endPartHeader(Level& level, Position end) {
    MailPart& part = parts_[level.openPart];
    part.headerSize = end.bytes - part.headerOffset;
    part.headerLines = end.lines - level.openBody.lines;
    part.bodyOffset = end.bytes;
    level.openBody = end;
    if (level.isDigest) part.header.setDefaultType("message", "rfc822");
    noteHeader(part.header, 0);
}
void MimeParser::noteHeader(const MailHeader& header, std::size_t envelopeBytes) {
    keptBytes_ += header.countKeptBytes() + envelopeBytes;
    const bool isOtherMessage = header.isType("message") && !header.isType("message", "rfc822");  // as "global" is
    if (header.isAmbiguous() || isOtherMessage) message_.hasUnreadParts_ = true;
}
void MimeParser::openContainer(std::size_t index) {
    MailPart& part = parts_[index];
    const bool isMultipart = part.header.isType("multipart");
    if (!isMultipart && !part.header.isType("message", "rfc822")) return;
    const bool hasRoom = !isFull() && part.id.size() < longestId;
    // No container may be encoded, but mail programs open those that are.
    const std::string& encoding = part.header.getContentTransferEncoding();
    if (!hasRoom || equalsNoCase(encoding, "base64") || equalsNoCase(encoding, "quoted-printable"))
        message_.hasUnreadParts_ = true;
    message_.isCutShort_ |= !hasRoom;
    if (!hasRoom) return;
    if (isMultipart) {
        levels_.back().openPart = 0;  // the new level looks after it
        return openLevel(index, nullptr);
    }
    part.message = std::make_unique<MailReader>();
    ++messages_;
    part.message->nested_ = true;
    part.message->depth_ = part.depth + 1;
    if (keptBytes_ > mostBytesWithEnvelopes) part.message->envelope_.keepBodyFieldsAlone();
    openLevel(index, part.message.get());
}

void MimeParser::endPart(Level& level, Position end) {
    if (level.openPart == 0) return;
    const std::size_t index = std::exchange(level.openPart, 0);
    // What has parts that were kept stays with them.
    const bool isAlone = index + 1 == parts_.size();
    if (!parts_[index].header.isComplete() || (isFull() && isAlone)) return drop(index);
    endBody(index, level.openBody, end, true);
    ++level.finishedParts;
}
void MimeParser::endLevel(Position end) {
    endPart(levels_.back(), end);
    Level level = std::move(levels_.back());
    levels_.pop_back();
    MailReader* message = level.message;
    if (message && !message->envelope_.isComplete()) {
        // The file, or the part around an attached message, ends its header at the latest.
        message_.hasUnreadParts_ = true;
        message->envelope_.finish();
        endMessageHeader(level, end);
    }
    endBody(level.part, level.body, end, level.isInMultipart);
    const bool isEmpty = parts_[level.part].header.isType("multipart") && level.finishedParts == 0;
    if (isEmpty) message_.hasUnreadParts_ = true;
    if (message) {
        message->multipart_ = !level.delimiter.empty() && (!isEmpty || message_.headerOnly_);
        message->partCount_ = int(parts_.size() - level.part);
    } else if (isFull() && isEmpty) {
        drop(level.part);
    } else {
        ++levels_.back().finishedParts;
    }
}
// The line end in front of a delimiter belongs to the delimiter, also where that is missing at the end of the file.
void MimeParser::endBody(std::size_t index, Position begin, Position end, bool isInMultipart) {
    MailPart& part = parts_[index];
    part.endOffset = end.bytes;
    part.bodyLines = end.lines - begin.lines;
    part.bodySize = end.bytes - begin.bytes;
    if (isInMultipart && part.bodyLines > 0 && end.isBehindLineEnd) part.bodySize -= 2;
}

bool MimeParser::isFull() {
    const std::size_t memory = keptBytes_ + parts_.size() * sizeof(MailPart) + messages_ * sizeof(MailReader);
    message_.lacksMemory_ |= memory > message_.mostMemory_;
    return parts_.size() >= mostParts || keptBytes_ > mostBytes || message_.lacksMemory_;
}
void MimeParser::drop(std::size_t fromPart) {
    message_.isCutShort_ |= isFull();
    message_.hasUnreadParts_ = true;
    parts_.erase(parts_.begin() + std::ptrdiff_t(fromPart), parts_.end());
}

void MimeParser::finish() {
    Level& last = levels_.back();
    if (last.openPart != 0 && !parts_[last.openPart].header.isComplete() && now_.lines > last.openBody.lines) {
        message_.hasUnreadParts_ = true;
        parts_[last.openPart].header.finish();
        endPartHeader(last, now_);
    }
    while (!levels_.empty()) endLevel(now_);
    // Each attached message looks into the list from its own first part on.
    message_.parts_ = parts_.data();
    for (MailPart& part : parts_)
        if (part.message) part.message->parts_ = &part + 1;
}

}  // namespace ovx
