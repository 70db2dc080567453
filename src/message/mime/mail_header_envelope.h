#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "address/email_address.h"
#include "message/mime/mail_header.h"
namespace ovx {

// The top header of a message as the server understands it. Texts and names stand as in the message: `MailReader`
// decodes them.
class MailHeaderEnvelope : public MailHeader {
public:
    enum Priority { lowPriority, normalPriority, highPriority };

    void reset() override;
    std::size_t countKeptBytes() const override;
    void keepBodyFieldsAlone() { keepsBodyFieldsAlone_ = true; }  // from here on, like a plain `MailHeader`

    const std::string& getDate() const { return date_; }
    const std::string& getSubject() const { return subject_; }
    // Empty addresses where the header names none.
    const EmailAddress& getFrom() const { return from_; }
    const EmailAddress& getSender() const { return sender_; }
    const EmailAddress& getReplyTo() const { return replyTo_; }
    const EmailAddress& getReadReceiptAddress() const { return readReceipt_; }
    // 1000 entries at the most; one without an address has a name alone.
    const std::vector<EmailAddress>& getTo() const { return to_; }
    const std::vector<EmailAddress>& getCc() const { return cc_; }
    const std::vector<EmailAddress>& getBcc() const { return bcc_; }
    const std::string& getInReplyTo() const { return inReplyTo_; }  // both without angle brackets
    const std::string& getMessageId() const { return messageId_; }
    // The three texts above that are cleaned, with all that was written in their fields.
    struct Written {
        std::string date, inReplyTo, messageId;
    };
    const Written& getWritten() const { return written_; }
    Priority getPriority() const { return priority_; }
    unsigned getDraftNumber() const { return draftNumber_; }
    bool isDraft() const { return draftNumber_ != 0; }

    const std::vector<std::string>& getTraceLines() const { return traceLines_; }  // the first 20 "Received:" fields
    int getTraceCount() const { return traceCount_; }                              // how many there are: the hop count

    // The first 20 fields that have no place of their own.
    const std::vector<HeaderParameter>& getOtherHeaders() const { return otherHeaders_; }
    const std::string* findOtherHeader(std::string_view name) const;  // null when there is none
    bool hasMoreOtherHeaders() const { return moreOtherHeaders_; }

protected:
    void handleOtherField(std::string_view field) override;
    bool flagsOverlongField(std::string_view field) const override;

private:
    struct KnownField;
    static const KnownField knownFields[];
    static const KnownField* findKnownField(std::string_view field);
    void addTraceLine(std::string_view value);
    void addOtherHeader(std::string_view field);

    std::string date_, subject_;
    EmailAddress from_, sender_, replyTo_, readReceipt_;
    std::vector<EmailAddress> to_, cc_, bcc_;
    std::string inReplyTo_, messageId_;
    Written written_;
    Priority priority_ = normalPriority;
    unsigned draftNumber_ = 0;
    std::vector<HeaderParameter> otherHeaders_;
    bool moreOtherHeaders_ = false;
    std::vector<std::string> traceLines_;
    int traceCount_ = 0;
    bool keepsBodyFieldsAlone_ = false;
};

}  // namespace ovx
