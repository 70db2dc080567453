#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "address/email_address.h"
#include "address/standard_headers.h"
#include "address/string_compare.h"
#include "message/email.h"
namespace ovx {

// Rewrites messages that were received: filters and mailing lists say what to change, and get a changed copy. One
// converter can serve many messages. One that cannot be understood gets other header fields or loses its whole body;
// what concerns its parts fails.
class MailConverter {
public:
    // The field gets a new value and stands once; it is added when it is missing. "####ORIGHEADERTEXT####" in the value
    // is its old text. What a header cannot hold is encoded.
    void addHeaderEdit(std::string_view name, std::string_view value);
    void addStandardHeaderEdit(StandardHeader header, std::string_view value) {
        addHeaderEdit(standardHeaderName(header), value);
    }

    // Below the text and the HTML that are shown as the message, where it has them. What is no text keeps its
    // bytes, and so does a text that cannot be decoded: below that the signature has "?" for characters beyond ASCII.
    void setSignature(std::string_view text, std::string_view html);
    // Puts an HTML form beside the text of a message that has none.
    void setAddHtmlBody(bool add) { addHtmlBody_ = add; }

    void setStripAllAttachments(bool strip) { stripAllAttachments_ = strip; }  // whatever has a file name
    void addStripPart(int part);                                               // 0: everything but the header
    void addStripCondition(const StringCompare& fileName) { stripConditions_.push_back(fileName); }
    // Leaves a text where parts were taken out: one for attachments, in which "####REMOVEDATTACHMENTS####" lists them,
    // and one for a whole body.
    void setStripNotice(bool addNotice, std::string_view attachmentNotice, std::string_view bodyNotice);

    void addRenameRule(const StringCompare& fileName, std::string_view newName);

    // A changed copy with the same envelope; null on failure. `tagSender` is the administrator that notices name. One
    // that `replaces` the source has its turn with it.
    EmailPtr convert(const Email& source, const EmailAddress& tagSender, bool replaces = false) const;
    // Puts the copy in the message's place. On failure the message stays as it was.
    [[nodiscard]] bool convertAndReplace(EmailPtr& message, const EmailAddress& tagSender) const;

private:
    class Run;  // one message on its way through
    bool concernsParts() const;

    std::vector<std::pair<std::string, std::string>> headerEdits_;
    bool addSignature_ = false;
    std::string signatureText_, signatureHtml_;
    bool addHtmlBody_ = false;
    bool stripAllAttachments_ = false, stripEverything_ = false;
    std::vector<int> stripParts_;
    std::vector<StringCompare> stripConditions_;
    bool addNotice_ = false;
    std::string attachmentNotice_, bodyNotice_;
    std::vector<std::pair<StringCompare, std::string>> renameRules_;
};

}  // namespace ovx
