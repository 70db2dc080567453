#include "core/text/base64.h"
#include "core/text/hex.h"
#include "core/text/strings.h"
#include "message/mail_reader.h"

// What the parts of a message hold, decoded.
namespace ovx {
namespace {

constexpr std::size_t pieceSize = 65536;

// Each kind of content takes the lines of a body one by one and adds what they stand for.
class Base64Lines {
public:
    void take(std::string_view line, bool isLast, std::string& out) {
        decoder_.decodeChunk(line, out);
        if (isLast) decoder_.finish(out);
    }

private:
    Base64Decoder decoder_;
};
struct QuotedPrintableLines {
    void take(std::string_view line, bool isLast, std::string& out) {
        line = trimRight(line);
        const bool goesOn = line.ends_with('=');
        if (goesOn) line.remove_suffix(1);
        if (line.find('=') == std::string_view::npos) {
            out += line;
        } else {
            std::string text(line);
            decodeEscapedHex(text, '=', true);
            out += text;
        }
        if (!goesOn && !isLast) out += "\r\n";
    }
};
struct PlainLines {
    void take(std::string_view line, bool /*isLast*/, std::string& out) { out.append(line).append("\r\n"); }
};

template <class Decoder>
bool writeBody(MessageLines& lines, std::uint64_t count, Decoder decoder, const MailReader::Sink& sink) {
    std::string out;
    std::string_view line;
    for (; count > 0; --count) {
        if (!lines.next(line)) return false;
        decoder.take(line, count == 1, out);
        if (out.size() < pieceSize) continue;
        if (!sink(out)) return false;
        out.clear();
    }
    return out.empty() || sink(out);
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
    if (equalsNoCase(encoding, "base64")) return writeBody(lines, count, Base64Lines(), sink);
    if (equalsNoCase(encoding, "quoted-printable")) return writeBody(lines, count, QuotedPrintableLines(), sink);
    return writeBody(lines, count, PlainLines(), sink);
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
