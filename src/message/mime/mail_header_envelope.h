#pragma once
#include <optional>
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

    // Where a field repeats the first one, that counts. Fields of recipients add up.
    const std::string& getDate() const { return date_.first().text; }
    const std::string& getSubject() const { return subject_.first(); }
    // Empty addresses where the header names none.
    const EmailAddress& getFrom() const { return from_.first(); }
    const EmailAddress& getSender() const { return sender_.first(); }
    const EmailAddress& getReplyTo() const { return replyTo_.first(); }
    const EmailAddress& getReadReceiptAddress() const { return readReceipt_.first(); }
    // 1000 entries at the most; one without an address has a name alone.
    const std::vector<EmailAddress>& getTo() const { return to_; }
    const std::vector<EmailAddress>& getCc() const { return cc_; }
    const std::vector<EmailAddress>& getBcc() const { return bcc_; }
    bool hasMoreRecipients() const { return moreRecipients_; }  // than these: `MailReader::readRecipients` has them
    const std::string& getInReplyTo() const { return inReplyTo_.first().text; }  // both without angle brackets
    const std::string& getMessageId() const { return messageId_.first().text; }

    // What some programs may show instead, since it stands there as well.
    const Repeated<std::string>& getSubjects() const { return subject_; }
    const Repeated<EmailAddress>& getFroms() const { return from_; }

    // The three texts above that are cleaned, with all that was written in their fields.
    struct Written {
        const std::string &date, &inReplyTo, &messageId;
    };
    Written getWritten() const {
        return {date_.first().written, inReplyTo_.first().written, messageId_.first().written};
    }
    Priority getPriority() const { return priority_.first().value_or(normalPriority); }
    unsigned getDraftNumber() const { return draftNumber_.first(); }  // which anybody can write: it proves no draft

    const std::vector<std::string>& getTraceLines() const { return traceLines_; }  // the first 20 "Received:" fields
    int getTraceCount() const { return traceCount_; }                              // how many there are: the hop count

    // The first 20 fields that have no place of their own.
    const std::vector<HeaderParameter>& getOtherHeaders() const { return otherHeaders_; }
    const std::string* findOtherHeader(std::string_view name) const;  // null when there is none
    bool hasMoreOtherHeaders() const { return moreOtherHeaders_; }

protected:
    void handleOtherField(const HeaderField& field) override;
    bool flagsOverlongField(std::string_view name) const override;

private:
    struct KnownField;
    static const KnownField knownFields[];
    static const KnownField* findKnownField(std::string_view name);
    void addRecipients(std::vector<EmailAddress>& list, const HeaderField& field);
    void addTraceLine(std::string_view value);
    void addOtherHeader(const HeaderField& field);

    struct CleanedText {
        std::string text, written;
        bool operator==(const CleanedText&) const = default;
    };
    Repeated<CleanedText> date_, inReplyTo_, messageId_;
    Repeated<std::string> subject_;
    Repeated<EmailAddress> from_, sender_, replyTo_, readReceipt_;
    std::vector<EmailAddress> to_, cc_, bcc_;
    bool moreRecipients_ = false;
    Repeated<std::optional<Priority>> priority_;
    Repeated<unsigned> draftNumber_;
    std::vector<HeaderParameter> otherHeaders_;
    bool moreOtherHeaders_ = false;
    std::vector<std::string> traceLines_;
    int traceCount_ = 0;
    bool keepsBodyFieldsAlone_ = false;
};

}  // namespace ovx
