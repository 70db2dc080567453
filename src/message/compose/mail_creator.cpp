#include "message/compose/mail_creator.h"

#include <algorithm>

#include "core/files/paths.h"
#include "core/text/base64.h"
#include "core/text/strings.h"
#include "core/time/mail_dates.h"
#include "message/compose/base64_body.h"
#include "message/compose/mime_writing.h"
#include "message/email_troubles.h"
#include "message/html/html_text.h"
#include "platform/files.h"
namespace ovx {
namespace {

constexpr std::size_t mostTextBytes = 510;
constexpr std::size_t longestBodyFile = 1048576;
constexpr std::string_view charset = "utf-8";
constexpr std::string_view unknownHost = "DOMAIN";

}  // namespace

std::string readBodyFile(std::string_view path) {
    auto text = platform::readFile(platform::findAnyCase(path), longestBodyFile + 1);
    return text && text->size() <= longestBodyFile ? std::move(*text) : "Error: Unable to open body file.";
}

std::string MailCreator::cleaned(std::string_view text) {
    return withoutLineBreaks(truncateString(text, mostTextBytes));
}
void MailCreator::add(std::vector<EmailAddress>& list, const EmailAddress& address) {
    if (!address.isValid()) return;
    const auto isSame = [&](const EmailAddress& other) { return other.isSameAddress(address); };
    const auto known = std::find_if(list.begin(), list.end(), isSame);
    if (known == list.end())
        list.push_back(address);
    else
        *known = address;
}

void MailCreator::setReceivedInfo(std::string_view fromHost, const IPAddress& ip, std::string_view protocol,
                                  std::string_view comment) {
    hasReceivedInfo_ = true;
    receivedFrom_ = fromHost;
    receivedIp_ = ip;
    receivedProtocol_ = protocol;
    receivedComment_ = comment;
}
void MailCreator::setReceivedFromHost(std::string_view host, std::string_view comment) {
    const std::string_view name = host.empty() ? "localhost" : host;
    setReceivedInfo(name, IPAddress(), "SMTP", comment);
    if (hostName_.empty()) setHostName(name);  // it hands the message to itself
}
void MailCreator::setFrom(const EmailAddress& from, bool asEnvelopeSender) {
    from_ = from;
    fromIsEnvelopeSender_ = asEnvelopeSender;
}
void MailCreator::setSubject(std::string_view subject) {
    subject_ = cleaned(subject);
    if (containsNonAscii(subject_)) subject_ = "=?" + std::string(charset) + "?B?" + base64Encode(subject_) + "?=";
}
void MailCreator::setBodyText(std::string_view text) {
    hasText_ = true;
    hasHtml_ = false;
    text_ = text;
    html_.clear();
}
void MailCreator::setBodyHtml(std::string_view html, bool makeText) {
    hasText_ = makeText;
    hasHtml_ = true;
    text_ = makeText ? htmlToText(html) : "";
    html_ = html;
}
void MailCreator::setBodyTextAndHtml(std::string_view text, std::string_view html) {
    hasText_ = hasHtml_ = true;
    text_ = text;
    html_ = html;
}
void MailCreator::addAttachment(Attachment kind, std::string_view name, std::string_view path,
                                std::string_view contentId) {
    if (!name.empty() && !path.empty())
        attachments_.push_back({kind, std::string(name), std::string(path), std::string(contentId)});
}
void MailCreator::setReceiptMode(bool displayed, bool manual) {
    isReceipt_ = true;
    receiptDisplayed_ = displayed;
    receiptManual_ = manual;
}

// Writes one message. After a line that did not get through it writes no more, so that one look at the end is enough.
class MailCreator::Writer {
public:
    Writer(const MailCreator& creator, Email& email) : c_(creator), email_(email) {}

    bool write() {
        writeHeader();
        if (isMultipart_)
            writeParts();
        else
            check(writeQuotedPrintable(c_.hasHtml_ ? c_.html_ : c_.text_, email_));
        return ok_ && email_.finishData();
    }

private:
    void check(bool written) { ok_ = ok_ && written; }
    void line(std::string_view text = {}) {
        if (ok_) check(email_.appendLine(text));
    }
    void field(std::string_view name, std::string_view value) {
        line(withoutLineBreaks(std::string(name).append(": ").append(value)));
    }
    std::string address(const EmailAddress& address) const { return address.formatForHeader(true, charset); }

    void writeHeader() {
        writeTrace();
        if (!c_.from_.empty()) field("From", address(c_.from_));
        if (!c_.replyTo_.empty()) field("Reply-To", address(c_.replyTo_));
        if (!c_.sender_.empty()) field("Sender", address(c_.sender_));
        addressLines("To: ", c_.to_);
        addressLines("Cc: ", c_.cc_);
        field("Subject", c_.subject_);
        field("Date", c_.date_.empty() ? currentDateRfc822(true, true) : c_.date_);
        writeMessageId();
        field("MIME-Version", "1.0");
        writeContentType();
        writeOtherFields();
        line();
    }
    void writeTrace() {
        if (c_.hasReceivedInfo_)
            check(email_.appendReceivedLine({.from = c_.receivedFrom_,
                                             .by = c_.hostName_,
                                             .with = c_.receivedProtocol_,
                                             .comment = c_.receivedComment_,
                                             .ip = c_.receivedIp_.isZero() ? nullptr : &c_.receivedIp_}));
        for (const std::string& text : c_.receivedTexts_) field("Received", text);
    }
    void addressLines(std::string start, const std::vector<EmailAddress>& list) {
        for (std::size_t i = 0; i < list.size(); ++i) {
            line(start + address(list[i]) + (i + 1 < list.size() ? ", " : ""));
            start = "    ";
        }
    }
    void writeMessageId() {
        if (!c_.messageId_.empty()) return field("Message-ID", " <" + c_.messageId_ + ">");
        field("Message-ID", makeMessageId(c_.hostName_));
    }
    void writeContentType() {
        if (!isMultipart_) return textFields(c_.hasHtml_ ? "text/html" : "text/plain");
        if (c_.isReceipt_) {
            line("Content-Type: multipart/report;");
            line("\treport-type=disposition-notification;");
        } else {
            line(isMixed_ ? "Content-Type: multipart/mixed;" : "Content-Type: multipart/alternative;");
        }
        line("\t" + quotedParameter("boundary", boundary_));
    }
    void writeOtherFields() {
        if (!c_.isReceipt_ && c_.importance_ != MailHeaderEnvelope::normalPriority) {
            const bool isHigh = c_.importance_ == MailHeaderEnvelope::highPriority;
            field("X-Priority", isHigh ? "1" : "5");
            field("Importance", isHigh ? "High" : "Low");
        }
        if (!c_.originatingIp_.isZero()) field("X-Originating-IP", "[" + c_.originatingIp_.toString() + "]");
        if (!c_.mailer_.empty()) field("X-Mailer", c_.mailer_);
        if (c_.draftNumber_ != 0) field("X-QBWebMail-Draft", uintToString(c_.draftNumber_));
        if (!c_.isReceipt_ && c_.requestReceipt_ && !c_.from_.empty())
            field("Disposition-Notification-To", address(c_.from_));
        if (!c_.inReplyTo_.empty()) field("In-Reply-To", "<" + c_.inReplyTo_ + ">");
        for (const auto& [name, value] : c_.headers_)
            if (!startsWithNoCase(name, "MIME-Version")) field(name, value);
    }

    void writeParts() {
        line("This is a multi-part message in MIME format.");
        line();
        line("--" + boundary_);
        if (isMixed_ && c_.hasText_ && c_.hasHtml_) {
            const std::string inner = makeBoundary();
            line("Content-Type: multipart/alternative;");
            line("\t" + quotedParameter("boundary", inner));
            line();
            line("--" + inner);
            writeBodies(inner);
            line("--" + inner + "--");
            line();
        } else {
            writeBodies(boundary_);
        }
        writeAttachments(false, boundary_);
        if (c_.isReceipt_) writeReport();
        line("--" + boundary_ + "--");
    }
    void writeAttachments(bool pictures, const std::string& boundary) {
        for (const AttachedFile& attachment : c_.attachments_) {
            if (isPicture(attachment) != pictures) continue;
            line("--" + boundary);
            attachment.kind == Attachment::file ? writeFile(attachment) : writeMessage(attachment);
            line();
        }
    }
    void writeBodies(const std::string& boundary) {
        if (c_.hasText_) writeBody("text/plain", c_.text_);
        if (c_.hasText_ && c_.hasHtml_) line("--" + boundary);
        if (c_.hasHtml_) writeHtml();
    }
    // Many programs look for the pictures of a text only beside it.
    void writeHtml() {
        if (!has(true)) return writeBody("text/html", c_.html_);
        const std::string inner = makeBoundary();
        line("Content-Type: multipart/related;");
        line("\ttype=\"text/html\";");
        line("\t" + quotedParameter("boundary", inner));
        line();
        line("--" + inner);
        writeBody("text/html", c_.html_);
        writeAttachments(true, inner);
        line("--" + inner + "--");
        line();
    }
    void writeBody(std::string_view type, const std::string& text) {
        textFields(type);
        line();
        if (ok_) check(writeQuotedPrintable(text, email_));
    }
    void textFields(std::string_view type) {
        line("Content-Type: " + std::string(type) + ";");
        line("\t" + quotedParameter("charset", charset));
        line("Content-Transfer-Encoding: quoted-printable");
    }
    void writeFile(const AttachedFile& file) {
        const std::string_view extension = getFileExtension(file.name);
        const std::string_view type = getMimeTypeForExtension(extension.empty() ? file.name : extension);
        line("Content-Type: " + std::string(type) + ";");
        line("\t" + fileNameParameter("name", file.name));
        line("Content-Transfer-Encoding: base64");
        line(isPicture(file) ? "Content-Disposition: inline;" : "Content-Disposition: attachment;");
        line("\t" + fileNameParameter("filename", file.name));
        if (!file.contentId.empty()) field("Content-ID", "<" + file.contentId + ">");
        line();
        if (ok_) check(encodeFileToEmail(file.path, email_));
    }
    void writeMessage(const AttachedFile& message) {
        line("Content-Type: message/rfc822");
        line("Content-Transfer-Encoding: 8bit");
        line("Content-Disposition: attachment");
        line();
        if (ok_) check(email_.appendFile(message.path));
    }
    void writeReport() {
        line("--" + boundary_);
        line("Content-Type: message/disposition-notification");
        line("Content-Transfer-Encoding: 7bit");
        line();
        const std::string agent = c_.hostName_.empty() ? std::string(unknownHost) : c_.hostName_;
        field("Reporting-UA", c_.mailer_.empty() ? agent : agent + "; " + c_.mailer_);
        line("Final-Recipient: rfc822;" + withoutLineBreaks(c_.from_.getAddress()));
        if (!c_.inReplyTo_.empty()) field("Original-Message-ID", "<" + c_.inReplyTo_ + ">");
        const std::string_view mode =
            c_.receiptManual_ ? "manual-action/MDN-sent-manually; " : "automatic-action/MDN-sent-automatically; ";
        field("Disposition", std::string(mode) + (c_.receiptDisplayed_ ? "displayed" : "deleted"));
        line();
    }

    // That the HTML text shows.
    bool isPicture(const AttachedFile& attachment) const {
        return c_.hasHtml_ && attachment.kind == Attachment::file && !attachment.contentId.empty();
    }
    bool has(bool pictures) const {
        return std::ranges::any_of(c_.attachments_, [&](const auto& one) { return isPicture(one) == pictures; });
    }

    const MailCreator& c_;
    Email& email_;
    bool ok_ = true;
    const bool isMixed_ = has(false) || (has(true) && !c_.hasText_) || c_.isReceipt_;
    const bool isMultipart_ = isMixed_ || (c_.hasText_ && c_.hasHtml_);
    const std::string boundary_ = makeBoundary();
};

Result<EmailPtr> MailCreator::createEmail(bool senderTrusted, const IPAddress& remoteIp) const {
    if (to_.empty() && cc_.empty() && bcc_.empty()) return MessageId::noToAddresses;
    EmailPtr email = ovx::createEmail(senderTrusted, remoteIp);
    if (!email) return Status(MessageId::notEnoughResources, whyNoEmailIsMade());
    if (fromIsEnvelopeSender_) email->setEnvelopeSender(from_);
    for (const auto* list : {&to_, &cc_, &bcc_})
        for (const EmailAddress& address : *list)
            if (!email->addRecipient(address, EmailEnvelope::mostRecipients, true)) return MessageId::accessFailed;
    if (!Writer(*this, *email).write()) return Status(MessageId::accessFailed, whyNoEmailIsMade());
    const bool carriesMail = std::ranges::count(attachments_, Attachment::message, &AttachedFile::kind) > 0;
    if (!fromIsEnvelopeSender_ && !carriesMail) email->noteServersText();
    return email;
}

}  // namespace ovx
