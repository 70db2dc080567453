// Everything that rewrites a stranger's message or judges its signature, for a fuzzer like that of message_fuzz.cpp.
#include <cstdint>
#include <cstdlib>

#include "core/text/strings.h"
#include "message/compose/mail_converter.h"
#include "message/dkim/dkim_message.h"
#include "message/dkim/dkim_signature.h"
#include "testing/message/test_emails.h"

namespace ovx {
namespace {

void check(bool holds) {
    if (!holds) std::abort();
}

void convertMessage(std::string_view text) {
    const TestEmails folder;  // gone again before the fuzzer looks for its own files
    const EmailPtr source = TestEmails::make(text);
    check(source != nullptr);

    MailConverter editing;
    // Whatever subject the input has, or none, the converted mail must read back as exactly this
    // one.
    editing.addStandardHeaderEdit(StandardHeader::subject, "new");
    editing.setSignature("signature", "<b>signature</b>");
    StringCompare any;
    any.type.value = StringCompare::endsWith;
    any.setText("t");
    editing.addRenameRule(any, "new.name");
    const EmailPtr edited = editing.convert(*source, EmailAddress());
    check(edited && edited->getReader().getEnvelope().getSubject() == "new");

    MailConverter stripping;
    stripping.setStripAllAttachments(true);
    stripping.setStripNotice(true, "####REMOVEDATTACHMENTS####", "####SUBJECT####");
    const EmailPtr stripped = stripping.convert(*source, EmailAddress());
    check(stripped && stripped->getReader().getPartCount() > 0);
    const bool hadAttachment = source->getReader().hasAttachments(PartNames::attachments, false);
    // Where there was no attachment to strip, the text must come through unchanged, without a
    // notice added to it.
    check(hadAttachment || TestEmails::textOf(*stripped) == TestEmails::textOf(*source));

    DKIMMessage message;
    check(message.open(source->getTempFilePath()));
    std::vector<DKIMBodyHash> hashes;
    for (const std::string_view field : message.getFields("DKIM-Signature")) {
        const DKIMSignatureTags tags = DKIMSignatureTags::parse(field);
        // The field without its signature can only be as long as the field or shorter.
        check(tags.unsignedField.size() <= field.size());
        // Invalid signatures add no hash, so the list may stay empty, and hashBody must succeed
        // even then.
        if (!tags.isValid()) continue;
        (void)message.getSignedText(tags.getSignedFields(), tags.getHeaderForm(), field);
        // Each signature chooses its own body form and length limit. The hashes are gathered
        // first, so that a single call to hashBody serves them all.
        hashes.emplace_back(tags.getBodyForm(), DigestType::sha256, tags.getBodyLimit());
    }
    check(message.hashBody(hashes));
    // A SHA-256 digest has 32 bytes, which Base64 turns into 44 characters: eleven groups of four,
    // the last one padded.
    for (DKIMBodyHash& hash : hashes) check(hash.finish().size() == 44);
    (void)DKIMKeyRecord::parse(text).isValid();
}

}  // namespace
}  // namespace ovx

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    // A view, not a copy: it is valid only while the fuzzer's buffer is, which is for the length
    // of this call.
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    ovx::convertMessage(text);
    return 0;
}
