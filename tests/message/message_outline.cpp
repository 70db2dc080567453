// Prints what the reader makes of each message file: a line "id type/subtype" for each part, with its name and, when it
// has no parts of its own, the digest of its decoded content; last "may have more" when that may not be all.
#include <iostream>

#include "core/crypto/digests.h"
#include "core/text/hex.h"
#include "core/text/strings.h"
#include "message/mail_reader.h"

int main(int argc, char** argv) {
    for (int i = 1; i < argc; ++i) {
        ovx::MailReader reader;
        std::cout << "message " << (reader.readFile(argv[i]) ? reader.getDecodedSubject() : "unreadable") << "\n";
        for (int part = 0; part < reader.getPartCount(); ++part) {
            const ovx::MailHeader& header = reader.getPartHeader(part);
            const std::string type = header.getMediaType().empty() ? "text" : header.getMediaType();
            const std::string subtype = header.getMediaType().empty() ? "plain" : header.getMediaSubtype();
            std::cout << reader.getPartId(part) << " " << ovx::toLowerCase(type + "/" + subtype);
            if (const auto name = reader.getPartFileName(part, ovx::PartNames::given))
                std::cout << " '" << *name << "'";
            std::string content;
            const bool isLeaf = !reader.isPartMultipart(part) && !reader.isPartNestedMessage(part);
            if (isLeaf && reader.writePartContent(part, [&](std::string_view bytes) {
                    content += bytes;
                    return true;
                })) {
                std::cout << " " << ovx::toLowerCase(ovx::bytesToHex(ovx::digest(ovx::DigestType::md5, content)));
            }
            std::cout << "\n";
        }
        if (reader.hasUnreadParts()) std::cout << "may have more\n";
    }
}
