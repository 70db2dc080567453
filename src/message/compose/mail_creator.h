#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "address/email_address.h"
#include "core/ip_address.h"
#include "core/result.h"
#include "message/email.h"
namespace ovx {

// The text of a file that settings name as the body of a mail, or an error text in its place. 1 MB at the most.
std::string readBodyFile(std::string_view path);

// Composes the messages that the server itself writes, from notices to what a WebMail user sends. Say what the message
// shall hold, then create it, as often as needed. No text given here can add a header line of its own.
class MailCreator {
public:
    using Priority = MailHeaderEnvelope::Priority;

    // --- The server, and the "Received:" line that the message starts with when one is set.

    void setHostName(std::string_view name) { hostName_ = cleaned(name); }  // of generated ids
    void setReceivedInfo(std::string_view fromHost, const IPAddress& ip, std::string_view protocol,
                         std::string_view comment);
    // For what the server writes by itself. "localhost" when empty; also the host name, unless there is one.
    void setReceivedFromHost(std::string_view host, std::string_view comment);
    void addReceivedText(std::string_view text) { receivedTexts_.emplace_back(text); }  // each a line more

    // --- From whom and to whom. Addresses that are not valid are left out of the lists; one that is there already
    // takes the new name.

    void setFrom(const EmailAddress& from, bool asEnvelopeSender);
    void setSender(const EmailAddress& sender) { sender_ = sender; }
    void setReplyTo(const EmailAddress& replyTo) { replyTo_ = replyTo; }
    void addTo(const EmailAddress& address) { add(to_, address); }
    void addCc(const EmailAddress& address) { add(cc_, address); }
    void addBcc(const EmailAddress& address) { add(bcc_, address); }  // on the envelope alone

    // --- Other fields of the header.

    void setSubject(std::string_view subject);                            // 510 bytes at the most
    void setDate(std::string_view date) { date_ = date; }                 // now when empty
    void setMessageId(std::string_view id) { messageId_ = id; }           // without its brackets; generated when empty
    void setInReplyTo(std::string_view id) { inReplyTo_ = cleaned(id); }  // the same; also what a receipt is about
    void setMailer(std::string_view mailer) { mailer_ = cleaned(mailer); }
    void setOriginatingIP(const IPAddress& ip) { originatingIp_ = ip; }
    void setImportance(Priority importance) { importance_ = importance; }
    void setDraftNumber(unsigned number) { draftNumber_ = number; }  // 0: no draft of WebMail
    void setRequestReadReceipt(bool request) { requestReceipt_ = request; }
    void addHeader(std::string_view name, std::string_view value) { headers_.emplace_back(name, value); }

    // --- What it says, in UTF-8.

    void setBodyText(std::string_view text);
    void setBodyHtml(std::string_view html, bool makeText);  // with `makeText`, a plain text beside it
    void setBodyTextAndHtml(std::string_view text, std::string_view html);

    enum class Attachment { file, message };  // a message goes as it is
    // Left out without a name or a path. An HTML body refers to the part by its `contentId`.
    void addAttachment(Attachment kind, std::string_view name, std::string_view path, std::string_view contentId = {});

    // Answers the message of `setInReplyTo`: it was displayed, or deleted; by its reader's own hand, or not.
    void setReceiptMode(bool displayed, bool manual);

    // With every recipient on its envelope. Fails without a recipient, without room for a message, and when an
    // attachment cannot be read.
    Result<EmailPtr> createEmail(bool senderTrusted, const IPAddress& remoteIp) const;

private:
    class Writer;
    struct AttachedFile {
        Attachment kind;
        std::string name, path, contentId;
    };
    static std::string cleaned(std::string_view text);
    static void add(std::vector<EmailAddress>& list, const EmailAddress& address);

    std::string hostName_;
    bool hasReceivedInfo_ = false;
    std::string receivedFrom_, receivedProtocol_, receivedComment_;
    IPAddress receivedIp_;
    std::vector<std::string> receivedTexts_;

    EmailAddress from_, sender_, replyTo_;
    bool fromIsEnvelopeSender_ = false;
    std::vector<EmailAddress> to_, cc_, bcc_;

    std::string subject_, date_, messageId_, inReplyTo_, mailer_;
    IPAddress originatingIp_;
    Priority importance_ = MailHeaderEnvelope::normalPriority;
    unsigned draftNumber_ = 0;
    bool requestReceipt_ = false;
    std::vector<std::pair<std::string, std::string>> headers_;

    bool hasText_ = true, hasHtml_ = false;
    std::string text_, html_;
    std::vector<AttachedFile> attachments_;
    bool isReceipt_ = false, receiptDisplayed_ = false, receiptManual_ = false;
};

}  // namespace ovx
