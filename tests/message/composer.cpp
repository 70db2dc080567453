// Composes a message of every kind, for a test that reads them with somebody else's software:
//
//     composer FOLDER TEXTFILE MAILFILE
//
// FOLDER gets "temp", where messages are written, and the messages by the names of their kinds.
#include <filesystem>
#include <iostream>

#include "message/compose/mail_converter.h"
#include "message/compose/mail_creator.h"
#include "platform/files.h"

using namespace ovx;

int main(int, char** argv) {
    const std::string text = platform::readFile(argv[2]).value();
    std::filesystem::create_directories(std::filesystem::path(argv[1]) / "temp");
    // From here on relative paths start in FOLDER. TEXTFILE and MAILFILE are opened again below as
    // attachments, so both should be given as absolute paths.
    std::filesystem::current_path(argv[1]);

    MailCreator basis;
    basis.setReceivedFromHost("host.example.org", "Server");
    basis.setFrom(EmailAddress("me@example.org", "Me \"O\\Neil\""), true);
    basis.addTo(EmailAddress("you@example.org", "You, or not"));
    basis.addTo(EmailAddress("third@example.org"));
    // The literal is split because "d" is a hex digit and would otherwise be read as part of the
    // escape \xB8. The line break tries to smuggle in a header of its own.
    basis.setSubject(
        "Sm\xC3\xB8rrebr\xC3\xB8"
        "d\r\nX-Evil: 1");
    basis.setBodyText(text);
    // The first word has no space at which to fold and exceeds the 998 characters that a mail line
    // may have; the second fits.
    basis.addHeader("X-Long", std::string(3000, 'x') + " " + std::string(900, 'y'));

    const auto save = [](const char* name, const Result<EmailPtr>& mail) {
        if (!mail || !(*mail)->copyFileTo(name)) std::exit(1);
    };
    save("text", basis.createEmail(true, {}));
    // Each kind starts from a copy, so the receipt made from basis below has neither HTML nor
    // attachments.
    MailCreator html = basis;
    html.setBodyTextAndHtml(text, "<p>" + text);
    save("alternative", html.createEmail(true, {}));
    html.addAttachment(MailCreator::Attachment::file, "a \\\"b\".bin", argv[2], "id@1");
    html.addAttachment(MailCreator::Attachment::message, "mail", argv[3]);
    save("mixed", html.createEmail(true, {}));
    MailCreator receipt = basis;
    receipt.setReceiptMode(true, true);
    receipt.setInReplyTo("1@example.org");
    save("report", receipt.createEmail(true, {}));

    // The converters need the mail itself, which save does not hand back, so it is created once
    // more.
    const auto mixed = html.createEmail(true, {});
    MailConverter stripping;
    stripping.setStripAllAttachments(true);
    stripping.setStripNotice(true, "####REMOVEDATTACHMENTS####", "");
    save("stripped", stripping.convert(**mixed, EmailAddress()));
    MailConverter signing;
    signing.setSignature("--\r\nsignature", "<i>signature</i>");
    signing.addHeaderEdit("Subject", "[list] ####ORIGHEADERTEXT####");
    save("signed", signing.convert(**mixed, EmailAddress()));
}
