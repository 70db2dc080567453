#include "message/mail_reader.h"

#include <algorithm>

#include "core/text/charsets.h"
#include "core/text/strings.h"
#include "core/time/mail_dates.h"
#include "message/mime/address_fields.h"
#include "message/mime/encoded_words.h"
#include "message/mime/mime_parser.h"
namespace ovx {
namespace {
constexpr std::uint64_t farthestText = 1 << 16;  // behind the header, for a reader of headers alone
}

MailReader::MailReader(bool headerOnly) : headerOnly_(headerOnly) {}
MailReader::~MailReader() = default;

bool MailReader::readFile(std::string_view path) {
    if (finished_ && isSameFile(path) && !isNotice_) return true;
    MessageLines lines;
    (void)lines.open(path);
    const bool isReadable = read(lines);
    setFilePath(path);
    return isReadable;
}
bool MailReader::read(MessageLines& lines) {
    reset();
    std::string_view line;
    for (std::uint64_t start = 0; !(headerOnly_ && isHeaderComplete()) && lines.nextStart(line);) {
        const std::uint64_t end = lines.position();
        feed(line, end - start);
        start = end;
    }
    const bool isReadable = lines.isOpen() && !lines.hasFailed();
    if (isReadable)
        finishReading();
    else
        replaceWithBadEmailNotice();
    return isReadable;
}

void MailReader::reset() {
    finished_ = multipart_ = isNotice_ = hasUnreadParts_ = lacksMemory_ = isCutShort_ = false;
    parser_.reset();
    path_.clear();
    envelope_.reset();
    decodedSubject_.reset();
    start_.reset();
    owned_.clear();
    parts_ = nullptr;
    partCount_ = 0;
    textPart_ = htmlPart_ = none;
    endLineReading();
    notice_.clear();
}
bool MailReader::isInHeader() const { return parser_ ? parser_->isInHeader() : !isHeaderComplete(); }
bool MailReader::isDelimiter(std::string_view line) const { return parser_ && parser_->isDelimiter(line); }
void MailReader::feedLine(std::string_view line) { feed(line, line.size() + 2); }
void MailReader::feed(std::string_view line, std::uint64_t size) {
    if (finished_ || (headerOnly_ && isHeaderComplete())) return;
    if (!parser_) parser_ = std::make_unique<MimeParser>(*this);
    parser_->feedLine(line, size);
}
void MailReader::finishReading() {
    if (finished_) return;
    if (!parser_) return replaceWithBadEmailNotice();
    parser_->finish();
    parser_.reset();
    for (MailPart& part : owned_)
        if (part.message) part.message->finishStructure();
    finishStructure();
    if (!headerOnly_) decodedSubject_ = decodedText(envelope_.getSubject());
}
void MailReader::finishStructure() {
    finished_ = true;
    chooseBodyParts();
}
void MailReader::setFilePath(std::string_view path) {
    path_ = path;
    for (MailPart& part : owned_)
        if (part.message) part.message->path_ = path;
}
void MailReader::replaceWithBadEmailNotice() {
    reset();
    const std::string date = "Date: " + currentDateRfc822(true, true);
    for (const std::string_view line :
         {std::string_view("From: \"Email System\""), std::string_view("Subject: Bad Email Found"),
          std::string_view(date), std::string_view(), badEmailText}) {
        notice_.append(line).append("\r\n");
        feedLine(line);
    }
    finishReading();
    isNotice_ = true;
}

void MailReader::chooseBodyParts() {
    const auto choose = [&](int part, bool isHtml) {
        int& chosen = isHtml ? htmlPart_ : textPart_;
        if (chosen != none) return;
        chosen = part;
        parts_[part].kind = isHtml ? MailPart::Kind::html : MailPart::Kind::text;
    };
    const auto isHtml = [&](int part) { return equalsNoCase(getPartHeader(part).getMediaSubtype(), "html"); };
    const auto isText = [&](int part) { return getPartHeader(part).isType("text"); };

    if (!multipart_) {
        parts_[0].id.back() = '1';  // the only part instead of the whole
        if (isPartNestedMessage(0)) return;
        const bool isUntyped = getPartHeader(0).getMediaType().empty() || isPartMultipart(0);  // without a boundary
        if (isText(0) || (isUntyped && !partHasFileName(0, PartNames::given))) choose(0, isText(0) && isHtml(0));
        return;
    }
    for (int i = 0; i < partCount_ && !(hasTextPart() && hasHtmlPart()); ++i) {
        if (isPartOfNestedMessage(i) || isPartNestedMessage(i) || partHasFileName(i, PartNames::given)) continue;
        if (isText(i) || getPartHeader(i).getMediaType().empty()) choose(i, isHtml(i));
    }
}

bool MailReader::isDispositionNotification() const {
    if (!multipart_ || !envelope_.isType("multipart", "report")) return false;
    const std::string* type = envelope_.findContentTypeParameter("report-type");
    return type && equalsNoCase(*type, "disposition-notification");
}
std::uint64_t MailReader::getTotalSize() const {
    return finished_ && partCount_ > 0 ? getPartHeaderSize(0) + getPartBodySize(0) : 0;
}

std::string MailReader::rawToUtf8(std::string text) const {
    if (isValidUtf8(text) && !containsText(text, "\x1B")) return text;  // that begins Japanese in seven bits
    if (headerOnly_ && multipart_ && !start_) {
        start_ = std::make_unique<MailReader>();
        MessageLines lines;
        (void)lines.open(path_);
        const std::uint64_t end = getPartBodyOffset(0) + farthestText;
        for (std::string_view line; lines.position() < end && lines.nextStart(line);) start_->feedLine(line);
        start_->finishReading();
    }
    // Headers stand in ASCII. In a charset of mainframes other bytes are line ends, and a stranger's fields hide there.
    const std::string_view charset = (start_ ? *start_ : *this).charsetOfText();
    std::string ascii = "a:\r\n";
    makeUtf8(text, convertCharsetToUtf8(ascii, charset) && ascii != "a:\r\n" ? "" : charset);
    return text;
}
std::string_view MailReader::charsetOfText() const {
    const std::string* charset = envelope_.findContentTypeParameter("charset");
    for (const int part : {textPart_, htmlPart_})
        if (!charset && part != none) charset = getPartHeader(part).findContentTypeParameter("charset");
    return charset ? std::string_view(*charset) : "";
}
std::string MailReader::decodedText(std::string text) const {
    return decodeEncodedWords(text) ? toUtf8(text) : rawToUtf8(std::move(text));
}
EmailAddress MailReader::withDecodedName(EmailAddress address) const {
    address.setPersonalName(decodedText(address.getPersonalName()));
    return address;
}
void MailReader::addDecoded(const std::vector<EmailAddress>& list, std::vector<EmailAddress>& out) const {
    for (const EmailAddress& address : list) out.push_back(withDecodedName(address));
}
const std::string& MailReader::getDecodedSubject() const {
    if (!decodedSubject_) decodedSubject_ = decodedText(envelope_.getSubject());
    return *decodedSubject_;
}
EmailAddress MailReader::getFromAddress() const { return withDecodedName(envelope_.getFrom()); }
std::vector<std::string> MailReader::collectSubjects() const {
    std::vector<std::string> out;
    envelope_.getSubjects().forEach([&](const std::string& subject) { out.push_back(decodedText(subject)); });
    return out;
}
std::vector<EmailAddress> MailReader::collectFromAddresses() const {
    std::vector<EmailAddress> out;
    envelope_.getFroms().forEach([&](const EmailAddress& from) { out.push_back(withDecodedName(from)); });
    return out;
}
EmailAddress MailReader::getSenderAddress() const { return withDecodedName(envelope_.getSender()); }
EmailAddress MailReader::getReplyToAddress() const { return withDecodedName(envelope_.getReplyTo()); }
EmailAddress MailReader::getFirstToAddress() const {
    return envelope_.getTo().empty() ? EmailAddress() : withDecodedName(envelope_.getTo().front());
}
void MailReader::copyToAddresses(std::vector<EmailAddress>& out) const { addDecoded(envelope_.getTo(), out); }
void MailReader::copyCcAddresses(std::vector<EmailAddress>& out) const { addDecoded(envelope_.getCc(), out); }
void MailReader::copyBccAddresses(std::vector<EmailAddress>& out) const { addDecoded(envelope_.getBcc(), out); }
std::vector<EmailAddress> MailReader::readRecipients(std::string_view field) const {
    std::vector<EmailAddress> out;
    AddressFields whole({std::string(field)});
    MessageLines lines;
    if (envelope_.hasMoreRecipients() && finished_ && lines.open(path_, getPartHeaderOffset(0)) && whole.read(lines))
        addDecoded(whole.fields.front().addresses, out);
    else if (equalsNoCase(field, "To"))
        copyToAddresses(out);
    else if (equalsNoCase(field, "Cc"))
        copyCcAddresses(out);
    else if (equalsNoCase(field, "Bcc"))
        copyBccAddresses(out);
    return out;
}

int MailReader::findPartById(std::string_view id) const {
    for (int i = 0; i < partCount_; ++i)
        if (parts_[i].id == id) return i;
    return none;
}
int MailReader::findPartByContentId(std::string_view contentId) const {
    for (int i = 0; i < partCount_; ++i)
        if (equalsNoCase(getPartHeader(i).getContentId(), contentId)) return i;
    return none;
}

bool MailReader::beginLineReading() {
    endLineReading();
    return isNotice_ || (finished_ && !path_.empty() && lines_.open(path_));
}
bool MailReader::readNextLine(std::string& line) {
    if (isNotice_) {
        if (position_ >= notice_.size()) return false;
        const auto end = notice_.find("\r\n", position_);
        line = notice_.substr(position_, end - position_);
        position_ = std::min(end, notice_.size() - 2) + 2;
        return true;
    }
    std::string_view next;
    if (!lines_.isOpen() || !lines_.next(next)) return false;
    line = next;
    return true;
}
bool MailReader::seekTo(std::uint64_t offset) {
    if (isNotice_) {
        position_ = offset < notice_.size() ? offset : 0;
        return position_ == offset;
    }
    if (lines_.isOpen() && lines_.seek(offset)) return true;
    lines_.close();
    return false;
}
bool MailReader::skipBytes(std::uint64_t count) {
    if (!isNotice_) return seekTo(lines_.position() + count);
    const bool isInside = count <= notice_.size() - position_;
    position_ = isInside ? position_ + count : 0;
    return isInside;
}
void MailReader::endLineReading() {
    lines_.close();
    position_ = 0;
}

}  // namespace ovx
