#include "message/recipient_traces.h"

#include <algorithm>
#include <utility>

#include "core/crypto/digests.h"
#include "core/text/base64.h"
#include "core/text/strings.h"
#include "message/compose/header_field.h"
#include "message/mime/address_fields.h"
#include "message/mime/message_lines.h"
namespace ovx {
namespace {
bool isRecipientTrace(std::string_view line) {
    return std::ranges::any_of(recipientTraces, [&](std::string_view name) { return isFieldNamed(line, name); });
}

// With this line on top and without those fields.
EmailPtr copyWithTrace(const std::string& trace, const Email& mail) {
    EmailPtr copy = createEmail(mail.wasSenderTrustedAtCreation(), mail.getRemoteIp());
    MessageLines lines;
    if (!copy || !lines.open(mail.getTempFilePath())) return nullptr;
    copy->copyEnvelopeFrom(mail);
    copy->takePartInTurnOf(mail);
    if (!trace.empty() && !copy->appendLine(trace)) return nullptr;

    bool isInHeader = true, isLeftOut = false, isNewLine = true;
    for (std::string_view line; lines.next(line); isNewLine = !lines.lineGoesOn()) {
        if (isInHeader && isNewLine) {
            isInHeader = !line.empty();
            if (!startsWithBlank(line)) isLeftOut = isInHeader && isRecipientTrace(line);
        }
        if (!isLeftOut && !copy->appendAsIs(line, !lines.lineGoesOn())) return nullptr;
    }
    if (lines.hasFailed() || !copy->finishData()) return nullptr;
    copy->succeed(mail);
    return copy;
}
}  // namespace

EmailPtr copyNaming(const std::vector<std::string>& recipients, const Email& mail) {
    std::string names;
    for (const std::string& one : recipients) names.append(names.empty() ? "" : ", ").append(one);
    EmailPtr copy = copyWithTrace(foldField("Envelope-To: " + names), mail);
    // For others it is another message: they must have it as well.
    if (copy)
        copy->setUniqueId(mail.getUniqueId() + "_" + base64Encode(digest(DigestType::sha256, names)).substr(0, 12));
    return copy;
}

EmailPtr withoutSharedTraces(EmailPtr mail) {
    AddressFields traces({recipientTraces.begin(), recipientTraces.end()});
    for (AddressFields::Field& field : traces.fields) field.addsUp = true;
    if (!traces.readFile(mail->getTempFilePath())) return nullptr;
    const bool areShared = std::ranges::any_of(traces.fields, [](const AddressFields::Field& field) {
        std::size_t begin = 0;
        return std::ranges::any_of(field.lineEnds,
                                   [&](std::size_t end) { return end - std::exchange(begin, end) > 1; });
    });
    if (!areShared) return mail;
    EmailPtr copy = copyWithTrace({}, *mail);
    if (copy) copy->setNoteOnceSafe(mail->getNoteOnceSafe());
    return copy;
}

}  // namespace ovx
