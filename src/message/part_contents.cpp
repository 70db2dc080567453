#include "core/text/strings.h"
#include "message/mail_reader.h"
#include "message/part_content.h"

// What the parts of a message hold, decoded.
namespace ovx {

bool MailReader::openPartContent(int part, PartContent& content) const {
    if (isNotice_ || !finished_ || path_.empty()) return false;
    const std::string& encoding = getPartHeader(part).getContentTransferEncoding();
    return content.open(
        path_, {.offset = getPartBodyOffset(part),
                .size = getPartBodySize(part),
                .lines = getPartBodyLineCount(part),
                .encoding = equalsNoCase(encoding, "base64")             ? PartContent::Encoding::base64
                            : equalsNoCase(encoding, "quoted-printable") ? PartContent::Encoding::quotedPrintable
                                                                         : PartContent::Encoding::none});
}

bool MailReader::writePartContent(int part, const Sink& sink) const {
    if (isNotice_) return sink(std::string(badEmailText) + "\r\n");
    PartContent content;
    if (!openPartContent(part, content)) return false;
    for (auto bytes = content.next(); !bytes.empty(); bytes = content.next())
        if (!sink(bytes)) return false;
    return !content.hasFailed();
}

bool MailReader::writeSource(const Sink& sink) const {
    if (isNotice_) return sink(notice_);
    MessageLines lines;
    if (!finished_ || !lines.open(path_, getPartHeaderOffset(0))) return false;
    for (std::uint64_t size = getTotalSize(); size > 0;) {
        const std::string_view bytes = lines.nextBytes(size);
        if (bytes.empty() || !sink(bytes)) return false;
        size -= bytes.size();
    }
    return true;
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
