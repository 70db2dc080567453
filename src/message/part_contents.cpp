#include "core/text/base64.h"
#include "core/text/hex.h"
#include "core/text/strings.h"
#include "message/mail_reader.h"

// What the parts of a message hold, decoded.
namespace ovx {
namespace {

constexpr std::size_t pieceSize = 65536;

// Once there is enough of it.
bool handOver(std::string& out, std::size_t least, const MailReader::Sink& sink) {
    if (out.size() < least) return true;
    const bool isTaken = sink(out);
    out.clear();
    return isTaken;
}

bool writePlain(MessageLines& file, std::uint64_t size, const MailReader::Sink& sink) {
    while (size > 0) {
        const std::string_view bytes = file.nextBytes(size);
        if (bytes.empty() || !sink(bytes)) return false;
        size -= bytes.size();
    }
    return true;
}

bool writeBase64(MessageLines& file, std::uint64_t size, const MailReader::Sink& sink) {
    Base64Decoder decoder;
    std::string out;
    const auto decode = [&](std::string_view text) {
        decoder.decodeChunk(text, out);
        return handOver(out, pieceSize, sink);
    };
    if (!writePlain(file, size, decode)) return false;
    decoder.finish(out);
    return handOver(out, 1, sink);
}

// The end of the last line is part of the text, unless it lies behind `end` and belongs to a delimiter.
bool writeQuotedPrintable(MessageLines& file, std::uint64_t lines, std::uint64_t end, const MailReader::Sink& sink) {
    std::string out, text, held;  // held: the start of an escape that the next piece of a line completes
    for (std::string_view line; lines > 0;) {
        const std::uint64_t start = file.position();
        if (!file.next(line)) return false;
        const bool hasEnd = file.position() - start > line.size() && file.position() <= end;
        text.assign(held).append(line);
        held.clear();
        if (file.lineGoesOn()) {
            held = text.substr(std::min(text.find('=', text.size() - 2), text.size()));
            text.resize(text.size() - held.size());
        } else {
            --lines;
            text.resize(trimRight(text).size());
            if (text.ends_with('='))
                text.pop_back();
            else if (hasEnd)
                text += "\r\n";
        }
        if (text.find('=') != text.npos) decodeEscapedHex(text, '=', true);
        if (!handOver(out += text, pieceSize, sink)) return false;
    }
    return handOver(out, 1, sink);
}

}  // namespace

bool MailReader::writePartContent(int part, const Sink& sink) const {
    if (isNotice_) return sink(std::string(badEmailText) + "\r\n");
    if (!finished_ || path_.empty()) return false;
    const std::uint64_t count = getPartBodyLineCount(part);
    if (count == 0) return true;
    MessageLines lines;
    if (!lines.open(path_, getPartBodyOffset(part))) return false;
    const std::string& encoding = getPartHeader(part).getContentTransferEncoding();
    const std::uint64_t end = getPartBodyOffset(part) + getPartBodySize(part);
    if (equalsNoCase(encoding, "base64")) return writeBase64(lines, getPartBodySize(part), sink);
    if (equalsNoCase(encoding, "quoted-printable")) return writeQuotedPrintable(lines, count, end, sink);
    return writePlain(lines, getPartBodySize(part), sink);
}

bool MailReader::writeSource(const Sink& sink) const {
    if (isNotice_) return sink(notice_);
    MessageLines lines;
    return finished_ && lines.open(path_, getPartHeaderOffset(0)) && writePlain(lines, getTotalSize(), sink);
}

bool MailReader::writePartContentToFile(int part, std::string_view path) const {
    platform::File file;
    return file.open(path, platform::File::Open::createEmpty) &&
           writePartContent(part, [&](std::string_view bytes) { return file.write(bytes); });
}
bool MailReader::savePartToFolder(int part, std::string_view folder, std::string_view middle, PartNames names) const {
    const auto name = getPartFileName(part, names);
    return name && writePartContentToFile(part, std::string(folder).append(middle).append(*name));
}

std::uint64_t MailReader::getPartDecodedSize(int part) const {
    std::uint64_t size = 0;
    const auto count = [&](std::string_view bytes) {
        size += bytes.size();
        return true;
    };
    return !isNotice_ && writePartContent(part, count) ? size : 0;
}

}  // namespace ovx
