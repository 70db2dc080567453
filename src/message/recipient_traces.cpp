#include "message/recipient_traces.h"

#include <algorithm>

#include "core/crypto/digests.h"
#include "core/text/base64.h"
#include "core/text/strings.h"
#include "message/compose/header_field.h"
#include "message/mime/message_lines.h"
namespace ovx {
namespace {
bool isRecipientTrace(std::string_view line) {
    return std::ranges::any_of(recipientTraces, [&](std::string_view name) { return isFieldNamed(line, name); });
}
}  // namespace

EmailPtr copyNaming(const std::vector<std::string>& recipients, const Email& mail) {
    EmailPtr copy = createEmail(mail.wasSenderTrustedAtCreation(), mail.getRemoteIp());
    MessageLines lines;
    if (!copy || !lines.open(mail.getTempFilePath())) return nullptr;
    copy->copyEnvelopeFrom(mail);
    std::string names;
    for (const std::string& one : recipients) names.append(names.empty() ? "" : ", ").append(one);
    if (!copy->appendLine(foldField("Envelope-To: " + names))) return nullptr;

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
    // For others it is another message: they must have it as well.
    copy->setUniqueId(mail.getUniqueId() + "_" + base64Encode(digest(DigestType::sha256, names)).substr(0, 12));
    return copy;
}

}  // namespace ovx
